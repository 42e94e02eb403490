// The internet has no broadcasts. So the bridge repeats a title's broadcasts to every host that the
// web service lists, or answers a probe in their names. It also leads datagrams to where a host
// really listens: at 127.0.0.1 when it shares this machine's public address, and on its moved port.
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

// A connection is made once, so this one waits for the first list of sessions.
SocketAddress RewriteConnect(KernelState* kernel_state, const SocketAddress& destination);
SocketAddress RewriteUnicast(KernelState* kernel_state, const SocketAddress& destination);

// After the datagram has been sent. Before the first list of sessions, it is kept until that comes.
void BridgeBroadcast(XSocket& socket, const Datagram& datagram);

}  // namespace zub::system
