// System Link's flags, and the ports that follow from them.

#include "settings.h"

#include "zub/net/system_link.h"

namespace {
// Serves twice: as the default of `systemlink_base_port`, and as what GuestSystemLinkPort falls
// back to.
constexpr uint16_t kDefaultBasePort = 1001;
}

ZUB_FLAG_BOOL(xlive_web_bridge_systemlink_broadcast, true, "XLive",
              "Forward System Link broadcast probes to XLive web sessions");
// Also the pace at which the web client's worker looks whether the service still knows this
// player's sessions, so a lower value means more requests on both sides.
ZUB_FLAG_UINT32(xlive_web_bridge_broadcast_cache_ms, 2000, "XLive",
                "Milliseconds to cache XLive web sessions for broadcast forwarding")
    .range(250, 30000);
ZUB_FLAG_UINT32(xlive_web_bridge_broadcast_max_hosts, 32, "XLive",
                "Maximum XLive web sessions to fan out each System Link broadcast to")
    .range(1, 128);
ZUB_FLAG_BOOL(xlive_web_bridge_log_packets, false, "XLive",
              "Log System Link broadcast bridge packet fan-out");
ZUB_FLAG_BOOL(xlive_web_bridge_synthesize_lan_info, true, "XLive",
              "Synthesize LAN infoResponse packets from XLive web sessions");
ZUB_FLAG_BOOL(xlive_web_bridge_loopback_same_public_ip, true, "XLive",
              "Use 127.0.0.1 for synthesized System Link sessions from the same public IP");
ZUB_FLAG_UINT32(systemlink_base_port, kDefaultBasePort, "XLive",
                "Guest System Link query port advertised through XLive web sessions")
    .range(1, 65535)
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_UINT32(systemlink_port_offset, 0, "XLive",
                "Offset added to native UDP bind ports for multiple local instances")
    .range(0, 60000)
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(systemlink_upnp_enabled, true, "XLive",
              "Use UPnP to map native System Link UDP ports when sockets bind")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(systemlink_upnp_log, true, "XLive", "Log UPnP System Link port mapping attempts");
ZUB_FLAG_STRING(systemlink_upnp_description, "Quorvyn System Link UDP", "XLive",
                "Description used for UPnP System Link UDP port mappings")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::system {

// With base 1001 these are 1001, 1000 and 1013. The sums are made in 32 bits, so a base near 65535
// does not wrap round to a low port. Port 0 is ruled out first, or base 1 would let it match as
// `base - 1`.
bool IsSystemLinkPort(uint16_t port) {
  const uint32_t base = FLAGS(systemlink_base_port);
  if (port == 0 || base == 0 || base > UINT16_MAX) return false;
  return port == base || port == base - 1 || port == base + 12;
}

// The port as the guest sees it, without the offset.
uint16_t GuestSystemLinkPort() {
  const uint32_t base = FLAGS(systemlink_base_port);
  return base <= UINT16_MAX ? base : kDefaultBasePort;
}

// The same port with the offset added. 1001 with offset 1000 gives 2001. 65000 with offset 1000
// would be 66000, which is no port, so the offset is dropped and 65000 stays.
uint16_t EffectiveSystemLinkPort() {
  const uint32_t moved = GuestSystemLinkPort() + FLAGS(systemlink_port_offset);
  return moved <= UINT16_MAX ? moved : GuestSystemLinkPort();
}

// Drops the offset in the same case as EffectiveSystemLinkPort, so that both give one result for
// the System Link port. A guest port of 0 names no port and gets no offset.
uint16_t NativePortForGuestPort(uint16_t guest_port) {
  if (guest_port == 0) return 0;
  const uint32_t moved = guest_port + FLAGS(systemlink_port_offset);
  if (moved <= UINT16_MAX) return moved;
  ZUB_WARN(Sys, "System Link port offset would move guest port {} beyond 65535; using guest port",
           guest_port);
  return guest_port;
}

}  // namespace zub::system
