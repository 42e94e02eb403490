// The one way to ask for a paint on the UI thread.
//
// Something new is painted at once. Overlays have another frame to show as soon as one is painted:
// that comes at the next vertical blank of the window's monitor, unless something new was painted
// since the last one, which has shown them too. So a game that keeps up with the monitor sets the
// pace alone, and nobody waits for a blank but the thread in here.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/dxgi.h"
#include "platform/ranked_mutex.h"

namespace zub::ui {

class Window;

class PaintRequests {
 public:
  PaintRequests();

  // The UI thread calls these two. Without a window, requests are dropped.
  void SetWindow(Window* window, HMONITOR monitor);
  // Whether a paint was asked for since the last call. Hosts have windows painted for reasons of
  // their own.
  bool Take();

  // Any thread calls these two.
  void AskNow();
  void AskForNextBlank();

 private:
  void AskWindowLocked();
  void WatchBlanks(const std::stop_token& stop);

  platform::ComPtr<IDXGIFactory1> factory_;

  platform::RankedMutex<std::mutex> mutex_{72, "the paint requests'"};  // guards all below
  std::condition_variable_any blank_awaited_;
  Window* window_ = nullptr;
  platform::ComPtr<IDXGIOutput> output_;  // null when nothing tells of blanks: then nothing waits
  bool is_asked_ = false;
  bool awaits_blank_ = false;
  bool had_news_ = false;  // whether something new was painted since the last blank

  std::jthread thread_;
};

}  // namespace zub::ui
