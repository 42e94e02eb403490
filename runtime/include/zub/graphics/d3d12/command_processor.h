// The guest's GPU on Direct3D 12.
//
// The processor owns the parts that do the work and says in which order they do it. All of them
// record through it, on the "GPU Commands" thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/graphics/d3d12/descriptor_handles.h"
#include "zub/graphics/d3d12/submission_timeline.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor {
 public:
  const ui::d3d12::D3D12Provider& provider() const;

  // Submissions and frames

  uint64_t submission_current() const { return timeline_->submission_current(); }
  uint64_t submission_completed() const { return timeline_->submission_completed(); }
  uint64_t frame_current() const { return timeline_->frame_current(); }
  uint64_t frame_completed() const { return timeline_->frame_completed(); }

  // Before anything is recorded. A guest's command also opens a frame. False: the device is lost.
  bool BeginSubmission(bool is_guest_command);
  // A swap also closes the frame.
  bool EndSubmission(bool is_swap);
  // Takes back what completed submissions held, after waiting for `await_submission`. Waiting for
  // the current one ends it.
  void CheckSubmissionFence(uint64_t await_submission);
  // Ends the open submission. False when the GPU did not get through everything.
  bool AwaitAllSubmissions();

  // After tile mappings were changed on the queue.
  void MarkQueueOperationsPending() { timeline_->MarkQueueOperationsPending(); }
  // Holds a reference to an object that recorded commands may still use.
  void ReleaseAfterCurrentSubmission(IUnknown* object) {
    timeline_->ReleaseAfter(submission_current(), object);
  }

  // Recording

  DeferredCommandList& deferred_command_list() { return recorder_.list(); }

  bool QueueTransitionBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                              D3D12_RESOURCE_STATES after,
                              uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES) {
    return recorder_.QueueTransitionBarrier(resource, before, after, subresource);
  }
  void QueueAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after) {
    recorder_.QueueAliasingBarrier(before, after);
  }
  void QueueUavBarrier(ID3D12Resource* resource) { recorder_.QueueUavBarrier(resource); }
  void FlushQueuedBarriers() { recorder_.FlushQueuedBarriers(); }

  void BindInternalPipeline(ID3D12PipelineState* pipeline) {
    recorder_.BindInternalPipeline(pipeline);
  }
  void BindInternalGraphicsRootSignature(ID3D12RootSignature* root_signature) {
    recorder_.BindInternalGraphicsRootSignature(root_signature);
  }
  void ApplyViewport(const D3D12_VIEWPORT& viewport) { recorder_.ApplyViewport(viewport); }
  void ApplyScissorRect(const D3D12_RECT& rectangle) { recorder_.ApplyScissorRect(rectangle); }
  void ApplyStencilReference(uint32_t reference) { recorder_.ApplyStencilReference(reference); }
  void ApplyPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
    recorder_.ApplyPrimitiveTopology(topology);
  }

  // One buffer for everyone's temporary data. Null while somebody else has it.
  ID3D12Resource* RequestScratchGPUBuffer(uint32_t size, D3D12_RESOURCE_STATES state);
  void ReturnScratchGPUBuffer(ID3D12Resource* buffer, D3D12_RESOURCE_STATES state);

  // Descriptors

  // Good for the current submission, and not next to each other. Without bindless resources a later
  // call may bind another heap: ask for all that one command needs at once.
  bool AllocateTransientViewDescriptors(std::span<DescriptorHandles> descriptors);

  // The rest only with bindless resources. An index is kNoBindlessIndex when the heap is full, and
  // is freed only when no submission in flight uses it.
  uint32_t AllocateViewBindlessIndex();
  void FreeViewBindlessIndex(uint32_t index);
  DescriptorHandles GetBindlessViewHandles(uint32_t index) const;

  DescriptorHandles GetSystemViewHandles(SystemView view) const {
    return GetBindlessViewHandles(static_cast<uint32_t>(view));
  }
  DescriptorHandles GetSharedMemoryTypedSrvHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(
        TypedSystemView(SystemView::kSharedMemoryTypedSrv, element_size_log2));
  }
  DescriptorHandles GetSharedMemoryTypedUavHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(
        TypedSystemView(SystemView::kSharedMemoryTypedUav, element_size_log2));
  }
  DescriptorHandles GetEdramTypedSrvHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(TypedSystemView(SystemView::kEdramTypedSrv, element_size_log2));
  }
  DescriptorHandles GetEdramTypedUavHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(TypedSystemView(SystemView::kEdramTypedUav, element_size_log2));
  }

 private:
  CommandRecorder recorder_;
  std::unique_ptr<SubmissionTimeline> timeline_;
};

}  // namespace zub::graphics::d3d12
