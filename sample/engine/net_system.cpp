/*
 * Wraps the console's network library and its session messages in two classes. Net_StartLibrary
 * has to run before either is used. A NetSocket is opened for a role, which decides its port and
 * whether it may broadcast. A NetSession creates and deletes its session by messages, and
 * registers the session's key in between. In both, a handle of 0 means that nothing is open, so
 * closing or ending twice does no harm.
 */
#include "engine/net_system.h"

#include "guest/functions.h"

namespace sample {
namespace {

constexpr uint32_t kTitle = 1;  // who calls the network library
constexpr uint32_t kLibraryVersion = 0x0202;

constexpr int32_t kDatagrams = 2;
constexpr int32_t kVoiceAndData = 254;
constexpr uint32_t kNoSocket = 0xFFFFFFFF;
constexpr uint32_t kNonBlocking = 0x8004667E;
constexpr int32_t kSocketLevel = 0xFFFF;
constexpr int32_t kBroadcastOption = 0x20;

constexpr uint32_t kSessionApp = 0xFB;
constexpr uint32_t kHostsSession = 0x01;
constexpr uint32_t kUsesPeerNetwork = 0x20;

struct CreateSession {
  static constexpr uint32_t kId = 0x000B0010;

  be_u32 session;
  be_u32 flags;
  be_u32 public_slots;
  be_u32 private_slots;
  be_u32 user;
  Ptr<SessionInfo> info;
  Ptr<be_u64> nonce;
};

struct DeleteSession {
  static constexpr uint32_t kId = 0x000B0011;

  be_u32 session;
  be_u32 flags;
  be_u64 nonce;
};

template <class Message>
bool Tell(const Message& message) {
  return XMsgInProcessCall(kSessionApp, Message::kId, Local(message), sizeof(message)) == 0;
}

}  // namespace

void Net_StartLibrary() {
  NetDll_XNetStartup(kTitle, nullptr);
  NetDll_WSAStartup(kTitle, kLibraryVersion, nullptr);
}

NetAddress NetAddress::OfHost(uint32_t address) {
  // Hosts all listen on the same port, so an address is enough to reach one.
  return {kInternet, static_cast<uint16_t>(NetDll_XNetGetSystemLinkPort()), address};
}

// Only a host needs a port that others know. And only a searcher may broadcast, since all that such
// a socket sends goes to every host of the web service.
bool NetSocket::Open(Role role) {
  const uint32_t socket = NetDll_socket(kTitle, NetAddress::kInternet, kDatagrams, kVoiceAndData);
  if (socket == kNoSocket) return false;
  handle_ = socket;
  be_u32* const on = Local<be_u32>(1);
  // Without this, Receive would hold up the frame until a datagram came.
  NetDll_ioctlsocket(kTitle, socket, kNonBlocking, on);
  if (role == Role::kSearcher) {
    NetDll_setsockopt(kTitle, socket, kSocketLevel, kBroadcastOption, on, sizeof(*on));
  }
  // Address 0 stands for any local address. Port 0 lets the library choose a free one.
  const NetAddress own =
      role == Role::kHost ? NetAddress::OfHost(0) : NetAddress{NetAddress::kInternet, 0, 0};
  if (NetDll_bind(kTitle, socket, Local(own), sizeof(own)) == 0) return true;
  Close();
  return false;
}

void NetSocket::Close() {
  if (handle_) NetDll_closesocket(kTitle, handle_);
  handle_ = 0;
}

void NetSocket::Send(const void* data, uint32_t size, const NetAddress& to) {
  // The call is given a pointer to the member, since the caller's address may be a temporary.
  receiver_ = to;
  NetDll_sendto(kTitle, handle_, data, size, 0, &receiver_, sizeof(receiver_));
}

std::optional<uint32_t> NetSocket::Receive(void* buffer, uint32_t size) {
  if (!handle_) return std::nullopt;
  const int32_t result = NetDll_recvfrom(kTitle, handle_, buffer, size, 0, &sender_, nullptr);
  // An empty queue and a real error look the same to the caller. A datagram of 0 bytes is still a
  // datagram.
  if (result < 0) return std::nullopt;
  return result;
}

bool NetSession::Host(uint32_t slots) {
  End();
  return Create(kHostsSession | kUsesPeerNetwork, slots);
}

bool NetSession::Join(const SessionInfo& info, uint32_t slots) {
  End();
  // End has just cleared info_, so the copy must follow it. For the same reason info must not
  // refer to this session's own info().
  info_ = info;
  return Create(kUsesPeerNetwork, slots);
}

bool NetSession::Create(uint32_t flags, uint32_t slots) {
  if (XamSessionCreateHandle(&handle_) != 0) return false;
  // The message carries pointers to info_ and nonce_. For a host info_ is still all zero here, and
  // the call fills it in.
  if (XamSessionRefObjByHandle(handle_, &object_) != 0 ||
      !Tell(CreateSession{object_, flags, slots, 0, 0, &info_, &nonce_})) {
    NtClose(handle_);
    *this = {};
    return false;
  }
  // This has to wait for the creation, since a host has no id or key before it.
  NetDll_XNetRegisterKey(kTitle, info_.id, info_.key);
  return true;
}

void NetSession::End() {
  if (!handle_) return;
  // The id and the nonce are needed for taking the session down, so the members are cleared last.
  NetDll_XNetUnregisterKey(kTitle, info_.id);
  Tell(DeleteSession{object_, 0, nonce_});
  NtClose(handle_);
  *this = {};
}

NetAddress NetSession::HostAddress() const {
  be_u32* const address = Local<be_u32>();
  NetDll_XNetXnAddrToInAddr(kTitle, info_.host, info_.id, address);
  return NetAddress::OfHost(*address);
}

}  // namespace sample
