// A frame as a game has them, through both renderers: thousands of draws whose constants always
// change, a few hundred shaders and textures, meshes that stay as they are but for a word in three
// of them, and vertices that are new in each frame. The time is the guest's thread's, or the
// command thread's; `worker` and `replay` are the threads behind it, for each draw.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <bit>
#include <string>
#include <vector>

#include "d3d9/renderer/flags.h"
#include "d3d9/resources/resource_tracker.h"
#include "graphics/guest_scene.h"
#include "graphics/library_scene.h"
#include "thread_time.h"

namespace zub::test {
namespace {

constexpr uint32_t kDraws = 2000;
// Packets thus makes 154 pixel shaders for its 2,000 draws, numbered 0 to 153.
constexpr uint32_t kDrawsWithAShader = 13;
// Draws 0, 222 and so on up to 1998 are followed by a resolve, ten in a frame.
constexpr uint32_t kDrawsPerResolve = 222;
constexpr uint32_t kTextures = 200;
constexpr uint32_t kMeshes = 150;
constexpr uint32_t kMeshSize = 0x40000;
// Meshes 0, 50 and 100 are the ones that change.
constexpr uint32_t kMeshesPerChange = 50;

// Of every seven draws, the first has new vertices, the second has neither those nor indices, and
// the other five have indices. In a frame 286 draws have new vertices.
constexpr bool HasNewVertices(uint32_t draw) { return draw % 7 == 0; }
constexpr bool HasIndices(uint32_t draw) { return draw % 7 > 1; }

// Both counters are seconds for one draw. The first inverts the rate of draws, and the second
// takes the other thread's total over all iterations, which the library divides by their number.
void Report(benchmark::State& state, const char* other_thread, double its_seconds) {
  state.counters["per_draw"] = {
      kDraws, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
  state.counters[other_thread] = {its_seconds / kDraws, benchmark::Counter::kAvgIterations};
}

// How many bytes the submission has uploaded, provided that it uses no page twice.
struct Uploads : graphics::SharedMemory {
  static uint32_t Bytes(const graphics::SharedMemory& memory) {
    // `used_pages` is reached through a pointer to member named by way of the derived class, which
    // may do so where outside code may not. The pointer still applies to a plain SharedMemory, so
    // no Uploads object is needed.
    const PageBitmap& pages = (memory.*&Uploads::used_pages)();
    uint32_t count = 0;
    // Each set bit is a page of 4096 bytes, so a page counts in full even if one word of it was
    // needed.
    for (uint32_t i = 0; i < pages.word_count(); ++i) count += std::popcount(pages.word(i));
    return count * 0x1000;
  }
};

// The packets of a frame are written once. Each iteration then executes the same words again,
// after changing the memory that they refer to.
void Packets(benchmark::State& state) {
  // The areas must not overlap. The textures end at 0x010C8000, the meshes at 0x06580000, and the
  // new vertices take 0x3E800 bytes from 0x08000000.
  constexpr uint32_t kFirstTexture = 0x01000000;
  constexpr uint32_t kFirstMesh = 0x04000000;
  constexpr uint32_t kNewVertices = 0x08000000;
  cvar::SetFlagByName("async_shader_compilation", "false");
  GuestScene scene;
  auto& processor = scene.processor();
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
  scene.Write(GuestScene::kIndices, std::array<be_u16, 6>{0, 1, 2, 2, 1, 3});
  scene.Execute();
  for (uint32_t i = 0; i < kDraws; ++i) {
    if (i % kDrawsWithAShader == 0) {
      // The number of the constant makes each text different, so that every shader is a new one:
      // draw 26 brings the shader that reads c2. It has to stay below 256, the number of
      // constants.
      scene.SetShader(xenos::ShaderType::kPixel, fmt::format(R"(
          exec
            tfetch2D r1, r0.xy, tf0
            tfetch2D r0, r0.xy, tf1
          alloc colors
          exece
            mad oC0, r0, c{}, r1)",
                                                             i / kDrawsWithAShader));
    }
    scene.SetVertexConstant(0, std::array<float, 16>{static_cast<float>(i)});
    scene.SetColor({1.0f / (i + 1)});
    for (uint32_t sampler : {0, 1}) {
      // The second sampler goes through the textures in steps of seven: draw 30 uses textures 30
      // and 10. As 7 and 200 share no factor, it reaches all of them too.
      const uint32_t texture = i * (1 + 6 * sampler) % kTextures;
      scene.SetTexture(sampler, GuestTexture{.base = kFirstTexture + texture * 0x1000}.Fetch());
    }
    // Each draw has its own slot of 0x80 bytes for new vertices, which holds the 72 bytes of six
    // vertices of three floats. A page has 32 slots.
    scene.SetVertexBuffer(
        95, HasNewVertices(i) ? kNewVertices + i * 0x80 : kFirstMesh + i % kMeshes * kMeshSize,
        HasNewVertices(i) ? 0x80 : kMeshSize);
    if (HasIndices(i)) {
      scene.DrawWrittenIndices(xenos::PrimitiveType::kTriangleList, sizeof(be_u16), 6);
    } else {
      scene.Draw(xenos::PrimitiveType::kTriangleList, 6);
    }
    if (i % kDrawsPerResolve == 0) scene.SendResolve();
  }
  // The frames below execute this many words from the first packet on.
  const auto words = static_cast<uint32_t>(scene.packets.size());
  scene.Execute();

  double seconds = 0;
  double uploaded = 0;
  const auto frame = [&] {
    // The meshes change as a guest changes them, through a view that is watched.
    auto* const guest = scene.kernel.memory.TranslateVirtual<volatile uint32_t>(0xA0000000);
    // One word at the start of each changing mesh. The pointer is to words, hence the division by
    // 4.
    for (uint32_t i = 0; i < kMeshes; i += kMeshesPerChange) {
      guest[(kFirstMesh + i * kMeshSize) / 4] = 0;
    }
    // Writes all the slots, also those of draws that use a mesh.
    for (uint32_t i = 0; i < kDraws * 0x80; i += 4) guest[(kNewVertices + i) / 4] = 0;
    scene.Run([&] {
      // The work of earlier frames is ended and awaited before the clock is read, so it isn't in
      // this frame's time.
      processor.EndSubmission(true);
      processor.AwaitAllSubmissions();
      processor.BeginSubmission(true);
      // What is marked already is taken off and the later count added, which leaves the pages that
      // the packets have used. Both counts stand outside the timed spans, so going through the
      // bitmap isn't measured.
      uploaded -= Uploads::Bytes(processor.shared_memory());
      const double start = ThreadSeconds();
      processor.ExecutePacket(GuestGpu::kFirstPacket, words);
      seconds = ThreadSeconds() - start;
      uploaded += Uploads::Bytes(processor.shared_memory());
      const double end = ThreadSeconds();
      processor.EndSubmission(true);
      seconds += ThreadSeconds() - end;
      processor.AwaitAllSubmissions();
    });
    return seconds;
  };
  for (int i = 0; i < 4; ++i) frame();
  // Drops what the four frames of warming up have added, as the average is over the timed ones
  // only.
  uploaded = 0;
  const double replayed = SecondsOfThreads("Graphics replay");
  for (auto _ : state) state.SetIterationTime(frame());
  Report(state, "replay", SecondsOfThreads("Graphics replay") - replayed);
  state.counters["megabytes"] = {uploaded / 1e6, benchmark::Counter::kAvgIterations};
}

// Made once, since a process has only one renderer.
struct GameScene : LibraryScene {
  using Mesh = std::array<Vertex, kMeshSize / sizeof(Vertex)>;

  GameScene() {
    for (uint32_t i = 0; i < kTextures; ++i) textures.push_back(MakeTexture(i + 1));
    for (uint32_t i = 0; i < kMeshes; ++i) meshes.push_back(Make<Mesh>());
    // Only three shaders here, which take turns every 13 draws: draw 39 is back at the first.
    for (const char* name : {"color", "textured", "two textures"}) {
      pixel_shaders.push_back(MakePixelShader(name).address);
    }
    device->vertex_shader = MakeVertexShader("transformed").address;
    Start();
  }

  // The same mix of draws, textures and resolves as in Packets, through the library's calls. The
  // state is set before Flush, and the draw follows it.
  void Draw(uint32_t i) {
    device->pixel_shader = pixel_shaders[i / kDrawsWithAShader % pixel_shaders.size()];
    for (uint32_t row = 0; row < 4; ++row) {
      SetConstant(d3d9::kVertexStage, row, {static_cast<float>(i)});
    }
    SetColor({1.0f / (i + 1)});
    device->texture_fetch[0] = textures[i % kTextures].object->fetch;
    device->texture_fetch[1] = textures[i * 7 % kTextures].object->fetch;
    SetVertices(meshes[i % kMeshes].physical, sizeof(Mesh));
    Flush();
    if (HasNewVertices(i)) {
      // These vertices are read from the start of the first mesh, by its address, not from the
      // buffer set above. Its first vertex has a new value in each frame.
      renderer.DrawUP(device.address, kTriangles, 6, meshes[0].address, sizeof(Vertex));
    } else if (HasIndices(i)) {
      renderer.DrawIndexed(device.address, kTriangles, 0, 0, 6);
    } else {
      renderer.Draw(device.address, kTriangles, 0, 6);
    }
    if (i % kDrawsPerResolve == 0) Resolve(front_buffer);
  }

  std::vector<Texture> textures;
  std::vector<Object<Mesh>> meshes;
  std::vector<uint32_t> pixel_shaders;
};

void Native(benchmark::State& state, bool uses_worker) {
  static GameScene scene;
  FLAGS(qx4_d3d9_async) = uses_worker;
  // Kept between runs, so that the value goes on rising and a frame doesn't write what the meshes
  // already hold.
  static float change = 0;
  const auto frame = [&] {
    ++change;
    // Written before the clock is read, so the guest's own writing isn't in the time.
    for (uint32_t i = 0; i < kMeshes; i += kMeshesPerChange) scene.meshes[i]->front().x = change;
    const double start = ThreadSeconds();
    for (uint32_t i = 0; i < kDraws; ++i) scene.Draw(i);
    scene.renderer.Present();
    const double seconds = ThreadSeconds() - start;
    scene.renderer.BeginFrame();
    scene.Swap();  // waits for the device
    return seconds;
  };
  for (int i = 0; i < 20; ++i) frame();
  // Read after the warming up, so that only the work of the timed frames is left when it is
  // subtracted.
  const double worked = SecondsOfThreads("D3D9 Draws");
  for (auto _ : state) state.SetIterationTime(frame());
  Report(state, "worker", SecondsOfThreads("D3D9 Draws") - worked);

  auto& tracker = d3d9::ResourceTracker::Get();
  tracker.SetProfiling(true);
  frame();
  // Counts vertex buffers alone, while Packets counts every page of shared memory that its packets
  // used.
  state.counters["megabytes"] = tracker.TakeProfile().vertex_buffers.filled_bytes / 1e6;
}

// The frames time themselves and pass the result to SetIterationTime, which counts only with
// manual time.
void FrameSettings(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(30)->Unit(benchmark::kMillisecond);
}
BENCHMARK(Packets)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Native, at_once, false)->Apply(FrameSettings);
BENCHMARK_CAPTURE(Native, recording, true)->Apply(FrameSettings);

}  // namespace
}  // namespace zub::test
