// The desktop on SDL, which knows how to talk to every window server.
#pragma once

#include <SDL3/SDL.h>

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "end_signals.h"
#include "platform/sdl_subsystem.h"
#include "platform/window.h"
#include "sdl_window.h"
#include "x_input.h"

namespace platform {

// Events from SDL and calls such as Wake and Quit meet in SDL's queue. WaitEvent takes one event
// from it, Handle turns it into a WindowEvent, and Send finds the receiver in windows_. The static
// Push reaches the object through current_, which the constructor sets and the destructor clears,
// so two desktops must not live at once.
class SdlDesktop final : public Desktop {
 public:
  explicit SdlDesktop(std::unique_ptr<SdlSubsystem> video);
  ~SdlDesktop() override;

  uint32_t Dpi() override {
    return DpiOfScale(SDL_GetDisplayContentScale(SDL_GetPrimaryDisplay()));
  }
  std::vector<RECT> WorkAreas() override;
  bool GetCursorPosition(POINT* position) override;
  std::unique_ptr<Window> MakeWindow(const std::string& title, SIZE client_size,
                                     WindowEventHandler* handler) override;
  Outcome WaitEvent() override;
  // However often it is called, one wake at most is queued: only the call that turns the flag from
  // false to true pushes. Handle clears the flag when it takes the event out.
  void Wake() override {
    if (!wake_is_queued_.exchange(true)) Push(wake_event_, 0, 0);
  }
  void Quit() override { Push(quit_event_, 0, 0); }

  bool raw_motion_is_watched() const { return raw_motion_is_watched_; }
  void WakeForPaint() { Push(paint_event_, 0, 0); }
  void Forget(SdlWindow* window) { windows_.erase(window->id()); }

 private:
  static void PushRawMotion(int32_t dx, int32_t dy) { Push(current_->raw_motion_event_, dx, dy); }
  static void Push(uint32_t type, int32_t data1, int32_t data2);

  void Send(SDL_WindowID id, const WindowEvent& event);
  void SendToAll(WindowEvent::Kind kind);
  bool DeliverPaintOrTimer();
  // -1 without a timer, which makes SDL wait without a limit; 0 when one is already due.
  int32_t MillisecondsToTimer();

  // events.cpp
  Outcome Handle(const SDL_Event& event);
  void HandleWindowEvent(const SDL_WindowEvent& event);
  void HandleInput(const SDL_Event& event);
  void HandleKey(const SDL_KeyboardEvent& event);
  void HandleMotion(const SDL_MouseMotionEvent& event);
  void HandleRawMotion(const SDL_UserEvent& event);
  void HandleButton(const SDL_MouseButtonEvent& event);
  void HandleWheel(const SDL_MouseWheelEvent& event);
  void HandleDroppedFile(const SDL_DropEvent& event);
  void SendText(SDL_WindowID id, const char* text);
  int32_t ToPixels(SDL_WindowID id, float coordinate) const;
  POINT PointerIn(SDL_WindowID id) const;

  static inline SdlDesktop* current_ = nullptr;

  std::unique_ptr<SdlSubsystem> video_;
  // Not owned: MakeWindow gives the window to its caller, so Forget must take it out before the
  // pointer dangles.
  std::map<SDL_WindowID, SdlWindow*> windows_;
  std::atomic<bool> wake_is_queued_{false};
  bool raw_motion_is_watched_ = false;
  WholeMotion motion_x_;
  WholeMotion motion_y_;
  SDL_WindowID left_window_ = 0;  // the one that the pointer has left last
  bool pointer_is_lost_ = false;  // until it moves
  bool file_is_awaited_ = false;  // of several files dropped at once, the first counts
  uint32_t wake_event_;
  uint32_t quit_event_;
  uint32_t paint_event_;
  uint32_t raw_motion_event_;
  // Optional so that the destructor can end it first: its callback pushes events, which needs SDL
  // and current_.
  std::optional<EndSignals> end_signals_;
};

}  // namespace platform
