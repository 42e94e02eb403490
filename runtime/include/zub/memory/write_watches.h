// The pages of physical memory that somebody keeps copies of, and who is told when they change.
//
// GlobalMutex guards all of it; MayTouch alone needs no lock.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "zub/core/page_bitmap.h"

namespace zub::memory {

// Told of a write. Answers {start, length} of the physical range that may go unwatched from now on.
using PhysicalWriteFunction = std::pair<uint32_t, uint32_t> (*)(void* context,
                                                                uint32_t physical_start,
                                                                uint32_t physical_length,
                                                                bool exact);

struct PhysicalWriteCallback {
  PhysicalWriteFunction function;
  void* context;
};

class WriteWatches {
 public:
  WriteWatches();

  PhysicalWriteCallback* Add(PhysicalWriteFunction function, void* context);
  void Remove(PhysicalWriteCallback* callback);

  void Watch(PageRange pages);
  bool AreWatched(PageRange pages) const { return watched_pages_.AllAre(pages, true); }
  // After false, nobody who keeps a copy has missed what the caller wrote before.
  bool MayTouch(PageRange pages) const;

  // All callbacks give up their copies of these pages, and no others. One that is excepted keeps
  // its own, and the watches with it.
  void Report(PageRange written, const PhysicalWriteCallback* except);
  // The guest is about to write to a page. Answers the pages around it that it may write unnoticed
  // from now on.
  PageRange ReportGuestWrite(uint32_t page);
  // The same for a page that nobody watches: those up to the next that somebody does.
  PageRange UnwatchedAround(uint32_t page) const;

 private:
  PageRange Tell(PageRange written, bool exact, const PhysicalWriteCallback* except) const;

  PageBitmap watched_pages_;
  std::vector<std::unique_ptr<PhysicalWriteCallback>> callbacks_;
};

}  // namespace zub::memory
