/*
 * Turns the reported facts into the texts and party numbers of a presence. ComposeActivity first
 * normalizes the map's name, so that it can serve as a key into the name tables. A campaign zone
 * decides the whole text; otherwise the map, the game type and the player counts do. Names that no
 * table has are made readable by FormatPresenceName.
 */
#include "activity.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>
#include <optional>

#include "zub/core/text.h"

namespace zub::system {
namespace {

std::optional<std::string> FindName(std::span<const PresenceName> table, std::string_view key) {
  const auto row = std::ranges::find(table, key, &PresenceName::key);
  return row == table.end() ? std::nullopt : std::optional(std::string(row->display_name));
}

// Removes the first of the prefixes that the text begins with.
std::string_view WithoutPrefix(std::string_view text,
                               std::initializer_list<std::string_view> prefixes) {
  for (const std::string_view prefix : prefixes) {
    if (text.starts_with(prefix)) return text.substr(prefix.size());
  }
  return text;
}

// The table is asked with the prefix still on; the prefix is removed just for the fallback.
std::string MapDisplayName(std::string_view map, const PresenceMapNames& names) {
  return FindName(names.multiplayer_maps, map)
      .value_or(
          FormatPresenceName(WithoutPrefix(map, {title::kMultiplayerMapPrefix, "mp_", "qx_"})));
}

std::string GameTypeDisplayName(std::string_view game_type) {
  const std::string name =
      FindName(kPresenceGameTypes, game_type).value_or(FormatPresenceName(game_type));
  return name.empty() ? "Playing" : name;
}

}  // namespace

std::string NormalizePresenceMapName(std::string_view name) {
  name = TrimWhitespace(name);
  // Without a slash, find_last_of gives npos, and adding 1 wraps to 0, so nothing is removed.
  name.remove_prefix(name.find_last_of("/\\") + 1);
  std::string lower(name.substr(0, name.find('.')));
  // Lowered before the prefixes are compared, as those are in lower case: "maps/Patch_Town.ff" has
  // become "patch_town" here and loses "patch_" next.
  std::ranges::transform(lower, lower.begin(), LowerAscii);
  // From here `name` looks into `lower`, so the result has to be copied out before returning.
  name = WithoutPrefix(lower, {"localized_", "patch_"});
  if (name.ends_with(title::kLoadingSuffix)) name.remove_suffix(title::kLoadingSuffix.size());
  return std::string(name);
}

std::string FormatPresenceName(std::string_view name) {
  std::string words;
  for (const char letter : name) {
    // True at the start as well, so leading separators vanish and a run of them makes one space:
    // "_BIG__red-barn" becomes "Big Red Barn".
    const bool begins_word = words.empty() || words.back() == ' ';
    const char lower = LowerAscii(letter);
    if (letter == ' ' || letter == '-' || letter == '_') {
      if (!begins_word) words += ' ';
    } else {
      words += begins_word && lower >= 'a' && lower <= 'z' ? lower - 'a' + 'A' : lower;
    }
  }
  return words;
}

PresenceActivity ComposeActivity(const PresenceFacts& facts, const PresenceMapNames& names,
                                 uint32_t default_max_players, std::string_view large_image) {
  PresenceActivity activity;
  const std::string map = NormalizePresenceMapName(facts.active_map);
  if (const std::optional<std::string> level = FindName(names.campaign_zones, map)) {
    // party_max stays 0, so a campaign shows no party even when player counts were reported.
    activity = {.details = "Playing Campaign", .state = *level, .is_campaign = true};
  } else {
    const std::string map_name = facts.in_gameplay ? MapDisplayName(map, names) : "";
    activity.details = map_name.empty() ? "In Menus" : "Map: " + map_name;
    activity.state = facts.in_gameplay ? "Playing" : "Browsing menus";
    // In gameplay a missing maximum is replaced by the default; in the menus it stays 0, which
    // means no party.
    activity.party_max =
        !facts.max_players && facts.in_gameplay ? default_max_players : facts.max_players;
  }
  if (activity.party_max) {
    // The player himself counts even when no number was reported: 0 of 18 is shown as 1/18, and 30
    // of 18 as 18/18. The clamp needs a maximum of at least 1, which the condition above ensures.
    activity.party_size = std::clamp(facts.current_players, 1u, activity.party_max);
    activity.state = fmt::format("{} - {}/{} players", GameTypeDisplayName(facts.game_type),
                                 activity.party_size, activity.party_max);
  }
  activity.party_id =
      facts.session_id ? fmt::format("qx4-{:016X}", facts.session_id) : "qx4-session";
  activity.large_image = TrimWhitespace(large_image);
  // The session and the reported counts are part of the key, so a change in them counts as new
  // content even where both lines read the same.
  activity.content_key =
      fmt::format("{}\n{}\n{}\n{:016X}\n{}\n{}", activity.details, activity.state,
                  activity.large_image, facts.session_id, facts.current_players, facts.max_players);
  return activity;
}

}  // namespace zub::system
