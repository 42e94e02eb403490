/*
 * Settles who the local player is: a gamertag and a 64-bit XUID, both fixed when the profile is
 * constructed. The XUID comes from its flag if that holds a usable number, and otherwise from a
 * hash of gamertag and machine name, so it stays the same while those two do.
 */
#include "zub/system/user_profile.h"

#include <cstdlib>
#include <optional>
#include <string_view>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

ZUB_FLAG_STRING(user_gamertag, zub::system::xam::UserProfile::kDefaultGamertag, "XLive",
                "Gamertag for the local profile and XLive web registration");
ZUB_FLAG_STRING(user_xuid, "", "XLive",
                "Local profile XUID. Empty derives one from gamertag and machine name");

namespace zub::system::xam {
namespace {

constexpr size_t kLongestGamertag = 15;
constexpr uint64_t kReservedXuidBits = 0x00C0000000000000;

std::string ConfiguredGamertag() {
  const std::string gamertag = cvar::GetFlagString("user_gamertag");
  if (gamertag.empty()) return UserProfile::kDefaultGamertag;
  if (gamertag.size() > kLongestGamertag) {
    ZUB_WARN(Sys, "user_gamertag '{}' is longer than 15 bytes; truncating for XLive", gamertag);
  }
  return gamertag.substr(0, kLongestGamertag);
}

std::optional<uint64_t> ConfiguredXuid() {
  const std::string text = TrimCopy(cvar::GetFlagString("user_xuid"), kWhitespace);
  // Without a prefix, a single hex letter decides: "123" is decimal, "12AB" is hexadecimal.
  const bool is_hex = HasHexPrefix(text) || text.find_first_of("ABCDEFabcdef") != text.npos;
  const uint64_t value = (is_hex ? ParseHexId(text) : ParseNumber<uint64_t>(text)).value_or(0);
  // Zero and text that is no number both lead to the derived XUID.
  if (!value) return std::nullopt;
  return value & ~kReservedXuidBits ? value & ~kReservedXuidBits : UserProfile::kDefaultXuid;
}

std::string_view MachineName() {
  for (const char* variable : {"COMPUTERNAME", "HOSTNAME"}) {
    const char* const name = std::getenv(variable);
    if (name && *name) return name;
  }
  return "local";
}

// From the 64-bit FNV-1a hash of the bytes.
uint64_t DerivedXuid(std::string_view gamertag) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const uint8_t byte : fmt::format("{}@{}", gamertag, MachineName())) {
    hash = (hash ^ byte) * 0x100000001B3;
  }
  // The mask leaves out the top byte and both reserved bits, so a derived XUID never has those
  // bits set.
  return 0xB100000000000000 | (hash & 0x003FFFFFFFFFFFFF);
}

}  // namespace

// gamertag_ must be declared before xuid_ in the class, because the hash reads it.
UserProfile::UserProfile()
    : gamertag_(ConfiguredGamertag()), xuid_(ConfiguredXuid().value_or(DerivedXuid(gamertag_))) {
  ZUB_INFO(Sys, "User profile: gamertag='{}' xuid={:016X}", gamertag_, xuid_);
}

}  // namespace zub::system::xam
