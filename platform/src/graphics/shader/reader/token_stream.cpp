/*
 * Cuts the tokens into instructions and decodes operands from their bit fields. NextInstruction
 * sets a window on one instruction, and Next, ReadOperand and ReadIndex consume it from the front,
 * so that no operand can read into the next instruction. Tokens have to be taken in the order in
 * which they are encoded.
 */
#include "shader/reader/token_stream.h"

namespace platform::shader {

bool TokenStream::NextInstruction() {
  if (rest_.empty() || !error_.empty()) return false;
  uint32_t length = rest_[0] >> 24 & 0x7F;
  // Custom data carries its length in the second token; if that is absent, the length of 0 fails
  // below.
  if (OpcodeOf(rest_[0]) == Opcode::kCustomData) length = rest_.size() > 1 ? rest_[1] : 0;
  // A length of 0 would leave the loop over instructions on the same token for ever.
  if (length == 0 || length > rest_.size()) {
    Fail("wrong instruction length");
    return false;
  }
  instruction_ = rest_.first(length);
  rest_ = rest_.subspan(length);
  return true;
}

uint32_t TokenStream::Next() {
  if (instruction_.empty()) {
    Fail("an instruction is shorter than its operands");
    return 0;
  }
  const uint32_t token = instruction_.front();
  instruction_ = instruction_.subspan(1);
  return token;
}

Operand TokenStream::ReadOperand() {
  const uint32_t token = Next();
  Operand operand{
      .type = static_cast<OperandType>(token >> 12 & 0xFF),
      .dimensions = static_cast<uint8_t>(token >> 20 & 3),
  };
  // A domain shader has no other inputs.
  if (operand.type == OperandType::kInputControlPoint) operand.type = OperandType::kInput;
  const uint32_t component_count = token & 3;
  if (component_count == 3) Fail("an operand has more than four components");
  if (component_count == 2) {
    const uint32_t selection = token >> 4;
    switch (token >> 2 & 3) {
      case 0:
        operand.mask = selection & 0xF;
        break;
      case 1:
        // Two bits for each component, the lowest first: 0xE4 gives 0, 1, 2, 3.
        for (size_t i = 0; i < 4; ++i) operand.swizzle[i] = selection >> 2 * i & 3;
        break;
      default:
        // One selected component is repeated in all four places.
        operand.swizzle.fill(selection & 3);
        break;
    }
  } else if (component_count == 1) {
    operand.mask = 1;
    operand.swizzle.fill(0);
  }
  if (operand.type == OperandType::kNull) operand.mask = 0;
  // Ends on damaged input too, since Next gives 0 after the end and 0 has no extension bit.
  for (bool extended = IsExtended(token); extended;) {
    constexpr uint32_t kModifier = 1;
    const uint32_t extension = Next();
    if ((extension & 0x3F) == kModifier) {
      operand.negate = (extension >> 6 & 1) != 0;
      operand.absolute = (extension >> 7 & 1) != 0;
    }
    extended = IsExtended(extension);
  }
  if (operand.type == OperandType::kImmediate) {
    const size_t count = component_count == 2 ? 4 : component_count;
    for (size_t i = 0; i < count; ++i) operand.immediate[i] = Next();
  }
  for (size_t i = 0; i < operand.dimensions; ++i) {
    // The three-bit forms start at bits 22, 25 and 28.
    operand.indices[i] = ReadIndex(token >> (22 + 3 * i) & 7);
  }
  return operand;
}

Index TokenStream::ReadIndex(uint32_t representation) {
  enum { kImmediate32 = 0, kRelative = 2, kImmediate32PlusRelative = 3 };
  Index index;
  if (representation == kImmediate32 || representation == kImmediate32PlusRelative) {
    // The number comes before the register when an index has both.
    index.value = Next();
  }
  if (representation == kRelative || representation == kImmediate32PlusRelative) {
    // A relative index that is relative again has no end on damaged input.
    constexpr uint32_t kSelectedTempComponent = 0x0010000A;
    const uint32_t token = Next();
    // Bits 4 and 5 choose the component, so they are left out of the comparison.
    if ((token & ~0x30u) != kSelectedTempComponent) {
      Fail("an index is neither a number nor a temporary");
      return index;
    }
    index.component = token >> 4 & 3;
    // The top bit is cleared because a negative `temp` means no register.
    index.temp = static_cast<int32_t>(Next() & 0x7FFFFFFF);
    if (static_cast<uint32_t>(index.temp) >= program_.temps) Fail("an undeclared temporary");
  } else if (representation != kImmediate32) {
    Fail("an index has an unknown form");
  }
  return index;
}

void TokenStream::Fail(std::string_view reason) {
  if (error_.empty()) error_ = reason;
}

}  // namespace platform::shader
