/*
 * Encodes operands as tokens: one that holds the type, the components and the kinds of indices,
 * then modifiers if there are some, then the indices. Literals have their values in place of
 * indices. An index may be relative to a temporary, which is encoded as an operand of its own
 * inside the outer one. The type decides through ShapeOf which component bits are allowed.
 */
#include "zub/graphics/dxbc/operand.h"

namespace zub::graphics {
namespace {

using dxbc::OperandType;
using dxbc::SwizzleEntry;

// The low four bits of an operand token: how many components it has, and how they are named.
constexpr uint32_t kOneComponent = 0x1;
// All three forms below have four components. The higher two bits tell whether a mask, a swizzle
// or a single selected component follows from bit 4.
constexpr uint32_t kMasked = 0x2;
constexpr uint32_t kSwizzled = 0x6;
constexpr uint32_t kSelected = 0xA;

constexpr uint32_t kSignBit = 1u << 31;
constexpr uint32_t kHasModifier = 1u << 31;

enum class Shape { kNone, kScalar, kVector };

Shape ShapeOf(OperandType type, bool in_declaration) {
  switch (type) {
    case OperandType::kNull:
    case OperandType::kStream:
      return Shape::kNone;
    case OperandType::kOutputDepth:
    case OperandType::kOutputDepthLessEqual:
    case OperandType::kOutputCoverage:
    case OperandType::kOutputStencil:
      return Shape::kScalar;
    case OperandType::kSampler:
      // A sampler is declared with a swizzle, but has no components when an instruction uses it.
      return in_declaration ? Shape::kVector : Shape::kNone;
    case OperandType::kInputCoverage:
      return in_declaration ? Shape::kScalar : Shape::kVector;
    default:
      return Shape::kVector;
  }
}

// The operand token without its components.
uint32_t AddressToken(const DxbcOperandAddress& address) {
  constexpr uint32_t kRelative = 2;
  constexpr uint32_t kImmediatePlusRelative = 3;
  uint32_t token = static_cast<uint32_t>(address.type) << 12 | address.dimension << 20;
  for (uint32_t i = 0; i < address.dimension; ++i) {
    const DxbcOperandIndex& index = address.indices[i];
    if (index.relative == DxbcOperandIndex::kNotRelative) continue;
    // Each index has three bits from bit 22 on. The choice must agree with
    // DxbcOperandIndex::Encode, which leaves out a zero index beside a register.
    token |= (index.index ? kImmediatePlusRelative : kRelative) << (22 + i * 3);
  }
  return token;
}

void EncodeIndices(const DxbcOperandAddress& address, std::vector<uint32_t>& code) {
  for (uint32_t i = 0; i < address.dimension; ++i) address.indices[i].Encode(code);
}

// Positions that are not read repeat the first that is.
uint32_t SwizzleOfRead(uint32_t swizzle, uint32_t components, uint32_t first) {
  uint32_t read = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    // Two bits for each position. With the identity swizzle and y and z read, the positions become
    // y, y, z, y, which is 0x65.
    read |= SwizzleEntry(swizzle, components >> i & 1 ? i : first) << i * 2;
  }
  return read;
}

uint32_t ModifiedLiteral(const DxbcSrcOperand& source, uint32_t position, bool integer) {
  uint32_t value = source.immediate[SwizzleEntry(source.swizzle, position)];
  const auto negated = [&] { return integer ? 0 - value : value ^ kSignBit; };
  // The absolute value is taken before the negation, so both together give -|x|. The integer -2
  // turns into 2 and then back into -2.
  if (source.absolute && (value & kSignBit)) value = negated();
  return source.negate ? negated() : value;
}

}  // namespace

void DxbcOperandIndex::Encode(std::vector<uint32_t>& code) const {
  if (relative == kNotRelative || index) code.push_back(index);
  if (relative != kNotRelative) {
    // The number counts components across temporaries: 13 is component 1 of temporary 3.
    DxbcSrcOperand(dxbc::Temp(relative / 4)[relative % 4]).Encode(code, {});
  }
}

uint32_t DxbcDestOperand::ComputedComponents() const {
  const Shape shape = ShapeOf(address.type, false);
  return shape == Shape::kVector ? write_mask : shape == Shape::kScalar ? 1 : 0;
}

void DxbcDestOperand::Encode(std::vector<uint32_t>& code, bool in_declaration) const {
  const Shape shape = ShapeOf(address.type, in_declaration);
  uint32_t token = AddressToken(address);
  if (shape == Shape::kScalar) token |= kOneComponent;
  // Mask 0 leaves the component bits clear, which atomic operations rely on.
  if (shape == Shape::kVector && write_mask) token |= kMasked | write_mask << 4;
  code.push_back(token);
  EncodeIndices(address, code);
}

void DxbcSrcOperand::Encode(std::vector<uint32_t>& code, Use use) const {
  const bool swizzled = use.force_swizzle || std::popcount(use.components) > 1;
  // With nothing read, the first component stands in, as countr_zero would return 32.
  const uint32_t first = use.components ? std::countr_zero(use.components) : 0;
  uint32_t token = AddressToken(address);

  if (address.type == OperandType::kImmediate) {
    if (!swizzled) {
      code.push_back(token | kOneComponent);
      code.push_back(ModifiedLiteral(*this, first, use.integer));
      return;
    }
    // The literals are already put in order by the swizzle, so the token has the identity. Four
    // values follow in any case, with zero where nothing is read.
    code.push_back(token | kSwizzled | dxbc::kIdentitySwizzle << 4);
    for (uint32_t i = 0; i < 4; ++i) {
      code.push_back(use.components >> i & 1 ? ModifiedLiteral(*this, i, use.integer) : 0);
    }
    return;
  }

  const Shape shape = ShapeOf(address.type, use.in_declaration);
  if (shape == Shape::kScalar) token |= swizzled ? kSwizzled : kOneComponent;
  if (shape == Shape::kVector) {
    token |= swizzled ? kSwizzled | SwizzleOfRead(swizzle, use.components, first) << 4
                      : kSelected | SwizzleEntry(swizzle, first) << 4;
  }
  const bool modified = absolute || negate;
  code.push_back(modified ? token | kHasModifier : token);
  // The modifiers come between the operand token and its indices. Both together give 0xC1.
  if (modified) code.push_back(1 | negate << 6 | absolute << 7);
  EncodeIndices(address, code);
}

}  // namespace zub::graphics
