// What others see of the maps in the player's rich presence. The sample and the recompiled game
// bring a header of this name each.
#pragma once

#include "zub/title/names.h"

inline constexpr zub::system::PresenceName kMultiplayerMaps[] = {
    {"mp_qx_courtyard", "The Courtyard"},
};

inline constexpr zub::system::PresenceMapNames kMapNames = {.multiplayer_maps = kMultiplayerMaps};
