// What a game calls its maps in front of people.
#pragma once

#include <span>
#include <string_view>

namespace zub::system {

struct PresenceName {
  std::string_view key;  // a zone's name in lower case, without folder and extension
  std::string_view display_name;
};

// A map that is in neither is shown by its own name, tidied up.
struct PresenceMapNames {
  std::span<const PresenceName> campaign_zones;
  std::span<const PresenceName> multiplayer_maps;
};

}  // namespace zub::system
