/*
 * Turns SDL's pad events into the state of up to four guest users. The watch appends raw events to
 * one vector under the queue lock. A guest call later swaps them out under the state lock, folds
 * them into the slots and keeps that lock until its answer is written. Pads coming and going take
 * the same route, so the slots change only under the state lock. Nothing arrives before a window
 * is offered, and closing that window, or destroying the driver, undoes the start.
 */
#include "sdl/sdl_input_driver.h"

#include <SDL3/SDL_init.h>
#include <SDL3/SDL_version.h>

#include <algorithm>
#include <filesystem>
#include <span>

#include "guest_records.h"
#include "zub/core/clock.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/input/input_system.h"
#include "zub/ui/window.h"

ZUB_FLAG_STRING(hid_mappings_file, "gamecontrollerdb.txt", "Input",
                "Path to SDL gamecontroller mappings file")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::input::sdl {
namespace {

// The events of joysticks and pads.
constexpr uint32_t kFirstPadEvent = 0x600;
constexpr uint32_t kLastPadEvent = 0x6FF;
constexpr int32_t kEventsBetweenFlushes = 64;

// A missing or unreadable file is only logged, and the driver goes on without its mappings. The
// error code overload keeps the existence check from throwing.
void LoadMappings() {
  const std::string file = cvar::GetFlagString("hid_mappings_file");
  if (file.empty()) return;
  if (std::error_code error; !std::filesystem::exists(filesystem::PathFromUtf8(file), error)) {
    ZUB_WARN(Core, "SDL GameControllerDB: file '{}' does not exist.", file);
    return;
  }
  const int count = SDL_AddGamepadMappingsFromFile(file.c_str());
  if (count < 0) {
    ZUB_ERROR(Core, "SDL GameControllerDB: error loading file '{}': {}.", file, count);
  } else {
    ZUB_INFO(Core, "SDL GameControllerDB: loaded {} mappings.", count);
  }
}

}  // namespace

X_STATUS SDLInputDriver::Setup() {
  ZUB_INFO(Core, "SDL: Using version {}.{}.{}", SDL_MAJOR_VERSION, SDL_MINOR_VERSION,
           SDL_MICRO_VERSION);
  return X_STATUS_SUCCESS;
}

void SDLInputDriver::OnWindowAvailable(ui::Window* window) {
  // Only the first window is used. Another is ignored until Close has cleared the pointer.
  if (!window || window_) return;
  window_ = window;
  window->AttachListener(this);
  // The call waits, so SDL has been started, or has failed to, when this returns.
  window->app_context()->CallInUIThreadSynchronous([this] { StartSdl(); });
}

// Each failure returns before app_context_ is set. That pointer stays null then, so no pumps are
// asked for and guest calls find empty slots.
void SDLInputDriver::StartSdl() {
  if (!events_subsystem_.emplace(SDL_INIT_EVENTS).is_running()) {
    ZUB_ERROR(Core, "SDL: Failed to init events subsystem: {}", SDL_GetError());
    return;
  }
  pending_events_.reserve(kEventsBetweenFlushes);
  taken_events_.reserve(kEventsBetweenFlushes);
  // The watch comes before the subsystem, which announces pads that are there already at once.
  SDL_AddEventWatch(SDLEventWatch, this);
  if (!gamepad_subsystem_.emplace(SDL_INIT_GAMEPAD).is_running()) {
    ZUB_ERROR(Core, "SDL: Failed to init gamecontroller subsystem: {}", SDL_GetError());
    return;
  }
  LoadMappings();
  app_context_ = window_->app_context();
  ZUB_INFO(Core, "SDL input driver initialized successfully");
}

// Runs when the window closes and again from the destructor, where the null window makes it do
// nothing. The watch goes first so that no new events come in. Pads are closed under the state
// lock, so no guest call is using one, and before the subsystem they belong to is shut down.
void SDLInputDriver::Close() {
  if (!window_) return;
  ui::Window* const window = std::exchange(window_, nullptr);
  window->DetachListener(this);
  app_context_ = nullptr;
  SDL_RemoveEventWatch(SDLEventWatch, this);

  const auto lock = ProcessQueuedEvents();
  for (ControllerSlot& slot : slots_) {
    if (slot.gamepad) platform::CloseGamepad(slot.gamepad);
    slot = {};
  }
  gamepad_subsystem_.reset();
  events_subsystem_.reset();
}

// The guest's questions.

X_RESULT SDLInputDriver::GetCapabilities(uint32_t user, uint32_t,
                                         X_INPUT_CAPABILITIES* capabilities) {
  // This check also guards the slot lookup below, which does not test its index.
  if (user >= slots_.size()) return X_ERROR_BAD_ARGUMENTS;
  QueueControllerUpdate();
  const auto lock = ProcessQueuedEvents();
  const ControllerSlot* const slot = GetControllerSlotLocked(user);
  if (!slot) return X_ERROR_DEVICE_NOT_CONNECTED;
  *capabilities = ToGuest(platform::GamepadCapabilities(slot->gamepad));
  if (FLAGS(guide_button)) capabilities->gamepad.buttons |= XINPUT_GAMEPAD_GUIDE;
  return X_ERROR_SUCCESS;
}

X_RESULT SDLInputDriver::GetState(uint32_t user, X_INPUT_STATE* state) {
  if (user >= slots_.size()) return X_ERROR_BAD_ARGUMENTS;
  const bool active = IsInputActive();
  if (active) QueueControllerUpdate();
  const auto lock = ProcessQueuedEvents();
  ControllerSlot* const slot = GetControllerSlotLocked(user);
  if (!slot) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The packet number tells the title that something changed. If it is 7 when input becomes
  // inactive, the next poll gives 8 with an empty pad, further inactive polls stay at 8, and the
  // return of input gives 9 with the real state. Changes made meanwhile are still applied to the
  // slot, so a button let go in between is not reported as held.
  if (active != slot->was_active || (active && slot->changed)) {
    ++slot->state.dwPacketNumber;
    slot->was_active = active;
    slot->changed = false;
  }
  *state = ToGuest(slot->state);
  if (!active) state->gamepad = {};
  return X_ERROR_SUCCESS;
}

X_RESULT SDLInputDriver::SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) {
  if (user >= slots_.size()) return X_ERROR_BAD_ARGUMENTS;
  QueueControllerUpdate();
  const auto lock = ProcessQueuedEvents();
  const ControllerSlot* const slot = GetControllerSlotLocked(user);
  if (!slot) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The state lock is still held here, so the pad cannot be closed during the call.
  const bool rumbles = platform::RumbleGamepad(
      slot->gamepad, {vibration->left_motor_speed, vibration->right_motor_speed});
  return rumbles ? X_ERROR_SUCCESS : X_ERROR_FUNCTION_FAILED;
}

X_RESULT SDLInputDriver::GetKeystroke(uint32_t user, uint32_t, X_INPUT_KEYSTROKE* keystroke) {
  const bool any_user = user == XUSER_INDEX_ANY;
  if (!any_user && user >= slots_.size()) return X_ERROR_BAD_ARGUMENTS;
  const bool active = IsInputActive();
  if (active) QueueControllerUpdate();
  const auto lock = ProcessQueuedEvents();
  if (!any_user && !GetControllerSlotLocked(user)) return X_ERROR_DEVICE_NOT_CONNECTED;
  // For any user, the lowest slot with a keystroke answers, and later slots are not asked in this
  // call.
  for (uint8_t each = 0; each < slots_.size(); ++each) {
    ControllerSlot* const slot = GetControllerSlotLocked(each);
    if (!slot || (!any_user && each != user)) continue;
    // While input is inactive the slot is given an empty pad, so buttons that are really held do
    // not count.
    if (const auto next = slot->keystrokes.Next(active ? slot->state.Gamepad : XINPUT_GAMEPAD{},
                                                each, GuestClock::ReadGuestUptimeMillis())) {
      *keystroke = ToGuest(*next);
      return X_ERROR_SUCCESS;
    }
  }
  return X_ERROR_EMPTY;
}

// From SDL to the queue.

void SDLInputDriver::QueueControllerUpdate() {
  // Copied once, because Close can clear the member between the test and the use.
  ui::WindowedAppContext* const app_context = app_context_;
  // At most one update is outstanding. The plain read spares the exchange when one is already
  // queued, and the exchange lets only one of several threads through.
  if (!app_context || *update_queued_ || update_queued_->exchange(true)) return;
  // The task holds the shared flag and not the driver, which may be gone by the time it runs. The
  // flag is cleared after the pump, so questions asked during it do not queue another.
  app_context->RunOnUIThread([queued = update_queued_] {
    SDL_PumpEvents();
    *queued = false;
  });
}

bool SDLInputDriver::SDLEventWatch(void* driver, SDL_Event* event) {
  if (event->type >= kFirstPadEvent && event->type <= kLastPadEvent) {
    static_cast<SDLInputDriver*>(driver)->EnqueueEvent(*event);
  }
  // SDL ignores what a watch returns, so this does not filter the event.
  return false;
}

void SDLInputDriver::EnqueueEvent(const SDL_Event& event) {
  // SDL keeps a copy of each event in its own queue, which nobody reads.
  if (++watched_events_ > kEventsBetweenFlushes) {
    // The 65th event since the last flush gets here, and the count starts again from 0. The flush
    // comes before the queue lock is taken, because it uses SDL's own locks and the queue lock has
    // to stay a leaf.
    SDL_FlushEvents(kFirstPadEvent, kLastPadEvent);
    watched_events_ = 0;
  }
  const std::lock_guard lock(queue_mutex_);
  pending_events_.push_back(event);
}

// From the queue to the slots.

// The events are taken under the state lock: two threads that each took some could otherwise apply
// a button's release before its press.
auto SDLInputDriver::ProcessQueuedEvents() -> std::unique_lock<StateMutex> {
  std::unique_lock state_lock(state_mutex_);
  {
    const std::lock_guard queue_lock(queue_mutex_);
    // The queue lock covers only the swap. Applying an event can open a pad, which may make SDL
    // call the watch again. Its events then go into the other vector, not the one being walked,
    // and the watch does not wait on a lock this thread holds. Swapping also keeps the storage of
    // both vectors for reuse.
    taken_events_.swap(pending_events_);
  }
  for (const SDL_Event& event : taken_events_) HandleControllerEventLocked(event);
  taken_events_.clear();
  return state_lock;
}

void SDLInputDriver::HandleControllerEventLocked(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_GAMEPAD_AXIS_MOTION:
      return OnControllerDeviceAxisChangedLocked(event.gaxis);
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
    case SDL_EVENT_GAMEPAD_BUTTON_UP:
      return OnControllerDeviceButtonChangedLocked(event.gbutton);
    case SDL_EVENT_GAMEPAD_ADDED:
      return OnControllerDeviceAddedLocked(event.gdevice.which);
    case SDL_EVENT_GAMEPAD_REMOVED:
      return OnControllerDeviceRemovedLocked(event.gdevice.which);
  }
}

void SDLInputDriver::OnControllerDeviceAddedLocked(SDL_JoystickID id) {
  // SDL may announce a pad twice.
  if (FindControllerSlotLocked(id)) return;
  // From here the pad is open, and must end up either in a slot or closed.
  SDL_Gamepad* const gamepad = SDL_OpenGamepad(id);
  if (!gamepad) return;
  const char* const name = SDL_GetGamepadName(gamepad);
  ZUB_INFO(Core,
           "SDL OnControllerDeviceAdded: \"{}\", JoystickType({}), GameControllerType({}), "
           "VendorID(0x{:04X}), ProductID(0x{:04X})",
           name ? name : "", static_cast<int>(SDL_GetJoystickType(SDL_GetGamepadJoystick(gamepad))),
           static_cast<int>(SDL_GetGamepadType(gamepad)), SDL_GetGamepadVendor(gamepad),
           SDL_GetGamepadProduct(gamepad));

  std::array<bool, XUSER_MAX_COUNT> taken;
  // A pointer becomes true when it is not null, so this marks the occupied slots.
  std::ranges::transform(slots_, taken.begin(), &ControllerSlot::gamepad);
  const std::optional<uint32_t> user = platform::ChooseGamepadUser(gamepad, taken);
  if (!user) {
    platform::CloseGamepad(gamepad);
    ZUB_WARN(Core, "SDL OnControllerDeviceAdded: Ignored. No free slots.");
    return;
  }
  // Replaces the whole slot, so nothing of an earlier pad remains. With changed set, the first
  // active poll raises the packet number from 0 to 1 even if no button was touched.
  slots_[*user] = {.gamepad = gamepad, .id = id, .changed = true};
  ZUB_INFO(Core, "SDL OnControllerDeviceAdded: Added at index {}.", *user);
}

void SDLInputDriver::OnControllerDeviceRemovedLocked(SDL_JoystickID id) {
  ControllerSlot* const slot = FindControllerSlotLocked(id);
  if (!slot) {
    ZUB_WARN(Core, "SDL OnControllerDeviceRemoved: Ignored. Unused device.");
    return;
  }
  platform::CloseGamepad(slot->gamepad);
  *slot = {};
  ZUB_INFO(Core, "SDL OnControllerDeviceRemoved: Removed at player index {}.",
           slot - slots_.data());
  // A pad that found all four slots taken may now have this one.
  int count = 0;
  // The list holds all connected pads, including those that have a slot, which the check for
  // duplicates skips. The array belongs to the caller and is freed below.
  SDL_JoystickID* const ids = SDL_GetGamepads(&count);
  for (const SDL_JoystickID other : std::span(ids, count)) OnControllerDeviceAddedLocked(other);
  SDL_free(ids);
}

void SDLInputDriver::OnControllerDeviceAxisChangedLocked(const SDL_GamepadAxisEvent& event) {
  ControllerSlot* const slot = FindControllerSlotLocked(event.which);
  // Pads without a slot are ignored, such as a fifth one.
  if (!slot) return;
  platform::StoreGamepadAxis(event.axis, event.value, &slot->state.Gamepad);
  slot->changed = true;
}

void SDLInputDriver::OnControllerDeviceButtonChangedLocked(const SDL_GamepadButtonEvent& event) {
  ControllerSlot* const slot = FindControllerSlotLocked(event.which);
  if (!slot) return;
  if (event.button >= platform::kKnownGamepadButtons) {
    ZUB_INFO(Core, "SDL HID: Unknown button was pressed: {}.", event.button);
    return;
  }
  const uint16_t bit = platform::GamepadButtonBit(event.button);
  // Only the press is dropped. The release still goes through, so a Guide button held while the
  // flag is switched off does not stay down.
  if (event.down && bit == XINPUT_GAMEPAD_GUIDE && !FLAGS(guide_button)) return;
  uint16_t& buttons = slot->state.Gamepad.wButtons;
  buttons = event.down ? buttons | bit : buttons & ~bit;
  slot->changed = true;
}

SDLInputDriver::ControllerSlot* SDLInputDriver::FindControllerSlotLocked(SDL_JoystickID id) {
  const auto slot = std::ranges::find(slots_, id, &ControllerSlot::id);
  // Empty slots have id 0, so a matching id alone does not prove that there is a pad.
  return slot != slots_.end() && slot->gamepad ? &*slot : nullptr;
}

// The index must already be in range: callers check the user or loop over the slots.
SDLInputDriver::ControllerSlot* SDLInputDriver::GetControllerSlotLocked(uint32_t user) {
  return slots_[user].gamepad ? &slots_[user] : nullptr;
}

}  // namespace zub::input::sdl
