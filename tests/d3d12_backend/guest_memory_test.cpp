// The copy of guest memory and the converted indices, on the real device.

#include <gmock/gmock.h>

#include <numeric>

#include "guest_gpu.h"
#include "set_flag.h"
#include "trace_reader.h"
#include "zub/graphics/d3d12/primitive_processor.h"

namespace zub::graphics::d3d12 {
namespace {

using testing::ElementsAre;
using testing::Pair;

// The range starts one 4 KiB page below 4 MiB and ends at 0x8FF000, so a single write crosses both
// the 4 MiB and the 8 MiB boundary.
TEST(SharedMemoryOnDevice, UploadsCrossPoolPagesAndGranules) {
  constexpr uint32_t kStart = 0x3FF000;
  std::vector<uint32_t> words((5 << 20) / 4);
  for (const char* tiled : {"true", "false"}) {
    test::SetFlag("d3d12_tiled_shared_memory", tiled);
    test::GuestGpu gpu;
    // The second round raises each word by one, so a page that is not uploaded again still holds
    // the older value and fails the comparison.
    for (const uint32_t first : {1, 2}) {
      std::iota(words.begin(), words.end(), first);
      gpu.Write(kStart, words);
      // Compared as a whole, since a matcher would print more than a million words on failure.
      EXPECT_TRUE(gpu.Download<uint32_t>(kStart, words.size()) == words) << tiled;
    }
  }
}

TEST(SharedMemoryOnDevice, UploadsStandBetweenDrawsOnlyWhereOneMayHaveReadThePage) {
  constexpr uint32_t kAddress = 0x10000;
  test::GuestGpu gpu;
  // What it adds to the commands of the draws.
  const auto upload = [&](uint32_t word) {
    gpu.Write(kAddress, std::array{word});
    size_t size = 0;
    gpu.Run([&] {
      D3D12CommandProcessor& processor = gpu.processor();
      processor.BeginSubmission(true);
      // Measured after BeginSubmission, so that what it records itself is not counted. The
      // unsigned size wraps below zero here and comes back with the addition, which leaves the
      // difference.
      size -= processor.recorder().list().size_in_bytes();
      EXPECT_TRUE(processor.shared_memory().EnsureRangeUploaded(kAddress, 4));
      size += processor.recorder().list().size_in_bytes();
    });
    return size;
  };
  // In each round the first write must add nothing to the list of draws. The second must, as the
  // page has been asked for since and a draw may have read it. The download ends that state, so
  // writing 3 costs nothing again after 2.
  for (const uint32_t first : {1, 3}) {
    EXPECT_EQ(upload(first), 0u);
    EXPECT_GT(upload(first + 1), 0u);
    EXPECT_THAT(gpu.Download<uint32_t>(kAddress, 1), ElementsAre(first + 1));
  }
}

TEST(SharedMemoryOnDevice, ATraceBeginsWithWhatOnlyTheGpuHas) {
  test::GuestGpu gpu;
  // Guest memory is changed after the range is marked as written by the GPU. A trace that took its
  // bytes from there would hold "?irst" in place of "first".
  for (const auto& [address, text] : {std::pair(0x10000u, "first"), {0x80000, "other"}}) {
    gpu.Write(address, std::string(text));
    gpu.Download(address, 0x2000);
    gpu.Run(
        [&, start = address] { gpu.processor().shared_memory().RangeWrittenByGpu(start, 0x2000); });
    *gpu.At(address) = '?';
  }
  gpu.processor().RequestFrameTrace("traces");
  gpu.Send(pm4::PM4_SWAP, {0, 0, 0, 0});
  gpu.Execute();
  gpu.system.StopTracing();

  std::vector<std::pair<uint32_t, std::string>> reads;
  // Takes whichever entry comes first, so the folder must hold this one trace and nothing else.
  const test::TraceReader trace(std::filesystem::directory_iterator("traces")->path());
  for (const test::TraceRecord& record : trace.records) {
    if (record.type == TraceRecordType::kMemoryRead) {
      // c_str() ends at the first zero byte, which cuts the 0x2000 bytes down to their text.
      reads.emplace_back(record.fields[0], record.data.c_str());
    }
  }
  EXPECT_THAT(reads, ElementsAre(Pair(0x10000, "first"), Pair(0x80000, "other")));
}

TEST(PrimitivesOnDevice, ConvertedIndicesAreAlignedAndLastOneFrame) {
  constexpr uint32_t kIndices = 0x100A;
  test::GuestGpu gpu;
  // The guest's reset index is set to 1 below, so 0xFFFF is an ordinary vertex here, although a
  // host resets at it when indices have 16 bits.
  gpu.Write(kIndices, std::array<uint16_t, 3>{1, 0xFFFF, 2});
  gpu.Run([&] {
    RegisterFile regs;
    D3D12PrimitiveProcessor primitives(regs, gpu.kernel.memory,
                                       GuestMemoryReader(gpu.kernel.memory),
                                       gpu.processor().shared_memory(), gpu.processor());
    ASSERT_TRUE(primitives.CreateResources());
    regs.Set(reg::VGT_DMA_BASE, kIndices);
    regs.Set(reg::VGT_DMA_SIZE, 3);
    regs.Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, 1);
    regs.Set(reg::PA_SU_SC_MODE_CNTL,
             reg::ToWord(reg::SetupModeControl{.primitive_reset_enable = true}));
    const auto convert = [&](xenos::PrimitiveType type, uint32_t count) {
      regs.Set(reg::VGT_DRAW_INITIATOR,
               reg::ToWord(reg::DrawInitiator{.primitive_type = type, .index_count = count}));
      PrimitiveProcessor::ProcessingResult result;
      EXPECT_TRUE(primitives.Process(result));
      return result.host_index_buffer_handle;
    };

    EXPECT_EQ(convert(xenos::PrimitiveType::kTriangleFan, 2), 0u);  // to nothing
    // One index stays 16 bits wide and keeps the guest's place within 16 bytes: 0x100A % 16 is
    // 0xA.
    EXPECT_EQ(
        primitives.GetConvertedIndexBufferGpuAddress(convert(xenos::PrimitiveType::kLineStrip, 1)) %
            16,
        0xAu);
    // The host's reset index among them makes them 32 bits wide.
    EXPECT_EQ(
        primitives.GetConvertedIndexBufferGpuAddress(convert(xenos::PrimitiveType::kLineStrip, 3)) %
            4,
        0u);
    primitives.OnFrameEnd();
    // Handles start from 0 again, so the same strip has to be converted anew in the next frame.
    EXPECT_EQ(convert(xenos::PrimitiveType::kLineStrip, 3), 0u);
  });
}

}  // namespace
}  // namespace zub::graphics::d3d12
