// The keyboard and the mouse as one user's controller, and the keyboard as itself.
//
// The mouse points into the title's menus (menu_navigation.h) or turns the view. MouseMode says
// which, and changes with the user's keys and the title's key catchers. Other windows and overlays
// only borrow the mouse: it turns the view while the mode says so and nobody else has the input.
//
// The window's events come on the UI thread, the guest's questions on its own. Both take the
// driver's lock, so the window is not called under it: that can wait for other programs.
#pragma once

#include <memory>
#include <mutex>

#include "mnk/host_cursor.h"
#include "mnk/keys.h"
#include "mnk/menu_navigation.h"
#include "platform/ranked_mutex.h"
#include "platform/ring_queue.h"
#include "platform/xinput.h"
#include "zub/input/input_driver.h"
#include "zub/ui/window_listener.h"

namespace zub::input::mnk {

enum class MouseMode {
  kPoints,
  kTurnsView,
  kGivenBack,  // Escape gave the pointer back: the view turns again only after another menu
};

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
  bool TakesKeys() const override;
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

  // `state_mutex_` is held by the callers of all that follows.
  bool HasInputLocked() const;
  XINPUT_GAMEPAD PollMenuLocked();
  XINPUT_GAMEPAD PollMouseLookLocked();
  void QueueKeystrokeLocked(const ui::KeyEvent& event, uint16_t flags);
  void HandleEscapeLocked();
  void ReleaseKeysLocked();
  void InterruptLocked();
  void ResumeLocked();

  void TakeMouseForLookingLocked();
  void FollowKeyCatchersLocked();
  // Called after every change of what captures the mouse, and with every poll.
  void ApplyMouseModeLocked();
  void ClearLookMotionLocked();

  ui::Window* window_ = nullptr;  // the UI thread's
  const std::shared_ptr<HostCursor> cursor_ = std::make_shared<HostCursor>();

  platform::RankedMutex<std::mutex> state_mutex_{12, "the keyboard and mouse driver's"};
  bool has_focus_ = false;
  bool overlay_is_open_ = false;
  uint32_t packet_number_ = 0;

  Keys keys_;
  platform::RingQueue<X_INPUT_KEYSTROKE> keystrokes_;
  bool start_is_due_ = false;        // Escape gives Start for one poll
  bool escape_start_latch_ = false;  // and not again until the key is up

  MenuNavigation menu_{*cursor_};

  MouseMode mouse_mode_ = MouseMode::kPoints;
  bool turns_view_ = false;  // whether that mode is in force
  uint32_t last_key_catcher_counter_ = 0;
  POINT look_motion_{};  // since the last poll
};

}  // namespace zub::input::mnk
