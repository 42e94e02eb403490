// What a log statement costs whose level is off.

#include "zub/core/log.h"

#include <benchmark/benchmark.h>

namespace {

void DisabledStatement(benchmark::State& state) {
  int value = 0;
  for (auto _ : state) {
    ZUB_TRACE(Core, "value {}", value);
    benchmark::DoNotOptimize(++value);
  }
}
BENCHMARK(DisabledStatement);

void NoisyStatement(benchmark::State& state) {
  int value = 0;
  for (auto _ : state) {
    ZUB_NOISY(Core, "value {}", value);
    benchmark::DoNotOptimize(++value);
  }
}
BENCHMARK(NoisyStatement);

}  // namespace
