// The row under the pointer: of a list box, or of a feeder whose rows the game draws itself.

#include <algorithm>
#include <cmath>

#include "override_support.h"
#include "overrides/menus/hover.h"
#include "overrides/menus/hover_log.h"

namespace qx4 {
namespace {

using zub::guest::CallGuest;

// The number of visible rows travels with the row because the game's selection call needs both.
struct ListBoxRow {
  int32_t row;
  int32_t visible_rows;
};

// Finds nothing if the item has no list box, is not visible, has no rows or is missed by the
// pointer.
std::optional<ListBoxRow> FindListBoxRow(const Hover& hover, ItemPtr item) {
  const GameMenus& menus = hover.menus;
  const auto list = menus.ListBoxOf(item);
  if (!list || !menus.IsVisible(item)) return std::nullopt;
  const int32_t count = menus.FeederCount(item->feeder);
  // ListRows requires at least one row, so an empty list must stop here.
  if (count < 1) return std::nullopt;
  const ListRows rows = {count, menus.VisibleRows(item), list->first_rows[menus.client()],
                         list->row_height};
  const auto row = ResolveListBoxHoverRow(HitRects(*item), hover.pointer, rows);
  if (!row) return std::nullopt;
  return ListBoxRow{*row, rows.visible};
}

void SelectListBoxRow(const GameMenus& menus, ItemPtr item, ListBoxRow found) {
  // A pointer that rests on the selected row makes no further selection call.
  if (item->selected_rows[menus.client()] != found.row) {
    menus.SelectListBoxRow(item, found.visible_rows, found.row);
  }
}

struct FeederRow {
  int32_t row;
  int32_t count;
};

std::optional<FeederRow> FindFeederRow(const Hover& hover, float feeder,
                                       std::span<const Rect> rects) {
  // The feeder comes from game data and may be no number at all, so it is tested before the game
  // is asked for its count.
  if (!std::isfinite(feeder)) return std::nullopt;
  const int32_t count = hover.menus.FeederCount(feeder);
  // With a single row there is nothing to choose, and the row height is guessed from a count of
  // two or more.
  if (count < 2 || count > kMaxItems) return std::nullopt;
  const auto row = ResolveFeederHoverRow(rects, hover.pointer, count);
  if (!row) return std::nullopt;
  return FeederRow{*row, count};
}

// Selects a feeder's row. The target may lack a menu, or an item too.
void ApplyFeederHoverSelection(const GameMenus& menus, const HoverTarget& target, float feeder,
                               int32_t row) {
  constexpr float kTolerance = 0.001f;
  const uint32_t client = menus.client();
  const ItemPtr item = target.item;
  // The row is recorded before the early return below, so the record is up to date on either path.
  const bool is_new = RecordFeederRow(FeederKey(client, item.guest_address(), feeder), row);
  // A row that was recorded last is skipped only while the item still has it selected; if the game
  // has changed the selection, it is made again. Without an item there is nothing to compare, so
  // the row is selected on each call.
  if (!is_new && item && item->selected_rows[client] == row) return;
  // Menus know their feeders by whole numbers.
  const int32_t number = zub::guest::TruncateToWord(std::round(feeder));
  // Feeder 2.0 rounds to 2 and is selected through the menu. Feeder 2.5 rounds to 3, is off by 0.5
  // and takes the path below, as does any target without a menu.
  if (target.menu && std::abs(feeder - number) < kTolerance) {
    return menus.SelectFeederRow(target.ui, target.menu, number, row);
  }
  // This path passes no item to the game's selection call, so the item's own selection is written
  // here.
  if (item) item->selected_rows[client] = row;
  menus.SelectFeederRow(feeder, row);
}

// Moves the cursor on each call, but asks the game for focus only on a choosing key or when the
// place or the item has changed. Otherwise a pointer moving within one list would focus it again
// every frame.
void FocusList(const Hover& hover, const HoverTarget& target) {
  if (zub::be_s32* const cursor = hover.menus.Cursor(target.menu)) *cursor = target.index;
  const HoverChange change = RecordMenuHoverTarget(target);
  if (hover.key_form || change.of_place || change.of_item) {
    hover.menus.FocusMenuItemForHover(target.ui, target.menu, target.item);
  }
}

// Looks for an item in the open menus, from the front to the back.
HoverTarget LocateItem(const GameMenus& menus, UiPtr ui, ItemPtr item) {
  // The stack is searched first because its menus are painted over those that are open beside it.
  for (const AddressList list : {MenuStack(ui), ActiveMenus(ui)}) {
    for (auto address = list.rbegin(); address != list.rend(); ++address) {
      const MenuPtr menu = menus.At<game::Menu>(*address);
      if (!menu) continue;
      const AddressList items = menus.Items(menu);
      const auto found = std::find(items.begin(), items.end(), item.guest_address());
      if (found == items.end()) continue;
      return {ui, menu, menus.client(), item, static_cast<int32_t>(found - items.begin())};
    }
  }
  // With no menu and the index -1, the caller leaves the focus alone and the row is selected by
  // the feeder's value.
  return {.ui = ui, .client = menus.client(), .item = item};
}

}  // namespace

// Answers true as soon as the pointer is on a row, even while the target is not yet stable. The
// caller then stops looking, so no item behind the list can take the hover in the meantime.
bool TryApplyMpMenuListBoxHover(const Hover& hover, const HoverTarget& target) {
  const auto found = FindListBoxRow(hover, target.item);
  if (!found) return false;
  // A choosing key acts at once, so it does not wait for the sightings to add up.
  if (hover.key_form || IsMenuHoverCandidateStable(target)) {
    FocusList(hover, target);
    SelectListBoxRow(hover.menus, target.item, *found);
  }
  hover.MarkHandled();
  return true;
}

// Unlike the list box, this does not wait for a stable target: the row is applied at first sight.
// The target's item must not be null.
bool TryApplyMpMenuOwnerDrawFeederHover(const Hover& hover, const HoverTarget& target) {
  const GameMenus& menus = hover.menus;
  const ItemPtr item = target.item;
  // Items with a list box are left to TryApplyMpMenuListBoxHover, so that no item is handled both
  // ways.
  if (!item->is_owner_draw() || menus.ListBoxOf(item) || !menus.IsVisible(item)) return false;
  const float feeder = item->feeder;
  const auto found = FindFeederRow(hover, feeder, HitRects(*item));
  if (!found) return false;
  if (target.menu) FocusList(hover, target);
  ApplyFeederHoverSelection(menus, target, feeder, found->row);
  hover.MarkHandled();
  return true;
}

QX4_HOOK(ListBoxMouseHoverHook_82352170, zub_82352170) {
  const UiPtr ui = game::At<game::UiContext>(base, ctx.r3.u32);
  const ItemPtr item = game::At<game::Item>(base, ctx.r4.u32);
  // Both pointers are tested first, because the client is read from the context. The row is
  // selected here without touching focus or cursor, and the game's own function runs afterwards in
  // every case.
  if (const auto hover = ui && item ? Hover::Begin(ctx, base, ui->client) : std::nullopt) {
    if (const auto found = FindListBoxRow(*hover, item)) {
      SelectListBoxRow(hover->menus, item, *found);
      hover->MarkHandled();
    }
  }
  CallGuest(body, ctx, base);
}

QX4_HOOK(ListItemMouseHoverHook_823528A0, zub_823528A0) {
  const UiPtr ui = game::At<game::UiContext>(base, ctx.r3.u32);
  const ItemPtr item = game::At<game::Item>(base, ctx.r4.u32);
  if (const auto hover = ui && item ? Hover::Begin(ctx, base, ui->client) : std::nullopt) {
    // The game passes only the item, so its menu and index are looked up for the focus and the
    // cursor.
    TryApplyMpMenuOwnerDrawFeederHover(*hover, LocateItem(hover->menus, ui, item));
  }
  CallGuest(body, ctx, base);
}

// r3 is the client, f1 to f4 the rectangle, f5 and f6 an offset, f7 the feeder.
QX4_HOOK(TryApplyMpUiOwnerDrawFeederMouseHover, zub_82341BE8) {
  if (const auto hover = Hover::Begin(ctx, base, ctx.r3.u32)) {
    const auto x = static_cast<float>(ctx.f[1].f64 + ctx.f[5].f64);
    const auto y = static_cast<float>(ctx.f[2].f64 + ctx.f[6].f64);
    const auto width = static_cast<float>(ctx.f[3].f64);
    const auto height = static_cast<float>(ctx.f[4].f64);
    const auto feeder = static_cast<float>(ctx.f[7].f64);
    // The rectangle's point may be the list's corner, or the middle of an edge.
    const Rect rects[] = {{x, y, width, height},
                          {x - width / 2, y, width, height},
                          {x, y - height / 2, width, height}};
    // For x 100 and width 200, the first rectangle spans 100 to 300 and the second 0 to 200, as
    // for a point in the middle of the top edge.
    if (const auto found = FindFeederRow(*hover, feeder, rects)) {
      // The owner lies on the guest's stack, which r1 points to, and serves only the log. The
      // selection below gets an empty target and so goes by the feeder's value alone.
      const uint32_t owner = *game::At<zub::be_u32>(base, ctx.r1.u32 + game::kFeederOwnerArgument);
      LogOwnerDrawFeederHoverOnce(ctx.r3.u32, owner, feeder, found->count, rects[0], found->row);
      ApplyFeederHoverSelection(hover->menus, {}, feeder, found->row);
      hover->MarkHandled();
    }
  }
  CallGuest(body, ctx, base);
}

}  // namespace qx4
