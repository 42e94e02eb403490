// The operands of shaders that are written at run time, as small values that read like assembly:
//
//   r0.xy              Temp(0)["xy"]
//   -|v2.w|            -Abs(Input(2).w())
//   cb1[r0.x + 4]      Constant(id, 1, Relative(Temp(0).x(), 4))
//   l(1.0), l(0xFF)    1.0f, 0xFF
//   l(0, 1, 2, 0)      {0, 1, 2}
//
// As in assembly, a swizzle goes by position, and its last letter repeats: an instruction that
// writes .zw reads the third and fourth letter of its sources.
#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "platform/shader_opcodes.h"

namespace zub::graphics {
namespace dxbc {

using platform::shader::OperandType;

// Masks have a bit for each component, swizzles two; x comes lowest.
inline constexpr uint32_t kAllComponents = 0b1111;
inline constexpr uint32_t kIdentitySwizzle = 0b11'10'01'00;

constexpr uint32_t FirstComponents(uint32_t count) { return (1u << count) - 1; }
constexpr uint32_t Replicate(uint32_t component) { return component * 0b01'01'01'01; }
constexpr uint32_t SwizzleEntry(uint32_t swizzle, uint32_t position) {
  return swizzle >> position * 2 & 3;
}

// The swizzle that picks with `outer` from what `inner` has picked.
constexpr uint32_t ComposeSwizzles(uint32_t inner, uint32_t outer) {
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) swizzle |= SwizzleEntry(inner, SwizzleEntry(outer, i)) << i * 2;
  return swizzle;
}

// The components that a swizzle names.
constexpr uint32_t SwizzleMask(uint32_t swizzle) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 4; ++i) mask |= 1u << SwizzleEntry(swizzle, i);
  return mask;
}

// A swizzle in letters, such as "xy". Other letters do not compile.
struct Letters {
  template <size_t kSize>
  requires(kSize >= 2 && kSize <= 5) consteval Letters(const char (&letters)[kSize]) {
    constexpr uint32_t kComponentsFromW[] = {3, 0, 1, 2};
    for (size_t i = 0; i < 4; ++i) {
      swizzle |= kComponentsFromW[letters[i < kSize - 1 ? i : kSize - 2] - 'w'] << i * 2;
    }
  }

  uint32_t swizzle = 0;
};

// No double: whether a literal is an integer or a float has to be plain to see.
template <typename T>
concept Literal = std::same_as<T, float> || std::integral<T> || std::is_enum_v<T>;

template <Literal T>
constexpr uint32_t LiteralBits(T value) {
  if constexpr (std::same_as<T, float>) {
    return std::bit_cast<uint32_t>(value);
  } else {
    return static_cast<uint32_t>(value);
  }
}

}  // namespace dxbc

// A number, plus a component of a temporary where there is one.
struct DxbcOperandIndex {
  static constexpr uint32_t kNotRelative = UINT32_MAX;

  constexpr DxbcOperandIndex(uint32_t index = 0, uint32_t relative = kNotRelative)
      : index(index), relative(relative) {}

  void Encode(std::vector<uint32_t>& code) const;

  uint32_t index;
  uint32_t relative;  // the temporary's number * 4 + the component
};

// Which register an operand names.
struct DxbcOperandAddress {
  dxbc::OperandType type = dxbc::OperandType::kNull;
  uint32_t dimension = 0;
  std::array<DxbcOperandIndex, 3> indices{};
};

// Components of a register: written by their mask, read by their swizzle.
struct DxbcRegister {
  // These pick among the components picked so far: r["zw"].x() is r.z().
  constexpr DxbcRegister Swizzle(uint32_t picks) const {
    const uint32_t composed = dxbc::ComposeSwizzles(swizzle, picks);
    return {address, dxbc::SwizzleMask(composed), composed};
  }
  constexpr DxbcRegister operator[](dxbc::Letters letters) const {
    return Swizzle(letters.swizzle);
  }
  constexpr DxbcRegister operator[](uint32_t i) const { return Swizzle(dxbc::Replicate(i)); }
  constexpr DxbcRegister x() const { return Swizzle(dxbc::Replicate(0)); }
  constexpr DxbcRegister y() const { return Swizzle(dxbc::Replicate(1)); }
  constexpr DxbcRegister z() const { return Swizzle(dxbc::Replicate(2)); }
  constexpr DxbcRegister w() const { return Swizzle(dxbc::Replicate(3)); }

  // Writes only these components of the register, and reads as before.
  constexpr DxbcRegister Mask(uint32_t components) const { return {address, components, swizzle}; }

  DxbcOperandAddress address;
  uint32_t mask = dxbc::kAllComponents;
  uint32_t swizzle = dxbc::kIdentitySwizzle;
};

struct DxbcDestOperand {
  constexpr DxbcDestOperand(const DxbcRegister& r) : address(r.address), write_mask(r.mask) {}

  // The components that an instruction with this destination reads of its sources.
  uint32_t ComputedComponents() const;

  void Encode(std::vector<uint32_t>& code, bool in_declaration = false) const;

  DxbcOperandAddress address;
  uint32_t write_mask;
  bool saturate = false;
};

struct DxbcSrcOperand {
  // How an instruction reads the operand.
  struct Use {
    uint32_t components = 0;     // none: the first of the swizzle alone
    bool integer = false;        // what the modifiers do to a literal
    bool force_swizzle = false;  // even for a single component
    bool in_declaration = false;
  };

  constexpr DxbcSrcOperand(const DxbcRegister& r) : address(r.address), swizzle(r.swizzle) {}

  // One literal stands in every component; after several come zeros.
  template <dxbc::Literal T>
  constexpr DxbcSrcOperand(T value) : DxbcSrcOperand(value, value, value, value) {}
  template <dxbc::Literal... T>
  requires(sizeof...(T) >= 2 && sizeof...(T) <= 4) constexpr DxbcSrcOperand(T... values)
      : address{dxbc::OperandType::kImmediate}, immediate{dxbc::LiteralBits(values)...} {}
  template <dxbc::Literal T>
  constexpr DxbcSrcOperand(const std::array<T, 4>& values)
      : DxbcSrcOperand(values[0], values[1], values[2], values[3]) {}

  constexpr DxbcSrcOperand Swizzle(uint32_t picks) const {
    DxbcSrcOperand picked = *this;
    picked.swizzle = dxbc::ComposeSwizzles(swizzle, picks);
    return picked;
  }
  constexpr DxbcSrcOperand operator[](dxbc::Letters letters) const {
    return Swizzle(letters.swizzle);
  }
  constexpr DxbcSrcOperand operator[](uint32_t i) const { return Swizzle(dxbc::Replicate(i)); }
  constexpr DxbcSrcOperand x() const { return Swizzle(dxbc::Replicate(0)); }
  constexpr DxbcSrcOperand y() const { return Swizzle(dxbc::Replicate(1)); }
  constexpr DxbcSrcOperand z() const { return Swizzle(dxbc::Replicate(2)); }
  constexpr DxbcSrcOperand w() const { return Swizzle(dxbc::Replicate(3)); }

  void Encode(std::vector<uint32_t>& code, Use use) const;

  DxbcOperandAddress address;
  uint32_t swizzle = dxbc::kIdentitySwizzle;
  bool absolute = false;
  bool negate = false;  // after `absolute`
  std::array<uint32_t, 4> immediate{};
};

constexpr DxbcSrcOperand operator-(DxbcSrcOperand source) {
  source.negate = !source.negate;
  return source;
}

constexpr DxbcSrcOperand Abs(DxbcSrcOperand source) {
  source.absolute = true;
  source.negate = false;
  return source;
}

// The result is clamped to 0..1, and NaN becomes 0.
constexpr DxbcDestOperand Saturate(DxbcDestOperand destination, bool saturate = true) {
  destination.saturate = saturate;
  return destination;
}

namespace dxbc {

template <typename... Indices>
constexpr DxbcRegister Register(OperandType type, Indices... indices) {
  return {{type, sizeof...(indices), {DxbcOperandIndex(indices)...}}};
}

// An index that is `offset` plus the first component that is picked of a temporary.
constexpr DxbcOperandIndex Relative(const DxbcRegister& temp, uint32_t offset = 0) {
  return {offset, temp.address.indices[0].index * 4 + SwizzleEntry(temp.swizzle, 0)};
}

constexpr DxbcRegister Temp(uint32_t number) { return Register(OperandType::kTemp, number); }
constexpr DxbcRegister IndexableTemp(uint32_t array, DxbcOperandIndex element) {
  return Register(OperandType::kIndexableTemp, array, element);
}
constexpr DxbcRegister Input(uint32_t number) { return Register(OperandType::kInput, number); }
constexpr DxbcRegister Output(uint32_t number) { return Register(OperandType::kOutput, number); }

// Of geometry and domain shaders. A declaration gives the number of vertices for the vertex.
constexpr DxbcRegister VertexInput(DxbcOperandIndex vertex, uint32_t number) {
  return Register(OperandType::kInput, vertex, number);
}
constexpr DxbcRegister ControlPointInput(DxbcOperandIndex vertex, uint32_t number) {
  return Register(OperandType::kInputControlPoint, vertex, number);
}

// What is bound: `id` names the declared range, `slot` a register in it.
constexpr DxbcRegister Constant(uint32_t id, uint32_t slot, DxbcOperandIndex vector) {
  return Register(OperandType::kConstantBuffer, id, slot, vector);
}
constexpr DxbcRegister Resource(uint32_t id, DxbcOperandIndex slot) {
  return Register(OperandType::kResource, id, slot);
}
constexpr DxbcRegister Sampler(uint32_t id, DxbcOperandIndex slot) {
  return Register(OperandType::kSampler, id, slot);
}
constexpr DxbcRegister Uav(uint32_t id, DxbcOperandIndex slot) {
  return Register(OperandType::kUnorderedAccess, id, slot);
}

constexpr DxbcRegister Stream(uint32_t number) { return Register(OperandType::kStream, number); }

inline constexpr DxbcRegister kNull = Register(OperandType::kNull);
inline constexpr DxbcRegister kDomainLocation = Register(OperandType::kDomainLocation);
inline constexpr DxbcRegister kThreadId = Register(OperandType::kThreadId);
inline constexpr DxbcRegister kInputCoverage = Register(OperandType::kInputCoverage).x();
inline constexpr DxbcRegister kOutputCoverage = Register(OperandType::kOutputCoverage);
inline constexpr DxbcRegister kOutputDepth = Register(OperandType::kOutputDepth);
inline constexpr DxbcRegister kOutputDepthLessEqual = Register(OperandType::kOutputDepthLessEqual);
inline constexpr DxbcRegister kOutputStencil = Register(OperandType::kOutputStencil);

}  // namespace dxbc
}  // namespace zub::graphics
