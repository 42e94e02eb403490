/*
 * Keeps the stack of open menus and moves the focus and the selected rows by key presses. A menu
 * is set up by Menu_Init, filled by Menu_AddButton and Menu_AddList from storage inside the menu,
 * and then shown by UI_Open. Menu_HandleKey acts on the item at the menu's cursor. That cursor and
 * the item's kFocused bit describe the same thing twice, and Item_SetFocus changes them together.
 */
#include "engine/menus.h"

#include <cmath>
#include <span>

#include "engine/client.h"
#include "engine/common.h"

namespace sample {
namespace {

constexpr Global<UiContext, Owner::kMenus> context;

std::span<Ptr<Item>> ItemsOf(Menu* menu) { return {menu->items.get(), menu->item_count}; }

void Run(uint32_t action) {
  if (action) FunctionAt<void()>(action)();
}

// Moves the focus to the next item in that direction that takes it, around the ends.
void MoveFocus(UiContext* ui, Menu* menu, int32_t step) {
  const int32_t count = menu->item_count;
  int32_t index = menu->cursors->indices[ui->client];
  // Each item is tried once, the current one last, so the loop also ends in a menu where nothing
  // takes the focus.
  for (int32_t tries = 0; tries < count; ++tries) {
    // Adding count keeps the sum from going negative: in a menu of 5, a step of -1 from item 0
    // gives (0 - 1 + 5) % 5 = 4.
    index = (index + step + count) % count;
    if (Item_CanFocus(ui->client, menu->items[index])) return Item_SetFocus(ui, menu->items[index]);
  }
}

// Moves to another row of a list. False at the list's end, and for items that are no lists.
bool MoveSelection(UiContext* ui, Item* item, int32_t step) {
  if (item->type == Item::kButton) return false;
  const int32_t row = item->selected_rows[ui->client] + step;
  // At either end the answer is false, which makes Menu_HandleKey move the focus to the
  // neighboring item instead.
  if (row < 0 || row >= Item_ListBox_RowCount(item)) return false;
  Item_ListBox_Select(ui->client, item, Item_ListBox_VisibleRows(item), row);
  return true;
}

}  // namespace

UiContext* UI_Context() { return &*context; }

void Menu_Init(Menu* menu, const char* title, uint32_t flags, const Action& on_escape) {
  // These pointers lead into the menu itself, so it must not be moved or copied afterwards.
  // item_count is left alone and has to be 0 beforehand.
  menu->cursors = &menu->cursor_storage;
  menu->items = menu->item_pointers;
  menu->flags = flags;
  menu->escape_action = on_escape.address;
  CopyText(menu->title, title);
}

Item* Menu_AddButton(Menu* menu, float row, const char* text, const Action& action) {
  if (menu->item_count == Menu::kMaxItems) COM_ERROR("the menu %s is full", menu->title);
  // Pointers and storage are filled in the same order. Item_SetFocus counts on that when it works
  // out an index from an item's address.
  Item* const item = &menu->item_storage[menu->item_count];
  menu->items[menu->item_count] = item;
  menu->item_count += 1;
  item->menu = menu;
  item->type = Item::kButton;
  // Row 2, for example, lies at 101.2 + 2 * 20.4 = 142. Rows may be fractions.
  item->rect = {kMenuLeft, kFirstRowTop + row * kRowHeight, kMenuWidth, kRowHeight};
  item->text_rect = item->rect;
  item->action = action.address;
  // A decoration never takes the focus, and is painted as a note.
  if (!action.address) item->flags = Item::kDecoration;
  std::ranges::fill(item->states, Item::kVisible);
  CopyText(item->text_buffer, text);
  item->text = item->text_buffer;
  return item;
}

Item* Menu_AddList(Menu* menu, float row, Item::Type type, float feeder, uint32_t visible_rows,
                   const char* text, const Action& action) {
  Item* const item = Menu_AddButton(menu, row, text, action);
  item->type = type;
  // Without an action, Menu_AddButton has made the item a decoration. A list needs the focus even
  // then, so the flag is taken back.
  item->flags = 0;
  item->rect.height = visible_rows * kRowHeight;
  item->text_rect = item->rect;
  item->feeder = feeder;
  item->owner_draw_feeder = feeder;
  item->list.row_height = kRowHeight;
  return item;
}

void UI_Open(Menu* menu) {
  context->stack[context->stack_size] = menu;
  context->stack_size += 1;
  context->menus[context->menu_count] = menu;
  context->menu_count += 1;
  // From -1 the step of 1 below arrives at item 0, so the first item that can take the focus gets
  // it.
  Menu_SetCursor(context->client, menu, -1);
  MoveFocus(UI_Context(), menu, 1);
  Key_AddCatcher(context->client, kMenuCatcher);
}

void UI_CloseTop() {
  context->stack_size -= 1;
  context->menu_count -= 1;
  // The catcher stays while a menu is left below, which still has its own cursor and focus.
  if (context->stack_size == 0) Key_RemoveCatcher(context->client, ~kMenuCatcher);
}

void UI_CloseAll() {
  context->stack_size = 0;
  context->menu_count = 0;
  Key_SetCatcher(context->client, 0);
}

Menu* Menu_GetFocused_body(UiContext* ui) {
  return ui->stack_size ? ui->stack[ui->stack_size - 1].get() : nullptr;
}

void Menu_HandleKey_body(UiContext* ui, Menu* menu, Key key, bool is_down) {
  if (!is_down) return;
  Item* const item = menu->items[menu->cursors->indices[ui->client]];
  // Nothing of the menu is used after the action, which may itself open or close menus.
  if (key == Key::kEnter) return Run(item->action);
  if (key == Key::kEscape) return Run(menu->escape_action);
  if (key != Key::kUp && key != Key::kDown) return;
  const int32_t step = key == Key::kUp ? -1 : 1;
  // Within a list the step goes to its rows first. Only at the list's end does it move the focus.
  if (!MoveSelection(ui, item, step)) MoveFocus(ui, menu, step);
}

void Menu_SetCursor_body(uint32_t client, Menu* menu, int32_t index) {
  menu->cursors->indices[client] = index;
}

// Returns the item that had the focus, or null.
Item* Menu_ClearFocus_body(UiContext* ui, Menu* menu) {
  for (Item* const item : ItemsOf(menu)) {
    if (!(item->states[ui->client] & Item::kFocused)) continue;
    Item_ClearState(ui->client, item, Item::kFocused);
    return item;
  }
  return nullptr;
}

void Menu_SetFeederSelection_body(UiContext* ui, Menu* menu, int32_t feeder, int32_t row,
                                  const char*) {
  for (Item* const item : ItemsOf(menu)) {
    // A button's feeder is never set, so the type is checked first, or a button could match feeder
    // 0.
    if (item->type == Item::kButton || item->feeder != feeder) continue;
    Item_ListBox_Select(ui->client, item, Item_ListBox_VisibleRows(item), row);
  }
}

void Item_SetFocus_body(UiContext* ui, Item* item) {
  Menu* const menu = item->menu;
  // The old focus goes first. In the other order, an item that is focused again could lose the bit
  // it has just been given.
  Menu_ClearFocus(ui, menu);
  item->states[ui->client] |= Item::kFocused;
  Menu_SetCursor(ui->client, menu, item - menu->item_storage);
}

void Item_ClearState_body(uint32_t client, Item* item, uint32_t state) {
  item->states[client] &= ~state;
}

bool Item_IsVisible_body(uint32_t client, const Item* item) {
  return item->states[client] & Item::kVisible;
}

bool Item_CanFocus_body(uint32_t client, const Item* item) {
  return !(item->flags & Item::kDecoration) && Item_IsVisible(client, item);
}

ListBox* Item_GetListBox_body(Item* item) {
  return item->type == Item::kListBox ? &item->list : nullptr;
}

int32_t Item_ListBox_VisibleRows_body(const Item* item) {
  // Rounding makes up for float error: a height of 5 rows that divides to 4.9999 still counts as
  // 5. The item needs a row height, which Menu_AddList sets.
  return std::lround(item->rect.height / item->list.row_height);
}

int32_t Item_ListBox_RowCount_body(const Item* item) {
  return UI_FeederCount(kLocalClient, item->feeder);
}

// The list scrolls no further than it takes to show the row.
void Item_ListBox_Select_body(uint32_t client, Item* item, int32_t visible_rows, int32_t row) {
  be_s32& first_row = item->list.first_rows[client];
  // With 4 visible rows and row 2 on top, selecting row 7 clamps 2 to the range 4 to 7 and scrolls
  // to 4, selecting row 1 scrolls to 1, and row 3 changes nothing. Taking at least one visible row
  // keeps the lower bound from passing the upper one.
  first_row = std::clamp<int32_t>(first_row, row - std::max(visible_rows, 1) + 1, row);
  UI_FeederSelection(client, item->feeder, row);
}

}  // namespace sample
