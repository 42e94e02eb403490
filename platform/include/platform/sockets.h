// IPv4 sockets, with the numbers and the behaviour that Winsock documents: guests bring their own
// families, options and flags, and act on the error codes.
//
// A call that fails answers false or -1 and sets the thread's last error. One that blocks fails
// with WSAEINTR when its thread has to end or another one closes the socket. Datagram sockets
// never report that an earlier datagram found nobody listening.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "platform/types.h"

inline constexpr DWORD WSAEINTR = 10004;
inline constexpr DWORD WSAEACCES = 10013;
inline constexpr DWORD WSAEFAULT = 10014;
inline constexpr DWORD WSAEINVAL = 10022;
inline constexpr DWORD WSAEMFILE = 10024;
inline constexpr DWORD WSAEWOULDBLOCK = 10035;
inline constexpr DWORD WSAEALREADY = 10037;
inline constexpr DWORD WSAENOTSOCK = 10038;
inline constexpr DWORD WSAEMSGSIZE = 10040;
inline constexpr DWORD WSAENOPROTOOPT = 10042;
inline constexpr DWORD WSAEPROTONOSUPPORT = 10043;
inline constexpr DWORD WSAESOCKTNOSUPPORT = 10044;
inline constexpr DWORD WSAEOPNOTSUPP = 10045;
inline constexpr DWORD WSAEAFNOSUPPORT = 10047;
inline constexpr DWORD WSAEADDRINUSE = 10048;
inline constexpr DWORD WSAEADDRNOTAVAIL = 10049;
inline constexpr DWORD WSAENETDOWN = 10050;
inline constexpr DWORD WSAENETUNREACH = 10051;
inline constexpr DWORD WSAECONNABORTED = 10053;
inline constexpr DWORD WSAECONNRESET = 10054;
inline constexpr DWORD WSAENOBUFS = 10055;
inline constexpr DWORD WSAEISCONN = 10056;
inline constexpr DWORD WSAENOTCONN = 10057;
inline constexpr DWORD WSAESHUTDOWN = 10058;
inline constexpr DWORD WSAETIMEDOUT = 10060;
inline constexpr DWORD WSAECONNREFUSED = 10061;
inline constexpr DWORD WSAEHOSTUNREACH = 10065;
inline constexpr DWORD WSAVERNOTSUPPORTED = 10092;

namespace platform {

inline constexpr uint16_t kFamilyIpv4 = 2;
inline constexpr int32_t kSocketStream = 1;
inline constexpr int32_t kSocketDatagram = 2;
inline constexpr int32_t kProtocolTcp = 6;
inline constexpr int32_t kProtocolUdp = 17;

// Addresses are numbers, with the first octet in the top byte.
inline constexpr uint32_t kAnyAddress = 0;
inline constexpr uint32_t kLoopbackAddress = 0x7F000001;
inline constexpr uint32_t kBroadcastAddress = 0xFFFFFFFF;

struct SocketAddress {
  uint16_t family = kFamilyIpv4;
  uint16_t port = 0;
  uint32_t address = kAnyAddress;

  friend bool operator==(const SocketAddress&, const SocketAddress&) = default;
};

struct SocketOption {
  int32_t level;
  int32_t name;

  friend bool operator==(const SocketOption&, const SocketOption&) = default;
};

inline constexpr int32_t kSocketLevel = 0xFFFF;
inline constexpr SocketOption kOptionReuseAddress{kSocketLevel, 0x4};
inline constexpr SocketOption kOptionKeepAlive{kSocketLevel, 0x8};
inline constexpr SocketOption kOptionBroadcast{kSocketLevel, 0x20};
inline constexpr SocketOption kOptionLinger{kSocketLevel, 0x80};  // on << 16 | seconds
inline constexpr SocketOption kOptionSendBuffer{kSocketLevel, 0x1001};
inline constexpr SocketOption kOptionReceiveBuffer{kSocketLevel, 0x1002};
inline constexpr SocketOption kOptionSendTimeout{kSocketLevel, 0x1005};     // milliseconds
inline constexpr SocketOption kOptionReceiveTimeout{kSocketLevel, 0x1006};  // milliseconds
inline constexpr SocketOption kOptionNoDelay{kProtocolTcp, 0x1};

inline constexpr uint32_t kControlNonBlocking = 0x8004667E;
inline constexpr uint32_t kControlBytesToRead = 0x4004667F;

inline constexpr uint32_t kMessageOutOfBand = 0x1;
inline constexpr uint32_t kMessagePeek = 0x2;
inline constexpr uint32_t kMessageDontRoute = 0x4;
inline constexpr uint32_t kMessageWaitAll = 0x8;

class Socket;

enum class SocketEvent : uint8_t {
  kReadable,
  kWritable,
  kException,  // an attempt to connect has failed, or urgent data is there
};

struct SocketWatch {
  Socket* socket;
  SocketEvent event;
  bool has_happened;
};

inline constexpr size_t kMostSocketWatches = 3 * 64;

// Waits until one of the events has happened, or for the timeout if there is one.
bool WaitForSockets(std::span<SocketWatch> watches,
                    std::optional<std::chrono::microseconds> timeout);

// Any number of threads may use one at a time.
class Socket {
 public:
  // Null on failure.
  static std::unique_ptr<Socket> Create(int32_t family, int32_t type, int32_t protocol);
  ~Socket();
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  bool SetOption(SocketOption option, uint32_t value);
  bool Control(uint32_t command, uint32_t& argument);

  bool Bind(const SocketAddress& address);
  bool Connect(const SocketAddress& address);
  bool Listen(int32_t backlog);
  // Null on failure. The new socket blocks when this one does.
  std::unique_ptr<Socket> Accept(SocketAddress& out_peer);

  // Both answer the number of bytes. Of a datagram that is too long the buffer gets the beginning,
  // and the error is WSAEMSGSIZE.
  int32_t Receive(std::span<uint8_t> buffer, uint32_t flags, SocketAddress* out_source = nullptr);
  int32_t Send(std::span<const uint8_t> data, uint32_t flags,
               const SocketAddress* destination = nullptr);

  // 0 ends receiving, 1 sending, 2 both.
  bool Shutdown(int32_t how);
  // Every later call fails with WSAENOTSOCK.
  bool Close();

  // For the owner who has got something to read by another way: while it is set, waits find the
  // socket readable.
  void SetReadable(bool is_readable) { is_readable_ = is_readable; }
  bool is_readable() const { return is_readable_; }

 private:
  friend bool WaitForSockets(std::span<SocketWatch>, std::optional<std::chrono::microseconds>);

  Socket(int descriptor, bool is_datagram, bool blocks)
      : descriptor_(descriptor), is_datagram_(is_datagram), blocks_(blocks) {}

  template <class Call>
  int32_t CallBlocking(Call call);

  const int descriptor_;
  const bool is_datagram_;
  std::atomic<bool> blocks_;
  std::atomic<bool> is_closed_{false};
  std::atomic<bool> is_readable_{false};
};

// Versions have their major number in the low byte.
struct SocketLibrary {
  uint16_t version;
  uint16_t highest_version;
  std::string_view description;
  std::string_view status;
  uint16_t most_sockets;      // 0: no limit is told
  uint16_t longest_datagram;  // the same
};

// Answers 0 or an error code.
DWORD StartSockets(uint16_t wanted_version, SocketLibrary& out_library);

// Takes every form that inet_addr knows: fewer than four parts, octal and hexadecimal ones.
std::optional<uint32_t> ParseInternetAddress(const char* text);

// The address under which its network knows this machine. Nothing is sent to find it.
std::optional<uint32_t> FindLocalAddress();

// Binding a port below this one may take a right that users do not have. The setting, followed by a
// port, gives it to them from that port up.
inline constexpr uint16_t kFirstUnreservedPort = 1024;
inline constexpr std::string_view kReservedPortSetting =
    "sysctl net.ipv4.ip_unprivileged_port_start=";

}  // namespace platform
