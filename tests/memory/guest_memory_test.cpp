/*
 * Checks the guest memory through its heaps and through the pointers that TranslateVirtual
 * returns. Tests reserve, commit, protect and release pages at fixed guest addresses, then compare
 * what the heap reports with the bytes seen on the host. Several heaps are views of one physical
 * memory, so an allocation in one must also show in the physical heap and block the others. Each
 * test starts from a new memory, which makes the exact addresses predictable, but within a test
 * the steps build on each other.
 */
#include <cstring>
#include <string>
#include <vector>

#include "captured_log.h"
#include "guest_memory_fixture.h"
#include "zub/core/endian.h"
#include "zub/core/host_memory.h"

namespace {

using namespace zub::memory;

constexpr uint32_t kReserve = kMemoryAllocationReserve;
constexpr uint32_t kCommit = kMemoryAllocationCommit;
constexpr uint32_t kBoth = kMemoryAllocationReserveCommit;
constexpr uint32_t kReadWrite = kMemoryProtectReadWrite;

TEST_F(GuestMemoryTest, StartsWithTheSystemsOwnRegions) {
  struct Region {
    uint32_t address;
    uint32_t size;
    uint32_t state;
    uint32_t protect;
  };
  // The third region is only reserved. It starts at 0xBFCB0000, physical 0x1FCB0000, and this is
  // why later allocations from the physical views end just below that point.
  for (const Region& region : {Region{0x00000000, 0x10000, kBoth, kMemoryProtectNone},
                               {0x80000000, 0x40000, kBoth, kReadWrite},
                               {0xBFCB0000, 0x340000, kReserve, kMemoryProtectNone},
                               {0xC0000000, 0x1000000, kBoth, kReadWrite}}) {
    const HeapRegionInfo info = RegionAt(region.address);
    EXPECT_EQ(info.allocation_base, region.address);
    EXPECT_EQ(info.allocation_size, region.size);
    EXPECT_EQ(info.region_size, region.size);
    EXPECT_EQ(info.state, region.state);
    EXPECT_EQ(info.protect, region.protect);
  }
  uint32_t size;
  EXPECT_TRUE(memory.GetPhysicalHeap()->QuerySize(0x1FFF0000, &size));
  EXPECT_EQ(size, 0x10000u);
  EXPECT_EQ(zub::LoadBig<uint32_t>(memory.TranslateVirtual(0x8000001C)), 0x2A6E3F38u);
  EXPECT_EQ(Memory::Active(), &memory);
}

TEST_F(GuestMemoryTest, TranslatesAddresses) {
  struct Case {
    uint32_t address;
    uint64_t host_offset;
    uint32_t physical;
    uint32_t heap_base;  // 1 where there is none
  };
  // The view at 0xE0000000 is shifted by one 4 KB page: its first address is host offset
  // 0xE0001000 and physical 0x1000. The last row lies past the end of that heap, so it has no
  // physical address, yet its host address is still shifted.
  for (const Case& expected : {Case{0x3FFFFFFF, 0x3FFFFFFF, UINT32_MAX, 0x00000000},
                               {0x7EFFFFFF, 0x7EFFFFFF, UINT32_MAX, 0x40000000},
                               {0x7F000000, 0x7F000000, UINT32_MAX, 1},
                               {0x7FFFFFFF, 0x7FFFFFFF, UINT32_MAX, 1},
                               {0x82000000, 0x82000000, UINT32_MAX, 0x80000000},
                               {0x90000000, 0x90000000, UINT32_MAX, 0x90000000},
                               {0xA0001234, 0xA0001234, 0x00001234, 0xA0000000},
                               {0xDFFFFFFF, 0xDFFFFFFF, 0x1FFFFFFF, 0xC0000000},
                               {0xE0000000, 0xE0001000, 0x00001000, 0xE0000000},
                               {0xFFCFFFFF, 0xFFD00FFF, 0x1FD00FFF, 0xE0000000},
                               {0xFFD00000, 0xFFD01000, UINT32_MAX, 1}}) {
    SCOPED_TRACE(expected.address);
    const uint8_t* host = memory.virtual_membase() + expected.host_offset;
    EXPECT_EQ(memory.HostAddressOf(expected.address), host);
    EXPECT_EQ(memory.PhysicalAddressOf(expected.address), expected.physical);
    const BaseHeap* heap = memory.HeapForAddress(expected.address);
    // A heap base of 0 is valid, so 1 stands for no heap; no heap can start at an odd address.
    EXPECT_EQ(heap ? heap->heap_base() : 1, expected.heap_base);
    // The way back from host to guest is only expected to work for addresses that belong to a
    // heap.
    if (!heap) continue;
    EXPECT_EQ(memory.GuestAddressOf(host), expected.address);
  }
  // Guest null becomes host null, not the start of the mapping, although 0 lies in a heap.
  EXPECT_EQ(memory.HostAddressOf(0), nullptr);
}

TEST_F(GuestMemoryTest, ViewsShowTheSameBytes) {
  *memory.TranslateVirtual(0x80001000) = 1;
  // A byte written through one address has to be readable through the other without any copy.
  EXPECT_EQ(*memory.TranslateVirtual(0x90001000), 1);
  *memory.TranslateVirtual(0xA0010000) = 2;
  EXPECT_EQ(*memory.TranslateVirtual(0xC0010000), 2);
  // With the shift of one page, 0xE000F000 is physical 0xF000 + 0x1000 = 0x10000, the same byte as
  // 0xA0010000.
  EXPECT_EQ(*memory.TranslateVirtual(0xE000F000), 2);
  EXPECT_EQ(*memory.TranslateVirtual(0x7F010000), 2);
  EXPECT_EQ(*memory.HostAddressOfPhysical(0x10000), 2);
}

// Rows pair a request with the address an ordinary caller gets and the one the kernel gets.
// Physical views hand out their highest free pages even when top_down is false.
TEST_F(GuestMemoryTest, AllocationsComeFromTheirEnds) {
  struct Case {
    uint32_t heap;
    uint32_t size;
    uint32_t alignment;
    bool top_down;
    uint32_t expected;
    uint32_t expected_for_kernel;
  };
  // Size 0 still gives an allocation that can be released. In the third row 0x3000 bytes at
  // 0x30000000 would pass the ordinary limit, so the search steps down by the alignment to
  // 0x2FFF8000. In the last row alignment applies to the physical address: guest 0xFFC9F000 is
  // physical 0x1FC9F000 + 0x1000 = 0x1FCA0000.
  for (const Case& request : {Case{0x00000000, 0, 0, false, 0x00010000, 0x30000000},
                              {0x00000000, 0x1000, 0, true, 0x30000000, 0x3FFFF000},
                              {0x00000000, 0x3000, 0x8000, true, 0x2FFF8000, 0x3FFF8000},
                              {0x40000000, 0x10000, 0, false, 0x40000000, 0x6F000000},
                              {0x40000000, 0x10000, 0, true, 0x70000000, 0x7EFF0000},
                              {0x90000000, 0x1000, 0x20000, true, 0x9FFE0000, 0x9FFE0000},
                              {0xA0000000, 1, 0, false, 0xBFCA0000, 0xBFCA0000},
                              {0xC0000000, 1, 0, false, 0xDE000000, 0xDE000000},
                              {0xE0000000, 1, 0, false, 0xFFCAE000, 0xFFCAE000},
                              {0xE0000000, 1, 0x10000, false, 0xFFC9F000, 0xFFC9F000}}) {
    BaseHeap& heap = HeapAt(request.heap);
    SCOPED_TRACE(testing::Message() << std::hex << request.heap << " size " << request.size
                                    << " alignment " << request.alignment);
    uint32_t address;
    EXPECT_TRUE(
        heap.Alloc(request.size, request.alignment, kBoth, kReadWrite, request.top_down, &address));
    EXPECT_EQ(address, request.expected);
    // Without this release the kernel's request and the following rows would find the page taken
    // and get other addresses.
    EXPECT_TRUE(heap.Release(address));
    EXPECT_TRUE(heap.AllocForKernel(request.size, request.alignment, kBoth, kReadWrite,
                                    request.top_down, &address));
    EXPECT_EQ(address, request.expected_for_kernel);
    EXPECT_TRUE(heap.Release(address));
    // The heap keeps a running count of free pages; counting them anew shows whether an allocation
    // and its release changed it by the same amount.
    EXPECT_EQ(heap.unreserved_page_count(), heap.CountUnreservedPages());
  }
}

TEST_F(GuestMemoryTest, SearchesPassWhatIsInTheWay) {
  BaseHeap& heap = HeapAt(0);
  // One reserved page, the fourth of the sixteen in the searched window, is the obstacle. It
  // leaves three free pages below it and twelve above.
  ASSERT_TRUE(heap.AllocFixed(0x20003000, 0x1000, 0, kReserve, 0));
  struct Case {
    uint32_t pages;
    uint32_t alignment;
    bool top_down;
    uint32_t expected;
  };
  // Four pages do not fit below the obstacle, so the search goes on at 0x20004000, or at
  // 0x20008000 when aligned to 0x8000. Thirteen pages exceed the twelve above it. Three pages from
  // the top would start at 0x2000D000, which is not a multiple of 0x2000, so 0x2000C000 is taken.
  for (const Case& request : {Case{3, 0x1000, false, 0x20000000},
                              {4, 0x1000, false, 0x20004000},
                              {4, 0x8000, false, 0x20008000},
                              {4, 0x1000, true, 0x2000C000},
                              {13, 0x1000, true, 0},
                              {3, 0x2000, true, 0x2000C000},
                              {17, 0x1000, false, 0}}) {
    SCOPED_TRACE(request.pages);
    uint32_t address;
    const bool found = heap.AllocRange(0x20000000, 0x2000FFFF, request.pages * 0x1000,
                                       request.alignment, kReserve, 0, request.top_down, &address);
    EXPECT_EQ(found, request.expected != 0);
    // A failed search has to store 0, not leave the address of the previous round.
    EXPECT_EQ(address, request.expected);
    if (found) heap.Release(address);
  }
  uint32_t address;
  // The range ends before it starts, so even a single byte must be refused.
  EXPECT_FALSE(heap.AllocRange(0x20000000, 0x10000000, 1, 0, kReserve, 0, false, &address));
  // Rounding this size up to whole pages overflows 32 bits; it must fail and not become a tiny
  // allocation.
  EXPECT_FALSE(heap.Alloc(UINT32_MAX, 0, kReserve, 0, false, &address));
}

TEST_F(GuestMemoryTest, RegionsAreCommittedProtectedAndReleasedWhole) {
  constexpr uint32_t kBase = 0x10000000;
  BaseHeap& heap = HeapAt(kBase);
  ASSERT_TRUE(heap.AllocFixed(kBase, 0x4000, 0, kReserve, kMemoryProtectRead));
  // The range takes in the region's last page and one free page. One reserved page is enough to
  // refuse a plain reservation.
  EXPECT_FALSE(heap.AllocFixed(kBase + 0x3000, 0x2000, 0, kReserve, 0));
  EXPECT_FALSE(heap.AllocFixed(kBase + 0x800, 0x1000, 0, kBoth, 0));
  uint32_t old_protect;
  EXPECT_FALSE(heap.Protect(kBase, 0x4000, kReadWrite, &old_protect)) << "not committed";

  // Commits the middle two of the four reserved pages, leaving the first and last only reserved.
  ASSERT_TRUE(heap.AllocFixed(kBase + 0x1000, 0x2000, 0, kCommit, kReadWrite));
  HeapRegionInfo info = RegionAt(kBase + 0x1800);
  // The queried address comes back unrounded, while region_size counts the whole run of like
  // pages: pages one and two, 0x2000 bytes, although the query starts 0x800 into the first of
  // them.
  EXPECT_EQ(info.base_address, kBase + 0x1800);
  EXPECT_EQ(info.allocation_base, kBase);
  EXPECT_EQ(info.allocation_size, 0x4000u);
  EXPECT_EQ(info.region_size, 0x2000u);
  EXPECT_EQ(info.state, kBoth);

  std::memset(memory.TranslateVirtual(kBase + 0x1000), 7, 0x2000);
  // Two bytes that straddle a page boundary change both pages, so the next query finds the whole
  // committed range read-only.
  EXPECT_TRUE(heap.Protect(kBase + 0x1FFF, 2, kMemoryProtectRead, &old_protect));
  EXPECT_EQ(old_protect, kReadWrite);
  EXPECT_EQ(heap.QueryRangeAccess(kBase + 0x1000, kBase + 0x2FFF), PageAccess::kRead);
  // A range has no more access than its weakest page, here the first one.
  EXPECT_EQ(heap.QueryRangeAccess(kBase, kBase + 0x1FFF), PageAccess::kNone) << "only reserved";
  // Start plus size wraps past the end of the address space, so the range has to be refused.
  EXPECT_FALSE(heap.Protect(kBase + 0x2000, UINT32_MAX, kReadWrite));

  uint32_t size;
  EXPECT_FALSE(heap.Release(kBase + 0x1000, &size)) << "not the region's start";
  // The region at 0 is one the system set up itself, and it cannot be given back even by its right
  // start.
  EXPECT_FALSE(HeapAt(0).Release(0));
  EXPECT_TRUE(heap.Release(kBase, &size));
  EXPECT_EQ(size, 0x4000u);
  // The first release removed the region, so a second one finds nothing to release.
  EXPECT_FALSE(heap.Release(kBase));

  // Memory that comes back still holds its bytes.
  ASSERT_TRUE(heap.AllocFixed(kBase + 0x1000, 0x1000, 0, kCommit, kReadWrite));
  // The commit above had no earlier reservation and still succeeded. The 7 was written before the
  // release, so neither step clears pages.
  EXPECT_EQ(*memory.TranslateVirtual(kBase + 0x1000), 7);
  info = RegionAt(kBase);
  // A free page reports zero for state and base. Its region_size reaches up to the next page in
  // use, here one page further on.
  EXPECT_EQ(info.state, 0u);
  EXPECT_EQ(info.allocation_base, 0u);
  EXPECT_EQ(info.region_size, 0x1000u);
}

// Laying 0x2000 bytes over the middle of 0x5000 cuts the old region in two, and each remaining
// piece must be releasable by its own start with its own size.
TEST_F(GuestMemoryTest, ARegionLaidOverAnotherLeavesItsEnds) {
  constexpr uint32_t kBase = 0x10000000;
  BaseHeap& heap = HeapAt(kBase);
  ASSERT_TRUE(heap.AllocFixed(kBase, 0x5000, 0, kBoth, kReadWrite));
  ASSERT_TRUE(heap.AllocFixed(kBase + 0x1000, 0x2000, 0, kBoth, kReadWrite));
  // The pieces are the head of 0x1000, the new region of 0x2000 and the tail of 0x5000 - 0x3000 =
  // 0x2000 bytes.
  for (const auto& [address, size] :
       {std::pair{kBase, 0x1000u}, {kBase + 0x1000, 0x2000u}, {kBase + 0x3000, 0x2000u}}) {
    uint32_t released = 0;
    EXPECT_TRUE(heap.Release(address, &released));
    EXPECT_EQ(released, size);
  }
  // The overlaid pages were reserved twice but released once; counting them twice would leave the
  // running count too low.
  EXPECT_EQ(heap.unreserved_page_count(), heap.CountUnreservedPages());
}

TEST_F(GuestMemoryTest, PhysicalMemoryIsSharedByItsViews) {
  BaseHeap& large = HeapAt(0xA0000000);
  BaseHeap& small = HeapAt(0xE0000000);
  uint32_t first, second, third;
  ASSERT_TRUE(small.Alloc(0x1000, 0, kBoth, kReadWrite, false, &first));
  ASSERT_TRUE(small.Alloc(0x1000, 0, kBoth, kReadWrite, false, &second));
  // The highest multiple of 0x40000 below the pages already taken is physical 0x1FC80000, which
  // this view shows at 0xBFC80000.
  ASSERT_TRUE(large.Alloc(0x10000, 0x40000, kBoth, kReadWrite, false, &third));
  EXPECT_EQ(second, first - 0x1000);
  EXPECT_EQ(third, 0xBFC80000u);
  // The subtraction undoes the shift of this view, so the address names the same physical page
  // that the other view now holds.
  EXPECT_FALSE(small.AllocFixed(0xE0000000 + 0x1FC80000 - 0x1000, 0x1000, 0, kReserve, 0));

  uint32_t size;
  // Protection is taken away first, so that the read after the release shows that access has been
  // restored; otherwise it would fault.
  EXPECT_TRUE(large.Protect(third, 0x10000, kMemoryProtectNone));
  EXPECT_TRUE(large.Release(third, &size));
  EXPECT_EQ(size, 0x10000u);
  EXPECT_EQ(*memory.TranslateVirtual<volatile uint8_t>(third), 0) << "it may be another view's now";
  EXPECT_TRUE(memory.GetPhysicalHeap()->QuerySize(0x1FC80000, &size));
  // The query succeeds for free memory too and reports a size of 0, which shows that the view's
  // release reached the physical heap.
  EXPECT_EQ(size, 0u);

  // Memory of the other view: this one's own pages stay.
  ASSERT_TRUE(small.AllocFixed(0xE0000000, 0x1000, 0, kBoth, kReadWrite));
  ASSERT_TRUE(large.AllocFixed(third, 0x10000, 0, kBoth, kReadWrite));
  // This view never allocated the page, so it must refuse the release and leave its own first page
  // as it was.
  EXPECT_FALSE(small.Release(0xE0000000 + 0x1FC80000 - 0x1000));
  EXPECT_EQ(RegionAt(0xE0000000).state, kBoth);
  // Committing again what the view already holds must work, although those physical pages are no
  // longer free.
  ASSERT_TRUE(large.AllocFixed(third, 0x10000, 0, kCommit, kReadWrite));
  ASSERT_TRUE(large.Release(third));

  // When the view cannot take the pages, physical memory gets them back.
  ASSERT_TRUE(large.AllocFixed(third, 0x10000, 0, kReserve, 0));
  // Releasing behind the view's back makes the two disagree: physical memory is free while the
  // view still has the region. The next reservation can therefore get physical pages but not the
  // view's.
  ASSERT_TRUE(memory.GetPhysicalHeap()->Release(0x1FC80000));
  EXPECT_FALSE(large.AllocFixed(third, 0x10000, 0, kReserve, 0));
  EXPECT_TRUE(memory.GetPhysicalHeap()->QuerySize(0x1FC80000, &size));
  // Pages taken for the failed reservation must have been returned, or the size here would be
  // 0x10000.
  EXPECT_EQ(size, 0u);
}

TEST_F(GuestMemoryTest, ServesTheKernel) {
  const uint32_t address = memory.AllocKernelMemory(0x20, 0x1000);
  EXPECT_EQ(address, 0x30000000u);
  // Leaves non-zero bytes behind. Heaps do not clear released pages, so the zero read after the
  // second allocation has to come from AllocKernelMemory itself.
  memory.FillGuest(address, 0x20, 0xBE);
  memory.FreeKernelMemory(address);
  EXPECT_EQ(memory.AllocKernelMemory(0x20), address);
  EXPECT_EQ(*memory.TranslateVirtual(address + 0x1F), 0);
  EXPECT_GE(memory.AllocKernelMemory(0x20, 0x20, kKernelMemoryPhysical), 0xE0000000u);
  // Freeing address 0 has to be accepted without effect.
  memory.FreeKernelMemory(0);

  zub::StoreBig<uint64_t>(memory.TranslateVirtual(address + 0x14), 0x0102030405060708);
  // The guest value is stored as bytes 01 to 08. Read as little-endian host words these are
  // 0x04030201 and 0x08070605, so the search compares raw memory without swapping.
  const uint32_t words[] = {0x04030201, 0x08070605};
  // The end is exclusive and the whole pattern must lie before it: 0x14 + 8 = 0x1C just fits,
  // while an end of 0x18 leaves room for one word only.
  EXPECT_EQ(memory.SearchAligned(address, address + 0x1C, words, 2), address + 0x14);
  EXPECT_EQ(memory.SearchAligned(address, address + 0x18, words, 2), 0u);
  // An empty pattern counts as not found, not as a match at the start.
  EXPECT_EQ(memory.SearchAligned(address, address + 0x1C, words, 0), 0u);
}

TEST_F(GuestMemoryTest, FunctionTablesCoverTheCodeAndItsThunks) {
  constexpr uint32_t kCode = 0x820C0000;
  constexpr uint32_t kSize = 0x4ACC08;
  const RecompiledFunction function = [](PPCContext&, uint8_t*) {};
  // No table exists yet, so there is nowhere to store the entry.
  EXPECT_FALSE(memory.SetFunctionTableEntry(kCode, function));
  // The table lies at 0x82000000 + 0x02360000 = 0x84360000.
  ASSERT_TRUE(memory.InitializeFunctionTable(kCode, kSize, 0x82000000, 0x02360000));
  EXPECT_TRUE(memory.SetFunctionTableEntry(kCode + 8, function));
  // The table reaches 0x10000 bytes beyond the code, so 0xFFFC is the last slot for a four-byte
  // instruction and 0x10000 is already outside.
  EXPECT_TRUE(memory.SetFunctionTableEntry(kCode + kSize + 0xFFFC, function));
  EXPECT_FALSE(memory.SetFunctionTableEntry(kCode + kSize + 0x10000, function));
  EXPECT_FALSE(memory.SetFunctionTableEntry(kCode - 4, function));
  // Each four-byte instruction has an eight-byte pointer, so code offset 8 is found at table
  // offset 0x10. The next slot, for offset 0xC, was never set and is null.
  EXPECT_EQ(*memory.TranslateVirtual<RecompiledFunction>(0x84360010), function);
  EXPECT_EQ(*memory.TranslateVirtual<RecompiledFunction>(0x84360018), nullptr);

  EXPECT_FALSE(memory.InitializeFunctionTable(kCode, kSize, 0x82000000, 0x02368000)) << "unaligned";
  // A table is found by the exact start of its code, not by an address inside it.
  EXPECT_FALSE(memory.DestroyFunctionTable(kCode + 4));
  EXPECT_TRUE(memory.DestroyFunctionTable(kCode));
  EXPECT_FALSE(memory.HasFunctionTables());
  // Destroying the table also gives its guest pages back.
  EXPECT_EQ(RegionAt(0x84360000).state, 0u);
}

TEST_F(GuestMemoryTest, SnapshotsHoldPageWordsAndBytes) {
  BaseHeap& heap = HeapAt(0x90000000);
  ASSERT_TRUE(heap.AllocFixed(0x90000000, 0x2000, 0, kBoth, kReadWrite));
  ASSERT_TRUE(heap.Protect(0x90001000, 0x1000, kMemoryProtectRead));
  std::vector<uint8_t> snapshot(0x4000000);
  zub::stream::ByteStream heap_stream(snapshot.data(), snapshot.size());
  ASSERT_TRUE(heap.Save(&heap_stream));
  // There is one 8-byte word for each of the heap's 0x10000 pages, and the bytes of the two
  // committed pages in between.
  EXPECT_EQ(heap_stream.offset(), 0x10000u * 8 + 0x2000);
  uint64_t words[3];
  // A committed page takes 8 + 0x1000 bytes, so the first three words are 0x1008 apart. The second
  // differs from the first by the protection set above.
  for (int i = 0; i < 3; ++i) std::memcpy(&words[i], &snapshot[i * 0x1008], 8);
  EXPECT_EQ(words[0], 0x3330000200000000u);
  EXPECT_EQ(words[1], 0x3130000200000000u);
  EXPECT_EQ(words[2], 0u);
  EXPECT_EQ(std::memcmp(&snapshot[8], memory.TranslateVirtual(0x90000000), 0x1000), 0);

  zub::stream::ByteStream saved(snapshot.data(), snapshot.size());
  *memory.TranslateVirtual(0xC0001000) = 7;
  ASSERT_TRUE(memory.Save(&saved));
  *memory.TranslateVirtual(0xC0001000) = 8;
  // Besides the changed byte, the restore now has to bring back a whole region with the protection
  // of each page.
  ASSERT_TRUE(heap.Release(0x90000000));
  zub::stream::ByteStream restored(snapshot.data(), saved.offset());
  ASSERT_TRUE(memory.Restore(&restored));
  EXPECT_EQ(*memory.TranslateVirtual(0xC0001000), 7);
  EXPECT_EQ(RegionAt(0x90001000).protect, kMemoryProtectRead);
  // The heap has 0x10000 pages and two are in use again; the count must be restored along with the
  // pages.
  EXPECT_EQ(heap.unreserved_page_count(), 0xFFFEu);

  // The data ends long before the state is complete, and the restore has to report that.
  zub::stream::ByteStream cut(snapshot.data(), 0x1000);
  EXPECT_FALSE(memory.Restore(&cut));
}

TEST_F(GuestMemoryTest, ItsMapIsLoggedRegionByRegion) {
  zub::test::CapturedLog log;
  ASSERT_TRUE(
      HeapAt(0x40000000)
          .AllocFixed(0x40020000, 0x30000, 0, kMemoryAllocationReserveCommit, kMemoryProtectRead));
  memory.DumpMap();
  // One heading is expected for each heap.
  EXPECT_EQ(log.Count("Heap: "), 8u);
  // Free runs are listed too. Pages here are 64 KB, so the gap before the region is 2 * 65536 =
  // 131072 bytes.
  EXPECT_EQ(log.Count("40000000-40020000      2p     131072b unreserved"), 1u);
  EXPECT_EQ(log.Count("40020000-40050000      3p     196608b COM R "), 1u);

  // Clearing the tables drops regions without a release for each.
  memory.ClearVirtualPageTables();
  EXPECT_EQ(RegionAt(0x40020000).state, 0u);
}

}  // namespace
