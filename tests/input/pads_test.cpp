/*
 * Plugs virtual gamepads into SDL and checks what the title reads of them: state, rumble,
 * capabilities, keystrokes and who is which user. The parameterized tests run once with the SDL
 * driver and once with the XInput one, through a console that is built after the driver is chosen.
 * Ask pumps SDL's events before it calls the kernel, so a change to a virtual pad is known by the
 * time of the answer. The remaining tests need one fixed driver, or feed the keystroke logic
 * directly with pads and times.
 */
#include <gmock/gmock.h>

#include <optional>
#include <thread>

#include "console_with_input.h"
#include "platform/gamepads.h"
#include "set_flag.h"
#include "text_files.h"
#include "virtual_pad.h"
#include "zub/core/log_config.h"

namespace zub::input {
namespace {

using test::VirtualPad;
using testing::_;
using testing::FieldsAre;

// The parameter names the driver.
class Pads : public testing::TestWithParam<const char*> {
 protected:
  // The flag must be set before the console starts its driver, so the console is an optional that
  // stays empty until then.
  Pads() {
    test::SetFlag("input_backend", GetParam());
    console.emplace();
  }

  // Returns a copy of the guest record, or nothing where the call gives an error.
  template <class Record>
  std::optional<Record> Ask(const char* name, uint32_t user) {
    const auto record = console->kernel.New<Record>();
    SDL_PumpEvents();
    if (console->kernel.CallHere(name, user, 0, record)) return std::nullopt;
    return *record;
  }
  X_INPUT_STATE State(uint32_t user) {
    return Ask<X_INPUT_STATE>("XamInputGetState", user).value();
  }
  bool IsConnected(uint32_t user) {
    return Ask<X_INPUT_STATE>("XamInputGetState", user).has_value();
  }

  std::optional<test::ConsoleWithInput> console;
};

TEST_P(Pads, TellTheirStateAndRumble) {
  // Pads become users in the order in which they are plugged in, so pad is user 1. The first one
  // shows that nothing spills over to user 0.
  VirtualPad first, pad;
  const uint32_t idle_packet = State(1).packet_number;
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pad.Press(SDL_GAMEPAD_BUTTON_DPAD_LEFT);
  pad.Press(SDL_GAMEPAD_BUTTON_GUIDE);
  pad.Move(SDL_GAMEPAD_AXIS_LEFTX, -20000);
  pad.Move(SDL_GAMEPAD_AXIS_LEFTY, -32768);
  pad.Move(SDL_GAMEPAD_AXIS_RIGHTY, 32767);
  pad.Move(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 32767);
  const X_INPUT_STATE state = State(1);
  // SDL counts downwards on the y axes and the title upwards. Turning -32768 into 32767 and 32767
  // into -32768 fits -1 - y; a plain minus would overflow at one end. The guide button is left out
  // until its flag is set.
  EXPECT_THAT(state.gamepad, FieldsAre(0x1004, 0, 255, -20000, 32767, 0, -32768));
  EXPECT_GT(state.packet_number, idle_packet);
  // The packet number tells a title whether anything changed, so asking again without a change
  // must not raise it.
  EXPECT_EQ(State(1).packet_number, state.packet_number);
  EXPECT_EQ(State(0).gamepad.buttons, 0);

  test::SetFlag("guide_button", "true");
  first.Press(SDL_GAMEPAD_BUTTON_GUIDE);
  EXPECT_EQ(State(0).gamepad.buttons, 0x0400);

  const auto vibration = console->kernel.New<X_INPUT_VIBRATION>();
  *vibration = {0x1234, 0xABCD};
  EXPECT_EQ(console->kernel.CallHere("XamInputSetState", 1, 0, vibration), 0u);
  // The two motor speeds arrive as the high and the low half of one number.
  EXPECT_EQ(pad.rumble, 0x1234ABCDu);
  EXPECT_EQ(first.rumble, 0u);
  // The pads outlive the console here, so it can be seen that its end stops the motors.
  console.reset();
  EXPECT_EQ(pad.rumble, 0u);
}

TEST_P(Pads, StopShakingWhenTheProcessIsLeft) {
  const auto leave = [&] {
    VirtualPad pad;
    ASSERT_TRUE(IsConnected(0));
    pad.reports_rumble = true;
    // Keeps asking for rumble while the process ends, so a stop that a later request could undo
    // would show in the last report.
    const std::jthread game([&](std::stop_token stop) {
      const X_INPUT_VIBRATION vibration = {1, 1};
      while (!stop.stop_requested()) {
        console->input->SetState(0, &vibration);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
    });
    while (!pad.rumble) std::this_thread::yield();
    LeaveProcess(0);
  };
  // The lambda runs in a child process, and the pattern is tied to the end of its error output, so
  // the last thing reported must be a rumble of 0.
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "rumble 0\n$");
}

TEST(PadMappings, ComeFromTheUsersFile) {
  constexpr char kId[] = "030000000102000003040000ab000000";
  // Written before the console is built, since the mappings are there as soon as it is.
  test::WriteText("gamecontrollerdb.txt", std::string(kId) + ",Home-made,y:b0,platform:Linux,\n");
  test::SetFlag("input_backend", "sdl");
  const test::ConsoleWithInput console;
  // SDL hands out a string that the caller has to free with SDL_free.
  const std::unique_ptr<char, void (*)(void*)> mapping(
      SDL_GetGamepadMappingForGUID(SDL_StringToGUID(kId)), SDL_free);
  EXPECT_THAT(mapping.get(), testing::HasSubstr("Home-made,y:b0"));
}

TEST_P(Pads, AreKeysToo) {
  VirtualPad first, pad;
  const auto next = [&] { return Ask<X_INPUT_KEYSTROKE>("XamInputGetKeystroke", 1); };
  EXPECT_FALSE(next());
  pad.Press(SDL_GAMEPAD_BUTTON_EAST);
  EXPECT_THAT(next().value(), FieldsAre(0x5801, 0, 1, 1, 0));
  // Longer than the 400 milliseconds after which a held button begins to repeat; 5 is a press (1)
  // with the repeat bit (4).
  std::this_thread::sleep_for(std::chrono::milliseconds(420));
  EXPECT_THAT(next().value(), FieldsAre(0x5801, 0, 5, 1, 0));
}

TEST_P(Pads, FourAreUsersAndKeepTheirPlaces) {
  std::optional<VirtualPad> pads[5];
  // The fourth pad gets a reduced set of buttons, which its capabilities have to show below.
  for (auto& pad : pads) pad.emplace(&pad == &pads[3] ? 4 : VirtualPad::kAllButtons);
  ASSERT_TRUE(IsConnected(3));
  pads[4].reset();
  EXPECT_THAT(Ask<X_INPUT_CAPABILITIES>("XamInputGetCapabilities", 2).value(),
              FieldsAre(1, 1, 0, FieldsAre(0xF3FF, 255, 255, -1, -1, -1, -1), _));
  EXPECT_EQ(Ask<X_INPUT_CAPABILITIES>("XamInputGetCapabilities", 3).value().flags, 0x10);

  // The place of the missing pad stays empty and the others do not move up, so the third pad is
  // still user 2.
  pads[1].reset();
  pads[2]->Press(SDL_GAMEPAD_BUTTON_NORTH);
  EXPECT_FALSE(IsConnected(1));
  EXPECT_EQ(State(2).gamepad.buttons, 0x8000);

  pads[1].emplace();
  // The parameter is a plain pointer, so it is compared as a string. This driver does not look at
  // an empty place on each call, and finds the new pad after a wait of a bit more than a second.
  if (GetParam() == std::string("xinput")) {
    EXPECT_FALSE(IsConnected(1));
    std::this_thread::sleep_for(std::chrono::milliseconds(1120));
  }
  EXPECT_TRUE(IsConnected(1));
}

TEST_P(Pads, AFifthGetsTheNextFreePlace) {
  std::optional<VirtualPad> pads[5];
  for (auto& pad : pads) pad.emplace();
  ASSERT_TRUE(IsConnected(3));
  pads[1].reset();
  ASSERT_TRUE(IsConnected(1));
  pads[4]->Press(SDL_GAMEPAD_BUTTON_NORTH);
  // Y was pressed on the fifth pad alone, so this shows who took over place 1.
  EXPECT_EQ(State(1).gamepad.buttons, 0x8000);
}

TEST_P(Pads, AreIdleWhileTheHostHasTheInput) {
  VirtualPad first, pad;
  ASSERT_TRUE(IsConnected(1));
  pad.Press(SDL_GAMEPAD_BUTTON_WEST);
  const uint32_t packet = State(1).packet_number;
  console->input_is_active = false;
  EXPECT_EQ(State(1).gamepad.buttons, 0);
  console->input_is_active = true;
  EXPECT_EQ(State(1).gamepad.buttons, 0x4000);
  // Going idle and coming back are two changes for the title, although the pad itself did not
  // move.
  EXPECT_EQ(State(1).packet_number, packet + 2);
}

INSTANTIATE_TEST_SUITE_P(, Pads, testing::Values("sdl", "xinput"),
                         [](const auto& info) { return info.param; });

// A driver may end before the update that it has asked for. Here it ends in the middle of one, and
// the sanitizers see whether the rest still uses it.
TEST(PadUpdate, OutlivesItsDriver) {
  test::SetFlag("input_backend", "sdl");
  // Built before the console and destroyed after it, so gamepad support does not hang on the
  // driver that the test shuts down.
  const platform::SdlSubsystem subsystem(SDL_INIT_GAMEPAD);
  test::ConsoleWithInput console;
  VirtualPad pad;
  X_INPUT_STATE state;
  const auto ask = [&] { return console.input->GetState(0, &state); };
  ASSERT_EQ(ask(), X_ERROR_SUCCESS);
  // Asked from another thread, the driver leaves its update to the UI thread, where it waits until
  // the pending functions run.
  std::thread(ask).join();
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  // The watch is called while SDL handles the button press, that is from inside the driver's own
  // update.
  const auto end_driver = [](void* input, SDL_Event*) {
    static_cast<InputSystem*>(input)->Shutdown();
    return true;
  };
  SDL_AddEventWatch(end_driver, console.input.get());
  console.app_context.RunPendingUIFunctions(false);
  EXPECT_EQ(ask(), X_ERROR_DEVICE_NOT_CONNECTED);
}

TEST(PadKeystrokes, ReleasesComeFirstAndTheLastPressRepeats) {
  // The steps share one state and give one keystroke per call. Repeats are due after more than 400
  // milliseconds and then after more than 100, for B (0x5801), pressed last. The one due at 502
  // still comes before the releases. A trigger counts from 32 and a stick from 19969 to the right
  // or -19970 to the left. A diagonal is a key of its own, so 0x5820 is released before 0x5825 is
  // pressed.
  const struct {
    uint32_t now_ms;
    XINPUT_GAMEPAD pad;
    uint16_t key, flags;
  } steps[] = {
      {0, {0x3400}, 0x5800, 1},
      {0, {0x3400}, 0x5801, 1},
      {400, {0x3400}, 0, 0},
      {401, {0x3400}, 0x5801, 5},
      {501, {0x3400}, 0, 0},
      {502, {}, 0x5801, 5},
      {502, {}, 0x5800, 2},
      {502, {}, 0x5801, 2},
      {2000, {.bLeftTrigger = 31, .sThumbLX = -19969}, 0, 0},
      {2000, {.sThumbLX = 19968, .sThumbLY = 20000}, 0x5820, 1},
      {2000, {.sThumbLX = 19969, .sThumbLY = 20000}, 0x5820, 2},
      {2000, {.sThumbLX = 19969, .sThumbLY = 20000}, 0x5825, 1},
      {2000, {.bLeftTrigger = 32, .sThumbRX = -19970, .sThumbRY = -19970}, 0x5825, 2},
      {2000, {.bLeftTrigger = 32, .sThumbRX = -19970, .sThumbRY = -19970}, 0x5806, 1},
      {2000, {.bLeftTrigger = 32, .sThumbRX = -19970, .sThumbRY = -19970}, 0x5837, 1},
  };
  platform::KeystrokeRepeatState state;
  for (const auto& step : steps) {
    // The clock wraps on the way.
    const auto keystroke = state.Next(step.pad, 0, step.now_ms - 300);
    EXPECT_THAT(keystroke.value_or(XINPUT_KEYSTROKE{}), FieldsAre(step.key, 0, step.flags, 0, 0))
        << "step " << &step - steps;
  }
}

}  // namespace
}  // namespace zub::input
