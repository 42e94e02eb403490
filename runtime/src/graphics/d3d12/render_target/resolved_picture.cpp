/*
 * Remembers one resolve as a render target with a description of its destination, and tells
 * whether a texture is that same picture. Keep fills the description and Find compares with it.
 * The picture ends when the target loses its resolved mark or when the watch on guest memory fires
 * and clears watch_. Keep overwrites watch_ without removing an earlier watch, so Forget has to
 * come first.
 */
#include "render_target/resolved_picture.h"

#include <utility>

namespace zub::graphics::d3d12 {
namespace {

// Whether a texture of the format can be a view of the target.
bool CanView(RenderTargetKey target, xenos::TextureFormat texture) {
  switch (target.sample_format().color()) {
    case xenos::ColorTargetFormat::k_8_8_8_8:
      return texture == xenos::TextureFormat::k_8_8_8_8;
    case xenos::ColorTargetFormat::k_2_10_10_10:
      return texture == xenos::TextureFormat::k_2_10_10_10;
    default:
      return false;
  }
}

}  // namespace

void ResolvedPicture::Keep(const draw_util::ResolveInfo& info, const TargetRows& rows) {
  // Find compares a base, a pitch and a size, and no offset is stored. Both the source and the
  // destination must therefore start at their corners.
  const bool begins_both =
      rows.box.left == 0 && rows.box.top == 0 && info.coordinates.edram_offset_x_div_8 == 0 &&
      info.coordinates.edram_offset_y_div_8 == 0 && info.dest_coordinates.offset_x_div_8 == 0 &&
      info.dest_coordinates.offset_y_div_8 == 0;
  // A resolve may take the target's rows for samples, and its words for another format.
  const bool has_same_texels = info.color_edram.msaa_samples == xenos::MsaaSamples::k1X &&
                               CanView(rows.target->key(), info.dest_info.format);
  // Returning here leaves the members as they were, so a picture that is still kept stays valid.
  if (!begins_both || !has_same_texels || info.dest_info.is_3d) return;

  target_ = rows.target;
  target_->MarkAsResolved();
  dest_info_ = info.dest_info;
  base_ = info.dest_base % SharedMemory::kBufferSize;
  pitch_div_32_ = info.dest_coordinates.pitch_div_32;
  width_ = info.coordinates.width_div_8 * draw_util::kResolveAlignment;
  height_ = info.height_div_8 * draw_util::kResolveAlignment;
  // Held while the watch is added and its handle stored. Otherwise a write in between could clear
  // watch_ first, and the assignment would then revive a watch that has fired.
  const GlobalLock lock = AcquireGlobalMutex();
  watch_ = shared_memory_.AddRangeWatch(info.dest_range_start % SharedMemory::kBufferSize,
                                        info.dest_range_length, WatchCallback, this, 0, 0);
}

void ResolvedPicture::Forget() {
  target_ = nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  // The handle is already null if the callback has run, so a watch that has fired is not removed,
  // and calling this twice does no harm.
  if (watch_) shared_memory_.RemoveRangeWatch(std::exchange(watch_, nullptr));
}

D3D12RenderTarget* ResolvedPicture::Find(const TextureKey& texture) const {
  // A smaller texture matches as well: with equal base and pitch it is the top left part of the
  // picture.
  const bool is_same_place = texture.base_address() == base_ && texture.tiled &&
                             texture.dimension == xenos::DataDimension::k2D &&
                             texture.pitch_div_32 == pitch_div_32_ && texture.width() <= width_ &&
                             texture.height() <= height_;
  const bool is_same_format = texture.format == dest_info_.format &&
                              static_cast<xenos::Endian128>(texture.endian) == dest_info_.endian;
  if (!target_ || !target_->is_resolved() || !is_same_place || !is_same_format) return nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  return watch_ ? target_ : nullptr;
}

void ResolvedPicture::WatchCallback(GlobalLock&, void* picture, uint64_t, uint64_t, bool) {
  // The caller holds the global mutex already. Only watch_ is cleared; target_ stays, but Find
  // returns null from now on.
  static_cast<ResolvedPicture*>(picture)->watch_ = nullptr;
}

}  // namespace zub::graphics::d3d12
