// A bit for each page, or for any other unit of memory.
//
// One thread at a time changes it; others may test it meanwhile.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

namespace zub {

struct PageRange {
  uint32_t first;
  uint32_t count;

  uint32_t end() const { return first + count; }
  PageRange From(uint32_t page) const { return {page, end() - page}; }
  bool operator==(const PageRange&) const = default;
};

class PageBitmap {
 public:
  static constexpr uint32_t kPagesPerWord = 64;

  explicit PageBitmap(uint32_t page_count = 0)
      : words_((page_count + kPagesPerWord - 1) / kPagesPerWord) {}

  uint32_t word_count() const { return static_cast<uint32_t>(words_.size()); }
  uint64_t word(uint32_t index) const { return words_[index].load(std::memory_order_relaxed); }
  void set_word(uint32_t index, uint64_t bits) {
    words_[index].store(bits, std::memory_order_relaxed);
  }

  bool operator[](uint32_t page) const {
    return word(page / kPagesPerWord) >> page % kPagesPerWord & 1;
  }
  void Assign(PageRange range, bool value);
  bool AllAre(PageRange range, bool value) const { return Find(range, !value) == range.end(); }

  // The first run inside the range. Without one it is empty, at the range's end.
  PageRange NextUnsetRange(PageRange range) const { return NextRun(range, false); }

  void ForEachRun(PageRange range, bool value, auto visit) const {
    for (PageRange run = NextRun(range, value); run.count;
         run = NextRun(range.From(run.end()), value)) {
      visit(run);
    }
  }

 private:
  uint32_t Find(PageRange range, bool value) const;
  PageRange NextRun(PageRange range, bool value) const;

  std::vector<std::atomic<uint64_t>> words_;
};

}  // namespace zub
