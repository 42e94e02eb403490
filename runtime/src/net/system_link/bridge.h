// The internet has no broadcasts. So the bridge repeats a title's broadcasts to every host that the
// web service lists, or answers a probe in their names. Those behind the same public address answer
// for themselves: they are in the house, or on this machine. It also leads datagrams to the ports
// that a peer has moved.
#pragma once

#include <cstdint>
#include <span>

#include "zub/net/socket.h"

namespace zub::system {

struct Datagram {
  std::span<const uint8_t> data;
  uint32_t flags;
  SocketAddress destination;  // the title's own
};

// Where the peer at the title's destination really listens.
SocketAddress LeadToPeer(const SocketAddress& destination);

// After the datagram has been sent. Before a search's first list of sessions, it is kept until that
// comes.
void BridgeBroadcast(XSocket& socket, const Datagram& datagram);

}  // namespace zub::system
