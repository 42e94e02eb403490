// The guest thread's time for 2,000 draws through the title's own renderer, from the library's
// calls to the end of the presentation. With the worker, the time of the calls is that of recording
// alone; without it, it includes the driver's recording. The yardstick is `with_replay` of the
// indexed frames in bench/draws.cpp, which sends the same draws to the Direct3D 12 back end.

#include <benchmark/benchmark.h>

#include <vector>

#include "d3d9/renderer/flags.h"
#include "graphics/library_scene.h"
#include "thread_time.h"

namespace zub::test {
namespace {

constexpr uint32_t kDraws = 2000;
constexpr uint32_t kTextures = 16;
constexpr uint32_t kVertexBuffers = 64;

// Made once, since a process has only one renderer.
struct BusyScene : LibraryScene {
  BusyScene() {
    for (uint32_t i = 0; i < kTextures; ++i) textures.push_back(MakeTexture(i + 1));
    for (uint32_t i = 0; i < kVertexBuffers; ++i) buffers.push_back(Make<std::array<Vertex, 4>>());
    device->vertex_shader = MakeVertexShader("transformed").address;
    device->pixel_shader = MakePixelShader("two textures").address;
    Start();
  }

  // A matrix, a colour, two textures, the vertex buffer and the blending.
  void ChangeEverything(uint32_t i) {
    SetConstant(d3d9::kVertexStage, 0, {static_cast<float>(i)});
    SetColor({1.0f / (i + 1)});
    device->texture_fetch[0] = textures[i % kTextures].object->fetch;
    device->texture_fetch[1] = textures[i * 7 % kTextures].object->fetch;
    SetVertices(buffers[i % kVertexBuffers].physical, sizeof(*vertices));
    SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor{i / 8 % 2});
  }

  std::vector<Texture> textures;
  std::vector<Object<std::array<Vertex, 4>>> buffers;
};

void Frame(benchmark::State& state, bool changes, bool uses_worker) {
  static BusyScene scene;
  FLAGS(qx4_d3d9_async) = uses_worker;
  const auto frame = [&] {
    const double start = ThreadSeconds();
    for (uint32_t i = 0; i < kDraws; ++i) {
      if (i == 0 || changes) scene.ChangeEverything(i);
      scene.Draw();
    }
    scene.renderer.Present();
    const double seconds = ThreadSeconds() - start;
    scene.renderer.BeginFrame();
    scene.Swap();  // waits for the device
    return seconds;
  };
  for (int i = 0; i < 20; ++i) frame();
  for (auto _ : state) state.SetIterationTime(frame());
  state.counters["per_draw"] = {
      kDraws, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}

void FrameSettings(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(30)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Frame, unchanged, false, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing, true, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, unchanged_recording, false, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing_recording, true, true)->Apply(FrameSettings);

}  // namespace
}  // namespace zub::test
