/*
 * Counts the submissions made to a command queue and learns from a fence how far the GPU has come.
 * The open submission has the number current_, and those below it have ended. AdvanceSubmission
 * ends the open one and has the queue signal its number, so it belongs after the submission's
 * command lists are executed. WaitForSubmission blocks until the fence reaches a number.
 */
#include "zub/ui/d3d12/d3d12_submission_tracker.h"

#include <algorithm>

#include "zub/core/log.h"

namespace zub::ui::d3d12 {

bool D3D12SubmissionTracker::Initialize(ID3D12Device* device, ID3D12CommandQueue* queue) {
  TearDown();
  completion_event_ = thread::Event::CreateAutoResetEvent(false);
  if (!completion_event_) {
    ZUB_ERROR(Core, "D3D12SubmissionTracker: Failed to create the fence completion event");
    return false;
  }
  // The fence starts at the last ended number, so nothing is pending yet: with current_ at 5 it
  // starts at 4.
  last_signalled_ = current_ - 1;
  if (FAILED(device->CreateFence(last_signalled_, D3D12_FENCE_FLAG_NONE,
                                 IID_PPV_ARGS(fence_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core, "D3D12SubmissionTracker: Failed to create the fence");
    TearDown();
    return false;
  }
  queue_ = queue;
  return true;
}

void D3D12SubmissionTracker::TearDown() {
  WaitForEndedSubmissions();
  queue_.Reset();
  fence_.Reset();
  completion_event_.reset();
}

bool D3D12SubmissionTracker::AdvanceSubmission() {
  ++current_;
  return SignalEndedSubmissions();
}

bool D3D12SubmissionTracker::SignalEndedSubmissions() {
  const uint64_t last_ended = current_ - 1;
  // After a failed signal last_signalled_ stays behind, and a later call signals the newest ended
  // number, which covers the skipped ones too.
  if (last_signalled_ >= last_ended) return true;
  if (!queue_ || FAILED(queue_->Signal(fence_.Get(), last_ended))) return false;
  last_signalled_ = last_ended;
  return true;
}

bool D3D12SubmissionTracker::WaitForSubmission(uint64_t submission) {
  if (!fence_) return false;
  if (submission > last_signalled_) SignalEndedSubmissions();
  // A value that was not signalled might never be reached, so the wait stops at the last signalled
  // one. For the open submission the answer is therefore false.
  const uint64_t target = std::min(submission, last_signalled_);
  // The event may be left over from a wait that was given up when its thread was ended.
  while (fence_->GetCompletedValue() < target) {
    if (FAILED(fence_->SetEventOnCompletion(target, completion_event_->NativeHandle())) ||
        thread::Wait(completion_event_.get(), false) != thread::WaitOutcome::kSignaled) {
      return false;
    }
  }
  return target == submission;
}

}  // namespace zub::ui::d3d12
