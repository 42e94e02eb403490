// A buffer in the layout of the EDRAM, and what has to happen before its next use.
#pragma once

#include <cstdint>

#include "render_target/context.h"
#include "zub/graphics/d3d12/buffer_views.h"
#include "zub/graphics/d3d12/tracked_resource.h"

namespace zub::graphics::d3d12 {

class EdramBuffer {
 public:
  // What has written it through unordered access since the last barrier.
  enum class Writes {
    kNone,
    kRovDraws,  // draws, which the interlock orders among themselves
    kCompute,
  };

  explicit EdramBuffer(const RenderTargetContext& context) : context_(context) {}

  bool Initialize();

  ID3D12Resource* resource() const { return buffer_.Get(); }

  ShaderView RawSrv() const { return {views_.RawSrv(), SystemView::kEdramRawSrv}; }
  ShaderView RawUav() const { return {views_.RawUav(), SystemView::kEdramRawUav}; }
  ShaderView TypedSrv(uint32_t size_log2) const {
    return {views_.TypedSrv(size_log2), TypedSystemView(SystemView::kEdramTypedSrv, size_log2)};
  }
  ShaderView TypedUav(uint32_t size_log2) const {
    return {views_.TypedUav(size_log2), TypedSystemView(SystemView::kEdramTypedUav, size_log2)};
  }

  // Queues a transition, if one is needed.
  void SetEdramBufferState(D3D12_RESOURCE_STATES state);
  void MarkEdramBufferModified(Writes writes);
  // Queues a barrier if there were writes of the kind `least` or of a later one. Answers whether
  // there were.
  bool CommitEdramBufferUavWrites(Writes least);
  // Called between submissions, which need no barrier. True if there were writes.
  bool ForgetWrites();

 private:
  const RenderTargetContext& context_;
  TrackedResource buffer_;
  Writes writes_ = Writes::kNone;
  BufferViews views_;
};

}  // namespace zub::graphics::d3d12
