// What a window tells its listeners.
#pragma once

#include <cstdint>
#include <filesystem>

namespace zub::ui {

class Window;

struct UIEvent {
  explicit UIEvent(Window* target) : target(target) {}
  virtual ~UIEvent() = default;

  Window* target;
};

struct UISetupEvent : UIEvent {
  explicit UISetupEvent(Window* target, bool opening = false) : UIEvent(target), opening(opening) {}

  bool opening;  // tells the state that the window opens with, not a change
};

struct MonitorUpdateEvent : UISetupEvent {
  MonitorUpdateEvent(Window* target, bool monitor_may_be_gone)
      : UISetupEvent(target), monitor_may_be_gone(monitor_may_be_gone) {}

  bool monitor_may_be_gone;
};

struct FileDropEvent : UIEvent {
  FileDropEvent(Window* target, std::filesystem::path path)
      : UIEvent(target), path(std::move(path)) {}

  std::filesystem::path path;
};

// Offered to one listener after the other until one handles it.
struct InputEvent : UIEvent {
  using UIEvent::UIEvent;

  bool handled = false;
};

struct KeyEvent : InputEvent {
  using InputEvent::InputEvent;

  uint16_t key_code = 0;   // a virtual key, or the UTF-16 unit of a character
  char16_t character = 0;  // what a key that goes down gives in the user's layout, if anything
  uint32_t repeat_count = 1;
  bool previously_down = false;
  bool shift = false;
  bool control = false;
  bool alt = false;
  bool super = false;
};

struct MouseEvent : InputEvent {
  enum class Button : uint32_t { kNone, kLeft, kRight, kMiddle, kExtra1, kExtra2 };

  using InputEvent::InputEvent;

  Button button = Button::kNone;
  int32_t x = 0;  // client pixels
  int32_t y = 0;
  int32_t scroll_x = 0;  // 120 for a notch
  int32_t scroll_y = 0;
};

struct RawMouseEvent : InputEvent {
  using InputEvent::InputEvent;

  int32_t dx = 0;
  int32_t dy = 0;
};

struct TouchEvent : InputEvent {
  enum class Action : uint32_t { kDown, kUp, kCancel, kMove };

  using InputEvent::InputEvent;

  int32_t pointer_id = 0;
  Action action = Action::kDown;
  float x = 0;  // client pixels
  float y = 0;
};

}  // namespace zub::ui
