// What the hover finds in the game's menus, for whoever wonders why an item does not answer. Each
// message comes once for each of the first few menus.
#pragma once

#include <cstdint>

#include "overrides/menus/game_menus.h"
#include "overrides/menus/hover_geometry.h"

namespace qx4 {

// The menus that may have the pointer. Either may be 0.
struct FrontMenus {
  uint32_t top;
  uint32_t focused;
};

void LogMpMenuHoverSkipOnce(UiPtr ui, MenuPtr menu, FrontMenus front);
void LogMpMenuHoverProbeOnce(const GameMenus& menus, UiPtr ui, MenuPtr menu, FrontMenus front,
                             Point pointer);
void LogOwnerDrawFeederHoverOnce(uint32_t client, uint32_t owner, float feeder, int32_t count,
                                 const Rect& rect, int32_t row);

void ForgetHoverMessages();

}  // namespace qx4
