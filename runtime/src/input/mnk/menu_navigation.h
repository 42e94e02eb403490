// The mouse in menus that know only a d-pad and the A button.
//
// Every poll tells the title where the mouse points, and its overrides select the item there:
// direct hover. Where that is off or finds nothing, hover steering takes over. It keeps count of
// the row or column that it believes selected, and reaches the one under the pointer by presses of
// the d-pad.
#pragma once

#include <cstdint>
#include <optional>

#include "mnk/menu_pointer.h"
#include "mnk/menu_steps.h"

namespace zub::input::mnk {

class MenuNavigation {
 public:
  explicit MenuNavigation(HostCursor& cursor) : pointer_(cursor) {}

  MenuPointer& pointer() { return pointer_; }

  // Forgets what is known of the menu and of the pointer.
  void ResetMenuNavigation();
  // Another menu may be opening: steering waits for it, and starts from its first item.
  void OnMenuTransition();
  // Called when the user steers with keys, or the host takes the input.
  void CancelSteering();

  void OnClick();
  void OnClickEnd() { click_is_held_ = false; }

  // The buttons that the mouse presses in this poll.
  uint16_t Poll();

 private:
  enum class Axis { kRows, kColumns };

  struct Item {
    Axis axis;
    int index;

    bool operator==(const Item&) const = default;
  };

  void ForgetSelection();
  void PublishPointer() const;
  bool LeavesToDirectHover();
  void Steer();
  void StepByHorizontalMotion();
  void StepByVerticalMotion();
  std::optional<Item> ItemUnderPointer() const;
  void Select(Item item);
  void CountPress(uint16_t button);
  void HoldClick();
  uint16_t TakeButtons();

  MenuPointer pointer_;
  MenuSteps steps_;

  int current_row_ = 0;
  int current_column_ = 1;
  std::optional<Item> target_;  // the item that the steps lead to
  int cooldown_polls_ = 0;
  uint32_t direct_hover_misses_ = 0;

  bool click_waits_for_steps_ = false;
  bool click_is_held_ = false;
  int click_polls_ = 0;  // how long A stays down, whatever the mouse does
};

}  // namespace zub::input::mnk
