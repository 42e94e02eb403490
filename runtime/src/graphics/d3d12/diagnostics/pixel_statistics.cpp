/*
 * Walks the picture row by row, gathers the statistics of its pixels and formats them with a few
 * samples from fixed places.
 */
#include "pixel_statistics.h"

#include <fmt/format.h>

namespace zub::graphics::d3d12 {

std::string DescribePixels(const uint8_t* rows, const D3D12_SUBRESOURCE_FOOTPRINT& layout,
                           ui::PixelSize size) {
  // `RowPitch` is in bytes and may exceed the row's pixels, so the row is found before the pixel.
  const auto at = [&](uint64_t x, uint64_t y) {
    return reinterpret_cast<const uint32_t*>(rows + y * layout.RowPitch)[x];
  };
  const bool has_10_bits = layout.Format == DXGI_FORMAT_R10G10B10A2_UNORM ||
                           layout.Format == DXGI_FORMAT_R10G10B10A2_TYPELESS;
  const auto [width, height] = size;
  PixelStatistics pixels(has_10_bits ? 10 : 8);
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) pixels.Add(at(x, y));
  }
  // `first_index` counts along the rows: at a width of 1280, 1290 is (10, 1).
  return fmt::format(
      "row_pitch={} color_nonzero={}/{} rgb_gt8={} rgb_gt32={} rgb_gt64={} min=0x{:08X} "
      "max=0x{:08X} center=0x{:08X} q1=0x{:08X} q3=0x{:08X} first=({}, {}) 0x{:08X}",
      layout.RowPitch, pixels.nonzero, pixels.count, pixels.brighter[0], pixels.brighter[1],
      pixels.brighter[2], pixels.min, pixels.max, at(width / 2, height / 2),
      at(width / 4, height / 4), at(3 * width / 4, 3 * height / 4), pixels.first_index % width,
      pixels.first_index / width, pixels.first);
}

}  // namespace zub::graphics::d3d12
