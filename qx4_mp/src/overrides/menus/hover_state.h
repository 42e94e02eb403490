// What the hover remembers from frame to frame. Only the game's main thread comes here.
#pragma once

#include <cstdint>

#include "overrides/menus/game_menus.h"

namespace qx4 {

// An item of a menu, and where it is. One that is in no open menu has no menu, and the index -1.
struct HoverTarget {
  UiPtr ui;
  MenuPtr menu;
  uint32_t client = 0;
  ItemPtr item;
  int32_t index = -1;

  bool operator==(const HoverTarget& other) const;
};

// Counts a sighting. True when the pointer has stayed on the target for long enough.
bool IsMenuHoverCandidateStable(const HoverTarget& target);

// How a target differs from the last one in its menu.
struct HoverChange {
  bool of_place;
  bool of_item;
};
HoverChange RecordMenuHoverTarget(const HoverTarget& target);

// `owner` is the feeder's item, or what else the game knows it by.
uint64_t FeederKey(uint32_t client, uint32_t owner, float feeder);
// False when the row is the one that was recorded last.
bool RecordFeederRow(uint64_t key, int32_t row);

void ForgetHoverState();

}  // namespace qx4
