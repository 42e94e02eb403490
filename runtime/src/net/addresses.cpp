/*
 * Makes, converts and prints the network identifiers of the local machine and player. IPv4
 * addresses are numbers with the first octet in the top byte, and MAC addresses are byte arrays
 * that convert to and from a number whose highest byte comes first. The parsers answer nothing for
 * text they cannot read.
 */
#include "zub/net/addresses.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>

#include "platform/sockets.h"
#include "zub/core/text.h"
#include "zub/net/system_link.h"
#include "zub/system/kernel_state.h"
#include "zub/system/user_profile.h"

namespace zub::system {
namespace {

// The address is made of the number's six low bytes.
MacAddress MacAddressOf(uint64_t value) {
  MacAddress mac;
  // The shifts run from 40 down to 0, so the highest of the six bytes comes first.
  for (size_t i = 0; i < mac.size(); ++i) mac[i] = static_cast<uint8_t>(value >> (40 - 8 * i));
  return mac;
}

}  // namespace

uint64_t NewSystemLinkSessionId() {
  std::random_device device;
  // Starts at 1, so 0 is never drawn.
  return std::uniform_int_distribution<uint64_t>(1, kLastSystemLinkXnKid)(device);
}

uint32_t LocalIPv4Address() {
  return platform::FindLocalAddress().value_or(platform::kLoopbackAddress);
}

// Answers 0 while there is no kernel state or no user profile.
uint64_t LocalXuid(const KernelState* kernel_state) {
  return kernel_state && kernel_state->user_profile() ? kernel_state->user_profile()->xuid() : 0;
}

MacAddress EnetAddressOf(uint64_t xuid) {
  constexpr uint8_t kLocallyAdministered = 0x02;
  MacAddress mac = MacAddressOf(xuid);
  // Overwrites the top byte: 0x0009123456789ABC becomes 02 34 56 78 9A BC. XUIDs that share their
  // low five bytes therefore get the same address.
  mac[0] = kLocallyAdministered;
  return mac;
}

// Mixes in the low 16 bits of the offset: 1000 is 0x03E8, so byte 1 is XORed with 0x03 and byte 2
// with 0xE8. Applying it twice restores the address.
MacAddress WithPortOffset(MacAddress mac) {
  const uint32_t offset = FLAGS(systemlink_port_offset);
  mac[1] ^= static_cast<uint8_t>(offset >> 8);
  mac[2] ^= static_cast<uint8_t>(offset);
  return mac;
}

uint64_t MacAddressValue(const MacAddress& mac) {
  uint64_t value = 0;
  for (const uint8_t byte : mac) value = value << 8 | byte;
  return value;
}

std::string FormatIpv4(uint32_t address) {
  return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 0xFF, address >> 8 & 0xFF,
                     address & 0xFF);
}

std::string FormatMacAddress(const MacAddress& mac) {
  return fmt::format("{:012X}", MacAddressValue(mac));
}

std::optional<uint32_t> ParseDottedIpv4(std::string_view text) {
  uint32_t address = 0;
  for (int part = 0; part < 4; ++part) {
    const size_t dot = text.find('.');
    const std::optional<uint8_t> octet = ParseNumber<uint8_t>(text.substr(0, dot));
    if (!octet) return std::nullopt;
    address = address << 8 | *octet;
    text = dot == text.npos ? "" : text.substr(dot + 1);
  }
  return address;
}

std::optional<MacAddress> ParseMacAddressText(std::string_view text) {
  std::string digits(text);
  std::erase_if(digits, [](char letter) { return letter == '-' || letter == ':'; });
  const std::optional<uint64_t> value = ParseNumber<uint64_t>(digits, 16);
  // Counted after the separators are gone, so a number with too few digits is refused even if it
  // parses.
  if (digits.size() != 2 * sizeof(MacAddress) || !value) return std::nullopt;
  return MacAddressOf(*value);
}

}  // namespace zub::system
