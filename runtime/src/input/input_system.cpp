/*
 * Answers the guest's controller calls by asking a list of drivers in turn. Create fills the list:
 * the chosen backend, then the keyboard with the mouse, then a driver that is there in any case.
 * Capabilities, vibration and keystrokes stop at the first driver with a fitting answer, so the
 * order of drivers_ sets who goes first. GetState instead asks them all and merges the pads into
 * one.
 */
#include "zub/input/input_system.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>

#include "mnk/mnk_input_driver.h"
#include "nop_input_driver.h"
#include "sdl/sdl_input_driver.h"
#include "xinput/xinput_input_driver.h"

// Create looks at this while it builds the drivers, so a later change does not reach those that
// exist.
ZUB_FLAG_STRING(input_backend, "sdl", "Input", "Input backend: sdl, xinput")
    .allowed({"sdl", "xinput"})
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(guide_button, false, "Input", "Enable guide button pass-through");

namespace zub::input {
namespace {

int16_t FurtherOut(int16_t first, int16_t second) {
  // std::abs works on int here, so -32768 becomes 32768 without overflow. On a tie the first wins:
  // 100 and -100 give 100.
  return std::abs(second) > std::abs(first) ? second : first;
}

// Each axis is chosen by itself, so one stick's x can come from the first pad and its y from the
// second.
X_INPUT_STATE Merge(const X_INPUT_STATE& first, const X_INPUT_STATE& second) {
  const X_INPUT_GAMEPAD& a = first.gamepad;
  const X_INPUT_GAMEPAD& b = second.gamepad;
  // A title ignores a state whose packet number it has seen, so the sum has to change with either
  // pad.
  return {first.packet_number + second.packet_number,
          {.buttons = static_cast<uint16_t>(a.buttons | b.buttons),
           .left_trigger = std::max(a.left_trigger, b.left_trigger),
           .right_trigger = std::max(a.right_trigger, b.right_trigger),
           .thumb_lx = FurtherOut(a.thumb_lx, b.thumb_lx),
           .thumb_ly = FurtherOut(a.thumb_ly, b.thumb_ly),
           .thumb_rx = FurtherOut(a.thumb_rx, b.thumb_rx),
           .thumb_ry = FurtherOut(a.thumb_ry, b.thumb_ry)}};
}

}  // namespace

std::unique_ptr<InputSystem> InputSystem::Create(bool tool_mode) {
  auto system = std::make_unique<InputSystem>();
  const auto add_if_usable = [&](std::unique_ptr<InputDriver> driver) {
    // A driver that cannot be set up is dropped here, and the others carry on without it.
    if (driver->Setup() == X_STATUS_SUCCESS) system->AddDriver(std::move(driver));
  };
  if (!tool_mode) {
    const std::string backend = cvar::GetFlagString("input_backend");
    if (backend == "xinput") add_if_usable(std::make_unique<xinput::XinputInputDriver>());
    if (backend == "sdl") add_if_usable(std::make_unique<sdl::SDLInputDriver>());
    // Stands behind the backend's driver, so that GetState can show it the other pad first.
    add_if_usable(std::make_unique<mnk::MnkInputDriver>());
  }
  // Added without a setup that could fail, so the list has at least this entry, even in tool mode.
  system->AddDriver(std::make_unique<nop::NopInputDriver>());
  return system;
}

void InputSystem::AddDriver(std::unique_ptr<InputDriver> driver) {
  drivers_.push_back(std::move(driver));
}

void InputSystem::Shutdown() {
  // Destroys the drivers from first to last, an order that clear alone does not promise.
  for (auto& driver : drivers_) driver.reset();
  drivers_.clear();
}

void InputSystem::AttachWindow(ui::Window* window) {
  // Reaches only the drivers already in the list, as do the two methods below.
  for (const auto& driver : drivers_) driver->OnWindowAvailable(window);
}

void InputSystem::SetInputActiveCallback(std::function<bool()> is_active) {
  for (const auto& driver : drivers_) driver->SetInputActiveCallback(is_active);
}

void InputSystem::SetOverlayOpen(bool open) {
  for (const auto& driver : drivers_) driver->SetOverlayOpen(open);
}

// When no driver succeeds, the guest learns only whether one of them has a device.
template <class Ask>
X_RESULT InputSystem::AskUntilOneSucceeds(Ask ask) {
  X_RESULT failure = X_ERROR_DEVICE_NOT_CONNECTED;
  for (const auto& driver : drivers_) {
    const X_RESULT result = ask(*driver);
    if (result == X_ERROR_SUCCESS) return result;
    if (result != X_ERROR_DEVICE_NOT_CONNECTED) failure = X_ERROR_EMPTY;
  }
  return failure;
}

X_RESULT InputSystem::GetCapabilities(uint32_t user, uint32_t flags,
                                      X_INPUT_CAPABILITIES* capabilities) {
  return AskUntilOneSucceeds(
      [&](InputDriver& driver) { return driver.GetCapabilities(user, flags, capabilities); });
}

X_RESULT InputSystem::SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) {
  return AskUntilOneSucceeds([&](InputDriver& driver) { return driver.SetState(user, vibration); });
}

X_RESULT InputSystem::GetState(uint32_t user, X_INPUT_STATE* state) {
  std::optional<X_INPUT_STATE> merged;
  X_RESULT failure = X_ERROR_DEVICE_NOT_CONNECTED;
  for (const auto& driver : drivers_) {
    // Tells a driver what those before it hold together, before it is asked for its own state.
    if (merged) driver->OnOtherPad(user, merged->gamepad);
    X_INPUT_STATE own{};
    const X_RESULT result = driver->GetState(user, &own);
    if (result == X_ERROR_SUCCESS) merged = merged ? Merge(*merged, own) : own;
    // This also happens after a success, but then the merged state keeps `failure` from being
    // returned.
    if (result != X_ERROR_DEVICE_NOT_CONNECTED) failure = X_ERROR_EMPTY;
  }
  if (!merged) return failure;
  // A caller without a place for the state still learns whether a pad answers.
  if (state) *state = *merged;
  return X_ERROR_SUCCESS;
}

X_RESULT InputSystem::GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) {
  X_RESULT failure = X_ERROR_DEVICE_NOT_CONNECTED;
  for (const auto& driver : drivers_) {
    const X_RESULT result = driver->GetKeystroke(user, flags, keystroke);
    if (result == X_ERROR_DEVICE_NOT_CONNECTED) continue;
    // Errors end the search as a key does. Only a driver without a device or without a key passes
    // the question on.
    if (result != X_ERROR_EMPTY) return result;
    failure = result;
  }
  return failure;
}

}  // namespace zub::input
