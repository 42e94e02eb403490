// The system library's sockets, in the manner of Winsock.
//
// Every call is answered at once, an overlapped one too. One that fails answers -1 and leaves the
// reason as the guest thread's last error.

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "guest_memory.h"
#include "guest_objects.h"
#include "platform/error.h"
#include "platform/sockets.h"
#include "xam_net.h"
#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/core/clock.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/status_conversion.h"
#include "zub/net/socket.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::kernel::xam {
namespace {

using memory::PageAccess;
using platform::SocketAddress;
using platform::SocketEvent;
using system::KernelState;
using system::object_ref;
using system::XSocket;
using system::XThread;

struct GuestSockAddrIn {
  be_u16 family;
  be_u16 port;
  be_u32 address;
  uint8_t zero[8];
};
static_assert(sizeof(GuestSockAddrIn) == 16);

struct GuestWsaBuf {
  be_u32 length;
  be_u32 data;
};

struct GuestFdSet {
  static constexpr uint32_t kCapacity = 64;
  static constexpr uint32_t kEnd = 0xFFFFFFFF;

  std::span<const be_u32> handles() const {
    return {sockets, std::min<uint32_t>(count, kCapacity)};
  }
  bool Contains(uint32_t handle) const {
    return std::ranges::count(handles(), handle, &be_u32::value);
  }

  be_u32 count;
  be_u32 sockets[kCapacity];
};
static_assert(sizeof(GuestFdSet) == 260);

struct GuestTimeval {
  be_s32 seconds;
  be_s32 microseconds;
};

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

struct GuestWsaOverlapped {
  be_u32 result;
  be_u32 unused[3];
  be_u32 event;
};
static_assert(sizeof(GuestWsaOverlapped) == 20);

constexpr int32_t kSocketError = -1;
// For all the buffers of one call.
constexpr uint64_t kLongestScatteredMessage = 16 << 20;

int32_t Fail(uint32_t error) {
  XThread::SetCurrentLastError(error);
  return kSocketError;
}

int32_t ResultOf(int32_t host_result) {
  return host_result < 0 ? Fail(GetLastError()) : host_result;
}
int32_t ResultOf(X_STATUS status) { return XFailed(status) ? Fail(GetLastError()) : 0; }
int32_t ResultOf(const object_ref<XSocket>& socket) {
  return socket ? socket->handle() : Fail(GetLastError());
}

// The answer of the calls on events.
bool Succeeded(X_STATUS status) {
  if (XFailed(status)) XThread::SetCurrentLastError(xboxkrnl::yvRtlNtStatusToDosError(status));
  return XSucceeded(status);
}

std::optional<SocketAddress> ReadAddress(MappedPtr<GuestSockAddrIn> address, int32_t length) {
  if (!address || length < int32_t{sizeof(GuestSockAddrIn)}) return std::nullopt;
  return SocketAddress{address->family, address->port, address->address};
}

// As much as the guest has room for.
void WriteAddress(const SocketAddress& address, MappedPtr<GuestSockAddrIn> out_address,
                  MappedPtr<be_u32> length) {
  const GuestSockAddrIn record{address.family, address.port, address.address};
  const size_t room = length ? std::min<size_t>(*length, sizeof(record)) : sizeof(record);
  if (out_address) std::memcpy(out_address.get(), &record, room);
  if (length) *length = sizeof(record);
}

// Nothing when the guest has no such memory.
std::optional<std::span<uint8_t>> GuestBytes(uint32_t address, uint32_t length, PageAccess access) {
  if (!length) return std::span<uint8_t>();
  uint8_t* const bytes = address ? GuestMemory().HostRange(address, length, access) : nullptr;
  if (!bytes) return std::nullopt;
  return std::span(bytes, length);
}

// `receive` is given the buffer and answers as the socket does.
template <class Receive>
int32_t ReceiveInto(uint32_t buffer, uint32_t length, Receive receive) {
  const auto bytes = GuestBytes(buffer, length, PageAccess::kReadWrite);
  if (!bytes) return Fail(WSAEFAULT);
  const int32_t result = receive(*bytes);
  const DWORD error = GetLastError();
  if (result >= 0 || error == WSAEMSGSIZE) {
    GuestMemory().ReportWrittenRange(buffer, result >= 0 ? result : length);
  }
  return result >= 0 ? result : Fail(error);
}

// The guest's buffers of one message, and room for all of it in one piece.
class ScatteredMessage {
 public:
  // Answers 0 or an error code.
  uint32_t Open(MappedPtr<GuestWsaBuf> buffers, uint32_t count, PageAccess access) {
    if (!buffers) return WSAEFAULT;
    pieces_.clear();
    uint64_t size = 0;
    for (const GuestWsaBuf buffer : std::span(buffers.get(), count)) {
      size += buffer.length;
      if (size > kLongestScatteredMessage) return WSAEMSGSIZE;
      const auto bytes = GuestBytes(buffer.data, buffer.length, access);
      if (!bytes) return WSAEFAULT;
      pieces_.push_back({buffer.data, *bytes});
    }
    if (room_.size() < size) room_.resize(size);
    whole_ = std::span(room_).first(size);
    return 0;
  }

  std::span<uint8_t> whole() const { return whole_; }

  void Gather() const {
    auto end = whole_.begin();
    for (const Piece& piece : pieces_) end = std::ranges::copy(piece.bytes, end).out;
  }

  void Scatter(size_t size) const {
    std::span<const uint8_t> rest = whole_.first(size);
    for (const Piece& piece : pieces_) {
      const size_t length = std::min(rest.size(), piece.bytes.size());
      std::copy_n(rest.begin(), length, piece.bytes.begin());
      GuestMemory().ReportWrittenRange(piece.address, length);
      rest = rest.subspan(length);
    }
  }

 private:
  struct Piece {
    uint32_t address;
    std::span<uint8_t> bytes;
  };

  std::vector<Piece> pieces_;
  std::vector<uint8_t> room_;
  std::span<uint8_t> whole_;
};

// Kept, so that no call allocates.
thread_local ScatteredMessage scattered_message;

// The sockets of one select, each held until it returns.
class Selection {
 public:
  // Handles that name no socket are left out.
  Selection(MappedPtr<GuestFdSet> readable, MappedPtr<GuestFdSet> writable,
            MappedPtr<GuestFdSet> failed)
      : sets_{readable.get(), writable.get(), failed.get()} {
    for (const auto event :
         {SocketEvent::kReadable, SocketEvent::kWritable, SocketEvent::kException}) {
      if (!SetOf(event)) continue;
      for (const uint32_t handle : SetOf(event)->handles()) {
        if (handle == GuestFdSet::kEnd) break;
        sockets_[count_] = ObjectOfHandle<XSocket>(handle);
        if (!sockets_[count_]) continue;
        watches_[count_] = {&sockets_[count_]->host_socket(), event, false};
        ++count_;
      }
    }
  }

  bool FindQueuedPackets() {
    bool found = false;
    for (size_t i = 0; i < count_ && watches_[i].event == SocketEvent::kReadable; ++i) {
      if (sockets_[i]->HasQueuedPackets()) found = watches_[i].has_happened = true;
    }
    return found;
  }

  bool Wait(std::optional<std::chrono::microseconds> timeout) {
    return platform::WaitForSockets(std::span(watches_).first(count_), timeout);
  }

  // Leaves the sockets that are ready in their sets. One that a set has twice counts once.
  int32_t Report() {
    for (GuestFdSet* set : sets_) {
      if (set) set->count = 0;
    }
    int32_t ready = 0;
    for (size_t i = 0; i < count_; ++i) {
      if (!watches_[i].has_happened) continue;
      GuestFdSet& set = *SetOf(watches_[i].event);
      const size_t listed = set.handles().size();
      if (listed == GuestFdSet::kCapacity) continue;  // the guest gave one set for two
      ready += !set.Contains(sockets_[i]->handle());
      set.sockets[listed] = sockets_[i]->handle();
      set.count = listed + 1;
    }
    return ready;
  }

 private:
  GuestFdSet* SetOf(SocketEvent event) const { return sets_[static_cast<size_t>(event)]; }

  const std::array<GuestFdSet*, 3> sets_;
  size_t count_ = 0;
  std::array<object_ref<XSocket>, platform::kMostSocketWatches> sockets_;
  std::array<platform::SocketWatch, platform::kMostSocketWatches> watches_;
};

std::optional<std::chrono::microseconds> HostTimeout(MappedPtr<GuestTimeval> timeout) {
  if (!timeout) return std::nullopt;
  int32_t seconds = timeout->seconds;
  int32_t microseconds = timeout->microseconds;
  GuestClock::ScaleTimeval(&seconds, &microseconds);
  return std::chrono::seconds(static_cast<uint32_t>(seconds)) +
         std::chrono::microseconds(static_cast<uint32_t>(microseconds));
}

// Its last byte stays the guest's.
template <size_t kSize>
void WriteText(char (&field)[kSize], std::string_view text) {
  std::fill_n(field, kSize - 1, '\0');
  text.copy(field, kSize - 1);
}

}  // namespace

uint32_t NetDll_WSAStartup_entry(uint32_t, uint16_t version, MappedPtr<GuestWsaData> data) {
  platform::SocketLibrary library{};
  const DWORD result = platform::StartSockets(version, library);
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

uint32_t NetDll_WSACreateEvent_entry() {
  const auto event = system::MakeObject<system::XEvent>(KernelState::Shared());
  event->SetupNew(true, false);
  return event->handle();
}
ZUB_EXPORT(NetDll_WSACreateEvent);

bool NetDll_WSACloseEvent_entry(uint32_t event) {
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
  if (count > kMostEvents) return Fail(X_ERROR_INVALID_PARAMETER);
  const int64_t timeout = int64_t{timeout_millis} * -10'000;
  const X_STATUS status = xboxkrnl::NtWaitForMultipleObjectsExImpl(
      count, events.get(), wait_all ? system::XObject::kWaitAll : system::XObject::kWaitAny,
      kUserMode, alertable, timeout_millis == INFINITE ? nullptr : &timeout);
  return Succeeded(status) ? status : kSocketError;
}
ZUB_EXPORT(NetDll_WSAWaitForMultipleEvents);

int32_t NetDll_socket_entry(uint32_t, int32_t family, int32_t type, int32_t protocol) {
  return ResultOf(XSocket::Create(KernelState::Shared(), family, type, protocol));
}
ZUB_EXPORT(NetDll_socket);

int32_t NetDll_closesocket_entry(uint32_t, uint32_t handle) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  socket->Close();
  socket->DropHandleReference();
  return 0;
}
ZUB_EXPORT(NetDll_closesocket);

int32_t NetDll_shutdown_entry(uint32_t, uint32_t handle, int32_t how) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  return socket ? ResultOf(socket->Shutdown(how)) : Fail(WSAENOTSOCK);
}
ZUB_EXPORT(NetDll_shutdown);

// Every option is a number of at most four bytes.
int32_t NetDll_setsockopt_entry(uint32_t, uint32_t handle, int32_t level, int32_t option,
                                MappedPtr<uint8_t> value, int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  if (!value || length <= 0) return Fail(WSAEFAULT);
  uint32_t number = 0;
  for (const uint8_t byte : std::span(value.get(), std::min(length, 4))) {
    number = number << 8 | byte;
  }
  return ResultOf(socket->SetOption({level, option}, number));
}
ZUB_EXPORT(NetDll_setsockopt);

int32_t NetDll_ioctlsocket_entry(uint32_t, uint32_t handle, uint32_t command,
                                 MappedPtr<be_u32> argument) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  if (!argument) return Fail(WSAEFAULT);
  uint32_t value = *argument;
  const int32_t result = ResultOf(socket->IOControl(command, value));
  if (value != *argument) *argument = value;
  return result;
}
ZUB_EXPORT(NetDll_ioctlsocket);

int32_t NetDll_bind_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> name,
                          int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  const std::optional<SocketAddress> address = ReadAddress(name, length);
  return address ? ResultOf(socket->Bind(*address)) : Fail(WSAEFAULT);
}
ZUB_EXPORT(NetDll_bind);

int32_t NetDll_connect_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> name,
                             int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  const std::optional<SocketAddress> address = ReadAddress(name, length);
  return address ? ResultOf(socket->Connect(*address)) : Fail(WSAEFAULT);
}
ZUB_EXPORT(NetDll_connect);

int32_t NetDll_listen_entry(uint32_t, uint32_t handle, int32_t backlog) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  return socket ? ResultOf(socket->Listen(backlog)) : Fail(WSAENOTSOCK);
}
ZUB_EXPORT(NetDll_listen);

int32_t NetDll_accept_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> out_peer,
                            MappedPtr<be_u32> peer_length) {
  if (!out_peer || !peer_length) return Fail(WSAEFAULT);
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  SocketAddress peer;
  const object_ref<XSocket> accepted = socket->Accept(peer);
  if (accepted) WriteAddress(peer, out_peer, peer_length);
  return ResultOf(accepted);
}
ZUB_EXPORT(NetDll_accept);

int32_t NetDll_select_entry(uint32_t, int32_t, MappedPtr<GuestFdSet> readable,
                            MappedPtr<GuestFdSet> writable, MappedPtr<GuestFdSet> failed,
                            MappedPtr<GuestTimeval> timeout) {
  Selection selection(readable, writable, failed);
  if (selection.FindQueuedPackets()) return selection.Report();
  if (!selection.Wait(HostTimeout(timeout))) return Fail(GetLastError());
  // The bridge may have answered a probe meanwhile.
  selection.FindQueuedPackets();
  return selection.Report();
}
ZUB_EXPORT(NetDll_select);

int32_t NetDll___WSAFDIsSet_entry(uint32_t handle, MappedPtr<GuestFdSet> set) {
  return set && set->Contains(handle);
}
ZUB_EXPORT(NetDll___WSAFDIsSet);

int32_t NetDll_recv_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                          uint32_t flags) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  return ReceiveInto(buffer, length, [&](auto bytes) { return socket->Recv(bytes, flags); });
}
ZUB_EXPORT(NetDll_recv);

int32_t NetDll_recvfrom_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                              uint32_t flags, MappedPtr<GuestSockAddrIn> out_source,
                              MappedPtr<be_u32> source_length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  SocketAddress source;
  const int32_t result = ReceiveInto(
      buffer, length, [&](auto bytes) { return socket->RecvFrom(bytes, flags, source); });
  if (result >= 0) WriteAddress(source, out_source, source_length);
  return result;
}
ZUB_EXPORT(NetDll_recvfrom);

int32_t NetDll_send_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                          uint32_t flags) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  const auto data = GuestBytes(buffer, length, PageAccess::kRead);
  return data ? ResultOf(socket->Send(*data, flags)) : Fail(WSAEFAULT);
}
ZUB_EXPORT(NetDll_send);

int32_t NetDll_sendto_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                            uint32_t flags, MappedPtr<GuestSockAddrIn> name, int32_t name_length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  const auto data = GuestBytes(buffer, length, PageAccess::kRead);
  const std::optional<SocketAddress> destination = ReadAddress(name, name_length);
  if (!data || !destination) return Fail(WSAEFAULT);
  return ResultOf(socket->SendTo(*data, flags, *destination));
}
ZUB_EXPORT(NetDll_sendto);

int32_t NetDll_WSARecvFrom_entry(uint32_t, uint32_t handle, MappedPtr<GuestWsaBuf> buffers,
                                 uint32_t count, MappedPtr<be_u32> out_size,
                                 MappedPtr<be_u32> flags, MappedPtr<GuestSockAddrIn> out_source,
                                 MappedPtr<be_u32> source_length, uint32_t overlapped,
                                 uint32_t completion_routine) {
  if (overlapped || completion_routine) {
    ZUB_WARN(Krnl, "WSARecvFrom overlapped completion is not implemented yet");
  }
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  ScatteredMessage& message = scattered_message;
  if (const uint32_t error = message.Open(buffers, count, PageAccess::kReadWrite)) {
    return Fail(error);
  }

  SocketAddress source;
  const int32_t size =
      ResultOf(socket->RecvFrom(message.whole(), flags ? flags->value() : 0, source));
  if (out_size) *out_size = std::max(size, 0);
  if (size < 0) return kSocketError;
  message.Scatter(size);
  if (out_source) WriteAddress(source, out_source, source_length);
  return 0;
}
ZUB_EXPORT(NetDll_WSARecvFrom);

int32_t NetDll_WSASendTo_entry(uint32_t, uint32_t handle, MappedPtr<GuestWsaBuf> buffers,
                               uint32_t count, MappedPtr<be_u32> out_size, uint32_t flags,
                               MappedPtr<GuestSockAddrIn> name, int32_t name_length,
                               MappedPtr<GuestWsaOverlapped> overlapped) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return Fail(WSAENOTSOCK);
  const std::optional<SocketAddress> destination = ReadAddress(name, name_length);
  if (!destination) return Fail(WSAEFAULT);
  ScatteredMessage& message = scattered_message;
  if (const uint32_t error = message.Open(buffers, count, PageAccess::kRead)) return Fail(error);

  message.Gather();
  const int32_t size = ResultOf(socket->SendTo(message.whole(), flags, *destination));
  if (out_size) *out_size = std::max(size, 0);
  if (overlapped) {
    overlapped->result = size;
    SignalEventByHandle(overlapped->event);
  }
  return size < 0 ? kSocketError : 0;
}
ZUB_EXPORT(NetDll_WSASendTo);

}  // namespace zub::kernel::xam
