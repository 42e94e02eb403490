// The system library's sockets, in the manner of Winsock.
//
// Every call is answered at once, an overlapped one too.

#include <algorithm>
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
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/net/socket.h"

namespace zub::kernel::xam {
namespace {

using memory::PageAccess;
using platform::SocketAddress;
using system::KernelState;
using system::object_ref;
using system::XSocket;

// Gives guest code host sockets through calls shaped like Winsock's. A call finds the XSocket
// behind the guest's handle, turns guest addresses and buffers into host ones, calls the socket
// and converts the outcome, setting the guest's last error on failure. Plain receives go through
// ReceiveInto, while the WSA calls use ScatteredMessage to join the guest's buffers into one
// piece. Guest memory that a receive has filled is then reported as written. The host's last error
// has to be read before other work can replace it, which fixes the order of several steps.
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

// The unused words keep the event at offset 16, where the guest has it.
struct GuestWsaOverlapped {
  be_u32 result;
  be_u32 unused[3];
  be_u32 event;
};
static_assert(sizeof(GuestWsaOverlapped) == 20);

// For all the buffers of one call.
constexpr uint64_t kLongestScatteredMessage = 16 << 20;

// The last error belongs to the host call just made, so wrap that call directly, with nothing in
// between that could set another.
int32_t ResultOf(int32_t host_result) {
  return host_result < 0 ? SocketError(GetLastError()) : host_result;
}
int32_t ResultOf(X_STATUS status) { return XFailed(status) ? SocketError(GetLastError()) : 0; }
// A new socket is answered with its handle. A null reference means that creating or accepting it
// failed.
int32_t ResultOf(const object_ref<XSocket>& socket) {
  return socket ? socket->handle() : SocketError(GetLastError());
}

std::optional<SocketAddress> ReadAddress(MappedPtr<GuestSockAddrIn> address, int32_t length) {
  // The size is made signed so that a negative length is refused; in an unsigned comparison -1
  // would pass as a huge length. A length above 16 is accepted and the excess ignored.
  if (!address || length < int32_t{sizeof(GuestSockAddrIn)}) return std::nullopt;
  return SocketAddress{address->family, address->port, address->address};
}

// As much as the guest has room for.
void WriteAddress(const SocketAddress& address, MappedPtr<GuestSockAddrIn> out_address,
                  MappedPtr<be_u32> length) {
  // The last eight bytes have no initializer and so become zero, which is what the guest receives
  // there.
  const GuestSockAddrIn record{address.family, address.port, address.address};
  const size_t room = length ? std::min<size_t>(*length, sizeof(record)) : sizeof(record);
  if (out_address) std::memcpy(out_address.get(), &record, room);
  // The full size is reported even when less was copied: a guest with room for 8 bytes gets 8 and
  // reads back 16.
  if (length) *length = sizeof(record);
}

// Nothing when the guest has no such memory.
std::optional<std::span<uint8_t>> GuestBytes(uint32_t address, uint32_t length, PageAccess access) {
  // An empty buffer is valid whatever its address, even 0, so a send of no bytes still reaches the
  // socket.
  if (!length) return std::span<uint8_t>();
  uint8_t* const bytes = address ? GuestMemory().HostRange(address, length, access) : nullptr;
  if (!bytes) return std::nullopt;
  return std::span(bytes, length);
}

// `receive` is given the buffer and answers as the socket does.
template <class Receive>
int32_t ReceiveInto(uint32_t buffer, uint32_t length, Receive receive) {
  const auto bytes = GuestBytes(buffer, length, PageAccess::kReadWrite);
  if (!bytes) return SocketError(WSAEFAULT);
  const int32_t result = receive(*bytes);
  // Read before ReportWrite, which could replace it.
  const DWORD error = GetLastError();
  // A datagram too long for the buffer fails the call but still fills the buffer. When 600 bytes
  // arrive for a buffer of 512, 512 are reported as written and the guest gets WSAEMSGSIZE.
  if (result >= 0 || error == WSAEMSGSIZE) {
    GuestMemory().ReportWrite(GuestMemory().PhysicalAddressOf(buffer),
                              result >= 0 ? result : length);
  }
  return result >= 0 ? result : SocketError(error);
}

// The guest's buffers of one message, and room for all of it in one piece.
class ScatteredMessage {
 public:
  // Answers 0 or an error code.
  uint32_t Open(MappedPtr<GuestWsaBuf> buffers, uint32_t count, PageAccess access) {
    if (!buffers) return WSAEFAULT;
    // Clearing keeps the vector's capacity for this call.
    pieces_.clear();
    uint64_t size = 0;
    for (const GuestWsaBuf buffer : std::span(buffers.get(), count)) {
      size += buffer.length;
      // Checked for each buffer as the sum grows, before its memory is looked up. The sum has 64
      // bits, so lengths from the guest cannot wrap it. Exactly 16 MiB still passes.
      if (size > kLongestScatteredMessage) return WSAEMSGSIZE;
      const auto bytes = GuestBytes(buffer.data, buffer.length, access);
      if (!bytes) return WSAEFAULT;
      pieces_.push_back({buffer.data, *bytes});
    }
    // The room grows but does not shrink, so the view is cut to this message: after one of 1000
    // bytes, a message of 100 uses the first 100. The view is taken after the resize, which may
    // move the storage.
    if (room_.size() < size) room_.resize(size);
    whole_ = std::span(room_).first(size);
    return 0;
  }

  // Use this, Gather and Scatter only after Open has answered 0. A failed Open leaves the view of
  // the message before it.
  std::span<uint8_t> whole() const { return whole_; }

  // For sending. The view is exactly as long as the pieces together, so the copies fill it to its
  // end.
  void Gather() const {
    auto end = whole_.begin();
    for (const Piece& piece : pieces_) end = std::ranges::copy(piece.bytes, end).out;
  }

  // For receiving. The size must not exceed that of the whole view, which holds for what a socket
  // received into it.
  void Scatter(size_t size) const {
    std::span<const uint8_t> rest = whole_.first(size);
    for (const Piece& piece : pieces_) {
      // Fills the buffers in order: 150 bytes for three buffers of 100 are split into 100, 50 and
      // 0.
      const size_t length = std::min(rest.size(), piece.bytes.size());
      std::copy_n(rest.begin(), length, piece.bytes.begin());
      // Reported piece by piece, because the buffers need not be neighbours in guest memory.
      GuestMemory().ReportWrite(GuestMemory().PhysicalAddressOf(piece.address), length);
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

// Kept from call to call, so that none allocates.
thread_local ScatteredMessage scattered_message;

}  // namespace

int32_t NetDll_socket_entry(uint32_t, int32_t family, int32_t type, int32_t protocol) {
  return ResultOf(XSocket::Create(KernelState::Shared(), family, type, protocol));
}
ZUB_EXPORT(NetDll_socket);

int32_t NetDll_closesocket_entry(uint32_t, uint32_t handle) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  // The local reference keeps the object alive until the return, even after the handle's own
  // reference is dropped.
  socket->Close();
  socket->DropHandleReference();
  return 0;
}
ZUB_EXPORT(NetDll_closesocket);

int32_t NetDll_shutdown_entry(uint32_t, uint32_t handle, int32_t how) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  return socket ? ResultOf(socket->Shutdown(how)) : SocketError(WSAENOTSOCK);
}
ZUB_EXPORT(NetDll_shutdown);

// Every option is a number of at most four bytes.
int32_t NetDll_setsockopt_entry(uint32_t, uint32_t handle, int32_t level, int32_t option,
                                MappedPtr<uint8_t> value, int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  if (!value || length <= 0) return SocketError(WSAEFAULT);
  uint32_t number = 0;
  // The guest's bytes are big-endian, so the first is the highest: 00 00 01 00 becomes 256, and a
  // single byte 01 becomes 1. Bytes after the fourth are not read.
  for (const uint8_t byte : std::span(value.get(), std::min(length, 4))) {
    number = number << 8 | byte;
  }
  return ResultOf(socket->SetOption({level, option}, number));
}
ZUB_EXPORT(NetDll_setsockopt);

int32_t NetDll_ioctlsocket_entry(uint32_t, uint32_t handle, uint32_t command,
                                 MappedPtr<be_u32> argument) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  if (!argument) return SocketError(WSAEFAULT);
  // The socket works on a copy in host byte order.
  uint32_t value = *argument;
  const int32_t result = ResultOf(socket->IOControl(command, value));
  // Guest memory is written only when the value changed. The host's error has been read by then,
  // so this cannot disturb it.
  if (value != *argument) *argument = value;
  return result;
}
ZUB_EXPORT(NetDll_ioctlsocket);

int32_t NetDll_bind_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> name,
                          int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  const std::optional<SocketAddress> address = ReadAddress(name, length);
  // A missing or short address fails here, before the socket is touched.
  return address ? ResultOf(socket->Bind(*address)) : SocketError(WSAEFAULT);
}
ZUB_EXPORT(NetDll_bind);

int32_t NetDll_connect_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> name,
                             int32_t length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  const std::optional<SocketAddress> address = ReadAddress(name, length);
  return address ? ResultOf(socket->Connect(*address)) : SocketError(WSAEFAULT);
}
ZUB_EXPORT(NetDll_connect);

int32_t NetDll_listen_entry(uint32_t, uint32_t handle, int32_t backlog) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  return socket ? ResultOf(socket->Listen(backlog)) : SocketError(WSAENOTSOCK);
}
ZUB_EXPORT(NetDll_listen);

int32_t NetDll_accept_entry(uint32_t, uint32_t handle, MappedPtr<GuestSockAddrIn> out_peer,
                            MappedPtr<be_u32> peer_length) {
  // Both pointers are required, and they are checked before a connection is taken, so none is
  // accepted without a place for its peer's address.
  if (!out_peer || !peer_length) return SocketError(WSAEFAULT);
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  SocketAddress peer;
  const object_ref<XSocket> accepted = socket->Accept(peer);
  // Skipped on failure, so the last error that ResultOf reads next is still the one Accept left.
  if (accepted) WriteAddress(peer, out_peer, peer_length);
  return ResultOf(accepted);
}
ZUB_EXPORT(NetDll_accept);

int32_t NetDll_recv_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                          uint32_t flags) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  // Hands back the raw result without ResultOf, because ReceiveInto needs the host's own error to
  // recognise WSAEMSGSIZE.
  return ReceiveInto(buffer, length, [&](auto bytes) { return socket->Recv(bytes, flags); });
}
ZUB_EXPORT(NetDll_recv);

int32_t NetDll_recvfrom_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                              uint32_t flags, MappedPtr<GuestSockAddrIn> out_source,
                              MappedPtr<be_u32> source_length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  SocketAddress source;
  const int32_t result = ReceiveInto(
      buffer, length, [&](auto bytes) { return socket->RecvFrom(bytes, flags, source); });
  // The source is filled in by a successful receive; after a failure the guest's record and length
  // stay as they were.
  if (result >= 0) WriteAddress(source, out_source, source_length);
  return result;
}
ZUB_EXPORT(NetDll_recvfrom);

int32_t NetDll_send_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                          uint32_t flags) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  // Read access is enough, and no write is reported, since sending changes no guest memory.
  const auto data = GuestBytes(buffer, length, PageAccess::kRead);
  return data ? ResultOf(socket->Send(*data, flags)) : SocketError(WSAEFAULT);
}
ZUB_EXPORT(NetDll_send);

int32_t NetDll_sendto_entry(uint32_t, uint32_t handle, uint32_t buffer, uint32_t length,
                            uint32_t flags, MappedPtr<GuestSockAddrIn> name, int32_t name_length) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  const auto data = GuestBytes(buffer, length, PageAccess::kRead);
  const std::optional<SocketAddress> destination = ReadAddress(name, name_length);
  // A null buffer passes if its length is 0, but the destination is required in any case.
  if (!data || !destination) return SocketError(WSAEFAULT);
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
  if (!socket) return SocketError(WSAENOTSOCK);
  // The message belongs to this thread, so a receive that blocks neither holds up the other
  // threads nor shares its buffers with them.
  ScatteredMessage& message = scattered_message;
  if (const uint32_t error = message.Open(buffers, count, PageAccess::kReadWrite)) {
    return SocketError(error);
  }

  SocketAddress source;
  const int32_t size =
      ResultOf(socket->RecvFrom(message.whole(), flags ? flags->value() : 0, source));
  // A failure is reported as 0 bytes, not as a negative size.
  if (out_size) *out_size = std::max(size, 0);
  // ResultOf has already set the guest's last error, so the bare value is enough.
  if (size < 0) return kSocketError;
  message.Scatter(size);
  if (out_source) WriteAddress(source, out_source, source_length);
  // Success is 0 here, unlike in recvfrom; the number of bytes goes out through out_size.
  return 0;
}
ZUB_EXPORT(NetDll_WSARecvFrom);

int32_t NetDll_WSASendTo_entry(uint32_t, uint32_t handle, MappedPtr<GuestWsaBuf> buffers,
                               uint32_t count, MappedPtr<be_u32> out_size, uint32_t flags,
                               MappedPtr<GuestSockAddrIn> name, int32_t name_length,
                               MappedPtr<GuestWsaOverlapped> overlapped) {
  const auto socket = ObjectOfHandle<XSocket>(handle);
  if (!socket) return SocketError(WSAENOTSOCK);
  const std::optional<SocketAddress> destination = ReadAddress(name, name_length);
  if (!destination) return SocketError(WSAEFAULT);
  ScatteredMessage& message = scattered_message;
  if (const uint32_t error = message.Open(buffers, count, PageAccess::kRead)) {
    return SocketError(error);
  }

  // Has to come after Open, which makes the room, and before SendTo, which reads from it.
  message.Gather();
  const int32_t size = ResultOf(socket->SendTo(message.whole(), flags, *destination));
  if (out_size) *out_size = std::max(size, 0);
  if (overlapped) {
    // Stored before the event is signalled, so that a thread woken by it finds the result in
    // place.
    overlapped->result = size;
    SignalEventByHandle(overlapped->event);
  }
  return size < 0 ? kSocketError : 0;
}
ZUB_EXPORT(NetDll_WSASendTo);

}  // namespace zub::kernel::xam
