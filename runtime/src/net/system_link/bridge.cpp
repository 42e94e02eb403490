/*
 * Sends System Link datagrams on to peers that a local broadcast cannot reach. LeadToPeer rewrites
 * a single destination with the port offsets that NotePeerPort has stored. BridgeBroadcast gives a
 * broadcast to Bridge, which goes through the listed sessions and sends a copy, queues a built
 * answer on the socket or skips the host. Without a list the datagram is copied and handed to the
 * web client's background worker, so Bridge may also run there. The offsets have a lock of their
 * own.
 */
#include "bridge.h"

#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "info_packets.h"
#include "session_cache.h"
#include "settings.h"
#include "zub/core/log_limits.h"
#include "zub/net/addresses.h"
#include "zub/net/system_link.h"
#include "zub/net/web_client.h"

namespace zub::system {
namespace {

using platform::kLoopbackAddress;

// How far peers have moved their ports, by address.
class MovedPorts {
 public:
  void Store(uint32_t address, uint32_t offset, uint64_t session_id) {
    const std::lock_guard lock(mutex_);
    peers_[address] = {offset, session_id};
  }
  void Forget(uint64_t session_id) {
    const std::lock_guard lock(mutex_);
    // An address has one entry, and the latest note wins. If it was noted for session A and then
    // for B, forgetting A leaves it in place.
    std::erase_if(peers_, [&](const auto& each) { return each.second.session_id == session_id; });
  }
  uint32_t OffsetOf(uint32_t address) {
    const std::lock_guard lock(mutex_);
    const auto found = peers_.find(address);
    // An unknown address gets offset 0, which leaves the port as it is.
    return found != peers_.end() ? found->second.offset : 0;
  }

 private:
  struct Peer {
    uint32_t offset;
    uint64_t session_id;
  };

  std::mutex mutex_;
  std::unordered_map<uint32_t, Peer> peers_;
};

MovedPorts moved_ports;

bool IsBroadcastLike(uint32_t address) { return address == 0 || (address & 0xFF) == 0xFF; }

bool IsPublicAddress(uint32_t address) {
  // Without the first test, an address of 0 would match a public address of 0.
  return address != 0 && address == XLiveWebClient::Get().KnownPublicAddress();
}

bool Repeat(XSocket& socket, const Datagram& datagram, const SocketAddress& receiver) {
  // This uses the host socket directly. XSocket::SendTo would give the copy back to the bridge,
  // again and again on a socket that has asked for broadcasts.
  if (socket.host_socket().Send(datagram.data, datagram.flags, &receiver) < 0) return false;
  ZUB_PACKET_LOG("XLive web bridge sent {} byte System Link probe to {}:{}", datagram.data.size(),
                 FormatIpv4(receiver.address), receiver.port);
  return true;
}

// For a host behind this player's own public address. One in the house has heard what was broadcast
// to its own port. One on this machine has another port than this copy of the program.
bool RepeatToNeighbour(XSocket& socket, const Datagram& datagram, uint16_t port) {
  const SocketAddress& destination = datagram.destination;
  // Both ways can apply to one host, which still counts as one receiver.
  bool is_sent = false;
  if (port != destination.port && IsBroadcastLike(destination.address)) {
    is_sent |= Repeat(socket, datagram, {.port = port, .address = destination.address});
  }
  if (port != EffectiveSystemLinkPort() && FLAGS(xlive_web_bridge_loopback_same_public_ip)) {
    is_sent |= Repeat(socket, datagram, {.port = port, .address = kLoopbackAddress});
  }
  return is_sent;
}

void Bridge(XSocket& socket, const Datagram& datagram, const SessionList& sessions) {
  const SocketAddress& destination = datagram.destination;
  const bool is_answered = FLAGS(xlive_web_bridge_synthesize_lan_info) && IsProbe(datagram.data);
  size_t answers = 0;
  size_t receivers = 0;
  for (const XLiveWebSession& session : sessions) {
    const XnAddr& record = session.session_info.host;
    const SocketAddress host{.port = record.port ? record.port.value() : destination.port,
                             .address = record.effective_address()};
    // A host at the destination itself has already got the original datagram.
    if (IsBroadcastLike(host.address) || host.address == destination.address) continue;
    // This comes before the test for built answers, so a neighbour gets the real probe and is not
    // answered for.
    if (IsPublicAddress(host.address)) {
      receivers += RepeatToNeighbour(socket, datagram, host.port);
    } else if (is_answered) {
      // The answer waits in the socket's own queue, and RecvFrom reports it as coming from `host`.
      socket.QueueReceivedPacket(host, BuildInfoResponse(session, host));
      ++answers;
    } else {
      receivers += Repeat(socket, datagram, host);
    }
  }
  if (answers) {
    ZUB_PACKET_LOG("XLive web bridge synthesized {} LAN infoResponse packet(s)", answers);
  }
  if (receivers) {
    static LogCounter<64, 256> broadcasts;
    if (broadcasts.Next()) {
      ZUB_INFO(Sys, "XLive web bridged System Link broadcast to {} host(s)", receivers);
    }
  }
  if (!answers && !receivers && !sessions.empty()) {
    ZUB_PACKET_LOG("XLive web bridge had {} session(s), but no eligible remote host for {} bytes",
                   sessions.size(), datagram.data.size());
  }
}

}  // namespace

void NotePeerPort(uint32_t address, uint16_t port, uint64_t session_id) {
  const uint16_t base = GuestSystemLinkPort();
  // With a base of 3000, port 4000 gives an offset of 1000. A port at or below the base gives 0,
  // as the difference would wrap around.
  moved_ports.Store(address, port > base ? port - base : 0, session_id);
}

void ForgetPeerPorts(uint64_t session_id) { moved_ports.Forget(session_id); }

SocketAddress LeadToPeer(const SocketAddress& destination) {
  if (!FLAGS(xlive_web_bridge_systemlink_broadcast) || !IsSystemLinkPort(destination.port) ||
      IsBroadcastLike(destination.address)) {
    return destination;
  }
  SocketAddress host_side = destination;
  // Few routers send a packet for their own public address back into the house.
  if (FLAGS(xlive_web_bridge_loopback_same_public_ip) && IsPublicAddress(destination.address)) {
    host_side.address = kLoopbackAddress;
  }
  // The lookup uses the address after the change above, so a peer behind the player's own public
  // address is found by what was noted for loopback.
  const uint32_t offset = moved_ports.OffsetOf(host_side.address);
  // The sum has 32 bits and cannot wrap: 65000 + 1000 gives 66000, which is too high, so the port
  // stays. A changed address is kept even then.
  if (destination.port + offset <= UINT16_MAX) {
    host_side.port += offset;
  } else if (static Once once; once.Take()) {
    ZUB_WARN(Sys,
             "XLive web bridge cannot rewrite loopback System Link port {} with offset {}; native "
             "port exceeds 65535",
             destination.port, offset);
  }
  if (host_side.address != destination.address || host_side.port != destination.port) {
    ZUB_PACKET_LOG("XLive web bridge rewrote {}:{} to {}:{}", FormatIpv4(destination.address),
                   destination.port, FormatIpv4(host_side.address), host_side.port);
  }
  return host_side;
}

void BridgeBroadcast(XSocket& socket, const Datagram& datagram) {
  if (!FLAGS(xlive_web_bridge_systemlink_broadcast)) return;
  const SocketAddress& destination = datagram.destination;
  if (FLAGS(xlive_web_bridge_log_packets) && IsProbe(datagram.data)) {
    ZUB_INFO(Sys, "XLive web bridge saw System Link probe to {}:{} broadcast_socket={}",
             FormatIpv4(destination.address), destination.port, socket.broadcast_requested());
  }
  // On a socket that may broadcast, every datagram counts as a broadcast.
  if (!socket.broadcast_requested() && !IsBroadcastLike(destination.address)) return;

  // Null means that there is no list yet. An empty list is not null: it ends here without waiting.
  if (const auto sessions = GetBroadcastBridgeSessions()) {
    Bridge(socket, datagram, *sessions);
    return;
  }
  // The action runs after this call has returned, when the title may have reused its buffer or
  // closed the socket. So it holds a copy of the bytes and a reference to the socket.
  WhenSessionsAreListed([socket = RetainObject(&socket),
                         data = std::vector(datagram.data.begin(), datagram.data.end()),
                         flags = datagram.flags, destination](const SessionList& sessions) {
    Bridge(*socket, {data, flags, destination}, sessions);
  });
}

}  // namespace zub::system
