// What a kernel call costs guest code, beside a call of a plain function.

#include <benchmark/benchmark.h>

#include "platform/guest_code.h"
#include "zub/kernel/export_registry.h"

namespace {

// Runs the handler as guest code does: directly, with the thread marked as a guest.
void CallExport(benchmark::State& state, const char* name) {
  const RecompiledFunction handler = zub::kernel::GetExportRegistry().Find(name);
  PPCContext context = {};
  platform::RunGuestCode([&] {
    for (auto _ : state) {
      handler(context, nullptr);
      benchmark::ClobberMemory();
    }
  });
}
BENCHMARK_CAPTURE(CallExport, ConstantResult, "__imp__KeLockL2");
BENCHMARK_CAPTURE(CallExport, SmallImplementation, "__imp__XamUserGetMembershipTier");
BENCHMARK_CAPTURE(CallExport, PerformanceFrequency, "__imp__KeQueryPerformanceFrequency");

[[gnu::noinline]] void PlainFunction(PPCContext& context, uint8_t*) { context.r3.u64 = 0; }

void CallPlainFunction(benchmark::State& state) {
  RecompiledFunction function = PlainFunction;
  benchmark::DoNotOptimize(function);
  PPCContext context = {};
  for (auto _ : state) {
    function(context, nullptr);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CallPlainFunction);

}  // namespace
