// A guest's poll of its controller, with a pad and the keyboard, beside an uncontended mutex.

#include <benchmark/benchmark.h>

#include <mutex>
#include <thread>

#include "console_with_input.h"
#include "virtual_pad.h"
#include "zub/title/input_bridge.h"

namespace {

// Polls on another thread than the UI thread, which runs the pump that a poll asks for.
void PollState(benchmark::State& state, uint32_t key_catchers) {
  zub::cvar::SetFlagByName("mnk_mode", "true");
  zub::test::ConsoleWithInput console;
  const zub::test::VirtualPad pad;
  zub::input::mnk::SetKeyCatchers(0, key_catchers);
  console.desktop->window->Send({.kind = platform::WindowEvent::Kind::kMouseMoved, .x = 9, .y = 9});
  const RecompiledFunction poll = console.kernel.FindExport("XamInputGetState");
  const uint32_t record = console.kernel.New<zub::X_INPUT_STATE>().guest_address();
  std::jthread([&] {
    PPCContext context = {};
    for (auto _ : state) {
      context.r3.u64 = 0;
      context.r5.u64 = record;
      poll(context, console.kernel.memory.virtual_membase());
    }
  }).join();
}
BENCHMARK_CAPTURE(PollState, InMenus, 0x10)->UseRealTime();
BENCHMARK_CAPTURE(PollState, InPlay, 0)->UseRealTime();

void LockMutex(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) const std::lock_guard lock(mutex);
}
BENCHMARK(LockMutex);

}  // namespace
