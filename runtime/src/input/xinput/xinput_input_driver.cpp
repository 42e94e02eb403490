/*
 * Binds the XInput library's functions in Setup and answers the guest's pad calls through them,
 * converting each result to the guest's records. Setup must succeed first, since the pad methods
 * call the bound pointers directly. State, capabilities and vibration pass through one gate that
 * remembers absent pads, while keystrokes go straight to the library. Losing the input to the host
 * idles the state and holds back key presses.
 */
#include "xinput/xinput_input_driver.h"

#include "guest_records.h"
#include "platform/modules.h"
#include "zub/core/clock.h"
#include "zub/input/input_system.h"

namespace zub::input::xinput {
namespace {

// Asking for a pad that is not there makes the library search for devices.
constexpr uint64_t kAbsentPauseMs = 1100;

}  // namespace

XinputInputDriver::~XinputInputDriver() {
  constexpr X_INPUT_VIBRATION kStill{};
  // Stops the motors while the library is still loaded. After a failed Setup set_state_ may be
  // null, and the loop does not run.
  for (uint32_t user = 0; set_state_ && user < XUSER_MAX_COUNT; ++user) SetState(user, &kStill);
  if (library_) FreeLibrary(library_);
}

X_STATUS XinputInputDriver::Setup() {
  library_ = LoadLibraryW(u"xinput1_4.dll");
  if (!library_) return X_STATUS_DLL_NOT_FOUND;
  const auto bind = [&]<class Function>(Function& function, LPCSTR name) {
    function = reinterpret_cast<Function>(GetProcAddress(library_, name));
  };
  bind(get_capabilities_, "XInputGetCapabilities");
  bind(get_state_, "XInputGetState");
  // Exported by ordinal only, and optional: is_whole leaves it out, and GetState then uses the
  // plain function.
  bind(get_state_with_guide_, MAKEINTRESOURCEA(XINPUT_GET_STATE_EX_ORDINAL));
  bind(get_keystroke_, "XInputGetKeystroke");
  bind(set_state_, "XInputSetState");
  const bool is_whole = get_capabilities_ && get_state_ && get_keystroke_ && set_state_;
  return is_whole ? X_STATUS_SUCCESS : X_STATUS_PROCEDURE_NOT_FOUND;
}

template <class Ask>
X_RESULT XinputInputDriver::AskUnlessLatelyAbsent(uint32_t user, Ask ask) {
  if (user >= absent_at_ms_.size()) return X_ERROR_DEVICE_NOT_CONNECTED;
  const uint64_t absent_at = absent_at_ms_[user];
  // For a pad found absent at 5000 ms, calls up to 6099 end here and the one at 6100 asks the
  // library again.
  if (absent_at && thread::TickCountMillis() - absent_at < kAbsentPauseMs) {
    return X_ERROR_DEVICE_NOT_CONNECTED;
  }
  const X_RESULT result = ask();
  absent_at_ms_[user] = result == X_ERROR_DEVICE_NOT_CONNECTED ? thread::TickCountMillis() : 0;
  return result;
}

X_RESULT XinputInputDriver::GetCapabilities(uint32_t user, uint32_t flags,
                                            X_INPUT_CAPABILITIES* capabilities) {
  XINPUT_CAPABILITIES host;
  // The library refuses the flags that only the console knows.
  const X_RESULT result = AskUnlessLatelyAbsent(
      user, [&] { return get_capabilities_(user, flags & XINPUT_FLAG_GAMEPAD, &host); });
  if (result == X_ERROR_SUCCESS) *capabilities = ToGuest(host);
  return result;
}

X_RESULT XinputInputDriver::GetState(uint32_t user, X_INPUT_STATE* state) {
  const auto get =
      FLAGS(guide_button) && get_state_with_guide_ ? get_state_with_guide_ : get_state_;
  XINPUT_STATE host;
  const X_RESULT result = AskUnlessLatelyAbsent(user, [&] { return get(user, &host); });
  if (result != X_ERROR_SUCCESS) return result;
  const bool active = IsInputActive();
  // The exchange lets just one of several concurrent callers count a switch. With the library's
  // packet at 40, losing the input gives 41 and regaining it 42, so the guest sees a change though
  // the pad was not touched.
  if (was_active_.exchange(active) != active) ++activity_changes_;
  host.dwPacketNumber += activity_changes_;
  if (!active) host.Gamepad = {};
  *state = ToGuest(host);
  return X_ERROR_SUCCESS;
}

X_RESULT XinputInputDriver::SetState(uint32_t user, const X_INPUT_VIBRATION* vibration) {
  XINPUT_VIBRATION host = {vibration->left_motor_speed, vibration->right_motor_speed};
  return AskUnlessLatelyAbsent(user, [&] { return set_state_(user, &host); });
}

X_RESULT XinputInputDriver::GetKeystroke(uint32_t user, uint32_t, X_INPUT_KEYSTROKE* keystroke) {
  if (XINPUT_CAPABILITIES unused; user != XUSER_INDEX_ANY) {
    // A named user without a pad gets the library's error here, before any keystroke is fetched.
    if (const X_RESULT result = get_capabilities_(user, 0, &unused)) return result;
  }
  XINPUT_KEYSTROKE host;
  const X_RESULT result = get_keystroke_(user, 0, &host);
  if (result != X_ERROR_SUCCESS) return result;
  // While the host has the input, the guest still hears that a key goes up: it may have seen it
  // pressed.
  if (!IsInputActive() && (host.Flags & XINPUT_KEYSTROKE_KEYDOWN)) return X_ERROR_EMPTY;
  *keystroke = ToGuest(host);
  return X_ERROR_SUCCESS;
}

}  // namespace zub::input::xinput
