#include "zub/memory/write_watches.h"

#include <algorithm>
#include <atomic>

#include "zub/core/host_memory.h"
#include "zub/memory/guest_address.h"

namespace zub::memory {
namespace {

// The callbacks may widen a write to the block of this size that it lies in.
constexpr uint64_t kUnwatchBlock = 0x400000;

uint32_t PageSize() { return static_cast<uint32_t>(HostPageSize()); }

}  // namespace

WriteWatches::WriteWatches() : watched_pages_(kPhysicalSize / PageSize()) {}

PhysicalWriteCallback* WriteWatches::Add(PhysicalWriteFunction function, void* context) {
  return callbacks_.emplace_back(std::make_unique<PhysicalWriteCallback>(function, context)).get();
}

void WriteWatches::Remove(PhysicalWriteCallback* callback) {
  std::erase_if(callbacks_, [callback](const auto& entry) { return entry.get() == callback; });
}

// The fences put a write and its test on one side of a watch and the copy that follows it.

void WriteWatches::Watch(PageRange pages) {
  watched_pages_.Assign(pages, true);
  std::atomic_thread_fence(std::memory_order_seq_cst);
}

bool WriteWatches::MayTouch(PageRange pages) const {
  std::atomic_thread_fence(std::memory_order_seq_cst);
  return !watched_pages_.AllAre(pages, false);
}

void WriteWatches::Report(PageRange written, const PhysicalWriteCallback* except) {
  Tell(written, true, except);
  if (!except) watched_pages_.Assign(written, false);
}

PageRange WriteWatches::ReportGuestWrite(uint32_t page) {
  const PageRange unneeded = Tell({page, 1}, false, nullptr);
  watched_pages_.Assign(unneeded, false);
  return unneeded;
}

PageRange WriteWatches::UnwatchedAround(uint32_t page) const {
  uint32_t first = page;
  uint32_t end = page + 1;
  while (first % PageBitmap::kPagesPerWord && !watched_pages_[first - 1]) --first;
  while (end % PageBitmap::kPagesPerWord && !watched_pages_[end]) ++end;
  return {first, end - first};
}

// Answers what all of them agree to leave unwatched, the written pages at least.
PageRange WriteWatches::Tell(PageRange written, bool exact,
                             const PhysicalWriteCallback* except) const {
  const uint32_t page_size = PageSize();
  const uint64_t start = uint64_t{written.first} * page_size;
  const uint64_t end = uint64_t{written.end()} * page_size;
  uint64_t first = start / kUnwatchBlock * kUnwatchBlock;
  uint64_t last = (end - 1) | (kUnwatchBlock - 1);
  // By index: callbacks may add others.
  for (size_t i = 0; i < callbacks_.size(); ++i) {
    if (callbacks_[i].get() == except) continue;
    const auto [function, context] = *callbacks_[i];
    const auto [unneeded_start, unneeded_length] =
        function(context, static_cast<uint32_t>(start), static_cast<uint32_t>(end - start), exact);
    first = std::max<uint64_t>(first, unneeded_start);
    last = std::min(last, uint64_t{unneeded_start} + std::max(unneeded_length, 1u) - 1);
  }
  const auto first_page = static_cast<uint32_t>(std::min(first, start) / page_size);
  const auto last_page = static_cast<uint32_t>(std::max(last, end - 1) / page_size);
  return {first_page, last_page - first_page + 1};
}

}  // namespace zub::memory
