// Shows in the chat client what the player is doing. Any thread may tell it; it never calls back.
#pragma once

#include <cstdint>
#include <string_view>

#include "zub/title/names.h"

namespace zub::system {

class DiscordPresenceClient {
 public:
  // The process's one client, which shuts itself down at the process's end.
  static DiscordPresenceClient& Get();

  // The tables in `names` have to live as long as the process.
  void SetMapNames(const PresenceMapNames& names);

  void ResetToMenus();
  void SetActiveMap(std::string_view map);
  // Empty texts and counts that are not above 0 leave what was told before.
  void SetSessionInfo(uint64_t session_id, std::string_view map, std::string_view game_type,
                      int32_t current_players, int32_t max_players);

  // Takes the activity down, until it is told something again.
  void Shutdown();

 private:
  DiscordPresenceClient() = default;
  ~DiscordPresenceClient() { Shutdown(); }
};

}  // namespace zub::system
