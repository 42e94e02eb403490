/*
 * Works out from the registers what a resolve has to do: which rectangle of EDRAM to copy, where
 * it goes in guest memory, and the values to clear with. GetResolveInfo reads the rectangle from
 * the draw's vertices, cuts it to the surface and describes both sides in a ResolveInfo, or gives
 * nothing when a check fails. From that, GetCopyShader picks the shader, its constants and its
 * group counts. ComputeResolveEdramTileSpan gives the tiles touched. Regions are passed on in
 * squares of kResolveAlignment pixels, so their sides have to stay multiples of it.
 */
#include "zub/graphics/resolve_info.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "texture_sizes.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/number_formats.h"
#include "zub/graphics/texture_layout.h"

ZUB_FLAG_BOOL(resolve_resolution_scale_fill_half_pixel_offset, true, "GPU",
              "Fill half pixel offset during resolution scale resolve");

namespace zub::graphics::draw_util {
namespace {

using texture_layout::kTileSize;
using xenos::ColorTargetFormat;
using xenos::CopySampleSelect;
using xenos::kEdramTileHeightSamples;
using xenos::kEdramTileWidthSamples;
using xenos::MsaaSamples;
using xenos::TextureFormat;

// 16376 is a multiple of eight, so a region cut to this height stays in whole squares.
constexpr uint32_t kLargestResolveSide = 0x3FF8;
constexpr uint32_t kOtherBankOffset = texture_layout::TiledOffset3D(0, 8, 0, 0, 0, 0);

struct Region {
  uint32_t left;
  uint32_t top;
  uint32_t right;  // exclusive
  uint32_t bottom;
};

// The pixels whose centres the draw's three vertices enclose, in whole squares.
std::optional<Region> ReadRectangle(const RegisterFile& regs,
                                    const GuestMemoryReader& memory_reader) {
  std::array<std::array<uint32_t, 2>, 3> vertices;
  const xenos::VertexFetchConstant fetch = regs.GetVertexFetchConstant(0);
  // Exactly three vertices of two floats, 24 bytes, have to lie in physical memory before anything
  // is read.
  if (fetch.type != xenos::FetchConstantType::kVertex || fetch.size() != sizeof(vertices) ||
      !xenos::IsInPhysicalMemory(fetch.address() & xenos::kPhysicalAddressMask, sizeof(vertices))) {
    ZUB_ERROR(Gpu, "Unsupported resolve vertex buffer format");
    return std::nullopt;
  }
  std::memcpy(&vertices, memory_reader.Read(fetch.address(), sizeof(vertices)), sizeof(vertices));

  const float to_centre = regs.Get<reg::VertexControl>().to_pixel_center();
  const auto span_of = [&](size_t axis, int32_t offset, int32_t scissor_start,
                           int32_t scissor_size) {
    std::array<uint32_t, 3> pixels;
    for (size_t i = 0; i < pixels.size(); ++i) {
      const auto position = std::bit_cast<float>(xenos::SwapWord(vertices[i][axis], fetch.endian));
      // In 16.8 fixed point, adding 127 rounds an exact half down: 10.5 is 2688, and (2688 + 127)
      // >> 8 = 10, while 10.5 + 1/256 gives 11. A pixel whose centre lies on the left edge is thus
      // in, and one whose centre lies on the right edge is out.
      const int32_t pixel = (FloatToFixed16p8(position + to_centre) + 127) >> 8;
      // Clamped while still signed: stored as unsigned, a negative position would turn into a huge
      // one.
      pixels[i] = std::clamp(pixel + offset, scissor_start, scissor_start + scissor_size);
    }
    // The vertices may come in any order, as the lowest and highest make the span. Both ends are
    // rounded outwards after the clamping, so 3 to 1277 becomes 0 to 1280, which may pass the
    // scissor by up to seven pixels.
    const auto [low, high] = std::ranges::minmax(pixels);
    return std::pair<uint32_t, uint32_t>(RoundDown(low, kResolveAlignment),
                                         RoundUp(high, kResolveAlignment));
  };
  const reg::WindowOffset offset = GetVertexWindowOffset(regs);
  const ScissorRect scissor = ComputeScissor(regs, false);
  const auto [left, right] = span_of(0, offset.x, scissor.left, scissor.width);
  const auto [top, bottom] = span_of(1, offset.y, scissor.top, scissor.height);
  return Region{left, top, right, bottom};
}

// Cuts the region to the surface. False when nothing is left.
bool ClampToSurface(Region& region, reg::SurfaceInfo surface) {
  // Rounded down, so that a right side cut to it stays a multiple of the alignment: 1283 gives
  // 1280.
  const uint32_t pitch = RoundDown(surface.pitch, kResolveAlignment);
  if (region.right > pitch) {
    ZUB_ERROR(Gpu, "Resolve region {} <= x < {} is outside the surface pitch {}", region.left,
              region.right, pitch);
    // A region wholly past the pitch ends with left equal to right, and is caught as empty below.
    region.left = std::min(region.left, pitch);
    region.right = pitch;
  }
  if (region.bottom - region.top > kLargestResolveSide) {
    ZUB_ERROR(Gpu, "Resolve region {} <= y < {} is taller than {}", region.top, region.bottom,
              kLargestResolveSide);
    region.bottom = region.top + kLargestResolveSide;
  }
  if (region.left < region.right && region.top < region.bottom) return true;
  ZUB_ERROR(Gpu, "Resolve region is empty");
  return false;
}

CopySampleSelect ChooseSamples(const reg::CopyControl control, MsaaSamples samples) {
  // The sanitized choice goes to the shader in dest_coordinates, while copy_control keeps what the
  // guest asked for.
  const CopySampleSelect select =
      SanitizeResolveSampleSelect(control.sample_select, samples, control.source_is_depth);
  if (select != control.sample_select) {
    ZUB_WARN(Gpu, "Incorrect resolve sample selected for {}-sample {}: {}, treating like {}",
             SampleCount(samples), control.source_is_depth ? "depth" : "color",
             control.sample_select, select);
  }
  return select;
}

TextureFormat ChooseDestFormat(const RegisterFile& regs, bool is_depth) {
  using enum TextureFormat;
  // For depth the format in CopyDestInfo is ignored, and the depth buffer's own decides.
  if (is_depth) {
    return regs.Get<reg::DepthInfo>().format == xenos::DepthRenderTargetFormat::kD24FS8
               ? k_24_8_FLOAT
               : k_24_8;
  }
  const TextureFormat format = regs.Get<reg::CopyDestInfo>().format;
  if (format != k_8_A && format != k_8_B && format != k_8_8_8_8_A) return format;
  const TextureFormat substitute = format == k_8_8_8_8_A ? k_8_8_8_8 : k_8;
  ZUB_WARN(Gpu,
           "Resolving to format {}, which is untested - treating like {}. Report the game to "
           "Yarvik developers!",
           GetTextureFormatTraits(format).name, GetTextureFormatTraits(substitute).name);
  return substitute;
}

void LocateDestination(ResolveInfo& info, const RegisterFile& regs, const Region& region) {
  const auto size = regs.Get<reg::CopyDestPitch>();
  const uint32_t base = regs[reg::RB_COPY_DEST_BASE];
  const TextureFormatTraits& traits = GetTextureFormatTraits(info.dest_info.format);
  info.dest_coordinates.pitch_div_32 = DivideRoundingUp(size.pitch, kTileSize);
  info.dest_coordinates.height_div_32 = DivideRoundingUp(size.height, kTileSize);
  // Set before the format check, which may return early. Both then hold the plain base, the
  // range's length is left as it was, and GetResolveInfo still returns the info.
  info.dest_base = info.dest_range_start = base;
  if (!info.copy_control.source_is_depth && traits.kind != TextureFormatKind::kPlain) {
    ZUB_ERROR(Gpu, "Tried to resolve to format {}, which is not a ColorFormat", traits.name);
    return;
  }

  const bool is_3d = info.dest_info.is_3d;
  const uint32_t slice = info.dest_info.slice;
  const uint32_t size_log2 = texture_layout::FloorLog2(traits.bytes_per_block());
  const auto address_of = [&](uint32_t x, uint32_t y, uint32_t z) {
    return base + (is_3d
                       ? texture_layout::TiledOffset3D(x, y, z, size.pitch, size.height, size_log2)
                       : texture_layout::TiledOffset2D(x, y, size.pitch, size_log2));
  };
  // The shader counts from a texel from which the tiling goes on as it does from the first.
  const uint32_t x_period = 128 >> std::min(size_log2 + is_3d, 2u);
  // In 2D both periods are 128 texels at one byte each, 64 at two, and 32 from four on. With two
  // bytes and left = 200, the base is taken at x = 192, and the 8 texels left over become
  // offset_x_div_8 = 1. In 3D the vertical period is one tile.
  const uint32_t y_period = is_3d ? kTileSize : x_period;
  info.dest_coordinates.offset_x_div_8 = region.left % x_period / kResolveAlignment;
  info.dest_coordinates.offset_y_div_8 = region.top % y_period / kResolveAlignment;
  // Taken at slice 0, since the slice goes to the shader separately, in dest_info. The range below
  // counts it in.
  info.dest_base = address_of(RoundDown(region.left, x_period), RoundDown(region.top, y_period), 0);

  // The extent counts from base and not from the region, so the length below is base + extent less
  // the start. Its bounds are exclusive, hence slice + 1.
  const uint32_t extent =
      is_3d ? texture_layout::TiledExtent3D(region.right, region.bottom, slice + 1, size.pitch,
                                            size.height, size_log2)
            : texture_layout::TiledExtent2D(region.right, region.bottom, size.pitch, size_log2);
  info.dest_range_start =
      address_of(RoundDown(region.left, kTileSize), RoundDown(region.top, kTileSize), slice);
  // Every other slab of slices has its banks exchanged: its first texel is not the lowest.
  if (is_3d && slice >= texture_layout::kTileDepth) info.dest_range_start -= kOtherBankOffset;
  info.dest_range_length = base + extent - info.dest_range_start;
}

void LocateSources(ResolveInfo& info, const RegisterFile& regs, const Region& region,
                   const ResolveOptions& options) {
  const auto surface = regs.Get<reg::SurfaceInfo>();
  const uint32_t columns_log2 = SampleColumnsLog2(surface.msaa_samples);
  const uint32_t rows_log2 = SampleRowsLog2(surface.msaa_samples);
  const uint32_t x = region.left << columns_log2;
  const uint32_t y = region.top << rows_log2;
  // With tiles 80 samples wide and two sample columns to a pixel, left = 56 is sample 112: tile
  // column 1, and 32 samples into it, which are 16 pixels or 2 squares.
  info.coordinates.edram_offset_x_div_8 =
      (x % kEdramTileWidthSamples >> columns_log2) / kResolveAlignment;
  info.coordinates.edram_offset_y_div_8 =
      (y % kEdramTileHeightSamples >> rows_log2) / kResolveAlignment;
  // Rounded up, as a partly used tile takes a place in the row too.
  const uint32_t pitch_tiles =
      DivideRoundingUp(surface.pitch << columns_log2, kEdramTileWidthSamples);
  const uint32_t tile = y / kEdramTileHeightSamples * pitch_tiles + x / kEdramTileWidthSamples;
  const bool fill =
      options.scale.is_scaled() && FLAGS(resolve_resolution_scale_fill_half_pixel_offset) &&
      FLAGS(half_pixel_offset) && !regs.Get<reg::VertexControl>().pixel_center_at_half;
  // A 64-bit sample takes the room of two 32-bit ones, so the pitch and the region's tile are
  // doubled: tile 5 becomes 10. The base is not, being a count of tiles already. The remainder
  // wraps a surface that runs past the end of the EDRAM back to its start.
  const auto describe = [&](uint32_t base_tile, auto format, bool is_depth, bool is_64bpp) {
    return ResolveEdramInfo{.pitch_tiles = pitch_tiles << is_64bpp,
                            .msaa_samples = surface.msaa_samples,
                            .is_depth = is_depth,
                            .base_tile = (base_tile + (tile << is_64bpp)) % xenos::kEdramTileCount,
                            .format = static_cast<uint32_t>(format),
                            .is_64bpp = is_64bpp,
                            .fill_half_pixel_offset = fill};
  };

  // Depth is described for a colour copy too, when depth is to be cleared with it.
  if (info.copy_control.source_is_depth || info.copy_control.depth_clear_enable) {
    const auto depth = regs.Get<reg::DepthInfo>();
    info.depth_edram = describe(depth.base_tile, depth.format, true, false);
    info.depth_base_tiles = depth.base_tile;
  }
  if (info.copy_control.source_is_depth) {
    // dest_info goes to the shader, so what the guest left in these colour fields is dropped for
    // depth.
    info.dest_info.exp_bias = 0;
    info.dest_info.swap_red_blue = false;
    return;
  }
  const reg::ColorInfo color = regs.GetColorInfo(info.copy_control.color_target);
  info.color_edram = describe(color.base_tile, color.format, false, xenos::Is64Bpp(color.format));
  info.color_base_tiles = color.base_tile;
  if ((color.format == ColorTargetFormat::k_16_16 && options.rg16_range_reduced) ||
      (color.format == ColorTargetFormat::k_16_16_16_16 && options.rgba16_range_reduced)) {
    constexpr int32_t kRangeLog2 = 5;
    constexpr int32_t kLeastBias = -32;
    // Lowering the exponent by five divides by 32: a bias of 2 becomes -3, while -30 stops at -32
    // instead of reaching -35.
    info.dest_info.exp_bias = std::max(info.dest_info.exp_bias - kRangeLog2, kLeastBias);
  }
}

// Tells whether the stored bits can go out unconverted. A pair that is not listed, such as one
// from k_16_16, goes to a converting shader in ChooseCopyShader. The gamma format counts with the
// plain one, so its curve is neither applied nor undone.
bool HaveSameBits(ColorTargetFormat source, TextureFormat dest) {
  using enum TextureFormat;
  switch (source) {
    case ColorTargetFormat::k_8_8_8_8:
    case ColorTargetFormat::k_8_8_8_8_GAMMA:
      return dest == k_8_8_8_8 || dest == k_8_8_8_8_A || dest == k_8_8_8_8_AS_16_16_16_16;
    case ColorTargetFormat::k_2_10_10_10:
    case ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10:
      return dest == k_2_10_10_10 || dest == k_2_10_10_10_AS_16_16_16_16;
    case ColorTargetFormat::k_16_16_FLOAT:
      return dest == k_16_16_FLOAT;
    case ColorTargetFormat::k_16_16_16_16_FLOAT:
      return dest == k_16_16_16_16_FLOAT;
    case ColorTargetFormat::k_32_FLOAT:
      return dest == k_32_FLOAT;
    case ColorTargetFormat::k_32_32_FLOAT:
      return dest == k_32_32_FLOAT;
    default:
      return false;
  }
}

ResolveCopyShaderIndex ChooseCopyShader(const ResolveInfo& info) {
  using enum ResolveCopyShaderIndex;
  const ResolveEdramInfo edram = info.source_edram();
  // The fast shaders take the bits as they are, so a bias, an average of samples (a selection
  // above k3) or a change of format rules them out. Depth goes this way without these checks.
  if (info.copy_control.source_is_depth ||
      (info.dest_info.exp_bias == 0 &&
       info.dest_coordinates.sample_select <= CopySampleSelect::k3 &&
       HaveSameBits(static_cast<ColorTargetFormat>(edram.format), info.dest_info.format))) {
    const bool is_4x = edram.msaa_samples >= MsaaSamples::k4X;
    if (edram.is_64bpp) return is_4x ? kFast64bpp4xMsaa : kFast64bpp1x2xMsaa;
    return is_4x ? kFast32bpp4xMsaa : kFast32bpp1x2xMsaa;
  }
  // The full shaders are chosen by the destination's texel size alone. A size without one gives
  // kNone, which GetCopyShader reports.
  switch (GetTextureFormatTraits(info.dest_info.format).bits_per_texel) {
    case 8:
      return kFull8bpp;
    case 16:
      return kFull16bpp;
    case 32:
      return kFull32bpp;
    case 64:
      return kFull64bpp;
    case 128:
      return kFull128bpp;
    default:
      return kNone;
  }
}

}  // namespace

std::optional<ResolveInfo> GetResolveInfo(const RegisterFile& regs,
                                          const GuestMemoryReader& memory_reader,
                                          const ResolveOptions& options) {
  const auto control = regs.Get<reg::CopyControl>();
  if (control.command > xenos::CopyCommand::kConvert) {
    ZUB_ERROR(Gpu, "Unsupported resolve copy command {}. Report the game to Yarvik developers",
              control.command);
    return std::nullopt;
  }
  std::optional<Region> region = ReadRectangle(regs, memory_reader);
  if (!region) return std::nullopt;
  const auto surface = regs.Get<reg::SurfaceInfo>();
  // Refused before the sample layout is used: SanitizeResolveSampleSelect takes whatever is
  // neither 1x nor 2x for 4x.
  if (surface.msaa_samples > MsaaSamples::k4X) {
    ZUB_ERROR(Gpu, "{}x MSAA requested by the guest in a resolve, Xenos only supports up to 4x",
              SampleCount(surface.msaa_samples));
    return std::nullopt;
  }
  if (!ClampToSurface(*region, surface)) return std::nullopt;

  ResolveInfo info{
      .copy_control = control,
      .coordinates = {.width_div_8 = (region->right - region->left) / kResolveAlignment,
                      .resolution_scale_x = options.scale.x,
                      .resolution_scale_y = options.scale.y},
      .height_div_8 = (region->bottom - region->top) / kResolveAlignment,
      .dest_info = regs.Get<reg::CopyDestInfo>(),
      .dest_coordinates = {.sample_select = ChooseSamples(control, surface.msaa_samples)},
      .depth_clear = regs[reg::RB_DEPTH_CLEAR],
      .color_clear = regs[reg::RB_COLOR_CLEAR],
      .color_clear_low = regs[reg::RB_COLOR_CLEAR_LO]};
  // The format comes first, because LocateDestination takes the texel size from it. LocateSources
  // may still lower the bias in dest_info, on which the choice of shader depends.
  info.dest_info.format = ChooseDestFormat(regs, control.source_is_depth);
  LocateDestination(info, regs, *region);
  LocateSources(info, regs, *region, options);

  ZUB_TRACE(Gpu,
            "Resolve: {},{} <= x,y < {},{}, {} -> {} at 0x{:08X} (potentially modified memory "
            "range 0x{:08X} to 0x{:08X})",
            region->left, region->top, region->right, region->bottom,
            control.source_is_depth
                ? xenos::DepthRenderTargetFormatToString(regs.Get<reg::DepthInfo>().format)
                : xenos::ColorTargetFormatToString(regs.GetColorInfo(control.color_target).format),
            GetTextureFormatTraits(info.dest_info.format).name, regs[reg::RB_COPY_DEST_BASE],
            info.dest_range_start, info.dest_range_start + info.dest_range_length);
  return info;
}

ResolveCopyDispatch ResolveInfo::GetCopyShader(ResolutionScale scale) const {
  ResolveCopyDispatch dispatch{
      .shader = ChooseCopyShader(*this),
      .constants = {source_edram(), coordinates, dest_info, dest_coordinates, dest_base}};
  // Callers have to check for kNone, as the group counts are not worked out then.
  if (dispatch.shader == ResolveCopyShaderIndex::kNone) {
    ZUB_ERROR(Gpu, "No resolve copy compute shader for the provided configuration");
    return dispatch;
  }
  const ResolveCopyShaderInfo& shader =
      kResolveCopyShaderInfo[static_cast<uint32_t>(dispatch.shader)];
  // Groups cover scaled destination pixels, rounded up so that a partly covered one runs as well:
  // 1280 pixels at scale 2 in groups of 32 make 80 groups, and 8 pixels at scale 1 make one.
  dispatch.group_count_x = DivideRoundingUp(coordinates.width_div_8 * kResolveAlignment * scale.x,
                                            1 << shader.group_width_log2);
  dispatch.group_count_y =
      DivideRoundingUp(height_div_8 * kResolveAlignment * scale.y, 1 << shader.group_height_log2);
  return dispatch;
}

CopySampleSelect SanitizeResolveSampleSelect(CopySampleSelect select, MsaaSamples msaa_samples,
                                             bool is_depth) {
  using enum CopySampleSelect;
  if (msaa_samples == MsaaSamples::k1X) return k0;
  if (msaa_samples == MsaaSamples::k2X) {
    // With two samples, only 0 and 1 are there, so 2 counts as 0 and 3 as 1. Averages become k01,
    // except for depth, which takes a single sample.
    if (select <= k3) return select == k0 || select == k2 ? k0 : k1;
    return is_depth ? k0 : k01;
  }
  if (select <= k3) return select;
  if (is_depth) return select == k23 ? k2 : k0;
  return std::min(select, k0123);
}

ResolveEdramTileSpan ComputeResolveEdramTileSpan(ResolveEdramInfo edram,
                                                 ResolveCoordinateInfo coordinates,
                                                 uint32_t height_div_8) {
  // The 32-bit samples that a square has in each direction.
  const uint32_t columns = kResolveAlignment
                           << (SampleColumnsLog2(edram.msaa_samples) + edram.is_64bpp);
  const uint32_t rows = kResolveAlignment << SampleRowsLog2(edram.msaa_samples);
  const uint32_t x = coordinates.edram_offset_x_div_8;
  const uint32_t y = coordinates.edram_offset_y_div_8;
  // Counts from base_tile, which has the region's own tile in it already. It can still exceed 0
  // with 64 bits: at 1x and 80 samples to a tile, an offset of 5 squares is 5 * 16 = 80, one tile
  // on.
  const uint32_t left = x * columns / kEdramTileWidthSamples;
  // Rounded up, so that a tile touched in part counts: offset 2 and width 20, at 8 samples per
  // square, end at 176, in the third tile of 80.
  const uint32_t right =
      DivideRoundingUp((x + coordinates.width_div_8) * columns, kEdramTileWidthSamples);
  const uint32_t top = y * rows / kEdramTileHeightSamples;
  const uint32_t bottom = DivideRoundingUp((y + height_div_8) * rows, kEdramTileHeightSamples);
  return {edram.base_tile + edram.pitch_tiles * top + left, right - left, bottom - top};
}

}  // namespace zub::graphics::draw_util
