// Resolving and reinterpreting 1280 x 720 pixels, beside a plain copy of as many bytes on the
// device; and what a draw's render targets cost the command thread.
#include <benchmark/benchmark.h>

#include "gpu_rounds.h"
#include "guest_surface.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace {

using namespace zub;
using namespace zub::graphics;
using enum xenos::ColorTargetFormat;
using enum xenos::MsaaSamples;

// Times the render target cache on surfaces of 1280 x 720 pixels. Take writes the registers of a
// draw and has the cache bring its targets in line; Resolve, Transfer and KeepTargets build on it.
// Resolve, Transfer and Copy go through Measure with the same number of bytes, so their rates
// compare directly. The processor and its registers are shared through Gpu(), so what one call of
// Take leaves behind is what the next one finds.
constexpr uint32_t kWidth = 1280;
constexpr uint32_t kHeight = 720;
// Four bytes for each pixel, 3,686,400 in all. The Averaged case is counted by this number too,
// although it reads two samples for each pixel.
constexpr uint32_t kBytes = kWidth * kHeight * 4;

constexpr GuestSurface kColor{Color(k_8_8_8_8), k1X, 0, kWidth};
constexpr GuestSurface kDepth{kD24FS8, k1X, 1024, kWidth};

// SetDraw has to come first: it writes the registers and returns the depth control and colour mask
// that Update is given. Nothing is drawn.
void Take(std::initializer_list<GuestSurface> surfaces) {
  // Made once, from no code at all, because Update takes a vertex shader and there is no draw to
  // run it.
  static const Shader vertex_shader(xenos::ShaderType::kVertex, 0, nullptr, 0);
  d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  const auto [depth_control, color_mask] = SetDraw(processor.register_file(), surfaces, kHeight);
  processor.render_target_cache().Update(true, depth_control, color_mask, vertex_shader, nullptr);
}

void Resolve(benchmark::State& state, GuestSurface source, xenos::CopySampleSelect samples) {
  d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  memory::Memory& memory = Gpu().kernel.memory;
  Measure(state, kBytes, [&] {
    // Taken again in each round, so the time of a resolve includes that of Take with an unchanged
    // source.
    Take({source});
    SetResolve(processor.register_file(), memory, 0x1000,
               {.source = source,
                .rect = {0, 0, kWidth, kHeight},
                .samples = samples,
                .dest_pitch = kWidth,
                .dest_height = kHeight});
    uint32_t address, length;
    processor.render_target_cache().Resolve(GuestMemoryReader(memory), processor.shared_memory(),
                                            processor.texture_cache(), address, length);
  });
}
BENCHMARK_CAPTURE(Resolve, AsItIs, kColor, xenos::CopySampleSelect::k0)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Resolve, Depth, kDepth, xenos::CopySampleSelect::k0)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Resolve, Converted, GuestSurface{Color(k_2_10_10_10_FLOAT), k1X, 0, kWidth},
                  xenos::CopySampleSelect::k0)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Resolve, Averaged, GuestSurface{Color(k_8_8_8_8), k2X, 0, kWidth},
                  xenos::CopySampleSelect::k01)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void Transfer(benchmark::State& state) {
  bool is_odd = false;
  Measure(state, kBytes, [&] {
    // The first round takes k_2_10_10_10, the second k_8_8_8_8, and so on, at the same place. With
    // a single format there would be nothing to reinterpret after the first round.
    Take({{Color((is_odd = !is_odd) ? k_2_10_10_10 : k_8_8_8_8), k1X, 0, kWidth}});
  });
}
BENCHMARK(Transfer)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  namespace util = ui::d3d12::util;
  d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  const auto create = [&](D3D12_RESOURCE_STATES first_state) {
    return util::CreateCommittedResource(processor.provider().GetDevice(), D3D12_HEAP_TYPE_DEFAULT,
                                         D3D12_HEAP_FLAG_NONE, util::BufferDesc(kBytes),
                                         first_state);
  };
  // Both buffers are created in the states that CopyResource needs, so the copy gets by without
  // barriers.
  const auto from = create(D3D12_RESOURCE_STATE_COPY_SOURCE);
  const auto to = create(D3D12_RESOURCE_STATE_COPY_DEST);
  Measure(state, kBytes, [&] { processor.recorder().list().CopyResource(to.Get(), from.Get()); });
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void KeepTargets(benchmark::State& state) {
  Gpu().Run([&] {
    Gpu().processor().BeginSubmission(true);
    // The targets stay the same, so after the first iteration this is the cost of finding that
    // nothing changed. The wait for the device comes after the loop and is not timed.
    for (auto _ : state) Take({kColor, kDepth});
    Gpu().processor().AwaitAllSubmissions();
  });
}
BENCHMARK(KeepTargets)->UseRealTime();

}  // namespace
