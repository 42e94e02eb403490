/*
 * Recognizes a resolve that can be copied straight out of one render target and gives the box to
 * copy. Any condition that fails yields nothing.
 */
#include "render_target/target_rows.h"

#include "render_target/target_formats.h"
#include "zub/core/bits.h"

namespace zub::graphics::d3d12 {

// For 64 bits per pixel the shift makes 4 bytes 8. A row of 100 such texels has 800 bytes and is
// padded to 1024.
uint32_t TargetRows::pitch() const {
  const uint32_t texel_size = sizeof(uint32_t) << target->key().is_64bpp();
  return RoundUp((box.right - box.left) * texel_size, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT);
}

std::optional<TargetRows> FindTargetRows(
    uint32_t origin_tile, const TileSpan& span,
    std::span<const RenderTargetCache::ResolveSpanOwner> owners,
    const RenderTargetSettings& settings) {
  if (owners.size() != 1) return std::nullopt;
  const auto& [owner, run] = owners.front();
  const RenderTargetKey key = owner->key();
  // The owner must cover the whole span with the same pitch, so that rows of tiles match.
  if (run != SpanRun{0, span.rows, 0, span.row_length} || key.row_tiles() != span.pitch ||
      key.msaa != xenos::MsaaSamples::k1X || !HasGuestWords(key.sample_format(), settings)) {
    return std::nullopt;
  }
  // The resolve's origin may lie anywhere in the target, and both may go around the EDRAM's end.
  const uint32_t offset = (origin_tile - key.base_tile) % xenos::kEdramTileCount;
  // An offset of 18 tiles with a pitch of 8 is row 2, column 2.
  const uint32_t row = offset / span.pitch;
  const uint32_t column = offset % span.pitch;
  const uint32_t end_column = column + (span.first_tile - origin_tile) + span.row_length;
  // Six more tiles from column 2 just fit a pitch of 8. A seventh would continue in the next row,
  // which no single box can describe.
  if (end_column > span.pitch || (row + span.rows) * span.pitch > xenos::kEdramTileCount) {
    return std::nullopt;
  }
  const uint32_t width = TileWidthPixels(key.msaa, key.is_64bpp()) * settings.scale.x;
  const uint32_t height = TileHeightPixels(key.msaa) * settings.scale.y;
  return TargetRows{&D3D12RenderTarget::From(owner),
                    {.left = column * width,
                     .top = row * height,
                     .front = 0,
                     .right = end_column * width,
                     .bottom = (row + span.rows) * height,
                     .back = 1}};
}

}  // namespace zub::graphics::d3d12
