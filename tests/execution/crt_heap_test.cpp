/*
 * Exercises the heap that serves the guest's allocations inside emulated memory. Addresses are
 * guest addresses, and the tests turn them into host pointers to look at headers and contents.
 * They cover the header before a block, growth by segments, reallocation, a long random run that
 * checks for overlaps, and finally the functions the guest itself calls, which work on one global
 * heap.
 */
#include "zub/kernel/crt_heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "guest_program.h"

namespace zub::kernel::crt {
namespace {

constexpr uint32_t kMegabyte = 0x100000;

class CrtHeapTest : public testing::Test {
 protected:
  CrtHeapTest() { EXPECT_TRUE(memory_.Initialize()); }

  uint8_t* Bytes(uint32_t address) { return memory_.TranslateVirtual(address); }

  // Declared before the heap, so that it is destroyed after it.
  memory::Memory memory_;
  ZubHeap heap_;
};

TEST_F(CrtHeapTest, BlocksStandBehindTheirSize) {
  // A refused Init leaves the heap in a state where it can be tried again.
  EXPECT_FALSE(heap_.Init(kMegabyte, nullptr));
  ASSERT_TRUE(heap_.Init(kMegabyte, &memory_));
  // One megabyte was asked for, yet the capacity is just short of four: 0x3F0000 to 0x3FFFFF.
  EXPECT_EQ(heap_.GetStats().capacity >> 16, 0x3Fu);

  const uint32_t block = heap_.Alloc(100, true);
  EXPECT_EQ(block % 16, 0u);
  EXPECT_EQ(std::count(Bytes(block), Bytes(block) + 100, 0), 100);
  // The 16 bytes before a block are two host words, first the size asked for, not a rounded one,
  // and then 0.
  EXPECT_EQ(reinterpret_cast<uint64_t*>(Bytes(block))[-2], 100u);
  EXPECT_EQ(reinterpret_cast<uint64_t*>(Bytes(block))[-1], 0u);
  EXPECT_EQ(heap_.Size(block), 100u);
  // A request for nothing yields a block of one byte.
  EXPECT_EQ(heap_.Size(heap_.Alloc(0, false)), 1u);

  // Only addresses of living blocks count.
  EXPECT_TRUE(heap_.Contains(block + 16));
  heap_.Free(block + 16);
  EXPECT_EQ(heap_.Size(block + 16), 0xFFFFFFFF);
  EXPECT_EQ(heap_.Size(0x1000), 0xFFFFFFFF);
  heap_.Free(0);
  heap_.Free(block);
  EXPECT_EQ(heap_.Size(block), 0xFFFFFFFF);
  const uint64_t allocated = heap_.GetStats().allocated;
  // Freeing a second time must not lower the count again.
  heap_.Free(block);
  EXPECT_EQ(heap_.GetStats().allocated, allocated);
}

TEST_F(CrtHeapTest, GrowsByWholeSegments) {
  ASSERT_TRUE(heap_.Init(16 * kMegabyte, &memory_));
  // 17 megabytes do not fit into the first segment and bring a new one of 64. The larger request
  // gets a segment of its own size plus 32 bytes. In both cases 16 bytes of the segment are not
  // counted as capacity.
  const struct {
    uint32_t request;
    uint64_t capacity;
  } steps[] = {{17 * kMegabyte, 64 * kMegabyte}, {0x12C00000, 0x12C00020}};
  for (const auto& step : steps) {
    const uint64_t before = heap_.GetStats().capacity;
    EXPECT_NE(heap_.Alloc(step.request, false), 0u);
    EXPECT_EQ(heap_.GetStats().capacity - before, step.capacity - 16);
  }
  // The first three come so close to 2^32 that adding a header and rounding up would wrap to a
  // small number. The last does not wrap but is more than can be had.
  for (const uint32_t size : {0xFFFFFFFFu, 0xFFFFFFF0u, 0xFFFFFFD1u, 0x3F000000u}) {
    EXPECT_EQ(heap_.Alloc(size, false), 0u) << size;
  }
  EXPECT_GE(heap_.GetStats().oom_count, 4u);
}

TEST_F(CrtHeapTest, ReallocationKeepsTheContents) {
  ASSERT_TRUE(heap_.Init(4 * kMegabyte, &memory_));
  // Reallocating address 0 allocates.
  uint32_t block = heap_.Realloc(0, 32, true);
  std::fill_n(Bytes(block), 32, 0x5A);
  heap_.Free(heap_.Alloc(5000, false));
  // In place, moved, and into a new segment.
  for (const uint32_t size : {64u, 3 * kMegabyte, 5 * kMegabyte}) {
    const uint32_t old_size = heap_.Size(block);
    // The part that came as zeros in the round before is filled too, so the next step must carry
    // over the entire old block and clear just what is new.
    std::fill_n(Bytes(block) + 32, old_size - 32, 0x5A);
    block = heap_.Realloc(block, size, true);
    ASSERT_NE(block, 0u);
    EXPECT_EQ(heap_.Size(block), size);
    EXPECT_EQ(std::count(Bytes(block), Bytes(block) + old_size, 0x5A), old_size);
    EXPECT_EQ(std::count(Bytes(block) + old_size, Bytes(block) + size, 0), size - old_size);
  }
  // A failed reallocation leaves the old block alive with its size.
  EXPECT_EQ(heap_.Realloc(block, 0xFFFFFFF8, false), 0u);
  EXPECT_EQ(heap_.Size(block), 5 * kMegabyte);
  // Size 0 does not free the block here but shrinks it to one byte.
  EXPECT_EQ(heap_.Size(heap_.Realloc(block, 0, false)), 1u);
}

TEST_F(CrtHeapTest, BlocksNeverOverlapAndAllMemoryComesBack) {
  ASSERT_TRUE(heap_.Init(4 * kMegabyte, &memory_));
  std::mt19937 random(1);
  std::map<uint32_t, uint32_t> blocks;
  const auto fill = [&](uint32_t address, uint32_t size) {
    // Blocks start at multiples of 16, so neighbours get different patterns, and a block that runs
    // into another spoils its bytes.
    std::fill_n(Bytes(address), size, static_cast<uint8_t>(address >> 4));
    blocks[address] = size;
  };
  const auto take = [&] {
    // Picks a random block, checks its pattern and forgets it. Freeing or reallocating is left to
    // the caller.
    const auto block = std::next(blocks.begin(), random() % blocks.size());
    const auto [address, size] = *block;
    EXPECT_EQ(std::count(Bytes(address), Bytes(address) + size, static_cast<uint8_t>(address >> 4)),
              size);
    blocks.erase(block);
    return address;
  };
  for (int step = 0; step < 20000; ++step) {
    // The limit is itself a random power of two up to 8192, which makes small blocks frequent and
    // large ones possible.
    const uint32_t size = 1 + random() % (1u << random() % 14);
    const int action = random() % 5;
    if (action < 2 || blocks.empty()) {
      fill(heap_.Alloc(size, false), size);
    } else if (action == 2) {
      // The entry has to go first, since the block may come back at another address.
      const uint32_t old_address = take();
      fill(heap_.Realloc(old_address, size, false), size);
    } else {
      heap_.Free(take());
    }
  }
  while (!blocks.empty()) heap_.Free(take());
  EXPECT_EQ(heap_.GetStats().allocated, 0u);
  const uint64_t capacity = heap_.GetStats().capacity;
  // This is the whole first segment, less 16 bytes for the block's header and 16 that the segment
  // keeps. It fits without growth only if the freed pieces have been joined again.
  EXPECT_NE(heap_.Alloc(static_cast<uint32_t>(4 * kMegabyte - 32), false), 0u);
  EXPECT_EQ(heap_.GetStats().capacity, capacity);
}

TEST_F(CrtHeapTest, ServesTheGuestsFunctions) {
  constexpr uint32_t kZero = 8;
  ASSERT_TRUE(InitGuestCrtHeap(1, &memory_));
  const auto call = [&](RecompiledFunction function, uint32_t flags, uint32_t first,
                        uint32_t second = 0) {
    // The guest's registers carry the arguments: flags in r4, then r5 and r6. The heap's handle in
    // r3 stays 0, and the result comes back in r3.
    PPCContext context = {};
    context.r4.u64 = flags, context.r5.u64 = first, context.r6.u64 = second;
    function(context, memory_.virtual_membase());
    return context.r3.u32;
  };
  const uint32_t block = call(zubcrt_RtlAllocateHeap, 0, 100);
  std::fill_n(Bytes(block), 100, 7);
  const uint32_t grown = call(zubcrt_RtlReAllocateHeap, kZero, block, 5000);
  EXPECT_EQ(call(zubcrt_RtlSizeHeap, 0, grown), 5000u);
  // Just the 100 old bytes are 7, as the flag had the added 4900 cleared.
  EXPECT_EQ(std::count(Bytes(grown), Bytes(grown) + 5000, 7), 100);
  EXPECT_EQ(call(zubcrt_RtlFreeHeap, 0, grown), 1u);
  EXPECT_EQ(GetGuestCrtHeap().GetStats().allocated, 0u);
}

}  // namespace
}  // namespace zub::kernel::crt
