// Paces the paints that only overlays ask for: one for each vertical blank of the window's monitor.
//
// A thread of its own counts the blanks, so that a paint that comes late does not wait for another.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "platform/dxgi.h"

namespace zub::ui {

class VBlankWaiter {
 public:
  VBlankWaiter();
  ~VBlankWaiter();

  // The UI thread. Null: the window is on none, and nothing waits.
  void SetMonitor(HMONITOR monitor);
  void SetEnabled(bool enabled);
  void WaitForVBlankBeforeUIPaint();

  // Any thread: the next paint has something new to show.
  void SkipNextWait();

 private:
  bool IsCountingLocked() const { return enabled_ && !shutdown_ && output_; }
  void VBlankWaiterThread();

  platform::ComPtr<IDXGIFactory1> factory_;
  uint64_t last_painted_blank_ = 0;

  std::mutex mutex_;
  uint64_t blank_ = 1;  // so the first paint does not wait
  platform::ComPtr<IDXGIOutput> output_;
  bool enabled_ = false;
  bool shutdown_ = false;
  bool skip_next_wait_ = false;
  std::condition_variable wake_thread_;
  std::condition_variable blank_passed_;
  std::jthread thread_;
};

}  // namespace zub::ui
