// The GPU's front end without a host's device: the packets of a frame, and index conversions and
// uploads beside memcpy.

#include <benchmark/benchmark.h>

#include <cstring>

#include "guest_kernel.h"
#include "test_gpu.h"
#include "zub/core/flags.h"

namespace zub::graphics {
namespace {

using test::Operation;
using test::Packets;
using test::SetRegisters;

constexpr uint32_t kData = 0x1000000;
constexpr uint32_t kUploadSize = 4 << 20;
constexpr uint32_t kIndexCount = 65535;

struct Console {
  Console() {
    test::Require(XSucceeded(gpu.SetupGuestGpu(&kernel.dispatcher, kernel.kernel_state.get())),
                  "GPU");
  }

  test::GuestKernel kernel;
  test::NotingGraphicsSystem gpu;
  uint8_t* const guest = test::AllocatePhysical(kernel.memory, kData, kUploadSize);
};

Console& TheConsole() {
  static Console& console = *new Console;
  return console;
}

// Each draw has some state, a vertex buffer, two textures, and the argument's float constants.
void FrameOf2000Draws(benchmark::State& state) {
  auto& [kernel, gpu, guest] = TheConsole();
  const Packets draw = SetRegisters(reg::RB_DEPTHCONTROL, Packets(4, 1)) +
                       SetRegisters(reg::SHADER_CONSTANT_FETCH_00_0, Packets(14, 2)) +
                       SetRegisters(reg::SHADER_CONSTANT_000_X, Packets(4 * state.range(0), 3)) +
                       Operation(pm4::PM4_DRAW_INDX, {0, 300 << 16 | 4, kData, 300});
  const auto size = static_cast<uint32_t>(draw.size());
  for (uint32_t i = 0; i < 2000; ++i) test::PutWords(kernel.memory, kData + 4 * size * i, draw);
  for (auto _ : state) {
    gpu.processor().draws.clear();
    gpu.processor().ExecutePacket(kData, 2000 * size);
  }
}
BENCHMARK(FrameOf2000Draws)->Arg(8)->Arg(32)->Unit(benchmark::kMicrosecond);

// Most index buffers are read once in a frame, and lie in no cache by then. So there are rounds
// over many buffers, beside those over one.
constexpr int64_t kOneBuffer = 1;
constexpr int64_t kManyBuffers = 256;
constexpr uint32_t kBufferStride = 1 << 20;

void Memcpy(benchmark::State& state) {
  uint8_t* const source = TheConsole().kernel.memory.HostAddressOfPhysical(kData);
  std::memset(source, 1, kManyBuffers * kBufferStride);
  std::vector<uint8_t> destination(state.range(0));
  for (size_t round = 0; auto _ : state) {
    std::memcpy(destination.data(), source + round++ % state.range(1) * kBufferStride,
                destination.size());
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Memcpy)
    ->ArgsProduct({{128 << 10, 256 << 10, 384 << 10, 768 << 10}, {kOneBuffer, kManyBuffers}})
    ->Args({kUploadSize, kOneBuffer});

// The rate is that of the bytes that are written. Strips have a reset index every 100, and the
// other types none.
template <xenos::PrimitiveType kType, class Index>
void Convert(benchmark::State& state) {
  memory::Memory& memory = TheConsole().kernel.memory;
  auto* const indices = reinterpret_cast<Index*>(memory.HostAddressOfPhysical(kData));
  for (uint32_t i = 0; i < kManyBuffers * kBufferStride / sizeof(Index); ++i) {
    indices[i] = i % 100 + 1;
  }
  RegisterFile regs;
  regs.Set(reg::VGT_DRAW_INITIATOR,
           reg::ToWord(reg::DrawInitiator{.primitive_type = kType,
                                          .index_format = sizeof(Index) == 4
                                                              ? xenos::IndexFormat::kInt32
                                                              : xenos::IndexFormat::kInt16,
                                          .index_count = kIndexCount}));
  regs.Set(reg::VGT_DMA_SIZE, kIndexCount);
  regs.Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, 100);
  regs.Set(reg::PA_SU_SC_MODE_CNTL,
           reg::ToWord(reg::SetupModeControl{.primitive_reset_enable =
                                                 kType == xenos::PrimitiveType::kTriangleStrip}));

  cvar::SetFlagByName("primitive_processor_cache_min_indices", "1000000");
  test::MirroredMemory mirror(memory);
  test::HostPrimitiveProcessor processor(regs, memory, mirror, {.full_32_bit_indices = true});
  PrimitiveProcessor::ProcessingResult result;
  for (size_t round = 0; auto _ : state) {
    regs.Set(reg::VGT_DMA_BASE, kData + round++ % state.range(0) * kBufferStride);
    processor.Process(result);
  }
  state.SetBytesProcessed(state.iterations() * processor.converted.size());
}
using enum xenos::PrimitiveType;
BENCHMARK(Convert<kTriangleStrip, uint16_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kTriangleStrip, uint32_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kTriangleFan, uint16_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kTriangleFan, uint32_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kQuadList, uint16_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kQuadList, uint32_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);
BENCHMARK(Convert<kLineLoop, uint16_t>)->Arg(kOneBuffer)->Arg(kManyBuffers);

// With the argument the guest has written to every page, so the watches have to be set again.
void Upload(benchmark::State& state) {
  auto& [kernel, gpu, guest] = TheConsole();
  test::MirroredMemory mirror(kernel.memory, kData + kUploadSize);
  for (auto _ : state) {
    state.PauseTiming();
    if (state.range(0)) std::memset(guest + kData, 1, kUploadSize);
    mirror.InvalidateAllPages();
    mirror.TakeUploads();
    state.ResumeTiming();
    mirror.EnsureRangeUploaded(kData, kUploadSize);
  }
  state.SetBytesProcessed(state.iterations() * kUploadSize);
}
BENCHMARK(Upload)->Arg(false)->Arg(true);

void TestValidPages(benchmark::State& state) {
  test::MirroredMemory mirror(TheConsole().kernel.memory);
  for (auto _ : state) benchmark::DoNotOptimize(mirror.EnsureRangeUploaded(kData, 100 << 10));
}
BENCHMARK(TestValidPages);

}  // namespace
}  // namespace zub::graphics
