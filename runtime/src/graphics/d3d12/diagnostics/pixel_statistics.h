// How bright a picture is, for probes that look for where it turns black.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>

#include "platform/d3d12.h"
#include "zub/ui/paint_flow.h"

namespace zub::graphics::d3d12 {

// Statistics of 32-bit pixels with three colour channels of 8 or 10 bits at the bottom.
struct PixelStatistics {
  explicit PixelStatistics(uint32_t channel_bits) : channel_bits(channel_bits) {}

  void Add(uint32_t pixel) {
    const uint32_t color = pixel & ((1u << 3 * channel_bits) - 1);
    min = count ? std::min(min, color) : color;
    max = std::max(max, color);
    if (color != 0 && nonzero++ == 0) {
      first_index = count;
      first = pixel;
    }
    ++count;

    const uint32_t mask = (1u << channel_bits) - 1;
    const uint32_t brightest =
        std::max({color & mask, color >> channel_bits & mask, color >> 2 * channel_bits});
    static constexpr uint32_t kLevels[2][3] = {{8, 32, 64}, {34, 130, 258}};
    for (size_t i = 0; i < brighter.size(); ++i) {
      brighter[i] += brightest > kLevels[channel_bits == 10][i];
    }
  }

  uint32_t channel_bits;
  uint64_t count = 0;
  uint64_t nonzero = 0;
  std::array<uint64_t, 3> brighter{};  // than 8, 32 and 64 of 255
  uint32_t min = 0;
  uint32_t max = 0;
  // The first pixel that is not black.
  uint64_t first_index = 0;
  uint32_t first = 0;
};

// The end of a probe's line, about the top left `size` of a picture that was read back.
std::string DescribePixels(const uint8_t* rows, const D3D12_SUBRESOURCE_FOOTPRINT& layout,
                           ui::PixelSize size);

}  // namespace zub::graphics::d3d12
