// Loading a texture of 1024 x 1024 texels, beside a plain copy of as many bytes on the device; and
// what a draw's textures cost the command thread when they are there already.
#include <benchmark/benchmark.h>

#include <numeric>

#include "gpu_rounds.h"
#include "texture_fetch.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace {

using namespace zub;
using namespace zub::graphics;
using enum xenos::TextureFormat;

constexpr uint32_t kSize = 1024;

uint32_t BytesOf(xenos::TextureFormat format) {
  return kSize * kSize * GetTextureFormatTraits(format).bits_per_texel / 8;
}

void SetTexture(uint32_t fetch_constant, const test::GuestTexture& texture) {
  Gpu().Set(reg::SHADER_CONSTANT_FETCH_00_0 + 6 * fetch_constant, texture.Fetch());
  Gpu().Execute();
}

// Loads a texture whose data is in the GPU's memory already, as after a resolve.
void Load(benchmark::State& state, xenos::TextureFormat format) {
  const test::GuestTexture texture{
      .format = format, .width = kSize, .height = kSize, .endian = xenos::Endian::k8in32};
  std::vector<uint32_t> words(BytesOf(format) / 4);
  std::iota(words.begin(), words.end(), 0);
  Gpu().Write(texture.base, words);
  SetTexture(0, texture);
  d3d12::D3D12TextureCache& cache = Gpu().processor().texture_cache();
  Measure(state, BytesOf(format), [&] {
    cache.RequestTextures(1);
    cache.MarkRangeAsResolved(texture.base, BytesOf(format));
  });
}
BENCHMARK_CAPTURE(Load, 8888, k_8_8_8_8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Load, DXT5, k_DXT4_5)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state, xenos::TextureFormat format) {
  namespace util = ui::d3d12::util;
  d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  const auto create = [&](D3D12_RESOURCE_STATES first_state) {
    return util::CreateCommittedResource(processor.provider().GetDevice(), D3D12_HEAP_TYPE_DEFAULT,
                                         D3D12_HEAP_FLAG_NONE, util::BufferDesc(BytesOf(format)),
                                         first_state);
  };
  const auto from = create(D3D12_RESOURCE_STATE_COPY_SOURCE);
  const auto to = create(D3D12_RESOURCE_STATE_COPY_DEST);
  Measure(state, BytesOf(format),
          [&] { processor.recorder().list().CopyResource(to.Get(), from.Get()); });
}
BENCHMARK_CAPTURE(Copy, 8888, k_8_8_8_8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Copy, DXT5, k_DXT4_5)->Unit(benchmark::kMillisecond)->UseRealTime();

// The argument says whether each of the four textures is another one than in the draw before.
void RequestFour(benchmark::State& state) {
  constexpr uint32_t kCount = 4;
  constexpr uint32_t kTextures = 64;
  for (uint32_t i = 0; i < kCount; ++i) SetTexture(i, {});
  d3d12::D3D12CommandProcessor& processor = Gpu().processor();
  Gpu().Run([&] {
    processor.BeginSubmission(true);
    uint32_t next = 0;
    for (auto _ : state) {
      for (uint32_t i = 0; state.range(0) && i < kCount; ++i) {
        const auto fetch = test::GuestTexture{.base = (1 + next++ % kTextures) << 16}.Fetch();
        std::memcpy(processor.register_file().data() + reg::SHADER_CONSTANT_FETCH_00_0 + 6 * i,
                    &fetch, sizeof fetch);
        processor.texture_cache().OnFetchConstantsWritten(i, i);
      }
      processor.texture_cache().RequestTextures((1 << kCount) - 1);
    }
    processor.AwaitAllSubmissions();
  });
}
BENCHMARK(RequestFour)->Arg(false)->Arg(true)->UseRealTime();

}  // namespace
