// Hands a window's keys, mouse and touches to Dear ImGui.
//
// Everything goes through ImGui's queue of events, so a click that is over between two frames still
// counts. Only characters are kept from the listeners behind.
#pragma once

#include <imgui.h>

#include <bitset>
#include <cstdint>
#include <optional>

#include "zub/ui/imgui_cover.h"
#include "zub/ui/window_listener.h"

namespace zub::ui {

class ImGuiDrawer;

// ImGui counts in pixels of the base DPI.
ImVec2 ToImGuiUnits(const Window& window, float x, float y);

class ImGuiInput final : public WindowInputListener {
 public:
  ImGuiInput(ImGuiDrawer& drawer, Window& window) : drawer_(drawer), window_(window) {}

  void NoteFrame() { cover_.NoteFrame(); }
  // Called before this stops listening to the window: no key or button stays down, and the mouse is
  // let go.
  void ResetInputState();

 private:
  // ImGui repeats keys by itself.
  void OnKeyDown(KeyEvent& event) override {
    if (!event.previously_down) SendKey(event.key_code, true);
  }
  void OnKeyUp(KeyEvent& event) override { SendKey(event.key_code, false); }
  void OnKeyChar(KeyEvent& event) override;
  bool TakesKeys() const override;
  void OnMouseDown(MouseEvent& event) override;
  void OnMouseMove(MouseEvent& event) override { TrackMousePosition(event); }
  void OnMouseUp(MouseEvent& event) override;
  void OnMouseWheel(MouseEvent& event) override;
  void OnMouseLeave(MouseEvent& event) override;
  bool LiesAt(POINT place) const override {
    return cover_.Includes(ToImGuiUnits(window_, place.x, place.y));
  }
  void OnTouchEvent(TouchEvent& event) override;

  void SendKey(uint16_t code, bool down);
  void SendPosition(float x, float y);
  void TrackMousePosition(const MouseEvent& event);
  void ReleaseButton(ImGuiMouseButton button);
  void ReleaseButtons();
  void EndTouch();

  ImGuiDrawer& drawer_;
  Window& window_;
  ImGuiCover cover_;
  ImGuiKey last_pressed_key_ = ImGuiKey_None;  // that is no modifier
  // The buttons of the real mouse, by ImGui's numbers. The window has the mouse captured while one
  // is down.
  std::bitset<3> buttons_down_;
  std::optional<int32_t> touch_pointer_id_;  // the touch that plays the mouse
};

}  // namespace zub::ui
