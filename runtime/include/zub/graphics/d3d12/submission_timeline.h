// The numbers by which everything that the GPU uses is given back.
//
// A submission is one executed command list and one signal of the fence; what it used may be used
// again when its number has completed. A frame is the submissions up to a swap. Three frames may be
// in flight.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <memory>

#include "platform/d3d12.h"
#include "platform/ring_queue.h"

namespace zub::thread {
class Event;
}

namespace zub::graphics::d3d12 {

class DeferredCommandList;

class SubmissionTimeline {
 public:
  static constexpr uint32_t kFramesInFlight = 3;

  SubmissionTimeline();
  ~SubmissionTimeline();

  bool Initialize(ID3D12Device* device, ID3D12CommandQueue* queue);

  // The submission that is being recorded, or the next one.
  uint64_t submission_current() const { return submission_current_; }
  uint64_t submission_completed() const { return submission_completed_; }
  uint64_t frame_current() const { return frame_current_; }
  uint64_t frame_completed() const { return frame_completed_; }
  bool all_completed() const { return submission_completed_ + 1 >= submission_current_; }

  // The steps that end a submission, in their order. After a failure of Record or Signal the GPU
  // will never reach the submission.
  bool has_allocator() const { return !writable_allocators_.empty(); }
  bool CreateAllocator();
  HRESULT Record(std::initializer_list<const DeferredCommandList*> lists);
  void Execute();
  HRESULT Signal();

  // What has to be complete before the current frame may open.
  uint64_t submission_before_frame() const {
    return frame_closing_submissions_[frame_current_ % kFramesInFlight];
  }
  void UpdateCompletedFrame();
  void CloseFrame();

  // Notes work that was given to the queue itself and not to a command list.
  void MarkQueueOperationsPending() { queue_operations_pending_ = true; }
  void AwaitQueueOperations();
  // Waits for a submission that was ended; 0 only looks. True when more have completed than was
  // known.
  bool Await(uint64_t submission);

  void ReleaseAfter(uint64_t submission, platform::ComPtr<IUnknown> object);
  // Called only when all submissions have completed.
  void ReleaseAllocators();

 private:
  template <class T>
  struct InUse {
    uint64_t submission;
    platform::ComPtr<T> object;
  };

  void WaitForFence(ID3D12Fence& fence, uint64_t value);

  ID3D12Device* device_ = nullptr;
  ID3D12CommandQueue* queue_ = nullptr;
  std::unique_ptr<thread::Event> fence_event_;

  uint64_t submission_current_ = 1;
  uint64_t submission_completed_ = 0;
  platform::ComPtr<ID3D12Fence> submission_fence_;

  uint64_t frame_current_ = 1;
  uint64_t frame_completed_ = 0;
  std::array<uint64_t, kFramesInFlight> frame_closing_submissions_{};

  bool queue_operations_pending_ = false;
  uint64_t queue_operations_value_ = 0;
  platform::ComPtr<ID3D12Fence> queue_operations_fence_;

  platform::RingQueue<platform::ComPtr<ID3D12CommandAllocator>> writable_allocators_;
  platform::RingQueue<InUse<ID3D12CommandAllocator>> submitted_allocators_;
  platform::ComPtr<ID3D12GraphicsCommandList> command_list_;
  platform::ComPtr<ID3D12GraphicsCommandList1> command_list_1_;

  platform::RingQueue<InUse<IUnknown>> deferred_releases_;
};

}  // namespace zub::graphics::d3d12
