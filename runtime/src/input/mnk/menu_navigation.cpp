/*
 * Turns the pointer and its motion into presses of the d-pad and of A. Each poll tracks the
 * pointer, publishes it, and then either leaves the selection to direct hover or steers by queued
 * steps; TakeButtons collects the result last. Steering cannot see the title's selection, so
 * current_row_ and current_column_ are a belief, moved by CountPress and set back to the
 * configured start by ForgetSelection. A click either presses A at once or waits until the steps
 * have reached its item.
 */
#include "mnk/menu_navigation.h"

#include <algorithm>
#include <cstdlib>

#include "platform/xinput.h"
#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"

namespace zub::input::mnk {
namespace {

constexpr int kPixelsPerColumn = 96;
constexpr int kPixelsPerRow = 28;
constexpr int kSteeredClickPolls = 3;

uint32_t MissesBeforeSteering() {
  // A negative setting would otherwise become a huge unsigned count.
  return std::max(0, FLAGS(mnk_menu_direct_hover_fallback_miss_frames));
}

}  // namespace

void MenuNavigation::ResetMenuNavigation() {
  ClearMenuPointer();
  pointer_.Reset();
  ForgetSelection();
  cooldown_polls_ = 0;
  click_is_held_ = false;
  click_polls_ = 0;
}

// Leaves click_polls_ alone, because HoldClick and Steer set it just before they call this and A
// must still go out.
void MenuNavigation::OnMenuTransition() {
  ForgetSelection();
  cooldown_polls_ = std::max(0, FLAGS(mnk_menu_transition_cooldown_frames));
}

// Keeps the believed row and column, unlike ForgetSelection, and also drops an A press that is
// still counting down.
void MenuNavigation::CancelSteering() {
  steps_.Cancel();
  target_.reset();
  click_waits_for_steps_ = false;
  click_polls_ = 0;
}

void MenuNavigation::ForgetSelection() {
  steps_.Cancel();
  target_.reset();
  click_waits_for_steps_ = false;
  current_row_ = std::clamp(FLAGS(mnk_menu_hover_initial_row), 0, MenuRowCount() - 1);
  current_column_ = std::clamp(FLAGS(mnk_menu_carousel_initial_column), 0, MenuColumnCount() - 1);
  pointer_.motion = {};
  direct_hover_misses_ = 0;
}

uint16_t MenuNavigation::Poll() {
  // Once the cursor has left the window, coming back to the same item must select it anew.
  if (!pointer_.Track()) target_.reset();
  // Must come before the next test, which looks up the hover mark by the counter of the published
  // sample.
  PublishPointer();
  if (LeavesToDirectHover()) {
    steps_.Cancel();
    target_.reset();
    click_waits_for_steps_ = false;
    pointer_.motion = {};
    if (cooldown_polls_) --cooldown_polls_;
  } else {
    Steer();
  }
  return TakeButtons();
}

void MenuNavigation::PublishPointer() const {
  if (const std::optional<MenuPoint> point = pointer_.InMenu()) {
    SetMenuPointer(static_cast<float>(point->x * kMenuWidth),
                   static_cast<float>(point->y * kMenuHeight), true);
  } else {
    ClearMenuPointer();
  }
}

// Counts polls in a row without a hover mark. With suppression on, no block on a miss and a limit
// of 3, the first two misses still wait for direct hover and the third lets steering begin.
bool MenuNavigation::LeavesToDirectHover() {
  uint32_t sample;
  const bool is_direct = FLAGS(mnk_menu_direct_hover) && GetMenuPointer(nullptr, nullptr, &sample);
  if (!is_direct || IsMenuDirectHoverItem(sample)) {
    direct_hover_misses_ = 0;
    return is_direct;
  }
  // Stops at the maximum, since wrapping to 0 would hold steering back again.
  if (direct_hover_misses_ < UINT32_MAX) ++direct_hover_misses_;
  return FLAGS(mnk_menu_direct_hover_suppress_fallback) &&
         (FLAGS(mnk_menu_direct_hover_block_fallback_on_miss) ||
          direct_hover_misses_ < MissesBeforeSteering());
}

void MenuNavigation::Steer() {
  // Runs before the cooldown test, so a stroke that is long enough within one poll steps even
  // during a cooldown. Shorter motion is thrown away there.
  StepByHorizontalMotion();
  if (cooldown_polls_) {
    --cooldown_polls_;
    pointer_.motion = {};
    // Advance is not reached during a cooldown, so queued presses wait for its end.
    return;
  }

  const std::optional<Item> item = ItemUnderPointer();
  if (item || FLAGS(mnk_menu_hover_nav)) pointer_.motion.y = 0;
  if (!item) {
    target_.reset();
    // While a click waits, its item stays the goal even if the pointer moves on.
    StepByVerticalMotion();
  } else if (item != target_ && !click_waits_for_steps_) {
    Select(*item);
  }

  CountPress(steps_.Advance());
  // Waits for the gap after the last press too. From row 1 to row 3 without a cooldown, Down is
  // pressed in polls 1 to 3 and 5 to 7, and A in polls 9 to 11.
  if (click_waits_for_steps_ && !steps_.IsPending()) {
    click_polls_ = kSteeredClickPolls;
    OnMenuTransition();
  }
}

void MenuNavigation::StepByHorizontalMotion() {
  LONG& motion = pointer_.motion.x;
  if (!FLAGS(mnk_menu_horizontal_motion_nav)) motion = 0;
  if (steps_.IsPending() || std::abs(motion) < kPixelsPerColumn) return;
  const uint16_t button = motion < 0 ? XINPUT_GAMEPAD_DPAD_LEFT : XINPUT_GAMEPAD_DPAD_RIGHT;
  steps_.Pulse(button);
  CountPress(button);
  // One stroke makes one step, however long it was; the rest is dropped.
  motion = 0;
  target_.reset();
}

void MenuNavigation::StepByVerticalMotion() {
  LONG& motion = pointer_.motion.y;
  if (steps_.IsPending() || std::abs(motion) < kPixelsPerRow) return;
  const uint16_t button = motion < 0 ? XINPUT_GAMEPAD_DPAD_UP : XINPUT_GAMEPAD_DPAD_DOWN;
  steps_.Pulse(button);
  CountPress(button);
  // The rest is kept here: 70 pixels make a step and leave 42, which make another and leave 14.
  motion -= motion < 0 ? -kPixelsPerRow : kPixelsPerRow;
}

// Moves the selection that steering believes in, once a press has begun. Presses that are only
// queued do not count: the pointer may be elsewhere before their turn comes.
void MenuNavigation::CountPress(uint16_t button) {
  const auto count = [&](int& current, int items, uint16_t back, uint16_t forth) {
    // 0 for no button or one of the other axis, so both counts can be run for any press.
    const int step = (button == forth) - (button == back);
    current = std::clamp(current + step, 0, items - 1);
  };
  count(current_row_, MenuRowCount(), XINPUT_GAMEPAD_DPAD_UP, XINPUT_GAMEPAD_DPAD_DOWN);
  count(current_column_, MenuColumnCount(), XINPUT_GAMEPAD_DPAD_LEFT, XINPUT_GAMEPAD_DPAD_RIGHT);
}

std::optional<MenuNavigation::Item> MenuNavigation::ItemUnderPointer() const {
  const std::optional<MenuPoint> point = pointer_.InMenu();
  if (!point) return std::nullopt;
  // Columns are tried first and win where the two bands overlap.
  if (const auto column = HitTestMenuCarousel(*point)) return Item{Axis::kColumns, *column};
  if (!FLAGS(mnk_menu_hover_nav)) return std::nullopt;
  if (const auto row = HitTestMenuRow(*point)) return Item{Axis::kRows, *row};
  return std::nullopt;
}

void MenuNavigation::Select(Item item) {
  const auto step_from = [&](int current, uint16_t back, uint16_t forth) {
    // A press under way is already in `current`, so only the remaining distance is queued. From
    // row 1 to row 3 that is two presses of Down; a distance of 0 empties the queue.
    const int distance = item.index - current;
    steps_.Queue(distance < 0 ? back : forth, std::abs(distance));
  };
  if (item.axis == Axis::kRows) {
    step_from(current_row_, XINPUT_GAMEPAD_DPAD_UP, XINPUT_GAMEPAD_DPAD_DOWN);
  } else {
    step_from(current_column_, XINPUT_GAMEPAD_DPAD_LEFT, XINPUT_GAMEPAD_DPAD_RIGHT);
  }
  target_ = item;
}

void MenuNavigation::OnClick() {
  // A pointer that was put aside is not published, so it has to be published again before the
  // tests below ask for a sample.
  if (pointer_.TakeUp()) PublishPointer();
  pointer_.motion = {};
  click_is_held_ = false;

  if (uint32_t sample; FLAGS(mnk_menu_direct_hover) && GetMenuPointer(nullptr, nullptr, &sample)) {
    const bool must_hit =
        FLAGS(mnk_menu_direct_hover_suppress_fallback) && !FLAGS(mnk_menu_direct_hover_cursor_only);
    // Direct hover has the item selected, or the settings do not insist on it, so A can go out at
    // once.
    if (!must_hit || IsMenuDirectHoverItem(sample)) return HoldClick();
    // The click is swallowed: nothing is known to be selected under the pointer.
    if (FLAGS(mnk_menu_direct_hover_block_fallback_on_miss)) return CancelSteering();
    if (direct_hover_misses_ < MissesBeforeSteering()) return HoldClick();
  }

  const std::optional<Item> item = FLAGS(mnk_menu_click_sync) ? ItemUnderPointer() : std::nullopt;
  if (!item) return HoldClick();
  // A is held back here; Steer presses it once the steps are done.
  Select(*item);
  click_waits_for_steps_ = true;
  click_polls_ = 0;
}

// A click lasts until the next poll has seen it, however short it is.
void MenuNavigation::HoldClick() {
  click_is_held_ = true;
  // Does not shorten a longer press that is still running.
  click_polls_ = std::max(click_polls_, 1);
  OnMenuTransition();
}

uint16_t MenuNavigation::TakeButtons() {
  const bool clicks = click_polls_ || click_is_held_;
  if (click_polls_) --click_polls_;
  return steps_.TakeButtons() | (clicks ? XINPUT_GAMEPAD_A : 0);
}

}  // namespace zub::input::mnk
