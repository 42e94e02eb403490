// The guest's memory manager.

#include <gmock/gmock.h>

#include "guest_kernel.h"

namespace zub::test {
namespace {

// The first four go into the type word of an allocation; kLarge is also added to the protection
// word of MmAllocatePhysicalMemoryEx.
constexpr uint32_t kCommit = 0x1000, kReserve = 0x2000, kReset = 0x80000, kLarge = 0x20000000;
constexpr uint32_t kReadOnly = 2, kReadWrite = 4;

// Holds three guest words that the exports read and write through pointers. The guest has to be
// declared first, because the initializers of the words allocate from it.
struct MemoryExports : testing::Test {
  GuestKernel guest;
  const MappedPtr<be_u32> base = guest.New<be_u32>();
  const MappedPtr<be_u32> size = guest.New<be_u32>();
  const MappedPtr<be_u32> old = guest.New<be_u32>();

  // Puts the request into the shared words and returns the status. On success the export has
  // replaced them with the address and size it really used, so a test must copy *base before the
  // next call. Threads that run at the same time need words of their own.
  uint32_t Allocate(uint32_t address, uint32_t bytes, uint32_t type,
                    uint32_t protect = kReadWrite) {
    *base = address;
    *size = bytes;
    return guest.Call("NtAllocateVirtualMemory", base, size, type, protect, 0);
  }
  uint8_t& Byte(uint32_t address) { return *guest.At<uint8_t>(address); }
};

TEST_F(MemoryExports, AllocatesWhereAndHowMuchTheGuestSays) {
  guest.Run([&] {
    EXPECT_EQ(Allocate(0, 1, kReserve | kCommit), 0u);
    EXPECT_LT(*base, 0x40000000u);
    EXPECT_EQ(*size, 0x10000u);
    EXPECT_EQ(Byte(*base), 0);
    // As a signed number this size is -0x1000, and its magnitude counts: 0x1000 bytes, rounded up
    // to one block of 0x10000. The large page flag moves the block to 0x40000000 or above.
    EXPECT_EQ(Allocate(0, 0xFFFFF000, kReserve | kCommit | kLarge), 0u);
    EXPECT_GE(*base, 0x40000000u);
    EXPECT_EQ(*size, 0x10000u);

    // Refused are a type with neither commit nor reserve, one with just an unsupported bit, and a
    // reset combined with a commit.
    for (const uint32_t type : {0u, 0x10000u, kReset | kCommit}) {
      EXPECT_EQ(Allocate(0, 1, type), 0xC000000D) << type;
    }
    EXPECT_EQ(Allocate(0, 0, kCommit), 0xC000000D);
    EXPECT_EQ(Allocate(0x82000000, 1, kCommit), 0xC000000D);
    // A refused call leaves the guest's words as they were.
    EXPECT_EQ(*base, 0x82000000u);
  });
}

TEST_F(MemoryExports, TwoThreadsCommitOnePage) {
  guest.Run([&] {
    ASSERT_EQ(Allocate(0, 0x1000000, kReserve), 0u);
    const uint32_t block = *base;
    // Walks the 1024 steps of 0x4000 bytes in the 16 MB block, committing each and then writing
    // one byte. Both threads do this over the same pages, with their own words for address and
    // length.
    const auto fill = [&](uint32_t offset) {
      const auto place = guest.New<be_u32>();
      const auto length = guest.New<be_u32>();
      for (uint32_t page = block; page < block + 0x1000000; page += 0x4000) {
        *place = page;
        *length = 0x4000;
        EXPECT_EQ(guest.Call("NtAllocateVirtualMemory", place, length, kCommit, kReadWrite, 0), 0u);
        // Each thread has its own offset, so the writes do not collide. If the later commit
        // cleared a page that the other thread had already committed, that thread's 7 would be
        // gone and the sum below would not be 14.
        Byte(page + offset) = 7;
      }
    };
    const auto other = guest.Start([&] { fill(0x3FFF); });
    fill(0x3FFE);
    GuestKernel::Join(other);
    for (uint32_t page = block; page < block + 0x1000000; page += 0x4000) {
      ASSERT_EQ(Byte(page + 0x3FFE) + Byte(page + 0x3FFF), 14) << std::hex << page;
    }
  });
}

// One thread has its interrupts disabled, the other its words on a page that a device keeps a copy
// of.
TEST_F(MemoryExports, TwoThreadsAllocateWithoutWaitingForEachOther) {
  guest.Run([&] {
    const uint32_t page = guest.Call("MmAllocatePhysicalMemory", 0, 0x1000, kReadWrite);
    const auto allocate = [&](auto place, auto length) {
      *place = 0;
      *length = 0x10000;
      // The watch is set again in each round, after the two words are written, so that on the
      // watched page the export's own write of its results is what meets it.
      guest.memory.WatchPhysicalRange(guest.memory.PhysicalAddressOf(page), 0x1000);
      EXPECT_EQ(guest.Call("NtAllocateVirtualMemory", place, length, kReserve, kReadWrite, 0), 0u);
    };
    const auto other = guest.Start([&] {
      for (int i = 0; i < 200; ++i) {
        // Held through the whole allocation, while the main thread allocates with its words on the
        // watched page. If each thread kept what the other needs, the test would hang here.
        const GlobalLock interrupts_disabled = AcquireGlobalMutex();
        allocate(base, size);
      }
    });
    for (int i = 0; i < 200; ++i) allocate(guest.At<be_u32>(page), guest.At<be_u32>(page + 4));
    GuestKernel::Join(other);
  });
}

TEST_F(MemoryExports, CommittingClearsNewPagesAndNoOthers) {
  guest.Run([&] {
    ASSERT_EQ(Allocate(0, 0x10000, kReserve), 0u);
    const uint32_t block = *base;
    ASSERT_EQ(Allocate(block + 0x1000, 0x1000, kCommit), 0u);
    Byte(block + 0x1000) = 7;
    // Covers three pages, of which the middle one is already committed: that one keeps its 7, and
    // the other two are new and start cleared.
    ASSERT_EQ(Allocate(block, 0x3000, kCommit), 0u);
    EXPECT_EQ(Byte(block + 0x1000), 7);
    EXPECT_EQ(Byte(block + 0x2000), 0);

    // Released pages keep their bytes on the host until they are committed again.
    Byte(block) = 5;
    *base = block;
    *size = 0x1000;
    EXPECT_EQ(guest.Call("NtFreeVirtualMemory", base, size, 0x4000, 0), 0u);
    // The first page is new again and has to be cleared although the guest gets it read-only; the
    // second stayed committed and keeps its byte.
    ASSERT_EQ(Allocate(block, 0x2000, kCommit, kReadOnly), 0u);
    EXPECT_EQ(Byte(block), 0);
    EXPECT_EQ(Byte(block + 0x1000), 7);
    EXPECT_EQ(guest.Call("MmQueryAddressProtect", block), kReadOnly);
  });
}

TEST_F(MemoryExports, ProtectionsComeBackInTheGuestsWords) {
  guest.Run([&] {
    ASSERT_EQ(Allocate(0, 0x10000, kReserve | kCommit), 0u);
    const uint32_t block = *base;
    // Starts 0x10 bytes into the block, so the export has to round the address down to the page,
    // as the check of *base shows.
    const auto protect = [&](uint32_t word) {
      *base = block + 0x10;
      *size = 0x1000;
      return guest.Call("NtProtectVirtualMemory", base, size, word, old);
    };
    EXPECT_EQ(protect(kReadOnly), 0u);
    EXPECT_EQ(*old, kReadWrite);
    EXPECT_EQ(*base, block);
    // The old protection is passed by value, so the export may overwrite the word while setting
    // it.
    EXPECT_EQ(protect(*old), 0u);
    EXPECT_EQ(*old, kReadOnly);
    EXPECT_EQ(protect(0x40), 0xC0000045);
    EXPECT_EQ(guest.Call("MmQueryAddressProtect", block), kReadWrite);

    guest.Call("MmSetAddressProtect", block, 0x1000, 6);  // more than one access
    EXPECT_EQ(guest.Call("MmQueryAddressProtect", block), kReadWrite);

    const auto information = guest.New<be_u32>(28);
    EXPECT_EQ(guest.Call("NtQueryVirtualMemory", block + 0x1000, information, 0), 0u);
    // The region starts at the page asked about, not at the block, so its size is 0x10000 - 0x1000
    // = 0xF000. The second word still names the start of the block.
    EXPECT_THAT(std::vector<uint32_t>(information.get(), information.get() + 7),
                testing::ElementsAre(block + 0x1000, block, kReadWrite, 0xF000, kCommit, kReadWrite,
                                     0x20000));
    EXPECT_EQ(guest.Call("NtQueryVirtualMemory", block, information, 3), 0xC000000D);

    *base = 0;
    EXPECT_EQ(guest.Call("NtFreeVirtualMemory", base, size, 0x8000, 0), 0xC00000A0);
    *base = block;
    EXPECT_EQ(guest.Call("NtFreeVirtualMemory", base, size, 0x8000, 0), 0u);
    // A release gives back the whole block and reports its size, although the size word held less.
    EXPECT_EQ(*size, 0x10000u);
    EXPECT_EQ(guest.Call("NtFreeVirtualMemory", base, size, 0x8000, 0), 0xC0000001);
  });
}

TEST_F(MemoryExports, PhysicalMemory) {
  guest.Run([&] {
    const auto allocate = [&](uint32_t bytes, uint32_t protect, uint32_t highest) {
      return guest.Call("MmAllocatePhysicalMemoryEx", 0, bytes, protect, 0, highest, 0);
    };
    const uint32_t small = allocate(0x1001, kReadWrite, 0xFFFFFFFF);
    EXPECT_GE(small, 0xE0000000u);
    EXPECT_EQ(guest.Call("MmQueryAllocationSize", small), 0x2000u);
    // Addresses in the view at 0xE0000000 lie one page off: 0xE0003000 stands for physical 0x4000.
    EXPECT_EQ(guest.Call("MmGetPhysicalAddress", small), small - 0xE0000000 + 0x1000);
    EXPECT_EQ(guest.Call("MmGetPhysicalAddress", 0x10000), 0u);
    const uint32_t large = allocate(1, kReadWrite | kLarge, 0x01FFFFFF);
    EXPECT_GE(large, 0xA0000000u);
    EXPECT_LT(large, 0xA2000000u);
    // Memory is handed out from the top of the permitted range, so a single page ends exactly at
    // the limit 0x0FFFFFFF.
    EXPECT_EQ(guest.Call("MmGetPhysicalAddress", allocate(1, kReadWrite, 0x0FFFFFFF)), 0x0FFFF000u);
    // The last byte of the 64 KB page at 0x09000000 is above the limit, so the block has to end at
    // 0x09000000. Less 0x20000 that is 0x08FE0000, seen through the view at 0xA0000000.
    EXPECT_EQ(allocate(0x20000, kReadWrite | kLarge, 0x0900FFFE), 0xA8FE0000u);
    EXPECT_GE(allocate(1, kReadWrite | 0x80000000, 0xFFFFFFFF), 0xC0000000u);
    EXPECT_EQ(allocate(1, 1, 0xFFFFFFFF), 0u);
    // Rounding this size up to whole pages would overflow 32 bits, and the call has to fail rather
    // than allocate nothing or little.
    EXPECT_EQ(allocate(0xFFFFFFFF, kReadWrite, 0xFFFFFFFF), 0u);
    guest.Call("MmFreePhysicalMemory", 0, small);
    EXPECT_EQ(guest.Call("MmQueryAllocationSize", small), 0u);

    const uint32_t plain = guest.Call("MmAllocatePhysicalMemory", 0, 0x2000, kReadWrite);
    guest.Call("MmSetAddressProtect", plain + 0x1000, 0x1000, 2);
    guest.Call("MmSetAddressProtect", plain, 0x1000, 2 | kReadWrite);  // one of them, or nothing
    EXPECT_EQ(guest.Call("MmQueryAddressProtect", plain), kReadWrite);
    EXPECT_EQ(guest.Call("MmQueryAddressProtect", plain + 0x1000), 2u);

    const auto statistics = guest.New<be_u32>(104);
    // The caller states the size of the structure in its first word, and the call is refused until
    // that is 104.
    EXPECT_EQ(guest.Call("MmQueryStatistics", statistics), 0xC0000023);
    *statistics = 104;
    EXPECT_EQ(guest.Call("MmQueryStatistics", statistics), 0u);
    const be_u32* words = statistics.get();
    EXPECT_EQ(words[1], 0x20000u);
    // The free count is in pages while words[5] is in bytes, hence the division by 4096.
    EXPECT_EQ(words[3], 0x20000 - 0x100 - words[5] / 4096);
    EXPECT_EQ(words[9], 256u);
    EXPECT_EQ(words[25], 0x1FFFFu);
  });
}

TEST_F(MemoryExports, PhysicalMemoryIsTheSameThroughEachOfItsViews) {
  guest.Run([&] {
    const uint32_t block = guest.Call("MmAllocatePhysicalMemory", 0, 0x1000, kReadWrite);
    const uint32_t physical = guest.Call("MmGetPhysicalAddress", block);
    for (const uint32_t view : {0xA0000000, 0xC0000000}) {
      EXPECT_EQ(guest.Call("MmIsAddressValid", view + physical), 1u);
      // The block is one page long, so the page just below it must not be valid.
      EXPECT_EQ(guest.Call("MmIsAddressValid", view + physical - 0x1000), 0u);
    }
    guest.Call("MmFreePhysicalMemory", 0, block);
    EXPECT_EQ(guest.Call("MmIsAddressValid", 0xA0000000 + physical), 0u);
  });
}

TEST_F(MemoryExports, BlocksOfTheKernel) {
  guest.Run([&] {
    const uint32_t block = guest.Call("ExAllocatePoolWithTag", 16, 0x41424344);
    // Small blocks have an 8-byte header, with the tag in its second word, so the address returned
    // is 8 past a multiple of 64. The block of 5000 bytes below is page-aligned instead.
    EXPECT_EQ(block % 64, 8u);
    EXPECT_EQ(*guest.At<be_u32>(block - 8), 0x0000AA00u);
    EXPECT_EQ(*guest.At<be_u32>(block - 4), 0x41424344u);
    guest.Call("ExFreePool", block);
    const uint32_t large = guest.Call("ExAllocatePool", 5000);
    EXPECT_EQ(large % 4096, 0u);
    guest.Call("ExFreePool", large);

    // The result is the upper end of the stack, as stacks grow downwards; deleting takes both
    // ends.
    const uint32_t top = guest.Call("MmCreateKernelStack", 0x4000, 0);
    EXPECT_GE(top, 0x70004000u);
    EXPECT_EQ(guest.Call("MmDeleteKernelStack", top, top - 0x4000), 0u);
    EXPECT_EQ(guest.Call("MmDeleteKernelStack", top, top - 0x4000), 0xC0000001);
    EXPECT_EQ(guest.Call("MmCreateKernelStack", 0xF0000000, 0), 0u);

    EXPECT_EQ(guest.Call("NtAllocateEncryptedMemory", 0, 0x10001, base), 0u);
    const uint32_t encrypted = *base;
    EXPECT_GE(encrypted, 0x8C000000u);
    EXPECT_EQ(guest.Call("MmIsAddressValid", encrypted), 1u);
    // The entry is the index of the 64 KB page counted from 0x80000000, so 0x8C000000 would give
    // 0xC00.
    EXPECT_EQ(guest.Call("KeGetImagePageTableEntry", encrypted), (encrypted - 0x80000000) >> 16);
    EXPECT_EQ(guest.Call("NtFreeEncryptedMemory", 0, base), 0u);
    EXPECT_EQ(guest.Call("MmIsAddressValid", encrypted), 0u);
    EXPECT_EQ(guest.Call("NtAllocateEncryptedMemory", 0, 0x1000001, base), 0xC000000D);
    EXPECT_EQ(guest.Call("MmIsAddressValid", 0x7F000000), 0u);
  });
}

}  // namespace
}  // namespace zub::test
