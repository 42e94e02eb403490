// A desktop without a display: tests deliver every event themselves and see what was asked of it.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/window.h"

namespace zub::test {

class ScriptedDesktop;

// Calls from the program end up in the public fields, where a test reads them, while fields such
// as `refuses_fullscreen` and `pointer_is_taken` are set by the test to choose an answer. Events
// go the other way, through Send to the handler.
class ScriptedWindow final : public platform::Window {
 public:
  ScriptedWindow(ScriptedDesktop* desktop, std::string title, SIZE size,
                 platform::WindowEventHandler* handler)
      : title(std::move(title)), size(size), desktop_(desktop), handler_(handler) {}
  ~ScriptedWindow() override;

  // The handler may destroy the window.
  void Send(const platform::WindowEvent& event) { handler_->HandleWindowEvent(event); }
  void Send(platform::WindowEvent::Kind kind) { Send({.kind = kind}); }

  uint64_t CreateVulkanSurface(void*) override { return 0; }
  void Show() override { shown = true; }
  void SetTitle(const std::string& new_title) override { title = new_title; }
  bool SetIcon(const void* data, size_t) override {
    has_icon = data != nullptr;
    return true;
  }
  bool SetFullscreen(bool on) override {
    // A refusal leaves `fullscreen` untouched, so GetClientSize goes on reporting the normal size.
    if (refuses_fullscreen) return false;
    fullscreen = on;
    return true;
  }
  bool GetClientSize(SIZE* out) override {
    *out = fullscreen ? SIZE{1920, 1080} : size;
    return true;
  }
  // Stays the windowed size in fullscreen too, and a SetClientSize made there shows only after
  // leaving it.
  SIZE NormalClientSize() override { return size; }
  void SetClientSize(SIZE new_size) override { size = new_size; }
  RECT FrameRectangle() override {
    // A client of 100 by 50 at (10, 20) has the frame {10, 20, 112, 92}.
    return {left_top.x, left_top.y, left_top.x + size.cx + 2, left_top.y + size.cy + 22};
  }
  void MoveFrame(POINT to) override { left_top = to; }
  uint32_t Dpi() override { return dpi; }
  bool HasFocus() override { return focused; }
  void TakeFocus() override { focused = true; }
  void CaptureMouse(bool capture) override { mouse_captured = capture; }
  void ShowCursor(bool show) override { cursor_shown = show; }
  bool ConfineCursor(bool confine) override {
    // Only confining can be refused; letting the cursor go succeeds even while the pointer is
    // taken.
    if (confine && pointer_is_taken) return false;
    cursor_confined = confine;
    return true;
  }
  void MoveCursor(POINT position) override { cursor_moved_to = position; }
  void AcceptText(bool accept) override { accepts_text = accept; }
  void RequestPaint() override { ++paint_requests; }
  void PaintBlack() override { ++black_paints; }
  void StartTimer(uint32_t milliseconds) override { timer = milliseconds; }
  void StopTimer() override { timer.reset(); }

  std::string title;
  SIZE size;
  POINT left_top{};
  uint32_t dpi = 96;
  bool shown = false;
  bool has_icon = false;
  bool fullscreen = false;
  bool refuses_fullscreen = false;
  bool focused = true;
  bool mouse_captured = false;
  bool cursor_shown = true;
  bool cursor_confined = false;
  bool pointer_is_taken = false;  // by another program
  std::optional<POINT> cursor_moved_to;
  bool accepts_text = false;
  // Atomic, so that one thread can request paints while another reads the count. The other fields
  // are plain.
  std::atomic<int> paint_requests = 0;
  int black_paints = 0;
  std::optional<uint32_t> timer;

 private:
  // Has to outlive the window, whose destructor writes to it.
  ScriptedDesktop* const desktop_;
  platform::WindowEventHandler* const handler_;
};

class ScriptedDesktop final : public platform::Desktop {
 public:
  // Run one by one on the UI thread, whenever its loop has nothing else to do.
  std::deque<std::function<void()>> script;

  // Not owned: MakeWindow's caller owns the window, and its destructor resets this to null.
  ScriptedWindow* window = nullptr;  // the one that is there
  uint32_t dpi = 96;
  uint32_t window_dpi = 96;  // where windows come up
  std::vector<RECT> work_areas = {{0, 0, 1920, 1040}};
  POINT cursor{};

  uint32_t Dpi() override { return dpi; }
  std::vector<RECT> WorkAreas() override { return work_areas; }
  bool GetCursorPosition(POINT* position) override {
    *position = cursor;
    return true;
  }
  std::unique_ptr<platform::Window> MakeWindow(const std::string& title, SIZE size,
                                               platform::WindowEventHandler* handler) override {
    auto made = std::make_unique<ScriptedWindow>(this, title, size, handler);
    made->dpi = window_dpi;
    window = made.get();
    return made;
  }

  // Fails when nothing happens for longer than a busy machine needs.
  Outcome WaitEvent() override {
    std::unique_lock lock(mutex_);
    // Adding to the script notifies nobody, so steps are added before the wait or by a step that
    // runs on this thread.
    const auto is_due = [&] { return woken_ || quit_ || !script.empty(); };
    if (!changed_.wait_for(lock, std::chrono::seconds(40), is_due)) return Outcome::kFailed;
    // Taking the flag also clears it, so several wakes before one wait are reported once. A wake
    // goes before a quit, and both go before the script.
    if (std::exchange(woken_, false)) return Outcome::kWoken;
    // Stays set, so later waits quit as well and the remaining steps do not run.
    if (quit_) return Outcome::kQuit;
    // The step leaves the queue before it runs, so it can add further steps itself.
    const std::function<void()> step = std::move(script.front());
    script.pop_front();
    // A step may call Wake or Quit, which lock the same mutex and would otherwise deadlock.
    lock.unlock();
    step();
    return Outcome::kDelivered;
  }
  void Wake() override { Change(woken_); }
  void Quit() override { Change(quit_); }

 private:
  void Change(bool& what) {
    // Under the lock, the flag cannot change between a waiter's check and its sleep, which would
    // lose the notification.
    std::lock_guard lock(mutex_);
    what = true;
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  bool woken_ = false;
  bool quit_ = false;
};

// Defined here because it needs the complete ScriptedDesktop.
inline ScriptedWindow::~ScriptedWindow() { desktop_->window = nullptr; }

}  // namespace zub::test
