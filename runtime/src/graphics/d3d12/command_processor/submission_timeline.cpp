/*
 * Numbers the batches of GPU work and tells from a fence which of them have finished. Record plays
 * deferred lists into the one command list, Execute submits it and files its allocator under the
 * current number, and Signal puts that number on the queue and moves on to the next; they have to
 * run in this order. Await then takes back the allocators and drops the objects whose submissions
 * are done. A frame is tracked by the submission that closes it.
 */
#include "zub/graphics/d3d12/submission_timeline.h"

#include <algorithm>
#include <utility>

#include "zub/core/log.h"
#include "zub/core/threading.h"
#include "zub/graphics/d3d12/deferred_command_list.h"

namespace zub::graphics::d3d12 {

SubmissionTimeline::SubmissionTimeline() = default;
SubmissionTimeline::~SubmissionTimeline() = default;

bool SubmissionTimeline::Initialize(ID3D12Device* device, ID3D12CommandQueue* queue) {
  device_ = device;
  queue_ = queue;

  fence_event_ = thread::Event::CreateAutoResetEvent(false);
  if (!fence_event_) {
    ZUB_ERROR(Gpu, "Failed to create the fence completion event");
    return false;
  }
  if (FAILED(device->CreateFence(0, D3D12_FENCE_FLAG_NONE,
                                 IID_PPV_ARGS(submission_fence_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Gpu, "Failed to create the submission fence");
    return false;
  }
  if (FAILED(device->CreateFence(0, D3D12_FENCE_FLAG_NONE,
                                 IID_PPV_ARGS(queue_operations_fence_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Gpu,
              "Failed to create the fence for awaiting queue operations done since the latest "
              "submission");
    return false;
  }
  if (!CreateAllocator()) return false;
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT,
                                       writable_allocators_.front().Get(), nullptr,
                                       IID_PPV_ARGS(command_list_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Gpu, "Failed to create the graphics command list");
    return false;
  }
  // A new command list is open for recording, and Record's Reset would fail on an open one.
  command_list_->Close();
  command_list_1_ = command_list_.As<ID3D12GraphicsCommandList1>();
  return true;
}

bool SubmissionTimeline::CreateAllocator() {
  platform::ComPtr<ID3D12CommandAllocator> allocator;
  if (FAILED(device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                             IID_PPV_ARGS(allocator.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Gpu, "Failed to create a command allocator");
    return false;
  }
  writable_allocators_.push_back(std::move(allocator));
  return true;
}

HRESULT SubmissionTimeline::Record(std::initializer_list<const DeferredCommandList*> lists) {
  ID3D12CommandAllocator* allocator = writable_allocators_.front().Get();
  // An allocator may be reset only once the GPU has finished its commands. That holds here because
  // used ones come back to this queue only through Await.
  if (const HRESULT result = allocator->Reset(); FAILED(result)) return result;
  if (const HRESULT result = command_list_->Reset(allocator, nullptr); FAILED(result)) {
    return result;
  }
  for (const DeferredCommandList* list : lists) {
    list->Execute(*command_list_, command_list_1_.Get());
  }
  return command_list_->Close();
}

void SubmissionTimeline::Execute() {
  ID3D12CommandList* list = command_list_.Get();
  queue_->ExecuteCommandLists(1, &list);
  submitted_allocators_.push_back({submission_current_, writable_allocators_.TakeFront()});
}

HRESULT SubmissionTimeline::Signal() {
  const HRESULT result = queue_->Signal(submission_fence_.Get(), submission_current_);
  if (FAILED(result)) return result;
  ++submission_current_;
  // The signal comes after the queue's own operations, so whoever waits for it waits for them too.
  queue_operations_pending_ = false;
  return result;
}

void SubmissionTimeline::UpdateCompletedFrame() {
  // Frames at least kFramesInFlight back count as done without a check, so their submissions must
  // have been awaited before this call. With 3 in flight and frame 10 current, 7 is taken as done,
  // then 8 and 9 are checked in turn.
  frame_completed_ = std::max<uint64_t>(frame_current_, kFramesInFlight) - kFramesInFlight;
  for (uint64_t frame = frame_completed_ + 1; frame < frame_current_; ++frame) {
    if (frame_closing_submissions_[frame % kFramesInFlight] > submission_completed_) break;
    frame_completed_ = frame;
  }
}

void SubmissionTimeline::CloseFrame() {
  frame_closing_submissions_[frame_current_++ % kFramesInFlight] = submission_current_ - 1;
}

// Waits for work put on the queue outside a submission, unless a later Signal already covers it.
void SubmissionTimeline::AwaitQueueOperations() {
  if (!std::exchange(queue_operations_pending_, false)) return;
  if (SUCCEEDED(queue_->Signal(queue_operations_fence_.Get(), ++queue_operations_value_))) {
    WaitForFence(*queue_operations_fence_, queue_operations_value_);
  }
}

// Await(0) never waits but still collects what has completed. The result is true only if more has
// completed than the last call saw.
bool SubmissionTimeline::Await(uint64_t submission) {
  if (submission_fence_->GetCompletedValue() < submission) {
    WaitForFence(*submission_fence_, submission);
  }
  // The fences of a lost device read all ones, which is more than was ever submitted.
  const uint64_t completed =
      std::min(submission_fence_->GetCompletedValue(), submission_current_ - 1);
  if (completed < submission) {
    ZUB_ERROR(Gpu, "Failed to await a submission completion Direct3D 12 fence");
  }
  if (completed <= submission_completed_) return false;
  submission_completed_ = completed;

  while (!submitted_allocators_.empty() && submitted_allocators_.front().submission <= completed) {
    writable_allocators_.push_back(submitted_allocators_.TakeFront().object);
  }
  // The loop stops at the first unfinished entry, so an object queued behind one with a higher
  // number waits for that one too.
  while (!deferred_releases_.empty() && deferred_releases_.front().submission <= completed) {
    deferred_releases_.pop_front();
  }
  return true;
}

void SubmissionTimeline::ReleaseAfter(uint64_t submission, platform::ComPtr<IUnknown> object) {
  // An object whose submission is already done is not queued: this reference to it ends with the
  // parameter.
  if (object && submission > submission_completed_) {
    deferred_releases_.push_back({submission, std::move(object)});
  }
}

// The GPU must be idle, since submitted allocators go too. EndSubmission creates a new one when
// none is left.
void SubmissionTimeline::ReleaseAllocators() {
  submitted_allocators_.clear();
  writable_allocators_.clear();
}

// Both fences share one event, so a wake-up may be left over from an earlier wait. The loop
// therefore goes by the fence's value alone.
void SubmissionTimeline::WaitForFence(ID3D12Fence& fence, uint64_t value) {
  if (FAILED(fence.SetEventOnCompletion(value, fence_event_->NativeHandle()))) return;
  // Waits fail at once on a thread that has been asked to end, yet it is about to free what the GPU
  // is using.
  while (fence.GetCompletedValue() < value) {
    if (thread::Wait(fence_event_.get(), false) == thread::WaitOutcome::kFailed) {
      thread::YieldThread();
    }
  }
}

}  // namespace zub::graphics::d3d12
