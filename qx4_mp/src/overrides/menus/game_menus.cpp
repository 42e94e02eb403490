/*
 * Reads the game's menu lists from guest memory and runs the game's menu functions for an
 * override. The lists are views, not copies, so they show whatever the game, or a call made from
 * here, changes in them. Calls into the game go through Call, which hands the arguments to
 * CallAside and brings back r3.
 */
#include "overrides/menus/game_menus.h"

#include <algorithm>

#include "override_support.h"

namespace qx4 {
namespace {

constexpr uint32_t kMaxActiveMenus = 256;
constexpr uint32_t kMaxStackedMenus = 64;

// The limit itself still passes: 256 active menus are listed, while 257 give an empty list, not a
// shortened one. A count of -1 becomes 4294967295 here and fails as well.
AddressList ListOf(const zub::be_u32* first, uint32_t count, uint32_t limit) {
  return first && count <= limit ? AddressList(first, count) : AddressList();
}

// Braced lists of uint32_t refuse an int32_t, so signed values are converted here. The bits stay:
// -1 goes out as 0xFFFFFFFF.
uint32_t Word(int32_t value) { return value; }

}  // namespace

AddressList ActiveMenus(UiPtr ui) {
  return ListOf(ui->active_menus, ui->active_count, kMaxActiveMenus);
}

AddressList MenuStack(UiPtr ui) { return ListOf(ui->stack, ui->stack_count, kMaxStackedMenus); }

bool Lists(AddressList list, uint32_t address) {
  return std::find(list.begin(), list.end(), address) != list.end();
}

AddressList GameMenus::Items(MenuPtr menu) const {
  return ListOf(At<zub::be_u32>(menu->items).get(), menu->item_count, kMaxItems);
}

// Each client has an index of its own. The client number is used as it is, so it has to be below
// game::kClientCount, which Hover::Begin checks beforehand.
zub::be_s32* GameMenus::Cursor(MenuPtr menu) const {
  const auto cursors = At<game::MenuCursors>(menu->cursors);
  return cursors ? &cursors->indices[client_] : nullptr;
}

uint32_t GameMenus::FocusedMenu(UiPtr ui) const {
  return Call(game::Menu_GetFocused, {ui.guest_address()});
}

bool GameMenus::IsVisible(ItemPtr item) const {
  return Call(game::Item_IsVisible, {client_, item.guest_address()});
}

bool GameMenus::CanFocus(ItemPtr item) const {
  return Call(game::Item_CanFocus, {client_, item.guest_address()});
}

game::Ptr<game::ListBox> GameMenus::ListBoxOf(ItemPtr item) const {
  return At<game::ListBox>(Call(game::Item_GetListBox, {item.guest_address()}));
}

// Falls back on the number of all rows when the game reports no visible ones. The result lies
// between 1 and kMaxItems, so a caller can divide by it; when both calls answer 0, it is 1.
int32_t GameMenus::VisibleRows(ItemPtr list_box) const {
  int32_t rows = Call(game::Item_ListBox_VisibleRows, {list_box.guest_address()});
  if (rows < 1) rows = Call(game::Item_ListBox_RowCount, {list_box.guest_address()});
  return std::clamp(rows, 1, kMaxItems);
}

int32_t GameMenus::FeederCount(float feeder) const {
  return Call(game::UI_FeederCount, {client_}, feeder);
}

void GameMenus::SetCursor(MenuPtr menu, int32_t index) const {
  Call(game::Menu_SetCursor, {client_, menu.guest_address(), Word(index)});
}

// Gives the focus to one item, and takes it from all others. The game's own function takes it from
// one item at a time, and not from every kind.
void GameMenus::FocusMenuItemForHover(UiPtr ui, MenuPtr menu, ItemPtr item) const {
  const size_t count = Items(menu).size();
  // Menu_ClearFocus is repeated until it answers 0. The item count bounds the loop, so it ends
  // even if the answer never becomes 0; with an empty list the bound is kMaxItems.
  for (size_t left = count ? count : kMaxItems; left > 0; --left) {
    if (!Call(game::Menu_ClearFocus, {ui.guest_address(), menu.guest_address()})) break;
  }
  // The second pass clears the focused state item by item, for the kinds that the loop above
  // leaves out.
  for (const uint32_t other : Items(menu)) {
    if (other) Call(game::Item_ClearState, {client_, other, game::Item::kFocusedState});
  }
  // Has to come last, because the steps above take the focus from this item, too.
  Call(game::Item_SetFocus, {ui.guest_address(), item.guest_address()});
}

void GameMenus::SelectListBoxRow(ItemPtr list_box, int32_t visible_rows, int32_t row) const {
  Call(game::Item_ListBox_Select,
       {client_, list_box.guest_address(), Word(visible_rows), Word(row)});
}

void GameMenus::SelectFeederRow(UiPtr ui, MenuPtr menu, int32_t feeder, int32_t row) const {
  Call(game::Menu_SetFeederSelection,
       {ui.guest_address(), menu.guest_address(), Word(feeder), Word(row), 0});
}

// The feeder is a float, which takes up the place of r4.
void GameMenus::SelectFeederRow(float feeder, int32_t row) const {
  // Client in r3, filler in r4, row in r5, feeder in f1.
  Call(game::UI_FeederSelection, {client_, 0, Word(row)}, feeder);
}

uint32_t GameMenus::Call(RecompiledFunction function, std::initializer_list<uint32_t> arguments,
                         std::optional<float> f1) const {
  // Stays 0 when the thread is ended in the call, since CallAside writes the result only on
  // success.
  uint32_t result = 0;
  CallAside(function, ctx_, base_, arguments, &result, f1);
  return result;
}

}  // namespace qx4
