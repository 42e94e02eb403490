/*
 * Checks how the input system makes one answer out of those of several drivers, and how the
 * guest's input exports treat users, flags and null records. The first half uses drivers with
 * fixed answers, the second calls the exports by name on a test console.
 */
#include <gmock/gmock.h>

#include "console_with_input.h"

namespace zub::input {
namespace {

// Gives one result for each request. GetState writes its state even when the result is a failure
// and does not check the pointer, so the system must pass a buffer of its own when its caller
// passes null.
class FixedDriver final : public InputDriver {
 public:
  FixedDriver(X_RESULT result, X_INPUT_STATE state = {}) : result_(result), state_(state) {}

  X_STATUS Setup() override { return X_STATUS_SUCCESS; }
  X_RESULT GetCapabilities(uint32_t, uint32_t, X_INPUT_CAPABILITIES*) override { return result_; }
  X_RESULT SetState(uint32_t, const X_INPUT_VIBRATION*) override { return result_; }
  X_RESULT GetKeystroke(uint32_t, uint32_t, X_INPUT_KEYSTROKE*) override { return result_; }
  X_RESULT GetState(uint32_t, X_INPUT_STATE* state) override {
    *state = state_;
    return result_;
  }

 private:
  const X_RESULT result_;
  const X_INPUT_STATE state_;
};

TEST(InputSystem, MergesTheStatesOfItsDrivers) {
  InputSystem system;
  system.AddDriver(std::make_unique<FixedDriver>(0, X_INPUT_STATE{1, {1, 9, 0, 32767, 100}}));
  system.AddDriver(std::make_unique<FixedDriver>(160, X_INPUT_STATE{999, {0xFFFF}}));
  system.AddDriver(std::make_unique<FixedDriver>(0, X_INPUT_STATE{256, {4, 3, 7, -32768, -100}}));
  X_INPUT_STATE state;
  ASSERT_EQ(system.GetState(0, &state), 0u);
  // The failing driver adds nothing, neither 999 nor 0xFFFF. The buttons 1 and 4 combine to 5, and
  // each trigger takes the higher value. A stick takes the value farther from zero, so -32768
  // beats 32767, and at 100 against -100 the first driver's stays.
  EXPECT_THAT(state, testing::FieldsAre(257u, testing::FieldsAre(5, 9, 7, -32768, 100, 0, 0)));
  EXPECT_EQ(system.GetState(0, nullptr), 0u);
}

TEST(InputSystem, FoldsTheFailuresOfItsDrivers) {
  const struct {
    std::vector<X_RESULT> drivers;
    X_RESULT others, keystroke;
  } cases[] = {{{}, 1167, 1167},   {{1167, 1167}, 1167, 1167}, {{160, 1167}, 4306, 160},
               {{160, 0}, 0, 160}, {{4306, 1167}, 4306, 4306}, {{4306, 0}, 0, 0}};
  for (const auto& [drivers, others, keystroke] : cases) {
    SCOPED_TRACE(testing::PrintToString(drivers));
    InputSystem system;
    for (const X_RESULT result : drivers) system.AddDriver(std::make_unique<FixedDriver>(result));
    EXPECT_EQ(system.GetCapabilities(0, 0, nullptr), others);
    EXPECT_EQ(system.GetState(0, nullptr), others);
    EXPECT_EQ(system.SetState(0, nullptr), others);
    EXPECT_EQ(system.GetKeystroke(0, 0, nullptr), keystroke);
  }
}

TEST(InputExports, CheckTheirArgumentsAndKnowTheFirstUserWithoutAPad) {
  test::ConsoleWithInput console;
  // This one record serves all four exports.
  const uint32_t record = console.kernel.New<X_INPUT_CAPABILITIES>().guest_address();
  const struct {
    const char* name;
    uint32_t user, flags, record;
    X_RESULT result;
  } cases[] = {
      {"XamInputGetState", 0, 1, record, 0},
      {"XamInputGetState", 0, 0, test::kNull, 0},
      {"XamInputGetState", 0, 2, record, 1167},
      {"XamInputGetState", 1, 0, record, 1167},
      {"XamInputGetState", 0x1FF, 0, record, 0},
      {"XamInputGetCapabilities", 3, 0x40000000, record, 0},
      {"XamInputGetCapabilities", 0, 4, record, 1167},
      {"XamInputGetCapabilities", 0, 0, test::kNull, 160},
      {"XamInputSetState", 0xFF, 0, record, 0},
      {"XamInputSetState", 3, 0x40000000, record, 1167},
      {"XamInputSetState", 0, 0, test::kNull, 160},
      {"XamInputGetKeystroke", 0, 3, record, 4306},
      {"XamInputGetKeystroke", 4, 0, record, 160},
  };
  for (const auto& [name, user, flags, record, result] : cases) {
    EXPECT_EQ(console.kernel.CallHere(name, user, flags, record), result) << name << ' ' << user;
  }

  const auto user = console.kernel.New<be_u32>();
  *user = 0xFF;
  EXPECT_EQ(console.kernel.CallHere("XamInputGetKeystrokeEx", user, 0, record), 4306u);
  // Without a keystroke the caller's user number stays as it was; with one it becomes the user
  // whose key it is.
  EXPECT_EQ(*user, 0xFFu);
  console.desktop->window->Send({.kind = platform::WindowEvent::Kind::kKeyDown, .key = 'K'});
  EXPECT_EQ(console.kernel.CallHere("XamInputGetKeystrokeEx", user, 0, record), 0u);
  EXPECT_EQ(*user, 0u);
}

TEST(InputExports, OtherUsersHaveNoDeviceContext) {
  test::GuestKernel kernel;
  kernel.Run([&] {
    const RecompiledFunction ask = kernel.FindExport("XamUserGetDeviceContext");
    EXPECT_EQ(kernel.CallForWholeResult(ask, 0x1FF, 0, test::kNull), 0u);
    // Only a low byte of 0xFF stands for the first user, so 0x100 is not taken for user 0. The
    // error ends in 0x48F, which is 1167, and is sign-extended to 64 bits.
    EXPECT_EQ(kernel.CallForWholeResult(ask, 0x100, 0, test::kNull), 0xFFFFFFFF8007048F);
  });
}

}  // namespace
}  // namespace zub::input
