// A resolve's clear on the host path: which pixels of which targets it means.

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/pipeline/render_target/cache.h"

namespace zub::graphics {
namespace {

using xenos::kEdramTileCount;

// The tiles of a target from the first to the last that a rectangle touches.
struct ClearedTiles {
  // The rectangle must not be empty, or the last pixel's coordinates would wrap. Positions are
  // worked out for 32 bits a pixel and doubled for 64, where a pixel row takes twice the tiles. A
  // rectangle from tile 1 to tile 2 gives offset 1 and length 2, or offset 2 and length 4. A
  // target that is not cleared keeps its offset but has no length.
  ClearedTiles(RenderTargetKey key, const PixelRect& rect, bool is_cleared) : key(key) {
    const auto tile_of = [&](uint32_t x, uint32_t y) {
      return y / TileHeightPixels(key.msaa) * key.pitch_tiles + x / TileWidthPixels(key.msaa);
    };
    const uint32_t end = tile_of(rect.right() - 1, rect.bottom() - 1) + 1;
    offset = std::min(tile_of(rect.x, rect.y) << key.is_64bpp(), kEdramTileCount);
    length = is_cleared ? std::min(end << key.is_64bpp(), kEdramTileCount) - offset : 0;
  }

  // Counts forward from the first tile here to the other's first, going round the end of the EDRAM
  // if need be. Lengths play no part.
  uint32_t DistanceTo(const ClearedTiles& other) const {
    return (other.key.base_tile + other.offset - key.base_tile - offset) % kEdramTileCount;
  }

  RenderTargetKey key;
  uint32_t offset;
  uint32_t length;
};

}  // namespace

bool RenderTargetCache::PrepareHostRenderTargetsResolveClear(const draw_util::ResolveInfo& info,
                                                             ResolveClear& clear) {
  if (!info.clears_depth() && !info.clears_color()) return false;

  // Both targets have the same pixels, and either tells where they are.
  const draw_util::ResolveEdramInfo edram =
      info.clears_depth() ? info.depth_edram : info.color_edram;
  const uint32_t base = info.clears_depth() ? info.depth_base_tiles : info.color_base_tiles;
  // The pitch and the offset below are halved for 64-bit formats, so that both are in 32-bit tiles
  // and fit the keys of both targets. A 64-bit surface with a pitch of 20 and a start 12 tiles
  // behind its base gives 10 and 6.
  const uint32_t pitch = edram.pitch_tiles >> edram.is_64bpp;
  const uint32_t offset = (edram.base_tile - base) % kEdramTileCount >> edram.is_64bpp;
  const xenos::MsaaSamples msaa = edram.msaa_samples;
  // A zero pitch has to leave here, before the offset is divided by it.
  if (!pitch || !CanClearSurface(pitch, msaa)) return false;

  constexpr uint32_t kUnit = draw_util::kResolveAlignment;
  const uint32_t width = pitch * TileWidthPixels(msaa);
  const uint32_t height = ComputeRenderTargetHeight(pitch, msaa);
  PixelRect& rect = clear.rect;
  // The corner is held within the surface first, so the subtractions for the width and height
  // below cannot wrap. A rectangle that starts outside comes out empty and ends the clear.
  rect.x = std::min(
      offset % pitch * TileWidthPixels(msaa) + info.coordinates.edram_offset_x_div_8 * kUnit,
      width);
  rect.y = std::min(
      offset / pitch * TileHeightPixels(msaa) + info.coordinates.edram_offset_y_div_8 * kUnit,
      height);
  rect.width = std::min(info.coordinates.width_div_8 * kUnit, width - rect.x);
  rect.height = std::min(info.height_div_8 * kUnit, height - rect.y);
  if (rect.empty()) return false;

  const auto color_format = static_cast<xenos::ColorTargetFormat>(info.color_edram.format);
  const RenderTargetKey depth_key{.base_tile = info.depth_base_tiles,
                                  .pitch_tiles = pitch,
                                  .msaa = msaa,
                                  .depth = 1,
                                  .format = info.depth_edram.format};
  const RenderTargetKey color_key{.base_tile = info.color_base_tiles,
                                  .pitch_tiles = pitch,
                                  .msaa = msaa,
                                  .format = ColorResourceFormat(color_format)};
  ClearedTiles depth(depth_key, rect, info.clears_depth());
  ClearedTiles color(color_key, rect, info.clears_color());
  // Where the two targets' tiles overlap, each is cut off at the other's first tile, so neither
  // takes tiles from the other. If depth starts at tile 0 and colour at tile 60, both 100 long,
  // depth shrinks to 60. The order of the two lines does not matter, because the distances depend
  // on the offsets alone.
  if (depth.length && color.length) {
    depth.length = std::min(depth.length, depth.DistanceTo(color));
    color.length = std::min(color.length, color.DistanceTo(depth));
  }

  const auto take = [&](const ClearedTiles& tiles, Destination& destination) {
    destination.render_target = tiles.length ? GetOrCreateRenderTarget(tiles.key) : nullptr;
    // TakeOwnership appends, and may even extend the last entry, so nothing from an earlier clear
    // may be left in the list.
    destination.transfers.clear();
    if (!destination.render_target) return;
    TakeOwnership(tiles.key, tiles.offset, tiles.length, &destination.transfers);
    // Has to follow TakeOwnership, as it thins out the transfers gathered there: tiles that the
    // clear covers completely need no copy.
    SetOverwritten(destination, rect);
  };
  take(depth, clear.targets[0]);
  take(color, clear.targets[1]);
  // One target is enough. If the other could not be created, its pointer is null and the clear
  // goes on without it.
  return clear.targets[0].render_target || clear.targets[1].render_target;
}

// The guest's own limit is checked before the scaled width is computed, which also keeps that
// product small. Either failure is logged and stops the whole clear before any tile changes hands.
bool RenderTargetCache::CanClearSurface(uint32_t pitch_tiles, xenos::MsaaSamples msaa) const {
  if (pitch_tiles > DivideRoundingUp(xenos::kMaxCoordinate, TileWidthPixels(msaa))) {
    ZUB_ERROR(Gpu,
              "Surface pitch in 80-sample groups {} at {}x MSAA larger than the maximum texture "
              "width {} specified by the guest in a resolve",
              pitch_tiles, SampleCount(msaa), xenos::kMaxCoordinate);
    return false;
  }
  const uint32_t host_width = pitch_tiles * TileWidthPixels(msaa) * scale_.x;
  if (host_width > MaxHostRenderTargetWidth()) {
    ZUB_ERROR(Gpu,
              "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
              "maximum host render target width {} in a resolve",
              host_width, MaxHostRenderTargetWidth());
    return false;
  }
  return true;
}

}  // namespace zub::graphics
