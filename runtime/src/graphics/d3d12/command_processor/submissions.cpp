// The order in which the parts learn that a submission or a frame begins, ends or has completed.
//
// A draw skips what an earlier one has done already. Whoever keeps something for that forgets it
// when the registers behind it are written, or compares them, and besides:
//
//   CommandRecorder   the command list's state    in each submission
//   ViewportCache     the host's viewport         in each submission: flags have a part in it
//   ResourceBindings  descriptors of textures     in each submission: views may have gone
//                     descriptors of samplers     in each frame: their memory is used again
//   ConstantBuffers   uploaded constants          in each frame: their memory is used again
//   TextureCache      textures of constants       in each frame, and when any is outdated
//   MemoryResidency   uploaded vertex buffers     in each submission, after each primary buffer,
//                                                 and when the guest asks for coherent memory
//   PipelineCache     the last draw's pipeline    never: pipelines stay

#include <utility>

#include "command_processor/descriptor_heaps.h"
#include "command_processor/scratch_buffer.h"
#include "diagnostics/device_removal.h"
#include "diagnostics/hitch_log.h"
#include "draw/constant_buffers.h"
#include "draw/memory_residency.h"
#include "draw/resource_bindings.h"
#include "draw/viewport_cache.h"
#include "guest_output/guest_output.h"
#include "pipeline_cache/pipeline_cache.h"
#include "readback/memexport_readback.h"
#include "readback/occlusion_queries.h"
#include "readback/resolve_readback.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/primitive_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/graphics_system.h"

namespace zub::graphics::d3d12 {

bool D3D12CommandProcessor::BeginSubmission(bool is_guest_command) {
  if (device_removed_) return false;
  const bool opens_frame = is_guest_command && !frame_open_;
  if (submission_open_ && !opens_frame) return true;

  if (const HRESULT reason = provider_.GetDevice()->GetDeviceRemovedReason(); FAILED(reason)) {
    ReportDeviceLoss(reason);
    return false;
  }
  CheckSubmissionFence(opens_frame ? timeline_->submission_before_frame() : 0);
  if (opens_frame) timeline_->UpdateCompletedFrame();

  if (!submission_open_) OpenSubmission();
  if (opens_frame) OpenFrame();
  return true;
}

void D3D12CommandProcessor::OpenSubmission() {
  submission_open_ = true;
  recorder_.Reset();
  viewport_cache_->Forget();
  descriptor_heaps_->OnSubmissionBegin();
  bindings_->OnSubmissionBegin();
  shared_memory_->OnSubmissionBegin();
  // The shared memory has to know of every page that this submission reads, because uploads of
  // other pages go in front of it. So every vertex buffer is looked at again.
  residency_->ForgetVertexBuffers();
  render_target_cache_->OnSubmissionBegin();
  primitive_processor_->OnSubmissionBegin();
  texture_cache_->OnSubmissionBegin(submission_current());
}

void D3D12CommandProcessor::OpenFrame() {
  frame_open_ = true;
  constant_buffers_->OnFrameBegin();
  bindings_->OnFrameBegin();
  descriptor_heaps_->OnFrameBegin();
  resolve_readback_->OnFrameBegin();
  memexport_readback_->OnFrameBegin();

  // A capture is requested only while a graphics debugger is there.
  capturing_ = capture_requested_.exchange(false);
  if (capturing_) provider_.GetGraphicsAnalysis()->BeginCapture();

  primitive_processor_->OnFrameBegin();
  texture_cache_->OnFrameBegin();
}

bool D3D12CommandProcessor::EndSubmission(bool is_swap) {
  if (device_removed_) return false;
  Qx4HitchScope stage(frame_current(), submission_current());
  if (submission_open_ && !timeline_->has_allocator()) {
    stage.Next("D3D12.EndSubmission.CreateCommandAllocator");
    if (!timeline_->CreateAllocator()) return false;
  }

  const bool closes_frame = is_swap && frame_open_;
  if (closes_frame) {
    stage.Next("D3D12.EndSubmission.TextureCacheEndFrame");
    texture_cache_->EndFrame();
    stage.Next("D3D12.EndSubmission.PrimitiveProcessorEndFrame");
    primitive_processor_->OnFrameEnd();
  }
  stage.End();
  if (submission_open_ && !Submit()) return false;
  if (closes_frame) CloseFrame();
  return true;
}

bool D3D12CommandProcessor::Submit() {
  Qx4HitchScope stage(frame_current(), submission_current());
  occlusion_queries_->OnSubmissionEnd();
  stage.Next("D3D12.EndSubmission.PipelineCacheEndSubmission");
  pipeline_cache_->EndSubmission();
  stage.Next("D3D12.EndSubmission.SubmitBarriers");
  recorder_.FlushQueuedBarriers();

  stage.Next("D3D12.EndSubmission.RecordDeferredCommandList");
  HRESULT result = timeline_->Record({&shared_memory_->FinishEarlyUploads(), &recorder_.list()});
  if (SUCCEEDED(result)) {
    stage.Next("D3D12.EndSubmission.ExecuteCommandLists");
    timeline_->Execute();
    stage.Next("D3D12.EndSubmission.Signal");
    result = timeline_->Signal();
  }
  // The caches count on this submission having been executed, so nothing can follow one that
  // failed.
  if (FAILED(result)) {
    const HRESULT reason = provider_.GetDevice()->GetDeviceRemovedReason();
    ReportDeviceLoss(FAILED(reason) ? reason : result);
    return false;
  }
  submission_open_ = false;
  primary_buffers_in_submission_ = 0;
  return true;
}

void D3D12CommandProcessor::CloseFrame() {
  Qx4HitchScope stage(frame_current(), submission_current());
  if (FLAGS(clear_memory_page_state)) {
    stage.Next("D3D12.EndSubmission.PageStateSync");
    shared_memory_->PublishGpuWrittenPages();
  }
  stage.End();
  if (std::exchange(capturing_, false)) provider_.GetGraphicsAnalysis()->EndCapture();
  frame_open_ = false;
  timeline_->CloseFrame();

  if (!cache_clear_requested_) return;
  stage.Next("D3D12.EndSubmission.ClearCacheAwaitQueue");
  if (!AwaitAllSubmissions()) return;
  stage.Next("D3D12.EndSubmission.ClearCaches");
  ClearCaches();
}

void D3D12CommandProcessor::ClearCaches() {
  cache_clear_requested_ = false;
  timeline_->ReleaseAllocators();
  scratch_buffer_->Release();
  descriptor_heaps_->ClearCache();
  guest_output_->ClearCache();
  constant_buffers_->ClearCache();
  texture_cache_->DropAllTextures();
  primitive_processor_->ClearCache();
  render_target_cache_->ClearCache();
  shared_memory_->ResetCache();
}

void D3D12CommandProcessor::CheckSubmissionFence(uint64_t await_submission) {
  if (await_submission >= submission_current()) {
    EndSubmission(false);
    timeline_->AwaitQueueOperations();
    await_submission = submission_current() - 1;
  }
  if (!timeline_->Await(await_submission)) return;

  descriptor_heaps_->OnSubmissionCompleted();
  guest_output_->OnSubmissionCompleted();
  shared_memory_->OnSubmissionCompleted();
  render_target_cache_->OnSubmissionCompleted();
  primitive_processor_->OnSubmissionCompleted();
  texture_cache_->OnSubmissionCompleted(submission_completed());
}

bool D3D12CommandProcessor::AwaitAllSubmissions() {
  CheckSubmissionFence(submission_current());
  // A lost device's fences say that everything is done, so the device is asked too.
  return !submission_open_ && timeline_->all_completed() &&
         SUCCEEDED(provider_.GetDevice()->GetDeviceRemovedReason());
}

void D3D12CommandProcessor::AfterPrimaryBuffer() {
  // With its next commands the guest may hand over more vertices, in a buffer that stays set.
  residency_->ForgetVertexBuffers();

  // Submitted early, the work is done sooner, and the swap waits less for it.
  if (!FLAGS(d3d12_submit_on_primary_buffer_end) || !submission_open_) return;
  if (++primary_buffers_in_submission_ >= FLAGS(d3d12_primary_buffer_submit_interval)) {
    EndSubmission(false);
  }
}

void D3D12CommandProcessor::ReportDeviceLoss(HRESULT reason) {
  device_removed_ = true;
  LogDeviceRemovalDiagnostics(provider_.GetDevice(), reason);
  graphics_system_.ReportHostGpuLoss();
}

}  // namespace zub::graphics::d3d12
