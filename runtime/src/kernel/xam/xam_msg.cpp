// Messages to the apps. Whichever way one is sent, it is answered before the export returns.

#include "guest_objects.h"
#include "xam/requests.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/status_conversion.h"
#include "zub/system/message_apps.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xam {
namespace {

using system::KernelState;
using system::XEvent;
using system::XThread;

// Carries a title's messages to the app with the given number and tells the title how its
// overlapped requests ended. The process calls return the app's answer as it is, while a start of
// an IO request sends at once and passes the answer to AnswerNow with the overlapped address.
// Waiting and cancelling work on the XOVERLAPPED in guest memory: they read its result word and
// turn to its event only while that is pending.
X_HRESULT Send(const char* sender, uint32_t app_id, uint32_t message, uint32_t buffer,
               uint32_t length) {
  const X_HRESULT result =
      KernelState::Shared()->message_apps()->Dispatch(app_id, message, buffer, length);
  if (result == X_E_NOT_FOUND) ZUB_ERROR(Krnl, "{}: app {:08X} undefined", sender, app_id);
  return result;
}

// Another thread may be completing the request.
X_RESULT ResultOf(const XOVERLAPPED& overlapped) {
  // The word lies in guest byte order, so it is loaded in one piece and swapped afterwards.
  // Acquire order keeps later reads, such as that of the length, from moving ahead of it.
  return ByteSwap(__atomic_load_n(&overlapped.result.raw, __ATOMIC_ACQUIRE));
}

// Gives a finished result at once and otherwise blocks on the request's event. A pending request
// without an event cannot be waited for and counts as incomplete.
X_RESULT AwaitResult(const XOVERLAPPED& overlapped) {
  if (const X_RESULT result = ResultOf(overlapped); result != X_ERROR_IO_PENDING) return result;
  if (!overlapped.event) return X_ERROR_IO_INCOMPLETE;
  const auto event = ObjectOfHandle<XEvent>(overlapped.event);
  if (!event) return X_ERROR_INVALID_HANDLE;
  const X_STATUS status = event->WaitForSignal(3, kUserMode, false, nullptr);
  // The result is read again, because the value tested above was still the pending one. A failed
  // wait gives its own status, converted to an error code.
  return XFailed(status) ? xboxkrnl::yvRtlNtStatusToDosError(status) : ResultOf(overlapped);
}

}  // namespace

X_HRESULT XMsgInProcessCall_entry(uint32_t app_id, uint32_t message, uint32_t buffer,
                                  uint32_t length) {
  return Send("XMsgInProcessCall", app_id, message, buffer, length);
}
ZUB_EXPORT(XMsgInProcessCall);

X_HRESULT XMsgSystemProcessCall_entry(uint32_t app_id, uint32_t message, uint32_t buffer,
                                      uint32_t length) {
  return Send("XMsgSystemProcessCall", app_id, message, buffer, length);
}
ZUB_EXPORT(XMsgSystemProcessCall);

X_HRESULT XMsgStartIORequestEx_entry(uint32_t app_id, uint32_t message, uint32_t overlapped,
                                     uint32_t buffer, uint32_t length) {
  X_HRESULT result = Send("XMsgStartIORequestEx", app_id, message, buffer, length);
  if (result == X_E_NOT_FOUND) {
    // The title gets two answers for an unknown app: X_E_INVALID_ARGUMENT as the result and
    // X_ERROR_NOT_FOUND as the thread's last error.
    XThread::SetCurrentLastError(X_ERROR_NOT_FOUND);
    result = X_E_INVALID_ARGUMENT;
  }
  result = AnswerNow(overlapped, result);
  // Tests what AnswerNow returned, not what the app said, so a pending answer also clears the last
  // error set above.
  if (result == X_S_OK || result == X_ERROR_IO_PENDING) XThread::SetCurrentLastError(0);
  return result;
}
ZUB_EXPORT(XMsgStartIORequestEx);

constexpr auto& XMsgStartIORequest_entry = XMsgStartIORequestEx_entry;
ZUB_EXPORT(XMsgStartIORequest);

// Nothing can be cancelled. The event of a complete request may have been reset long ago.
X_RESULT XMsgCancelIORequest_entry(MappedPtr<XOVERLAPPED> overlapped, bool waits) {
  // A finished request returns here without touching its event, which might otherwise block for
  // good.
  if (!overlapped || !waits || ResultOf(*overlapped) != X_ERROR_IO_PENDING) return X_ERROR_SUCCESS;
  const auto event = ObjectOfHandle<XEvent>(overlapped->event);
  // The wait is alertable, so a queued APC can end it early. The APCs are then delivered on this
  // thread, and the wait is not taken up again.
  if (event && event->WaitForSignal(0, kKernelMode, true, nullptr) == X_STATUS_USER_APC) {
    XThread::Current()->DeliverAPCs();
  }
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XMsgCancelIORequest);

X_RESULT XMsgCompleteIORequest_entry(uint32_t overlapped, X_RESULT result, uint32_t extended_error,
                                     uint32_t length) {
  if (overlapped) {
    KernelState::Shared()->CompleteOverlappedNowEx(overlapped, result, extended_error, length);
  }
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XMsgCompleteIORequest);

X_RESULT XamGetOverlappedResult_entry(MappedPtr<XOVERLAPPED> overlapped,
                                      MappedPtr<be_u32> out_length) {
  if (!overlapped) return X_ERROR_INVALID_PARAMETER;
  const X_RESULT result = AwaitResult(*overlapped);
  // The length is read after the result and only on success; otherwise the title's variable keeps
  // its value.
  if (XSucceeded(result) && out_length) *out_length = overlapped->length;
  return result;
}
ZUB_EXPORT(XamGetOverlappedResult);

}  // namespace zub::kernel::xam
