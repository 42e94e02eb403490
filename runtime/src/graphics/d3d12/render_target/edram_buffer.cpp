#include "render_target/edram_buffer.h"

#include <algorithm>
#include <utility>

#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool EdramBuffer::Initialize() {
  ID3D12Device* device = context_.device();
  const uint32_t size = xenos::kEdramSizeBytes * context_.settings.scale.area();
  buffer_ = util::CreateCommittedResource(
      device, D3D12_HEAP_TYPE_DEFAULT, D3D12_HEAP_FLAG_NONE,
      util::BufferDesc(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS), state_);
  if (!buffer_) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create the EDRAM buffer");
    return false;
  }
  SetObjectName(*buffer_, "EDRAM Buffer");

  constexpr uint32_t kViewCount = 8;
  views_ = util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewCount,
                                      D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
  if (!views_) {
    ZUB_ERROR(
        Gpu, "D3D12RenderTargetCache: Failed to create the descriptor heap for EDRAM buffer views");
    return false;
  }
  util::WriteRawBufferSrv(device, RawSrv().original, resource(), size);
  util::WriteRawBufferUav(device, RawUav().original, resource(), size);
  for (uint32_t size_log2 = 2; HasTypedView(size_log2); ++size_log2) {
    const DXGI_FORMAT format = util::UintFormatOfSize(size_log2);
    util::WriteTypedBufferSrv(device, TypedSrv(size_log2).original, resource(), format,
                              size >> size_log2);
    util::WriteTypedBufferUav(device, TypedUav(size_log2).original, resource(), format,
                              size >> size_log2);
  }
  return true;
}

ShaderView EdramBuffer::View(SystemView view) const {
  const uint32_t index =
      static_cast<uint32_t>(view) - static_cast<uint32_t>(SystemView::kEdramRawSrv);
  return {
      context_.provider().OffsetViewDescriptor(views_->GetCPUDescriptorHandleForHeapStart(), index),
      view};
}

void EdramBuffer::SetState(D3D12_RESOURCE_STATES state) {
  if (context_.command_processor.QueueTransitionBarrier(resource(), std::exchange(state_, state),
                                                        state)) {
    writes_ = Writes::kNone;
  }
}

void EdramBuffer::MarkModified(Writes writes) {
  if (state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS) writes_ = std::max(writes_, writes);
}

bool EdramBuffer::CommitUavWrites(Writes least) {
  if (writes_ < least) return false;
  context_.command_processor.QueueUavBarrier(resource());
  writes_ = Writes::kNone;
  return true;
}

bool EdramBuffer::ForgetWrites() { return std::exchange(writes_, Writes::kNone) != Writes::kNone; }

}  // namespace zub::graphics::d3d12
