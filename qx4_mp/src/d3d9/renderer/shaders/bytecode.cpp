/*
 * Walks shader tokens one instruction at a time and rewrites some of them in place, so that their
 * number stays the same. InstructionsOf does the walk, and the searches for definitions,
 * declarations and sources build on its list. A rewrite that needs a known value such as 1 or 0
 * borrows it from a def already in the shader, and gives up when none fits. The list is complete
 * before a caller goes through it, so a loop may overwrite the tokens it has reached.
 */
#include "shaders/bytecode.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/d3d9.h"
#include "platform/shader_tokens.h"

namespace qx4::d3d9 {
namespace {

using namespace platform::tokens;

constexpr uint32_t kRgbComponents = 0b0111;
constexpr uint32_t kComponentW = 3;

// Where an instruction lies among the tokens.
struct Instruction {
  Opcode opcode;
  size_t at;
  size_t end;

  size_t operand_count() const { return end - at - 1; }
  bool is_declaration() const {
    return opcode == Opcode::kDcl || opcode == Opcode::kDef || opcode == Opcode::kDefi ||
           opcode == Opcode::kDefb;
  }
  // ifc and breakc write no register, so their sources follow the opcode token at once. Otherwise
  // a destination is taken to come first: a mov at 10 has its source at 12.
  size_t first_source() const {
    return at + (opcode == Opcode::kIfc || opcode == Opcode::kBreakc ? 1 : 2);
  }
};

std::vector<Instruction> InstructionsOf(std::span<const uint32_t> tokens) {
  std::vector<Instruction> instructions;
  // Token 0 is the version. Nothing but the end token stops the loop, so tokens without one would
  // be read past their end. Comments are left out because their contents are not operands.
  for (size_t at = 1; tokens[at] != kEnd; at += LengthOf(tokens[at])) {
    const Opcode opcode = Decode<InstructionToken>(tokens[at]).opcode;
    if (opcode != Opcode::kComment) instructions.push_back({opcode, at, at + LengthOf(tokens[at])});
  }
  return instructions;
}

struct Definition {
  size_t at;
  uint32_t constant;
  Vector value;

  // The first component for which the test holds.
  template <class Test>
  std::optional<uint32_t> Find(Test test) const {
    const auto found = std::ranges::find_if(value, test);
    return found == value.end() ? std::nullopt : std::optional<uint32_t>(found - value.begin());
  }
};

std::vector<Definition> DefinitionsOf(std::span<const uint32_t> tokens) {
  std::vector<Definition> definitions;
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    // A def has a register and four floats. A def at 7 has its register in token 8 and its values
    // in 9 to 12; defi and defb are passed over, since they define no float constants.
    if (instruction.opcode != Opcode::kDef || instruction.operand_count() != 5) continue;
    Definition definition = {instruction.at,
                             Decode<OperandToken>(tokens[instruction.at + 1]).number};
    std::ranges::transform(tokens.subspan(instruction.at + 2, 4), definition.value.begin(),
                           Decode<float>);
    definitions.push_back(definition);
  }
  return definitions;
}

// visit(what is declared, the register).
template <class Visit>
void ForEachDcl(std::span<const uint32_t> tokens, Visit visit) {
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    if (instruction.opcode != Opcode::kDcl || instruction.operand_count() != 2) continue;
    visit(Decode<DeclarationToken>(tokens[instruction.at + 1]),
          Decode<OperandToken>(tokens[instruction.at + 2]));
  }
}

// visit(place of the token, the source).
template <class Visit>
void ForEachSource(std::span<const uint32_t> tokens, Visit visit) {
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    if (instruction.is_declaration()) continue;
    for (size_t at = instruction.first_source(); at < instruction.end; ++at) {
      visit(at, Decode<OperandToken>(tokens[at]));
    }
  }
}

// A constant of the shader's own that has a 1 and a 0 among its components. A rewrite uses it,
// since it has no room for a definition of its own.
struct OneAndZero {
  size_t at;
  uint32_t constant;
  uint32_t one, zero;  // components
};

// Both values must come from one definition, so that a single operand can pick them by swizzle.
// For def c5, 0, 0.5, 1, 0 the result has one = 2 and zero = 0.
std::optional<OneAndZero> FindOneAndZero(std::span<const uint32_t> tokens) {
  for (const Definition& definition : DefinitionsOf(tokens)) {
    const auto one = definition.Find([](float value) { return value == 1; });
    const auto zero = definition.Find([](float value) { return value == 0; });
    if (one && zero) return OneAndZero{definition.at, definition.constant, *one, *zero};
  }
  return std::nullopt;
}

// Two bits for each component, x lowest: Swizzle(2, 0, 2, 2) is 2 + 0 + 32 + 128 = 162.
constexpr uint32_t Swizzle(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  return x | y << 2 | z << 4 | w << 6;
}
constexpr uint32_t Broadcast(uint32_t component) {
  return Swizzle(component, component, component, component);
}

bool WritesColor(std::span<const uint32_t> tokens, const Instruction& instruction) {
  // Two operands or more also mean at least three tokens, which is the room that
  // RewriteColorOutputSource needs for its mov.
  if (instruction.is_declaration() || instruction.operand_count() < 2) return false;
  const auto destination = Decode<OperandToken>(tokens[instruction.at + 1]);
  return destination.type() == RegisterType::kColorOutput && destination.number == 0;
}

constexpr size_t kMovLength = 3;

void WriteMov(std::span<uint32_t> tokens, OperandToken destination, OperandToken source) {
  tokens[0] = Encode(InstructionToken{.opcode = Opcode::kMov, .length = kMovLength - 1});
  tokens[1] = Encode(destination);
  tokens[2] = Encode(source);
}

bool EndWithColor(std::span<uint32_t> tokens, size_t at, OperandToken color) {
  // The mov and the new end take four tokens. Of 20 tokens, 16 is the last place that fits; at 17
  // nothing is written.
  if (at + kMovLength >= tokens.size()) return false;
  WriteMov(tokens.subspan(at), OperandToken::Destination(RegisterType::kColorOutput, 0), color);
  tokens[at + kMovLength] = kEnd;
  return true;
}

}  // namespace

ShaderDeclarations CollectShaderLiterals(std::span<const uint32_t> tokens) {
  ShaderDeclarations declared;
  for (const Definition& definition : DefinitionsOf(tokens)) {
    if (definition.constant >= kConstantCount) continue;
    declared.def_mask.set(definition.constant);
    // The mask goes on past the limit, so def_mask can name constants that literals lacks.
    if (declared.literals.size() < ShaderDeclarations::kMaxLiterals) {
      declared.literals.push_back({definition.constant, definition.value});
    }
  }
  ForEachDcl(tokens, [&](DeclarationToken, OperandToken declared_register) {
    if (declared_register.type() == RegisterType::kSampler &&
        declared_register.number < kSamplerCount) {
      declared.sampler_mask |= 1u << declared_register.number;
    }
  });
  return declared;
}

bool ReadsConstantWindow(std::span<const uint32_t> tokens, uint32_t low, uint32_t high) {
  const std::vector<Definition> definitions = DefinitionsOf(tokens);
  bool reads = false;
  ForEachSource(tokens, [&](size_t, OperandToken source) {
    const uint32_t number = source.number;
    reads |= source.type() == RegisterType::kConstant && number >= low && number <= high &&
             !std::ranges::count(definitions, number, &Definition::constant);
  });
  return reads;
}

uint32_t RewriteOrphanTexcoords(std::span<uint32_t> tokens, uint32_t mask, bool param_gen) {
  const std::optional<OneAndZero> values = FindOneAndZero(tokens);
  if (!values) return 0;
  std::vector<uint32_t> orphans;
  ForEachDcl(tokens, [&](DeclarationToken declaration, OperandToken input) {
    if (declaration.usage == D3DDECLUSAGE_TEXCOORD && mask >> declaration.usage_index & 1 &&
        input.type() == RegisterType::kInput) {
      orphans.push_back(input.number);
    }
  });

  uint32_t reads = 0;
  ForEachSource(tokens, [&](size_t at, OperandToken source) {
    if (source.type() != RegisterType::kInput ||
        !std::ranges::count(orphans, uint32_t{source.number})) {
      return;
    }
    // Each component follows what the old swizzle selected. With one = 2 and zero = 0, a read of
    // .xyzw becomes .xxxz of the constant, and .wwww becomes .zzzz unless param_gen is set.
    const auto component = [&](uint32_t i) {
      const bool reads_w = (source.swizzle() >> 2 * i & 3) == kComponentW;
      return reads_w && !param_gen ? values->one : values->zero;
    };
    // The modifier stays, so a negated w reads as -1.
    OperandToken constant = OperandToken::Source(
        RegisterType::kConstant, values->constant,
        Swizzle(component(0), component(1), component(2), component(3)), source.modifier());
    constant.relative = source.relative;
    tokens[at] = Encode(constant);
    ++reads;
  });
  return reads;
}

// Each instruction that writes the colour becomes a move, and a comment takes up its tokens that
// are left over.
bool RewriteColorOutputSource(std::span<uint32_t> tokens, uint32_t temporary) {
  bool has_changed = false;
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    if (!WritesColor(tokens, instruction)) continue;
    // The old destination is decoded and put back, which keeps its write mask.
    WriteMov(tokens.subspan(instruction.at), Decode<OperandToken>(tokens[instruction.at + 1]),
             OperandToken::Source(RegisterType::kTemporary, temporary));
    // The tokens must still add up for the next walk. A mad takes 5, so 2 are left after the mov,
    // and a comment of length 1 fills them: its own token and one more.
    if (const uint32_t rest = instruction.end - instruction.at - kMovLength) {
      tokens[instruction.at + kMovLength] = Encode(CommentToken{.length = rest - 1});
    }
    has_changed = true;
  }
  return has_changed;
}

bool RewriteSolidColor(std::span<uint32_t> tokens) {
  const std::optional<OneAndZero> values = FindOneAndZero(tokens);
  if (!values) return false;
  const auto [definition_at, constant, one, zero] = *values;
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    // Cutting the shader off before the def would lose the constant that the colour reads.
    // Declarations after the def are passed over as well.
    if (instruction.at < definition_at || instruction.is_declaration()) continue;
    // Red, blue and alpha take the 1 and green takes the 0. Only this first place is tried, as
    // later ones have less room.
    return EndWithColor(
        tokens, instruction.at,
        OperandToken::Source(RegisterType::kConstant, constant, Swizzle(one, zero, one, one)));
  }
  return false;
}

// The choice is made by a cmp instruction, which takes its second source where the first is not
// negative, and otherwise its third.
bool RewriteForceBranch(std::span<uint32_t> tokens, uint32_t side) {
  for (const Definition& definition : DefinitionsOf(tokens)) {
    // A def must offer both signs, whichever side is asked for, and -0 does not count as the zero.
    const auto zero =
        definition.Find([](float value) { return value == 0 && !std::signbit(value); });
    const auto negative = definition.Find([](float value) { return value < 0; });
    if (!zero || !negative) continue;

    const OperandToken selector = OperandToken::Source(RegisterType::kConstant, definition.constant,
                                                       Broadcast(side == 2 ? *negative : *zero));
    bool has_changed = false;
    for (const Instruction& instruction : InstructionsOf(tokens)) {
      if (instruction.opcode == Opcode::kCmp && instruction.operand_count() == 4 &&
          WritesColor(tokens, instruction) &&
          Decode<OperandToken>(tokens[instruction.at + 1]).mask() & kRgbComponents) {
        // The whole operand is replaced, since a negate left over from the old one would turn the
        // negative selector positive.
        tokens[instruction.first_source()] = Encode(selector);
        has_changed = true;
      }
    }
    return has_changed;
  }
  return false;
}

std::optional<size_t> RewriteTruncate(std::span<uint32_t> tokens, size_t at,
                                      const DisplayedRegister& displayed) {
  // A broadcast of 1 gives component 0 and 4 gives component 3, while 0 keeps the register's
  // components as they are.
  const OperandToken color = OperandToken::Source(
      displayed.is_input ? RegisterType::kInput : RegisterType::kTemporary, displayed.number,
      displayed.broadcast ? Broadcast((displayed.broadcast - 1) % 4) : kNoSwizzle,
      displayed.negate ? SourceModifier::kNegate : SourceModifier::kNone);
  for (const Instruction& instruction : InstructionsOf(tokens)) {
    // A place inside an instruction moves on to the next one: with instructions at 10 and 14, 12
    // ends the shader at 14.
    if (instruction.at < at) continue;
    if (EndWithColor(tokens, instruction.at, color)) return instruction.at;
    break;
  }
  return std::nullopt;
}

}  // namespace qx4::d3d9
