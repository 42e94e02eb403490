/*
 * Asks a window to paint, either at once or after a vertical blank of its monitor. AskWindowLocked
 * leaves a mark with each request, and Take collects it. A thread of its own waits for the blanks,
 * on the DXGI output that SetWindow looks up.
 */
#include "paint_requests.h"

#include <utility>

#include "zub/core/background_thread.h"
#include "zub/core/log.h"
#include "zub/ui/window.h"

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
  // No output shows this monitor, so blanks cannot be waited for.
  return nullptr;
}

}  // namespace

PaintRequests::PaintRequests()
    : thread_(thread::StartBackgroundThread(
          "Overlay VBlank", [this](const std::stop_token& stop) { WatchBlanks(stop); })) {}

void PaintRequests::SetWindow(Window* window, HMONITOR monitor) {
  // A factory knows only the outputs that were there when it was made.
  if (factory_ && !factory_->IsCurrent()) factory_.Reset();
  if (!factory_ && FAILED(CreateDXGIFactory1(IID_PPV_ARGS(factory_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core, "Presenter: Failed to create a DXGI factory");
  }
  ComPtr<IDXGIOutput> output;
  if (factory_ && monitor) output = FindDxgiOutputForMonitor(*factory_, monitor);

  const std::lock_guard lock(mutex_);
  window_ = window;
  // After the swap the old output is released by the local variable, once the mutex is free again.
  std::swap(output_, output);
}

bool PaintRequests::Take() {
  const std::lock_guard lock(mutex_);
  return std::exchange(is_asked_, false);
}

void PaintRequests::AskWindowLocked() {
  if (!window_) return;
  is_asked_ = true;
  window_->ApplyPaintRequest();
}

void PaintRequests::AskNow() {
  const std::lock_guard lock(mutex_);
  had_news_ = true;
  AskWindowLocked();
}

void PaintRequests::AskForNextBlank() {
  const std::lock_guard lock(mutex_);
  awaits_blank_ = true;
  blank_awaited_.notify_one();
}

void PaintRequests::WatchBlanks(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (blank_awaited_.wait(lock, stop, [this] { return awaits_blank_; })) {
    // The copy keeps the output alive during the wait, when SetWindow may put another in its
    // place.
    const ComPtr<IDXGIOutput> output = output_;
    lock.unlock();
    const bool is_blank = output && SUCCEEDED(output->WaitForVBlank());
    lock.lock();
    // A failed wait drops the output, unless SetWindow has replaced it meanwhile.
    if (!is_blank && output_ == output) output_.Reset();
    // awaits_blank_ stays set, so the request moves on to the next blank.
    if (is_blank && std::exchange(had_news_, false)) continue;
    awaits_blank_ = false;
    AskWindowLocked();
  }
}

}  // namespace zub::ui
