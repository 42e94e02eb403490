// Up to four pads through SDL.
//
// SDL's events are pumped on the UI thread and collected by a watch. A guest's question asks for
// the next pump, applies what the earlier ones brought, and is answered from the driver's own copy
// of the pad's state.
#pragma once

#include <SDL3/SDL_events.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/gamepads.h"
#include "platform/ranked_mutex.h"
#include "platform/sdl_subsystem.h"
#include "zub/input/input_driver.h"
#include "zub/ui/app_context.h"
#include "zub/ui/window_listener.h"

namespace zub::input::sdl {

class SDLInputDriver final : public InputDriver, private ui::WindowListener {
 public:
  ~SDLInputDriver() override { Close(); }

  X_STATUS Setup() override;
  X_RESULT GetCapabilities(uint32_t user, uint32_t flags,
                           X_INPUT_CAPABILITIES* capabilities) override;
  X_RESULT GetState(uint32_t user, X_INPUT_STATE* state) override;
  X_RESULT SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user, uint32_t flags, X_INPUT_KEYSTROKE* keystroke) override;
  void OnWindowAvailable(ui::Window* window) override;

 private:
  using StateMutex = platform::RankedMutex<std::mutex>;

  struct ControllerSlot {
    SDL_Gamepad* gamepad = nullptr;  // null while the slot is empty
    SDL_JoystickID id = 0;
    XINPUT_STATE state{};
    bool changed = false;     // since the last report
    bool was_active = false;  // at the last report
    platform::KeystrokeRepeatState keystrokes;
  };

  void StartSdl();
  void OnClosing(ui::UIEvent&) override { Close(); }
  void Close();

  void QueueControllerUpdate();
  static bool SDLEventWatch(void* driver, SDL_Event* event);
  void EnqueueEvent(const SDL_Event& event);

  // Answers with the state lock held, for the rest of the guest's question.
  [[nodiscard]] std::unique_lock<StateMutex> ProcessQueuedEvents();
  void HandleControllerEventLocked(const SDL_Event& event);
  void OnControllerDeviceAddedLocked(SDL_JoystickID id);
  void OnControllerDeviceRemovedLocked(SDL_JoystickID id);
  void OnControllerDeviceAxisChangedLocked(const SDL_GamepadAxisEvent& event);
  void OnControllerDeviceButtonChangedLocked(const SDL_GamepadButtonEvent& event);
  ControllerSlot* FindControllerSlotLocked(SDL_JoystickID id);
  ControllerSlot* GetControllerSlotLocked(uint32_t user);

  // The UI thread's.
  ui::Window* window_ = nullptr;
  std::optional<platform::SdlSubsystem> events_subsystem_;
  std::optional<platform::SdlSubsystem> gamepad_subsystem_;

  std::atomic<ui::WindowedAppContext*> app_context_ = nullptr;  // while SDL runs
  // An update may run when the driver is gone.
  const std::shared_ptr<std::atomic<bool>> update_queued_ =
      std::make_shared<std::atomic<bool>>(false);
  std::atomic<int32_t> watched_events_ = 0;

  StateMutex state_mutex_{12, "the pads' driver's"};
  std::array<ControllerSlot, XUSER_MAX_COUNT> slots_;
  std::vector<SDL_Event> taken_events_;

  std::mutex queue_mutex_;  // a leaf: SDL calls the watch under locks of its own
  std::vector<SDL_Event> pending_events_;
};

}  // namespace zub::input::sdl
