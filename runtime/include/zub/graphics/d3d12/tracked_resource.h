// A resource with the state that the commands recorded so far leave it in.
#pragma once

#include <utility>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/command_recorder.h"

namespace zub::graphics::d3d12 {

class TrackedResource {
 public:
  TrackedResource() = default;
  TrackedResource(platform::ComPtr<ID3D12Resource> resource, D3D12_RESOURCE_STATES state)
      : resource_(std::move(resource)), state_(state) {}

  explicit operator bool() const { return static_cast<bool>(resource_); }
  ID3D12Resource* Get() const { return resource_.Get(); }
  D3D12_RESOURCE_STATES state() const { return state_; }
  bool is_unordered_access() const { return state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS; }

  // Queues the barrier that such a use needs, if any. True for a change of state.
  bool UseAs(D3D12_RESOURCE_STATES state, CommandRecorder& recorder) {
    const bool was_written = std::exchange(is_uav_barrier_pending_, false);
    if (recorder.QueueTransitionBarrier(Get(), std::exchange(state_, state), state)) return true;
    if (was_written) recorder.QueueUavBarrier(Get());
    return false;
  }

  // Called after work that wrote through an unordered view: the next such work waits for it.
  void MarkUavWritten() { is_uav_barrier_pending_ = is_unordered_access(); }
  // Called when something else has put those writes in order.
  void ForgetUavWrites() { is_uav_barrier_pending_ = false; }

 private:
  platform::ComPtr<ID3D12Resource> resource_;
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_COMMON;
  bool is_uav_barrier_pending_ = false;
};

}  // namespace zub::graphics::d3d12
