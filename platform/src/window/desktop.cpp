#include "desktop.h"

#include <utility>

#include "message_box.h"
#include "x_errors.h"

namespace platform {

SdlDesktop::SdlDesktop(std::unique_ptr<SdlSubsystem> video) : video_(std::move(video)) {
  current_ = this;
  wake_event_ = SDL_RegisterEvents(4);
  quit_event_ = wake_event_ + 1;
  paint_event_ = wake_event_ + 2;
  raw_motion_event_ = wake_event_ + 3;
  raw_motion_is_watched_ = WatchRawMotion(PushRawMotion);
  end_signals_.emplace([] {
    Push(SDL_EVENT_QUIT, 0, 0);
    EndMessageBoxes();
  });
}

SdlDesktop::~SdlDesktop() {
  end_signals_.reset();
  video_.reset();
  current_ = nullptr;
}

std::vector<RECT> SdlDesktop::WorkAreas() {
  std::vector<RECT> areas;
  int count = 0;
  SDL_DisplayID* displays = SDL_GetDisplays(&count);
  for (int i = 0; i < count; ++i) {
    SDL_Rect area{};
    SDL_GetDisplayUsableBounds(displays[i], &area);
    areas.push_back({area.x, area.y, area.x + area.w, area.y + area.h});
  }
  SDL_free(displays);
  return areas;
}

bool SdlDesktop::GetCursorPosition(POINT* position) {
  float x = 0, y = 0;
  SDL_GetGlobalMouseState(&x, &y);
  *position = {static_cast<LONG>(x), static_cast<LONG>(y)};
  return true;
}

std::unique_ptr<Window> SdlDesktop::MakeWindow(const std::string& title, SIZE client_size,
                                               WindowEventHandler* handler) {
  constexpr SDL_WindowFlags kFlags =
      SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
  const auto make = [&](SDL_WindowFlags flags) {
    return SDL_CreateWindow(title.c_str(), client_size.cx, client_size.cy, flags);
  };
  // Some hosts have windows but no Vulkan to draw into them.
  SDL_Window* native = make(kFlags | SDL_WINDOW_VULKAN);
  if (!native) native = make(kFlags);
  if (!native) return nullptr;
  auto window = std::make_unique<SdlWindow>(this, native, handler);
  windows_[window->id()] = window.get();
  if (SDL_GetWindowPixelDensity(native) != 1.0f) window->SetClientSize(client_size);
  return window;
}

void SdlDesktop::Push(uint32_t type, int32_t data1, int32_t data2) {
  SDL_Event event{};
  event.type = type;
  event.user.data1 = reinterpret_cast<void*>(static_cast<intptr_t>(data1));
  event.user.data2 = reinterpret_cast<void*>(static_cast<intptr_t>(data2));
  // Only motion can fill the queue. It gives way: a lost wake would leave a function waiting for
  // ever, and this may be the thread that empties the queue.
  while (!SDL_PushEvent(&event)) {
    if (type == current_->raw_motion_event_) return;
    SDL_FlushEvent(SDL_EVENT_MOUSE_MOTION);
    SDL_FlushEvent(current_->raw_motion_event_);
  }
}

Desktop::Outcome SdlDesktop::WaitEvent() {
  SDL_Event event;
  for (;;) {
    SDL_PumpEvents();
    const int found = SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_EVENT_FIRST, SDL_EVENT_LAST);
    if (found > 0) return Handle(event);
    // As on every desktop, painting waits until nothing else is left to do.
    if (DeliverPaintOrTimer()) return Outcome::kDelivered;
    const int32_t timeout = MillisecondsToTimer();
    if (SDL_WaitEventTimeout(&event, timeout)) return Handle(event);
    if (timeout < 0) return Outcome::kFailed;
  }
}

int32_t SdlDesktop::MillisecondsToTimer() {
  std::optional<uint64_t> first;
  for (const auto& [id, window] : windows_) {
    if (const auto due = window->timer_due(); due && (!first || *due < *first)) first = due;
  }
  if (!first) return -1;
  const uint64_t now = SDL_GetTicks();
  return *first > now ? static_cast<int32_t>(*first - now) : 0;
}

bool SdlDesktop::DeliverPaintOrTimer() {
  for (const auto& [id, window] : windows_) {
    if (window->TakePaintRequest()) {
      Send(id, {.kind = WindowEvent::Kind::kPaint});
      return true;
    }
    if (const auto due = window->timer_due(); due && *due <= SDL_GetTicks()) {
      window->StopTimer();
      Send(id, {.kind = WindowEvent::Kind::kTimer});
      return true;
    }
  }
  return false;
}

// The window is looked up for every event: the handler of the one before may have destroyed it.
void SdlDesktop::Send(SDL_WindowID id, const WindowEvent& event) {
  const auto window = windows_.find(id);
  if (window != windows_.end()) window->second->handler()->HandleWindowEvent(event);
}

void SdlDesktop::SendToAll(WindowEvent::Kind kind) {
  std::vector<SDL_WindowID> ids;
  for (const auto& [id, window] : windows_) ids.push_back(id);
  for (const SDL_WindowID id : ids) Send(id, {.kind = kind});
}

std::unique_ptr<Desktop> Desktop::Open(std::string* error) {
  // A window's end is not the program's: that is for its owner to say.
  SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
  // Black windows need no graphics card.
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  TolerateLateWakeUps();
  // SDL would take a hidden cursor that is centred again and again for a wish for relative mode.
  SDL_SetHint(SDL_HINT_MOUSE_EMULATE_WARP_WITH_RELATIVE, "0");
  // SDL would drop a click that it reads soon after the focus came, however much later it was made.
  SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
  auto video = std::make_unique<SdlSubsystem>(SDL_INIT_VIDEO);
  if (!video->is_running()) {
    *error = SDL_GetError();
    return nullptr;
  }
  return std::make_unique<SdlDesktop>(std::move(video));
}

std::string GetClipboardText() {
  char* text = SDL_GetClipboardText();
  const std::string copy = text;
  SDL_free(text);
  return copy;
}

void SetClipboardText(const std::string& text) { SDL_SetClipboardText(text.c_str()); }

}  // namespace platform
