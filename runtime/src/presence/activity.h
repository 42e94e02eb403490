// From the names and numbers that the game reports to the two lines that others read.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "zub/title/names.h"

namespace zub::system {

struct PresenceFacts {
  bool in_gameplay = false;
  uint64_t session_id = 0;
  std::string active_map;
  std::string game_type;
  uint32_t current_players = 0;  // 0: not reported
  uint32_t max_players = 0;
};

struct PresenceActivity {
  std::string details;
  std::string state;
  bool is_campaign = false;
  std::string party_id;
  uint32_t party_size = 0;
  uint32_t party_max = 0;  // 0: no party
  std::string large_image;
  std::string content_key;  // equal for activities that look the same
};

std::string NormalizePresenceMapName(std::string_view name);
std::string FormatPresenceName(std::string_view name);

PresenceActivity ComposeActivity(const PresenceFacts& facts, const PresenceMapNames& names,
                                 uint32_t default_max_players, std::string_view large_image);

}  // namespace zub::system
