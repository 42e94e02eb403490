/*
 * Hands out blocks by taking a free one from the lists, marking it and trimming off what is not
 * needed; freeing clears the mark and merges the block with free neighbours before it is listed
 * again. Two rules hold between calls: no two free blocks are adjacent, and each block's
 * previous_size matches the one before it. A block must leave its list before its size changes, as
 * the size decides the list. There is no locking here, so callers must take turns.
 */
#include "crt/o1_heap.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace zub::kernel::crt {

O1Heap::O1Heap(uint8_t* memory, uint32_t size)
    : memory_(memory), granule_count_(size / kGranule), allocated_marks_(granule_count_ / 64 + 1) {
  free_lists_.fill(kNone);
  At(0) = {granule_count_, 0, kNone, kNone};
  Link(0);
}

void* O1Heap::Allocate(uint64_t size) {
  // The bound is checked first because SizeFor narrows to 32 bits. 100 bytes become 131 / 16 = 8
  // granules, one of them the header.
  const uint32_t place =
      size < uint64_t{granule_count_} * kGranule ? FindFree(SizeFor(size)) : kNone;
  if (place == kNone) {
    ++oom_count_;
    return nullptr;
  }
  Unlink(place);
  // Must precede Trim: its Release looks at the block before the rest, and would merge the two
  // again if this one still counted as free.
  Mark(place, true);
  allocated_ += At(place).size;
  Trim(place, SizeFor(size));
  NoteAllocated(size);
  return &At(place) + 1;
}

void* O1Heap::Reallocate(void* block, uint64_t size) {
  const uint32_t place = PlaceOf(block);
  const uint32_t old_size = At(place).size;
  const uint32_t next = place + old_size;
  const bool next_is_free = next < granule_count_ && !IsMarked(next);
  const uint32_t available = old_size + (next_is_free ? At(next).size : 0);
  // With 4 granules and 6 free ones behind, 10 are available and hold up to 144 bytes. A request
  // for 100 takes all 10, then Trim returns 2.
  if (size <= uint64_t{available - 1} * kGranule) {
    const uint32_t new_size = SizeFor(size);
    if (new_size > old_size) {
      Unlink(next);
      SetSize(place, available);
      allocated_ += available - old_size;
    }
    Trim(place, new_size);
    NoteAllocated(size);
    return block;
  }
  void* const moved = Allocate(size);
  if (!moved) return nullptr;
  // Only growing blocks get here, so the old contents always fit into the new block.
  std::memcpy(moved, block, (old_size - 1) * kGranule);
  Free(block);
  return moved;
}

void O1Heap::Free(void* block) {
  const uint32_t place = PlaceOf(block);
  // Has to come before Release, which may enlarge the block by merging.
  allocated_ -= At(place).size;
  Release(place);
}

bool O1Heap::IsAllocated(const void* block) const {
  // A pointer before the heap wraps to a huge offset and fails the upper bound. That bound is
  // inclusive because a last block of one granule, all header, has its contents begin at the very
  // end.
  const uint64_t offset = static_cast<const uint8_t*>(block) - memory_;
  return offset % kGranule == 0 && offset >= kGranule &&
         offset <= uint64_t{granule_count_} * kGranule && IsMarked(PlaceOf(block));
}

bool O1Heap::InvariantsHold() const {
  uint32_t place = 0;
  uint32_t previous_size = 0;
  uint64_t allocated = 0;
  bool previous_is_free = false;
  while (place < granule_count_) {
    const Header& header = At(place);
    const bool is_free = !IsMarked(place);
    // Size 0 would keep the walk in place forever, and too large a size would lead it out of the
    // heap.
    if (header.size == 0 || header.size > granule_count_ - place) return false;
    if (header.previous_size != previous_size || (is_free && previous_is_free)) return false;
    if (!is_free) allocated += header.size;
    previous_size = header.size;
    previous_is_free = is_free;
    place += header.size;
  }
  return allocated == allocated_;
}

O1Heap::Diagnostics O1Heap::GetDiagnostics() const {
  return {.capacity = uint64_t{granule_count_ - 1} * kGranule,
          .allocated = uint64_t{allocated_} * kGranule,
          .peak_allocated = uint64_t{peak_allocated_} * kGranule,
          .peak_request_size = peak_request_size_,
          .oom_count = oom_count_};
}

uint32_t O1Heap::ClassOf(uint32_t size) {
  // Below 16 each size has its own class. For 100, log is 6, and 3 * 16 + 25 % 16 gives class 57,
  // which holds 100 to 103.
  if (size < 16) return size;
  const uint32_t log = std::bit_width(size) - 1;
  return (log - 3) * 16 + (size >> (log - 4)) % 16;
}

void O1Heap::Mark(uint32_t place, bool allocated) {
  const uint64_t bit = uint64_t{1} << place % 64;
  uint64_t& marks = allocated_marks_[place / 64];
  marks = allocated ? marks | bit : marks & ~bit;
}

uint32_t O1Heap::FindFree(uint32_t size) const {
  // Every block of the first class that begins at `size` or above fits.
  const uint32_t own_class = ClassOf(size);
  const uint32_t class_width = size < 16 ? 1 : 1u << (std::bit_width(size) - 5);
  // Rounds up to a class that begins at `size` or later: 100 stays in class 57, while 101 becomes
  // 104 and goes to class 58.
  const uint32_t first_class = ClassOf(size + class_width - 1);
  uint64_t filled = filled_lists_[first_class / 64] & ~uint64_t{0} << first_class % 64;
  for (uint32_t word = first_class / 64;;) {
    if (filled) return free_lists_[word * 64 + std::countr_zero(filled)];
    if (++word == filled_lists_.size()) break;
    filled = filled_lists_[word];
  }
  // Of the class that `size` lies in, the first block may fit.
  const uint32_t place = free_lists_[own_class];
  return place != kNone && At(place).size >= size ? place : kNone;
}

void O1Heap::Link(uint32_t place) {
  const uint32_t list = ClassOf(At(place).size);
  const uint32_t next = free_lists_[list];
  At(place).next_free = next;
  At(place).previous_free = kNone;
  if (next != kNone) At(next).previous_free = place;
  free_lists_[list] = place;
  filled_lists_[list / 64] |= uint64_t{1} << list % 64;
}

void O1Heap::Unlink(uint32_t place) {
  const Header& header = At(place);
  if (header.next_free != kNone) At(header.next_free).previous_free = header.previous_free;
  if (header.previous_free != kNone) {
    At(header.previous_free).next_free = header.next_free;
    return;
  }
  const uint32_t list = ClassOf(header.size);
  // Only the head of a list gets here, so the list's start and perhaps its bit must change.
  free_lists_[list] = header.next_free;
  if (header.next_free == kNone) filled_lists_[list / 64] &= ~(uint64_t{1} << list % 64);
}

void O1Heap::SetSize(uint32_t place, uint32_t size) {
  At(place).size = size;
  if (place + size < granule_count_) At(place + size).previous_size = size;
}

// Gives back what an allocated block has beyond `size`, when that is of any use.
void O1Heap::Trim(uint32_t place, uint32_t size) {
  const uint32_t rest_size = At(place).size - size;
  // A single granule would hold a header and no data, so it stays with the block.
  if (rest_size < 2) return;
  SetSize(place, size);
  SetSize(place + size, rest_size);
  allocated_ -= rest_size;
  Release(place + size);
}

void O1Heap::Release(uint32_t place) {
  Mark(place, false);
  const uint32_t next = place + At(place).size;
  if (next < granule_count_ && !IsMarked(next)) {
    Unlink(next);
    SetSize(place, At(place).size + At(next).size);
  }
  // The first block has a previous_size of 0, which makes `previous` equal to `place` and so means
  // no neighbour.
  if (const uint32_t previous = place - At(place).previous_size;
      previous != place && !IsMarked(previous)) {
    Unlink(previous);
    SetSize(previous, At(previous).size + At(place).size);
    place = previous;
  }
  Link(place);
}

void O1Heap::NoteAllocated(uint64_t request_size) {
  peak_allocated_ = std::max(peak_allocated_, allocated_);
  peak_request_size_ = std::max(peak_request_size_, request_size);
}

}  // namespace zub::kernel::crt
