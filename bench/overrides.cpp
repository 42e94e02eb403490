// What the title's overrides add to the sample's functions: a variable's read beside the same read
// without the filter, and a frame of the menu under the pointer.

#include <benchmark/benchmark.h>

#include "allocations.h"
#include "engine/dvars.h"
#include "engine/menus.h"
#include "guest_program.h"
#include "zub/core/flags.h"
#include "zub/title/input_bridge.h"

namespace sample {
namespace {

// The sample's program, with a thread that calls its functions as the sample does.
struct Game {
  Game() { cpu = {&thread.context(), program.memory.virtual_membase()}; }

  zub::test::GuestProgram program;
  zub::test::GuestThread thread{program};
};

template <class Step>
void Measure(benchmark::State& state, Step step) {
  step();
  const size_t before = allocations;
  for (auto _ : state) step();
  const size_t count = allocations - before;
  state.counters["allocations"] = count;
}

void ReadBare(PPCContext& ctx, uint8_t* base) { convention::Enter(Dvar_GetBool_body, ctx, base); }

// A name that is not forced passes the override and the check, and has to be read to its end.
void ReadVariable(benchmark::State& state, RecompiledFunction read) {
  const Game game;
  const char* const name = Dvar_RegisterBool("r_colorCurveEnable", true)->name;
  Measure(state, [&] { benchmark::DoNotOptimize(convention::Call<bool>(read, name)); });
}
BENCHMARK_CAPTURE(ReadVariable, bare, ReadBare);
BENCHMARK_CAPTURE(ReadVariable, filtered, Dvar_GetBool.symbol);

void HoverOverMenu(benchmark::State& state) {
  const Game game;
  Menu* const menu = Local<Menu>();
  Menu_Init(menu, "", 0, {});
  for (uint32_t row = 0; row < Menu::kMaxItems; ++row) Menu_AddButton(menu, row, "", UI_Back);
  UI_Open(menu);
  zub::input::mnk::SetMenuPointer(kMenuLeft + 10, kFirstRowTop + 2.5f * kRowHeight, true);
  zub::cvar::SetFlagByName("mnk_menu_direct_hover_stable_frames", "1");
  Measure(state, [&] { Menu_HandleKey(UI_Context(), menu, Key::kUp, false); });
}
BENCHMARK(HoverOverMenu);

}  // namespace
}  // namespace sample
