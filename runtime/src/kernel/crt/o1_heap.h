// A heap with constant-time operations, O(1), over a given stretch of memory.
//
// Blocks lie one behind the other, each with a header that knows its neighbours, so that free ones
// are merged at once. Free blocks hang in lists, one for each class of sizes: 16 classes between
// two powers of two. A bit for each list finds the smallest class that is sure to fit. Which blocks
// are allocated is kept outside the memory, where a stray write cannot reach it: any pointer can be
// checked before it is used.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zub::kernel::crt {

class O1Heap {
 public:
  static constexpr uint32_t kGranule = 16;  // alignment of blocks and unit of their sizes

  struct Diagnostics {
    uint64_t capacity;
    uint64_t allocated;
    uint64_t peak_allocated;
    uint64_t peak_request_size;
    uint64_t oom_count;
  };

  // Both are multiples of 16.
  O1Heap(uint8_t* memory, uint32_t size);

  // Null when no free block is large enough.
  void* Allocate(uint64_t size);
  // In place where possible. Null leaves the block as it is.
  void* Reallocate(void* block, uint64_t size);
  void Free(void* block);

  bool IsAllocated(const void* block) const;
  bool InvariantsHold() const;
  Diagnostics GetDiagnostics() const;

 private:
  // Sizes and places are counted in granules, sizes with the header.
  struct Header {
    uint32_t size;
    uint32_t previous_size;  // of the block before this one, 0 for the first
    uint32_t next_free;
    uint32_t previous_free;
  };
  static_assert(sizeof(Header) == kGranule);

  static constexpr uint32_t kNone = 0xFFFFFFFF;
  static constexpr uint32_t kClassCount = 26 * 16;

  static uint32_t ClassOf(uint32_t size);
  static uint32_t SizeFor(uint64_t bytes) {
    return static_cast<uint32_t>((bytes + 2 * kGranule - 1) / kGranule);
  }

  Header& At(uint32_t place) const { return reinterpret_cast<Header*>(memory_)[place]; }
  uint32_t PlaceOf(const void* block) const {
    return static_cast<uint32_t>((static_cast<const uint8_t*>(block) - memory_) / kGranule - 1);
  }
  bool IsMarked(uint32_t place) const { return allocated_marks_[place / 64] >> place % 64 & 1; }
  void Mark(uint32_t place, bool allocated);

  uint32_t FindFree(uint32_t size) const;
  void Link(uint32_t place);
  void Unlink(uint32_t place);
  void SetSize(uint32_t place, uint32_t size);
  void Trim(uint32_t place, uint32_t size);
  void Release(uint32_t place);
  void NoteAllocated(uint64_t request_size);

  uint8_t* const memory_;
  const uint32_t granule_count_;
  std::vector<uint64_t> allocated_marks_;
  std::array<uint32_t, kClassCount> free_lists_;
  std::array<uint64_t, (kClassCount + 63) / 64> filled_lists_{};
  uint32_t allocated_ = 0;
  uint32_t peak_allocated_ = 0;
  uint64_t peak_request_size_ = 0;
  uint64_t oom_count_ = 0;
};

}  // namespace zub::kernel::crt
