// The console's sockets and sessions, as far as the game needs them.
#pragma once

#include <optional>

#include "guest/types.h"

namespace sample {

struct NetAddress {
  static constexpr uint16_t kInternet = 2;
  static constexpr uint32_t kLoopback = 0x7F000001;
  static constexpr uint32_t kEverybody = 0xFFFFFFFF;

  // Where hosts listen.
  static NetAddress OfHost(uint32_t address);

  bool operator==(const NetAddress& other) const {
    return address == other.address && port == other.port;
  }

  be_u16 family;
  be_u16 port;
  be_u32 address;
  uint8_t zero[8];
};

// A socket for datagrams, which never waits.
class NetSocket {
 public:
  enum class Role { kHost, kGuest, kSearcher };

  bool Open(Role role);
  void Close();

  void Send(const void* data, uint32_t size, const NetAddress& to);
  // The size of the datagram, if there is one. sender() tells where it came from.
  std::optional<uint32_t> Receive(void* buffer, uint32_t size);
  const NetAddress& sender() const { return sender_; }

 private:
  be_u32 handle_;
  NetAddress receiver_;
  NetAddress sender_;
};

// All that it takes to join a session.
struct SessionInfo {
  uint8_t id[8];
  uint8_t host[36];
  uint8_t key[16];
};

// A session of players. The web service, where there is one, hears of it in the background.
class NetSession {
 public:
  bool Host(uint32_t slots);
  bool Join(const SessionInfo& info, uint32_t slots);
  void End();

  const SessionInfo& info() const { return info_; }
  // A number that is the same for all members.
  uint64_t nonce() const { return nonce_; }
  NetAddress HostAddress() const;

 private:
  bool Create(uint32_t flags, uint32_t slots);

  be_u32 handle_;
  be_u32 object_;
  be_u64 nonce_;
  SessionInfo info_;
};

void Net_StartLibrary();

}  // namespace sample
