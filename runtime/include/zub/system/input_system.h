// The console's controllers, as the runtime, the application and the system library see them.
#pragma once

#include <cstdint>
#include <functional>

#include "zub/core/status.h"
#include "zub/system/input_records.h"

namespace zub::ui {
class Window;
}

namespace zub::system {

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;

  virtual X_STATUS Setup() = 0;
  virtual void Shutdown() = 0;

  // The UI thread, before the title starts.
  virtual void AttachWindow(ui::Window* window) = 0;
  // Any thread may call the callback; the title gets no input while it answers false.
  virtual void SetInputActiveCallback(std::function<bool()> is_active) = 0;
  // The UI thread. An overlay that is worked with the pointer gets it from the title, until none is
  // open any more.
  virtual void SetOverlayOpen(bool open) = 0;

  // The guest's questions, from any number of its threads. Only `state` may be null.
  virtual X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                                   X_INPUT_CAPABILITIES* capabilities) = 0;
  virtual X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) = 0;
  virtual X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) = 0;
  virtual X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) = 0;
};

}  // namespace zub::system
