/*
 * Logs what the menu hover finds, each message once per key, because the hover runs again and
 * again while a menu is open. A probe writes one line for the menu and then one per item, with its
 * flags, both of its possible rectangles, its feeder count and its text. Three key sets remember
 * what was already said, and they are emptied together when the menus close.
 */
#include "overrides/menus/hover_log.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "override_support.h"
#include "overrides/menus/hover_state.h"
#include "zub/core/log.h"

namespace qx4 {
namespace {

// A menu with 60 items gets lines for items 0 to 47 only; its own line still gives the count of
// 60.
constexpr size_t kMaxLoggedItems = 48;
constexpr size_t kMaxLoggedText = 32;

OncePerKey skipped_menus(16);
OncePerKey probed_menus(24);
OncePerKey hovered_feeders(16);

// The item's text, if it has one: not every item has an address in that field.
std::string TextOf(const GameMenus& menus, ItemPtr item) {
  // A value outside 0x80000000 to 0xBFFFFFFF gives an empty text and is not followed as an
  // address.
  if (item->text < 0x80000000 || item->text >= 0xC0000000) return {};
  std::string text;
  // The length is tested before the character is read, so at most 32 characters are read even if
  // no terminator comes.
  for (const char* c = menus.At<char>(item->text).get(); text.size() < kMaxLoggedText && *c; ++c) {
    // Bytes outside printable ASCII become question marks, so a control code in a text cannot
    // break up the log line.
    text += *c >= ' ' && *c <= '~' ? *c : '?';
  }
  return text;
}

// Gives -1 for an item that is not owner-drawn, and 0 for one whose feeder is not finite or whose
// count lies outside 1 to kMaxItems.
int32_t FeederCountOf(const GameMenus& menus, ItemPtr item) {
  if (!item->is_owner_draw()) return -1;
  const float feeder = item->owner_draw_feeder;
  const int32_t count = std::isfinite(feeder) ? menus.FeederCount(feeder) : 0;
  return count >= 1 && count <= kMaxItems ? count : 0;
}

// A null item gets a line too, so that the logged indices stay those of the menu.
void LogItem(const GameMenus& menus, size_t index, ItemPtr item) {
  if (!item) {
    ZUB_INFO(Core, "QX4 MP: menu hover probe item {} null", index);
    return;
  }
  const auto [rect, second] = HitRects(*item);
  const int is_visible = menus.IsVisible(item);
  const int can_focus = menus.CanFocus(item);
  const uint32_t list_box = menus.ListBoxOf(item).guest_address();
  const int32_t feeder_count = FeederCountOf(menus, item);
  ZUB_INFO(Core,
           "QX4 MP: menu hover probe item {} addr={} type={} def={} flags={} state_flags={} vis={} "
           "focus={} listbox={} ownerdraw={} feeder_count={} rect=({}, {}, {}, {}) "
           "corr=({}, {}, {}, {}) text={} '{}'",
           index, item.guest_address(), item->type.value(), item->data_type.value(),
           item->flags.value(), item->states[menus.client()].value(), is_visible, can_focus,
           list_box, int{item->is_owner_draw()}, feeder_count, rect.x, rect.y, rect.width,
           rect.height, second.x, second.y, second.width, second.height, item->text.value(),
           TextOf(menus, item));
}

}  // namespace

void LogMpMenuHoverSkipOnce(UiPtr ui, MenuPtr menu, FrontMenus front) {
  const uint64_t address = menu.guest_address();
  // The front menus are part of the key, so a menu is reported again when another one comes to the
  // front. The shift of the top menu keeps it from cancelling out the focused one when both are
  // the same.
  if (!skipped_menus.Take((uint64_t{front.top} << 1) ^ (address << 32) ^ front.focused)) return;
  ZUB_INFO(Core,
           "QX4 MP: menu hover skipped menu={} top={} focused={} active_count={} stack_count={}",
           address, front.top, front.focused, ui->active_count.value(), ui->stack_count.value());
}

void LogMpMenuHoverProbeOnce(const GameMenus& menus, UiPtr ui, MenuPtr menu, FrontMenus front,
                             Point pointer) {
  const uint64_t address = menu.guest_address();
  const AddressList items = menus.Items(menu);
  // The client sits in the low bits, the item count from bit 16 and the address from bit 32. A
  // menu whose item count changes is therefore probed anew.
  if (!probed_menus.Take(menus.client() | items.size() << 16 | address << 32)) return;
  ZUB_INFO(Core,
           "QX4 MP: menu hover probe menu={} ui={} lc={} items={} cursor={} pointer=({}, {}) "
           "top_match={} focused_match={}",
           address, ui.guest_address(), menus.client(), items.size(), menus.Cursor(menu)->value(),
           pointer.x, pointer.y, int{!front.top || front.top == address},
           int{front.focused == address});
  for (size_t i = 0; i < std::min(items.size(), kMaxLoggedItems); ++i) {
    LogItem(menus, i, menus.At<game::Item>(items[i]));
  }
}

void LogOwnerDrawFeederHoverOnce(uint32_t client, uint32_t owner, float feeder, int32_t count,
                                 const Rect& rect, int32_t row) {
  // The row is not in the key, so only the first row found for a feeder is logged.
  if (!hovered_feeders.Take(FeederKey(client, owner, feeder))) return;
  ZUB_INFO(Core,
           "QX4 MP: ownerdraw feeder hover owner={} feeder={} count={} rect=({}, {}, {}, {}) "
           "selection={}",
           owner, feeder, count, rect.x, rect.y, rect.width, rect.height, row);
}

void ForgetHoverMessages() {
  skipped_menus.Reset();
  probed_menus.Reset();
  hovered_feeders.Reset();
}

}  // namespace qx4
