// A buffer in the layout of the EDRAM, and what has to happen before its next use.
#pragma once

#include <cstdint>

#include "render_target/context.h"

namespace zub::graphics::d3d12 {

class EdramBuffer {
 public:
  // What has written it through unordered access since the last barrier.
  enum class Writes {
    kNone,
    kInterlocked,  // draws, which the interlock orders among themselves
    kCompute,
  };

  explicit EdramBuffer(const RenderTargetContext& context) : context_(context) {}

  bool Initialize();

  ID3D12Resource* resource() const { return buffer_.Get(); }

  // Typed views have elements of 2^2 to 2^4 bytes.
  static bool HasTypedView(uint32_t size_log2) { return size_log2 >= 2 && size_log2 <= 4; }
  ShaderView RawSrv() const { return View(SystemView::kEdramRawSrv); }
  ShaderView RawUav() const { return View(SystemView::kEdramRawUav); }
  ShaderView TypedSrv(uint32_t size_log2) const {
    return View(TypedSystemView(SystemView::kEdramTypedSrv, size_log2));
  }
  ShaderView TypedUav(uint32_t size_log2) const {
    return View(TypedSystemView(SystemView::kEdramTypedUav, size_log2));
  }

  // Queues a transition, if one is needed.
  void SetState(D3D12_RESOURCE_STATES state);
  void MarkModified(Writes writes);
  // Queues a barrier, and says so, if there were at least such writes.
  bool CommitUavWrites(Writes least);
  // Submissions are in order anyway. True if there were any.
  bool ForgetWrites();

 private:
  ShaderView View(SystemView view) const;

  const RenderTargetContext& context_;
  ComPtr<ID3D12Resource> buffer_;
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  Writes writes_ = Writes::kNone;
  // In the order of their system views.
  ComPtr<ID3D12DescriptorHeap> views_;
};

}  // namespace zub::graphics::d3d12
