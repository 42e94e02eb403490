// Pads through the XInput library, in place of the SDL driver: there is one or the other, so that
// each pad is read once.
//
// The library is part of the program (platform/xinput.h) and ends at SDL's pads as well. But where
// the SDL driver collects the events that the UI thread pumps, it looks at the devices with every
// call, and needs no window. What the guest expects beyond a library's answers is added here.
#pragma once

#include <array>
#include <atomic>

#include "platform/xinput.h"
#include "zub/input/input_driver.h"

namespace zub::input::xinput {

class XinputInputDriver final : public InputDriver {
 public:
  ~XinputInputDriver() override;

  X_STATUS Setup() override;
  X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                           X_INPUT_CAPABILITIES* capabilities) override;
  X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) override;
  X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) override;

 private:
  template <class Ask>
  X_RESULT AskUnlessLatelyAbsent(uint32_t user, Ask ask);

  HMODULE library_ = nullptr;
  decltype(&XInputGetCapabilities) get_capabilities_ = nullptr;
  decltype(&XInputGetState) get_state_ = nullptr;
  decltype(&XInputGetStateEx) get_state_with_guide_ = nullptr;  // not in every library
  decltype(&XInputGetKeystroke) get_keystroke_ = nullptr;
  decltype(&XInputSetState) set_state_ = nullptr;

  // When each user was last found without a pad; 0 for never.
  std::array<std::atomic<uint64_t>, XUSER_MAX_COUNT> absent_at_ms_{};

  // While the host has the input, the guest sees an idle pad. Each such switch is a change to the
  // guest, which the library's packet numbers do not count.
  std::atomic<bool> was_active_ = true;
  std::atomic<uint32_t> activity_changes_ = 0;
};

}  // namespace zub::input::xinput
