/*
 * Checks a GPU-side mirror of guest physical memory against the order in which the guest, the GPU
 * and packets write. A test writes through one of these, asks for ranges, and compares the runs of
 * pages that were really copied, each a first page and a count. The fixture's memory, mirror and
 * list of fired watches are shared by its helpers. The last two tests check the mirror's contents
 * instead, under random turns and beside a thread that keeps writing.
 */
#include <random>

#include "gpu_fixture.h"
#include "host_mappings.h"

namespace zub::graphics {
namespace {

using ByteRange = SharedMemory::ByteRange;
using Pages = std::vector<PageRange>;

class SharedMemoryTest : public GpuStateTest {
 protected:
  static constexpr uint32_t kPage = 0x1000;
  static constexpr uint32_t kBase = 0x100000;  // page 256
  static constexpr uint32_t kSize = 0x100000;

  // Takes the recorded uploads out of the mirror, so each call tells only of its own. Ranges that
  // must be refused go to the mirror directly, since this expects success.
  Pages Upload(const std::vector<ByteRange>& ranges) {
    EXPECT_TRUE(mirror.EnsureRangesUploaded(ranges));
    return mirror.TakeUploads();
  }

  // Its number goes to `fired`, negative when the GPU wrote.
  SharedMemory::RangeWatchHandle Watch(uint32_t start, uint32_t length, uint64_t number) {
    // Negating an unsigned 1 wraps to 2^64 - 1, which becomes -1 as an int.
    const auto note = [](GlobalLock&, void* fired, uint64_t number, uint64_t, bool by_gpu) {
      static_cast<std::vector<int>*>(fired)->push_back(by_gpu ? -number : number);
    };
    return mirror.AddRangeWatch(start, length, note, &fired, number, 0);
  }

  std::vector<int> fired;
  // Indexed by physical address. volatile keeps the compiler from dropping or merging stores that
  // must touch the page to be noticed.
  volatile uint8_t* const guest = test::AllocatePhysical(memory, kBase, kSize);
  test::MirroredMemory mirror{memory, kBase + kSize};
};

TEST_F(SharedMemoryTest, UploadsEachMissingPageOnceInLongRuns) {
  EXPECT_EQ(Upload({{0x2000, kPage}, {0xFFFFFFFF, 0}, {0x1000, kPage}}), (Pages{{1, 2}}));
  EXPECT_EQ(Upload({{0x1800, kPage}}), Pages{});
  // Asks for pages 0 to 66, overlapping and out of order. Pages 1 and 2 are there already, which
  // leaves page 0 and the 64 pages from 3 to 66.
  EXPECT_EQ(Upload({{0x42010, 4}, {0, 0x42004}, {0x5000, 4}, {0x1FFFF000, kPage}}),
            (Pages{{0, 1}, {3, 64}, {0x1FFFF, 1}}));
  // The second range ends past 512 MB. The whole call fails, and the valid first range is not
  // uploaded either.
  EXPECT_FALSE(
      mirror.EnsureRangesUploaded(std::vector<ByteRange>{{kBase, 4}, {0x1FFFF000, 0x2000}}));
  // In 32 bits this end wraps round to 0x1000, so a check of the end alone would let it pass.
  EXPECT_FALSE(mirror.EnsureRangeUploaded(0xFFFFF000, 0x2000));
  EXPECT_EQ(mirror.TakeUploads(), Pages{});
}

// A draw names more than it writes, and its exports come late.
TEST_F(SharedMemoryTest, WhatTheGpuBringsLateLeavesWhatTheGuestHasWrittenSince) {
  constexpr uint32_t kWords = 2 * kPage / sizeof(uint32_t);
  Upload({{kBase, 2 * kPage}});
  std::vector<uint32_t> before(kWords), after(kWords);
  after[0] = after[kWords - 1] = 1;
  // An earlier draw's, which have not come to the guest. This one leaves them.
  before[2] = after[2] = before[kWords - 2] = after[kWords - 2] = 2;
  mirror.RangeWrittenByGpu(kBase, 2 * kPage);
  guest[kBase + 4] = 3;

  const auto bytes = [](const auto& words) { return reinterpret_cast<const uint8_t*>(&words[0]); };
  // In the page the guest has taken back, only words that differ between before and after are
  // written: word 0 becomes 1, word 1 keeps the guest's 3, word 2 stays 0. The page that is still
  // the GPU's takes unchanged words too, so its 2 arrives.
  mirror.DeliverToGuest(kBase, bytes(after), 2 * kPage, bytes(before));
  const auto* const words = reinterpret_cast<const uint32_t*>(memory.HostAddressOfPhysical(kBase));
  EXPECT_THAT(std::span(words, 3), ElementsAre(1, 3, 0));
  EXPECT_THAT(std::span(words + kWords - 2, 2), ElementsAre(2, 1));
  // The page that is the guest's again has to reach the GPU whole.
  EXPECT_EQ(Upload({{kBase, 2 * kPage}}), (Pages{{256, 1}}));
}

TEST_F(SharedMemoryTest, AGuestsWriteTakesItsNeighboursButNotTheGpusPages) {
  Upload({{kBase, kSize}});
  guest[kBase + 5 * kPage] = 1;
  // One byte written in page 261 gives up the aligned block of 64 pages around it.
  EXPECT_EQ(Upload({{kBase, kSize}}), (Pages{{256, 64}}));

  mirror.RangeWrittenByGpu(kBase + 2 * kPage, 1);
  mirror.RangeWrittenByGpu(kBase + 60 * kPage, 1);
  guest[kBase + 5 * kPage] = 2;
  // The GPU holds pages 258 and 316, so the block is given up only between them, from 259 to 315.
  EXPECT_EQ(Upload({{kBase, kSize}}), (Pages{{259, 57}}));
  EXPECT_EQ(mirror.buffer[kBase + 5 * kPage], 2);

  guest[kBase + 2 * kPage] = 3;
  EXPECT_EQ(Upload({{kBase, kSize}}), (Pages{{256, 60}}));
  EXPECT_EQ(mirror.OnPhysicalMemoryInvalidated(kBase + 10, 1, true), (ByteRange{kBase, kPage}));
  // A length of zero invalidates nothing. The upload below finds only page 256 missing, from the
  // call before.
  EXPECT_EQ(mirror.OnPhysicalMemoryInvalidated(kBase, 0, false), (ByteRange{0, UINT32_MAX}));
  EXPECT_EQ(Upload({{kBase, kSize}}), (Pages{{256, 1}}));
}

TEST_F(SharedMemoryTest, AFramesEndKeepsOnlyTheGpusPagesBesideWhatChanged) {
  const std::vector<ByteRange> meshes = {
      {kBase, 3 * kPage}, {kBase + 64 * kPage, kPage}, {0x1000000, kPage}};
  Upload(meshes);
  mirror.PublishGpuWrittenPages();
  EXPECT_EQ(Upload(meshes), Pages{});
  mirror.RangeWrittenByGpu(kBase + kPage, kPage);
  mirror.PublishGpuWrittenPages();
  // Page 257 is the GPU's. The frame's end keeps it and gives up 256 and 258 beside it, while
  // pages 320 and 4096 lie in other blocks and stay.
  EXPECT_EQ(Upload(meshes), (Pages{{256, 1}, {258, 1}}));

  Watch(0x1000000, 1, 1);
  Watch(kBase + kPage, 1, 2);
  // Returns what the GPU has written and drops the other pages. Watch 1 lies on a dropped page and
  // fires; watch 2 lies on the page that is kept.
  EXPECT_THAT(mirror.PrepareForTraceDownload(), ElementsAre(ByteRange{kBase + kPage, kPage}));
  EXPECT_THAT(fired, ElementsAre(1));
  EXPECT_EQ(Upload(meshes), (Pages{{256, 1}, {258, 1}, {320, 1}, {4096, 1}}));

  mirror.InvalidateAllPages();
  EXPECT_EQ(Upload(meshes), (Pages{{256, 3}, {320, 1}, {4096, 1}}));
}

TEST_F(SharedMemoryTest, RangeWatchesFireOnceAndGlobalOnesAlways) {
  std::vector<ByteRange> changes;
  const auto global = mirror.AddGlobalWatch(
      [](GlobalLock&, void* changes, uint32_t first, uint32_t last, bool) {
        static_cast<std::vector<ByteRange>*>(changes)->push_back({first, last - first + 1});
      },
      &changes);
  EXPECT_EQ(Watch(0x20000000, 1, 9), nullptr);
  Watch(0x3FF000, 0x2000, 1);
  const auto removed = Watch(0x3FF000, 0x2000, 2);
  Watch(0x3FF000, 1, 3);
  Watch(0x1FFFF000, 0x9000, 4);
  mirror.RemoveRangeWatch(removed);

  // Hits page 0x400, the second of watch 1, which fires and is gone. The next change covers 0x3FF
  // and 0x400 but finds only watch 3.
  mirror.RangeWrittenByGpu(0x400800, 1);
  mirror.OnPhysicalMemoryInvalidated(0x3FF000, 0x2000, true);
  mirror.RemoveGlobalWatch(global);
  // Fires what is left, watch 4, as if the GPU had written.
  mirror.ResetCache();
  EXPECT_THAT(fired, ElementsAre(-1, 3, -4));
  EXPECT_THAT(changes, ElementsAre(ByteRange{0x400000, kPage}, ByteRange{0x3FF000, 2 * kPage}));
}

TEST_F(SharedMemoryTest, ASparseBufferGetsEachGranuleBeforeItsFirstUpload) {
  mirror.InitializeSparseHostGpuMemory(22);
  Upload({{0x400000, 1}});
  mirror.can_allocate = false;
  EXPECT_FALSE(mirror.EnsureRangeUploaded(0, 1));
  mirror.can_allocate = true;
  // Runs from 0x3FF000 to 0xC01000, over the 4 MB granules 0 to 3. Granule 1 is there, which
  // leaves 0 and the pair from 2.
  Upload({{0x3FF000, 0x802000}});
  EXPECT_EQ(mirror.allocated_granules, (Pages{{1, 1}, {0, 1}, {2, 2}}));

  // As a scaled resolve leaves it: newer on the GPU, but not in this buffer.
  mirror.RangeWrittenByGpu(0x1000000, kPage);
  EXPECT_EQ(Upload({{0x1000000, kPage}}), Pages{});
  EXPECT_EQ(mirror.allocated_granules.back(), (PageRange{4, 1}));
  mirror.RangeWrittenByGpu(0x1400000, kPage);
  mirror.RangeWrittenByPacket(0x1400000, 4);
  EXPECT_EQ(mirror.allocated_granules.back(), (PageRange{5, 1}));
}

TEST_F(SharedMemoryTest, APacketsWriteLeavesWhatTheGpuHasWrittenBesideIt) {
  // The last word of page 256, so that 8 bytes run over into page 257.
  constexpr uint32_t kFence = kBase + kPage - 4;
  Upload({{kBase, 2 * kPage}});
  mirror.RangeWrittenByGpu(kBase, kPage);
  mirror.buffer[kFence - 1] = 7;
  Watch(kBase, 1, 1);
  std::vector<uint32_t> reported;
  memory.AddPhysicalWriteCallback(
      [](void* reported, uint32_t start, uint32_t length, bool) {
        static_cast<std::vector<uint32_t>*>(reported)->push_back(start);
        return std::pair{start, length};
      },
      &reported);

  test::PutWords(memory, kFence, Packets{0x01020304, 0x05060708});
  mirror.RangeWrittenByPacket(kFence, 8);
  // Only the packet's own bytes are copied. Copying the whole page would put the guest's old byte
  // over the 7.
  EXPECT_EQ(mirror.buffer[kFence - 1], 7);
  EXPECT_EQ(mirror.buffer[kFence], 1);
  EXPECT_THAT(fired, ElementsAre(-1));
  EXPECT_THAT(reported, testing::UnorderedElementsAre(kBase, kBase + kPage));
  EXPECT_EQ(Upload({{kBase, 2 * kPage}}), (Pages{{257, 1}}));

  guest[kBase] = 1;
  EXPECT_EQ(Upload({{kBase, 2 * kPage}}), (Pages{{256, 2}})) << "the page is still watched";
}

// The host allows some 65,000 separate mappings and refuses more.
TEST_F(SharedMemoryTest, TheGpusPagesStayWhenTheHostCannotWatchThem) {
  Upload({{kBase + kSize / 2, kPage}});
  if (!test::ExhaustHostMappings()) GTEST_SKIP() << "this host has no such limit";
  mirror.RangeWrittenByGpu(kBase + 3 * kPage, kPage);
  EXPECT_EQ(Upload({{kBase + 3 * kPage, kPage}}), Pages{});
  for (int draw = 0; draw < 2; ++draw) {
    EXPECT_EQ(Upload({{kBase + 5 * kPage, kPage}}), (Pages{{261, 1}})) << "it may have changed";
  }
  // Opening what was watched before frees a few. The sanitizer needs them to unmap the memory.
  guest[kBase + kSize / 2] = 1;
}

// By turns at random. Frames may end at any time.
TEST_F(SharedMemoryTest, TheGpuReadsWhatWasWrittenLastWhoeverWroteIt) {
  constexpr uint32_t kPageWords = kPage / 4;
  const auto words_of = [](uint8_t* bytes) { return reinterpret_cast<uint32_t*>(bytes + kBase); };
  volatile uint32_t* const guests = reinterpret_cast<volatile uint32_t*>(guest + kBase);
  uint32_t* const physical = words_of(memory.HostAddressOfPhysical(0));
  uint32_t* const gpus = words_of(mirror.buffer.data());
  std::vector<uint32_t> expected(kSize / 4);
  std::vector<bool> is_gpus(kSize / kPage);
  std::mt19937 random(1);
  for (uint32_t value = 1; value < 5000; ++value) {
    const uint32_t written = random() % expected.size();
    const uint32_t address = kBase + 4 * written;
    const uint32_t page = written / kPageWords;
    const uint32_t writer = random() % 8;
    if (writer == 0) {
      // The write below makes the page the GPU's, after which it is not uploaded; without this its
      // other words would stay old.
      ASSERT_TRUE(mirror.EnsureRangeUploaded(address, 4));
      gpus[written] = value;
      mirror.RangeWrittenByGpu(address, 4);
      is_gpus[page] = true;
    } else if (writer == 1) {
      physical[written] = value;
      mirror.RangeWrittenByPacket(address, 4);
    } else {
      if (writer < 4) {
        physical[written] = value;
        // Writes through this view are not noticed by themselves and have to be reported.
        memory.ReportWrite(address, 4);
      } else {
        guests[written] = value;
      }
      // Nothing else brings back what the GPU had written there.
      if (is_gpus[page]) {
        // The GPU's words never reached guest memory, so the model falls back to what physical
        // memory holds for the whole page.
        std::copy_n(&physical[page * kPageWords], kPageWords, &expected[page * kPageWords]);
      }
      is_gpus[page] = false;
    }
    expected[written] = value;
    if (random() % 8 == 0) mirror.PublishGpuWrittenPages();

    const uint32_t read = random() % expected.size();
    ASSERT_TRUE(mirror.EnsureRangeUploaded(kBase + 4 * read, 4));
    ASSERT_EQ(gpus[read], expected[read]) << value;
  }
}

// What the guest wrote before it handed a draw over has to be in the copy that the draw reads.
TEST_F(SharedMemoryTest, IsNeverStaleWhileAGuestKeepsWriting) {
  constexpr uint32_t kPlaces = 16;
  constexpr uint32_t kStride = kSize / kPlaces;
  std::atomic<uint32_t> finished = 0;
  // Declared after `finished` and so destroyed first: it stops and joins the thread, also when an
  // assertion returns early.
  const std::jthread writer([&](std::stop_token stop) {
    for (uint32_t round = 1; !stop.stop_requested(); finished = round++) {
      for (uint32_t i = 0; i < kPlaces; ++i) {
        *reinterpret_cast<volatile uint32_t*>(guest + kBase + i * kStride) = round;
      }
    }
  });
  for (uint32_t draw = 0; draw < 1000 || finished < 1000; ++draw) {
    // Has to be read before the upload. A round complete by then must be in the copy; a later one
    // may be there in part, hence "at least" below.
    const uint32_t round = finished;
    Upload({{kBase, kSize}});
    for (uint32_t i = 0; i < kPlaces; ++i) {
      ASSERT_GE(reinterpret_cast<uint32_t&>(mirror.buffer[kBase + i * kStride]), round);
    }
    if (draw % 3 == 0) mirror.PublishGpuWrittenPages();
  }
}

}  // namespace
}  // namespace zub::graphics
