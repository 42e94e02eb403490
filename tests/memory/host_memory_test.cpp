/*
 * Checks the host memory functions on file mappings and on private memory. Most checks go through
 * ExpectAccess, which compares the access on record with a probe of the page itself, so a change
 * that reaches only one of them is noticed. The mapping tests use two overlapping views of one
 * mapping to tell what belongs to the mapping, such as committed pages and bytes, from what
 * belongs to a view, its protection.
 */
#include "zub/core/host_memory.h"

#include <gtest/gtest.h>

#include <cstring>

#include "page_probe.h"
#include "platform/error.h"
#include "platform/memory.h"

namespace {

using namespace zub::memory;

constexpr size_t kPage = 0x1000;

PageAccess QueryAccess(const void* address) {
  size_t region_size;
  PageAccess access;
  EXPECT_TRUE(HostQueryAccess(address, &region_size, &access));
  return access;
}

size_t QueryRegionSize(const void* address) {
  size_t region_size = 0;
  PageAccess access;
  EXPECT_TRUE(HostQueryAccess(address, &region_size, &access));
  return region_size;
}

// The table that fault handlers read and the host have to agree.
void ExpectAccess(const uint8_t* address, PageAccess access) {
  EXPECT_EQ(QueryAccess(address), access);
  EXPECT_EQ(ProbeAccess(address), access);
}

// The second view starts 0x10000 into the mapping, so first + 0x10000 and second show the same
// bytes.
struct MappingTest : testing::Test {
  ~MappingTest() override {
    // Both views are unmapped before the handle is closed.
    for (uint8_t* view : {first, second}) EXPECT_TRUE(UnmapHostFileView(mapping, view, 0));
    EXPECT_TRUE(CloseHostFileMapping(mapping));
  }

  uint8_t* Map(void* base, uint64_t offset) {
    return static_cast<uint8_t*>(
        MapHostFileView(mapping, base, 0x40000, PageAccess::kReadWrite, offset));
  }

  // Declared before the views because their initializers use it. The size is no multiple of a
  // page, yet the second view, which ends at 0x10000 + 0x40000 = 0x50000, fits, so it is rounded
  // up.
  HANDLE mapping = CreateHostFileMapping("test", 0x4FFFF, PageAccess::kReadWrite, false);
  uint8_t* first = Map(nullptr, 0);
  uint8_t* second = Map(nullptr, 0x10000);
};

TEST_F(MappingTest, CommitBelongsToTheMappingAndProtectionToTheView) {
  ExpectAccess(first + 0x10000, PageAccess::kNone);

  // Committing through one view makes the pages usable in both. The requested read-only access
  // applies to this view alone; the other shows them with the access it was mapped with.
  ASSERT_EQ(HostAllocate(first + 0x10000, 2 * kPage, AllocationKind::kCommit, PageAccess::kRead),
            first + 0x10000);
  ExpectAccess(first + 0x10000, PageAccess::kRead);
  ExpectAccess(second, PageAccess::kReadWrite);
  ExpectAccess(second + 2 * kPage, PageAccess::kNone);
  EXPECT_EQ(QueryRegionSize(second), 2 * kPage);

  // What is committed already keeps its bytes, and the other views their protection.
  std::strcpy(reinterpret_cast<char*>(second), "kept");
  // Gives the second view a protection of its own, which the next commit through the first view
  // must not reset. That commit repeats two pages and adds a third.
  ASSERT_TRUE(HostProtect(second, kPage, PageAccess::kNone));
  ASSERT_TRUE(
      HostAllocate(first + 0x10000, 3 * kPage, AllocationKind::kCommit, PageAccess::kReadWrite));
  EXPECT_STREQ(reinterpret_cast<char*>(first + 0x10000), "kept");
  ExpectAccess(second, PageAccess::kNone);
  ExpectAccess(second + 2 * kPage, PageAccess::kReadWrite);

  // A view that comes later shows the committed pages.
  uint8_t* third = Map(nullptr, 0x10000);
  EXPECT_STREQ(reinterpret_cast<char*>(third), "kept");
  ExpectAccess(third + 3 * kPage, PageAccess::kNone);
  EXPECT_TRUE(UnmapHostFileView(mapping, third, 0));
}

TEST_F(MappingTest, ProtectionCoversWholePagesAndReportsTheFirst) {
  ASSERT_TRUE(HostAllocate(first, 4 * kPage, AllocationKind::kCommit, PageAccess::kReadWrite));
  PageAccess old;
  // One page of bytes, starting one byte into page 1, ends on the first byte of page 2, so both
  // pages change.
  ASSERT_TRUE(HostProtect(first + kPage + 1, kPage, PageAccess::kRead, &old));
  EXPECT_EQ(old, PageAccess::kReadWrite);
  for (size_t page = 0; page < 4; ++page) {
    ExpectAccess(first + page * kPage,
                 page == 1 || page == 2 ? PageAccess::kRead : PageAccess::kReadWrite);
  }
  ASSERT_TRUE(HostProtect(first + kPage, 3 * kPage, PageAccess{2}, &old));
  // The pages had different protections before; the one reported is that of page 1, the first in
  // the range.
  EXPECT_EQ(old, PageAccess::kRead);
  ExpectAccess(first + 3 * kPage, PageAccess::kNone);

  // The fifth page was never committed, so the call fails as a whole and page 3 stays unchanged,
  // although its old access is still reported.
  EXPECT_FALSE(HostProtect(first + 3 * kPage, 2 * kPage, PageAccess::kRead, &old));
  EXPECT_EQ(old, PageAccess::kNone);
  ExpectAccess(first + 3 * kPage, PageAccess::kNone);
}

TEST_F(MappingTest, RefusesWhatWouldTakeMemoryFromOthers) {
  // The address is occupied by the first view, which must not be replaced.
  EXPECT_EQ(Map(first, 0), nullptr);
  EXPECT_EQ(Map(nullptr, 0x20000), nullptr) << "beyond the end";
  EXPECT_EQ(MapHostFileView(mapping, nullptr, kPage, PageAccess::kNone, 0), nullptr);

  ASSERT_TRUE(HostAllocate(first, kPage, AllocationKind::kCommit, PageAccess::kReadWrite));
  first[0] = 7;
  // Views go away by unmapping only; neither release nor decommit may touch them.
  EXPECT_FALSE(HostRelease(first, 0, DeallocationKind::kRelease));
  EXPECT_FALSE(HostRelease(first, kPage, DeallocationKind::kDecommit));
  EXPECT_EQ(HostAllocate(first, kPage, AllocationKind::kReserve, PageAccess::kNone), nullptr);
  EXPECT_EQ(HostAllocate(first, kPage, AllocationKind{0}, PageAccess::kReadWrite), nullptr);
  // 0x3F000 + 0x2000 reaches one page beyond the view's 0x40000 bytes.
  EXPECT_EQ(HostAllocate(first + 0x3F000, 2 * kPage, AllocationKind::kCommit, PageAccess::kRead),
            nullptr);
  // None of the refused calls may have altered the page on the way.
  EXPECT_EQ(first[0], 7);
}

TEST(PrivateMemory, IsReservedCommittedAndFreed) {
  auto* memory = static_cast<uint8_t*>(
      HostAllocate(nullptr, 0x20000, AllocationKind::kReserve, PageAccess::kNone));
  ASSERT_NE(memory, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % HostAllocationGranularity(), 0u);
  // Reserved pages have to be committed before they can be protected.
  EXPECT_FALSE(HostProtect(memory, kPage, PageAccess::kRead));

  ASSERT_TRUE(HostAllocate(memory, 2 * kPage, AllocationKind::kCommit, PageAccess::kReadWrite));
  memory[kPage] = 7;
  EXPECT_TRUE(HostRelease(memory + kPage, kPage, DeallocationKind::kDecommit));
  ExpectAccess(memory, PageAccess::kReadWrite);
  ExpectAccess(memory + kPage, PageAccess::kNone);
  // A length of one byte commits the whole page. Decommitting discarded the 7, so the page comes
  // back as zeros.
  ASSERT_TRUE(HostAllocate(memory + kPage, 1, AllocationKind::kCommit, PageAccess::kReadWrite));
  EXPECT_EQ(memory[kPage], 0);

  // A release needs the address that the reservation started at.
  EXPECT_FALSE(HostRelease(memory + kPage, 0, DeallocationKind::kRelease));
  EXPECT_TRUE(HostRelease(memory, 0, DeallocationKind::kRelease));
  EXPECT_FALSE(HostRelease(memory, 0, DeallocationKind::kRelease));
  // Once released, the same address is free to be asked for again.
  EXPECT_EQ(HostAllocate(memory, kPage, AllocationKind::kReserveCommit, PageAccess::kRead), memory);
  EXPECT_TRUE(HostRelease(memory, 0, DeallocationKind::kRelease));
}

// The host allows some 65,000 separate mappings and refuses more.
TEST(PrivateMemory, SurvivesTheHostsLimitOfMappings) {
  constexpr size_t kPages = 0x20000;
  auto* memory = static_cast<uint8_t*>(HostAllocate(
      nullptr, kPages * kPage, AllocationKind::kReserveCommit, PageAccess::kReadWrite));
  ASSERT_NE(memory, nullptr);
  // Changing every second page keeps neighbours different, so the host cannot merge them and each
  // step costs further mappings.
  size_t page = 1;
  while (page < kPages && HostProtect(memory + page * kPage, kPage, PageAccess::kRead)) page += 2;
  if (page >= kPages) GTEST_SKIP() << "this host has no such limit";
  EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_MEMORY);

  // The last success must have held, and the page whose change was refused must keep its old
  // access both on record and on the host.
  ExpectAccess(memory + (page - 2) * kPage, PageAccess::kRead);
  ExpectAccess(memory + page * kPage, PageAccess::kReadWrite);
#ifdef __SANITIZE_ADDRESS__
  // A release makes the sanitizer map its shadow anew, for which there has to be room.
  ASSERT_TRUE(HostProtect(memory, kPages * kPage, PageAccess::kReadWrite));
#endif
  EXPECT_TRUE(HostRelease(memory, 0, DeallocationKind::kRelease));
}

}  // namespace
