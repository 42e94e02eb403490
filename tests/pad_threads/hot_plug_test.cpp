/*
 * Plugs pads in and out and sends the window mouse and key events while three threads poll the
 * input system for all four users. The main thread goes on to the next round only when the pollers
 * have seen a press from each of the two new pads. Finally the window closes while polling goes
 * on.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "host_app_context.h"
#include "scripted_desktop.h"
#include "set_flag.h"
#include "virtual_pad.h"
#include "zub/input/input_system.h"
#include "zub/ui/window.h"

namespace zub::input {
namespace {

class HotPlug : public testing::TestWithParam<const char*> {};

TEST_P(HotPlug, PadsKeysAndTheWindowComeAndGoWhileThreadsPoll) {
  using Kind = platform::WindowEvent::Kind;
  test::SetFlag("input_backend", GetParam());
  test::SetFlag("mnk_mode", "true");
  auto* const desktop = new test::ScriptedDesktop;
  ui::HostAppContext app_context{std::unique_ptr<platform::Desktop>(desktop)};
  const auto window = ui::Window::Make(&app_context, "test", 1280, 720);
  ASSERT_TRUE(window->Open());
  const auto input = InputSystem::Create(false);
  input->AttachWindow(window.get());

  // Declared before the pollers, which use it by reference, so that it outlives them on any way
  // out.
  std::atomic<int> presses_seen = 0;
  std::vector<std::jthread> pollers;
  for (int i = 0; i < 3; ++i) {
    pollers.emplace_back([&](std::stop_token stop) {
      for (uint32_t user = 0; !stop.stop_requested(); user = (user + 1) % 4) {
        X_INPUT_STATE state;
        X_INPUT_KEYSTROKE key;
        const X_INPUT_VIBRATION vibration = {1, 2};
        input->GetState(user, &state);
        input->SetState(user, &vibration);
        if (!input->GetKeystroke(user, 0, &key) && key.virtual_key == 0x5800 && key.flags == 1) {
          ++presses_seen;
        }
        std::this_thread::sleep_for(std::chrono::microseconds(50));
      }
      // SDL did not start this thread, so its thread-local data has to be freed by hand.
      SDL_CleanupTLS();
    });
  }

  // A press that is lost keeps this waiting.
  for (int round = 0; round < 20; ++round) {
    test::VirtualPad pads[2];
    const int expected = presses_seen + 2;
    for (int step = 0; presses_seen < expected; ++step) {
      // The button is up for 16 steps and down for the next 16, long enough for the pollers to
      // notice either state.
      for (test::VirtualPad& pad : pads) pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, step & 16);
      desktop->window->Send({.kind = Kind::kMouseDown, .button = 2});
      desktop->window->Send({.kind = Kind::kMouseMoved, .x = step});
      if (step % 4 == 3) desktop->window->Send({.kind = Kind::kKeyDown, .key = 27});
      app_context.RunPendingUIFunctions(false);
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
  }
  window->ApplyCloseRequest();
  // Stops and joins the threads. No button release was ever sent, so closing the window has to
  // give up the mouse capture.
  pollers.clear();
  EXPECT_EQ(window->mouse_capture_count(), 0u);
}

INSTANTIATE_TEST_SUITE_P(, HotPlug, testing::Values("sdl", "xinput"),
                         [](const auto& info) { return info.param; });

}  // namespace
}  // namespace zub::input
