// The console's controllers, as the runtime and the application see them.
#pragma once

#include <functional>

#include "zub/core/status.h"

namespace zub::ui {
class Window;
}

namespace zub::system {

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;

  virtual X_STATUS Setup() = 0;
  virtual void Shutdown() = 0;

  virtual void AttachWindow(ui::Window* window) = 0;
  // Any thread may call it; the title gets no input while it answers false.
  virtual void SetInputActiveCallback(std::function<bool()> is_active) = 0;
};

}  // namespace zub::system
