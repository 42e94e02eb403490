// The kernel object behind a guest's socket: a host socket, and the steps of System Link
// (zub/net/system_link.h) on the way to it.
//
// Operations answer a status, or a count and -1; the host's last error tells why they failed.
// Several guest threads may use one socket.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "platform/sockets.h"
#include "zub/core/log_limits.h"
#include "zub/system/object.h"

namespace zub::system {

using platform::SocketAddress;

class UpnpMapping;

class XSocket : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kSocket;

  // Null when the host makes no such socket, or no handle is left.
  static object_ref<XSocket> Create(KernelState* kernel_state, int32_t family, int32_t type,
                                    int32_t protocol);
  XSocket(KernelState* kernel_state, std::unique_ptr<platform::Socket> host_socket, int32_t type,
          int32_t protocol);

  platform::Socket& host_socket() const { return *host_socket_; }
  bool broadcast_requested() const { return broadcast_requested_; }

  X_STATUS SetOption(platform::SocketOption option, uint32_t value);
  X_STATUS IOControl(uint32_t command, uint32_t& argument);

  X_STATUS Bind(const SocketAddress& address);
  X_STATUS Connect(const SocketAddress& address);
  X_STATUS Listen(int32_t backlog);
  object_ref<XSocket> Accept(SocketAddress& out_peer);

  int32_t Recv(std::span<uint8_t> buffer, uint32_t flags);
  // Packets from QueueReceivedPacket come first. One that is longer than the buffer is cut.
  int32_t RecvFrom(std::span<uint8_t> buffer, uint32_t flags, SocketAddress& out_source);
  int32_t Send(std::span<const uint8_t> data, uint32_t flags);
  int32_t SendTo(std::span<const uint8_t> data, uint32_t flags, const SocketAddress& destination);

  int32_t Shutdown(int32_t how);
  X_STATUS Close();

  // Has the title receive a datagram that no peer has sent. When too many wait, the oldest are
  // dropped.
  void QueueReceivedPacket(const SocketAddress& source, std::span<const uint8_t> payload);
  bool HasQueuedPackets() const { return host_socket_->is_readable(); }

 protected:
  ~XSocket() override;

 private:
  struct QueuedPacket {
    SocketAddress source;
    std::vector<uint8_t> payload;
  };

  static object_ref<XSocket> Adopt(KernelState* kernel_state,
                                   std::unique_ptr<platform::Socket> host_socket, int32_t type,
                                   int32_t protocol);

  bool is_datagram() const { return type_ == platform::kSocketDatagram; }
  bool is_udp() const;
  SocketAddress NativeBindAddress(const SocketAddress& address) const;
  std::optional<QueuedPacket> TakeQueuedPacket();
  void LogSend(size_t length, int32_t result);
  void LogSendTo(size_t length, const SocketAddress& destination, const SocketAddress& host_side,
                 int32_t result);

  const std::unique_ptr<platform::Socket> host_socket_;
  const int32_t type_;
  const int32_t protocol_;  // as the title gave it
  std::atomic<bool> broadcast_requested_{false};
  std::atomic<std::shared_ptr<UpnpMapping>> upnp_mapping_;

  // For the packet log.
  std::atomic<uint16_t> bound_guest_port_{0};
  std::atomic<bool> connected_{false};
  std::atomic<SocketAddress> connected_peer_;
  LogCounter<32, 256> connected_sends_;
  LogCounter<64, 256> unconnected_sends_;

  std::mutex queue_mutex_;
  std::deque<QueuedPacket> receive_queue_;
};

}  // namespace zub::system
