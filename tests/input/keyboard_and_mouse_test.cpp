/*
 * Sends keyboard, mouse and focus events to a scripted window and checks what a title then reads
 * as pad state, keystrokes, menu pointer and mouse look. Events go in through the fixture's
 * senders; a poll reads the pad of user 0 and then runs the queued UI functions, which carry out a
 * change of the mouse capture. Key catchers say what has the title's attention: 0 for play, 0x10
 * for a menu, 0x20 for the chat. Held keys, clicks and menu steps live on from poll to poll, so
 * the number and order of polls are part of each expectation. The final test asks the menu layout
 * directly, without a window.
 */
#include <gmock/gmock.h>

#include <thread>

#include "console_with_input.h"
#include "mnk/menu_layout.h"
#include "platform/virtual_keys.h"
#include "platform/xinput.h"
#include "set_flag.h"
#include "virtual_pad.h"
#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"

namespace zub::input::mnk {
namespace {

using Kind = platform::WindowEvent::Kind;
using Settings = std::initializer_list<std::pair<const char*, const char*>>;
using testing::_;
using testing::FieldsAre;

constexpr uint8_t kLeft = 1;
constexpr uint8_t kRight = 2;
constexpr uint8_t kMiddle = 3;

class KeyboardAndMouse : public testing::Test, protected test::ConsoleWithInput {
 protected:
  // The console and state_ exist before this body runs, so the pad is switched on while the input
  // system is already there.
  KeyboardAndMouse() { Set({{"mnk_mode", "true"}}); }

  static void Set(Settings settings) {
    for (const auto& [name, value] : settings) test::SetFlag(name, value);
  }

  test::ScriptedWindow& host_window() { return *desktop->window; }
  // With repeats set, the event says that the key was down before, which is how the host marks
  // auto-repeat.
  void Down(uint16_t key, char16_t character = 0, bool repeats = false) {
    host_window().Send(
        {.kind = Kind::kKeyDown, .key = key, .character = character, .was_down = repeats});
  }
  void Up(uint16_t key) { host_window().Send({.kind = Kind::kKeyUp, .key = key}); }
  // Button events carry the last position given to MoveTo, so a click lands where the pointer was
  // left.
  void Mouse(Kind kind, uint8_t button) {
    host_window().Send({.kind = kind, .button = button, .x = cursor_.x, .y = cursor_.y});
  }
  void Click(uint8_t button) {
    Mouse(Kind::kMouseDown, button);
    Mouse(Kind::kMouseUp, button);
  }
  void MoveTo(int32_t x, int32_t y) {
    cursor_ = {x, y};
    Mouse(Kind::kMouseMoved, 0);
  }
  // Aims at a row in a window of 1280 by 720: 384 is 0.3 of the width, and row 3 gives (0.232 + 3
  // * 0.0425) * 720 = 258.84, cut to 258.
  void MoveToRow(int row) { MoveTo(384, static_cast<int32_t>((0.232 + row * 0.0425) * 720)); }
  void RawMove(int32_t x, int32_t y) {
    host_window().Send({.kind = Kind::kRawMouseMoved, .x = x, .y = y});
  }

  // Polls without running the UI functions, which lets a test call it from another thread and see
  // what is still queued.
  X_INPUT_GAMEPAD PollAlone() {
    // Has to be read before the call, which overwrites the record that is kept from the last poll.
    const uint32_t last_packet = state_->packet_number;
    EXPECT_EQ(kernel.CallHere("XamInputGetState", 0, 0, state_), 0u);
    // Also while another window has the keyboard, or a title would go on with what was held.
    EXPECT_TRUE(state_->packet_number != last_packet || !FLAGS(mnk_mode));
    return state_->gamepad;
  }
  // The pad is read first, so effects of the UI functions that this poll queued show in the next
  // poll at the earliest.
  X_INPUT_GAMEPAD Poll() {
    const X_INPUT_GAMEPAD pad = PollAlone();
    app_context.RunPendingUIFunctions(false);
    return pad;
  }
  // A sign for each poll: the direction of the d-pad, A, or a dot.
  std::string Polls(size_t count) {
    // The lookup throws for a value that is not listed, so two buttons at once, such as 0x1002,
    // fail the test instead of passing as one sign.
    const std::map<uint16_t, char> kSigns = {{0, '.'}, {1, '^'}, {2, 'v'},
                                             {4, '<'}, {8, '>'}, {0x1000, 'A'}};
    std::string signs;
    while (signs.size() < count) signs += kSigns.at(Poll().buttons);
    return signs;
  }
  // Takes one keystroke from the queue; a nonzero result counts as an empty queue.
  std::optional<X_INPUT_KEYSTROKE> Keystroke() {
    const auto record = kernel.New<X_INPUT_KEYSTROKE>();
    if (kernel.CallHere("XamInputGetKeystroke", 0, 0, record)) return std::nullopt;
    return *record;
  }
  // Needs no poll, so it shows what an event alone has caused. It also holds the window to one
  // rule: the cursor is confined and hidden exactly while the mouse is captured.
  bool IsCaptured() {
    app_context.RunPendingUIFunctions(false);
    EXPECT_EQ(host_window().cursor_confined, host_window().mouse_captured);
    EXPECT_NE(host_window().cursor_shown, host_window().mouse_captured);
    return host_window().mouse_captured;
  }
  bool IsCapturedAfterPoll() {
    Poll();
    return IsCaptured();
  }

 private:
  const MappedPtr<X_INPUT_STATE> state_ = kernel.New<X_INPUT_STATE>();
  POINT cursor_{};
};

// A title reads no controller that does not say what it is.
TEST_F(KeyboardAndMouse, IsTheFirstUsersPad) {
  // User 1 gets 1167, the Windows code for a device that is not connected. In the Ex call the user
  // is the second argument.
  const auto capabilities = kernel.New<X_INPUT_CAPABILITIES>();
  EXPECT_EQ(kernel.CallHere("XamInputGetCapabilities", 1, 1, capabilities), 1167u);
  ASSERT_EQ(kernel.CallHere("XamInputGetCapabilitiesEx", 1, 0, 1, capabilities), 0u);
  EXPECT_EQ(capabilities->type, 1);
  EXPECT_EQ(capabilities->gamepad.right_trigger, 255);
  Mouse(Kind::kMouseDown, kMiddle);
  EXPECT_EQ(Poll().buttons, 0x80);
}

TEST_F(KeyboardAndMouse, KeysAreControlsByTheirBindings) {
  Down('W');
  Down('R');
  EXPECT_THAT(Poll(), FieldsAre(0x4000, 0, 0, 0, 0, 0, 0)) << "menus have no sticks";
  // A right click takes the title from menu to play here: the W held since before now moves the
  // stick, and the button itself is the left trigger.
  Mouse(Kind::kMouseDown, kRight);
  Down('A');
  EXPECT_THAT(Poll(), FieldsAre(0x4000, 255, 0, -32767, 32767, 0, 0));
  Down('D');
  Up('R');
  // W is still held, so a new binding acts on a key that is already down. A and D together cancel
  // out to 0 on the x axis.
  Set({{"keybind_y", "W"}, {"keybind_lstick_up", "w"}});
  EXPECT_THAT(Poll(), FieldsAre(0x8000, 255, 0, 0, 0, 0, 0));
  cvar::ResetFlag("keybind_y");
  EXPECT_EQ(Poll().buttons, 0);
}

TEST_F(KeyboardAndMouse, WhatIsOverBeforeThePollIsSeenOnce) {
  Down(VK_DOWN);
  Up(VK_DOWN);
  // The press is kept until a poll has told it, although the key is up by then; the second poll
  // shows the release.
  EXPECT_EQ(Polls(2), "v.");
  MoveTo(640, 360);
  Poll();
  Click(kLeft);
  EXPECT_EQ(Polls(2), "A.");
}

TEST_F(KeyboardAndMouse, KeystrokesPassThrough) {
  Down('Q', u'q');
  Down('Q', u'q', true);
  Up('Q');
  Down(VK_OEM_3, u'`');
  Down(VK_RETURN, 13);
  // In the flags 1 is a press, 2 a release and 4 a repeat, so the held Q comes as 0x1001 and then
  // 0x1005. The release carries no character.
  EXPECT_THAT(Keystroke().value(), FieldsAre('Q', 'q', 0x1001, 0, 0));
  EXPECT_THAT(Keystroke().value(), FieldsAre('Q', 'q', 0x1005, 0, 0));
  EXPECT_THAT(Keystroke().value(), FieldsAre('Q', 0, 2, 0, 0));
  EXPECT_THAT(Keystroke().value(), FieldsAre(VK_OEM_3, '`', 1, 0, 0));
  EXPECT_THAT(Keystroke().value(), FieldsAre(VK_RETURN, 13, 1, 0, 0));
  EXPECT_FALSE(Keystroke());
}

TEST_F(KeyboardAndMouse, TheCaptureFollowsTheTitleAndEscapeEndsIt) {
  EXPECT_FALSE(IsCapturedAfterPoll());
  SetKeyCatchers(0, 0);
  EXPECT_TRUE(IsCapturedAfterPoll());
  AddKeyCatchers(0, 0x10);
  EXPECT_FALSE(IsCapturedAfterPoll());
  // Catchers are kept per user: taking the menu from user 1 leaves that of user 0 open, and the
  // mouse free.
  RemoveKeyCatchers(1, 0x10);
  EXPECT_FALSE(IsCapturedAfterPoll());
  RemoveKeyCatchers(0, 0x10);
  EXPECT_TRUE(IsCapturedAfterPoll());

  Down(VK_ESCAPE);
  // The escape frees the mouse at once, without waiting for the title to poll; the press still
  // reaches the title as Start (0x0010).
  EXPECT_FALSE(IsCaptured());
  EXPECT_EQ(Poll().buttons, 0x0010);
  // A menu that no poll has seen does not count.
  SetKeyCatchers(0, 0x10);
  SetKeyCatchers(0, 0);
  EXPECT_FALSE(IsCapturedAfterPoll());
  // A repeat of the same escape is not a second Start. In play the key gives no keystroke either,
  // neither for the press nor for the release.
  Down(VK_ESCAPE, 0, true);
  EXPECT_EQ(Poll().buttons, 0);
  Up(VK_ESCAPE);
  EXPECT_FALSE(Keystroke());
  SetKeyCatchers(0, 0x10);
  // This poll is what makes the menu count, so that closing it captures the mouse again after the
  // escape.
  Poll();
  SetKeyCatchers(0, 0);
  EXPECT_TRUE(IsCapturedAfterPoll());
  Set({{"mnk_mode", "false"}});
  EXPECT_FALSE(IsCapturedAfterPoll());
}

TEST_F(KeyboardAndMouse, TheEscapeThatClosesAMenuLeavesTheMouseToTheMatch) {
  SetKeyCatchers(0, 0x10);
  Poll();
  Down(VK_ESCAPE);
  EXPECT_EQ(Poll().buttons, XINPUT_GAMEPAD_START);
  SetKeyCatchers(0, 0);
  for (int repeats = 0; repeats < 2; ++repeats) {
    EXPECT_TRUE(IsCapturedAfterPoll());
    // The key that closed the menu is still held. Its repeats must not free the mouse again; that
    // takes a release and a new press, as below.
    Down(VK_ESCAPE, 0, true);
  }
  EXPECT_TRUE(IsCaptured());
  Up(VK_ESCAPE);
  Down(VK_ESCAPE);
  EXPECT_FALSE(IsCaptured());
}

TEST_F(KeyboardAndMouse, OtherWindowsAndOverlaysGetThePointerAndGiveItBack) {
  const std::function<void(bool)> interruptions[] = {
      [&](bool on) { host_window().Send(on ? Kind::kFocusLost : Kind::kFocusGained); },
      [&](bool on) { input->SetOverlayOpen(on); },
  };
  Click(kRight);
  for (const auto& interrupt : interruptions) {
    // The key is never released, yet it reads as up during the interruption and after it, and its
    // queued keystroke is gone. The next round presses it anew.
    Down('R');
    ASSERT_TRUE(IsCapturedAfterPoll());
    interrupt(true);
    EXPECT_FALSE(IsCaptured());
    EXPECT_EQ(Poll().buttons, 0);
    EXPECT_FALSE(Keystroke());
    interrupt(false);
    EXPECT_TRUE(IsCaptured());
    EXPECT_EQ(Poll().buttons, 0);
  }

  Down('R');
  // No event tells of this change, so the input learns of it by being polled; the interruptions
  // above are noticed without a poll.
  input_is_active = false;
  EXPECT_FALSE(IsCapturedAfterPoll());
  while (Keystroke()) continue;
  Down('R');  // typed into the overlay
  input_is_active = true;
  EXPECT_FALSE(Keystroke());
  EXPECT_EQ(Poll().buttons, 0);
  EXPECT_TRUE(IsCaptured());
}

TEST_F(KeyboardAndMouse, WhatIsMeantForTheHostsDialogsDoesNotReachTheTitle) {
  MoveTo(640, 360);
  Poll();
  // This click came before the host took the input, but no poll saw it in time. It is dropped with
  // the later ones, or the title would get an A on its return.
  Click(kLeft);
  input_is_active = false;
  Poll();
  Click(kLeft);
  Click(kRight);
  Down('C', u'c');
  input_is_active = true;
  EXPECT_EQ(Polls(2), "..");
  EXPECT_FALSE(IsCaptured());
  EXPECT_FALSE(Keystroke());

  // The pointer stays free for an overlay, also while it is beside it.
  input->SetOverlayOpen(true);
  Down('C', u'c');
  Click(kRight);
  EXPECT_FALSE(IsCapturedAfterPoll());
}

TEST_F(KeyboardAndMouse, TheHiddenCursorComesBackInTheMiddle) {
  Click(kRight);
  Poll();
  // Capturing puts the cursor in the middle too, so the record is cleared to tell that move from
  // the one at the release.
  host_window().cursor_moved_to.reset();
  MoveTo(0, 0);
  Poll();
  EXPECT_FALSE(host_window().cursor_moved_to);
  Down(VK_ESCAPE);
  EXPECT_FALSE(IsCaptured());
  // The middle of 1280 by 720, and not the corner to which the hidden cursor was moved.
  EXPECT_THAT(host_window().cursor_moved_to.value(), FieldsAre(640, 360));
}

// A click on "Resume" would be a shot.
TEST_F(KeyboardAndMouse, WhatWasPressedInAMenuStaysItsOwnUntilItIsReleased) {
  SetKeyCatchers(0, 0x10);
  MoveTo(640, 360);
  for (const uint8_t button : {kLeft, kRight}) Mouse(Kind::kMouseDown, button);
  // In the menu the left button is A and the right one gives nothing. Both are still held when
  // play begins, where they would be the two triggers.
  EXPECT_EQ(Poll().buttons, XINPUT_GAMEPAD_A);
  SetKeyCatchers(0, 0);
  const auto in_match = [&] {
    const X_INPUT_GAMEPAD pad = Poll();
    return std::tuple<int, int, int>(pad.buttons, pad.left_trigger, pad.right_trigger);
  };
  EXPECT_EQ(in_match(), std::tuple(0, 0, 0));
  for (const uint8_t button : {kLeft, kRight}) Mouse(Kind::kMouseUp, button);
  EXPECT_EQ(in_match(), std::tuple(0, 0, 0));
  // Only a press made during play pulls the triggers, each to its full 255.
  for (const uint8_t button : {kLeft, kRight}) Mouse(Kind::kMouseDown, button);
  EXPECT_EQ(in_match(), std::tuple(0, 255, 255));
}

TEST_F(KeyboardAndMouse, AKeyThatWentDownElsewhereIsNotPressedByItsRepeats) {
  // The first event already says that the key was down, so its press was meant for something else
  // and is not made up for here.
  Down(VK_SPACE, u' ', true);
  EXPECT_EQ(Poll().buttons, 0);
  Up(VK_SPACE);
  Down(VK_SPACE, u' ');
  EXPECT_EQ(Poll().buttons, XINPUT_GAMEPAD_A);
}

TEST_F(KeyboardAndMouse, TheKeyboardIsOneWithoutThePadAndOnlyForItsUser) {
  // With the pad switched off, user 2 still has a keyboard: capabilities asked with 1 for a pad
  // fail, with 2 for a keyboard they succeed.
  Set({{"mnk_mode", "false"}, {"mnk_user_index", "2"}});
  const auto has = kernel.New<X_INPUT_CAPABILITIES>();
  const auto key = kernel.New<X_INPUT_KEYSTROKE>();
  EXPECT_EQ(kernel.CallHere("XamInputGetCapabilities", 2, 1, has), 1167u);
  EXPECT_EQ(kernel.CallHere("XamInputGetCapabilities", 2, 2, has), 0u);
  EXPECT_EQ(has->type, 2);
  EXPECT_EQ(kernel.CallHere("XamInputGetState", 2, 0, 0), 1167u);
  Down(VK_ESCAPE, 27);
  // The wrong user gets an error and does not use the keystroke up, so user 2 can still read it.
  EXPECT_EQ(kernel.CallHere("XamInputGetKeystroke", 1, 2, key), 1167u);
  EXPECT_EQ(kernel.CallHere("XamInputGetKeystroke", 2, 2, key), 0u);
  EXPECT_THAT(*key, FieldsAre(VK_ESCAPE, 27, 1, 2, 0));
}

TEST_F(KeyboardAndMouse, OnlyTheUIThreadCallsTheWindow) {
  Click(kRight);
  // The join ends the poll before the check. The capture is then still queued, and takes place
  // when IsCaptured runs the UI functions on this thread.
  std::jthread([&] { PollAlone(); }).join();
  EXPECT_FALSE(host_window().mouse_captured);
  EXPECT_TRUE(IsCaptured());
  EXPECT_THAT(host_window().cursor_moved_to.value(), FieldsAre(640, 360));
}

TEST_F(KeyboardAndMouse, WaitsForAPointerThatAnotherProgramHolds) {
  Click(kRight);
  ASSERT_TRUE(IsCaptured());
  host_window().Send(Kind::kFocusLost);
  ASSERT_FALSE(IsCaptured());
  host_window().pointer_is_taken = true;
  host_window().Send(Kind::kFocusGained);
  EXPECT_FALSE(IsCapturedAfterPoll());
  // Motion without the capture belongs to the other program, so none of it is saved up for the
  // view.
  RawMove(300, 0);
  EXPECT_FALSE(ConsumeNativeMouseLookDelta(nullptr, nullptr));
  host_window().pointer_is_taken = false;
  // The failed attempt is repeated by polling; no further click or change of focus is needed.
  EXPECT_TRUE(IsCapturedAfterPoll());
}

TEST_F(KeyboardAndMouse, AWindowThatComesUpWithoutTheFocusLeavesThePointerAlone) {
  host_window().Send(Kind::kFocusLost);
  // This second input system is attached after the focus went, so it must ask the window for its
  // state rather than wait for an event.
  const auto started = InputSystem::Create(false);
  started->AttachWindow(window.get());
  SetKeyCatchers(0, 0);
  X_INPUT_STATE state;
  ASSERT_EQ(started->GetState(0, &state), X_ERROR_SUCCESS);
  EXPECT_FALSE(IsCaptured());
}

TEST_F(KeyboardAndMouse, WhatIsTypedIntoTheTitlesChatLeavesTheMouseAlone) {
  Set({{"keybind_lstick_press", "Shift"}});
  SetKeyCatchers(0, 0x20);
  Down(VK_SHIFT);
  Down('W', u'W');
  // Outside a menu or chat that the title has reported, this click would capture the mouse, as in
  // other tests.
  Click(kRight);
  EXPECT_FALSE(IsCapturedAfterPoll());
  EXPECT_EQ(Poll().thumb_ly, 0);
  SetKeyCatchers(0, 0);
  EXPECT_TRUE(IsCapturedAfterPoll());
}

TEST_F(KeyboardAndMouse, MotionTurnsTheViewInThreeWays) {
  Click(kRight);
  Poll();
  RawMove(300, 0);
  RawMove(-100, 2);
  EXPECT_EQ(Poll().thumb_rx, 0);
  float x, y;
  ASSERT_TRUE(ConsumeNativeMouseLookDelta(&x, &y));
  // The two moves add up to 200 and 2. The horizontal sum is scaled by 0.75 to 150, the vertical
  // one stays 2, and reading them empties both.
  EXPECT_EQ(x, 150);
  EXPECT_EQ(y, 2);
  EXPECT_FALSE(ConsumeNativeMouseLookDelta(&x, &y));

  Set({{"mnk_native_mouse_look", "false"}});
  RawMove(9, 1);
  // Without native look the motion turns into one poll's worth of right stick. Moving down is
  // positive for the mouse and negative for the stick.
  EXPECT_THAT(Poll(), FieldsAre(_, _, _, _, _, 30730, -10597));
  EXPECT_THAT(Poll(), FieldsAre(_, _, _, _, _, 0, 0));

  Set({{"mnk_raw_mouse", "false"}});
  for (int poll = 0; poll < 2; ++poll) {
    // The same position gives the same turn twice, so it is measured from the middle, 640, 360, to
    // which the cursor returns: 3 to the right, and 360 up, which reaches the stick's limit.
    MoveTo(643, 0);
    EXPECT_THAT(Poll(), FieldsAre(_, _, _, _, _, 600, 32767));
  }
}

TEST_F(KeyboardAndMouse, TheTitleLearnsWhereTheMousePoints) {
  const auto published = [&]() -> std::optional<std::pair<float, float>> {
    Poll();
    float x, y;
    if (!GetMenuPointer(&x, &y, nullptr)) return std::nullopt;
    return {{x, y}};
  };
  MoveTo(640, 360);
  // Positions are told on a screen of 640 by 480: 640 / 1280 * 640 = 320 and 360 / 720 * 480 =
  // 240.
  EXPECT_EQ(published(), std::pair(320.0f, 240.0f));
  host_window().Send(Kind::kMouseLeft);
  EXPECT_FALSE(published());

  host_window().size = {1440, 1080};
  host_window().Send(Kind::kResized);
  MoveTo(720, 135);
  EXPECT_EQ(published(), std::pair(320.0f, 60.0f));
  // The picture now fills 810 of the 1080 lines, from 135 on, so the same pointer is at its top
  // edge: (135 - 135) / 810 * 480 = 0. One line higher is outside.
  window->NotePicture(RECT{0, 135, 1440, 945});
  EXPECT_EQ(published(), std::pair(320.0f, 0.0f));
  MoveTo(720, 134);
  EXPECT_FALSE(published());

  Set({{"mnk_menu_virtual_cursor", "true"}, {"mnk_menu_virtual_cursor_sensitivity", "2"}});
  RawMove(180, -50);
  EXPECT_EQ(published(), std::pair(480.0f, 0.0f));
  EXPECT_THAT(host_window().cursor_moved_to.value(), FieldsAre(1080, 135));
}

TEST_F(KeyboardAndMouse, AMouseAtRestLeavesTheMenusToTheKeysAndThePad) {
  test::VirtualPad pad;
  const auto points = [&] {
    SDL_PumpEvents();
    Poll();
    return GetMenuPointer(nullptr, nullptr, nullptr);
  };
  const std::function<void(bool)> other_uses[] = {
      [&](bool on) { on ? Down(VK_DOWN) : Up(VK_DOWN); },
      [&](bool on) { pad.Press(SDL_GAMEPAD_BUTTON_DPAD_UP, on); },
      [&](bool on) { pad.Move(SDL_GAMEPAD_AXIS_LEFTY, on ? 30000 : 5000); },
      [&](bool on) { SetKeyCatchers(0, on ? 0 : 0x10); },  // a match, and then a menu
  };
  int32_t x = 100;
  for (const auto& use : other_uses) {
    for (const bool clicks : {false, true}) {
      // One pixel further in each round, since a move to the same place would be no motion. A
      // click without motion brings the pointer back as well.
      MoveTo(++x, 100);
      ASSERT_TRUE(points());
      use(true);
      EXPECT_FALSE(points());
      use(false);
      EXPECT_FALSE(points());
      EXPECT_EQ(Polls(2), "..");
      if (!clicks) continue;
      Click(kLeft);
      EXPECT_EQ(Polls(2), "A.");
      EXPECT_TRUE(points());
    }
  }
}

TEST_F(KeyboardAndMouse, SteeringWalksToTheItemUnderThePointer) {
  Set({{"mnk_menu_direct_hover", "false"}, {"mnk_menu_transition_cooldown_frames", "4"}});
  MoveToRow(3);
  // A step is a press of three polls and a pause, without which the title would see one long
  // press. Three steps lead from row 0 to row 3.
  EXPECT_EQ(Polls(13), "vvv.vvv.vvv..");
  MoveToRow(2);
  EXPECT_EQ(Polls(5), "^^^..");
  // The next menu is taken to begin at its first row.
  Click(kLeft);
  EXPECT_EQ(Polls(14), "AAA..vvv.vvv..");
  // A click waits for steps that are under way, and is for the item that it was on.
  MoveToRow(4);
  EXPECT_EQ(Polls(2), "vv");
  Click(kLeft);
  MoveToRow(0);
  // The press under way gets its third poll, a second step reaches row 4, and then the click is
  // given, though the pointer is on row 0 by now.
  EXPECT_EQ(Polls(9), "v.vvv.AAA");
  // 922 / 1280 is 0.72 and 432 / 720 is 0.6, a height at which the layout has columns instead of
  // rows, so the step goes sideways.
  MoveTo(922, 432);
  EXPECT_EQ(Polls(7), "..>>>..");
}

TEST_F(KeyboardAndMouse, SteeringEndsUnderThePointerWhateverThatHasPassed) {
  Set({{"mnk_menu_direct_hover", "false"}, {"mnk_menu_transition_cooldown_frames", "0"}});
  int selected = 0;
  uint16_t last_buttons = 0;
  const auto poll = [&](int count) {
    while (count--) {
      const uint16_t buttons = Poll().buttons;
      // Counts a press when it begins, as a title does, so three polls with the same button move
      // the selection by one.
      const uint16_t pressed = buttons & ~last_buttons;
      selected += (pressed == XINPUT_GAMEPAD_DPAD_DOWN) - (pressed == XINPUT_GAMEPAD_DPAD_UP);
      last_buttons = buttons;
    }
  };
  // Changing the row after 1 to 5 polls hits a step in its different phases. The selection carries
  // over, so later rounds begin at row 3.
  for (const int polls_on_each_row : {1, 2, 3, 4, 5}) {
    for (const int row : {5, 1, 2, 6, 3, 4, 0, 3}) {
      MoveToRow(row);
      poll(polls_on_each_row);
    }
    // Time to finish: even six steps of four polls would take 24.
    poll(30);
    EXPECT_EQ(selected, 3) << polls_on_each_row;
  }
}

TEST_F(KeyboardAndMouse, MotionAloneStepsWhereTheSettingsSaySo) {
  Set({{"mnk_menu_direct_hover", "false"},
       {"mnk_menu_carousel_hover_nav", "false"},
       {"mnk_menu_hover_nav", "false"},
       {"mnk_menu_horizontal_motion_nav", "true"}});
  MoveTo(0, 56);
  // With the hover settings off, the distance counts and not the row: 56 pixels down make two
  // steps, and 96 to the right make one.
  EXPECT_EQ(Polls(11), "vvv..vvv...");
  MoveTo(96, 56);
  EXPECT_EQ(Polls(5), ">>>..");
}

TEST_F(KeyboardAndMouse, DirectHoverKeepsSteeringOutUntilItMissesTooOften) {
  Set({{"mnk_menu_direct_hover_cursor_only", "false"},
       {"mnk_menu_transition_cooldown_frames", "0"}});
  MoveToRow(1);
  EXPECT_EQ(Polls(8), "........");
  Click(kLeft);
  EXPECT_EQ(Polls(1), ".") << "the title found nothing there";

  uint32_t sample;
  ASSERT_TRUE(GetMenuPointer(nullptr, nullptr, &sample));
  // Plays the title's part: it answers the sample it was given by saying that an item lies there.
  // The click then works, and A lasts as long as the button is held.
  SetMenuDirectHoverItem(sample);
  Mouse(Kind::kMouseDown, kLeft);
  EXPECT_EQ(Polls(4), "AAAA");
  Mouse(Kind::kMouseUp, kLeft);

  Set({{"mnk_menu_direct_hover_block_fallback_on_miss", "false"}});
  EXPECT_EQ(Polls(8), "........");
  ClearMenuDirectHoverItem();
  // Four polls without an item pass before steering takes over and makes its one step to row 1.
  EXPECT_EQ(Polls(8), "....vvv.");
}

TEST(MenuLayout, HasRowsWithGapsAndColumns) {
  // 0.317 is 0.232 + 2 * 0.0425, the middle of row 2. 0.2545 falls between row 0 at 0.232 and row
  // 1 at 0.2745.
  EXPECT_EQ(HitTestMenuRow({0.3, 0.317}), 2);
  EXPECT_FALSE(HitTestMenuRow({0.3, 0.2545}));
  EXPECT_FALSE(HitTestMenuRow({0.4, 0.317}));
  EXPECT_FALSE(HitTestMenuRow({0.3, 0.9}));
  EXPECT_EQ(HitTestMenuCarousel({0.5, 0.6}), 1);
  EXPECT_FALSE(HitTestMenuCarousel({0.5, 0.5}));
  test::SetFlag("mnk_menu_hover_clamp_edges", "true");
  // The point that missed above now counts as the last row, 6.
  EXPECT_EQ(HitTestMenuRow({0.3, 0.9}), 6);
  EXPECT_EQ(HitTestMenuCarousel({0, 0.6}), 0);
}

}  // namespace
}  // namespace zub::input::mnk
