/*
 * Keeps one byte for each page in leaves that are mapped on demand. Readers take a missing leaf
 * for free pages, but Prepare has to make the leaves of a range before SetReservation, SetState or
 * Clear writes there. The first byte of a reservation carries a flag, which StateOf hides and
 * CountAlike uses to stop at the next reservation.
 */
#include "page_table.h"

#include <emmintrin.h>
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace platform {
namespace {

// The first of `count` bytes that differs from `value`, or `count`.
size_t FindOther(const uint8_t* bytes, size_t count, uint8_t value) {
  const __m128i pattern = _mm_set1_epi8(static_cast<char>(value));
  size_t i = 0;
  for (; i + 16 <= count; i += 16) {
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + i));
    const uint32_t alike = _mm_movemask_epi8(_mm_cmpeq_epi8(block, pattern));
    // The mask has one bit for each byte, the first byte lowest. If bytes 0 to 2 match and byte 3
    // differs, it ends in 0111 and the count of ones is 3.
    if (alike != 0xFFFF) return i + std::countr_one(alike);
  }
  while (i < count && bytes[i] == value) ++i;
  return i;
}

}  // namespace

PageState PageTable::StateOf(size_t page) const {
  if (page >= kPageCount) return PageState::kFree;
  const uint8_t* leaf = leaves_[page / kLeafPages].load(std::memory_order_acquire);
  if (!leaf) return PageState::kFree;
  const uint8_t value = __atomic_load_n(&leaf[page % kLeafPages], __ATOMIC_ACQUIRE);
  return static_cast<PageState>(value & ~kReservationStart);
}

size_t PageTable::CountAlike(size_t page, size_t end) const {
  // The state comes without the flag, so the unflagged pages behind a reservation's first one
  // still match it. A later page with the flag differs from every state and ends the count.
  const uint8_t value = static_cast<uint8_t>(StateOf(page));
  size_t next = page + 1;
  while (next < end) {
    const size_t index = next % kLeafPages;
    const size_t count = std::min(kLeafPages - index, end - next);
    const uint8_t* leaf = leaves_[next / kLeafPages].load(std::memory_order_acquire);
    const size_t alike = leaf ? FindOther(leaf + index, count, value) : value == 0 ? count : 0;
    next += alike;
    if (alike != count) break;
  }
  return next - page;
}

bool PageTable::Prepare(size_t page, size_t count) {
  // `count` must be at least 1, as the last page is page + count - 1.
  for (size_t i = page / kLeafPages; i <= (page + count - 1) / kLeafPages; ++i) {
    if (leaves_[i].load(std::memory_order_relaxed)) continue;
    // Fresh anonymous memory is zero, which is kFree, so a new leaf needs no filling.
    void* leaf = mmap(nullptr, kLeafPages, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (leaf == MAP_FAILED) return false;
    leaves_[i].store(static_cast<uint8_t*>(leaf), std::memory_order_release);
  }
  return true;
}

void PageTable::SetReservation(size_t page, size_t count, PageState state) {
  const uint8_t value = static_cast<uint8_t>(state);
  Fill(page, 1, value | kReservationStart);
  Fill(page + 1, count - 1, value);
}

void PageTable::SetState(size_t page, size_t count, PageState state) {
  const uint8_t first =
      leaves_[page / kLeafPages].load(std::memory_order_relaxed)[page % kLeafPages];
  const uint8_t value = static_cast<uint8_t>(state);
  // The first page may begin the reservation and keeps its flag. The others are written without
  // one, so the range must not run into another reservation.
  Fill(page, 1, value | (first & kReservationStart));
  Fill(page + 1, count - 1, value);
}

void PageTable::Clear(size_t page, size_t count) { Fill(page, count, 0); }

void PageTable::Fill(size_t page, size_t count, uint8_t value) {
  while (count) {
    const size_t index = page % kLeafPages;
    const size_t part = std::min(kLeafPages - index, count);
    std::memset(leaves_[page / kLeafPages].load(std::memory_order_relaxed) + index, value, part);
    page += part;
    count -= part;
  }
}

}  // namespace platform
