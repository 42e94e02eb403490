// What the native renderer's CPU does to a texture of 1024 x 1024 texels, beside a plain copy.
// Bytes are those of the level that results, or that the mips are made from.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "d3d9/resources/textures/block_codecs.h"
#include "d3d9/resources/textures/level_filling.h"
#include "d3d9/resources/textures/texel_swizzle.h"

namespace {

using namespace qx4::d3d9;
using enum xenos::TextureFormat;

// Times the processor's work on textures of random bytes. Decode has PlanDecode choose the way,
// sizes its buffers by that plan and repeats FillLevel; BuildMips decodes a compressed image, then
// shrinks and encodes it level by level. Copy is the plain memcpy to hold them against. Buffers
// are made before the loops, so filling them with noise is not timed.
constexpr uint32_t kSide = 1024;

std::vector<uint8_t> Noise(size_t size) {
  std::vector<uint8_t> bytes(size);
  // The fixed seed gives the same bytes in every run; a byte keeps the low 8 bits of its random
  // number.
  std::mt19937 random(1);
  for (uint8_t& byte : bytes) byte = random();
  return bytes;
}

void Copy(benchmark::State& state) {
  const std::vector<uint8_t> source = Noise(kSide * kSide * 4);
  std::vector<uint8_t> level(source.size());
  for (auto _ : state) {
    std::memcpy(level.data(), source.data(), source.size());
    // Makes the compiler assume that the memory is read, so that it cannot drop the copy.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * level.size());
}
BENCHMARK(Copy);

void Decode(benchmark::State& state, xenos::TextureFormat format, bool tiled = true,
            uint32_t swizzle = kIdentitySwizzle) {
  const TextureFetchDesc fetch{.format = format,
                               .endian = xenos::Endian::k8in16,
                               .tiled = tiled,
                               .width = kSide,
                               .height = kSide,
                               .dimension = xenos::DataDimension::k2D,
                               .swizzle = swizzle};
  TrackerState tracker;
  const DecodePlan plan = PlanDecode(fetch, ChooseHostTextureFormat(fetch), true, tracker.stats);
  const std::vector<uint8_t> source = Noise(plan.base.size());
  // Without a decoder the level keeps the source's layout, blocks_y rows of row_size bytes. With
  // one, each texel becomes a D3DCOLOR of 4 bytes: 1024 rows of 4096 bytes, or 4 MiB, whatever the
  // source's size.
  const bool is_copied = plan.host.cpu_decoder == CpuDecoder::kNone;
  const size_t pitch = is_copied ? plan.base.row_size() : kSide * sizeof(D3DCOLOR);
  std::vector<uint8_t> level(pitch * (is_copied ? plan.base.blocks_y : kSide));
  for (auto _ : state) {
    FillLevel({level.data(), pitch}, source.data(), plan.base, plan, tracker);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * level.size());
}
BENCHMARK_CAPTURE(Decode, 8, k_8);
BENCHMARK_CAPTURE(Decode, 5_6_5, k_5_6_5);
BENCHMARK_CAPTURE(Decode, 8_8_8_8, k_8_8_8_8);
BENCHMARK_CAPTURE(Decode, 8_8_8_8_linear, k_8_8_8_8, false);
BENCHMARK_CAPTURE(Decode, DXT1, k_DXT1);
BENCHMARK_CAPTURE(Decode, DXT5, k_DXT4_5);
BENCHMARK_CAPTURE(Decode, DXT5_to_grey, k_DXT4_5, true, 0);
BENCHMARK_CAPTURE(Decode, DXT5A, k_DXT5A);
BENCHMARK_CAPTURE(Decode, DXN, k_DXN);

void BuildMips(benchmark::State& state, D3DFORMAT format) {
  // The bytes of one row of 4 x 4 blocks: 1024 / 4 * 8 = 2048 for DXT1 and 4096 for DXT5. There
  // are 256 such rows.
  const size_t pitch = kSide / kBlockSide * BcBlockSize(format);
  const std::vector<uint8_t> base = Noise(pitch * kSide / kBlockSide);
  std::vector<uint8_t> level(base.size());
  for (auto _ : state) {
    RgbaImage image = DecodeBcImage(format, {{base.data(), pitch}, kSide, kSide});
    // Runs for the widths 512, 256 and so on down to 4, the side of a single block: 8 levels. They
    // overwrite one another in a buffer of the base's size, where the smaller ones fit with the
    // same pitch.
    while (image.width > kBlockSide) {
      image = DownsampleRgba(image);
      EncodeBcImage(format, image, {level.data(), pitch});
    }
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * kSide * kSide * sizeof(Rgba));
}
BENCHMARK_CAPTURE(BuildMips, DXT1, D3DFMT_DXT1);
BENCHMARK_CAPTURE(BuildMips, DXT5, D3DFMT_DXT5);

}  // namespace
