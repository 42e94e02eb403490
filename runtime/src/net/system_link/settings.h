// The flags that only System Link itself reads.
#pragma once

#include "zub/core/flags.h"
#include "zub/core/log.h"

ZUB_DECLARE_BOOL(xlive_web_bridge_systemlink_broadcast);
ZUB_DECLARE_UINT32(xlive_web_bridge_broadcast_cache_ms);
ZUB_DECLARE_UINT32(xlive_web_bridge_broadcast_max_hosts);
ZUB_DECLARE_BOOL(xlive_web_bridge_log_packets);
ZUB_DECLARE_BOOL(xlive_web_bridge_synthesize_lan_info);
ZUB_DECLARE_BOOL(xlive_web_bridge_loopback_same_public_ip);
ZUB_DECLARE_BOOL(systemlink_upnp_enabled);
ZUB_DECLARE_BOOL(systemlink_upnp_log);

// The flag is read at each use, and the arguments are evaluated only when it is on, so they must
// have no side effects. The `do ... while (false)` makes it one statement, which fits an unbraced
// `if` with an `else`.
#define ZUB_PACKET_LOG(...)                                              \
  do {                                                                   \
    if (FLAGS(xlive_web_bridge_log_packets)) ZUB_INFO(Sys, __VA_ARGS__); \
  } while (false)
