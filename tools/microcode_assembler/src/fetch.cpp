/*
 * Turns one line of text into the three words of a vertex or texture fetch. Assemble takes the
 * optional predicate and the operation's name, then passes the line to the texture or the vertex
 * path. Both read the operands from left to right and leave the trailing named options to
 * AddOptions, which is driven by tables of Option. A mini vertex fetch copies fields from the last
 * full one, which the assembler remembers, so one assembler must see a program's lines in their
 * order.
 */
#include "fetch.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace microcode {
namespace {

constexpr Field kOpcode = {0, 0, 5};
constexpr Field kSource = {0, 5, 6};
constexpr Field kSourceIsRelative = {0, 11};
constexpr Field kDestination = {0, 12, 6};
constexpr Field kDestinationIsRelative = {0, 18};
constexpr Field kFetchConstant = {0, 20, 5};
constexpr Field kDestinationSwizzle = {1, 0, 12};
constexpr Field kIsPredicated = {1, 31};
constexpr Field kCondition = {2, 31};

// Only vertex fetches use this group. The number of a vertex constant is split into a quotient and
// a remainder by three.
constexpr Field kFetchConstantThird = {0, 25, 2};
constexpr Field kIndexChannel = {0, 30, 2};
constexpr Field kRoundsIndex = {1, 15};
constexpr Field kIsMini = {1, 30};
constexpr Field kStride = {2, 0, 8};

// Only texture fetches use these, and they reuse bits of the vertex layout: bits 26 to 31 of word
// 0 are three channels of two bits here, but part of the constant, the prefetch count and the
// index channel there.
constexpr Field kCoordinateSwizzle = {0, 26, 6};
constexpr Field kDimension = {2, 14, 2};

constexpr std::string_view kBooleans[] = {"false", "true"};
constexpr std::string_view kNumberFormats[] = {"fraction", "integer"};
constexpr std::string_view kFilters[] = {"point", "linear", "basemap", "keep"};
constexpr std::string_view kAnisotropies[] = {"disabled", "max1to1",  "max2to1", "max4to1",
                                              "max8to1",  "max16to1", "keep"};
constexpr std::string_view kDimensions[] = {"1D", "2D", "3D", "Cube"};
// The index is the value of the six-bit field. A format that has no name here can still be written
// as its number, since Line::Choice accepts 0 to 63.
constexpr auto kDataFormats = [] {
  std::array<std::string_view, 64> names;
  names.fill("");
  names[6] = "FMT_8_8_8_8";
  names[7] = "FMT_2_10_10_10";
  names[16] = "FMT_10_11_11";
  names[17] = "FMT_11_11_10";
  names[25] = "FMT_16_16";
  names[26] = "FMT_16_16_16_16";
  names[31] = "FMT_16_16_FLOAT";
  names[32] = "FMT_16_16_16_16_FLOAT";
  names[33] = "FMT_32";
  names[34] = "FMT_32_32";
  names[35] = "FMT_32_32_32_32";
  names[36] = "FMT_32_FLOAT";
  names[37] = "FMT_32_32_FLOAT";
  names[38] = "FMT_32_32_32_32_FLOAT";
  names[57] = "FMT_32_32_32_FLOAT";
  return names;
}();

// "Name=value": one of the choices, or else a number of steps that the field counts from `origin`.
struct Option {
  std::string_view name;
  Field field;
  // The position of a name is the value of the field, so the order matters. If there are no
  // choices, the value is read as a number.
  std::span<const std::string_view> choices = {};
  // This is the raw content of the field, not yet scaled by step or moved by origin.
  uint32_t default_value = 0;
  bool is_signed = false;
  double step = 1;
  // The value that a field of 0 stands for: with an origin of 1, "PrefetchCount=1" stores 0 and 8
  // stores 7.
  double origin = 0;
};

constexpr Option kVertexOptions[] = {
    {"RoundIndex", kRoundsIndex, kBooleans},
    {.name = "ExpAdjust", .field = {1, 24, 6}, .is_signed = true},
    {.name = "Offset", .field = {2, 8, 23}, .is_signed = true},
    {"DataFormat", {1, 16, 6}, kDataFormats},
    {"Stride", kStride},
    {"Signed", {1, 12}, kBooleans},
    {"NumFormat", {1, 13}, kNumberFormats},
    {"SignedConversionMode", {1, 14}},
    {.name = "PrefetchCount", .field = {0, 27, 3}, .origin = 1},
};

constexpr Option kTextureOptions[] = {
    {"FetchValidOnly", {0, 19}, kBooleans, 1},
    {"UnnormalizedTextureCoords", {0, 25}, kBooleans},
    {"MagFilter", {1, 12, 2}, kFilters, 3},
    {"MinFilter", {1, 14, 2}, kFilters, 3},
    {"MipFilter", {1, 16, 2}, kFilters, 3},
    {"AnisoFilter", {1, 18, 3}, kAnisotropies, 7},
    {"VolMagFilter", {1, 24, 2}, kFilters, 3},
    {"VolMinFilter", {1, 26, 2}, kFilters, 3},
    {"UseComputedLOD", {1, 28}, kBooleans, 1},
    {"UseRegisterLOD", {1, 29}, kBooleans},
    {"UseRegisterGradients", {2, 0}, kBooleans},
    {.name = "LODBias", .field = {2, 2, 7}, .is_signed = true, .step = 1.0 / 16},
    {.name = "OffsetX", .field = {2, 16, 5}, .is_signed = true, .step = 0.5},
    {.name = "OffsetY", .field = {2, 21, 5}, .is_signed = true, .step = 0.5},
    {.name = "OffsetZ", .field = {2, 26, 5}, .is_signed = true, .step = 0.5},
};

// The two flags decide which operands the line must have: a dimension glued to the name, as in
// "tfetch2D", and a destination in front with a fetch constant behind.
struct TextureOperation {
  std::string_view name;
  uint32_t opcode;
  bool names_dimension;
  bool has_result;
};
constexpr TextureOperation kTextureOperations[] = {
    {"tfetch", 1, true, true},          {"getBCF", 16, true, true},
    {"getCompTexLOD", 17, true, true},  {"getGradients", 18, false, true},
    {"getWeights", 19, true, true},     {"setTexLOD", 24, false, false},
    {"setGradientH", 25, false, false}, {"setGradientV", 26, false, false},
};

// Converts the text to the field's raw count of steps. "LODBias=-0.5" has steps of 1/16 and gives
// -8, within -64 to 63 for seven signed bits; Instruction::Set then masks it to 0x78.
uint32_t ReadValue(Line& line, const Option& option) {
  if (!option.choices.empty()) return line.Choice(option.choices);
  const double steps = (line.Real() - option.origin) / option.step;
  const int32_t count = 1 << option.field.width;
  const int32_t least = option.is_signed ? -count / 2 : 0;
  // Values between two steps are refused rather than rounded: a LODBias of 0.1 would be 1.6 steps.
  // A NaN fails here too, as it differs from its own floor.
  if (steps != std::floor(steps) || steps < least || steps >= least + count) {
    line.Fail(fmt::format("{} cannot have this value", option.name));
  }
  // The detour through int32_t is needed, because converting a negative double straight to an
  // unsigned type is undefined.
  return static_cast<int32_t>(steps);
}

void AddOptions(Line& line, std::span<const Option> options, Instruction& fetch) {
  // Defaults come first and spare the fields that already have a value, so the stride and rounding
  // that a mini fetch copied survive. An option in the text then overwrites either; if it is given
  // twice, the last one counts.
  for (const Option& option : options) fetch.SetUnlessGiven(option.field, option.default_value);
  while (line.Take(",")) {
    const std::string_view name = line.Word();
    const auto option = std::ranges::find(options, name, &Option::name);
    if (option == options.end()) line.Fail(fmt::format("'{}' is no option here", name));
    line.Expect("=");
    fetch.Set(option->field, ReadValue(line, *option));
  }
  line.ExpectEnd();
}

void AddRegister(Line& line, Field number, Field is_relative, Instruction& fetch) {
  line.Expect("r");
  const Index index = ReadRegisterIndex(line);
  fetch.Set(number, index.number);
  fetch.Set(is_relative, index.addressing == Addressing::kLoopIndex);
}

void AddResult(Line& line, Instruction& fetch) {
  // The position of a letter is its three-bit selector. The "?" only fills place 6 so that "_"
  // becomes 7; ReadWriteMask never lets it through.
  constexpr std::string_view kSelectors = "xyzw01?_";
  AddRegister(line, kDestination, kDestinationIsRelative, fetch);
  const std::string_view letters = ReadWriteMask(line);
  for (size_t i = 0; i < 4; ++i) {
    // A short mask leaves the remaining components unwritten instead of repeating its last letter:
    // "r0.xy" gives the selectors 0, 1, 7, 7.
    fetch.Set(kDestinationSwizzle.Part(i, 3),
              kSelectors.find(i < letters.size() ? letters[i] : '_'));
  }
}

Instruction AssembleTextureFetch(Line& line, const TextureOperation& operation) {
  // Without a dimension, it takes the one in which every offset counts.
  constexpr uint32_t kVolume = 2;
  Instruction fetch;
  fetch.Set(kOpcode, operation.opcode);
  fetch.Set(kDimension, kVolume);
  if (operation.names_dimension) {
    // Choice would not do here, because it would take the 2 of "2D" for a position in the list.
    const std::optional<uint32_t> dimension = IndexOf(kDimensions, line.Word());
    if (!dimension) line.Fail("the dimension is missing");
    fetch.Set(kDimension, *dimension);
  }
  if (operation.has_result) {
    AddResult(line, fetch);
    line.Expect(",");
  }
  AddRegister(line, kSource, kSourceIsRelative, fetch);
  const Swizzle swizzle = ReadSwizzle(line);
  // There are only three coordinates, so the fourth letter of the swizzle is dropped.
  for (uint32_t i = 0; i < 3; ++i) fetch.Set(kCoordinateSwizzle.Part(i, 2), swizzle[i]);
  if (operation.has_result) {
    line.Expect(",");
    line.Expect("tf");
    fetch.Set(kFetchConstant, line.Integer(0, 31));
  }
  AddOptions(line, kTextureOptions, fetch);
  return fetch;
}

}  // namespace

Instruction FetchAssembler::AssembleVertexFetch(Line& line, bool is_mini) {
  Instruction fetch;
  fetch.Set(kIsMini, is_mini);
  AddResult(line, fetch);
  // The copy must come before AddOptions, which would otherwise put zeros into the stride and the
  // rounding.
  if (is_mini) {
    // Readers find a mini fetch's buffer in its own words.
    for (const Field field : {kSource, kSourceIsRelative, kIndexChannel, kFetchConstant,
                              kFetchConstantThird, kRoundsIndex, kStride}) {
      fetch.Set(field, last_full_fetch_.Get(field));
    }
  } else {
    line.Expect(",");
    AddRegister(line, kSource, kSourceIsRelative, fetch);
    // The index is a single channel, so only the first letter counts; without a swizzle it is x.
    fetch.Set(kIndexChannel, ReadSwizzle(line)[0]);
    line.Expect(",");
    line.Expect("vf");
    // Constants are numbered backwards, three to a fetch constant: vf0 becomes 95, which is 31 and
    // remainder 2, and vf95 becomes 0 and 0.
    const uint32_t constant = 95 - line.Integer(0, 95);
    fetch.Set(kFetchConstant, constant / 3);
    fetch.Set(kFetchConstantThird, constant % 3);
  }
  AddOptions(line, kVertexOptions, fetch);
  // Remembered only after the options are in, since the stride and the rounding are among the
  // fields that a mini fetch takes over.
  if (!is_mini) last_full_fetch_ = fetch;
  return fetch;
}

// The line is a copy, so a predicate taken here is still there for the caller when the answer is
// nothing.
std::optional<Instruction> FetchAssembler::Assemble(Line line) {
  const std::optional<bool> condition = line.Predicate();
  // Take consumes the name only where it matches, so the search also moves the line on to what
  // follows the name.
  const auto texture_operation = std::ranges::find_if(
      kTextureOperations, [&](const TextureOperation& row) { return line.Take(row.name); });
  Instruction fetch;
  if (texture_operation != std::end(kTextureOperations)) {
    fetch = AssembleTextureFetch(line, *texture_operation);
  } else if (line.Take("vfetch_full")) {
    fetch = AssembleVertexFetch(line, false);
  } else if (line.Take("vfetch_mini")) {
    fetch = AssembleVertexFetch(line, true);
  } else {
    return std::nullopt;
  }
  fetch.Set(kIsPredicated, condition.has_value());
  fetch.Set(kCondition, condition.value_or(false));
  return fetch;
}

}  // namespace microcode
