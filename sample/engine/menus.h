// Menus, made for a pad: a stack of them, and a cursor that moves from item to item.
//
// The title reads and writes these records to put the cursor under the mouse, so they lie as the
// real game's do. They keep their state for each of four local players, of whom the sample has one.
#pragma once

#include "guest/functions.h"

namespace sample {

inline constexpr uint32_t kClientCount = 4;

// The rows of the main menu lie where the title's presets expect the real game's.
inline constexpr float kMenuLeft = 128;
inline constexpr float kMenuWidth = 140;
inline constexpr float kRowHeight = 20.4f;
inline constexpr float kFirstRowTop = 101.2f;

enum class Key : uint32_t { kEnter = 13, kEscape = 27, kUp = 154, kDown = 155 };

struct ItemRect {
  be_f32 x, y, width, height;
};

struct ListBox {
  be_s32 first_rows[kClientCount];
  be_u32 unused[5];
  be_f32 row_height;
};
static_assert(offsetof(ListBox, row_height) == 0x24);

// The rows of lists come from the game's feeders.
struct FeederRow {
  char name[32];
  char value[16];
};

struct Item {
  enum Type : uint32_t { kButton = 1, kListBox = 6, kOwnerDraw = 8 };
  enum Flags : uint32_t { kDecoration = 0x00100000 };
  enum State : uint32_t { kFocused = 2, kVisible = 4 };

  be_u32 unused_000;
  ItemRect rect;
  uint8_t unused_014[0x24];
  be_f32 owner_draw_feeder;
  be_u32 unused_03C[2];
  be_u32 flags;
  be_u32 states[kClientCount];
  be_u32 unused_058;
  ItemRect text_rect;
  uint8_t unused_06C[0x94];
  endian_store<Type> type;
  uint8_t unused_104[0x28];
  Ptr<const char> text;
  uint8_t unused_130[0x48];
  be_f32 feeder;
  be_s32 selected_rows[kClientCount];

  Ptr<Menu> menu;
  be_u32 action;  // a function's address, or 0
  ListBox list;
  char text_buffer[48];
};
static_assert(offsetof(Item, flags) == 0x44);
static_assert(offsetof(Item, text_rect) == 0x5C);
static_assert(offsetof(Item, type) == 0x100);
static_assert(offsetof(Item, text) == 0x12C);
static_assert(offsetof(Item, feeder) == 0x178);

struct Menu {
  struct Cursors {
    be_u32 unused[25];
    be_s32 indices[kClientCount];
  };
  enum Flags : uint32_t { kOverMatch = 0x00400000 };
  static constexpr uint32_t kMaxItems = 12;

  Ptr<Cursors> cursors;
  uint8_t unused_04[0x44];
  be_u32 flags;
  uint8_t unused_4C[0x68];
  be_u32 item_count;
  Ptr<Ptr<Item>> items;

  char title[24];
  be_u32 escape_action;
  Cursors cursor_storage;
  Ptr<Item> item_pointers[kMaxItems];
  Item item_storage[kMaxItems];
};
static_assert(offsetof(Menu, flags) == 0x48);
static_assert(offsetof(Menu, item_count) == 0xB4);

struct UiContext {
  be_u32 client;
  be_u32 unused[12];
  Ptr<Menu> menus[640];
  be_u32 menu_count;
  Ptr<Menu> stack[16];
  be_u32 stack_size;
};
static_assert(offsetof(UiContext, menu_count) == 0xA34);
static_assert(offsetof(UiContext, stack_size) == 0xA78);

using Action = Function<void()>;

UiContext* UI_Context();

void Menu_Init(Menu* menu, const char* title, uint32_t flags, const Action& on_escape);
// Rows count from the first one of the main menu. Without an action, a button is only a text.
Item* Menu_AddButton(Menu* menu, float row, const char* text, const Action& action = {});
// The text stands in the list's place while it has no rows.
Item* Menu_AddList(Menu* menu, float row, Item::Type type, float feeder, uint32_t visible_rows,
                   const char* text, const Action& action = {});

void UI_Open(Menu* menu);
void UI_CloseTop();
void UI_CloseAll();

}  // namespace sample
