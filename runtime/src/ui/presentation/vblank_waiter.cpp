/*
 * Holds a UI paint back until a vertical blank has passed that no earlier paint has used. The
 * thread counts blanks into blank_, with the mutex released while it blocks in DXGI, and the
 * painter compares that count with last_painted_blank_. Neither waits for blanks without an
 * output, when disabled or at shutdown.
 */
#include "vblank_waiter.h"

#include <algorithm>
#include <utility>

#include "zub/core/background_thread.h"
#include "zub/core/log.h"

namespace zub::ui {
namespace {

using platform::ComPtr;

ComPtr<IDXGIOutput> FindDxgiOutputForMonitor(IDXGIFactory1& factory, HMONITOR monitor) {
  ComPtr<IDXGIAdapter> adapter;
  for (UINT i = 0; SUCCEEDED(factory.EnumAdapters(i, adapter.ReleaseAndGetAddressOf())); ++i) {
    ComPtr<IDXGIOutput> output;
    for (UINT j = 0; SUCCEEDED(adapter->EnumOutputs(j, output.ReleaseAndGetAddressOf())); ++j) {
      DXGI_OUTPUT_DESC desc;
      if (SUCCEEDED(output->GetDesc(&desc)) && desc.Monitor == monitor) return output;
    }
  }
  return nullptr;
}

}  // namespace

VBlankWaiter::VBlankWaiter()
    : thread_(thread::StartBackgroundThread("Overlay VBlank", [this] { VBlankWaiterThread(); })) {}

// thread_ is the last member and so the first destroyed: it is joined after this body has let go
// of the mutex, which the thread needs to see shutdown_.
VBlankWaiter::~VBlankWaiter() {
  const std::lock_guard lock(mutex_);
  shutdown_ = true;
  wake_thread_.notify_one();
}

void VBlankWaiter::SetMonitor(HMONITOR monitor) {
  // A factory knows only the outputs that were there when it was made.
  if (factory_ && !factory_->IsCurrent()) factory_.Reset();
  if (!factory_ && FAILED(CreateDXGIFactory1(IID_PPV_ARGS(factory_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core, "Presenter: Failed to create a DXGI factory");
  }
  ComPtr<IDXGIOutput> output;
  if (factory_ && monitor) output = FindDxgiOutputForMonitor(*factory_, monitor);

  const std::lock_guard lock(mutex_);
  // The swap leaves the old output in a local that outlives the lock, so it is released with the
  // mutex free.
  std::swap(output_, output);
  if (IsCountingLocked()) wake_thread_.notify_one();
}

void VBlankWaiter::SetEnabled(bool enabled) {
  const std::lock_guard lock(mutex_);
  if (std::exchange(enabled_, enabled) != enabled && IsCountingLocked()) wake_thread_.notify_one();
}

void VBlankWaiter::SkipNextWait() {
  const std::lock_guard lock(mutex_);
  skip_next_wait_ = true;
}

void VBlankWaiter::WaitForVBlankBeforeUIPaint() {
  std::unique_lock lock(mutex_);
  if (!enabled_) return;
  const uint64_t blank_at_entry = blank_;
  while (!std::exchange(skip_next_wait_, false) && IsCountingLocked()) {
    // Say blank 9 was used and this call enters at 9. If it wakes at 12, it books only 10, and the
    // next paint goes ahead at once.
    if (blank_ > last_painted_blank_) {
      // A thread that wakes late has missed blanks, and may use the latest for the next paint.
      last_painted_blank_ = std::min(blank_, blank_at_entry + 1);
      return;
    }
    blank_passed_.wait(lock);
  }
}

void VBlankWaiter::VBlankWaiterThread() {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_thread_.wait(lock, [this] { return shutdown_ || IsCountingLocked(); });
    if (shutdown_) return;
    const ComPtr<IDXGIOutput> output = output_;
    lock.unlock();
    const HRESULT result = output->WaitForVBlank();
    lock.lock();
    if (SUCCEEDED(result)) {
      ++blank_;
    } else if (output_ == output) {
      // A failed output is dropped unless SetMonitor has already put in another. The thread then
      // sleeps, and the painter stops waiting.
      output_.Reset();
    }
    blank_passed_.notify_all();
  }
}

}  // namespace zub::ui
