#include "fence.h"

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

void Fence::WakeReached() {
  std::erase_if(waiters_, [this](const Waiter& waiter) {
    if (value_ < waiter.value) return false;
    SetEvent(HandleOf(waiter.event.get()));
    return true;
  });
}

HRESULT Fence::SetEventOnCompletion(UINT64 value, HANDLE event) {
  const HANDLE own_event = event ? nullptr : CreateEventW(nullptr, FALSE, FALSE, nullptr);
  {
    const std::lock_guard lock(mutex_);
    waiters_.push_back({value, ObjectRef(ObjectFromHandle(event ? event : own_event))});
    WakeReached();
  }
  if (event) return S_OK;
  // A thread that has been asked to end leaves before the value is reached.
  const DWORD result = WaitForSingleObject(own_event, INFINITE);
  CloseHandle(own_event);
  return result == WAIT_OBJECT_0 ? S_OK : E_FAIL;
}

HRESULT Fence::Signal(UINT64 value) {
  const std::lock_guard lock(mutex_);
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
