// How a render target lies in the EDRAM.
#pragma once

#include <bit>
#include <cstdint>

#include "zub/graphics/resolution_scale.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics {

constexpr uint32_t TileWidthPixels(xenos::MsaaSamples msaa, bool is_64bpp = false) {
  return xenos::kEdramTileWidthSamples >> (SampleColumnsLog2(msaa) + is_64bpp);
}
constexpr uint32_t TileHeightPixels(xenos::MsaaSamples msaa) {
  return xenos::kEdramTileHeightSamples >> SampleRowsLog2(msaa);
}

// What a sample of a render target is.
struct SampleFormat {
  xenos::ColorTargetFormat color() const { return static_cast<xenos::ColorTargetFormat>(format); }
  xenos::DepthRenderTargetFormat depth() const {
    return static_cast<xenos::DepthRenderTargetFormat>(format);
  }
  bool is_64bpp() const { return !is_depth && xenos::Is64Bpp(color()); }
  const char* name() const;

  bool operator==(const SampleFormat&) const = default;

  bool is_depth;
  uint32_t format;
};

// Names a host render target. All zero names none: no target has a pitch of 0.
struct RenderTargetKey {
  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
  explicit operator bool() const { return word() != 0; }
  bool operator==(RenderTargetKey other) const { return word() == other.word(); }

  SampleFormat sample_format() const { return {depth != 0, format}; }
  bool is_64bpp() const { return sample_format().is_64bpp(); }
  // How many tiles a row takes: twice the pitch when samples have 64 bits.
  uint32_t row_tiles() const { return pitch_tiles << is_64bpp(); }
  uint32_t width() const { return pitch_tiles * TileWidthPixels(msaa); }

  uint32_t base_tile : 11;
  uint32_t pitch_tiles : 8;  // as if its samples had 32 bits
  xenos::MsaaSamples msaa : 2;
  uint32_t depth : 1;
  uint32_t format : 4;  // guest formats that share a host resource have one number
  uint32_t unused_26 : 6;
};
static_assert(sizeof(RenderTargetKey) == sizeof(uint32_t));

}  // namespace zub::graphics
