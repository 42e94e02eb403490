#include "upnp.h"

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "platform/port_mapper.h"
#include "platform/sockets.h"
#include "settings.h"
#include "worker.h"
#include "zub/net/addresses.h"
#include "zub/net/system_link.h"

namespace zub::system {
namespace {

using Clock = Worker::Clock;
using WallClock = std::chrono::system_clock;  // goes on while the machine sleeps, as leases do

constexpr int64_t kLongestShutdownMillis = 2000;
// The machine's address is looked at often. The router is asked when that has changed, and now and
// then: it may have restarted, and what it refuses it may give later.
constexpr auto kAddressPeriod = std::chrono::seconds(2);
constexpr auto kRetryPeriod = std::chrono::seconds(10);
constexpr auto kRenewalPeriod = std::chrono::minutes(1);
// A router may refuse to take a mapping back from an address that is gone, so it must end by itself
// soon. But each renewal is work for it, and a line in its log.
constexpr auto kLease = std::chrono::minutes(2);

struct Mapping {
  // However often the router is asked, the log says it once.
  void Complain(std::string text) {
    if (text != complaint) ZUB_WARN(Sys, "{}", text);
    complaint = std::move(text);
  }

  std::string client;  // the address that this run has mapped the port to, if it has
  std::string complaint;
  WallClock::time_point next_look;
};

std::optional<Clock::duration> KeepPortsMapped();

struct UpnpState {
  std::mutex mutex;
  std::multiset<uint16_t> shares;

  // Only the worker uses these.
  platform::PortMapper router;
  std::map<uint16_t, Mapping> mappings;
  std::string client;  // this machine's address, empty without a network

  Worker worker{"System Link UPnP", KeepPortsMapped};
};

UpnpState& State() {
  static UpnpState state;
  return state;
}

void ExplainTakenPort(uint16_t port, std::string_view holder, Mapping& mapping) {
  static constexpr char kText[] =
      "The router forwards UDP port {} to {}, where somebody else may be playing: players "
      "elsewhere will not reach a match that is hosted here. Start this copy with "
      "--systemlink_port_offset={} to give it a port of its own.";
  mapping.Complain(fmt::format(kText, port, holder, FLAGS(systemlink_port_offset) + 1000));
}

// Answers whether the port leads to this machine.
bool AddUpnpUdpMapping(uint16_t port, const std::string& client, Mapping& mapping) {
  if (client.empty()) {
    mapping.Complain(fmt::format(
        "System Link UPnP could not detect a local IPv4 address for UDP port {}", port));
    return false;
  }
  platform::PortMapper& router = State().router;
  const std::string holder = router.FindClient(port);
  if (!holder.empty() && holder != client) {
    if (holder != mapping.client) {
      ExplainTakenPort(port, holder, mapping);
      return false;
    }
    router.Remove(port);
  }
  const std::string description = cvar::GetFlagString("systemlink_upnp_description");
  platform::PortMapper::Outcome outcome = router.Add(port, client, description, kLease);
  // Some routers renew no mapping.
  if (outcome.error == platform::PortMapper::kPortIsTaken && holder == client &&
      router.Remove(port).succeeded) {
    outcome = router.Add(port, client, description, kLease);
  }
  const bool is_taken = outcome.error == platform::PortMapper::kPortIsTaken;
  if (outcome.succeeded) {
    mapping.complaint.clear();
    if (std::exchange(mapping.client, client) != client) {
      ZUB_INFO(Sys, "System Link UPnP mapped UDP {} -> {}:{}", port, client, port);
    }
  } else if (is_taken && !mapping.client.empty() && mapping.client != client) {
    mapping.Complain(fmt::format(
        "The router still forwards UDP port {} to {}, which was this machine's address. Until it "
        "forgets that, in two minutes or when it restarts, players elsewhere will not reach a "
        "match that is hosted here.",
        port, mapping.client));
  } else if (is_taken && holder.empty()) {
    // Not every router says to which machine the port leads.
    ExplainTakenPort(port, "another machine", mapping);
  } else if (FLAGS(systemlink_upnp_log)) {
    mapping.Complain(fmt::format("System Link UPnP failed to map UDP port {} to {}: 0x{:08X}", port,
                                 client, outcome.error));
  }
  return outcome.succeeded;
}

// A mapping that leads to another machine by now belongs to that machine, and stays.
void RemoveUpnpUdpMapping(uint16_t port, const Mapping& mapping) {
  platform::PortMapper& router = State().router;
  if (mapping.client.empty()) return;
  const std::string holder = router.FindClient(port);
  if (!holder.empty() && holder != mapping.client) return;
  const platform::PortMapper::Outcome outcome = router.Remove(port);
  if (outcome.succeeded) {
    ZUB_INFO(Sys, "System Link UPnP removed UDP mapping for port {}", port);
  } else if (FLAGS(systemlink_upnp_log)) {
    ZUB_WARN(Sys, "System Link UPnP failed to remove UDP mapping for port {}: 0x{:08X}", port,
             outcome.error);
  }
}

std::optional<Clock::duration> KeepPortsMapped() {
  UpnpState& state = State();
  std::unique_lock lock(state.mutex);
  const std::set<uint16_t> wanted(state.shares.begin(), state.shares.end());
  lock.unlock();

  std::erase_if(state.mappings, [&](const auto& each) {
    if (wanted.contains(each.first)) return false;
    RemoveUpnpUdpMapping(each.first, each.second);
    return true;
  });
  if (wanted.empty()) return std::nullopt;

  const std::optional<uint32_t> address = platform::FindLocalAddress();
  const std::string client = address ? FormatIpv4(*address) : "";
  const bool has_moved = std::exchange(state.client, client) != client;
  const WallClock::time_point now = WallClock::now();
  for (const uint16_t port : wanted) {
    Mapping& mapping = state.mappings[port];
    const bool is_due = mapping.next_look <= now || mapping.next_look > now + kRenewalPeriod;
    if (!has_moved && !is_due) continue;
    const bool is_mapped = AddUpnpUdpMapping(port, client, mapping);
    mapping.next_look = now + (is_mapped ? kRenewalPeriod : kRetryPeriod);
  }
  return kAddressPeriod;
}

}  // namespace

UpnpMapping::UpnpMapping(uint16_t host_port) : port_(host_port) {
  {
    const std::lock_guard lock(State().mutex);
    State().shares.insert(port_);
  }
  State().worker.Wake();
}

UpnpMapping::~UpnpMapping() {
  {
    const std::lock_guard lock(State().mutex);
    // ShutdownUpnpMappings takes all shares, also those of sockets that are still open.
    const auto share = State().shares.find(port_);
    if (share != State().shares.end()) State().shares.erase(share);
  }
  State().worker.Wake();
}

void ShutdownUpnpMappings() {
  {
    const std::lock_guard lock(State().mutex);
    State().shares.clear();
  }
  State().worker.Wake();
  State().worker.Stop(kLongestShutdownMillis);
}

}  // namespace zub::system
