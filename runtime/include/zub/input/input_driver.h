// One source of controllers.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "zub/core/status.h"
#include "zub/system/input_records.h"

namespace zub::ui {
class Window;
}

namespace zub::input {

class InputDriver {
 public:
  virtual ~InputDriver() = default;

  // Only a driver that succeeds is used.
  virtual X_STATUS Setup() = 0;

  // From any number of guest threads, with records that are never null. A driver that has no device
  // for the user answers X_ERROR_DEVICE_NOT_CONNECTED.
  virtual X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                                   X_INPUT_CAPABILITIES* capabilities) = 0;
  virtual X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) = 0;
  virtual X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) = 0;
  // X_ERROR_EMPTY when no key or button has changed.
  virtual X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) = 0;
  // Called before GetState with the state that the drivers in front of this one have answered, if
  // any has a pad.
  virtual void OnOtherPad(uint32_t /*user*/, const X_INPUT_GAMEPAD&) {}

  // Called on the UI thread.
  virtual void OnWindowAvailable(ui::Window*) {}
  virtual void SetOverlayOpen(bool) {}
  void SetInputActiveCallback(std::function<bool()> is_active) {
    is_active_ = std::move(is_active);
  }

 protected:
  // False while the host's own interface has the input.
  bool IsInputActive() const { return !is_active_ || is_active_(); }

 private:
  std::function<bool()> is_active_;
};

}  // namespace zub::input
