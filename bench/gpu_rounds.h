// Work of the Direct3D 12 back end, measured to its end on the device.
#pragma once

#include <benchmark/benchmark.h>

#include <functional>

#include "guest_gpu.h"
#include "zub/core/command_line.h"

// Flags, such as render_target_path_d3d12, come from the environment.
inline zub::test::GuestGpu& Gpu() {
  static zub::test::GuestGpu& gpu = *[] {
    zub::cvar::ApplyEnvironment();
    return new zub::test::GuestGpu;
  }();
  return gpu;
}

// Each round is a submission of its own, which is waited for.
inline void Measure(benchmark::State& state, uint32_t bytes, const std::function<void()>& record) {
  zub::graphics::d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  const auto round = [&] {
    processor.BeginSubmission(true);
    record();
    processor.AwaitAllSubmissions();
  };
  Gpu().Run([&] {
    round();  // the software driver compiles now
    round();
    for (auto _ : state) round();
  });
  state.SetBytesProcessed(state.iterations() * bytes);
}
