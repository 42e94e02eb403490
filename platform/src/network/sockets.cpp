/*
 * Carries out Winsock-style socket calls on the host's own sockets. Check turns a failed call's
 * errno into the code that SetLastError keeps, so callers get only false, null or -1. Calls that
 * may wait go through CallBlocking, which decides whether a failure is repeated or reported. Close
 * may come from another thread meanwhile: it sets is_closed_ and shuts the socket down, and a
 * waiter that wakes empty-handed finds the flag set. WaitForSockets watches several sockets by
 * polling the host in short turns.
 */
#include "platform/sockets.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/error.h"
#include "platform/guest_code.h"

namespace platform {
namespace {

// Two host errors may share a code, as EACCES and EPERM do. EAGAIN stands here as "would block",
// so CallBlocking has to rewrite it first when it means that a timeout ran out.
constexpr std::pair<int, DWORD> kErrors[] = {
    {EINTR, WSAEINTR},
    {EACCES, WSAEACCES},
    {EPERM, WSAEACCES},
    {EFAULT, WSAEFAULT},
    {EMFILE, WSAEMFILE},
    {ENFILE, WSAEMFILE},
    {EAGAIN, WSAEWOULDBLOCK},
    {EINPROGRESS, WSAEWOULDBLOCK},
    {EALREADY, WSAEALREADY},
    {ENOTSOCK, WSAENOTSOCK},
    {EMSGSIZE, WSAEMSGSIZE},
    {ENOPROTOOPT, WSAENOPROTOOPT},
    {EPROTONOSUPPORT, WSAEPROTONOSUPPORT},
    {EOPNOTSUPP, WSAEOPNOTSUPP},
    {EAFNOSUPPORT, WSAEAFNOSUPPORT},
    {EADDRINUSE, WSAEADDRINUSE},
    {EADDRNOTAVAIL, WSAEADDRNOTAVAIL},
    {ENETDOWN, WSAENETDOWN},
    {ENETUNREACH, WSAENETUNREACH},
    {ECONNABORTED, WSAECONNABORTED},
    {ECONNRESET, WSAECONNRESET},
    {ENOBUFS, WSAENOBUFS},
    {ENOMEM, WSAENOBUFS},
    {EISCONN, WSAEISCONN},
    {ENOTCONN, WSAENOTCONN},
    {EDESTADDRREQ, WSAENOTCONN},
    {EPIPE, WSAESHUTDOWN},
    {ETIMEDOUT, WSAETIMEDOUT},
    {ECONNREFUSED, WSAECONNREFUSED},
    {EHOSTUNREACH, WSAEHOSTUNREACH},
};

// The longest single ppoll in WaitForSockets, and so about how late it notices what the host
// doesn't signal. It goes into tv_nsec alone, so it must stay below one second.
constexpr std::chrono::steady_clock::duration kLongestHostWait = std::chrono::milliseconds(10);

struct HostOption {
  SocketOption option;
  int level;
  int name;
};

constexpr HostOption kOptions[] = {
    {kOptionReuseAddress, SOL_SOCKET, SO_REUSEADDR},
    {kOptionKeepAlive, SOL_SOCKET, SO_KEEPALIVE},
    {kOptionBroadcast, SOL_SOCKET, SO_BROADCAST},
    {kOptionLinger, SOL_SOCKET, SO_LINGER},
    {kOptionSendBuffer, SOL_SOCKET, SO_SNDBUF},
    {kOptionReceiveBuffer, SOL_SOCKET, SO_RCVBUF},
    {kOptionSendTimeout, SOL_SOCKET, SO_SNDTIMEO},
    {kOptionReceiveTimeout, SOL_SOCKET, SO_RCVTIMEO},
    {kOptionNoDelay, IPPROTO_TCP, TCP_NODELAY},
};

bool Fail(DWORD error) {
  SetLastError(error);
  return false;
}

// Reads errno, so it must follow the host's call with nothing between that could change it. An
// errno that the table lacks, EINVAL among them, becomes WSAEINVAL.
bool Check(int result) {
  if (result >= 0) return true;
  const auto* const known = std::ranges::find(kErrors, errno, &std::pair<int, DWORD>::first);
  return Fail(known != std::end(kErrors) ? known->second : WSAEINVAL);
}

// An address as the host's calls take it.
struct HostAddress {
  HostAddress() = default;
  // SocketAddress holds port and address in the machine's order, the host wants network order:
  // port 1900, 0x076C, must lie in memory as 07 6C. Read turns both back.
  explicit HostAddress(const SocketAddress& from)
      : value{from.family, htons(from.port), {htonl(from.address)}} {}

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&value); }
  SocketAddress Read() const {
    return {value.sin_family, ntohs(value.sin_port), ntohl(value.sin_addr.s_addr)};
  }

  sockaddr_in value{};
  // Both input and output: accept4 and recvfrom read the room here and write back the length used.
  socklen_t size = sizeof(value);
};

int HostFlags(uint32_t flags) {
  static_assert(kMessageOutOfBand == MSG_OOB && kMessagePeek == MSG_PEEK &&
                kMessageDontRoute == MSG_DONTROUTE);
  // Three flags have the same value on both sides, which the assertion proves, and pass as they
  // are. Wait-all is translated, and any other bit is dropped.
  return (flags & (MSG_OOB | MSG_PEEK | MSG_DONTROUTE)) |
         (flags & kMessageWaitAll ? MSG_WAITALL : 0);
}

short PollEventOf(SocketEvent event) {
  // Indexed by the event's value, so the order must be that of SocketEvent: readable, writable,
  // exception.
  constexpr short kPollEvents[] = {POLLIN, POLLOUT, POLLPRI};
  return kPollEvents[static_cast<size_t>(event)];
}

// To the host, a stream that has failed or was never connected is writable.
bool HasHappened(SocketEvent event, short reported) {
  switch (event) {
    case SocketEvent::kReadable:
      return reported & POLLIN;
    case SocketEvent::kWritable:
      // Equality, not a bit test: a stream that was never connected reports POLLOUT together with
      // POLLHUP, and must not count as writable.
      return reported == POLLOUT;
    case SocketEvent::kException:
      return reported & (POLLPRI | POLLERR);
  }
  return false;
}

// On a network without a gateway the host knows no way to the broadcast address. It finds one when
// it is told the address that the datagram comes from.
ssize_t BroadcastWithoutRoute(int descriptor, std::span<const uint8_t> data, int flags,
                              HostAddress destination) {
  const in_pktinfo source{.ipi_spec_dst = {htonl(FindLocalAddress().value_or(kAnyAddress))}};
  // CMSG_SPACE counts the padding after the data, while cmsg_len below takes CMSG_LEN, which
  // doesn't. The alignment is needed because a cmsghdr is written into these bytes.
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(source))] = {};
  iovec bytes{const_cast<uint8_t*>(data.data()), data.size()};
  const msghdr message{destination.get(), destination.size, &bytes, 1, control, sizeof(control)};
  cmsghdr* const header = CMSG_FIRSTHDR(&message);
  *header = {
      .cmsg_len = CMSG_LEN(sizeof(source)), .cmsg_level = IPPROTO_IP, .cmsg_type = IP_PKTINFO};
  std::memcpy(CMSG_DATA(header), &source, sizeof(source));
  return sendmsg(descriptor, &message, flags);
}

// Reading SO_ERROR also resets it. The value itself is of no interest.
void ClearPendingError(int descriptor) {
  int error;
  socklen_t size = sizeof(error);
  getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size);
}

}  // namespace

std::unique_ptr<Socket> Socket::Create(int32_t family, int32_t type, int32_t protocol) {
  if (family != kFamilyIpv4) {
    SetLastError(WSAEAFNOSUPPORT);
    return nullptr;
  }
  if (type != kSocketStream && type != kSocketDatagram) {
    SetLastError(WSAESOCKTNOSUPPORT);
    return nullptr;
  }
  const bool is_datagram = type == kSocketDatagram;
  const int descriptor =
      socket(AF_INET, (is_datagram ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, protocol);
  if (!Check(descriptor)) return nullptr;
  // A new socket blocks, and blocks_ has to say the same as the descriptor's mode from the start.
  return std::unique_ptr<Socket>(new Socket(descriptor, is_datagram, true));
}

// After Close this number belongs to the placeholder, before it to the socket. Either way it is
// closed once, here.
Socket::~Socket() { close(descriptor_); }

// Runs the host's call until it gives something to report. A positive result is handed over even
// if the socket was closed meanwhile, so that received bytes or an accepted descriptor aren't
// lost.
template <class Call>
int32_t Socket::CallBlocking(Call call) {
  if (is_closed_) {
    SetLastError(WSAENOTSOCK);
    return -1;
  }
  for (;;) {
    const auto result = static_cast<int32_t>(call());
    if (result > 0) return result;
    // Must come before the test for zero: Close's shutdown makes a waiting receive return 0, which
    // would look like the peer's orderly end.
    if (is_closed_) {
      SetLastError(WSAEINTR);
      return -1;
    }
    if (result == 0) return 0;
    if (errno == EINTR && !IsEnding()) continue;
    // The refusal belongs to a datagram sent earlier, and reporting it has cleared it, so the call
    // can be made again. For a stream it is the true result of connecting.
    if (errno == ECONNREFUSED && is_datagram_) continue;
    // On a blocking descriptor these mean that the send or receive timeout ran out; connect says
    // EINPROGRESS then. On a non-blocking one they stay and become WSAEWOULDBLOCK.
    if ((errno == EAGAIN || errno == EINPROGRESS) && blocks_) errno = ETIMEDOUT;
    Check(result);
    return -1;
  }
}

bool Socket::SetOption(SocketOption option, uint32_t value) {
  const HostOption* const host = std::ranges::find(kOptions, option, &HostOption::option);
  if (host == std::end(kOptions)) return Fail(WSAENOPROTOOPT);
  const auto set = [&](const auto& host_value) {
    return Check(setsockopt(descriptor_, host->level, host->name, &host_value, sizeof(host_value)));
  };
  if (option == kOptionLinger) {
    return set(linger{value >> 16 != 0, static_cast<uint16_t>(value)});
  }
  if (option == kOptionSendTimeout || option == kOptionReceiveTimeout) {
    // From milliseconds: 1500 becomes 1 second and 500000 microseconds. Zero means to the host
    // that there is no timeout.
    return set(timeval{value / 1000, value % 1000 * 1000});
  }
  return set(value);
}

bool Socket::Control(uint32_t command, uint32_t& argument) {
  // Needed here because the placeholder that Close leaves behind would accept FIONBIO. Calls such
  // as bind or listen fail on it with ENOTSOCK by themselves.
  if (is_closed_) return Fail(WSAENOTSOCK);
  if (command == kControlBytesToRead) return Check(ioctl(descriptor_, FIONREAD, &argument));
  if (command != kControlNonBlocking) return Fail(WSAEINVAL);
  blocks_ = argument == 0;
  return Check(ioctl(descriptor_, FIONBIO, &argument));
}

bool Socket::Bind(const SocketAddress& address) {
  HostAddress host(address);
  return Check(bind(descriptor_, host.get(), host.size));
}

bool Socket::Connect(const SocketAddress& address) {
  HostAddress host(address);
  return CallBlocking([&] { return connect(descriptor_, host.get(), host.size); }) == 0;
}

bool Socket::Listen(int32_t backlog) { return Check(listen(descriptor_, backlog)); }

std::unique_ptr<Socket> Socket::Accept(SocketAddress& out_peer) {
  HostAddress peer;
  // Read once, so that the accepted descriptor's mode and its Socket's blocks_ agree even if
  // Control changes this socket during the wait. The host doesn't pass the mode on, hence the flag
  // for accept4.
  const bool blocks = blocks_;
  const int flags = SOCK_CLOEXEC | (blocks ? 0 : SOCK_NONBLOCK);
  const int descriptor =
      CallBlocking([&] { return accept4(descriptor_, peer.get(), &peer.size, flags); });
  if (descriptor < 0) return nullptr;
  out_peer = peer.Read();
  return std::unique_ptr<Socket>(new Socket(descriptor, false, blocks));
}

int32_t Socket::Receive(std::span<uint8_t> buffer, uint32_t flags, SocketAddress* out_source) {
  HostAddress source;
  // With MSG_TRUNC the host tells a datagram's whole length.
  const int host_flags = HostFlags(flags) | (is_datagram_ ? MSG_TRUNC : 0);
  const int32_t length = CallBlocking([&] {
    return recvfrom(descriptor_, buffer.data(), buffer.size(), host_flags, source.get(),
                    &source.size);
  });
  if (length < 0) return -1;
  // A datagram of 600 bytes for a buffer of 512 gives 600 here, and fails. A stream never gives
  // more than the buffer holds.
  if (std::cmp_greater(length, buffer.size())) {
    SetLastError(WSAEMSGSIZE);
    return -1;
  }
  if (out_source) *out_source = source.Read();
  return length;
}

int32_t Socket::Send(std::span<const uint8_t> data, uint32_t flags,
                     const SocketAddress* destination) {
  HostAddress host(destination ? *destination : SocketAddress());
  // Without MSG_NOSIGNAL, sending on a stream whose other end is gone would raise SIGPIPE, which
  // ends the process by default. So it is just EPIPE, reported as WSAESHUTDOWN.
  const int host_flags = HostFlags(flags) | MSG_NOSIGNAL;
  const bool is_broadcast = destination && destination->address == kBroadcastAddress;
  return CallBlocking([&] {
    const ssize_t sent = sendto(descriptor_, data.data(), data.size(), host_flags,
                                destination ? host.get() : nullptr, destination ? host.size : 0);
    // If the second way fails too, its errno is the one that CallBlocking judges.
    if (sent >= 0 || !is_broadcast || errno != ENETUNREACH) return sent;
    return BroadcastWithoutRoute(descriptor_, data, host_flags, host);
  });
}

bool Socket::Shutdown(int32_t how) { return Check(shutdown(descriptor_, how)); }

// Other threads may be about to use the descriptor's number, so it stays taken until the
// destructor: by a file that is no socket. Only shutdown wakes those that wait already.
bool Socket::Close() {
  // The exchange lets only one of several closing threads go on; the others fail as they would on
  // a closed socket.
  if (is_closed_.exchange(true)) return Fail(WSAENOTSOCK);
  // Must precede dup3: afterwards the number no longer leads to the socket, and its waiters
  // couldn't be woken through it.
  shutdown(descriptor_, SHUT_RDWR);
  const int placeholder = open("/dev/null", O_RDONLY | O_CLOEXEC);
  if (!Check(placeholder)) return false;
  // dup3 swaps the file in one step, so the number is at no moment free for another thread's open
  // to take.
  const bool replaced = Check(dup3(placeholder, descriptor_, O_CLOEXEC));
  close(placeholder);
  return replaced;
}

// True means that the wait is over, not that something happened: after a timeout every
// has_happened is false. Without a timeout it waits for as long as it takes, with one of zero it
// looks once.
bool WaitForSockets(std::span<SocketWatch> watches,
                    std::optional<std::chrono::microseconds> timeout) {
  if (watches.empty() || watches.size() > kMostSocketWatches) return Fail(WSAEINVAL);
  pollfd polled[kMostSocketWatches];
  for (size_t i = 0; i < watches.size(); ++i) {
    if (watches[i].socket->is_closed_) return Fail(WSAENOTSOCK);
    polled[i] = {watches[i].socket->descriptor_, PollEventOf(watches[i].event), 0};
  }
  using Clock = std::chrono::steady_clock;
  const auto is_readable = [](const SocketWatch& watch) {
    return watch.event == SocketEvent::kReadable && watch.socket->is_readable();
  };
  const auto deadline = timeout ? Clock::now() + *timeout : Clock::time_point::max();
  for (;;) {
    // The host wakes nobody for a socket that its owner makes readable, nor for every one that is
    // closed. So its waits are short.
    const bool is_due = std::ranges::any_of(watches, is_readable) || Clock::now() >= deadline;
    // Even when the wait is due, the host is asked once more without waiting, so that the other
    // watches get their state as well.
    const Clock::duration left = is_due ? Clock::duration(0) : deadline - Clock::now();
    const timespec period{0, std::clamp(left, Clock::duration(0), kLongestHostWait).count()};
    const int count = ppoll(polled, watches.size(), &period, nullptr);
    if (count < 0 && errno == EINTR && !IsEnding()) continue;
    if (!Check(count)) return false;

    bool any_has_happened = false;
    for (size_t i = 0; i < watches.size(); ++i) {
      SocketWatch& watch = watches[i];
      short reported = polled[i].revents;
      if (watch.socket->is_closed_) return Fail(WSAEINTR);
      // Left pending, the error would end each ppoll at once and the loop would spin. CallBlocking
      // hides a refused datagram in the same way.
      if (reported & POLLERR && watch.socket->is_datagram_) {
        ClearPendingError(polled[i].fd);
        reported &= ~POLLERR;
      }
      watch.has_happened = HasHappened(watch.event, reported) || is_readable(watch);
      // No early exit, since the caller reads every watch. A descriptor set to -1 below is skipped
      // by ppoll from then on, while is_readable is still asked.
      any_has_happened |= watch.has_happened;
      // A stream's end is reported unasked, again and again.
      if (reported && !watch.has_happened) polled[i].fd = -1;
    }
    if (any_has_happened || is_due) return true;
  }
}

}  // namespace platform
