// What the title knows of the game: its records, where it keeps some of them, and the functions
// that the overrides call. Records end with the last field that the title touches.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/core/endian.h"
#include "zub/guest/function.h"
#include "zub/kernel/mapped_ptr.h"

extern "C" zub::guest::GuestFunction zub_CG_DrawFullScreenDebugOverlays, zub_82340AE8, zub_82342898,
    zub_8234AF20, zub_8234B0D8, zub_8234E5A8, zub_8234EBB8, zub_8234EC68, zub_8234F5E0,
    zub_82350700, zub_82355F48, zub_82355F88, zub_823565F0, zub_82356A10, zub_82356AB0,
    zub_82376610;

namespace qx4::game {

using zub::be_f32;
using zub::be_s32;
using zub::be_u32;

template <class T>
using Ptr = zub::MappedPtr<T>;

// Null for address 0.
template <class T>
Ptr<T> At(uint8_t* base, uint32_t address) {
  return Ptr<T>::At(base, address);
}

inline constexpr RecompiledFunction UI_FeederSelection = zub_82340AE8;
inline constexpr RecompiledFunction UI_FeederCount = zub_82342898;
inline constexpr RecompiledFunction Item_ListBox_RowCount = zub_8234AF20;
inline constexpr RecompiledFunction Item_ListBox_Select = zub_8234B0D8;
inline constexpr RecompiledFunction Item_ListBox_VisibleRows = zub_8234E5A8;
inline constexpr RecompiledFunction Menu_GetFocused = zub_8234EBB8;
inline constexpr RecompiledFunction Menu_SetFeederSelection = zub_8234EC68;
inline constexpr RecompiledFunction Menu_ClearFocus = zub_8234F5E0;
inline constexpr RecompiledFunction Item_SetFocus = zub_82350700;
inline constexpr RecompiledFunction Item_ClearState = zub_82355F48;
inline constexpr RecompiledFunction Menu_SetCursor = zub_82355F88;
inline constexpr RecompiledFunction Item_GetListBox = zub_823565F0;
inline constexpr RecompiledFunction Item_IsVisible = zub_82356A10;
inline constexpr RecompiledFunction Item_CanFocus = zub_82356AB0;
inline constexpr RecompiledFunction Dvar_SetFromBool = zub_82376610;

// Addresses of words that hold a variable's address, once that is registered.
inline constexpr uint32_t kDrawFpsDvar = 0x82639ED8;
inline constexpr uint32_t kDrawFpsLabelsDvar = 0x8264B540;
inline constexpr uint32_t kDisplayScaledDvar = 0x84176418;
inline constexpr uint32_t kCmdBufWorkerDvar = 0x841765B0;

// Words of the image cache: whether copies are under way, and the fence behind them.
inline constexpr uint32_t kImageCachePendingCopies = 0x84138004;
inline constexpr uint32_t kImageCacheFence = 0x84138020;

// A named variable of the engine.
struct Dvar {
  enum Type : uint8_t { kBool = 0, kFloat = 1, kInt = 5, kEnum = 6, kString = 7 };

  be_u32 name;
  uint8_t unknown_04[6];
  Type type;
  union {
    uint8_t enabled;
    be_f32 number;
    be_u32 integer;
  };
};
static_assert(offsetof(Dvar, type) == 10);
static_assert(offsetof(Dvar, integer) == 12);

struct WindowParameters {
  uint8_t is_widescreen;
  uint8_t is_high_definition;
  be_f32 refresh_rate;
  be_u32 scene_width;
  be_u32 scene_height;
  be_u32 render_width;
  be_u32 render_height;
  be_u32 sample_count;
};
static_assert(offsetof(WindowParameters, refresh_rate) == 0x04);
static_assert(offsetof(WindowParameters, sample_count) == 0x18);

struct ZoneInfo {
  be_u32 name;
  be_u32 alloc_flags;
  be_u32 free_flags;
};
static_assert(sizeof(ZoneInfo) == 12);

// Menus keep their state for each of the console's local players.
inline constexpr uint32_t kClientCount = 4;

struct ItemRect {
  be_f32 x, y, width, height;
};

struct ListBox {
  be_s32 first_rows[kClientCount];
  uint8_t unknown_10[0x14];
  be_f32 row_height;
};
static_assert(offsetof(ListBox, row_height) == 0x24);

struct Item {
  static constexpr uint32_t kOwnerDrawType = 8;
  static constexpr uint32_t kDecorationFlag = 0x00100000;
  static constexpr uint32_t kFocusedState = 2;

  uint8_t unknown_000[4];
  ItemRect rect;
  uint8_t horizontal_alignment;
  uint8_t vertical_alignment;
  uint8_t unknown_016[0x22];
  be_f32 owner_draw_feeder;
  uint8_t unknown_03C[8];
  be_u32 flags;
  be_u32 states[kClientCount];
  uint8_t unknown_058[4];
  ItemRect second_rect;
  uint8_t unknown_06C[0x94];
  be_u32 type;
  be_u32 data_type;
  uint8_t unknown_108[0x24];
  be_u32 text;
  uint8_t unknown_130[0x48];
  be_f32 feeder;  // who supplies a list's rows
  be_s32 selected_rows[kClientCount];

  bool is_owner_draw() const { return type == kOwnerDrawType || data_type == kOwnerDrawType; }
};
static_assert(offsetof(Item, horizontal_alignment) == 0x14);
static_assert(offsetof(Item, owner_draw_feeder) == 0x38);
static_assert(offsetof(Item, flags) == 0x44);
static_assert(offsetof(Item, second_rect) == 0x5C);
static_assert(offsetof(Item, type) == 0x100);
static_assert(offsetof(Item, text) == 0x12C);
static_assert(offsetof(Item, feeder) == 0x178);

struct MenuCursors {
  uint8_t unknown_00[100];
  be_s32 indices[kClientCount];
};

struct Menu {
  // The game paints its menus in two passes: those with this flag in the second.
  static constexpr uint32_t kSecondPassFlag = 0x00400000;

  be_u32 cursors;
  uint8_t unknown_04[0x44];
  be_u32 flags;
  uint8_t unknown_4C[0x68];
  be_u32 item_count;
  be_u32 items;  // the address of an array of their addresses
};
static_assert(offsetof(Menu, flags) == 0x48);
static_assert(offsetof(Menu, item_count) == 0xB4);

struct UiContext {
  be_u32 client;
  uint8_t unknown_04[0x30];
  be_u32 active_menus[640];
  be_u32 active_count;
  be_u32 stack[16];  // the top is last
  be_u32 stack_count;
};
static_assert(offsetof(UiContext, active_menus) == 0x34);
static_assert(offsetof(UiContext, active_count) == 0xA34);
static_assert(offsetof(UiContext, stack_count) == 0xA78);

// The keys that choose a menu's item.
inline constexpr uint32_t kChoosingKeys[] = {13, 156, 157, 163, 164};

// Where the function that draws a feeder finds its tenth argument, above the stack pointer.
inline constexpr uint32_t kFeederOwnerArgument = 0x5C;

}  // namespace qx4::game
