// Matches with others. Nothing goes onto the network before Net_Host or Net_Search is called.
#pragma once

#include <span>

#include "guest/math.h"

namespace sample {

inline constexpr uint32_t kNameSize = 16;
inline constexpr uint32_t kMaxPlayers = 8;

// All that the others know of a player.
struct PlayerState {
  char name[kNameSize];
  Vec3 position;  // of the feet
  be_f32 yaw;
  be_u32 score;
};

struct FoundGame {
  char host[kNameSize];
  be_u32 player_count;
};

enum class NetState : uint32_t { kOffline, kSearching, kHosting, kJoined };

void Net_Init();

// Both are false when the network refuses, and leave the state offline.
bool Net_Host(const char* map);
bool Net_Search();
// One of Net_FoundGames, while searching.
void Net_Join(uint32_t index);
// Back to offline, from any state. A joined game that ends gets there by itself.
void Net_Leave();

// Once a frame, in every state. Never waits.
void Net_Frame(const PlayerState& self);

NetState Net_State();
std::span<const FoundGame> Net_FoundGames();
// The other players, fewer than kMaxPlayers. Their names end with a 0, and their numbers are
// finite.
std::span<const PlayerState> Net_OtherPlayers();

}  // namespace sample
