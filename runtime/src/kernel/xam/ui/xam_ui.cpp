// The system's own interface: a dialog over the game, or without one the default answer.
//
// The calling thread waits for the answer; for a request "Kernel Dispatch" does, and holds the
// later ones back. Titles pause between the two notifications that stand around it.

#include <algorithm>
#include <memory>

#include "guest_memory.h"
#include "xam/notifications.h"
#include "xam_dialogs.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"
#include "zub/system/content_packages.h"
#include "zub/ui/app_context.h"

// Shows the system's prompts to the title, or answers them with defaults when no dialog can be
// shown. The prompting calls check their arguments, read the guest's texts and build a function
// that writes the answer to guest memory. yvXamDispatchDialog or yvXamDispatchHeadless wraps it,
// and Dispatch runs it between two XN_SYS_UI notifications. With an overlapped address the title
// gets X_ERROR_IO_PENDING at once and the outcome through the request. Without one, the calling
// thread does the work and returns the result.
ZUB_FLAG_BOOL(headless, false, "Kernel",
              "Don't display any UI, using defaults for prompts as needed");

namespace zub::kernel::xam {
namespace {

using system::KernelState;

// A tenth of a second, slept after the answer is there and before the UI is announced as gone.
// Headless answers wait for it too.
constexpr int64_t kLingerMicros = 100'000;
constexpr uint32_t kMostButtons = 64;
// Caps what the user can type, and keeps the + 1 for the terminator from wrapping. A length of 16
// gives a maximum_length of 17 bytes, and 0xFFFFFFFF would give 0x10000, not 0.
constexpr uint32_t kLongestTypedText = 0xFFFF;

// ShowAndWait uses the runtime without testing it, so each way to a dialog has to pass this check
// first.
bool HasDrawer() {
  system::IRuntime* const runtime = KernelState::Shared()->runtime();
  return runtime && runtime->host().imgui_drawer;
}

bool ShowsDialogs() { return !FLAGS(headless) && HasDrawer(); }

void Announce(bool is_up) { KernelState::Shared()->BroadcastNotification(XN_SYS_UI, is_up); }

void AnnounceHeadless(bool is_up) {
  ZUB_DEBUG(Krnl, "yvXamDispatchHeadless: Broadcasting XN_SYS_UI = {}", is_up);
  Announce(is_up);
}

// May set the extended error of a request.
using Interaction = std::function<X_RESULT(uint32_t& extended_error)>;

// Runs `interaction` between the two announcements. In a request it runs after this function has
// returned, so the lambdas capture by value, and whatever `interaction` refers to must live that
// long.
X_RESULT Dispatch(void (*announce)(bool), Interaction interaction, uint32_t overlapped) {
  const auto up = [=] { announce(true); };
  const auto down = [=] {
    thread::SleepMicros(kLingerMicros);
    announce(false);
  };
  if (overlapped) {
    KernelState::Shared()->CompleteOverlappedDeferredEx(
        [=](uint32_t& extended_error, uint32_t&) { return interaction(extended_error); },
        overlapped, up, down);
    return X_ERROR_IO_PENDING;
  }
  up();
  // Needed for the call, then dropped: a direct caller sees only the result. The headless
  // interaction never sets it, so it must not be read here.
  uint32_t extended_error;
  const X_RESULT result = interaction(extended_error);
  down();
  return result;
}

// Cannot fail: the result is X_ERROR_SUCCESS whatever `answer` does. `answer` may run after the
// caller has returned, so it must hold its captures by value.
X_RESULT yvXamDispatchHeadless(std::function<void()> answer, uint32_t overlapped) {
  const auto interaction = [=](uint32_t&) {
    answer();
    return X_ERROR_SUCCESS;
  };
  return Dispatch(AnnounceHeadless, interaction, overlapped);
}

// Nothing when the program ends first. The dialog may outlive the thread that waits for it.
template <class Dialog>
std::optional<typename Dialog::Answer> ShowAndWait(const typename Dialog::Request& request) {
  const system::HostInterface& host = KernelState::Shared()->runtime()->host();
  // Shared with the close callback, so a dialog that closes after this function has gone still has
  // somewhere to write. For the keyboard the optionals nest: an empty outer one means no answer
  // came, an empty inner one that the user cancelled.
  const auto answer = std::make_shared<std::optional<typename Dialog::Answer>>();
  const ui::DialogCloseWaiter waiter;
  // Capturing by reference relies on the synchronous call below, which keeps these locals alive
  // while it runs on the UI thread.
  const auto show = [&] {
    const auto close_callback = [answer](const Dialog::Answer& given) { answer->emplace(given); };
    (new Dialog(host.imgui_drawer, request, close_callback))->RegisterCloseWaiter(waiter);
  };
  const bool is_shown = host.app_context && host.app_context->CallInUIThreadSynchronous(show);
  // The order matters: if nothing was shown, no dialog has registered the waiter, and it must not
  // be waited for. Even after a successful wait the answer is empty when the dialog went without
  // telling one.
  return is_shown && waiter.Wait() ? *answer : std::nullopt;
}

// `take_answer` hands it to the title, and returns the extended error.
template <class Dialog>
X_RESULT yvXamDispatchDialog(const typename Dialog::Request& request,
                             std::function<X_RESULT(const typename Dialog::Answer&)> take_answer,
                             uint32_t overlapped) {
  const auto interaction = [=](uint32_t& extended_error) {
    const auto answer = ShowAndWait<Dialog>(request);
    // The result says only whether the dialog answered; what the answer amounts to goes into the
    // extended error. A cancelled keyboard gives X_ERROR_SUCCESS with X_ERROR_CANCELLED as the
    // extended error, while a dialog that never answered gives X_ERROR_FUNCTION_FAILED in both.
    extended_error = answer ? take_answer(*answer) : X_ERROR_FUNCTION_FAILED;
    return answer ? X_ERROR_SUCCESS : X_ERROR_FUNCTION_FAILED;
  };
  return Dispatch(Announce, interaction, overlapped);
}

}  // namespace

bool XamIsUIActive_entry() { return HasOpenXamDialog(); }
ZUB_EXPORT(XamIsUIActive);

X_RESULT XamShowMessageBoxUI_entry(uint32_t user_index, MappedPtr<be_u16> title,
                                   MappedPtr<be_u16> text, uint32_t button_count, uint32_t buttons,
                                   uint32_t active_button, uint32_t flags,
                                   MappedPtr<be_u32> out_button, uint32_t overlapped) {
  ZUB_DEBUG(Krnl,
            "XamShowMessageBoxUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, "
            "{:08X})",
            user_index, title.guest_address(), text.guest_address(), button_count, buttons,
            active_button, flags, out_button.guest_address(), overlapped);
  // An array of guest addresses, one for each label. A size other than the one asked for means
  // that the array cannot be used, and the call is refused.
  const auto labels = GuestArray<const be_u32>(buttons, button_count);
  // Without a button nobody could close the box.
  if (!button_count || button_count > kMostButtons || labels.size() != button_count) {
    return X_ERROR_INVALID_PARAMETER;
  }
  // Shared by the dialog and the headless answer. The title may pass no `out_button`, and then the
  // choice is lost but the call still succeeds.
  const auto take_answer = [=](uint32_t button) {
    if (out_button) *out_button = button;
    return X_ERROR_SUCCESS;
  };
  if (!ShowsDialogs()) {
    return yvXamDispatchHeadless([=] { take_answer(active_button); }, overlapped);
  }

  // The texts are read here, before anything is deferred, because the title may reuse its memory
  // once the call has returned.
  MessageBoxDialog::Request request = {.title = ReadWideText(title.get()),
                                       .text = ReadWideText(text.get()),
                                       .active_button = active_button};
  for (const uint32_t label : labels) {
    request.buttons.push_back(ReadWideText(GuestPointer<const be_u16>(label)));
  }
  return yvXamDispatchDialog<MessageBoxDialog>(request, take_answer, overlapped);
}
ZUB_EXPORT(XamShowMessageBoxUI);

// That the user has cancelled shows only in the extended error of a request.
X_RESULT XamShowKeyboardUI_entry(uint32_t user_index, uint32_t flags,
                                 MappedPtr<be_u16> default_text, MappedPtr<be_u16> title,
                                 MappedPtr<be_u16> description, uint32_t buffer_address,
                                 uint32_t length, uint32_t overlapped) {
  ZUB_DEBUG(Krnl,
            "XamShowKeyboardUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
            user_index, flags, default_text.guest_address(), title.guest_address(),
            description.guest_address(), buffer_address, length, overlapped);
  // `length` counts 16-bit units, not bytes.
  const auto buffer = GuestArray<be_u16>(buffer_address, length);
  if (!buffer_address || buffer.size() != length) return X_ERROR_INVALID_PARAMETER;

  if (!ShowsDialogs()) {
    // The default text is read now and kept in the lambda, while `buffer` still refers to guest
    // memory and is written when the answer is due.
    const auto take_default = [=, text = ReadWideUnits(default_text.get())] {
      if (!default_text) std::ranges::fill(buffer, 0);
      WriteWideText(buffer, text);
    };
    return yvXamDispatchHeadless(take_default, overlapped);
  }
  const auto take_answer = [=](const KeyboardInputDialog::Answer& text) {
    // Leaves the title's buffer as it was.
    if (!text) return X_ERROR_CANCELLED;
    // Clears the whole buffer first, so that nothing of a longer earlier text remains behind a
    // shorter answer.
    std::ranges::fill(buffer, 0);
    WriteWideText(buffer, ToWideUnits(*text));
    return X_ERROR_SUCCESS;
  };
  return yvXamDispatchDialog<KeyboardInputDialog>(
      {.title = ReadWideText(title.get()),
       .description = ReadWideText(description.get()),
       .default_text = ReadWideText(default_text.get()),
       .maximum_length = std::min(length, kLongestTypedText) + 1},
      take_answer, overlapped);
}
ZUB_EXPORT(XamShowKeyboardUI);

// There is only one device to save on.
X_RESULT XamShowDeviceSelectorUI_entry(uint32_t user_index, uint32_t content_type, uint32_t flags,
                                       uint32_t needed_bytes, MappedPtr<be_u32> out_device_id,
                                       uint32_t overlapped) {
  ZUB_DEBUG(Krnl, "XamShowDeviceSelectorUI({:08X}, {:08X}, {:08X}, {:016X}, {:08X}, {:08X})",
            user_index, content_type, flags, needed_bytes, out_device_id.guest_address(),
            overlapped);
  const auto choose = [=] {
    if (out_device_id) *out_device_id = system::xam::kHardDiskDeviceId;
  };
  // Takes the headless way whatever the flag says. The title still sees the UI come and go.
  return yvXamDispatchHeadless(choose, overlapped);
}
ZUB_EXPORT(XamShowDeviceSelectorUI);

void XamShowDirtyDiscErrorUI_entry(uint32_t user_index) {
  ZUB_ERROR(Krnl, "XamShowDirtyDiscErrorUI called! user_index={}", user_index);
  ZUB_ERROR(Krnl, "This indicates a disc/file read error - check that all game files exist");
  if (HasDrawer()) {
    // With 0 for the request the calling thread waits until the box is closed. Otherwise the
    // process would be left below before the user could read it.
    yvXamDispatchDialog<MessageBoxDialog>(
        {.title = "Disc Read Error",
         .text = "There's been an issue reading content from the game disc.\n"
                 "This is likely caused by bad or unimplemented file IO calls.",
         .buttons = {"OK"},
         .active_button = 0},
        [](uint32_t) { return X_ERROR_SUCCESS; }, 0);
  } else {
    ZUB_ERROR(Krnl, "===========================================");
    ZUB_ERROR(Krnl, "FATAL: Disc Read Error (no UI to display)");
    ZUB_ERROR(Krnl, "Check that all game content files are present");
    ZUB_ERROR(Krnl, "Missing files or bad mounts cause this error");
    ZUB_ERROR(Krnl, "===========================================");
  }
  KernelState::Shared()->LeaveProcessFromTitle(1);
}
ZUB_EXPORT(XamShowDirtyDiscErrorUI);

X_RESULT XamShowMessageBoxUIEx_entry() {
  static Once once;
  if (once.Take()) ZUB_WARN(Krnl, "[STUB] XamShowMessageBoxUIEx - not implemented");
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamShowMessageBoxUIEx);

}  // namespace zub::kernel::xam
