// A resolve: the copy of a rectangle of EDRAM into a tiled texture in guest memory, and the
// clearing of that rectangle afterwards.
//
// The guest asks for one with a draw of a rectangle in the copy mode. The packed words here are
// also the constants of the host's copy shaders.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "zub/graphics/guest_memory_reader.h"
#include "zub/graphics/register_file.h"
#include "zub/graphics/resolution_scale.h"

namespace zub::graphics::draw_util {

// Resolves copy squares whose sides have this many pixels.
inline constexpr uint32_t kResolveAlignment = 8;

struct ResolveEdramInfo {
  uint32_t pitch_tiles : 10;
  xenos::MsaaSamples msaa_samples : 2;
  uint32_t is_depth : 1;
  uint32_t base_tile : 11;  // the tile in which the rectangle begins
  uint32_t format : 4;      // a DepthRenderTargetFormat or a ColorTargetFormat
  uint32_t is_64bpp : 1;
  // A scaled picture leaves its first half pixel uncovered. With this bit, that repeats its
  // neighbours.
  uint32_t fill_half_pixel_offset : 1;
  // The copy finds plain rows instead of tiles. They begin with the base tile, and have a pitch in
  // units of 256 bytes.
  uint32_t has_plain_rows : 1;
  uint32_t unused_31 : 1;
};
static_assert(reg::Word<ResolveEdramInfo>);

struct ResolveCoordinateInfo {
  uint32_t edram_offset_x_div_8 : 4;  // inside the first tile
  uint32_t edram_offset_y_div_8 : 1;
  uint32_t width_div_8 : 11;
  uint32_t resolution_scale_x : 3;
  uint32_t resolution_scale_y : 3;
  uint32_t unused_22 : 10;
};
static_assert(reg::Word<ResolveCoordinateInfo>);

struct ResolveCopyDestCoordinateInfo {
  uint32_t pitch_div_32 : 10;
  uint32_t height_div_32 : 10;
  uint32_t offset_x_div_8 : 4;  // from the texel at `dest_base`
  uint32_t offset_y_div_8 : 4;
  xenos::CopySampleSelect sample_select : 3;
  uint32_t unused_31 : 1;
};
static_assert(reg::Word<ResolveCopyDestCoordinateInfo>);

struct ResolveCopyShaderConstants {
  ResolveEdramInfo edram;
  ResolveCoordinateInfo coordinates;
  reg::CopyDestInfo dest_info;
  ResolveCopyDestCoordinateInfo dest_coordinates;
  uint32_t dest_base;
};
static_assert(sizeof(ResolveCopyShaderConstants) == 20);

// The fast ones move samples as they are, the full ones convert them.
enum class ResolveCopyShaderIndex : uint32_t {
  kFast32bpp1x2xMsaa,
  kFast32bpp4xMsaa,
  kFast64bpp1x2xMsaa,
  kFast64bpp4xMsaa,
  kFull8bpp,
  kFull16bpp,
  kFull32bpp,
  kFull64bpp,
  kFull128bpp,
  kNone,
};
inline constexpr uint32_t kResolveCopyShaderCount =
    static_cast<uint32_t>(ResolveCopyShaderIndex::kNone);

struct ResolveCopyShaderInfo {
  const char* debug_name;
  bool source_raw;           // EDRAM is bound as a raw buffer, not a typed one
  uint32_t source_bpe_log2;  // bytes in an element of the views
  uint32_t dest_bpe_log2;
  uint32_t group_width_log2;  // pixels
  uint32_t group_height_log2;
};

inline constexpr std::array<ResolveCopyShaderInfo, kResolveCopyShaderCount> kResolveCopyShaderInfo{{
    {"Resolve Copy Fast 32bpp 1x/2xMSAA", false, 4, 4, 6, 3},
    {"Resolve Copy Fast 32bpp 4xMSAA", false, 4, 4, 6, 3},
    {"Resolve Copy Fast 64bpp 1x/2xMSAA", false, 4, 4, 5, 3},
    {"Resolve Copy Fast 64bpp 4xMSAA", false, 3, 4, 5, 3},
    {"Resolve Copy Full 8bpp", true, 2, 3, 6, 3},
    {"Resolve Copy Full 16bpp", true, 2, 3, 5, 3},
    {"Resolve Copy Full 32bpp", true, 2, 4, 5, 3},
    {"Resolve Copy Full 64bpp", true, 2, 4, 5, 3},
    {"Resolve Copy Full 128bpp", true, 2, 4, 4, 3},
}};

struct ResolveCopyDispatch {
  ResolveCopyShaderIndex shader;
  ResolveCopyShaderConstants constants;
  uint32_t group_count_x;  // 0 without a shader
  uint32_t group_count_y;
};

struct ResolveInfo {
  reg::CopyControl copy_control;
  ResolveEdramInfo depth_edram;  // zero when depth is neither copied nor cleared
  ResolveEdramInfo color_edram;  // zero when depth is copied
  uint32_t depth_base_tiles;     // where the surfaces begin
  uint32_t color_base_tiles;
  ResolveCoordinateInfo coordinates;
  uint32_t height_div_8;
  reg::CopyDestInfo dest_info;  // with the format and the bias that are really used
  ResolveCopyDestCoordinateInfo dest_coordinates;
  uint32_t dest_base;
  // The range that the copy may change; empty for a format that cannot be written.
  uint32_t dest_range_start;
  uint32_t dest_range_length;
  uint32_t depth_clear;
  uint32_t color_clear;
  uint32_t color_clear_low;

  bool clears_depth() const { return copy_control.depth_clear_enable; }
  bool clears_color() const {
    return copy_control.color_clear_enable && !copy_control.source_is_depth;
  }
  ResolveEdramInfo source_edram() const {
    return copy_control.source_is_depth ? depth_edram : color_edram;
  }
  ResolveCopyDispatch GetCopyShader(ResolutionScale scale) const;
};

struct ResolveOptions {
  ResolutionScale scale;
  // What has the bits for 32 in the guest's 16-bit fixed-point formats is 1 in the host's targets.
  bool rg16_range_reduced = false;
  bool rgba16_range_reduced = false;
};

// Describes the resolve in the registers. Nothing, after a message, when it cannot be done.
std::optional<ResolveInfo> GetResolveInfo(const RegisterFile& regs,
                                          const GuestMemoryReader& memory_reader,
                                          const ResolveOptions& options);

// The nearest choice that the surface has samples for. Depth is never averaged.
xenos::CopySampleSelect SanitizeResolveSampleSelect(xenos::CopySampleSelect select,
                                                    xenos::MsaaSamples msaa_samples, bool is_depth);

// The tiles under a resolve's rectangle; its rows lie the surface's pitch apart.
struct ResolveEdramTileSpan {
  uint32_t first_tile;
  uint32_t row_length_tiles;
  uint32_t rows;

  bool operator==(const ResolveEdramTileSpan&) const = default;
};
ResolveEdramTileSpan ComputeResolveEdramTileSpan(ResolveEdramInfo edram,
                                                 ResolveCoordinateInfo coordinates,
                                                 uint32_t height_div_8);

}  // namespace zub::graphics::draw_util
