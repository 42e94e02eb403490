#include "upnp.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "platform/port_mapper.h"
#include "platform/sockets.h"
#include "settings.h"
#include "worker.h"
#include "zub/net/addresses.h"
#include "zub/net/system_link.h"

namespace zub::system {
namespace {

constexpr int64_t kLongestShutdownMillis = 2000;

// Only its worker uses the rest of it.
struct UpnpState {
  platform::PortMapper router;
  std::map<uint16_t, uint32_t> shares;
  std::set<uint16_t> mapped_ports;
  Worker worker{"System Link UPnP"};
};

UpnpState& State() {
  static UpnpState state;
  return state;
}

bool AddUpnpUdpMapping(uint16_t port) {
  const std::optional<uint32_t> address = platform::FindLocalAddress();
  if (!address) {
    ZUB_WARN(Sys, "System Link UPnP could not detect a local IPv4 address for UDP port {}", port);
    return false;
  }
  const std::string client = FormatIpv4(*address);
  const std::string description = cvar::GetFlagString("systemlink_upnp_description");
  platform::PortMapper& router = State().router;
  platform::PortMapper::Outcome outcome = router.Add(port, client, description);
  if (!outcome.succeeded) {
    // A run that crashed may have left the port mapped to the address that the machine had then.
    router.Remove(port);
    outcome = router.Add(port, client, description);
  }
  if (outcome.succeeded) {
    ZUB_INFO(Sys, "System Link UPnP mapped UDP {} -> {}:{}", port, client, port);
  } else if (FLAGS(systemlink_upnp_log)) {
    ZUB_WARN(Sys, "System Link UPnP failed to map UDP port {} to {}: 0x{:08X}", port, client,
             outcome.error);
  }
  return outcome.succeeded;
}

void RemoveUpnpUdpMapping(uint16_t port) {
  const platform::PortMapper::Outcome outcome = State().router.Remove(port);
  if (outcome.succeeded) {
    ZUB_INFO(Sys, "System Link UPnP removed UDP mapping for port {}", port);
  } else if (FLAGS(systemlink_upnp_log)) {
    ZUB_WARN(Sys, "System Link UPnP failed to remove UDP mapping for port {}: 0x{:08X}", port,
             outcome.error);
  }
}

}  // namespace

// After a failure the next share tries again.
UpnpMapping::UpnpMapping(uint16_t native_port) : port_(native_port) {
  State().worker.Post([port = port_, &state = State()] {
    ++state.shares[port];
    if (!state.mapped_ports.contains(port) && AddUpnpUdpMapping(port)) {
      state.mapped_ports.insert(port);
    }
  });
}

UpnpMapping::~UpnpMapping() {
  State().worker.Post([port = port_, &state = State()] {
    if (--state.shares[port] == 0 && state.mapped_ports.erase(port)) RemoveUpnpUdpMapping(port);
  });
}

void ShutdownUpnpMappings() {
  State().worker.Post([&state = State()] {
    for (const uint16_t port : std::exchange(state.mapped_ports, {})) RemoveUpnpUdpMapping(port);
  });
  State().worker.Stop(kLongestShutdownMillis);
}

}  // namespace zub::system
