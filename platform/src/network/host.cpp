// What is known of the network without a socket of the caller's.

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "platform/sockets.h"

namespace platform {
namespace {

// Reserved for documentation: no network has it, so the default route leads there.
constexpr uint32_t kDistantAddress = 0xC0000201;
constexpr uint16_t kDistantPort = 53;

std::optional<uint32_t> NetworkAddressOf(const sockaddr* address) {
  if (!address || address->sa_family != AF_INET) return std::nullopt;
  const uint32_t value = ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
  if (value >> 24 == 0 || value >> 24 == IN_LOOPBACKNET) return std::nullopt;
  return value;
}

// Connecting a datagram socket only chooses the interface.
std::optional<uint32_t> FindOutgoingAddress() {
  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) return std::nullopt;
  sockaddr_in storage{AF_INET, htons(kDistantPort), {htonl(kDistantAddress)}};
  auto* const address = reinterpret_cast<sockaddr*>(&storage);
  socklen_t size = sizeof(storage);
  const bool found =
      connect(descriptor, address, size) == 0 && getsockname(descriptor, address, &size) == 0;
  close(descriptor);
  return found ? NetworkAddressOf(address) : std::nullopt;
}

// The machine's own name would not do: distributions give it a loopback address.
std::optional<uint32_t> FindInterfaceAddress() {
  ifaddrs* interfaces;
  if (getifaddrs(&interfaces) != 0) return std::nullopt;
  std::optional<uint32_t> found;
  for (const ifaddrs* each = interfaces; each && !found; each = each->ifa_next) {
    if (each->ifa_flags & IFF_RUNNING) found = NetworkAddressOf(each->ifa_addr);
  }
  freeifaddrs(interfaces);
  return found;
}

}  // namespace

DWORD StartSockets(uint16_t wanted_version, SocketLibrary& out_library) {
  constexpr uint16_t kHighestVersion = 0x0202;
  const auto rank = [](uint16_t version) { return std::pair(version & 0xFF, version >> 8); };
  if (rank(wanted_version).first == 0) return WSAVERNOTSUPPORTED;
  out_library = {.version = std::ranges::min(wanted_version, kHighestVersion, {}, rank),
                 .highest_version = kHighestVersion,
                 .description = "Host sockets",
                 .status = "Running"};
  return 0;
}

std::optional<uint32_t> ParseInternetAddress(const char* text) {
  in_addr address;
  if (!inet_aton(text, &address)) return std::nullopt;
  return ntohl(address.s_addr);
}

std::optional<uint32_t> FindLocalAddress() {
  const std::optional<uint32_t> outgoing = FindOutgoingAddress();
  return outgoing ? outgoing : FindInterfaceAddress();
}

}  // namespace platform
