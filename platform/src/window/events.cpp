// From SDL's events to those of the windows.
//
// SDL delivers pad events through its watches as well; the ones in its queue are dropped here.

#include <cmath>

#include "desktop.h"
#include "keys.h"
#include "platform/virtual_keys.h"

namespace platform {
namespace {

using Kind = WindowEvent::Kind;

// The masks for shift, control and alt each cover the left and the right key, so either one sets
// the flag. The character and was_down are left for HandleKey to fill in.
WindowEvent MakeKeyEvent(Kind kind, uint16_t key, SDL_Keymod modifiers) {
  return {.kind = kind,
          .key = key,
          .shift = (modifiers & SDL_KMOD_SHIFT) != 0,
          .control = (modifiers & SDL_KMOD_CTRL) != 0,
          .alt = (modifiers & SDL_KMOD_ALT) != 0,
          .super = (modifiers & SDL_KMOD_LGUI) != 0};
}

}  // namespace

// Sends UTF-8 text as UTF-16, one event for each unit. The event of SDL carries no modifiers with
// its text, so the present ones are asked for. The loop ends at the terminating zero.
void SdlDesktop::SendText(SDL_WindowID id, const char* text) {
  const auto send = [&](uint32_t unit) {
    Send(id, MakeKeyEvent(Kind::kCharacter, unit, SDL_GetModState()));
  };
  constexpr uint32_t kFirstPair = 0x10000;
  while (const uint32_t character = SDL_StepUTF8(&text, nullptr)) {
    if (character < kFirstPair) {
      send(character);
    } else {
      // A surrogate pair: U+1F600 less 0x10000 is 0xF600, whose upper bits 0x3D give 0xD83D. The
      // low ten bits, 0x200, give 0xDE00; they need no subtraction, since 0x10000 has none of them
      // set.
      send(0xD800 | (character - kFirstPair) >> 10);
      send(0xDC00 | (character & 0x3FF));
    }
  }
}

void SdlDesktop::HandleKey(const SDL_KeyboardEvent& event) {
  const uint16_t key = VirtualKeyOf(event);
  if (!key) return;
  const auto send = [&](Kind kind) {
    WindowEvent sent = MakeKeyEvent(kind, key, event.mod);
    if (event.down) sent.character = CharacterOf(event);
    // A key that goes up was down by definition. A press counts as a repetition when SDL says so
    // or when WentDownElsewhere does for the raw code.
    sent.was_down = !event.down || event.repeat || WentDownElsewhere(event.raw);
    Send(event.windowID, sent);
  };
  // The key comes before its character. Each goes through Send on its own, so a window that the
  // first one destroys does not get the second.
  send(event.down ? Kind::kKeyDown : Kind::kKeyUp);
  // These keys are characters too, though no input method says so.
  const bool is_character = key == VK_BACK || key == VK_TAB || key == VK_RETURN || key == VK_ESCAPE;
  // The other characters come through SendText. Here the virtual key can serve as the character,
  // because these four codes, 8, 9, 13 and 27, are also those of the control characters.
  if (event.down && is_character) send(Kind::kCharacter);
}

// An unknown window gives 0, which does no harm: Send does not find that window either.
int32_t SdlDesktop::ToPixels(SDL_WindowID id, float coordinate) const {
  const auto window = windows_.find(id);
  return window == windows_.end() ? 0 : window->second->ToPixels(coordinate);
}

void SdlDesktop::HandleMotion(const SDL_MouseMotionEvent& event) {
  const SDL_WindowID id = event.windowID;
  // SDL knows the place again, so HandleButton can go by the event's own coordinates.
  pointer_is_lost_ = false;
  Send(id, {.kind = Kind::kMouseMoved, .x = ToPixels(id, event.x), .y = ToPixels(id, event.y)});
  // Watched raw motion arrives as an event of its own, through HandleRawMotion. To go on here
  // would report the same movement twice.
  if (raw_motion_is_watched_) return;
  const int32_t dx = motion_x_.Add(event.xrel);
  const int32_t dy = motion_y_.Add(event.yrel);
  if (dx || dy) Send(id, {.kind = Kind::kRawMouseMoved, .x = dx, .y = dy});
}

// Raw motion names no window, so the one with the keyboard focus gets it, and without a focus it
// is dropped. The casts undo those in Push, and negative distances survive them.
void SdlDesktop::HandleRawMotion(const SDL_UserEvent& event) {
  SDL_Window* const focused = SDL_GetKeyboardFocus();
  if (!focused) return;
  Send(SDL_GetWindowID(focused),
       {.kind = Kind::kRawMouseMoved,
        .x = static_cast<int32_t>(reinterpret_cast<intptr_t>(event.data1)),
        .y = static_cast<int32_t>(reinterpret_cast<intptr_t>(event.data2))});
}

// The pointer and the window's corner are both in desktop coordinates: a pointer at 500 and a
// window at 200 give 300, which ToPixels then converts to the window's pixels.
POINT SdlDesktop::PointerIn(SDL_WindowID id) const {
  float x = 0, y = 0;
  int left = 0, top = 0;
  SDL_GetGlobalMouseState(&x, &y);
  SDL_GetWindowPosition(SDL_GetWindowFromID(id), &left, &top);
  return {ToPixels(id, x - left), ToPixels(id, y - top)};
}

// Once the pointer or the focus has been elsewhere, SDL does not know where the pointer is, and may
// name no window: for a button that goes up outside, and for a click that the window manager looks
// at first.
void SdlDesktop::HandleButton(const SDL_MouseButtonEvent& event) {
  // The index is SDL's number, so 2 becomes 3 and 3 becomes 2. SDL counts from 1, and the first
  // entry only fills the place of 0. Numbers from 6 up are dropped.
  constexpr uint8_t kButtons[] = {0, 1, 3, 2, 4, 5};  // SDL has the middle one before the right
  if (event.button >= std::size(kButtons)) return;
  // Until the pointer has left some window, left_window_ is 0 too, and Send finds nobody.
  const SDL_WindowID id = event.windowID ? event.windowID : left_window_;
  const POINT place =
      pointer_is_lost_ ? PointerIn(id) : POINT{ToPixels(id, event.x), ToPixels(id, event.y)};
  Send(id, {.kind = event.down ? Kind::kMouseDown : Kind::kMouseUp,
            .button = kButtons[event.button],
            .x = place.x,
            .y = place.y});
}

void SdlDesktop::HandleWheel(const SDL_MouseWheelEvent& event) {
  constexpr float kUnitsPerNotch = 120;
  // Fine wheels turn by parts of a notch: -0.5 gives -60. Each event is rounded by itself, so less
  // than half a unit, such as 0.004 notches, is dropped, as is an event that only scrolls
  // sideways.
  const auto turned = static_cast<int32_t>(std::lround(event.y * kUnitsPerNotch));
  if (!turned) return;
  Send(event.windowID, {.kind = Kind::kMouseWheel,
                        .x = ToPixels(event.windowID, event.mouse_x),
                        .y = ToPixels(event.windowID, event.mouse_y),
                        .wheel = turned});
}

void SdlDesktop::HandleDroppedFile(const SDL_DropEvent& event) {
  // HandleInput raises the flag when a drop begins. The first file lowers it, so the rest of that
  // drop is passed over.
  if (!file_is_awaited_ || !event.data) return;
  file_is_awaited_ = false;
  Send(event.windowID, {.kind = Kind::kFileDropped, .path = event.data});
}

void SdlDesktop::HandleWindowEvent(const SDL_WindowEvent& event) {
  const auto found = windows_.find(event.windowID);
  if (found == windows_.end()) return;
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
      // Being shown, hidden, minimized, maximized or restored is reported as a new size as well.
      // The window notes its size before its handler hears of it.
      found->second->NoteSize();
      found->second->CountResize();
      // A window that shrinks keeps a part of the old picture, and the server exposes nothing.
      if (event.type == SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED) found->second->ShowLastFrameAgain();
      return send(Kind::kResized);
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED:
      return send(Kind::kDpiChanged);
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
      pointer_is_lost_ = true;
      return send(Kind::kFocusGained);
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      return send(Kind::kFocusLost);
    case SDL_EVENT_WINDOW_MOUSE_LEAVE:
      left_window_ = event.windowID;
      pointer_is_lost_ = true;
      return send(Kind::kMouseLeft);
    case SDL_EVENT_WINDOW_EXPOSED:
      // The old picture fills the gap at once. The request is only noted, and DeliverPaintOrTimer
      // turns it into a paint event when the queue is empty.
      found->second->ShowLastFrameAgain();
      return found->second->RequestPaint();
    default:
      return;
  }
}

void SdlDesktop::HandleInput(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      return HandleKey(event.key);
    case SDL_EVENT_TEXT_INPUT:
      return SendText(event.text.windowID, event.text.text);
    case SDL_EVENT_MOUSE_MOTION:
      return HandleMotion(event.motion);
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      return HandleButton(event.button);
    case SDL_EVENT_MOUSE_WHEEL:
      return HandleWheel(event.wheel);
    case SDL_EVENT_DROP_BEGIN:
      file_is_awaited_ = true;
      return;
    case SDL_EVENT_DROP_FILE:
      return HandleDroppedFile(event.drop);
  }
}

Desktop::Outcome SdlDesktop::Handle(const SDL_Event& event) {
  if (event.type == wake_event_) {
    // Cleared before the caller is told, so a Wake that comes while it works queues a new event
    // and is not lost.
    wake_is_queued_ = false;
    return Outcome::kWoken;
  }
  if (event.type == quit_event_) return Outcome::kQuit;

  if (event.type == SDL_EVENT_QUIT) {
    // The host asks the program to end: it ends as if the user had closed its windows.
    if (windows_.empty()) return Outcome::kQuit;
    // The outcome is still kDelivered: what follows the request is up to the windows' handlers.
    SendToAll(Kind::kCloseRequested);
  } else if (event.type == raw_motion_event_) {
    HandleRawMotion(event.user);
  } else if (event.type >= SDL_EVENT_WINDOW_FIRST && event.type <= SDL_EVENT_WINDOW_LAST) {
    HandleWindowEvent(event.window);
  } else if (event.type >= SDL_EVENT_DISPLAY_FIRST && event.type <= SDL_EVENT_DISPLAY_LAST) {
    SendToAll(Kind::kDisplaysChanged);
  } else {
    // The paint event ends here too and matches no case. Its work is done when it has ended the
    // wait: a later WaitEvent finds the window's request.
    HandleInput(event);
  }
  return Outcome::kDelivered;
}

}  // namespace platform
