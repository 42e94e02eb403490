// Fences: numbers that queues and callers raise, and threads wait for.
#pragma once

#include <mutex>
#include <vector>

#include "com_object.h"
#include "kernel/object.h"
#include "platform/ranked_mutex.h"

namespace platform::graphics {

class Device;

class Fence final : public NamedObject<ID3D12Fence> {
 public:
  Fence(Device& device, UINT64 initial_value);

  UINT64 GetCompletedValue() override;
  HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) override;
  HRESULT Signal(UINT64 value) override;

  // A lost device reaches every value, so that nobody waits for ever.
  void Finish();

 private:
  struct Waiter {
    UINT64 value;
    ObjectRef<KernelObject> event;  // its owner may be gone before the value is reached
  };

  ~Fence() override;
  HRESULT WaitFor(UINT64 value);
  void WakeReached();

  ComPtr<Device> device_;
  RankedMutex<std::mutex> mutex_{84, "a fence's"};
  UINT64 value_;
  bool is_finished_ = false;
  std::vector<Waiter> waiters_;
};

}  // namespace platform::graphics
