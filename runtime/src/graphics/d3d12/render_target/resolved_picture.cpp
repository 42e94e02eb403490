#include "render_target/resolved_picture.h"

#include <utility>

namespace zub::graphics::d3d12 {

void ResolvedPicture::Keep(const draw_util::ResolveInfo& info, const TargetRows& rows) {
  const bool begins_both =
      rows.box.left == 0 && rows.box.top == 0 && info.coordinates.edram_offset_x_div_8 == 0 &&
      info.coordinates.edram_offset_y_div_8 == 0 && info.dest_coordinates.offset_x_div_8 == 0 &&
      info.dest_coordinates.offset_y_div_8 == 0;
  if (!begins_both || info.dest_info.is_3d) return;

  target_ = rows.target;
  target_->MarkAsResolved();
  dest_info_ = info.dest_info;
  base_ = info.dest_base % SharedMemory::kBufferSize;
  pitch_div_32_ = info.dest_coordinates.pitch_div_32;
  width_ = info.coordinates.width_div_8 * draw_util::kResolveAlignment;
  height_ = info.height_div_8 * draw_util::kResolveAlignment;
  const GlobalLock lock = AcquireGlobalMutex();
  watch_ = shared_memory_.AddRangeWatch(info.dest_range_start % SharedMemory::kBufferSize,
                                        info.dest_range_length, WatchCallback, this, 0, 0);
}

void ResolvedPicture::Forget() {
  target_ = nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  if (watch_) shared_memory_.RemoveRangeWatch(std::exchange(watch_, nullptr));
}

D3D12RenderTarget* ResolvedPicture::Find(const TextureKey& texture) const {
  using enum xenos::TextureFormat;
  const bool is_same_place = texture.base_address() == base_ && texture.tiled &&
                             texture.dimension == xenos::DataDimension::k2D &&
                             texture.pitch_div_32 == pitch_div_32_ && texture.width() <= width_ &&
                             texture.height() <= height_;
  const bool is_same_format = (texture.format == k_8_8_8_8 || texture.format == k_2_10_10_10) &&
                              texture.format == dest_info_.format &&
                              static_cast<xenos::Endian128>(texture.endian) == dest_info_.endian;
  if (!target_ || !target_->is_resolved() || !is_same_place || !is_same_format) return nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  return watch_ ? target_ : nullptr;
}

void ResolvedPicture::WatchCallback(GlobalLock&, void* picture, uint64_t, uint64_t, bool) {
  static_cast<ResolvedPicture*>(picture)->watch_ = nullptr;
}

}  // namespace zub::graphics::d3d12
