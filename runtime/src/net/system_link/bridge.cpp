#include "bridge.h"

#include <optional>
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

bool IsBroadcastLike(uint32_t address) { return address == 0 || (address & 0xFF) == 0xFF; }

bool IsPublicAddress(uint32_t address) {
  return address != 0 && address == XLiveWebClient::Get().KnownPublicAddress();
}

bool IsRewritten(const SocketAddress& destination) {
  return FLAGS(xlive_web_bridge_systemlink_broadcast) && IsSystemLinkPort(destination.port) &&
         !IsBroadcastLike(destination.address);
}

// Few routers turn a packet for their own public address back.
bool IsReachedByLoopback(uint32_t address) {
  return FLAGS(xlive_web_bridge_loopback_same_public_ip) && IsPublicAddress(address);
}

bool IsTurnedBack(const SocketAddress& destination) {
  return IsRewritten(destination) && destination.address != kLoopbackAddress &&
         IsReachedByLoopback(destination.address);
}

// Moves the port as far as the host at `reference` has moved its own.
void TryRewriteSystemLinkPortForSession(KernelState* kernel_state, SocketAddress& destination,
                                        uint32_t reference) {
  if (!IsRewritten(destination)) return;
  const auto sessions = GetBroadcastBridgeSessions(kernel_state);
  if (!sessions) return;
  const uint32_t base = FLAGS(systemlink_base_port);
  for (const XLiveWebSession& session : *sessions) {
    const XnAddr& host = session.session_info.host;
    const bool matches =
        host.effective_address() == reference ||
        (destination.address == kLoopbackAddress && IsPublicAddress(host.effective_address()));
    if (!matches || host.port <= base) continue;

    const uint32_t offset = host.port - base;
    const uint32_t moved = destination.port + offset;
    if (moved > UINT16_MAX) {
      ZUB_WARN(Sys,
               "XLive web bridge cannot rewrite loopback System Link port {} with offset {}; "
               "native port exceeds 65535",
               destination.port, offset);
      return;
    }
    ZUB_PACKET_LOG(
        "XLive web bridge rewrote System Link port {} -> {} using session {:016X} advertised at "
        "{}:{}",
        destination.port, moved, session.id(), FormatIpv4(reference), host.port.value());
    destination.port = moved;
    return;
  }
}

SocketAddress Rewrite(KernelState* kernel_state, const SocketAddress& destination,
                      const char* kind) {
  const bool is_turned_back = IsTurnedBack(destination);
  SocketAddress native = destination;
  if (is_turned_back) native.address = kLoopbackAddress;
  TryRewriteSystemLinkPortForSession(kernel_state, native, destination.address);
  if (is_turned_back) {
    ZUB_PACKET_LOG("XLive web bridge rewrote System Link {} {}:{} to 127.0.0.1:{}", kind,
                   FormatIpv4(destination.address), destination.port, native.port);
  }
  return native;
}

// Where the session's host hears of a datagram. Nothing when it has heard, or cannot be a host.
std::optional<SocketAddress> HostOf(const XLiveWebSession& session,
                                    const SocketAddress& destination) {
  const XnAddr& host = session.session_info.host;
  const uint32_t address = host.effective_address();
  if (IsBroadcastLike(address) || address == destination.address) return std::nullopt;
  return SocketAddress{.port = host.port ? host.port.value() : destination.port,
                       .address = address};
}

bool AnswerProbe(XSocket& socket, const SocketAddress& destination, const SessionList& sessions) {
  size_t count = 0;
  for (const XLiveWebSession& session : sessions) {
    const std::optional<SocketAddress> host = HostOf(session, destination);
    if (!host) continue;
    socket.QueueReceivedPacket(*host, BuildInfoResponse(session, *host));
    ++count;
  }
  if (count) ZUB_PACKET_LOG("XLive web bridge synthesized {} LAN infoResponse packet(s)", count);
  return count != 0;
}

void FanOut(XSocket& socket, const Datagram& datagram, const SessionList& sessions) {
  size_t count = 0;
  for (const XLiveWebSession& session : sessions) {
    std::optional<SocketAddress> host = HostOf(session, datagram.destination);
    if (!host) continue;
    host->family = datagram.destination.family;
    if (IsReachedByLoopback(host->address)) host->address = kLoopbackAddress;
    if (socket.host_socket().Send(datagram.data, datagram.flags, &*host) < 0) continue;
    ++count;
    ZUB_PACKET_LOG("XLive web bridge sent {} byte System Link probe to {}:{}", datagram.data.size(),
                   FormatIpv4(host->address), host->port);
  }
  if (count) {
    static LogCounter<64, 256> broadcasts;
    if (broadcasts.Next()) {
      ZUB_INFO(Sys, "XLive web bridged System Link broadcast to {} host(s)", count);
    }
  } else if (!sessions.empty()) {
    ZUB_PACKET_LOG("XLive web bridge had {} session(s), but no eligible remote host for {} bytes",
                   sessions.size(), datagram.data.size());
  }
}

void Bridge(XSocket& socket, const Datagram& datagram, const SessionList& sessions) {
  if (sessions.empty()) return;
  const bool is_answered = FLAGS(xlive_web_bridge_synthesize_lan_info) && IsProbe(datagram.data) &&
                           AnswerProbe(socket, datagram.destination, sessions);
  if (!is_answered) FanOut(socket, datagram, sessions);
}

}  // namespace

SocketAddress RewriteConnect(KernelState* kernel_state, const SocketAddress& destination) {
  if (IsRewritten(destination)) AwaitBroadcastBridgeSessions(kernel_state);
  const SocketAddress native = Rewrite(kernel_state, destination, "connect");
  if (native.address == destination.address) {
    ZUB_PACKET_LOG("XLive web bridge UDP connect to {}:{} native {}:{}",
                   FormatIpv4(destination.address), destination.port, FormatIpv4(native.address),
                   native.port);
  }
  return native;
}

SocketAddress RewriteUnicast(KernelState* kernel_state, const SocketAddress& destination) {
  return Rewrite(kernel_state, destination, "unicast");
}

void BridgeBroadcast(XSocket& socket, const Datagram& datagram) {
  if (!FLAGS(xlive_web_bridge_systemlink_broadcast)) return;
  const SocketAddress& destination = datagram.destination;
  if (FLAGS(xlive_web_bridge_log_packets) && IsProbe(datagram.data)) {
    ZUB_INFO(Sys, "XLive web bridge saw System Link probe to {}:{} broadcast_socket={}",
             FormatIpv4(destination.address), destination.port, socket.broadcast_requested());
  }
  // Of a socket that may broadcast, every datagram counts as one.
  if (!socket.broadcast_requested() && !IsBroadcastLike(destination.address)) return;

  if (const auto sessions = GetBroadcastBridgeSessions(socket.OwnerKernelState())) {
    Bridge(socket, datagram, *sessions);
    return;
  }
  WhenSessionsAreListed([socket = RetainObject(&socket),
                         data = std::vector(datagram.data.begin(), datagram.data.end()),
                         flags = datagram.flags, destination](const SessionList& sessions) {
    Bridge(*socket, {data, flags, destination}, sessions);
  });
}

}  // namespace zub::system
