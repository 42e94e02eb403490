/*
 * Keeps a number and a list of waiting events under one mutex. Signal and Finish set the number
 * and then wake the waiters it has reached. SetEventOnCompletion adds its event and runs the same
 * wake, so a value already reached sets the event at once. WaitFor blocks the calling thread by
 * that same path.
 */
#include "fence.h"

#include <memory>

#include "device.h"
#include "platform/synchronization.h"

namespace platform::graphics {

constexpr UINT64 kFinished = ~UINT64{0};

Fence::Fence(Device& device, UINT64 initial_value) : device_(&device), value_(initial_value) {
  device_->Add(this);
}

Fence::~Fence() { device_->Remove(this); }

UINT64 Fence::GetCompletedValue() {
  const std::lock_guard lock(mutex_);
  return value_;
}

// Callers hold mutex_. A waiter sets its event once and is then dropped from the list.
void Fence::WakeReached() {
  std::erase_if(waiters_, [this](const Waiter& waiter) {
    if (value_ < waiter.value) return false;
    SetEvent(HandleOf(waiter.event.get()));
    return true;
  });
}

HRESULT Fence::SetEventOnCompletion(UINT64 value, HANDLE event) {
  if (!event) return WaitFor(value);
  const std::lock_guard lock(mutex_);
  waiters_.push_back({value, ObjectRef(ObjectFromHandle(event))});
  WakeReached();
  return S_OK;
}

// A thread that has been asked to end leaves before the value is reached. Its event may then be set
// during a later wait.
HRESULT Fence::WaitFor(UINT64 value) {
  thread_local const std::unique_ptr<void, decltype(&CloseHandle)> event(
      CreateEventW(nullptr, FALSE, FALSE, nullptr), CloseHandle);
  // Reads the number again after each wake, since the event may have been set for an earlier wait.
  while (GetCompletedValue() < value) {
    SetEventOnCompletion(value, event.get());
    if (WaitForSingleObject(event.get(), INFINITE) != WAIT_OBJECT_0) return E_FAIL;
  }
  return S_OK;
}

HRESULT Fence::Signal(UINT64 value) {
  const std::lock_guard lock(mutex_);
  // Refusing here keeps a later signal from lowering the number below kFinished.
  if (is_finished_) return DXGI_ERROR_DEVICE_REMOVED;
  value_ = value;
  WakeReached();
  return S_OK;
}

void Fence::Finish() {
  const std::lock_guard lock(mutex_);
  is_finished_ = true;
  value_ = kFinished;
  WakeReached();
}

}  // namespace platform::graphics
