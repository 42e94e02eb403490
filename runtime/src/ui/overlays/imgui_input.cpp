/*
 * Translates the window's events into ImGui's and keeps track of who plays the mouse. Either the
 * real mouse or a single finger does: a finger that comes down releases the mouse's buttons, and a
 * mouse that moves, presses or scrolls ends the touch. Window coordinates go through ToImGuiUnits
 * on their way.
 */
#include "imgui_input.h"

#include <imgui_internal.h>

#include <cfloat>
#include <utility>

#include "zub/ui/imgui_drawer.h"
#include "zub/ui/imgui_keys.h"
#include "zub/ui/window.h"

namespace zub::ui {
namespace {

// A scroll_y of 240 counts as two steps of the wheel.
constexpr float kWheelNotch = 120;

std::optional<ImGuiMouseButton> ButtonOf(const MouseEvent& event) {
  if (event.button == MouseEvent::Button::kLeft) return ImGuiMouseButton_Left;
  if (event.button == MouseEvent::Button::kRight) return ImGuiMouseButton_Right;
  if (event.button == MouseEvent::Button::kMiddle) return ImGuiMouseButton_Middle;
  return std::nullopt;
}

}  // namespace

ImVec2 ToImGuiUnits(const Window& window, float x, float y) {
  const uint32_t dpi = window.CurrentDpi();
  // At 144 DPI with a base of 96, 150 becomes 100. A DPI of 0 leaves the place as it is.
  if (!dpi) return {x, y};
  return {x * window.BaseDpi() / dpi, y * window.BaseDpi() / dpi};
}

void ImGuiInput::ResetInputState() {
  // Comes first because it also ends the mouse capture. The releases that it queues are dropped
  // below, where ImGui's own state is cleared directly.
  ReleaseButtons();
  cover_ = {};
  touch_pointer_id_.reset();
  ImGuiIO& io = drawer_.AcquireIo();
  io.ClearEventsQueue();
  io.ClearInputMouse();
  io.ClearInputKeys();
  ImGui::ClearActiveID();  // or an item that was held down counts as clicked in the next frame
}

// Keys

void ImGuiInput::SendKey(uint16_t code, bool down) {
  ImGuiIO& io = drawer_.AcquireIo();
  const ImGuiKey key = TranslateVirtualKey(code);
  // A modifier is sent twice, as ImGui's modifier flag and as a key of its own. ImGui ignores
  // ImGuiKey_None, so an unknown key does nothing.
  if (const ImGuiKey modifier = ModifierOf(code)) {
    // ImGui would take a shortcut's key and the release of its modifier into one frame, and miss
    // the shortcut. A second change of that key makes it leave the rest for the next frame.
    if (!down) io.AddKeyEvent(std::exchange(last_pressed_key_, ImGuiKey_None), false);
    io.AddKeyEvent(modifier, down);
  } else if (down) {
    last_pressed_key_ = key;
  }
  io.AddKeyEvent(key, down);
}

bool ImGuiInput::TakesKeys() const { return drawer_.wants_input(); }

void ImGuiInput::OnKeyChar(KeyEvent& event) {
  ImGuiIO& io = drawer_.AcquireIo();
  // Without a wish for the keyboard the character stays unhandled, for the listeners behind.
  if (!io.WantCaptureKeyboard || !event.key_code) return;
  io.AddInputCharacterUTF16(event.key_code);
  event.handled = true;
}

// The mouse

void ImGuiInput::SendPosition(float x, float y) {
  const ImVec2 position = ToImGuiUnits(window_, x, y);
  drawer_.AcquireIo().AddMousePosEvent(position.x, position.y);
}

void ImGuiInput::TrackMousePosition(const MouseEvent& event) {
  if (touch_pointer_id_) EndTouch();
  SendPosition(event.x, event.y);
}

void ImGuiInput::OnMouseDown(MouseEvent& event) {
  TrackMousePosition(event);
  const std::optional<ImGuiMouseButton> button = ButtonOf(event);
  if (!button) return;
  // The first button captures the mouse, so that its release arrives even outside the window.
  // ReleaseButton lets go with the last one.
  if (buttons_down_.none()) window_.RequestMouseCapture();
  buttons_down_.set(*button);
  drawer_.AcquireIo().AddMouseButtonEvent(*button, true);
}

void ImGuiInput::OnMouseUp(MouseEvent& event) {
  if (const std::optional<ImGuiMouseButton> button = ButtonOf(event)) ReleaseButton(*button);
}

void ImGuiInput::ReleaseButton(ImGuiMouseButton button) {
  // Skips a button whose press was not seen here or that has been released already, so the capture
  // is not ended twice.
  if (!buttons_down_[button]) return;
  buttons_down_.reset(button);
  drawer_.AcquireIo().AddMouseButtonEvent(button, false);
  if (buttons_down_.none()) window_.EndMouseCapture();
}

void ImGuiInput::ReleaseButtons() {
  ReleaseButton(ImGuiMouseButton_Left);
  ReleaseButton(ImGuiMouseButton_Right);
  ReleaseButton(ImGuiMouseButton_Middle);
}

void ImGuiInput::OnMouseWheel(MouseEvent& event) {
  TrackMousePosition(event);
  drawer_.AcquireIo().AddMouseWheelEvent(0, event.scroll_y / kWheelNotch);
}

void ImGuiInput::OnMouseLeave(MouseEvent&) {
  // ImGui takes this position to mean that there is no mouse.
  drawer_.AcquireIo().AddMousePosEvent(-FLT_MAX, -FLT_MAX);
}

// Touches

void ImGuiInput::OnTouchEvent(TouchEvent& event) {
  using Action = TouchEvent::Action;
  if (event.action == Action::kDown) {
    ReleaseButtons();
    // The latest finger takes over, and events of the others are dropped below. After EndTouch no
    // finger matches until the next one comes down.
    touch_pointer_id_ = event.pointer_id;
  }
  if (event.pointer_id != touch_pointer_id_) return;

  SendPosition(event.x, event.y);
  ImGuiIO& io = drawer_.AcquireIo();
  if (event.action == Action::kDown || event.action == Action::kMove) {
    // A move repeats the press, which changes nothing for ImGui while the button is down.
    return io.AddMouseButtonEvent(ImGuiMouseButton_Left, true);
  }
  EndTouch();
  // A lifted finger points at nothing. ImGui takes this from its queue a frame after the release.
  io.AddMousePosEvent(-FLT_MAX, -FLT_MAX);
}

void ImGuiInput::EndTouch() {
  touch_pointer_id_.reset();
  drawer_.AcquireIo().AddMouseButtonEvent(ImGuiMouseButton_Left, false);
}

}  // namespace zub::ui
