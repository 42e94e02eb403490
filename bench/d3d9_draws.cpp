// The guest thread's time for 2,000 draws through the title's own renderer, from the library's
// calls to the end of the presentation. With the worker, the time of the calls is that of recording
// alone; without it, it includes the driver's recording. The yardstick is `with_replay` of the
// indexed frames in bench/draws.cpp, which sends the same draws to the Direct3D 12 back end.
//
// The others are about geometry: a map's surfaces, quads that are written on behind each other, and
// models of strips that end at an index.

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

constexpr uint32_t kSurfaces = 3000;
constexpr uint32_t kSurfaceVertices = 24;
constexpr uint32_t kSurfaceIndices = 36;
constexpr uint32_t kModels = 100;
constexpr uint32_t kModelIndices = 1000;
constexpr uint32_t kStripIndices = 20;
constexpr uint16_t kStripEnd = 0xFFFF;
constexpr uint32_t kMostIndices = kSurfaces * kSurfaceIndices;

// Made once, since a process has only one renderer.
struct BusyScene : LibraryScene {
  using Indices = std::array<be_u16, kMostIndices>;

  BusyScene() {
    for (uint32_t i = 0; i < kTextures; ++i) textures.push_back(MakeTexture(i + 1));
    for (uint32_t i = 0; i < kVertexBuffers; ++i) buffers.push_back(Make<std::array<Vertex, 4>>());
    device->vertex_shader = MakeVertexShader("transformed").address;
    device->pixel_shader = MakePixelShader("two textures").address;
    device->reset_index = reg::VertexIndex{kStripEnd};
    for (uint32_t i = 0; i < kMostIndices; ++i) {
      (*surfaces)[i] = i % kSurfaceVertices;
      (*strips)[i] = i % kStripIndices ? i % kSurfaceVertices : kStripEnd;
    }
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

  void DrawUnchanged() {
    ChangeEverything(0);
    for (uint32_t i = 0; i < kDraws; ++i) Draw();
  }
  void DrawChanging() {
    for (uint32_t i = 0; i < kDraws; ++i) {
      ChangeEverything(i);
      Draw();
    }
  }

  void DrawSurfaces() {
    UseMap(surfaces);
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      Flush();
      renderer.DrawIndexed(device.address, kTriangles, i * kSurfaceVertices, i * kSurfaceIndices,
                           kSurfaceIndices);
    }
  }
  void DrawSurfacesOfWhichOneHasChanged() {
    (*map)[0].x += 1;
    DrawSurfaces();
  }
  void DrawAppendedQuads() {
    UseMap(surfaces);
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      next_vertex = (next_vertex + 4) % map->size();
      std::fill_n(&(*map)[next_vertex], 4, Vertex{.x = static_cast<float>(i)});
      Flush();
      renderer.Draw(device.address, xenos::PrimitiveType::kTriangleStrip, next_vertex, 4);
    }
  }
  void DrawStrips() {
    UseMap(strips);
    device->cull_control = reg::SetupModeControl{.primitive_reset_enable = 1};
    for (uint32_t i = 0; i < kModels; ++i) {
      Flush();
      renderer.DrawIndexed(device.address, xenos::PrimitiveType::kTriangleStrip, 0,
                           i * kModelIndices, kModelIndices);
    }
    device->cull_control = reg::SetupModeControl{};
  }

  void UseMap(const Object<Indices>& indices) {
    ChangeEverything(0);
    SetVertices(map.physical, sizeof(*map));
    index_buffer->address = indices.physical;
    index_buffer->size = sizeof(*indices);
  }

  std::vector<Texture> textures;
  std::vector<Object<std::array<Vertex, 4>>> buffers;
  Object<std::array<Vertex, 1 << 17>> map = Make<std::array<Vertex, 1 << 17>>();
  Object<Indices> surfaces = Make<Indices>();
  Object<Indices> strips = Make<Indices>();
  uint32_t next_vertex = 0;
};

void Frame(benchmark::State& state, void (BusyScene::*draw)(), bool uses_worker) {
  static BusyScene scene;
  FLAGS(qx4_d3d9_async) = uses_worker;
  const auto frame = [&] {
    const double start = ThreadSeconds();
    (scene.*draw)();
    scene.renderer.Present();
    const double seconds = ThreadSeconds() - start;
    scene.renderer.BeginFrame();
    scene.Swap();  // waits for the device
    return seconds;
  };
  for (int i = 0; i < 20; ++i) frame();
  for (auto _ : state) state.SetIterationTime(frame());
}

void FrameSettings(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(30)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Frame, unchanged, &BusyScene::DrawUnchanged, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing, &BusyScene::DrawChanging, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, unchanged_recording, &BusyScene::DrawUnchanged, true)
    ->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, changing_recording, &BusyScene::DrawChanging, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, surfaces, &BusyScene::DrawSurfaces, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, one_changed_surface, &BusyScene::DrawSurfacesOfWhichOneHasChanged, false)
    ->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, appended_quads, &BusyScene::DrawAppendedQuads, false)
    ->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, strips, &BusyScene::DrawStrips, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, surfaces_recording, &BusyScene::DrawSurfaces, true)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, appended_quads_recording, &BusyScene::DrawAppendedQuads, true)
    ->Apply(FrameSettings);
BENCHMARK_CAPTURE(Frame, strips_recording, &BusyScene::DrawStrips, true)->Apply(FrameSettings);

}  // namespace
}  // namespace zub::test
