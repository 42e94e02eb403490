// The command thread's time for the guest's draws, from the packets to the end of the submission,
// and the loading of stored shaders. The yardstick is the same packets for a surface without a
// pitch, whose draws are skipped at once. `with_replay` adds the thread that records them for the
// driver; `until_done` is the time on the clock until the GPU has drawn them.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <filesystem>

#include "allocations.h"
#include "captured_log.h"
#include "graphics/guest_scene.h"
#include "thread_time.h"
#include "zub/core/flags.h"

namespace zub::test {
namespace {

constexpr uint32_t kDraws = 2000;
constexpr uint32_t kTextures = 16;

GuestTexture TextureNumber(uint32_t number) {
  return {.base = 0x01000000 + number % kTextures * 0x1000};
}

enum class Change { kNothing, kEverything, kSkipped };

// What the guest does between two frames.
enum class Guest { kReads, kRewritesVertices };

// kEverything changes a matrix, a colour, two textures, the vertex buffer and the blending with
// every draw.
void AddDraws(GuestScene& scene, Change change, bool indexed) {
  constexpr std::array<be_u16, 6> kQuad = {0, 1, 2, 2, 1, 3};
  scene.Write(GuestScene::kIndices, kQuad);
  scene.Set(reg::SurfaceInfo{.pitch = change == Change::kSkipped ? 0u : 80u});
  for (uint32_t i = 0; i < kDraws; ++i) {
    if (i == 0 || change != Change::kNothing) {
      scene.SetVertexConstant(0, std::array<float, 16>{static_cast<float>(i)});
      scene.SetColor({1.0f / (i + 1)});
      scene.SetTexture(0, TextureNumber(i).Fetch());
      scene.SetTexture(1, TextureNumber(i * 7).Fetch());
      scene.SetVertexBuffer(95, GuestScene::kVertices + i % 64 * 0x1000, 0x1000);
      scene.SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor{i / 8 % 2});
    }
    if (indexed) {
      scene.DrawWrittenIndices(xenos::PrimitiveType::kTriangleList, sizeof kQuad[0], kQuad.size());
    } else {
      scene.Draw(xenos::PrimitiveType::kTriangleList, 3);
    }
  }
}

void Frame(benchmark::State& state, Change change, bool bindless, bool indexed = false,
           Guest guest = Guest::kReads) {
  cvar::SetFlagByName("d3d12_bindless", bindless ? "true" : "false");
  cvar::SetFlagByName("async_shader_compilation", "false");
  GuestScene scene;
  auto& processor = scene.processor();
  if (processor.bindless() != bindless) return state.SkipWithError("no bindless resources");
  // With clipping, as a scene is drawn: otherwise the CPU runs the vertices, to find their extent.
  scene.Set(reg::ClipControl{.z_from_zero = true});
  scene.SetShader(xenos::ShaderType::kVertex, R"(
      exec
        vfetch_full r0.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=3
      alloc position
      exec
        dp4 oPos.x, r0, c0
        dp4 oPos.y, r0, c1
        dp4 oPos.z, r0, c2
        dp4 oPos.w, r0, c3
      alloc interpolators
      exece
        max o0, r0, r0)");
  scene.SetShader(xenos::ShaderType::kPixel, R"(
      exec
        tfetch2D r1, r0.xy, tf0
        tfetch2D r0, r0.xy, tf1
      alloc colors
      exece
        mad oC0, r0, c0, r1)");
  scene.Execute();
  AddDraws(scene, change, indexed);
  const auto words = static_cast<uint32_t>(scene.packets.size());
  scene.Execute();

  double seconds = 0;
  double seconds_until_done = 0;
  uint64_t allocated = 0;
  const auto frame = [&] {
    processor.EndSubmission(true);
    processor.AwaitAllSubmissions();
    const uint64_t allocated_before = allocations;
    const double start = ThreadSeconds();
    const auto start_on_clock = std::chrono::steady_clock::now();
    processor.ExecutePacket(GuestGpu::kFirstPacket, words);
    processor.EndSubmission(true);
    seconds = ThreadSeconds() - start;
    allocated = allocations - allocated_before;
    processor.AwaitAllSubmissions();
    seconds_until_done +=
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start_on_clock).count();
  };
  for (int i = 0; i < 4; ++i) scene.Run(frame);
  seconds_until_done = 0;
  const auto replay_seconds = [&] {
    scene.Run([&] { processor.AwaitAllSubmissions(); });
    return SecondsOfThreads("Graphics replay");
  };
  double all_seconds = -replay_seconds();
  for (auto _ : state) {
    if (guest == Guest::kRewritesVertices) {
      scene.Write(GuestScene::kVertices, std::array{GuestScene::Vertex{}});
    }
    scene.Run(frame);
    state.SetIterationTime(seconds);
    all_seconds += seconds;
  }
  all_seconds += replay_seconds();
  state.counters["with_replay"] = {all_seconds / kDraws, benchmark::Counter::kAvgIterations};
  state.counters["until_done"] = {seconds_until_done, benchmark::Counter::kAvgIterations};
  state.counters["per_draw"] = {
      kDraws, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
  state.counters["allocations_in_frame"] = static_cast<double>(allocated);
}

void FrameSettings(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(30)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Frame, skipped, Change::kSkipped, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, unchanged_bound, Change::kNothing, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, unchanged_bindless, Change::kNothing, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing_bound, Change::kEverything, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing_bindless, Change::kEverything, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, rewritten_bound, Change::kEverything, false, false,
                  Guest::kRewritesVertices)
    ->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, unchanged_indexed, Change::kNothing, true, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing_indexed, Change::kEverything, true, true)->Apply(FrameSettings);

// Pixel shaders of two fetches and sixty operations, each with a pipeline.
void LoadStoredShaders(benchmark::State& state) {
  constexpr uint32_t kShaders = 500;
  const auto folder = std::filesystem::temp_directory_path() / "zub_bench_shaders";
  std::filesystem::remove_all(folder);
  cvar::SetFlagByName("async_shader_compilation", "true");
  {
    GuestScene scene;
    scene.system.InitializeShaderStorage(folder, 1, true);
    for (uint32_t i = 0; i < kShaders; ++i) {
      std::string text = "exec\n tfetch2D r1, r0.xy, tf0\n tfetch2D r2, r0.zw, tf1\n";
      for (uint32_t k = 0; k < 60; ++k) {
        text += fmt::format("mad r1, r1, c{}, r2\n", (k ? i / 256 + k : i) % 256);
      }
      scene.SetShader(xenos::ShaderType::kPixel, text + "alloc colors\n exece\n max oC0, r1, r1");
      scene.Draw(xenos::PrimitiveType::kTriangleList, 3);
    }
    scene.Execute();
  }
  CapturedLog log;
  for (auto _ : state) {
    state.PauseTiming();
    auto gpu = std::make_unique<GuestGpu>();
    state.ResumeTiming();
    gpu->system.InitializeShaderStorage(folder, 1, true);
    state.PauseTiming();
    gpu.reset();
    state.ResumeTiming();
  }
  // Most of the time is the driver's, for the pipelines. The shaders' share is in the log.
  for (const std::string& line : log.Take()) {
    double shaders, milliseconds;
    if (std::sscanf(line.c_str(), "Translated %lf shaders from the storage in %lf", &shaders,
                    &milliseconds) == 2) {
      state.counters["shaders_per_second"] = shaders * 1000 / milliseconds;
    }
  }
  state.SetItemsProcessed(state.iterations() * kShaders);
  std::filesystem::remove_all(folder);
}
BENCHMARK(LoadStoredShaders)->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zub::test
