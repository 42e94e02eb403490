#include "engine/network.h"

namespace sample {

bool Net_Host(const char*) { return false; }
bool Net_Search() { return false; }
void Net_Join(uint32_t) {}
void Net_Leave() {}
void Net_Frame(const PlayerState&) {}
NetState Net_State() { return NetState::kOffline; }
std::span<const FoundGame> Net_FoundGames() { return {}; }
std::span<const PlayerState> Net_OtherPlayers() { return {}; }

}  // namespace sample
