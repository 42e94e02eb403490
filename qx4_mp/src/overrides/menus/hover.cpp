/*
 * Takes one reading of the mouse pointer and bundles it with the menu calls and the driver's
 * counter for that position. An override starts with Begin and, once it has placed the cursor,
 * calls MarkHandled, which hands the same counter back.
 */
#include "overrides/menus/hover.h"

#include <algorithm>

#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"

namespace qx4 {
namespace {

constexpr double kLeastPadding = -16;
constexpr double kLeastKeyPadding = 6;
constexpr double kMostPadding = 32;

}  // namespace

std::optional<Hover> Hover::Begin(const PPCContext& ctx, uint8_t* base, uint32_t client,
                                  bool key_form) {
  // The client is checked before GameMenus is built, as that class indexes the cursors with it.
  if (!FLAGS(mnk_menu_direct_hover) || client >= game::kClientCount) return std::nullopt;
  Point point;
  uint32_t counter;
  if (!zub::input::mnk::GetMenuPointer(&point.x, &point.y, &counter)) return std::nullopt;
  // A negative padding shrinks the area that counts as a hit. A flag of 0 gives 0 for plain
  // hovering but 6 in key form; 50 gives 32 in both.
  const auto padding =
      static_cast<float>(std::clamp(FLAGS(mnk_menu_direct_hover_padding),
                                    key_form ? kLeastKeyPadding : kLeastPadding, kMostPadding));
  return Hover{.menus = {ctx, base, client},
               .pointer = {MakeHoverPoints(point, ChosenResolution().output), padding},
               .counter = counter,
               .key_form = key_form};
}

void Hover::MarkHandled() const { zub::input::mnk::SetMenuDirectHoverItem(counter); }

}  // namespace qx4
