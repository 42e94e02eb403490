// A fetch's swizzle, done by the CPU: Direct3D 9 samples the components as they are.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace qx4::d3d9 {

// The first four values of a selector take a component. The others take a constant: 0, but for one
// that takes 1.
inline constexpr uint32_t kFirstConstantSelector = 4;
inline constexpr uint32_t kSelectorOfOne = 5;
inline constexpr uint32_t kIdentitySwizzle = 0x688;

// The selectors of a swizzle, for x, y, z and w.
constexpr std::array<uint32_t, 4> SelectorsOf(uint32_t swizzle) {
  return {swizzle & 7, swizzle >> 3 & 7, swizzle >> 6 & 7, swizzle >> 9 & 7};
}

// The selectors for the bytes of A8R8G8B8: blue, green, red, alpha.
struct TexelSwizzle {
  std::array<uint32_t, 4> selectors;
  bool is_host_order;
};

TexelSwizzle UnpackFetchSwizzle(uint32_t swizzle);
void ApplyTexelSwizzle(uint8_t* row, size_t texel_count, const TexelSwizzle& swizzle);

}  // namespace qx4::d3d9
