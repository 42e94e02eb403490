// The picture that was resolved last is still in its render target, until somebody writes that or
// the guest's copy. A swap shows it from there, and need not load it.
#pragma once

#include "render_target/target_rows.h"
#include "zub/core/global_mutex.h"
#include "zub/graphics/pipeline/texture/key.h"
#include "zub/graphics/resolve_info.h"
#include "zub/graphics/shared_memory.h"

namespace zub::graphics::d3d12 {

class ResolvedPicture {
 public:
  explicit ResolvedPicture(SharedMemory& shared_memory) : shared_memory_(shared_memory) {}
  ~ResolvedPicture() { Forget(); }

  // Called after a resolve that has copied pixels as they are, at the guest's resolution.
  void Keep(const draw_util::ResolveInfo& info, const TargetRows& rows);
  void Forget();

  // Null when the texture is not this picture.
  D3D12RenderTarget* Find(const TextureKey& texture) const;
  // Whether red and blue are exchanged in the texture, compared with the target.
  bool has_exchanged_red_and_blue() const { return dest_info_.swap_red_blue; }

 private:
  static void WatchCallback(GlobalLock& lock, void* picture, uint64_t, uint64_t, bool);

  SharedMemory& shared_memory_;
  D3D12RenderTarget* target_ = nullptr;
  reg::CopyDestInfo dest_info_{};
  uint32_t base_ = 0;
  uint32_t pitch_div_32_ = 0;
  uint32_t width_ = 0;
  uint32_t height_ = 0;
  // Guarded by GlobalMutex. Null as soon as the guest's copy has been written.
  SharedMemory::RangeWatchHandle watch_ = nullptr;
};

}  // namespace zub::graphics::d3d12
