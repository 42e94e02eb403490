// How the title, its maps' files and its kinds of match are named. What people call the maps comes
// with the guest program (qx4_map_names.h).
#pragma once

#include <span>
#include <string_view>

namespace zub::title {

inline constexpr std::string_view kShortName = "QX4";

inline constexpr std::string_view kMultiplayerMapPrefix = "mp_qx_";
// While it loads, a title advertises a placeholder that begins so, in place of a map.
inline constexpr std::string_view kUnknownMap = "mp_unknown";
// A map's loading screen is a zone of its own.
inline constexpr std::string_view kLoadingSuffix = "_load";

inline constexpr std::string_view kDefaultGameType = "war";

}  // namespace zub::title

namespace zub::system {

struct PresenceName {
  std::string_view key;  // a zone's name in lower case, without folder and extension
  std::string_view display_name;
};

// A map that is in neither table is shown by its own name, tidied up.
struct PresenceMapNames {
  std::span<const PresenceName> campaign_zones;
  std::span<const PresenceName> multiplayer_maps;
};

inline constexpr PresenceName kPresenceGameTypes[] = {
    {"war", "Team Deathmatch"},   {"dm", "Free-for-All"}, {"dom", "Domination"},
    {"sd", "Search and Destroy"}, {"sab", "Sabotage"},    {"koth", "Headquarters"},
    {"ctf", "Capture the Flag"},
};

}  // namespace zub::system
