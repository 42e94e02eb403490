/*
 * Translates shader text to tokens in a single pass, line by line. The first line that is not
 * empty must be the version; each later one becomes an instruction token followed by its operands.
 * The Read functions take their part from the front of a shared Line and rely on being called in
 * the order of the text. They collect operands apart from the program, because the instruction's
 * token precedes them but needs their count. Errors arise without a line number, which Assemble
 * adds.
 */
#include "model3_assembler/model3_assembler.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "platform/shader_tokens.h"

namespace model3 {
namespace {

using namespace platform::tokens;
using std::string_view;
using Words = std::vector<uint32_t>;

// A row of a lookup table. Line::Take returns the first row whose name the text begins with, so a
// longer name must stand before a shorter one that it starts with.
template <class Value>
struct Named {
  string_view name;
  Value value;
};

constexpr Named<uint32_t> kVersions[] = {
    {"vs_3_0", kVertexShader3}, {"ps_3_0", kPixelShader3}, {"ps_2_0", kPixelShader2}};

// Followed by their number. No name comes behind one that it begins with.
constexpr Named<RegisterType> kNumberedRegisters[] = {
    {"oC", RegisterType::kColorOutput}, {"o", RegisterType::kOutput},
    {"r", RegisterType::kTemporary},    {"v", RegisterType::kInput},
    {"c", RegisterType::kConstant},     {"a", RegisterType::kAddress},
    {"t", RegisterType::kAddress},      {"i", RegisterType::kInteger},
    {"b", RegisterType::kBoolean},      {"s", RegisterType::kSampler},
    {"l", RegisterType::kLabel},        {"p", RegisterType::kPredicate},
};

// These are tried before the numbered registers; otherwise "oDepth" would be taken for an "o" that
// lacks its number.
constexpr Named<OperandToken> kSingleRegisters[] = {
    {"oDepth", OperandToken::Of(RegisterType::kDepthOutput, 0, 0)},
    {"aL", OperandToken::Of(RegisterType::kLoopCounter, 0, 0)},
    {"vPos", OperandToken::Of(RegisterType::kMiscellaneous, 0, 0)},
    {"vFace", OperandToken::Of(RegisterType::kMiscellaneous, 1, 0)},
};

// "positiont" has to precede "position", which would match it and leave the "t" behind.
constexpr Named<uint32_t> kUsages[] = {
    {"positiont", 9}, {"position", 0}, {"blendweight", 1}, {"blendindices", 2}, {"normal", 3},
    {"psize", 4},     {"texcoord", 5}, {"tangent", 6},     {"binormal", 7},     {"tessfactor", 8},
    {"color", 10},    {"fog", 11},     {"depth", 12},      {"sample", 13},
};

constexpr Named<TextureType> kTextureTypes[] = {
    {"2d", TextureType::k2D}, {"cube", TextureType::kCube}, {"volume", TextureType::kVolume}};

constexpr Named<Comparison> kComparisons[] = {
    {"_gt", Comparison::kGt}, {"_eq", Comparison::kEq}, {"_ge", Comparison::kGe},
    {"_lt", Comparison::kLt}, {"_ne", Comparison::kNe}, {"_le", Comparison::kLe},
};

// The values are flags that are combined with "|", so one destination can have several.
constexpr Named<uint32_t> kResultModifiers[] = {{"_sat", OperandToken::kSaturate},
                                                {"_pp", OperandToken::kPartialPrecision},
                                                {"_centroid", OperandToken::kCentroid}};

// These are spellings of "texld" that differ only in the control value of the token.
constexpr Named<uint32_t> kLookups[] = {{"texldp", kProjected}, {"texldb", kBiased}};
constexpr Named<uint32_t> kBooleans[] = {{"false", 0}, {"true", 1}};
// Both sets of letters lead to the same numbers, so "r" and "x" are interchangeable, even within
// one swizzle.
constexpr Named<uint32_t> kComponents[] = {{"x", 0}, {"y", 1}, {"z", 2}, {"w", 3},
                                           {"r", 0}, {"g", 1}, {"b", 2}, {"a", 3}};

// What is left of a line, which is taken from its front.
class Line {
 public:
  // Cuts off the comment at once, so a line with nothing else counts as empty.
  explicit Line(string_view text) : rest_(text.substr(0, text.find("//"))) { SkipSpaces(); }

  bool is_empty() const { return rest_.empty(); }
  [[noreturn]] void Fail(string_view expected) const {
    throw Error(fmt::format("expected {} at \"{}\"", expected, rest_));
  }

  void SkipSpaces() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r"), rest_.size()));
  }

  // Blanks are not skipped here, so parts of one operand must touch. Expect with a text skips them
  // on both sides, which allows them around commas and brackets.
  bool Take(string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  template <class Value, size_t kCount>
  std::optional<Value> Take(const Named<Value> (&names)[kCount]) {
    for (const auto& [name, value] : names) {
      if (Take(name)) return value;
    }
    return std::nullopt;
  }

  // On failure nothing is consumed, so a caller may treat the number as optional or report the
  // place where it should be.
  template <class Number>
  std::optional<Number> TakeNumber() {
    Number number;
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), number);
    if (error != std::errc()) return std::nullopt;
    rest_.remove_prefix(end - rest_.data());
    return number;
  }

  string_view TakeName() {
    // Stops at an underscore to leave the suffixes for later: "setp_gt" gives "setp" and keeps
    // "_gt".
    const string_view name = rest_.substr(0, rest_.find_first_of("_ \t\r"));
    rest_.remove_prefix(name.size());
    return name;
  }

  void Expect(string_view text) {
    SkipSpaces();
    if (!Take(text)) Fail(text);
    SkipSpaces();
  }

  template <class Value>
  Value Expect(std::optional<Value> value, string_view what) const {
    // The argument was taken before this call, and a failed Take consumes nothing, so the message
    // shows the text that did not match.
    if (!value) Fail(what);
    return *value;
  }

 private:
  string_view rest_;
};

// The address has a meaning only if the token is relative; the operand then takes two words
// instead of one.
struct Operand {
  OperandToken token;
  OperandToken address;

  void AppendTo(Words& words) const {
    words.push_back(Encode(token));
    if (token.relative) words.push_back(Encode(address));
  }
};

// Leaves the token's use at 0. The caller fills it in, because it holds a mask for a destination
// but a swizzle and modifier for a source.
OperandToken ReadRegister(Line& line) {
  constexpr uint32_t kNumbers = 2048;
  if (const auto single = line.Take(kSingleRegisters)) return *single;
  const RegisterType type = line.Expect(line.Take(kNumberedRegisters), "a register");
  const uint32_t number = line.Expect(line.TakeNumber<uint32_t>(), "a register's number");
  if (number >= kNumbers) line.Fail("a smaller number");
  return OperandToken::Of(type, number, 0);
}

// Packs four components of two bits, the first one lowest, and repeats the last letter given:
// ".xy" is 0, 1, 1, 1, which makes 0x54.
uint32_t ReadSwizzle(Line& line) {
  if (!line.Take(".")) return kNoSwizzle;
  uint32_t component = line.Expect(line.Take(kComponents), "a component");
  uint32_t swizzle = component;
  for (int i = 1; i < 4; ++i) {
    component = line.Take(kComponents).value_or(component);
    swizzle |= component << 2 * i;
  }
  return swizzle;
}

uint32_t ReadMask(Line& line) {
  if (!line.Take(".")) return kAllComponents;
  uint32_t mask = 0;
  while (const auto component = line.Take(kComponents)) {
    // A bit at this component or above means that the letter is repeated or out of order: after
    // ".z" the mask is 4, and an "x" shifts it by 0 and finds it set.
    if (mask >> *component) line.Fail("components in their order");
    mask |= 1u << *component;
  }
  if (!mask) line.Fail("a component");
  return mask;
}

// Reads the "[aL]" of "c2[aL]". The register's own number has been read by then and stays in its
// token, while the address register goes into a second one.
void ReadIndex(Line& line, Operand& operand) {
  if (!line.Take("[")) return;
  operand.token.relative = true;
  operand.address = ReadRegister(line);
  operand.address.use = ReadSwizzle(line);
  line.Expect("]");
}

Operand ReadDestination(Line& line, uint32_t modifiers) {
  Operand operand{ReadRegister(line)};
  ReadIndex(line, operand);
  // The mask and the result modifiers share one field, so they are merged here.
  operand.token.use = ReadMask(line) | modifiers;
  return operand;
}

Operand ReadSource(Line& line) {
  // The sign has to be remembered until "_abs" has been looked for, because "-r0_abs" is a single
  // modifier and not two.
  SourceModifier modifier = line.Take("!")   ? SourceModifier::kNot
                            : line.Take("-") ? SourceModifier::kNegate
                                             : SourceModifier::kNone;
  Operand operand{ReadRegister(line)};
  if (line.Take("_abs")) {
    modifier = modifier == SourceModifier::kNegate ? SourceModifier::kNegatedAbsolute
                                                   : SourceModifier::kAbsolute;
  }
  ReadIndex(line, operand);
  operand.token.use = OperandToken::SourceUse(ReadSwizzle(line), modifier);
  return operand;
}

// Suffixes may come in any order, as "_sat_pp" or "_pp_sat". The blanks behind them are skipped to
// reach the first operand.
uint32_t ReadResultModifiers(Line& line) {
  uint32_t modifiers = 0;
  while (const auto modifier = line.Take(kResultModifiers)) modifiers |= *modifier;
  line.SkipSpaces();
  return modifiers;
}

// Each of these appends the operands, and answers the instruction's token without its length.

InstructionToken ReadDeclaration(Line& line, Words& operands) {
  constexpr uint32_t kUsageIndices = 16;
  DeclarationToken declaration;
  // A plain "dcl" keeps the declaration's defaults. Otherwise the suffix is a texture type or a
  // usage with an optional index: "_texcoord1" is usage 5 with index 1, and "_texcoord" has index
  // 0.
  if (line.Take("_")) {
    if (const auto type = line.Take(kTextureTypes)) {
      declaration.texture_type = *type;
    } else {
      declaration.usage = line.Expect(line.Take(kUsages), "a usage");
      const uint32_t index = line.TakeNumber<uint32_t>().value_or(0);
      if (index >= kUsageIndices) line.Fail("a smaller index");
      declaration.usage_index = index;
    }
  }
  operands.push_back(Encode(declaration));
  // The modifiers stand before the register in the text. They are read first, since an argument is
  // evaluated before the call's body runs.
  ReadDestination(line, ReadResultModifiers(line)).AppendTo(operands);
  return InstructionToken{Opcode::kDcl};
}

InstructionToken ReadDefinition(Line& line, Opcode opcode, Words& operands) {
  line.SkipSpaces();
  ReadDestination(line, 0).AppendTo(operands);
  // A boolean constant has one value and the other kinds have four, so "def c8, 1, 0, -1, 0.5"
  // yields five operand words with its register.
  for (int i = 0; i < (opcode == Opcode::kDefb ? 1 : 4); ++i) {
    line.Expect(",");
    if (opcode == Opcode::kDef) {
      operands.push_back(Encode(line.Expect(line.TakeNumber<float>(), "a number")));
    } else if (opcode == Opcode::kDefi) {
      operands.push_back(Encode(line.Expect(line.TakeNumber<int32_t>(), "an integer")));
    } else {
      operands.push_back(line.Expect(line.Take(kBooleans), "true or false"));
    }
  }
  return InstructionToken{opcode};
}

InstructionToken ReadOperation(Line& line, string_view name, std::optional<Operand> predicate,
                               Words& operands) {
  uint32_t control = 0;
  const auto* lookup = std::ranges::find(kLookups, name, &Named<uint32_t>::name);
  if (lookup != std::end(kLookups)) {
    // The token has no opcode for these spellings, so the form is looked up as "texld" and the
    // difference goes into the control value.
    name = "texld";
    control = lookup->value;
  }
  const auto comparison = line.Take(kComparisons);
  if (comparison) control = static_cast<uint32_t>(*comparison);
  // Name and comparison must both fit, so a form that needs a comparison is not found without one,
  // and the reverse.
  const auto* form = std::ranges::find_if(kInstructionForms, [&](const InstructionForm& each) {
    return each.name == name && each.compares == comparison.has_value();
  });
  if (form == std::end(kInstructionForms)) throw Error(fmt::format("\"{}\" is unknown", name));

  // The length stays 0 until AssembleLine has counted the operands.
  const InstructionToken token{form->opcode, control, 0, predicate.has_value()};
  const uint32_t modifiers = ReadResultModifiers(line);
  for (size_t i = 0; i < form->operands.size(); ++i) {
    if (i > 0) line.Expect(",");
    if (!IsDestination(form->operands[i])) {
      ReadSource(line).AppendTo(operands);
      continue;
    }
    ReadDestination(line, modifiers).AppendTo(operands);
    // The predicate stands in front of the instruction in the text, but its token goes right
    // behind the destination. The exchange empties it, so it is appended once.
    if (predicate) std::exchange(predicate, std::nullopt)->AppendTo(operands);
  }
  // It is still there only if the form had no destination to put it behind.
  if (predicate) throw Error("flow control cannot be predicated");
  return token;
}

InstructionToken ReadInstruction(Line& line, Words& operands) {
  if (line.Take("dcl")) return ReadDeclaration(line, operands);
  // "defi" and "defb" must be tried before "def", which is the beginning of both.
  if (line.Take("defi")) return ReadDefinition(line, Opcode::kDefi, operands);
  if (line.Take("defb")) return ReadDefinition(line, Opcode::kDefb, operands);
  if (line.Take("def")) return ReadDefinition(line, Opcode::kDef, operands);
  std::optional<Operand> predicate;
  if (line.Take("(")) {
    // Reading it as a source lets "(!p0.x)" have its negation and its component.
    predicate = ReadSource(line);
    line.Expect(")");
  }
  const string_view name = line.TakeName();
  return ReadOperation(line, name, predicate, operands);
}

void AssembleLine(Line line, Words& words) {
  if (line.is_empty()) return;
  if (words.empty()) {
    words.push_back(line.Expect(line.Take(kVersions), "the version"));
  } else {
    Words operands;
    InstructionToken token = ReadInstruction(line, operands);
    // Counts words, not operands, and leaves out the token itself: "mov oC0, r0" has 2, and a
    // source such as "c2[aL]" adds 2 on its own.
    token.length = operands.size();
    words.push_back(Encode(token));
    words.insert(words.end(), operands.begin(), operands.end());
  }
  line.SkipSpaces();
  // Catches what the readers left over, such as a fifth letter in a swizzle or an operand too
  // many.
  if (!line.is_empty()) line.Fail("the end of the line");
}

}  // namespace

std::vector<uint32_t> Assemble(std::string_view text) {
  Words words;
  for (size_t number = 1; !text.empty(); ++number) {
    const string_view line = text.substr(0, text.find('\n'));
    // Drops the line break too; the minimum covers a last line that has none.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    try {
      AssembleLine(Line(line), words);
    } catch (const Error& error) {
      // Only this loop knows the number of the line, so the error is thrown anew with it in front.
      throw Error(fmt::format("line {}: {}", number, error.what()));
    }
  }
  // This happens if the text is empty or holds nothing but blanks and comments.
  if (words.empty()) throw Error("there is no version");
  words.push_back(kEnd);
  return words;
}

}  // namespace model3
