// The item under the pointer.

#include <algorithm>

#include "override_support.h"
#include "overrides/menus/hover.h"
#include "overrides/menus/hover_log.h"
#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"

namespace qx4 {
namespace {

using zub::guest::CallGuest;

// Makes an item the hovered one, once it is stable or a choosing key is pressed. If the cursor is
// already there and neither place nor item has changed, nothing is asked of the game. The menu
// must have a cursor, which ApplyMpMenuDirectHover has checked.
void ApplyItemHover(const Hover& hover, const HoverTarget& target) {
  if (!hover.key_form && !IsMenuHoverCandidateStable(target)) return;
  zub::be_s32& cursor = *hover.menus.Cursor(target.menu);
  // Compared before the write below, which would hide that the game had moved the cursor.
  const bool was_elsewhere = cursor != target.index;
  cursor = target.index;
  const HoverChange change = RecordMenuHoverTarget(target);
  const bool is_new = hover.key_form || change.of_place;
  // The game has moved the cursor away, or put another item in this place.
  const bool is_stale = was_elsewhere || change.of_item;
  if (is_new || (is_stale && FLAGS(mnk_menu_direct_hover_cursor_only))) {
    hover.menus.FocusMenuItemForHover(target.ui, target.menu, target.item);
  } else if (is_stale) {
    hover.menus.SetCursor(target.menu, target.index);
  }
}

// The first list that takes the pointer has it; otherwise the item that is hit best.
void HoverOverItems(const Hover& hover, UiPtr ui, MenuPtr menu, bool accepts_near) {
  const GameMenus& menus = hover.menus;
  std::optional<Hit> best_hit;
  HoverTarget best;
  int32_t index = 0;
  for (const uint32_t address : menus.Items(menu)) {
    const ItemPtr item = menus.At<game::Item>(address);
    // The index advances before anything is skipped, so null and decorative items count and it
    // stays the item's position in the menu.
    const HoverTarget target = {ui, menu, menus.client(), item, index++};
    if (!item || item->flags & game::Item::kDecorationFlag) continue;
    const Rect rect = HitRects(*item).front();
    if (!rect.IsValid()) continue;
    // A list wins over any item that was hit before it, because the return drops the best hit so
    // far.
    if (TryApplyMpMenuListBoxHover(hover, target)) return;
    if (TryApplyMpMenuOwnerDrawFeederHover(hover, target)) return;

    const std::optional<Hit> hit = HitItem(rect, hover.pointer, accepts_near);
    // Focus and visibility are asked only for a hit that would win. An item that fails them leaves
    // the earlier best in place. A large item with the pointer inside beats a small one beside it,
    // as is_only_near is compared first.
    if (hit && (!best_hit || *hit < *best_hit) && menus.CanFocus(item) && menus.IsVisible(item)) {
      best_hit = hit;
      best = target;
    }
  }
  if (!best_hit) return;
  ApplyItemHover(hover, best);
  // The hover counts as handled even while the item is still waiting to become stable.
  hover.MarkHandled();
}

void ApplyMpMenuDirectHover(const PPCContext& ctx, uint8_t* base, UiPtr ui, MenuPtr menu,
                            bool key_form) {
  if (!FLAGS(mnk_menu_direct_hover) || !ui || !menu) return;
  const AddressList stack = MenuStack(ui);
  const FrontMenus front = {.top = stack.empty() ? 0 : stack.back().value(),
                            .focused = GameMenus(ctx, base, ui->client).FocusedMenu(ui)};
  const bool is_focused = front.focused == menu.guest_address();
  // Only the focused menu or the top of the stack may take the pointer. With an empty stack, top
  // is 0 and any menu passes.
  if (!is_focused && front.top && front.top != menu.guest_address()) {
    return LogMpMenuHoverSkipOnce(ui, menu, front);
  }
  const std::optional<Hover> hover = Hover::Begin(ctx, base, ui->client, key_form);
  // The code below relies on this: ApplyItemHover dereferences the cursor without a test.
  if (!hover || !hover->menus.Cursor(menu) || hover->menus.Items(menu).empty()) return;
  LogMpMenuHoverProbeOnce(hover->menus, ui, menu, front, hover->pointer.points.front());
  // The band around items counts for the focused menu and those on the stack. After the test
  // above, only an unfocused menu with an empty stack goes without it.
  HoverOverItems(*hover, ui, menu, is_focused || Lists(stack, menu.guest_address()));
}

// The menu that a pass paints last. It paints the menus that are open beside the stack, and then
// the stack.
MenuPtr LastMenuOfPass(uint8_t* base, UiPtr ui, bool is_second_pass) {
  // Each match replaces the one before, so the menu painted last remains. It stays null if no menu
  // belongs to the pass, and the hover then does nothing.
  MenuPtr last;
  for (const AddressList list : {ActiveMenus(ui), MenuStack(ui)}) {
    for (const uint32_t address : list) {
      const MenuPtr menu = game::At<game::Menu>(base, address);
      // The masked flag is turned into a bool first, since a set bit other than the lowest would
      // not compare equal to true.
      if (menu && static_cast<bool>(menu->flags & game::Menu::kSecondPassFlag) == is_second_pass) {
        last = menu;
      }
    }
  }
  return last;
}

}  // namespace

QX4_HOOK(MenuDirectHoverHook_823531C8, zub_823531C8) {
  // The arguments are read before the call, because the game's function may overwrite the
  // registers and leaves its result in r3.
  const UiPtr ui = game::At<game::UiContext>(base, ctx.r3.u32);
  const MenuPtr menu = game::At<game::Menu>(base, ctx.r4.u32);
  if (CallGuest(body, ctx, base)) ApplyMpMenuDirectHover(ctx, base, ui, menu, false);
}

// r5 is the key, r6 whether it is pressed.
QX4_HOOK(MenuKeyHoverHook_82354D28, zub_82354D28) {
  // Only the press of a choosing key counts, not its release. Other keys still run the hover, but
  // wait for a stable target.
  const bool chooses = ctx.r6.u32 && std::ranges::count(game::kChoosingKeys, ctx.r5.u32);
  // The hover comes before the game's own function, so the key acts on the item under the pointer.
  ApplyMpMenuDirectHover(ctx, base, game::At<game::UiContext>(base, ctx.r3.u32),
                         game::At<game::Menu>(base, ctx.r4.u32), chooses);
  CallGuest(body, ctx, base);
}

QX4_HOOK(MenuFocusHoverHook_82355410, zub_82355410) {
  const UiPtr ui = game::At<game::UiContext>(base, ctx.r3.u32);
  const bool is_second_pass = ctx.r4.u32 & 1;
  // Cleared ahead of the early return, so it happens on each call, whatever the game answers.
  zub::input::mnk::ClearMenuDirectHoverItem();
  if (!CallGuest(body, ctx, base) || !ui) return;
  ApplyMpMenuDirectHover(ctx, base, ui, LastMenuOfPass(base, ui, is_second_pass), false);
}

}  // namespace qx4
