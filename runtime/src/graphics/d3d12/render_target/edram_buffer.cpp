/*
 * Owns the EDRAM buffer and remembers the strongest kind of unordered-access write that has had no
 * barrier yet. Users set the state, record their work and then mark it; a commit, a transition or
 * the end of a submission clears the mark.
 */
#include "render_target/edram_buffer.h"

#include <algorithm>
#include <utility>

#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool EdramBuffer::Initialize() {
  constexpr D3D12_RESOURCE_STATES kFirstState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  // Each guest sample takes scale.area() host samples, so a scale of 2 x 2 needs four times the
  // guest's size.
  const uint32_t size = xenos::kEdramSizeBytes * context_.settings.scale.area();
  const D3D12_RESOURCE_DESC desc =
      util::BufferDesc(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  buffer_ = {util::CreateCommittedResource(context_.device(), D3D12_HEAP_TYPE_DEFAULT,
                                           D3D12_HEAP_FLAG_NONE, desc, kFirstState),
             kFirstState};
  if (!buffer_) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create the EDRAM buffer");
    return false;
  }
  SetObjectName(*resource(), "EDRAM Buffer");

  if (!views_.Initialize(context_.provider(), resource(), size)) {
    ZUB_ERROR(
        Gpu, "D3D12RenderTargetCache: Failed to create the descriptor heap for EDRAM buffer views");
    return false;
  }
  return true;
}

void EdramBuffer::SetEdramBufferState(D3D12_RESOURCE_STATES state) {
  // A transition also makes earlier writes visible, so no separate barrier is owed for them.
  if (buffer_.UseAs(state, context_.recorder())) writes_ = Writes::kNone;
}

void EdramBuffer::MarkEdramBufferModified(Writes writes) {
  // The maximum keeps kCompute pending when kRovDraws is marked after it.
  if (buffer_.is_unordered_access()) writes_ = std::max(writes_, writes);
}

bool EdramBuffer::CommitEdramBufferUavWrites(Writes least) {
  // If only kRovDraws is pending and kCompute is asked for, nothing is queued and the draws stay
  // pending.
  if (writes_ < least) return false;
  context_.recorder().QueueUavBarrier(resource());
  writes_ = Writes::kNone;
  return true;
}

bool EdramBuffer::ForgetWrites() { return std::exchange(writes_, Writes::kNone) != Writes::kNone; }

}  // namespace zub::graphics::d3d12
