/*
 * Stands between the title's socket calls and a host socket, and applies the System Link rules on
 * the way. Bind translates the title's port to a native one, while Connect and SendTo lead UDP
 * traffic to the port where a peer listens. SendTo then passes the datagram to the bridge, which
 * may queue answers on this socket; RecvFrom takes those before it asks the host. KeptError
 * carries the host's error code past the logging and bridging that follow in the bind, connect and
 * send paths.
 */
#include "zub/net/socket.h"

#include <algorithm>
#include <utility>

#include "platform/error.h"
#include "system_link/bridge.h"
#include "system_link/info_packets.h"
#include "system_link/settings.h"
#include "system_link/upnp.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/net/addresses.h"
#include "zub/net/system_link.h"

namespace zub::system {
namespace {

// The console's own protocol for voice and data: UDP with a part that is not encrypted.
constexpr int32_t kProtocolVdp = 254;
// With these options a title tells the console's secure layer to leave a socket alone.
constexpr platform::SocketOption kSecurityOptions[] = {{platform::kSocketLevel, 0x5801},
                                                       {platform::kSocketLevel, 0x5802}};
// QueueReceivedPacket drops the oldest packet at this length, so a title that stops reading does
// not make the queue grow without end.
constexpr size_t kMostQueuedPackets = 256;

X_STATUS StatusOf(bool succeeded) { return succeeded ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL; }

// Keeps the host's last error over its scope: the title asks for the error of its own call,
// whatever the runtime calls after that.
class KeptError {
 public:
  KeptError() = default;
  ~KeptError() { SetLastError(code); }
  KeptError(const KeptError&) = delete;

  // Read when the object is made, so a KeptError has to be declared straight after the host call
  // whose error matters, before anything is logged.
  const DWORD code = GetLastError();
};

void ExplainReservedPort(uint16_t port) {
  // The advice appears once per run, however many binds fail.
  if (static Once once; !once.Take()) return;
  // For a System Link port the advice starts one port lower, so that the setting covers that port
  // too. The subtraction is done in int: a port of 0 gives -1, which becomes 1 instead of wrapping
  // around.
  const uint32_t lowest = IsSystemLinkPort(port) ? std::max(GuestSystemLinkPort() - 1, 1) : port;
  ZUB_ERROR(Sys,
            "Network play needs port {}, and this system keeps the ports below {} from ordinary "
            "users. Allow them with 'sudo {}{}', or move the game's ports with "
            "--systemlink_port_offset=1000 (other players then find you through the web service "
            "only).",
            port, platform::kFirstUnreservedPort, platform::kReservedPortSetting, lowest);
}

}  // namespace

object_ref<XSocket> XSocket::Create(KernelState* kernel_state, int32_t family, int32_t type,
                                    int32_t protocol) {
  // The host does not know the console's own protocol and gets UDP instead. The object keeps the
  // title's number, and is_udp() accepts both.
  auto host_socket = platform::Socket::Create(
      family, type, protocol == kProtocolVdp ? platform::kProtocolUdp : protocol);
  if (!host_socket) return nullptr;
  // Port reuse lets several copies of the program on one machine bind the same port. A single copy
  // works without it, so a failure is only logged.
  if (type == platform::kSocketDatagram &&
      !host_socket->SetOption(platform::kOptionReuseAddress, 1)) {
    ZUB_WARN(Sys, "Unable to enable UDP port reuse; multiple local instances may not bind: {}",
             GetLastError());
  }
  return Adopt(kernel_state, std::move(host_socket), type, protocol);
}

object_ref<XSocket> XSocket::Adopt(KernelState* kernel_state,
                                   std::unique_ptr<platform::Socket> host_socket, int32_t type,
                                   int32_t protocol) {
  auto socket = MakeObject<XSocket>(kernel_state, std::move(host_socket), type, protocol);
  if (socket->handle()) return socket;
  // The object goes first, since destroying its host socket could change the last error that is
  // set next for the title.
  socket.reset();
  SetLastError(WSAEMFILE);
  return nullptr;
}

XSocket::XSocket(KernelState* kernel_state, std::unique_ptr<platform::Socket> host_socket,
                 int32_t type, int32_t protocol)
    : XObject(kernel_state, kKind),
      host_socket_(std::move(host_socket)),
      type_(type),
      protocol_(protocol) {}

XSocket::~XSocket() = default;

bool XSocket::is_udp() const {
  // This decides whether Bind, Connect, RecvFrom and the sends apply their System Link handling.
  // Stream sockets go to the host with their addresses as given.
  return is_datagram() && (protocol_ == platform::kProtocolUdp || protocol_ == kProtocolVdp);
}

X_STATUS XSocket::SetOption(platform::SocketOption option, uint32_t value) {
  // These options mean nothing to the host, so they are reported as set without being passed on.
  if (std::ranges::count(kSecurityOptions, option)) return X_STATUS_SUCCESS;
  // Noted before the host is asked, because BridgeBroadcast goes by this wish even where the host
  // refuses the option.
  if (option == platform::kOptionBroadcast) broadcast_requested_ = true;
  if (host_socket_->SetOption(option, value)) return X_STATUS_SUCCESS;
  const KeptError error;
  if (option == platform::kOptionBroadcast) {
    // The bridge repeats broadcasts to each host, and so works without the host's permission.
    ZUB_WARN(Sys, "Unable to enable native UDP broadcast: {}", error.code);
    return X_STATUS_SUCCESS;
  }
  ZUB_WARN(Sys, "Socket setsockopt failed level={} opt={} error={}", option.level, option.name,
           error.code);
  return X_STATUS_UNSUCCESSFUL;
}

X_STATUS XSocket::IOControl(uint32_t command, uint32_t& argument) {
  return StatusOf(host_socket_->Control(command, argument));
}

SocketAddress XSocket::NativeBindAddress(const SocketAddress& address) const {
  SocketAddress host_side = address;
  if (is_datagram()) host_side.port = NativePortForGuestPort(address.port);
  // A socket bound to loopback hears nothing from other machines, so the bind is widened to every
  // interface. The test uses the title's port, since the native one may have been moved.
  if (is_udp() && IsSystemLinkPort(address.port) && address.address == platform::kLoopbackAddress) {
    host_side.address = platform::kAnyAddress;
    ZUB_PACKET_LOG("XLive web bridge widened System Link bind 127.0.0.1:{} to 0.0.0.0:{}",
                   address.port, host_side.port);
  }
  return host_side;
}

X_STATUS XSocket::Bind(const SocketAddress& address) {
  const SocketAddress host_side = NativeBindAddress(address);
  if (!host_socket_->Bind(host_side)) {
    const KeptError error;
    ZUB_WARN(Sys, "Socket bind failed for guest port {} native port {}: {}", address.port,
             host_side.port, error.code);
    if (error.code == WSAEACCES && host_side.port < platform::kFirstUnreservedPort) {
      ExplainReservedPort(host_side.port);
    }
    return X_STATUS_UNSUCCESSFUL;
  }
  // This is the title's number, not the native one. Port 0 lets the system choose a port, so there
  // is nothing to report or to map for it.
  bound_guest_port_ = address.port;
  if (!is_datagram() || !address.port) return X_STATUS_SUCCESS;

  if (host_side.port == address.port) {
    ZUB_INFO(Sys, "UDP socket bound to port {}", address.port);
  } else {
    ZUB_INFO(Sys, "UDP socket bound to guest port {} on native port {}", address.port,
             host_side.port);
  }
  if (is_udp() && IsSystemLinkPort(address.port) && FLAGS(systemlink_upnp_enabled)) {
    // The mapping is for the native port, which is where packets from outside have to arrive.
    upnp_mapping_ = std::make_shared<UpnpMapping>(host_side.port);
  }
  return X_STATUS_SUCCESS;
}

X_STATUS XSocket::Connect(const SocketAddress& address) {
  const bool is_ipv4 = address.family == platform::kFamilyIpv4;
  const SocketAddress host_side = is_ipv4 && is_udp() ? LeadToPeer(address) : address;
  if (!host_socket_->Connect(host_side)) {
    const KeptError error;
    if (is_ipv4) {
      ZUB_WARN(Sys, "Socket connect failed for {}:{} error={}", FormatIpv4(address.address),
               address.port, error.code);
    }
    return X_STATUS_UNSUCCESSFUL;
  }
  connected_ = true;
  // The rewritten address is kept, so LogSend reports where the datagrams really go.
  if (is_ipv4) connected_peer_ = host_side;
  connected_sends_.Reset();
  return X_STATUS_SUCCESS;
}

X_STATUS XSocket::Listen(int32_t backlog) { return StatusOf(host_socket_->Listen(backlog)); }

object_ref<XSocket> XSocket::Accept(SocketAddress& out_peer) {
  std::unique_ptr<platform::Socket> accepted = host_socket_->Accept(out_peer);
  // Null has two causes: the host accepted nothing, or Adopt found no handle for the new socket
  // and dropped it. The new socket takes over the listener's type and protocol.
  return accepted ? Adopt(OwnerKernelState(), std::move(accepted), type_, protocol_) : nullptr;
}

int32_t XSocket::Recv(std::span<uint8_t> buffer, uint32_t flags) {
  return host_socket_->Receive(buffer, flags);
}

int32_t XSocket::RecvFrom(std::span<uint8_t> buffer, uint32_t flags, SocketAddress& out_source) {
  const std::optional<QueuedPacket> packet = TakeQueuedPacket();
  if (!packet) {
    const int32_t length = host_socket_->Receive(buffer, flags, &out_source);
    // A failed receive returns a negative length, which must not reach first(). Queued packets
    // skip this step because BuildInfoResponse has already written the host's address into them.
    if (length > 0 && is_udp()) CorrectHostAddress(buffer.first(length), out_source.address);
    return length;
  }
  // The packet has left the queue by now, so what does not fit is lost: 600 bytes read into a
  // buffer of 512 return 512.
  const size_t length = std::min(packet->payload.size(), buffer.size());
  std::copy_n(packet->payload.begin(), length, buffer.begin());
  out_source = packet->source;
  return static_cast<int32_t>(length);
}

int32_t XSocket::Send(std::span<const uint8_t> data, uint32_t flags) {
  const int32_t result = host_socket_->Send(data, flags);
  const KeptError error;
  if (FLAGS(xlive_web_bridge_log_packets) && connected_ && is_udp()) LogSend(data.size(), result);
  return result;
}

int32_t XSocket::SendTo(std::span<const uint8_t> data, uint32_t flags,
                        const SocketAddress& destination) {
  if (!is_udp()) return host_socket_->Send(data, flags, &destination);
  // When the title hosts a game and answers a probe, its answer holds the current map and player
  // counts. They are passed on for the web listing.
  if (const auto advert = ParseInfoResponse(data)) {
    XLiveWebClient::Get().UpdateAdvertisedSessionInfo(*advert);
  }
  const SocketAddress host_side = LeadToPeer(destination);
  const int32_t result = host_socket_->Send(data, flags, &host_side);
  // Logging and bridging below may make host calls of their own. The title still gets the result
  // and the error of this send.
  const KeptError error;
  if (FLAGS(xlive_web_bridge_log_packets) && !IsProbe(data)) {
    LogSendTo(data.size(), destination, host_side, result);
  }
  // The bridge gets the title's destination rather than `host_side`, because it tests that address
  // for a broadcast and uses its port for hosts that name none.
  BridgeBroadcast(*this, {data, flags, destination});
  return result;
}

void XSocket::LogSend(size_t length, int32_t result) {
  // Failed sends are logged each time. Next() stands first, so they advance the counter as well.
  if (!connected_sends_.Next() && result >= 0) return;
  const SocketAddress peer = connected_peer_;
  ZUB_INFO(Sys, "XLive web bridge connected UDP send {} byte(s) to {}:{} result={}", length,
           FormatIpv4(peer.address), peer.port, result);
}

void XSocket::LogSendTo(size_t length, const SocketAddress& destination,
                        const SocketAddress& host_side, int32_t result) {
  const bool is_game_port = destination.port == kOnlinePort ||
                            destination.port >= FLAGS(systemlink_base_port) ||
                            IsSystemLinkPort(destination.port);
  if (!is_game_port) return;
  if (!unconnected_sends_.Next() && result >= 0) return;
  ZUB_INFO(Sys,
           "XLive web bridge UDP sendto {} byte(s) to {}:{} native {}:{} result={} bound_port={} "
           "broadcast={}",
           length, FormatIpv4(destination.address), destination.port, FormatIpv4(host_side.address),
           host_side.port, result, bound_guest_port_.load(), broadcast_requested());
}

int32_t XSocket::Shutdown(int32_t how) { return host_socket_->Shutdown(how) ? 0 : -1; }

X_STATUS XSocket::Close() {
  upnp_mapping_.store(nullptr);
  return StatusOf(host_socket_->Close());
}

void XSocket::QueueReceivedPacket(const SocketAddress& source, std::span<const uint8_t> payload) {
  const std::lock_guard lock(queue_mutex_);
  if (receive_queue_.size() == kMostQueuedPackets) receive_queue_.pop_front();
  // The payload is copied, so the caller's bytes need to last only for this call.
  receive_queue_.push_back({source, {payload.begin(), payload.end()}});
  host_socket_->SetReadable(true);
}

std::optional<XSocket::QueuedPacket> XSocket::TakeQueuedPacket() {
  if (!HasQueuedPackets()) return std::nullopt;
  const std::lock_guard lock(queue_mutex_);
  // Checked again under the lock, since another thread may have taken the last packet after the
  // first check.
  if (receive_queue_.empty()) return std::nullopt;
  QueuedPacket packet = std::move(receive_queue_.front());
  receive_queue_.pop_front();
  // The readable mark changes under the same lock as the queue, so it cannot contradict the queue
  // after two threads have met here.
  host_socket_->SetReadable(!receive_queue_.empty());
  return packet;
}

}  // namespace zub::system
