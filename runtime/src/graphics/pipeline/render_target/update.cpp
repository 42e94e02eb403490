// What a draw does to the cache: it picks its targets and takes the tiles that it can reach.

#include <algorithm>

#include "title_ownership.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/graphics/title_scene.h"

// With this off, a target is held back by its own room alone and not by the room of the others;
// see SetHeight.
ZUB_FLAG_BOOL(mrt_edram_used_range_clamp_to_min, true, "GPU",
              "Clamp MRT EDRAM used range to minimum");
// Matters off the host path alone: on it, Update lets the estimator run the shader whatever this
// says.
ZUB_FLAG_BOOL(execute_unclipped_draw_vs_on_cpu_for_psi_render_backend, true, "GPU",
              "Execute unclipped draw VS on CPU for PSI render backend");

namespace zub::graphics {

// The targets of one draw, in the order of their bases.
class RenderTargetCache::DrawTargets {
 public:
  // The slot is the target's index in last_used_: 1 + i for color i, or kDepthSlot. length_tiles
  // stays 0 until SetHeight.
  struct Target {
    uint32_t slot;
    RenderTargetKey key;
    uint32_t length_tiles;
  };

  const Target* begin() const { return targets_.data(); }
  const Target* end() const { return targets_.data() + count_; }
  bool empty() const { return count_ == 0; }
  bool has_depth() const { return std::ranges::count(*this, kDepthSlot, &Target::slot) != 0; }

  // Adds a target. Of two at one base, the first stays.
  void Add(uint32_t slot, RenderTargetKey key) {
    uint32_t place = 0;
    while (place < count_ && targets_[place].key.base_tile < key.base_tile) ++place;
    // PickTargets adds the colors in rising order and depth last, so depth at the base of a color
    // is dropped, and has_depth() then says false.
    if (place < count_ && targets_[place].key.base_tile == key.base_tile) return;
    // Shifts from the end, so that no entry is overwritten before it has moved: with bases 0 and
    // 300, adding 150 gives place 1, and 300 moves to index 2.
    for (uint32_t i = count_++; i > place; --i) targets_[i] = targets_[i - 1];
    targets_[place] = {slot, key};
  }

  // Limits the height so that no target reaches into the next one. Since a draw covers the same
  // rows of all, the one with the least room may limit the others too.
  void SetHeight(uint32_t tile_rows) {
    // Counted as if a target had 64 bits per pixel, so that both sizes compare by rows. This start
    // value limits nothing by itself, as Room() is at most kEdramTileCount.
    uint32_t most_tiles_at_64bpp = 2 * xenos::kEdramTileCount;
    if (FLAGS(mrt_edram_used_range_clamp_to_min)) {
      for (uint32_t i = 0; i < count_; ++i) {
        // A 32-bit target counts double. With one at base 0 and a 64-bit one at base 100, the
        // first has room for 100 tiles, which is 200 here: so the second gets at most 200 tiles,
        // and the first 100.
        most_tiles_at_64bpp = std::min(most_tiles_at_64bpp, Room(i) << !targets_[i].key.is_64bpp());
      }
    }
    for (uint32_t i = 0; i < count_; ++i) {
      const RenderTargetKey key = targets_[i].key;
      targets_[i].length_tiles =
          std::min({most_tiles_at_64bpp >> !key.is_64bpp(), tile_rows * key.row_tiles(), Room(i)});
    }
  }

 private:
  uint32_t Room(uint32_t i) const {
    // The range wraps around, so the last target may run on to the base of the first: with bases
    // 100 and 500 it has room for kEdramTileCount - 400 tiles. A lone target has the whole EDRAM.
    // This relies on the sorted, distinct bases that Add keeps.
    const uint32_t next_base = i + 1 < count_ ? targets_[i + 1].key.base_tile
                                              : targets_[0].key.base_tile + xenos::kEdramTileCount;
    return next_base - targets_[i].key.base_tile;
  }

  std::array<Target, kSlotCount> targets_;
  uint32_t count_ = 0;
};

bool RenderTargetCache::Update(bool is_rasterization_done,
                               reg::DepthControl normalized_depth_control,
                               uint32_t normalized_color_mask, const Shader& vertex_shader,
                               const Shader* pixel_shader) {
  const auto surface_info = register_file_.Get<reg::SurfaceInfo>();
  // Read before anything is cleared: on a bad surface last_used_ and bound_ stay as they were.
  const std::optional<RenderTargetKey> surface = ReadSurface(surface_info);
  if (!surface) return false;

  for (Destination& destination : last_used_) {
    destination.render_target = nullptr;
    destination.transfers.clear();
    destination.overwritten = {};
  }

  DrawTargets targets;
  // Without rasterization, or with a pitch of 0, the set stays empty. The steps below then take no
  // tiles, and that is no failure.
  if (is_rasterization_done && surface_info.pitch) {
    targets = PickTargets(*surface, normalized_depth_control, normalized_color_mask);
  }
  if (!targets.empty()) {
    const bool may_run_shader =
        is_host_path() || FLAGS(execute_unclipped_draw_vs_on_cpu_for_psi_render_backend);
    const uint32_t render_height = ComputeRenderTargetHeight(surface->pitch_tiles, surface->msaa);
    uint32_t height = std::min(
        draw_extent_estimator_.EstimateDrawHeight(may_run_shader, vertex_shader), render_height);
    if (surface_info.pitch == scene::kPitch) {
      height = AdjustSceneHeight({register_file_, *surface, normalized_depth_control,
                                  normalized_color_mask, targets.has_depth(), render_height},
                                 height);
    }
    // A tile that is covered in part counts as a whole one: at 16 rows to a tile, 600 rows take 38
    // tile rows.
    targets.SetHeight(DivideRoundingUp(height, TileHeightPixels(surface->msaa)));
  }

  if (!is_host_path()) {
    TakeRovTiles(targets);
    return true;
  }
  if (!TakeHostTiles(targets)) return false;
  SpareOverwrittenContents(normalized_depth_control, normalized_color_mask, vertex_shader,
                           pixel_shader);
  // A draw that needs a part of the bound set keeps it: after one with color and depth, a draw
  // with the same depth target alone leaves bound_ as it is, if pitch and MSAA are the same.
  if (!BoundSetServes(*surface)) {
    std::ranges::transform(last_used_, bound_.begin(), &Destination::render_target);
    // An empty set does not count as valid, so the next draw that gets here binds anew.
    bound_valid_ = !targets.empty();
  }
  return true;
}

std::optional<RenderTargetKey> RenderTargetCache::ReadSurface(reg::SurfaceInfo info) const {
  const xenos::MsaaSamples msaa = info.msaa_samples;
  const uint32_t pitch = info.pitch;
  if (msaa > xenos::MsaaSamples::k4X) {
    ZUB_ERROR(Gpu, "{}x MSAA requested by the guest, Xenos only supports up to 4x",
              SampleCount(msaa));
    return std::nullopt;
  }
  if (pitch > xenos::kMaxCoordinate) {
    ZUB_ERROR(Gpu,
              "Surface pitch {} larger than the maximum texture width {} specified by the guest",
              pitch, xenos::kMaxCoordinate);
    return std::nullopt;
  }
  // Holds what the targets of a draw share; PickTargets adds base and format. At 80 pixels to a
  // tile, a pitch of 1024 rounds up to 13 tiles or 1040 pixels, and it is this width that must fit
  // the host below.
  const RenderTargetKey surface{.pitch_tiles = DivideRoundingUp(pitch, TileWidthPixels(msaa)),
                                .msaa = msaa};
  if (is_host_path() && surface.width() * scale_.x > MaxHostRenderTargetWidth()) {
    ZUB_ERROR(Gpu,
              "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
              "maximum host render target width {}",
              surface.width() * scale_.x, MaxHostRenderTargetWidth());
    return std::nullopt;
  }
  return surface;
}

RenderTargetCache::DrawTargets RenderTargetCache::PickTargets(RenderTargetKey surface,
                                                              reg::DepthControl depth_control,
                                                              uint32_t color_mask) const {
  DrawTargets targets;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    // Four mask bits belong to each color target: 0x0F00 picks target 2 alone.
    if (!(color_mask >> i * 4 & 0xF)) continue;
    const reg::ColorInfo info = register_file_.GetColorInfo(i);
    RenderTargetKey key = surface;
    key.base_tile = info.base_tile;
    key.format = ColorResourceFormat(info.format);
    targets.Add(1 + i, key);
  }
  if (depth_control.depth_test_enable || depth_control.stencil_enable) {
    const auto info = register_file_.Get<reg::DepthInfo>();
    RenderTargetKey key = surface;
    key.base_tile = info.base_tile;
    key.depth = true;
    // Off the host path the format stays out of the key, so that a change of depth format does not
    // look like a new owner in TakeRovTiles.
    key.format = is_host_path() ? static_cast<uint32_t>(info.format) : 0;
    targets.Add(kDepthSlot, key);
  }
  return targets;
}

// The interlock orders only what falls on the same pixel of the screen.
void RenderTargetCache::TakeRovTiles(const DrawTargets& targets) {
  bool reinterprets = false;
  for (const DrawTargets::Target& target : targets) {
    ForEachUnwrappedRun(target.key.base_tile, target.length_tiles,
                        [&](uint32_t start, uint32_t end) {
                          for (const OwnedTileRange& range : ownership_.RangesIn(start, end)) {
                            if (range.owner && range.owner != target.key) reinterprets = true;
                          }
                        });
  }
  // Comes before ownership is taken, which would replace the very owners that the loop above
  // compares.
  if (reinterprets) RequestInterlockBarrier();
  for (const DrawTargets::Target& target : targets) {
    TakeOwnership(target.key, 0, target.length_tiles, nullptr);
  }
}

// No tile changes hands unless all targets are there.
bool RenderTargetCache::TakeHostTiles(const DrawTargets& targets) {
  for (const DrawTargets::Target& target : targets) {
    last_used_[target.slot].render_target = GetOrCreateRenderTarget(target.key);
    if (!last_used_[target.slot].render_target) return false;
  }
  for (const DrawTargets::Target& target : targets) {
    TakeOwnership(target.key, 0, target.length_tiles, &last_used_[target.slot].transfers);
  }
  return true;
}

// The host wants all bound targets to be of one size, even those that nothing is drawn to.
bool RenderTargetCache::BoundSetServes(RenderTargetKey surface) const {
  if (!bound_valid_) return false;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    const RenderTarget* used = last_used_[slot].render_target;
    const RenderTarget* bound = bound_[slot];
    // A slot that the draw leaves unused may still have a target bound; that one has to pass just
    // the size check below.
    if (used && used != bound) return false;
    if (bound &&
        (bound->key().pitch_tiles != surface.pitch_tiles || bound->key().msaa != surface.msaa)) {
      return false;
    }
  }
  return true;
}

uint32_t RenderTargetCache::GetBoundHostRenderTargets(
    std::array<uint32_t, kSlotCount>* formats) const {
  uint32_t mask = 0;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    if (bound_[slot]) mask |= 1 << slot;
    // A 0 here may be a format or an empty slot; the returned mask tells which.
    if (formats) (*formats)[slot] = bound_[slot] ? bound_[slot]->key().format : 0;
  }
  return mask;
}

}  // namespace zub::graphics
