// The keyboard and the mouse as one user's controller, and the keyboard as itself.
//
// The mouse is in one of two modes. In menus it points (menu_navigation.h). In mouse look it is
// captured and turns the view; the title's key catchers say when it is time for which.
//
// The window's events come on the UI thread, the guest's questions on its own.
#pragma once

#include <memory>
#include <mutex>

#include "mnk/host_cursor.h"
#include "mnk/keys.h"
#include "mnk/menu_navigation.h"
#include "platform/ring_queue.h"
#include "platform/xinput.h"
#include "zub/input/input_driver.h"
#include "zub/ui/window_listener.h"

namespace zub::input::mnk {

class MnkInputDriver final : public InputDriver,
                             private ui::WindowInputListener,
                             private ui::WindowListener {
 public:
  ~MnkInputDriver() override { DetachFromWindow(); }

  X_STATUS Setup() override;
  X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                           X_INPUT_CAPABILITIES* capabilities) override;
  X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) override;
  X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) override;
  void OnOtherPad(uint32_t user, const X_INPUT_GAMEPAD& pad) override;
  void OnWindowAvailable(ui::Window* window) override;
  void SetOverlayOpen(bool open) override;

 private:
  void OnKeyDown(ui::KeyEvent& event) override;
  void OnKeyUp(ui::KeyEvent& event) override;
  void OnMouseDown(ui::MouseEvent& event) override;
  void OnMouseMove(ui::MouseEvent& event) override;
  void OnMouseUp(ui::MouseEvent& event) override;
  void OnMouseLeave(ui::MouseEvent&) override { cursor_->NoteLeaving(); }
  void OnRawMouseMove(ui::RawMouseEvent& event) override;
  void OnResized(ui::UISetupEvent&) override { NoteClientSize(); }
  void OnFocusGained(ui::UISetupEvent&) override;
  void OnFocusLost(ui::UISetupEvent&) override;
  void OnClosing(ui::UIEvent&) override;

  void NoteClientSize();
  void DetachFromWindow();

  // All of these want `state_mutex_` held.
  XINPUT_GAMEPAD PollMenu();
  XINPUT_GAMEPAD PollMouseLook();
  void QueueKeystroke(const ui::KeyEvent& event, uint16_t flags);
  void HandleEscape();
  void ReleaseKeys();
  void Interrupt();
  void Resume();

  void EngageMouseLook();
  void LeaveMouseLook();
  void ClearLookMotion();
  void UpdateKeyCatcherCapture();
  void UpdateMouseCapture(bool input_active);

  const std::shared_ptr<HostCursor> cursor_ = std::make_shared<HostCursor>();

  std::mutex state_mutex_;
  ui::Window* window_ = nullptr;
  bool has_focus_ = true;
  bool overlay_is_open_ = false;
  uint32_t packet_number_ = 0;

  Keys keys_;
  platform::RingQueue<X_INPUT_KEYSTROKE> keystrokes_;
  bool start_is_due_ = false;        // Escape gives Start for one poll
  bool escape_start_latch_ = false;  // and no other until it is released

  MenuNavigation menu_{*cursor_};

  bool mouse_look_engaged_ = false;  // wanted; the capture follows with the next poll
  bool captured_ = false;
  bool auto_capture_suppressed_ = false;  // left with Escape: not again before a menu was open
  bool resumes_mouse_look_ = false;       // when the focus is back and the overlays are closed
  uint32_t last_key_catcher_counter_ = 0;
  POINT look_motion_{};  // since the last poll
};

}  // namespace zub::input::mnk
