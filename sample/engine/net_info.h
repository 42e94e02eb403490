// How games are found, in the real game's words, which the runtime reads and writes too: a searcher
// broadcasts a probe, and hosts answer with keys and values.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "engine/net_system.h"
#include "engine/network.h"

namespace sample {

inline constexpr std::string_view kInfoProbe = "\xFF\xFF\xFF\xFFgetinfo";

struct GameInfo {
  FoundGame game;
  SessionInfo session;
};

// Returns the answer's length.
uint32_t Info_WriteAnswer(std::span<char> buffer, const GameInfo& info, const char* map);
std::optional<GameInfo> Info_ReadAnswer(std::string_view packet);

}  // namespace sample
