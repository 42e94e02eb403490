// How consoles and sessions are named on the network, and who this one is.
//
// The console has a secure layer that turns a peer's record into an address to send to. There is
// none here: a record holds the real IPv4 address, and all sessions have the same key. IPv4
// addresses are numbers, with the first octet in the top byte.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "zub/core/endian.h"

namespace zub::system {

class KernelState;

using MacAddress = std::array<uint8_t, 6>;

struct XnAddr {
  be_u32 ip;
  be_u32 online_ip;
  be_u16 port;
  MacAddress mac;
  uint8_t online_data[20];

  static XnAddr At(uint32_t address, uint16_t port, const MacAddress& mac) {
    return {address, address, port, mac};
  }

  uint32_t effective_address() const { return online_ip ? online_ip : ip; }
};
static_assert(sizeof(XnAddr) == 36);

// A session's id. Records hold it at any alignment.
struct XnKid {
  uint8_t bytes[8];

  uint64_t value() const { return LoadBig<uint64_t>(bytes); }
  XnKid& operator=(uint64_t id) {
    StoreBig<uint64_t>(bytes, id);
    return *this;
  }
};

using XnKey = std::array<uint8_t, 16>;

struct XSessionInfo {
  XnKid id;
  XnAddr host;
  XnKey key;
};
static_assert(sizeof(XSessionInfo) == 60);

// Where consoles play over the internet.
inline constexpr uint16_t kOnlinePort = 3074;

inline constexpr XnKey kSessionKey = {0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07,
                                      0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F};

// Peers never exchange a session's nonce: each derives it from the id.
constexpr uint64_t SessionNonce(uint64_t session_id) { return session_id ^ 0x5158344E4F4E4345; }

inline constexpr uint64_t kLastSystemLinkXnKid = 0x00FFFFFFFFFFFFFF;
constexpr bool IsSystemLinkXnKid(uint64_t id) { return id != 0 && id <= kLastSystemLinkXnKid; }
uint64_t NewSystemLinkSessionId();

// This machine's address, which may change while the program runs. The loopback address on a
// machine without a network.
uint32_t LocalIPv4Address();
// 0 while nobody is signed in.
uint64_t LocalXuid(const KernelState* kernel_state);

// The hardware address of a player's console.
MacAddress EnetAddressOf(uint64_t xuid);
// The address with this copy's port offset in it, which tells copies of the program on one machine
// apart.
MacAddress WithPortOffset(MacAddress mac);
uint64_t MacAddressValue(const MacAddress& mac);

std::string FormatIpv4(uint32_t address);
std::string FormatMacAddress(const MacAddress& mac);
// What follows a fourth dot is ignored.
std::optional<uint32_t> ParseDottedIpv4(std::string_view text);
// Twelve hexadecimal digits, with dashes and colons anywhere.
std::optional<MacAddress> ParseMacAddressText(std::string_view text);

}  // namespace zub::system
