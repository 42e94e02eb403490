// Texels in host memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace qx4::d3d9 {

// Rows of texels or of blocks that somebody else owns.
struct ConstRows {
  const uint8_t* operator[](uint32_t row) const { return data + row * pitch; }

  const uint8_t* data;
  size_t pitch;
};

struct Rows {
  uint8_t* operator[](uint32_t row) const { return data + row * pitch; }
  operator ConstRows() const { return {data, pitch}; }

  uint8_t* data;
  size_t pitch;
};

using Rgba = std::array<uint8_t, 4>;

struct RgbaImage {
  RgbaImage(uint32_t image_width, uint32_t image_height)
      : width(image_width), height(image_height), texels(size_t{width} * height) {}

  Rgba& at(uint32_t x, uint32_t y) { return texels[size_t{y} * width + x]; }
  const Rgba& at(uint32_t x, uint32_t y) const { return texels[size_t{y} * width + x]; }
  Rows rows() { return {reinterpret_cast<uint8_t*>(texels.data()), width * sizeof(Rgba)}; }

  uint32_t width;
  uint32_t height;
  std::vector<Rgba> texels;  // the top row first
};

}  // namespace qx4::d3d9
