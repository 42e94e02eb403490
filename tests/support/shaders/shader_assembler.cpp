/*
 * Turns shader assembly text into a sealed binary container. The Assembler's constructor encodes
 * the text line by line into `code_`, and register declarations also add rows to `inputs_` and
 * `outputs_`. Container then lays out both signatures and the code as chunks, and Seal puts in the
 * checksum, which has to come last. Operands take two steps: ParseOperand splits the text into an
 * Operand, and Encode turns that into words. A mistake that is noticed ends the process through
 * Fail, so callers get no error to check.
 */
#include "shader_assembler.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>

#include "platform/shader_container.h"

namespace shader_assembler {
namespace {

using Words = std::vector<uint32_t>;

// Does not return, so the parsers need no value for failure.
[[noreturn]] void Fail(const std::string& reason) {
  std::fprintf(stderr, "shader assembler: %s\n", reason.c_str());
  std::abort();
}

// The transparent comparison lets these maps be searched with a string_view, without making a
// string.
const std::map<std::string, uint32_t, std::less<>> kOpcodes = {
    {"add", 0x00},
    {"and", 0x01},
    {"break", 0x02},
    {"case", 0x06},
    {"continue", 0x07},
    {"default", 0x0A},
    {"discard", 0x0D},
    {"div", 0x0E},
    {"dp2", 0x0F},
    {"dp4", 0x11},
    {"else", 0x12},
    {"endif", 0x15},
    {"endloop", 0x16},
    {"endswitch", 0x17},
    {"eq", 0x18},
    {"exp", 0x19},
    {"frc", 0x1A},
    {"ftoi", 0x1B},
    {"ftou", 0x1C},
    {"ge", 0x1D},
    {"iadd", 0x1E},
    {"if", 0x1F},
    {"ieq", 0x20},
    {"ilt", 0x22},
    {"imad", 0x23},
    {"imax", 0x24},
    {"imin", 0x25},
    {"ine", 0x27},
    {"ishl", 0x29},
    {"ishr", 0x2A},
    {"itof", 0x2B},
    {"ld", 0x2D},
    {"ld_ms", 0x2E},
    {"log", 0x2F},
    {"loop", 0x30},
    {"lt", 0x31},
    {"mad", 0x32},
    {"min", 0x33},
    {"max", 0x34},
    {"mov", 0x36},
    {"movc", 0x37},
    {"mul", 0x38},
    {"ne", 0x39},
    {"not", 0x3B},
    {"or", 0x3C},
    {"ret", 0x3E},
    {"retc", 0x3F},
    {"round_ne", 0x40},
    {"round_ni", 0x41},
    {"round_z", 0x43},
    {"rsq", 0x44},
    {"sample_l", 0x48},
    {"sample_d", 0x49},
    {"sqrt", 0x4B},
    {"switch", 0x4C},
    {"sincos", 0x4D},
    {"udiv", 0x4E},
    {"ult", 0x4F},
    {"uge", 0x50},
    {"umul", 0x51},
    {"umad", 0x52},
    {"umax", 0x53},
    {"umin", 0x54},
    {"ushr", 0x55},
    {"utof", 0x56},
    {"xor", 0x57},
    {"lod", 0x6C},
    {"emit_stream", 0x75},
    {"cut_stream", 0x76},
    {"deriv_rtx_coarse", 0x7A},
    {"deriv_rtx_fine", 0x7B},
    {"deriv_rty_coarse", 0x7C},
    {"rcp", 0x81},
    {"f32tof16", 0x82},
    {"f16tof32", 0x83},
    {"firstbit_hi", 0x87},
    {"firstbit_lo", 0x88},
    {"ubfe", 0x8A},
    {"ibfe", 0x8B},
    {"bfi", 0x8C},
    {"bfrev", 0x8D},
    {"ld_uav_typed", 0xA3},
    {"store_uav_typed", 0xA4},
    {"ld_raw", 0xA5},
    {"store_raw", 0xA6},
    {"atomic_and", 0xA9},
    {"atomic_or", 0xAA},
};

// Operands by name. Those with indices have them in brackets or right behind the name.
struct OperandName {
  const char* name;
  uint32_t type;
};
// The first entry that the text begins with wins, so longer names stand before their own
// beginnings: "oDepthLE" before "oDepth", and both before "o".
constexpr OperandName kOperands[] = {
    {"vThreadID", 32}, {"vCoverage", 35}, {"vDomain", 28}, {"vicp", 25},
    {"oDepthLE", 39},  {"oDepth", 12},    {"oMask", 15},   {"oStencilRef", 41},
    {"null", 13},      {"cb", 8},         {"r", 0},        {"v", 1},
    {"o", 2},          {"x", 3},          {"s", 6},        {"t", 7},
    {"u", 30},         {"m", 16},
};
// The types that the code below treats specially; the values have to agree with `kOperands`.
enum : uint32_t {
  kTemp = 0,
  kInput = 1,
  kOutput = 2,
  kIndexableTemp = 3,
  kImmediate = 4,
  kSampler = 6,
  kResource = 7,
  kConstantBuffer = 8,
  kNull = 13,
  kStream = 16,
  kUnorderedAccess = 30,
};

const std::map<std::string, uint32_t, std::less<>> kDimensions = {
    {"buffer", 1}, {"2d", 3}, {"2dms", 4}, {"3d", 5}, {"cube", 6}, {"2darray", 8}};
// One type for all components: the same hexadecimal digit four times.
const std::map<std::string, uint32_t, std::less<>> kReturnTypes = {
    {"sint", 0x3333}, {"uint", 0x4444}, {"float", 0x5555}};
const std::map<std::string, uint32_t, std::less<>> kInterpolations = {{"constant", 1},
                                                                      {"linear", 2},
                                                                      {"centroid", 3},
                                                                      {"noperspective", 4},
                                                                      {"noperspective_centroid", 5},
                                                                      {"sample", 6},
                                                                      {"noperspective_sample", 7}};
const std::map<std::string, uint32_t, std::less<>> kSystemValues = {
    {"position", 1},  {"clip_distance", 2}, {"cull_distance", 3},
    {"vertex_id", 6}, {"is_front_face", 9}, {"sample_index", 10}};

uint32_t Find(const std::map<std::string, uint32_t, std::less<>>& names, std::string_view name) {
  const auto found = names.find(name);
  if (found == names.end()) Fail("unknown word " + std::string(name));
  return found->second;
}

std::string_view Trim(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  // Text of blanks alone has no first character, and substr would throw for that position.
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

// Splits a text at the separators that stand outside of brackets.
std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  int depth = 0;
  size_t start = 0;
  // Goes one step past the end, so that the last part is stored like those before a separator.
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i < text.size()) {
      if (text[i] == '(' || text[i] == '[') ++depth;
      if (text[i] == ')' || text[i] == ']') --depth;
      // "r0.x, l(1, 2)" gives "r0.x" and "l(1, 2)", as the second comma is inside brackets.
      if (depth || text[i] != separator) continue;
    }
    const std::string_view part = Trim(text.substr(start, i - start));
    // Empty parts are dropped, so blank lines and repeated spaces do no harm.
    if (!part.empty()) parts.push_back(part);
    start = i + 1;
  }
  return parts;
}

uint32_t ParseNumber(std::string_view text) {
  const std::string number(text);
  // A point, "nan" or "inf" makes a float, so "1.0" is 0x3F800000 while "1" is the integer 1.
  // Hexadecimal is ruled out first, because its digits may contain an f.
  const bool is_float =
      number.find("0x") == std::string::npos && number.find_first_of(".nf") != std::string::npos;
  char* end;
  // Read in 64 bits, so that both -1 and 0xFFFFFFFF fit and give the same bits. Base 0 accepts
  // hexadecimal, and takes a leading 0 for octal.
  const uint32_t bits = is_float ? std::bit_cast<uint32_t>(std::strtof(number.c_str(), &end))
                                 : static_cast<uint32_t>(std::strtoll(number.c_str(), &end, 0));
  // The number has to reach to the end of the text: "3q" fails.
  if (*end) Fail("not a number: " + number);
  return bits;
}

uint32_t Component(char name) {
  const size_t component = std::string_view("xyzw").find(name);
  if (component == std::string_view::npos) Fail(std::string("not a component: ") + name);
  return component;
}

// Indices stay text, because one may be relative, such as "r0.x+3", and is only resolved by
// EncodeIndex. Immediates use `immediate` in place of indices and components.
struct Operand {
  uint32_t type;
  std::vector<std::string> indices;
  std::string components;
  bool negate = false;
  bool absolute = false;
  std::vector<uint32_t> immediate;
};

Operand ParseOperand(std::string_view text) {
  Operand operand{};
  // The sign is looked for before the bars, so the form with both is "-|r0.x|".
  if (text.starts_with('-')) {
    operand.negate = true;
    text.remove_prefix(1);
  }
  if (text.starts_with('|')) {
    operand.absolute = true;
    text = text.substr(1, text.size() - 2);
  }
  if (text.starts_with("l(")) {
    operand.type = kImmediate;
    // Cuts off "l(" and the closing bracket, three characters in all.
    for (std::string_view number : Split(text.substr(2, text.size() - 3), ',')) {
      operand.immediate.push_back(ParseNumber(number));
    }
    return operand;
  }
  const auto name = std::find_if(std::begin(kOperands), std::end(kOperands),
                                 [&](const auto& entry) { return text.starts_with(entry.name); });
  if (name == std::end(kOperands)) Fail("unknown operand " + std::string(text));
  operand.type = name->type;
  text.remove_prefix(std::strlen(name->name));
  // In "r12" the digits reach the end and nothing is found, so the position is limited to the
  // size.
  const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  if (digits) operand.indices.emplace_back(text.substr(0, digits));
  text.remove_prefix(digits);
  // Each pair of brackets adds an index: "x0[3]" has the indices 0 and 3.
  while (text.starts_with('[')) {
    const size_t end = text.find(']');
    operand.indices.emplace_back(text.substr(1, end - 1));
    text.remove_prefix(end + 1);
  }
  if (text.starts_with('.')) operand.components = text.substr(1);
  // Operands name resources by id and register.
  if (operand.type == kSampler || operand.type == kResource || operand.type == kUnorderedAccess ||
      operand.type == kConstantBuffer) {
    // "t3" becomes 3, 3, while "t0[5]" already names register 5. A constant buffer's bracket holds
    // a row, so its number is doubled regardless: "cb1[4]" becomes 1, 1, 4.
    const bool has_register = operand.type != kConstantBuffer && operand.indices.size() > 1;
    if (!has_register) operand.indices.insert(operand.indices.begin(), operand.indices[0]);
  }
  if (operand.type == kStream && operand.indices.empty()) operand.indices.emplace_back("0");
  return operand;
}

// An index is "3", "r0.x" or "r0.x+3".
uint32_t EncodeIndex(const std::string& index, Words& words) {
  // The words go to `words`, and the result tells Encode which form they have: 0 for a number, 2
  // for a register, 3 for a number followed by a register.
  if (!index.starts_with('r')) {
    words.push_back(ParseNumber(index));
    return 0;
  }
  const size_t plus = index.find('+');
  const Operand base = ParseOperand(Trim(std::string_view(index).substr(0, plus)));
  if (plus != std::string::npos) {
    // The constant goes before the register, although the text has it behind.
    words.push_back(ParseNumber(Trim(std::string_view(index).substr(plus + 1))));
  }
  // The token that Encode would make for a temporary read through one component. An index such as
  // "r0", without a component, fails here.
  words.push_back(0x0010000A | Component(base.components[0]) << 4);
  words.push_back(ParseNumber(base.indices[0]));
  return plus == std::string::npos ? 2 : 3;
}

// By `kOperands`, these are the depth, mask and stencil outputs and the coverage input.
bool HasOneComponent(uint32_t type) {
  return type == 12 || type == 15 || type == 39 || type == 41 || type == 35;
}

enum class Form { kDestination, kSource };

void Encode(const Operand& operand, Form form, Words& words) {
  // The type starts at bit 12 and the number of indices at bit 20. As a destination, "r1.xy"
  // becomes 0x00100032, followed by the word 1.
  uint32_t token = operand.type << 12 | operand.indices.size() << 20;
  // Collected apart, because the modifier word goes between the token and these, and the token is
  // complete only after the indices are encoded.
  Words rest;
  if (operand.type == kImmediate) {
    // One number is a scalar; otherwise there are four, with 0xE4 as the swizzle that leaves x, y,
    // z and w in place.
    token |= operand.immediate.size() == 1 ? 1 : 2 | 0xE4 << 4 | 1 << 2;
    rest = operand.immediate;
    // Two or three numbers are filled up with zeros.
    if (rest.size() != 1) rest.resize(4);
  } else if (HasOneComponent(operand.type)) {
    token |= 1;
  } else if (operand.type == kNull || operand.type == kSampler || operand.type == kStream) {
    // These operands have no components.
  } else if (form == Form::kDestination) {
    // A destination without components writes all four.
    uint32_t mask = operand.components.empty() ? 0xF : 0;
    for (char component : operand.components) mask |= 1 << Component(component);
    token |= 2 | mask << 4;
  } else if (operand.components.size() == 1) {
    // A single letter in a source selects one component, where in a destination it would be a
    // mask.
    token |= 2 | 2 << 2 | Component(operand.components[0]) << 4;
  } else {
    uint32_t swizzle = 0;
    for (size_t i = 0; i < 4; ++i) {
      const std::string& names = operand.components;
      // A short swizzle repeats its last letter: "xy" reads x, y, y, y, which is 0x54. Without
      // letters it is x, y, z, w.
      const uint32_t component =
          names.empty() ? i : Component(names[std::min(i, names.size() - 1)]);
      swizzle |= component << 2 * i;
    }
    token |= 2 | 1 << 2 | swizzle << 4;
  }
  for (size_t i = 0; i < operand.indices.size(); ++i) {
    // Each index has three bits for its form, the first from bit 22.
    token |= EncodeIndex(operand.indices[i], rest) << (22 + 3 * i);
  }
  const bool has_modifier = operand.negate || operand.absolute;
  // The top bit announces the modifier word, which has to follow the token directly.
  words.push_back(token | (has_modifier ? 1u << 31 : 0));
  if (has_modifier) words.push_back(1 | operand.negate << 6 | operand.absolute << 7);
  words.insert(words.end(), rest.begin(), rest.end());
}

// One row of a signature. Register fills it by position, so the order of the fields matters.
struct Element {
  std::string semantic;
  uint32_t index;
  uint32_t system_value;
  uint32_t component_type;
  uint32_t register_index;
  uint32_t mask;
};

uint32_t MaskOf(const Operand& operand) {
  uint32_t mask = 0;
  for (char component : operand.components) mask |= 1 << Component(component);
  // No letters mean all four components, as for a destination in Encode.
  return mask ? mask : 0xF;
}

class Assembler {
 public:
  Assembler(std::string_view profile, std::string_view text) {
    static const std::map<std::string, uint32_t, std::less<>> kProfiles = {
        {"ps", 0}, {"vs", 1}, {"gs", 2}, {"ds", 4}, {"cs", 5}};
    // The second word is held free for the length, which is known only after the last line.
    code_ = {Find(kProfiles, profile) << 16 | 0x51, 0};
    for (std::string_view line : Split(text, '\n')) Line(line);
    // The length is in words and includes these first two.
    code_[1] = code_.size();
  }

  std::vector<uint8_t> Container() {
    const std::pair<const char*, Words> chunks[] = {
        {"ISGN", Signature(inputs_)}, {"OSGN", Signature(outputs_)}, {"SHEX", code_}};
    // The size, word 6, is filled in below, and the checksum by Seal.
    Words words{0x43425844, 0, 0, 0, 0, 1, 0, std::size(chunks)};
    // Makes room for one offset per chunk ahead of the first chunk.
    words.resize(words.size() + std::size(chunks));
    for (size_t i = 0; i < std::size(chunks); ++i) {
      // In bytes from the container's start: with three chunks, the first begins at word 11, byte
      // 44.
      words[8 + i] = words.size() * 4;
      uint32_t name;
      std::memcpy(&name, chunks[i].first, 4);
      words.push_back(name);
      // In bytes, without the chunk's name and this size.
      words.push_back(chunks[i].second.size() * 4);
      words.insert(words.end(), chunks[i].second.begin(), chunks[i].second.end());
    }
    // Set before sealing, since a later change to the bytes would leave the checksum out of date.
    words[6] = words.size() * 4;
    std::vector<uint8_t> container(words.size() * 4);
    std::memcpy(container.data(), words.data(), container.size());
    Seal(container);
    return container;
  }

 private:
  void Line(std::string_view line) {
    const size_t space = line.find(' ');
    const std::string_view name = line.substr(0, space);
    const std::string_view rest = space == std::string_view::npos ? "" : line.substr(space + 1);
    // Declarations separate their words by spaces, instructions their operands by commas.
    if (name.starts_with("dcl_")) return Declaration(name.substr(4), Split(rest, ' '));
    Instruction(name, Split(rest, ','));
  }

  void Emit(uint32_t token, const Words& operands) {
    // The length from bit 24 counts the token too: two operand words make it 3.
    code_.push_back(token | (operands.size() + 1) << 24);
    code_.insert(code_.end(), operands.begin(), operands.end());
  }

  void Instruction(std::string_view name, const std::vector<std::string_view>& texts) {
    uint32_t controls = 0;
    const std::pair<std::string_view, uint32_t> suffixes[] = {
        {"_sat", 1 << 13}, {"_nz", 1 << 18}, {"_z", 0}};
    for (const auto& [suffix, bits] : suffixes) {
      // A name that is already an opcode keeps its ending, so "round_z" is not cut. "if_nz" is cut
      // to "if" with bit 18 set, while "_z" is cut and sets nothing.
      if (name.ends_with(suffix) && !kOpcodes.contains(name)) {
        controls |= bits;
        name.remove_suffix(suffix.size());
      }
    }
    const uint32_t opcode = Find(kOpcodes, name);
    // "sincos", "udiv" and "umul" write two results, so their first two operands are destinations.
    const size_t destinations = opcode == 0x4D || opcode == 0x4E || opcode == 0x51 ? 2
                                : IsWithoutResult(opcode)                          ? 0
                                                                                   : 1;
    Words operands;
    for (size_t i = 0; i < texts.size(); ++i) {
      // The position decides the form, as the same text "r0.x" is encoded differently when written
      // and when read.
      Encode(ParseOperand(texts[i]), i < destinations ? Form::kDestination : Form::kSource,
             operands);
    }
    Emit(opcode | controls, operands);
  }

  static bool IsWithoutResult(uint32_t opcode) {
    // Opcodes whose operands are all read. Those without operands, such as "ret", need no entry,
    // because nothing is encoded for them.
    constexpr uint32_t kNone[] = {0x06, 0x0D, 0x1F, 0x3F, 0x4C, 0x75, 0x76};
    return std::find(std::begin(kNone), std::end(kNone), opcode) != std::end(kNone);
  }

  void Declaration(std::string_view kind, const std::vector<std::string_view>& words) {
    Words operands;
    // The kinds from here to the domain are dealt with before the common operand is parsed, since
    // most have a plain number there, which ParseOperand would refuse.
    if (kind == "temps") return Emit(0x68, {ParseNumber(words[0])});
    if (kind == "indexable_temp") {
      const Operand temp = ParseOperand(words[0]);
      return Emit(0x69, {ParseNumber(temp.indices[0]), ParseNumber(temp.indices[1]), 4});
    }
    if (kind == "thread_group") {
      for (std::string_view size : words) operands.push_back(ParseNumber(size));
      return Emit(0x9B, operands);
    }
    if (kind == "global_flags") return Emit(0x6A | ParseNumber(words[0]), {});
    if (kind == "input_primitive") return Emit(0x5D | ParseNumber(words[0]) << 11, {});
    if (kind == "output_topology") return Emit(0x5C | ParseNumber(words[0]) << 11, {});
    if (kind == "max_output") return Emit(0x5E, {ParseNumber(words[0])});
    if (kind == "input_control_points") return Emit(0x93 | ParseNumber(words[0]) << 11, {});
    if (kind == "domain") return Emit(0x95 | ParseNumber(words[0]) << 11, {});

    Operand operand = ParseOperand(words[0]);
    const auto resource = [&](uint32_t token, Words trailer) {
      Resource(token, operand, std::move(trailer), words);
    };
    // In "cb0[16]" the size is the third index, because ParseOperand has doubled the buffer's
    // number.
    if (kind == "constantbuffer") return resource(0x59, {ParseNumber(operand.indices[2])});
    if (kind == "sampler") return resource(0x5A, {});
    if (kind == "resource_raw") return resource(0xA1, {});
    if (kind == "uav_raw") return resource(0x9D, {});
    if (kind == "resource" || kind == "uav_typed") {
      const uint32_t opcode = kind == "resource" ? 0x58 : 0x9C;
      return resource(opcode | Find(kDimensions, words[1]) << 11, {Find(kReturnTypes, words[2])});
    }
    Register(kind, operand, words);
  }

  void Resource(uint32_t token, Operand operand, Words trailer,
                const std::vector<std::string_view>& options) {
    // "2:5" gives both ends of the register range, and a single number serves as both.
    const std::vector<std::string_view> range = Split(operand.indices[1], ':');
    // Replaces the indices by id, first and last register, where "*" as the end becomes all ones.
    // A constant buffer's size drops out here; it is already in the trailer.
    operand.indices = {operand.indices[0], std::string(range.front()),
                       range.back() == "*" ? "-1" : std::string(range.back())};
    uint32_t space = 0;
    // The options still contain the operand and the dimension; words that match neither test are
    // passed over.
    for (const std::string_view option : options) {
      if (option.starts_with("space=")) space = ParseNumber(option.substr(6));
      if (option == "ordered") token |= 0x20000;
    }
    Words words;
    Encode(operand, Form::kSource, words);
    // The space comes after whatever the kind itself adds.
    trailer.push_back(space);
    words.insert(words.end(), trailer.begin(), trailer.end());
    Emit(token, words);
  }

  void Register(std::string_view kind, const Operand& operand,
                const std::vector<std::string_view>& words) {
    static const std::map<std::string, uint32_t, std::less<>> kKinds = {
        {"input", 0x5F},        {"input_sgv", 0x60},    {"input_siv", 0x61}, {"input_ps", 0x62},
        {"input_ps_sgv", 0x63}, {"input_ps_siv", 0x64}, {"output", 0x65},    {"output_siv", 0x67}};
    uint32_t token = Find(kKinds, kind);
    // Stands for a register without further words; the loop below overwrites what they specify.
    Element element{"TEXCOORD", 0, 0, 3, 0, MaskOf(operand)};
    Words operands;
    Encode(operand, Form::kDestination, operands);
    for (size_t i = 1; i < words.size(); ++i) {
      if (words[i] == "uint") {
        element.component_type = 1;
      } else if (words[i] == "sint") {
        element.component_type = 2;
      } else if (kInterpolations.contains(words[i])) {
        token |= Find(kInterpolations, words[i]) << 11;
      } else {
        // Whatever is not a type or an interpolation has to be a system value, or Find fails.
        element.system_value = Find(kSystemValues, words[i]);
        element.semantic = "SV_" + std::string(words[i]);
        // Follows the operand's words, so the operand is encoded before this loop.
        operands.push_back(element.system_value);
      }
    }
    Emit(token, operands);
    const bool is_register =
        operand.type == kInput || operand.type == kOutput || operand.type == 25;  // control points
    // Others, such as "oDepth" or "vThreadID", are declared in the code but get no row in a
    // signature.
    if (!is_register) return;
    // The last index is the register; an input with one more index in front has its vertex or
    // control point there.
    element.register_index = ParseNumber(operand.indices.back());
    auto& elements = operand.type == kOutput ? outputs_ : inputs_;
    // Numbers equal semantics in the order of their declaration: the third TEXCOORD of a signature
    // gets 2.
    element.index = std::count_if(elements.begin(), elements.end(), [&](const Element& other) {
      return other.semantic == element.semantic;
    });
    elements.push_back(element);
  }

  static Words Signature(const std::vector<Element>& elements) {
    Words words{static_cast<uint32_t>(elements.size()), 8};
    std::string names;
    for (const Element& element : elements) {
      // Names follow the 8-byte header and 24 bytes per row. With two rows the first is at 56, and
      // after "TEXCOORD", padded to 12 bytes, the second is at 68.
      const uint32_t name = 8 + elements.size() * 24 + names.size();
      words.insert(words.end(), {name, element.index, element.system_value, element.component_type,
                                 element.register_index, element.mask | element.mask << 8});
      names += element.semantic;
      // Adds one to four zeros, so each name is terminated and the total can be copied as whole
      // words.
      names.resize((names.size() / 4 + 1) * 4);
    }
    const size_t start = words.size();
    words.resize(start + names.size() / 4);
    std::memcpy(words.data() + start, names.data(), names.size());
    return words;
  }

  Words code_;
  std::vector<Element> inputs_;
  std::vector<Element> outputs_;
};

}  // namespace

// Expects a finished container, and has to be called again after its contents change.
void Seal(std::vector<uint8_t>& container) {
  const auto checksum = platform::ShaderContainerChecksum(container);
  std::memcpy(container.data() + platform::kShaderChecksumOffset, checksum.data(), sizeof checksum);
}

std::vector<uint8_t> Assemble(std::string_view profile, std::string_view text) {
  return Assembler(profile, text).Container();
}

}  // namespace shader_assembler
