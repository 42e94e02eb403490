// Numbers the submissions of one user of a queue, and knows by a fence which of them are complete.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/d3d12.h"
#include "zub/core/threading.h"

namespace zub::ui::d3d12 {

class D3D12SubmissionTracker {
 public:
  ~D3D12SubmissionTracker() { TearDown(); }

  // Submissions are numbered on from where an earlier use of the tracker ended.
  bool Initialize(ID3D12Device* device, ID3D12CommandQueue* queue);
  // Waits for every submission that was ended.
  void TearDown();

  // The submission that work recorded now belongs to.
  uint64_t GetCurrentSubmission() const { return current_; }
  uint64_t GetCompletedSubmission() const {
    return fence_ ? fence_->GetCompletedValue() : current_ - 1;
  }

  // Ends the current submission, also when it cannot be signalled: the next wait tries again.
  bool AdvanceSubmission();
  // For a submission that was not ended yet it waits for those that were, and answers false.
  bool WaitForSubmission(uint64_t submission);
  bool WaitForEndedSubmissions() { return WaitForSubmission(current_ - 1); }

 private:
  bool SignalEndedSubmissions();

  uint64_t current_ = 1;
  uint64_t last_signalled_ = 0;
  std::unique_ptr<thread::Event> completion_event_;
  platform::ComPtr<ID3D12Fence> fence_;
  platform::ComPtr<ID3D12CommandQueue> queue_;
};

}  // namespace zub::ui::d3d12
