// The desktop on SDL, which knows how to talk to every window server.
//
// SDL delivers pad events through its watches as well; the ones in its queue are dropped here.

#include <SDL3/SDL.h>
#include <SDL3/SDL_vulkan.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <optional>
#include <vector>

#include "end_signals.h"
#include "icon.h"
#include "keys.h"
#include "platform/sdl_subsystem.h"
#include "platform/virtual_keys.h"
#include "platform/window.h"
#include "raw_mouse.h"
#include "x_errors.h"

namespace platform {
namespace {

WindowEvent MakeKeyEvent(WindowEvent::Kind kind, uint16_t key, SDL_Keymod modifiers) {
  return {.kind = kind,
          .key = key,
          .shift = (modifiers & SDL_KMOD_SHIFT) != 0,
          .control = (modifiers & SDL_KMOD_CTRL) != 0,
          .alt = (modifiers & SDL_KMOD_ALT) != 0,
          .super = (modifiers & SDL_KMOD_LGUI) != 0};
}

uint32_t DpiOfScale(float scale) {
  return scale > 0 ? static_cast<uint32_t>(std::lround(scale * kBaseDpi)) : kBaseDpi;
}

class SdlDesktop;

class SdlWindow final : public Window {
 public:
  SdlWindow(SdlDesktop* desktop, SDL_Window* window, WindowEventHandler* handler);
  ~SdlWindow() override;

  uint64_t CreateVulkanSurface(void* instance) override;

  void Show() override;
  void SetTitle(const std::string& title) override { SDL_SetWindowTitle(window_, title.c_str()); }
  bool SetIcon(const void* data, size_t size) override;
  bool SetFullscreen(bool fullscreen) override;
  bool GetClientSize(SIZE* size) override;
  SIZE NormalClientSize() override { return normal_size_; }
  void SetClientSize(SIZE size) override;
  RECT FrameRectangle() override;
  void MoveFrame(POINT left_top) override;
  uint32_t Dpi() override { return DpiOfScale(SDL_GetWindowDisplayScale(window_)); }
  bool HasFocus() override { return SDL_GetWindowFlags(window_) & SDL_WINDOW_INPUT_FOCUS; }
  void TakeFocus() override { SDL_RaiseWindow(window_); }
  void CaptureMouse(bool capture) override { SDL_CaptureMouse(capture); }
  void ShowCursor(bool show) override { show ? SDL_ShowCursor() : SDL_HideCursor(); }
  void ConfineCursor(bool confine) override;
  void MoveCursor(POINT position) override {
    SDL_WarpMouseInWindow(window_, ToCoordinate(position.x), ToCoordinate(position.y));
  }
  void RequestPaint() override;
  void PaintBlack() override;
  void StartTimer(uint32_t milliseconds) override { timer_due_ = SDL_GetTicks() + milliseconds; }
  void StopTimer() override { timer_due_.reset(); }

  SDL_WindowID id() const { return id_; }
  WindowEventHandler* handler() const { return handler_; }
  std::optional<uint64_t> timer_due() const { return timer_due_; }
  bool TakePaintRequest() { return paint_requested_.exchange(false); }
  void NoteSize();
  int32_t ToPixels(float coordinate) const {
    return static_cast<int32_t>(std::lround(coordinate * SDL_GetWindowPixelDensity(window_)));
  }

 private:
  int ToCoordinate(LONG pixels) const {
    return static_cast<int>(std::lround(pixels / SDL_GetWindowPixelDensity(window_)));
  }

  SdlDesktop* desktop_;
  SDL_Window* window_;
  const SDL_WindowID id_;
  WindowEventHandler* handler_;
  SIZE normal_size_{};
  std::optional<uint64_t> timer_due_;
  std::atomic<bool> paint_requested_{false};
};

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
  void Wake() override {
    if (!wake_is_queued_.exchange(true)) Push(wake_event_, 0, 0);
  }
  void Quit() override { Push(quit_event_, 0, 0); }

  bool raw_motion_is_watched() const { return raw_motion_is_watched_; }
  void WakeForPaint() { Push(paint_event_, 0, 0); }
  void Forget(SdlWindow* window) { windows_.erase(window->id()); }

 private:
  static void HandleRawMotion(int32_t dx, int32_t dy) { Push(current_->raw_motion_event_, dx, dy); }
  static void Push(uint32_t type, int32_t data1, int32_t data2);

  Outcome Handle(const SDL_Event& event);
  void HandleWindowEvent(const SDL_WindowEvent& event);
  void HandleKey(const SDL_KeyboardEvent& event);
  void HandleMouse(const SDL_Event& event);  // motion, buttons and the wheel
  void Send(SDL_WindowID id, const WindowEvent& event);
  void SendToAll(WindowEvent::Kind kind);
  void SendText(SDL_WindowID id, const char* text);
  bool DeliverPaintOrTimer();
  int32_t MillisecondsToTimer();

  static inline SdlDesktop* current_ = nullptr;

  std::unique_ptr<SdlSubsystem> video_;
  std::map<SDL_WindowID, SdlWindow*> windows_;
  std::atomic<bool> wake_is_queued_{false};
  bool raw_motion_is_watched_ = false;
  WholeMotion motion_x_;
  WholeMotion motion_y_;
  bool file_is_awaited_ = false;  // of several files dropped at once, the first counts
  uint32_t wake_event_;
  uint32_t quit_event_;
  uint32_t paint_event_;
  uint32_t raw_motion_event_;
  std::optional<EndSignals> end_signals_;
};

SdlWindow::SdlWindow(SdlDesktop* desktop, SDL_Window* window, WindowEventHandler* handler)
    : desktop_(desktop), window_(window), id_(SDL_GetWindowID(window)), handler_(handler) {
  NoteSize();
}

SdlWindow::~SdlWindow() {
  desktop_->Forget(this);
  SDL_DestroyWindow(window_);
}

uint64_t SdlWindow::CreateVulkanSurface(void* instance) {
  VkSurfaceKHR surface{};
  if (!SDL_Vulkan_CreateSurface(window_, static_cast<VkInstance>(instance), nullptr, &surface)) {
    return 0;
  }
  return reinterpret_cast<uint64_t>(surface);
}

void SdlWindow::Show() {
  SDL_ShowWindow(window_);
  SDL_SyncWindow(window_);
  NoteSize();
  // Characters come from the input method, which works for windows that ask for text.
  SDL_StartTextInput(window_);
}

bool SdlWindow::SetIcon(const void* data, size_t size) {
  if (!data) return SDL_SetWindowIcon(window_, nullptr);
  SDL_Surface* icon = LoadIcon(static_cast<const uint8_t*>(data), size);
  if (!icon) return false;
  const bool set = SDL_SetWindowIcon(window_, icon);
  SDL_DestroySurface(icon);
  return set;
}

bool SdlWindow::SetFullscreen(bool fullscreen) {
  if (!SDL_SetWindowFullscreen(window_, fullscreen)) return false;
  SDL_SyncWindow(window_);
  return true;
}

bool SdlWindow::GetClientSize(SIZE* size) {
  int width = 0, height = 0;
  const bool is_in_sight =
      !(SDL_GetWindowFlags(window_) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN));
  if (is_in_sight && !SDL_GetWindowSizeInPixels(window_, &width, &height)) return false;
  *size = {width, height};
  return true;
}

void SdlWindow::SetClientSize(SIZE size) {
  SDL_SetWindowSize(window_, ToCoordinate(size.cx), ToCoordinate(size.cy));
  SDL_SyncWindow(window_);
  NoteSize();
}

void SdlWindow::NoteSize() {
  constexpr SDL_WindowFlags kNotNormal =
      SDL_WINDOW_FULLSCREEN | SDL_WINDOW_MAXIMIZED | SDL_WINDOW_MINIMIZED;
  if (SDL_GetWindowFlags(window_) & kNotNormal) return;
  SDL_GetWindowSizeInPixels(window_, &normal_size_.cx, &normal_size_.cy);
}

RECT SdlWindow::FrameRectangle() {
  int x = 0, y = 0, width = 0, height = 0, top = 0, left = 0, bottom = 0, right = 0;
  SDL_GetWindowPosition(window_, &x, &y);
  SDL_GetWindowSize(window_, &width, &height);
  SDL_GetWindowBordersSize(window_, &top, &left, &bottom, &right);
  return {x - left, y - top, x + width + right, y + height + bottom};
}

void SdlWindow::MoveFrame(POINT left_top) {
  int top = 0, left = 0;
  SDL_GetWindowBordersSize(window_, &top, &left, nullptr, nullptr);
  SDL_SetWindowPosition(window_, left_top.x + left, left_top.y + top);
}

void SdlWindow::ConfineCursor(bool confine) {
  SDL_SetWindowMouseGrab(window_, confine);
  // Motion that is taken from the cursor's would end at the window's edge.
  if (!desktop_->raw_motion_is_watched()) SDL_SetWindowRelativeMouseMode(window_, confine);
}

void SdlWindow::RequestPaint() {
  if (!paint_requested_.exchange(true)) desktop_->WakeForPaint();
}

void SdlWindow::PaintBlack() {
  SDL_Surface* surface = SDL_GetWindowSurface(window_);
  if (!surface) return;
  SDL_FillSurfaceRect(surface, nullptr, 0);
  SDL_UpdateWindowSurface(window_);
  SDL_DestroyWindowSurface(window_);
}

SdlDesktop::SdlDesktop(std::unique_ptr<SdlSubsystem> video) : video_(std::move(video)) {
  current_ = this;
  wake_event_ = SDL_RegisterEvents(4);
  quit_event_ = wake_event_ + 1;
  paint_event_ = wake_event_ + 2;
  raw_motion_event_ = wake_event_ + 3;
  raw_motion_is_watched_ = WatchRawMotion(HandleRawMotion);
  end_signals_.emplace([] { Push(SDL_EVENT_QUIT, 0, 0); });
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

void SdlDesktop::SendText(SDL_WindowID id, const char* text) {
  const auto send = [&](uint32_t unit) {
    Send(id, MakeKeyEvent(WindowEvent::Kind::kCharacter, unit, SDL_GetModState()));
  };
  constexpr uint32_t kFirstPair = 0x10000;
  while (const uint32_t character = SDL_StepUTF8(&text, nullptr)) {
    if (character < kFirstPair) {
      send(character);
    } else {
      send(0xD800 | (character - kFirstPair) >> 10);
      send(0xDC00 | (character & 0x3FF));
    }
  }
}

void SdlDesktop::HandleKey(const SDL_KeyboardEvent& event) {
  const uint16_t key = VirtualKeyOf(event);
  if (!key) return;
  const auto send = [&](WindowEvent::Kind kind) {
    WindowEvent sent = MakeKeyEvent(kind, key, event.mod);
    if (event.down) sent.character = CharacterOf(event);
    sent.was_down = !event.down || event.repeat;
    Send(event.windowID, sent);
  };
  send(event.down ? WindowEvent::Kind::kKeyDown : WindowEvent::Kind::kKeyUp);
  // These keys are characters too, though no input method says so.
  const bool is_character = key == VK_BACK || key == VK_TAB || key == VK_RETURN || key == VK_ESCAPE;
  if (event.down && is_character) send(WindowEvent::Kind::kCharacter);
}

void SdlDesktop::HandleMouse(const SDL_Event& event) {
  using Kind = WindowEvent::Kind;
  const auto pixels = [&](SDL_WindowID id, float coordinate) {
    const auto window = windows_.find(id);
    return window == windows_.end() ? 0 : window->second->ToPixels(coordinate);
  };
  switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION: {
      const SDL_MouseMotionEvent& motion = event.motion;
      const SDL_WindowID id = motion.windowID;
      Send(id, {.kind = Kind::kMouseMoved, .x = pixels(id, motion.x), .y = pixels(id, motion.y)});
      if (raw_motion_is_watched_) return;
      const int32_t dx = motion_x_.Add(motion.xrel);
      const int32_t dy = motion_y_.Add(motion.yrel);
      if (dx || dy) {
        Send(id, {.kind = Kind::kRawMouseMoved, .x = dx, .y = dy});
      }
      return;
    }
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP: {
      constexpr uint8_t kButtons[] = {0, 1, 3, 2, 4, 5};
      const SDL_MouseButtonEvent& button = event.button;
      if (button.button >= std::size(kButtons)) return;
      Send(button.windowID, {.kind = button.down ? Kind::kMouseDown : Kind::kMouseUp,
                             .button = kButtons[button.button],
                             .x = pixels(button.windowID, button.x),
                             .y = pixels(button.windowID, button.y)});
      return;
    }
    case SDL_EVENT_MOUSE_WHEEL: {
      const SDL_MouseWheelEvent& wheel = event.wheel;
      const auto turned = static_cast<int32_t>(std::lround(wheel.y * 120));
      if (!turned) return;
      Send(wheel.windowID, {.kind = Kind::kMouseWheel,
                            .x = pixels(wheel.windowID, wheel.mouse_x),
                            .y = pixels(wheel.windowID, wheel.mouse_y),
                            .wheel = turned});
      return;
    }
  }
}

void SdlDesktop::HandleWindowEvent(const SDL_WindowEvent& event) {
  const auto found = windows_.find(event.windowID);
  if (found == windows_.end()) return;
  using Kind = WindowEvent::Kind;
  const auto send = [&](Kind kind) { Send(event.windowID, {.kind = kind}); };
  switch (event.type) {
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      return send(Kind::kCloseRequested);
    case SDL_EVENT_WINDOW_MOVED:
      return send(Kind::kMoved);
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
    case SDL_EVENT_WINDOW_SHOWN:
    case SDL_EVENT_WINDOW_HIDDEN:
    case SDL_EVENT_WINDOW_MINIMIZED:
    case SDL_EVENT_WINDOW_MAXIMIZED:
    case SDL_EVENT_WINDOW_RESTORED:
      found->second->NoteSize();
      found->second->CountResize();
      return send(Kind::kResized);
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED:
      return send(Kind::kDpiChanged);
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
      return send(Kind::kFocusGained);
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      return send(Kind::kFocusLost);
    case SDL_EVENT_WINDOW_MOUSE_LEAVE:
      return send(Kind::kMouseLeft);
    case SDL_EVENT_WINDOW_EXPOSED:
      found->second->ShowLastFrameAgain();
      return found->second->RequestPaint();
    default:
      return;
  }
}

Desktop::Outcome SdlDesktop::Handle(const SDL_Event& event) {
  using Kind = WindowEvent::Kind;
  if (event.type == wake_event_) {
    wake_is_queued_ = false;
    return Outcome::kWoken;
  }
  if (event.type == quit_event_) return Outcome::kQuit;
  if (event.type == raw_motion_event_) {
    const SDL_Window* focused = SDL_GetKeyboardFocus();
    if (!focused) return Outcome::kDelivered;
    Send(SDL_GetWindowID(const_cast<SDL_Window*>(focused)),
         {.kind = Kind::kRawMouseMoved,
          .x = static_cast<int32_t>(reinterpret_cast<intptr_t>(event.user.data1)),
          .y = static_cast<int32_t>(reinterpret_cast<intptr_t>(event.user.data2))});
    return Outcome::kDelivered;
  }
  if (event.type >= SDL_EVENT_WINDOW_FIRST && event.type <= SDL_EVENT_WINDOW_LAST) {
    HandleWindowEvent(event.window);
    return Outcome::kDelivered;
  }
  if (event.type >= SDL_EVENT_DISPLAY_FIRST && event.type <= SDL_EVENT_DISPLAY_LAST) {
    SendToAll(Kind::kDisplaysChanged);
    return Outcome::kDelivered;
  }

  switch (event.type) {
    case SDL_EVENT_QUIT:
      // The host asks the program to end: it ends as if the user had closed its windows.
      if (windows_.empty()) return Outcome::kQuit;
      SendToAll(Kind::kCloseRequested);
      break;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      HandleKey(event.key);
      break;
    case SDL_EVENT_TEXT_INPUT:
      SendText(event.text.windowID, event.text.text);
      break;
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
    case SDL_EVENT_MOUSE_WHEEL:
      HandleMouse(event);
      break;
    case SDL_EVENT_DROP_BEGIN:
      file_is_awaited_ = true;
      break;
    case SDL_EVENT_DROP_FILE:
      if (!file_is_awaited_ || !event.drop.data) break;
      file_is_awaited_ = false;
      Send(event.drop.windowID, {.kind = Kind::kFileDropped, .path = event.drop.data});
      break;
    default:
      break;
  }
  return Outcome::kDelivered;
}

}  // namespace

std::unique_ptr<Desktop> Desktop::Open(std::string* error) {
  // A window's end is not the program's: that is for its owner to say.
  SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
  // Black windows need no graphics card.
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  TolerateLateWakeUps();
  // SDL would take a hidden cursor that is centred again and again for a wish for relative mode.
  SDL_SetHint(SDL_HINT_MOUSE_EMULATE_WARP_WITH_RELATIVE, "0");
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

void ShowMessageBox(MessageBoxKind kind, const std::string& caption, const std::string& text) {
  constexpr SDL_MessageBoxFlags kFlags[] = {SDL_MESSAGEBOX_INFORMATION, SDL_MESSAGEBOX_WARNING,
                                            SDL_MESSAGEBOX_ERROR};
  SDL_ShowSimpleMessageBox(kFlags[static_cast<int>(kind)], caption.c_str(), text.c_str(), nullptr);
}

}  // namespace platform
