/*
 * Paints the menu that has the focus: first its panel and title, then each visible item according
 * to its type. Both kinds of lists end in DrawFeederRows, list boxes directly and owner-drawn
 * items by way of UI_DrawFeeder, and their texts are fetched from the feeder row by row. Painting
 * also writes to the items: it pulls the scroll position and the selection of a list box back into
 * range, and fits the rectangle of an owner-drawn item to its rows.
 */
#include <span>

#include "engine/common.h"
#include "engine/drawing.h"
#include "engine/menus.h"

namespace sample {
namespace {

// The real game draws its items one row below their rectangles, and the title's presets move the
// pointer by as much.
constexpr float kDrawnLower = kRowHeight;

constexpr float kMargin = 16;
constexpr float kIndent = 6;
constexpr float kTitleSize = 36;
constexpr float kWidestTitle = 28;  // or it would leave the panel on a display of 4:3
constexpr float kTextSize = 15;
constexpr float kNoteSize = 11.5f;

constexpr uint32_t kPanelColor = 0xB00C1218;
constexpr uint32_t kListColor = 0x18FFFFFF;
constexpr uint32_t kSelectionColor = 0x30FFFFFF;
constexpr uint32_t kFocusedTextColor = 0xFF14181C;
constexpr uint32_t kNoteColor = 0xFFA9B4BE;

enum class Mark { kNone, kSelected, kFocused };

void DrawInRow(const char* text, float x, float y, float size, uint32_t color, Align align) {
  // Centers the text in the row's height: at size 15 it starts (20.4 - 15) / 2 = 2.7 below the
  // top.
  R_DrawText(text, x, y + (kRowHeight - size) / 2, size, color, align);
}

void DrawRow(const char* name, const char* value, float x, float y, float width, Mark mark) {
  if (mark != Mark::kNone) {
    R_DrawBox({x, y, width, kRowHeight}, mark == Mark::kFocused ? kAccentColor : kSelectionColor);
  }
  const uint32_t color = mark == Mark::kFocused ? kFocusedTextColor : kWhite;
  DrawInRow(name, x + kIndent, y, kTextSize, color, Align::kLeft);
  DrawInRow(value, x + width - kIndent, y, kTextSize, color, Align::kRight);
}

// Draws the rows from first up to, but not including, end. marked_row counts from the feeder's
// first row, not from the top of the area, so -1 or a row that is scrolled out of view marks
// nothing.
void DrawFeederRows(float feeder, int32_t first, int32_t end, const Area& area, int32_t marked_row,
                    Mark mark) {
  R_DrawBox(area, kListColor);
  // One record serves all rows, so each has to be drawn before the next is fetched.
  FeederRow* const text = Local<FeederRow>();
  for (int32_t row = first; row < end; ++row) {
    UI_FeederRow(feeder, row, text);
    DrawRow(text->name, text->value, area.x, area.y + (row - first) * kRowHeight, area.width,
            row == marked_row ? mark : Mark::kNone);
  }
}

bool IsFocused(const UiContext* ui, const Item* item) {
  return item->states[ui->client] & Item::kFocused;
}

void DrawNote(const Item* item, uint32_t color) {
  DrawInRow(item->text, item->rect.x + kIndent, item->rect.y + kDrawnLower, kNoteSize, color,
            Align::kLeft);
}

}  // namespace

// A menu hides those below it.
void Menu_PaintAll_body(UiContext* ui, bool over_match) {
  Menu* const menu = Menu_GetFocused(ui);
  // The flag has to equal over_match, so of the two possible calls only one paints a given menu.
  if (menu && static_cast<bool>(menu->flags & Menu::kOverMatch) == over_match) Menu_Paint(ui, menu);
}

void Menu_Paint_body(UiContext* ui, Menu* menu) {
  R_DrawBox({kMenuLeft - kMargin, 0, kMenuWidth + 2 * kMargin, kScreenHeight}, kPanelColor);
  // The title shrinks once R_WidthOf(1) exceeds 28 / 36, about 0.78.
  const float title_size = std::min(kTitleSize, kWidestTitle / R_WidthOf(1));
  R_DrawText(menu->title, kMenuLeft + kIndent, 64, title_size, kWhite, Align::kLeft);
  R_DrawBox({kMenuLeft + kIndent, 106, 28, 2}, kAccentColor);
  for (Item* const item : std::span(menu->items.get(), menu->item_count)) Item_Paint(ui, item);
}

void Item_Paint_body(UiContext* ui, Item* item) {
  if (!Item_IsVisible(ui->client, item)) return;
  ItemRect& rect = item->rect;
  if (item->type == Item::kListBox) {
    Item_ListBox_Paint(ui, item);
  } else if (item->type == Item::kOwnerDraw) {
    // The number of rows can change between frames, so the height is set anew before each
    // painting.
    rect.height = Item_ListBox_RowCount(item) * kRowHeight;
    item->text_rect = rect;
    // The rectangle goes in unshifted, because UI_DrawFeeder adds kDrawnLower itself. Without the
    // focus the row is -1, and none is marked.
    UI_DrawFeeder(ui->client, rect.x, rect.y, rect.width, rect.height, 0, 0, item->feeder,
                  IsFocused(ui, item) ? item->selected_rows[ui->client].value() : -1,
                  Item::kOwnerDraw);
  } else if (item->flags & Item::kDecoration) {
    DrawNote(item, kNoteColor);
  } else {
    DrawRow(item->text, "", rect.x, rect.y + kDrawnLower, rect.width,
            IsFocused(ui, item) ? Mark::kFocused : Mark::kNone);
  }
}

void Item_ListBox_Paint_body(UiContext* ui, Item* item) {
  const int32_t count = Item_ListBox_RowCount(item);
  const int32_t visible = Item_ListBox_VisibleRows(item);
  // The list may have fewer rows than before.
  be_s32& first = item->list.first_rows[ui->client];
  be_s32& selected = item->selected_rows[ui->client];
  // With 10 rows of which 4 are visible, the first one shown is at most row 6. For an empty list
  // both values end up at 0 or below, never past the end.
  first = std::min<int32_t>(first, std::max(count - visible, 0));
  selected = std::min<int32_t>(selected, std::max(count - 1, 0));

  const Area area = {item->rect.x, item->rect.y + kDrawnLower, item->rect.width, item->rect.height};
  DrawFeederRows(item->feeder, first, std::min(first + visible, count), area, selected,
                 IsFocused(ui, item) ? Mark::kFocused : Mark::kSelected);
  // An empty list has no row to mark, so the note's color shows the focus instead.
  if (count == 0) DrawNote(item, IsFocused(ui, item) ? kAccentColor : kNoteColor);
  if (count <= visible) return;
  // The bar's length stands for all rows. With 5 of 20 rows visible in a height of 102, each row
  // takes 5.1, so the mark is 25.5 long, and it starts at 51 when row 10 is the first. The return
  // above also keeps a count of 0 out of the division.
  const float per_row = area.height / count;
  R_DrawBox({area.x + area.width + 2, area.y + first * per_row, 2, visible * per_row}, kNoteColor);
}

// Draws all rows from row 0, without scrolling. The height only sizes the box behind them.
void UI_DrawFeeder_body(uint32_t client, float x, float y, float width, float height,
                        float offset_x, float offset_y, float feeder, int32_t selected_row,
                        uint32_t) {
  DrawFeederRows(feeder, 0, UI_FeederCount(client, feeder),
                 {x + offset_x, y + offset_y + kDrawnLower, width, height}, selected_row,
                 Mark::kFocused);
}

}  // namespace sample
