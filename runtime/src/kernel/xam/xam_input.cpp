// The guest's questions to its controllers.

#include "xam/users.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/input_system.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xam {
namespace {

// Passes a title's controller calls on to the runtime's input system, once pointers, device kinds
// and user number have been sorted out. InputSystemFor finds the input system or gives null, which
// the exports answer with X_ERROR_DEVICE_NOT_CONNECTED, and UserOf then maps "any user" to the
// signed-in one. XamUserGetDeviceContext answers by itself, from the user number alone.
constexpr int32_t kDeviceNotConnected = static_cast<int32_t>(0x8007048F);
constexpr uint32_t kPadOrKeyboard = X_INPUT_FLAG_GAMEPAD | X_INPUT_FLAG_KEYBOARD;

// Any user is the signed-in one. Flags may stand above the number that means so.
uint32_t UserOf(uint32_t user, uint32_t flags) {
  // Only the low byte is compared with kAnyUser, but a number that does not match is returned
  // whole, upper bits included.
  return (user & 0xFF) == kAnyUser || (flags & X_INPUT_FLAG_ANY_USER) ? kSignedInUser : user;
}

// Null when there is none, or when the flags ask for other kinds of device than `known`.
system::IInputSystem* InputSystemFor(uint32_t flags, uint32_t known) {
  const system::IRuntime* const runtime = system::KernelState::Shared()->runtime();
  // Leaves the device kinds that were asked for and are not in `known`. With the gamepad alone
  // known, a keyboard flag remains and gives null; flags that name no kind pass.
  if (!runtime || (flags & X_INPUT_FLAG_DEVICE_KINDS & ~known)) return nullptr;
  return runtime->input_system();
}

}  // namespace

X_RESULT XamInputGetCapabilitiesEx_entry(uint32_t, uint32_t user, uint32_t flags,
                                         MappedPtr<X_INPUT_CAPABILITIES> capabilities) {
  if (!capabilities) return X_ERROR_BAD_ARGUMENTS;
  system::IInputSystem* const input = InputSystemFor(flags, kPadOrKeyboard);
  if (!input) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The flags go on unchanged, the any-user bit included, although the user is already settled
  // here.
  return input->GetCapabilities(UserOf(user, flags), flags, capabilities.get());
}
ZUB_EXPORT(XamInputGetCapabilitiesEx);

X_RESULT XamInputGetCapabilities_entry(uint32_t user, uint32_t flags,
                                       MappedPtr<X_INPUT_CAPABILITIES> capabilities) {
  ZUB_TRACE(Krnl, "[XAM] XamInputGetCapabilities called: user={}, flags=0x{:X}", user, flags);
  return XamInputGetCapabilitiesEx_entry(0, user, flags, capabilities);
}
ZUB_EXPORT(XamInputGetCapabilities);

X_RESULT XamInputGetState_entry(uint32_t user, uint32_t flags, MappedPtr<X_INPUT_STATE> state) {
  // The counter is static, so all users share it and it lasts from call to call. It keeps an
  // export that titles poll from flooding the log.
  if (static LogCounter<5> calls; calls.Next()) {
    ZUB_TRACE(Krnl, "[XAM] XamInputGetState called: user={}, flags=0x{:X}", user, flags);
  }
  // Only pads have a state to read: a request that names the keyboard is answered as not
  // connected.
  system::IInputSystem* const input = InputSystemFor(flags, X_INPUT_FLAG_GAMEPAD);
  if (!input) return X_ERROR_DEVICE_NOT_CONNECTED;
  return input->GetState(UserOf(user, flags), state.get());
}
ZUB_EXPORT(XamInputGetState);

X_RESULT XamInputSetState_entry(uint32_t user, uint32_t, MappedPtr<X_INPUT_VIBRATION> vibration) {
  if (!vibration) return X_ERROR_BAD_ARGUMENTS;
  // With no flags the test of device kinds cannot fail, so null here means that there is no
  // runtime or no input system.
  system::IInputSystem* const input = InputSystemFor(0, 0);
  if (!input) return X_ERROR_DEVICE_NOT_CONNECTED;
  return input->SetState(UserOf(user, 0), vibration.get());
}
ZUB_EXPORT(XamInputSetState);

X_RESULT XamInputGetKeystroke_entry(uint32_t user, uint32_t flags,
                                    MappedPtr<X_INPUT_KEYSTROKE> keystroke) {
  if (!keystroke) return X_ERROR_BAD_ARGUMENTS;
  system::IInputSystem* const input = InputSystemFor(flags, kPadOrKeyboard);
  if (!input) return X_ERROR_DEVICE_NOT_CONNECTED;
  return input->GetKeystroke(UserOf(user, flags), flags, keystroke.get());
}
ZUB_EXPORT(XamInputGetKeystroke);

// Tells whose keystroke it is, too.
X_RESULT XamInputGetKeystrokeEx_entry(MappedPtr<be_u32> user, uint32_t flags,
                                      MappedPtr<X_INPUT_KEYSTROKE> keystroke) {
  if (!user) return X_ERROR_BAD_ARGUMENTS;
  // `user` is both question and answer: it is read here and overwritten below only on success. A
  // null keystroke is refused inside this call, so the next line never reads through one.
  const X_RESULT result = XamInputGetKeystroke_entry(*user, flags, keystroke);
  if (result == X_ERROR_SUCCESS) *user = keystroke->user_index;
  return result;
}
ZUB_EXPORT(XamInputGetKeystrokeEx);

// Only the signed-in user has a device.
int32_t XamUserGetDeviceContext_entry(uint32_t user, uint32_t, MappedPtr<be_u32> context) {
  // Cleared before the user is looked at, so the title finds 0 here even when the call fails.
  if (context) *context = 0;
  return UserOf(user, 0) == kSignedInUser ? 0 : kDeviceNotConnected;
}
ZUB_EXPORT(XamUserGetDeviceContext);

}  // namespace zub::kernel::xam
