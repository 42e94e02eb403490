/*
 * Checks how the Direct3D 12 pools hand out and take back memory and descriptors, how submissions
 * are counted, and how a refused root signature is reported. The fixture makes a new provider for
 * each test, so pages and fences don't carry over. Within a test the requests build on each other:
 * an expected offset, index or page follows from what was taken before it, so a line added in
 * between can shift the later numbers.
 */
#include <gmock/gmock.h>

#include "captured_log.h"
#include "zub/ui/d3d12/d3d12_cpu_descriptor_pool.h"
#include "zub/ui/d3d12/d3d12_descriptor_heap_pool.h"
#include "zub/ui/d3d12/d3d12_submission_tracker.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {
namespace {

constexpr uint64_t kPage = 0x10000;

class Pools : public testing::Test {
 protected:
  const std::unique_ptr<D3D12Provider> provider = D3D12Provider::MakeInitialized();
};

TEST_F(Pools, UploadSpaceIsAlignedAndStaysWithinAPage) {
  EXPECT_EQ(D3D12UploadBufferPool(*provider, 100000).page_size(), 2 * kPage);
  D3D12UploadBufferPool pool(*provider, kPage);
  EXPECT_FALSE(pool.AcquireUploadSpace(1, kPage + 1, 0));
  // Rounding UINT64_MAX up to 256 would wrap to 0 in 64 bits, so the size has to be refused before
  // it is aligned.
  EXPECT_FALSE(pool.AcquireUploadSpace(1, UINT64_MAX, 256));

  const UploadSpace first = pool.AcquireUploadSpace(1, 10, 0);
  const UploadSpace second = pool.AcquireUploadSpace(1, 10, 256);
  EXPECT_EQ(second.offset, 256u);
  EXPECT_EQ(second.data, first.data + 256);
  EXPECT_EQ(second.gpu_address, first.buffer->GetGPUVirtualAddress() + 256);

  // The second request had its size rounded up to 256 too and ended at 512. This one moves the end
  // to 65536 - 1000 = 64536, which leaves 1000 bytes for the partial request.
  pool.AcquireUploadSpace(1, kPage - 512 - 1000, 1);
  const UploadSpace rest = pool.AcquirePartialUploadSpace(1, 1 << 20, 1);
  EXPECT_EQ(std::pair(rest.buffer, rest.size), std::pair(first.buffer, uint64_t{1000}));
  const UploadSpace next = pool.AcquirePartialUploadSpace(1, 1 << 20, 1);
  EXPECT_NE(next.buffer, first.buffer);
  EXPECT_EQ(next.size, kPage);
  EXPECT_EQ(pool.AcquirePartialUploadSpace(1, 5, 4).size, 8u);
}

TEST_F(Pools, PagesComeBackOnlyWhenTheirSubmissionIsComplete) {
  D3D12UploadBufferPool pool(*provider, kPage);
  const auto take_page = [&](uint64_t submission) {
    return pool.AcquireUploadSpace(submission, kPage, 1).buffer;
  };
  const std::vector pages{take_page(3), take_page(5), take_page(7), take_page(8)};
  pool.RecycleCompletedPages(5);
  EXPECT_EQ(take_page(9), pages[0]);
  EXPECT_EQ(take_page(9), pages[1]);
  EXPECT_THAT(pages, testing::Not(testing::Contains(take_page(9))));

  // Submission 7 was not reported complete. Its page comes back because the marks are dropped,
  // after which submission numbers may start low again.
  pool.ResetSubmissionMarks();
  EXPECT_EQ(take_page(1), pages[2]);
}

TEST_F(Pools, ShaderVisibleDescriptorsTellWhenTheirHeapChanges) {
  constexpr uint64_t kNone = D3D12DescriptorHeapPool::kNoGeneration;
  D3D12DescriptorHeapPool pool(provider->GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 8);
  // The heap holds 8. A request that names the current generation takes the partial count,
  // otherwise the full one: 3, 1 and 4 fill the heap, and 0 more still fit at index 8. One more
  // does not, so 5 go to the start of generation 1. A refused request leaves the index at 3.
  const struct {
    uint64_t previous;
    uint32_t partial, full;
    uint64_t generation;
    uint32_t index;
  } requests[] = {
      {kNone, 1, 3, 0, 0}, {0, 1, 3, 0, 3}, {0, 4, 3, kNone, 3}, {0, 1, 9, kNone, 3},
      {0, 4, 5, 0, 4},     {0, 0, 5, 0, 8}, {0, 1, 5, 1, 0},     {0, 1, 2, 1, 5},
  };
  uint32_t index = 0;
  for (const auto& request : requests) {
    EXPECT_EQ(pool.Request(1, request.previous, request.partial, request.full, index),
              request.generation);
    EXPECT_EQ(index, request.index);
  }
  pool.ReleaseAllPages();
  // Generations go on counting after a release; otherwise the caller's old 1 could match a new
  // heap.
  EXPECT_EQ(pool.Request(2, 1, 1, 8, index), 2u);
}

TEST_F(Pools, LongLivedDescriptorsAreReusedLastFirstAndKeepTheirPool) {
  auto pool =
      std::make_shared<D3D12CpuDescriptorPool>(*provider, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  std::vector<D3D12CpuDescriptorPool::DescriptorRef> held;
  std::vector<SIZE_T> handles;
  for (int i = 0; i < 5; ++i) {
    handles.push_back(held.emplace_back(pool->AllocateDescriptor()).GetCpuHandle().ptr);
  }
  EXPECT_EQ(std::set(handles.begin(), handles.end()).size(), handles.size());
  held[3] = {};
  // Frees handles[0] and moves handles[4] into held[0]. As handles[3] was freed earlier, the next
  // two allocations give handles[0] and then handles[3].
  held[0] = std::move(held[4]);
  held[3] = pool->AllocateDescriptor();
  EXPECT_EQ(held[3].GetCpuHandle().ptr, handles[0]);
  EXPECT_EQ(pool->AllocateDescriptor().GetCpuHandle().ptr, handles[3]);
  pool.reset();
  EXPECT_EQ(held[0].GetCpuHandle().ptr, handles[4]);
}

TEST_F(Pools, TrackerWaitsOnlyForWhatWasEnded) {
  D3D12SubmissionTracker tracker;
  EXPECT_FALSE(tracker.AdvanceSubmission());
  EXPECT_FALSE(tracker.WaitForSubmission(1));
  ASSERT_TRUE(tracker.Initialize(provider->GetDevice(), provider->GetDirectQueue()));
  EXPECT_TRUE(tracker.WaitForSubmission(1));
  EXPECT_TRUE(tracker.AdvanceSubmission());
  EXPECT_EQ(tracker.GetCurrentSubmission(), 3u);
  EXPECT_FALSE(tracker.WaitForSubmission(3));
  EXPECT_EQ(tracker.GetCompletedSubmission(), 2u);
}

TEST_F(Pools, RootSignatureThatIsRefusedSaysWhy) {
  test::CapturedLog log;
  // A root signature has room for 64 32-bit values, so 65 constants cannot be serialized.
  const D3D12_ROOT_PARAMETER too_large = util::ConstantsParameter(0, 65);
  EXPECT_FALSE(util::CreateRootSignature(*provider, {1, &too_large}));
  EXPECT_THAT(log.Take(), testing::ElementsAre("Failed to serialize a root signature", testing::_));
}

}  // namespace
}  // namespace zub::ui::d3d12
