// A pad for the first user that nobody touches: titles do not go on without one.
#pragma once

#include "guest_records.h"
#include "zub/input/input_driver.h"

namespace zub::input::nop {

class NopInputDriver final : public InputDriver {
 public:
  X_STATUS Setup() override { return X_STATUS_SUCCESS; }

  X_RESULT GetCapabilities(uint32_t user, uint32_t, X_INPUT_CAPABILITIES* capabilities) override {
    // Only user 0 has this pad, so titles that ask about the others find them unplugged.
    if (user) return X_ERROR_DEVICE_NOT_CONNECTED;
    *capabilities = kEmulatedPadCapabilities;
    return X_ERROR_SUCCESS;
  }

  X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) override {
    // Each poll gives the same default record, so nothing appears to change.
    if (user) return X_ERROR_DEVICE_NOT_CONNECTED;
    *state = {};
    return X_ERROR_SUCCESS;
  }

  X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION*) override {
    return user ? X_ERROR_DEVICE_NOT_CONNECTED : X_ERROR_SUCCESS;
  }

  // Empty differs from not connected: the first user's pad is there but has no keystroke to
  // report.
  X_RESULT GetKeystroke(uint32_t user, uint32_t, X_INPUT_KEYSTROKE*) override {
    return user ? X_ERROR_DEVICE_NOT_CONNECTED : X_ERROR_EMPTY;
  }
};

}  // namespace zub::input::nop
