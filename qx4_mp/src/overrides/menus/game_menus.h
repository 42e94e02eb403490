// The game's menus, as an override sees them: their lists, and the game's own functions for them.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "game_layout.h"

namespace qx4 {

using UiPtr = game::Ptr<game::UiContext>;
using MenuPtr = game::Ptr<game::Menu>;
using ItemPtr = game::Ptr<game::Item>;
using AddressList = std::span<const zub::be_u32>;

// More items in a menu, or rows in a list, are taken for garbage.
inline constexpr int32_t kMaxItems = 512;

// The menus that are open, and those on the stack. Empty when the game's count of them cannot be
// true.
AddressList ActiveMenus(UiPtr ui);
AddressList MenuStack(UiPtr ui);

bool Lists(AddressList list, uint32_t address);

// Calls the game's menu functions for one local client. The override's registers stay as they are.
// On a thread that is being ended the game's functions do not run, and all answer 0.
class GameMenus {
 public:
  GameMenus(const PPCContext& ctx, uint8_t* base, uint32_t client)
      : ctx_(ctx), base_(base), client_(client) {}

  uint32_t client() const { return client_; }

  template <class T>
  game::Ptr<T> At(uint32_t address) const {
    return game::At<T>(base_, address);
  }
  // The addresses of a menu's items, some of which may be 0. Empty when the count cannot be true.
  AddressList Items(MenuPtr menu) const;
  // The index of the item under the menu's cursor; null for a menu without one.
  zub::be_s32* Cursor(MenuPtr menu) const;

  uint32_t FocusedMenu(UiPtr ui) const;
  bool IsVisible(ItemPtr item) const;
  bool CanFocus(ItemPtr item) const;
  game::Ptr<game::ListBox> ListBoxOf(ItemPtr item) const;
  int32_t VisibleRows(ItemPtr list_box) const;
  int32_t FeederCount(float feeder) const;

  void SetCursor(MenuPtr menu, int32_t index) const;
  void FocusMenuItemForHover(UiPtr ui, MenuPtr menu, ItemPtr item) const;
  void SelectListBoxRow(ItemPtr list_box, int32_t visible_rows, int32_t row) const;
  void SelectFeederRow(UiPtr ui, MenuPtr menu, int32_t feeder, int32_t row) const;
  void SelectFeederRow(float feeder, int32_t row) const;

 private:
  uint32_t Call(RecompiledFunction function, std::initializer_list<uint32_t> arguments,
                std::optional<float> f1 = {}) const;

  const PPCContext& ctx_;
  uint8_t* const base_;
  const uint32_t client_;
};

}  // namespace qx4
