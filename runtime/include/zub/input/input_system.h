// The console's controllers: every question of the guest's goes to a row of drivers, so that a pad
// and the keyboard can be one controller.
#pragma once

#include <memory>
#include <vector>

#include "zub/core/flags.h"
#include "zub/input/input_driver.h"
#include "zub/system/input_system.h"

ZUB_DECLARE_BOOL(guide_button);

namespace zub::input {

class InputSystem final : public system::IInputSystem {
 public:
  // Pads, then keyboard and mouse, then an idle pad for the first user, who is thus always
  // connected. In tool mode the idle pad alone.
  static std::unique_ptr<InputSystem> Create(bool tool_mode);

  ~InputSystem() override { Shutdown(); }

  // Called before the guest runs: the row of drivers has no lock.
  void AddDriver(std::unique_ptr<InputDriver> driver);

  X_STATUS Setup() override { return X_STATUS_SUCCESS; }
  void Shutdown() override;
  void AttachWindow(ui::Window* window) override;
  void SetInputActiveCallback(std::function<bool()> is_active) override;
  void SetOverlayOpen(bool open) override;

  X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                           X_INPUT_CAPABILITIES* capabilities) override;
  X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) override;
  X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) override;

 private:
  template <class Ask>
  X_RESULT AskUntilOneSucceeds(Ask ask);

  std::vector<std::unique_ptr<InputDriver>> drivers_;
};

}  // namespace zub::input
