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
  SocketAddress destination;  // as the title gave it
};

// Where the peer at the title's destination really listens.
SocketAddress LeadToPeer(const SocketAddress& destination);

// Called after the datagram itself has been sent. While a search has no list of sessions yet, the
// datagram is kept until the first one comes.
void BridgeBroadcast(XSocket& socket, const Datagram& datagram);

}  // namespace zub::system
