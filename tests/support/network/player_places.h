// What the sample logs of the other players, with net_showPlayers.
#pragma once

#include <regex>
#include <set>
#include <string>

namespace zub::test {

inline bool HasMoved(const std::string& player, const std::string& log) {
  const std::regex line(player + R"( is at -?\d+ -?\d+)");
  std::set<std::string> places;
  for (std::sregex_iterator each(log.begin(), log.end(), line), end; each != end; ++each) {
    places.insert(each->str());
  }
  return places.size() >= 4;
}

}  // namespace zub::test
