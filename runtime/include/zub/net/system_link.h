// System Link: play on a local network, where titles find each other by broadcast on fixed ports.
//
// Three things make it work between PCs. An offset moves the ports, for several copies on one
// machine. The router is asked to forward them. And a bridge carries broadcasts to the hosts that
// the web service lists. Router and service are spoken to in the background: no datagram waits for
// either.
#pragma once

#include <cstdint>

#include "zub/core/flags.h"

ZUB_DECLARE_UINT32(systemlink_base_port);
ZUB_DECLARE_UINT32(systemlink_port_offset);

namespace zub::system {

// Whether it is the base port, the one below it or the twelfth above.
bool IsSystemLinkPort(uint16_t port);
// The port that the title is told.
uint16_t GuestSystemLinkPort();
// The port that its peers are told.
uint16_t EffectiveSystemLinkPort();
uint16_t NativePortForGuestPort(uint16_t guest_port);
// What a peer has told of itself. Datagrams for its other ports are moved as far, until this player
// leaves the session: another one may come from the same address, and want his answers there.
void NotePeerPort(uint32_t address, uint16_t port, uint64_t session_id);
void ForgetPeerPorts(uint64_t session_id);

// Called before the kernel state goes. The bridge asks the web service nothing from then on.
void ShutdownBroadcastBridge();
// Gives the router two seconds to take all mappings back, also those of sockets that are open.
void ShutdownUpnpMappings();

}  // namespace zub::system
