/*
 * Sets and searches ranges of page bits a word at a time, so a long range costs a step per word,
 * not per page. NextRun finds a run's start with one search and its end with a second for the
 * opposite value.
 */
#include "zub/core/page_bitmap.h"

#include <algorithm>
#include <bit>

namespace zub {

void PageBitmap::Assign(PageRange range, bool value) {
  for (uint32_t page = range.first; page < range.end();) {
    const uint32_t index = page / kPagesPerWord;
    const uint32_t bit = page % kPagesPerWord;
    const uint32_t count = std::min(kPagesPerWord - bit, range.end() - page);
    // The right shift leaves count ones and the left shift moves them into place: pages 62 to 65
    // set bits 62 and 63, then bits 0 and 1 of the next word.
    const uint64_t bits = UINT64_MAX >> (kPagesPerWord - count) << bit;
    set_word(index, value ? word(index) | bits : word(index) & ~bits);
    page += count;
  }
}

// The range's end when no page has the value.
uint32_t PageBitmap::Find(PageRange range, bool value) const {
  for (uint32_t page = range.first; page < range.end();) {
    const uint32_t bit = page % kPagesPerWord;
    const uint64_t bits = word(page / kPagesPerWord);
    if (const uint64_t matches = (value ? bits : ~bits) >> bit) {
      // The match may lie in this word but beyond the range, hence the minimum.
      return std::min(page + std::countr_zero(matches), range.end());
    }
    page += kPagesPerWord - bit;
  }
  return range.end();
}

PageRange PageBitmap::NextRun(PageRange range, bool value) const {
  const uint32_t first = Find(range, value);
  return {first, Find(range.From(first), !value) - first};
}

}  // namespace zub
