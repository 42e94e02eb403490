// What Winsock has beside its sockets: its start, the last error, and events, which are the
// kernel's.

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "guest_objects.h"
#include "platform/sockets.h"
#include "xam_net.h"
#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/status_conversion.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::kernel::xam {
namespace {

using system::KernelState;
using system::XThread;

// The guest reads this layout directly, so its numbers are big-endian. The texts end at offset
// 390, the two short numbers at 394, and two bytes of padding bring vendor_information to 396,
// which makes 400.
struct GuestWsaData {
  be_u16 version;
  be_u16 highest_version;
  char description[257];
  char status[129];
  be_u16 most_sockets;
  be_u16 longest_datagram;
  be_u32 vendor_information;
};
static_assert(sizeof(GuestWsaData) == 400);

// Its last byte stays the guest's.
template <size_t kSize>
void WriteText(char (&field)[kSize], std::string_view text) {
  // Zeros go in first, so a shorter text ends in them. For description, 256 bytes are written and
  // the byte at index 256 keeps what the guest had there.
  std::fill_n(field, kSize - 1, '\0');
  text.copy(field, kSize - 1);
}

// The answer of the calls on events.
bool Succeeded(X_STATUS status) {
  // A success leaves the thread's last error as an earlier call set it.
  if (XFailed(status)) XThread::SetCurrentLastError(xboxkrnl::yvRtlNtStatusToDosError(status));
  return XSucceeded(status);
}

}  // namespace

// Sets the calling thread's last error and returns the failure value, so a caller can refuse in
// one return statement.
int32_t SocketError(uint32_t error) {
  XThread::SetCurrentLastError(error);
  return kSocketError;
}

uint32_t NetDll_WSAStartup_entry(uint32_t, uint16_t version, MappedPtr<GuestWsaData> data) {
  platform::SocketLibrary library{};
  const DWORD result = platform::StartSockets(version, library);
  // The sockets are started before this check, so a title that passes no record still has them. A
  // failed start fills the record too, from a library that began as zeros.
  if (!data) return result;
  data->version = library.version;
  data->highest_version = library.highest_version;
  WriteText(data->description, library.description);
  WriteText(data->status, library.status);
  data->most_sockets = library.most_sockets;
  data->longest_datagram = library.longest_datagram;
  return result;
}
ZUB_EXPORT(NetDll_WSAStartup);

uint32_t NetDll_WSAGetLastError_entry() { return XThread::CurrentLastError(); }
ZUB_EXPORT(NetDll_WSAGetLastError);

void NetDll_WSASetLastError_entry(uint32_t error) { XThread::SetCurrentLastError(error); }
ZUB_EXPORT(NetDll_WSASetLastError);

// The result is a handle of the kernel's object table, which is why the calls below can pass it
// unchanged to the kernel's event functions.
uint32_t NetDll_WSACreateEvent_entry() {
  const auto event = system::NewObject<system::XEvent>(KernelState::Shared());
  event->SetupNew(true, false);
  event->PublishHandle();
  return event->handle();
}
ZUB_EXPORT(NetDll_WSACreateEvent);

bool NetDll_WSACloseEvent_entry(uint32_t event) {
  // A handle that leads to no event is refused here, before a reference is dropped from some other
  // kind of object.
  if (!ObjectOfHandle<system::XEvent>(event)) return Succeeded(X_STATUS_INVALID_HANDLE);
  return Succeeded(KernelState::Shared()->object_table()->DropHandleReference(event));
}
ZUB_EXPORT(NetDll_WSACloseEvent);

bool NetDll_WSAResetEvent_entry(uint32_t event) {
  return Succeeded(xboxkrnl::NtClearEventImpl(event));
}
ZUB_EXPORT(NetDll_WSAResetEvent);

bool NetDll_WSASetEvent_entry(uint32_t event) {
  return Succeeded(xboxkrnl::NtSetEventImpl(event, nullptr));
}
ZUB_EXPORT(NetDll_WSASetEvent);

// The kernel's results are Winsock's: the event's index, or the codes of a time-out and of a call.
int32_t NetDll_WSAWaitForMultipleEvents_entry(uint32_t count, MappedPtr<be_u32> events,
                                              bool wait_all, uint32_t timeout_millis,
                                              uint32_t alertable) {
  constexpr uint32_t kMostEvents = 64;
  constexpr uint32_t kUserMode = 1;
  // 64 events pass; 65 set the last error and never reach the kernel.
  if (count > kMostEvents) return SocketError(X_ERROR_INVALID_PARAMETER);
  // The kernel counts in units of 100 ns, and a negative time is relative to now: 250 ms become
  // -2,500,000. The widening comes before the multiplication, whose product may not fit 32 bits.
  const int64_t timeout = int64_t{timeout_millis} * -10'000;
  // A null time-out waits without limit, so INFINITE must not go through the conversion above.
  const X_STATUS status = xboxkrnl::NtWaitForMultipleObjectsExImpl(
      count, events.get(), wait_all ? system::XObject::kWaitAll : system::XObject::kWaitAny,
      kUserMode, alertable, timeout_millis == INFINITE ? nullptr : &timeout);
  return Succeeded(status) ? status : kSocketError;
}
ZUB_EXPORT(NetDll_WSAWaitForMultipleEvents);

}  // namespace zub::kernel::xam
