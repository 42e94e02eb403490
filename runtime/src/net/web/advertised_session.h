// What the service knows of a session from this player, or should know.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace zub::system::web {

// The base64 texts of user-data records, by their ids.
using UserData = std::map<uint32_t, std::string>;

// What only the host tells the service of a session.
struct Hosting {
  std::string title;
  uint32_t media_id = 0;
  uint32_t version = 0;
  std::string address;  // the machine's public one
  uint16_t port = 0;
  uint32_t flags = 0;             // as the title gave them
  uint32_t advertised_flags = 0;  // what the service is told instead
  uint32_t public_slots = 0;
  uint32_t private_slots = 0;

  bool operator==(const Hosting&) const = default;
};

enum class Membership : uint8_t { kExpected, kInPublicSlot, kInPrivateSlot };
using Members = std::map<uint64_t, Membership>;  // by xuid

struct AdvertisedSession {
  std::optional<Hosting> hosting;  // nothing when another machine is the host
  Members members;
  UserData properties;
  std::vector<uint8_t> qos_data;  // for those who measure their connection to the host

  bool operator==(const AdvertisedSession&) const = default;
};
using AdvertisedSessions = std::map<uint64_t, AdvertisedSession>;  // by id

}  // namespace zub::system::web
