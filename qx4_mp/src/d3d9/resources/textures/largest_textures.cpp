/*
 * Remembers, for each draw key, sampler and format, the texture with the largest area, and gives
 * it back when a smaller one is bound. Entries hold a reference to their texture until Evict or
 * EvictPassing drops them, judging by the frame of last use that Prefer records.
 */
#include "d3d9/resources/textures/largest_textures.h"

#include "d3d9/resources/flags.h"

namespace qx4::d3d9 {
namespace {

// The values of qx4_d3d9_dbg_lod: which case is painted white.
enum PaintedCase : uint32_t { kSubstituted = 1, kEqual, kAdopted, kEqualButOther };

}  // namespace

IDirect3DBaseTexture9* LargestTextures::Prefer(uint64_t draw_key, uint32_t sampler,
                                               const TextureFetchDesc& fetch,
                                               IDirect3DBaseTexture9* texture) {
  ResourceProfile::LargestTextures& profile = state_.profile.largest_textures;
  const auto count = [&](uint64_t& counter) { counter += state_.profiling; };
  const auto paint = [&](PaintedCase painted, IDirect3DBaseTexture9* result) {
    return FLAGS(qx4_d3d9_dbg_lod) == painted && white_texture_ ? white_texture_ : result;
  };
  count(profile.calls);
  if (!FLAGS(qx4_d3d9_prefer_largest)) return texture;
  if (!draw_key) count(profile.without_draw_key);
  if (!draw_key || !texture) return texture;

  Entry& entry =
      entries_.FindOrInsert(HashCombine(draw_key, sampler, static_cast<uint32_t>(fetch.format)));
  if (!entry.texture) count(profile.fresh);
  // Must run before last_frame is overwritten. A new entry has no texture yet and so does not
  // count as having come back.
  entry.came_back |= entry.texture && entry.last_frame != state_.frame;
  entry.last_frame = state_.frame;
  const uint32_t area = fetch.width * fetch.height;
  // A new entry's area is 0, so its first texture is adopted.
  if (area > entry.area) {
    count(profile.adopted);
    entry.texture = texture;
    entry.area = area;
    return paint(kAdopted, texture);
  }
  if (area < entry.area) {
    count(profile.substituted);
    return paint(kSubstituted, entry.texture.Get());
  }
  const bool is_same = entry.texture.Get() == texture;
  // At equal area the newer texture replaces the held one.
  entry.texture = texture;
  count(profile.equal);
  count(is_same ? profile.equal_same : profile.equal_other);
  // A different texture of equal size can be painted under either value, kEqual or kEqualButOther.
  return paint(kEqual, is_same ? texture : paint(kEqualButOther, texture));
}

void LargestTextures::Evict(uint64_t oldest_kept_frame) {
  entries_.EraseIf([&](const Entry& entry) { return entry.last_frame < oldest_kept_frame; });
}

void LargestTextures::EvictPassing() {
  // In frame 10, entries last used in 9 or 10 stay, and one from 8 goes unless it has come back.
  entries_.EraseIf(
      [&](const Entry& entry) { return !entry.came_back && entry.last_frame + 1 < state_.frame; });
}

}  // namespace qx4::d3d9
