// The game's menus are made for a pad, with a cursor that moves from item to item. The hover puts
// that cursor under the mouse, through the game's own functions, and tells the input driver when
// it has: otherwise the driver steers there with the D-pad.
#pragma once

#include <cstdint>
#include <optional>

#include "overrides/menus/game_menus.h"
#include "overrides/menus/hover_geometry.h"
#include "overrides/menus/hover_state.h"

namespace qx4 {

// One look at the pointer.
struct Hover {
  // None while the hover is off, the pointer points nowhere, or for a client that does not exist.
  static std::optional<Hover> Begin(const PPCContext& ctx, uint8_t* base, uint32_t client,
                                    bool key_form = false);

  void MarkHandled() const;

  GameMenus menus;
  Pointer pointer;
  uint32_t counter;  // by which the driver knows this position
  bool key_form;     // an item is being chosen, so the focus has to be right at once
};

// These two answer true when the item is such a list, and the pointer has chosen a row of it.
bool TryApplyMpMenuListBoxHover(const Hover& hover, const HoverTarget& target);
bool TryApplyMpMenuOwnerDrawFeederHover(const Hover& hover, const HoverTarget& target);

}  // namespace qx4
