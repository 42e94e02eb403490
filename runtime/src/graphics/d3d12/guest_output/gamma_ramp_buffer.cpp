/*
 * Keeps both gamma ramps in one GPU buffer laid out as GammaRamps and fills it through an upload
 * buffer that stays mapped. Initialize must succeed first. Upload then records a copy and marks
 * the ramp as current until Invalidate, and QueueTransition moves the buffer to the state its
 * reader needs.
 */
#include "guest_output/gamma_ramp_buffer.h"

#include <cstddef>
#include <cstring>

#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

struct RampLayout {
  uint32_t offset;
  uint32_t size;
  DXGI_FORMAT format;  // of 4 bytes
};

constexpr RampLayout LayoutOf(GammaRampKind kind) {
  if (kind == GammaRampKind::kPwl) {
    return {offsetof(GammaRamps, pwl), sizeof(GammaRamps::pwl), DXGI_FORMAT_R16G16_UINT};
  }
  return {offsetof(GammaRamps, table), sizeof(GammaRamps::table), DXGI_FORMAT_R10G10B10A2_UNORM};
}

}  // namespace

bool GammaRampBuffer::Initialize() {
  const auto& provider = processor_.provider();
  constexpr D3D12_RESOURCE_STATES kFirstState = D3D12_RESOURCE_STATE_COPY_DEST;
  buffer_ = {util::CreateGpuResource(provider, util::BufferDesc(sizeof(GammaRamps)), kFirstState),
             kFirstState};
  if (!buffer_) {
    ZUB_ERROR(Gpu, "Failed to create the gamma ramp buffer");
    return false;
  }
  upload_buffer_ =
      util::CreateUploadBuffer(provider, sizeof(GammaRamps) * SubmissionTimeline::kFramesInFlight);
  if (!upload_buffer_) {
    ZUB_ERROR(Gpu, "Failed to create the gamma ramp upload buffer");
    return false;
  }
  upload_mapping_ = util::MapForWriting(upload_buffer_.Get());
  if (!upload_mapping_) {
    ZUB_ERROR(Gpu, "Failed to map the gamma ramp upload buffer");
    return false;
  }
  return true;
}

void GammaRampBuffer::Upload(GammaRampKind kind, const GammaRamps& ramps) {
  const RampLayout ramp = LayoutOf(kind);
  // Each frame in flight has its own slot, so that the CPU doesn't overwrite a ramp the GPU may
  // still be copying. If there were 3 frames in flight, frame 7 would use slot 1, at sizeof ramps
  // + ramp.offset.
  const uint64_t upload_offset =
      processor_.frame_current() % SubmissionTimeline::kFramesInFlight * sizeof ramps + ramp.offset;
  std::memcpy(upload_mapping_ + upload_offset,
              reinterpret_cast<const uint8_t*>(&ramps) + ramp.offset, ramp.size);
  // The transition is only queued, so it must be flushed before the copy is recorded.
  QueueTransition(D3D12_RESOURCE_STATE_COPY_DEST);
  processor_.recorder().FlushQueuedBarriers();
  processor_.recorder().list().CopyBufferRegion(buffer_.Get(), ramp.offset, upload_buffer_.Get(),
                                                upload_offset, ramp.size);
  up_to_date_[static_cast<size_t>(kind)] = true;
}

void GammaRampBuffer::WriteView(GammaRampKind kind, D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  const RampLayout ramp = LayoutOf(kind);
  // The view counts elements, not bytes. Both formats take 4 bytes, so a ramp at byte 1024 would
  // start at element 256.
  util::WriteTypedBufferSrv(processor_.provider().GetDevice(), handle, buffer_.Get(), ramp.format,
                            ramp.size / 4, ramp.offset / 4);
}

void GammaRampBuffer::QueueTransition(D3D12_RESOURCE_STATES state) {
  buffer_.UseAs(state, processor_.recorder());
}

}  // namespace zub::graphics::d3d12
