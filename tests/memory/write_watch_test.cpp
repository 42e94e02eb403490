#include <array>
#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include "guest_memory_fixture.h"
#include "host_mappings.h"
#include "zub/core/host_memory.h"

namespace {

using namespace zub::memory;

constexpr uint32_t kPage = 0x1000;
constexpr std::pair<uint32_t, uint32_t> kNoLimit = {0, UINT32_MAX};

struct Report {
  uint32_t start;
  uint32_t length;
  bool exact;

  friend bool operator==(const Report&, const Report&) = default;
};

// 64 KiB of physical memory, writable through the view at 0xA0000000 alone.
struct WriteWatchTest : GuestMemoryTest {
  void SetUp() override {
    GuestMemoryTest::SetUp();
    ASSERT_TRUE(HeapAt(0xA0000000)
                    .Alloc(0x10000, 0, kMemoryAllocationReserveCommit, kMemoryProtectReadWrite,
                           false, &address));
    physical = memory.PhysicalAddressOf(address);
    const auto record = [](void* context, uint32_t start, uint32_t length, bool exact) {
      auto* const test = static_cast<WriteWatchTest*>(context);
      test->reports.push_back({start, length, exact});
      return test->answer;
    };
    memory.AddPhysicalWriteCallback(record, this);
  }

  bool Watch(uint32_t offset, uint32_t length) {
    return memory.WatchPhysicalRange(physical + offset, length);
  }

  // What a write reports, relative to the block.
  std::vector<Report> Write(uint32_t at) {
    reports.clear();
    volatile uint8_t& byte = *memory.TranslateVirtual(at);
    byte = 7;
    EXPECT_EQ(byte, 7);
    for (Report& report : reports) report.start -= physical;
    return reports;
  }

  uint32_t address;
  uint32_t physical;
  std::vector<Report> reports;
  std::pair<uint32_t, uint32_t> answer = kNoLimit;
};

TEST_F(WriteWatchTest, TheFirstWriteReportsItsPage) {
  EXPECT_TRUE(Watch(2 * kPage + 5, 2 * kPage));
  EXPECT_TRUE(Watch(2 * kPage, kPage));
  EXPECT_EQ(*memory.TranslateVirtual(address + 2 * kPage), 0);
  EXPECT_TRUE(Write(address + kPage).empty());
  EXPECT_TRUE(Write(address + 5 * kPage).empty());
  EXPECT_EQ(Write(address + 3 * kPage + 8), (std::vector<Report>{{3 * kPage, kPage, false}}));
  // The callback has no use for the other pages.
  EXPECT_TRUE(Write(address + 3 * kPage).empty());
  EXPECT_TRUE(Write(address + 2 * kPage).empty());
}

TEST_F(WriteWatchTest, CallbacksLimitWhatIsNoLongerWatched) {
  Watch(0, 8 * kPage);
  answer = {physical + 2 * kPage, 0};
  EXPECT_EQ(Write(address + 3 * kPage).size(), 1u);
  EXPECT_TRUE(Write(address + 2 * kPage).empty());
  EXPECT_EQ(Write(address + kPage).size(), 1u);
  EXPECT_EQ(Write(address + 4 * kPage).size(), 1u);

  PhysicalWriteCallback* second = memory.AddPhysicalWriteCallback(
      [](void*, uint32_t start, uint32_t length, bool) {
        return std::pair{start, length};
      },
      nullptr);
  answer = kNoLimit;
  EXPECT_EQ(Write(address + 6 * kPage).size(), 1u);
  EXPECT_EQ(Write(address + 7 * kPage).size(), 1u);
  memory.RemovePhysicalWriteCallback(second);
  memory.RemovePhysicalWriteCallback(second);
  EXPECT_EQ(Write(address + 5 * kPage).size(), 1u);
  EXPECT_EQ(Write(address).size(), 0u);
}

TEST_F(WriteWatchTest, AWriteThroughAnyViewIsReportedOnce) {
  // Where only the first view has allocated it.
  const uint32_t alias = 0xE0000000 + physical - kPage;
  answer = {physical, kPage};
  Watch(0, 0x10000);
  EXPECT_EQ(Write(address).size(), 1u);
  EXPECT_TRUE(Write(alias).empty());
  EXPECT_EQ(Write(alias + kPage), (std::vector<Report>{{kPage, kPage, false}}));
  EXPECT_TRUE(Write(address + kPage).empty());
}

TEST_F(WriteWatchTest, MemoryThatChangesHandsCountsAsWritten) {
  BaseHeap& heap = HeapAt(address);
  const auto reported = [&](auto&& change) {
    Watch(0, 2 * kPage);
    reports.clear();
    EXPECT_TRUE(change());
    return reports;
  };
  const std::vector<Report> whole = {{physical, 0x10000, true}};
  EXPECT_EQ(reported([&] {
              return heap.AllocFixed(address, 0x10000, 0, kMemoryAllocationCommit,
                                     kMemoryProtectReadWrite);
            }),
            whole);
  EXPECT_EQ(reported([&] { return heap.Release(address); }), whole);
  // A copy may have been made while the memory was nobody's.
  EXPECT_EQ(reported([&] {
              uint32_t again;
              return heap.Alloc(0x10000, 0, kMemoryAllocationReserveCommit, kMemoryProtectReadWrite,
                                false, &again) &&
                     again == address;
            }),
            whole);
}

TEST_F(WriteWatchTest, TheHostsOwnWritesConcernOnlyWhoKeepsACopy) {
  Watch(0, 2 * kPage);
  const auto reported = [&](uint32_t start, uint32_t length) {
    reports.clear();
    memory.ReportWrite(start, length);
    return reports;
  };
  {
    // A guest may hold the lock while it waits for this very write.
    const zub::GlobalLock held_by_guest = zub::AcquireGlobalMutex();
    std::thread([&] {
      EXPECT_TRUE(reported(physical + 2 * kPage, kPage).empty());
      EXPECT_TRUE(reported(memory.PhysicalAddressOf(0x10000), kPage).empty());
    }).join();
  }
  EXPECT_EQ(reported(physical + kPage + 5, 1),
            (std::vector<Report>{{physical + kPage, kPage, true}}));
  EXPECT_TRUE(reported(physical + kPage, 1).empty());
  EXPECT_TRUE(Write(address + kPage).empty());
  EXPECT_EQ(Write(address).size(), 1u);
}

TEST_F(WriteWatchTest, WatchesOutliveChangesOfProtection) {
  BaseHeap& heap = HeapAt(address);
  for (const uint32_t first : {kMemoryProtectReadWrite, kMemoryProtectRead, kMemoryProtectNone}) {
    ASSERT_TRUE(heap.Protect(address, 1, first));
    Watch(kPage, 2 * kPage);
    reports.clear();
    ASSERT_TRUE(heap.Protect(address, 1, kMemoryProtectRead));
    ASSERT_TRUE(heap.Protect(address, 1, kMemoryProtectReadWrite));
    EXPECT_TRUE(reports.empty()) << "the bytes are the same";
    EXPECT_TRUE(Write(address).empty());
    EXPECT_EQ(Write(address + 2 * kPage), (std::vector<Report>{{2 * kPage, kPage, false}}));
  }
}

// What the guest got as writable it may write, also when it has made it read-only since.
TEST_F(WriteWatchTest, WritesToMemoryMadeReadOnlyAreReportedEachTime) {
  ASSERT_TRUE(HeapAt(address).Protect(address, 1, kMemoryProtectRead));
  EXPECT_TRUE(Write(address).empty());
  for (int copy = 0; copy < 2; ++copy) {
    EXPECT_TRUE(Watch(0, 0x10000));
    EXPECT_EQ(Write(address).size(), 1u) << copy;
  }
}

TEST_F(WriteWatchTest, AWriteThatTheGuestMayNotMakeIsFatal) {
  uint32_t read_only;
  ASSERT_TRUE(HeapAt(address).Alloc(0x10000, 0, kMemoryAllocationReserveCommit, kMemoryProtectRead,
                                    false, &read_only));
  memory.WatchPhysicalRange(memory.PhysicalAddressOf(read_only), kPage);
  EXPECT_DEATH(*memory.TranslateVirtual<volatile uint8_t>(read_only) = 1,
               "Unhandled guest physical write fault");

  // A protection that the host alone has is repaired.
  HostProtect(memory.TranslateVirtual(address), kPage, PageAccess::kRead);
  EXPECT_TRUE(Write(address).empty());
}

// Copies of guest pages, as the GPU keeps them: whatever a copy holds is what memory holds, unless
// the copy was given up.
TEST_F(WriteWatchTest, CopiesStayTrueWhileThreadsWriteAndProtect) {
  constexpr uint32_t kPages = 16;
  struct Copies {
    std::array<bool, kPages> valid = {};
    std::array<uint64_t, kPages> values = {};
    uint32_t physical = 0;
  } copies;
  copies.physical = physical;
  memory.AddPhysicalWriteCallback(
      [](void* context, uint32_t start, uint32_t length, bool) {
        auto* const copies = static_cast<Copies*>(context);
        const uint32_t first = (start - copies->physical) / kPage;
        for (uint32_t i = 0; i < length / kPage; ++i) copies->valid[first + i] = false;
        return std::pair{start, length};
      },
      &copies);

  std::atomic<bool> stop = false;
  std::vector<std::thread> writers;
  for (uint32_t writer = 0; writer < 3; ++writer) {
    writers.emplace_back([&, writer] {
      for (uint64_t value = 1; !stop; ++value) {
        for (uint32_t page = writer; page < kPages; page += 3) {
          *memory.TranslateVirtual<volatile uint64_t>(address + page * kPage) = value;
        }
      }
    });
  }
  writers.emplace_back([&] {
    while (!stop) {
      HeapAt(address).Protect(address, 0x10000, kMemoryProtectRead);
      HeapAt(address).Protect(address, 0x10000, kMemoryProtectReadWrite);
    }
  });
  for (int round = 0; round < 300; ++round) {
    if (round == 299) {
      stop = true;
      for (std::thread& writer : writers) writer.join();
    }
    for (uint32_t page = 0; page < kPages; ++page) {
      {
        const zub::GlobalLock lock = zub::AcquireGlobalMutex();
        if (copies.valid[page]) {
          const auto now = *memory.TranslateVirtual<volatile uint64_t>(address + page * kPage);
          // A writer that is waiting to report its write has not made it yet.
          ASSERT_EQ(copies.values[page], now);
          continue;
        }
        copies.valid[page] = true;
      }
      ASSERT_TRUE(Watch(page * kPage, kPage));
      copies.values[page] = *memory.TranslateVirtual<volatile uint64_t>(address + page * kPage);
    }
  }
}

// Every other page is watched, and the guest writes to all the others. The host allows some 65,000
// separate mappings; each watch by itself would take six.
TEST_F(WriteWatchTest, ManySmallWatchesTakeFewOfTheHostsMappings) {
  constexpr uint32_t kSize = 0x6000000;
  uint32_t block;
  ASSERT_TRUE(
      HeapAt(0xA0000000)
          .Alloc(kSize, 0, kMemoryAllocationReserveCommit, kMemoryProtectReadWrite, false, &block));
  const uint32_t start = memory.PhysicalAddressOf(block);
  const size_t before = zub::test::CountHostMappings();
  for (uint32_t offset = 0; offset < kSize; offset += 2 * kPage) {
    ASSERT_TRUE(memory.WatchPhysicalRange(start + offset, kPage));
  }
  EXPECT_LT(zub::test::CountHostMappings() - before, 20u);

  EXPECT_TRUE(Write(block + kPage).empty()) << "the pages beside it are watched still";
  EXPECT_EQ(Write(block).size(), 1u);
  answer = {start, kSize};
  for (uint32_t offset = kPage; offset < kSize; offset += 2 * kPage) Write(block + offset);
  EXPECT_LT(zub::test::CountHostMappings() - before, 3000u);
}

// The host allows some 65,000 separate mappings and refuses more.
TEST_F(WriteWatchTest, NoWriteIsMissedWhenTheHostsMappingsRunOut) {
  EXPECT_TRUE(Watch(0, 8 * kPage));
  if (!zub::test::ExhaustHostMappings()) GTEST_SKIP() << "this host has no such limit";

  reports.clear();
  const uint32_t elsewhere = 128 * kPage;
  EXPECT_FALSE(Watch(elsewhere, kPage));
  EXPECT_EQ(reports, (std::vector<Report>{{physical + elsewhere, kPage, true}}));

  answer = {physical + 3 * kPage, kPage};
  EXPECT_EQ(Write(address + 3 * kPage),
            (std::vector<Report>{{3 * kPage, kPage, false}, {0 - physical, 0x20000000, true}}));
  EXPECT_TRUE(Write(address + 4 * kPage).empty());
}

TEST_F(WriteWatchTest, DecommittingReportsWhatWasWatched) {
  Watch(0, 0x10000);
  ASSERT_TRUE(HeapAt(address).Decommit(address, 0x10000));
  EXPECT_EQ(reports, (std::vector<Report>{{physical, 0x10000, true}}));
  EXPECT_EQ(RegionAt(address).state, kMemoryAllocationReserve);
}

}  // namespace
