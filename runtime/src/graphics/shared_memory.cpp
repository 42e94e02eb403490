/*
 * Tracks, page by page, how the GPU's copy of guest physical memory relates to guest RAM.
 * EnsureRangesUploaded allocates memory for the wanted pages and has the invalid ones uploaded,
 * and MakeRangeValid marks pages valid and has the host watch them. A guest write then arrives in
 * OnPhysicalMemoryInvalidated, which makes pages invalid again and fires the watches on them;
 * writes by the GPU enter through RangeWrittenByGpu. valid_pages_ and gpu_written_pages_ change
 * only under the global mutex, which must be recursive, since several methods call others that
 * lock it again.
 */
#include "zub/graphics/shared_memory.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstring>
#include <mutex>

#include "zub/core/host_memory.h"
#include "zub/core/log.h"
#include "zub/memory/memory.h"

ZUB_FLAG_UINT32(qx4_dbg_gpu_written_log, 0, "GPU",
                "Log each distinct GPU-written guest range once (memexport, resolves -- every path "
                "that diverges GPU memory from CPU-visible RAM)");

namespace zub::graphics {
namespace {

constexpr uint32_t kPagesPerWord = PageBitmap::kPagesPerWord;

void LogGpuWrittenRegion(uint32_t start, uint32_t length) {
  // Regions of 1 MiB: a start of 0x1F345678 falls into region 0x1F3. Only the region of the start
  // is marked.
  constexpr uint32_t kRegionShift = 20;
  static std::mutex mutex;
  static std::bitset<(SharedMemory::kBufferSize >> kRegionShift)> logged;
  const uint32_t region = start >> kRegionShift;
  // RangeWrittenByGpu logs before it takes the global mutex, so the bitset needs a lock of its
  // own.
  const std::lock_guard lock(mutex);
  if (logged[region]) return;
  logged.set(region);
  ZUB_WARN(Gpu, "qx4_d3d9: GPUWRITTEN region {:03X}xxxxx first range {:08X}+{:X} (#{})", region,
           start, length, logged.count());
}

// The two must overlap, or the subtraction wraps. Pages 0x1000+0x1000 and a range 0x1800+0x1000
// give 0x1800+0x800.
SharedMemory::ByteRange Overlap(SharedMemory::ByteRange pages, uint32_t start, uint32_t length) {
  const uint32_t first = std::max(pages.start, start);
  return {first, std::min(pages.start + pages.length, start + length) - first};
}

// Copies the words that differ from `before`.
void CopyChanges(uint8_t* to, const uint8_t* before, const uint8_t* after, uint32_t length) {
  // Words that did not change are left alone, so that what the guest has written to them since
  // `before` survives. The last piece may be shorter: a length of 10 is compared as 4, 4 and 2.
  for (uint32_t i = 0; i < length; i += sizeof(uint32_t)) {
    const size_t size = std::min<size_t>(length - i, sizeof(uint32_t));
    if (std::memcmp(before + i, after + i, size) != 0) std::memcpy(to + i, after + i, size);
  }
}

}  // namespace

// A page here is a page of the host, because that is what can be watched: 4096 bytes give a shift
// of 12. changed_words_ has a bit for each word of the valid bitmap, not for each page.
SharedMemory::SharedMemory(memory::Memory& memory)
    : memory_(memory),
      page_shift_(std::countr_zero(memory::HostPageSize())),
      valid_pages_(AllPages().count),
      gpu_written_pages_(AllPages().count),
      used_pages_(AllPages().count),
      changed_words_(valid_pages_.word_count()) {}

SharedMemory::~SharedMemory() { ShutdownCommon(); }

void SharedMemory::InitializeCommon() {
  InvalidateAllPages();
  // Memory keeps a pointer to this object from here on, until ShutdownCommon removes the callback.
  write_callback_ = memory_.AddPhysicalWriteCallback(
      [](void* self, uint32_t start, uint32_t length, bool exact) {
        const ByteRange unneeded =
            static_cast<SharedMemory*>(self)->OnPhysicalMemoryInvalidated(start, length, exact);
        return std::pair(unneeded.start, unneeded.length);
      },
      this);
}

// The granularity must be no finer than a host page, since EnsureHostGpuMemoryAllocated subtracts
// the page's shift from it. Until this is called, all memory counts as allocated.
void SharedMemory::InitializeSparseHostGpuMemory(uint32_t granularity_shift) {
  sparse_granularity_shift_ = granularity_shift;
  allocated_granules_ = PageBitmap(kBufferSize >> granularity_shift);
}

void SharedMemory::ShutdownCommon() {
  GlobalLock lock = AcquireGlobalMutex();
  watches_.FireAll(lock, false);
  // The handle is cleared with the same step, so that the destructor can call this again after an
  // earlier shutdown without removing the callback twice.
  if (write_callback_) memory_.RemovePhysicalWriteCallback(std::exchange(write_callback_, nullptr));
  sparse_granularity_shift_.reset();
  InvalidateAllPages();
}

// Touches whole pages: with a shift of 12, two bytes at 0x1FFF give pages 1 and 2. An empty range,
// or one that starts past the buffer, gives no pages; one that runs over the end is cut. The
// length is limited before the addition, which could overflow otherwise.
PageRange SharedMemory::PagesOf(uint32_t start, uint32_t length) const {
  if (length == 0 || start >= kBufferSize) return {0, 0};
  const uint32_t first = start >> page_shift_;
  const uint32_t last = (start + std::min(length, kBufferSize - start) - 1) >> page_shift_;
  return {first, last - first + 1};
}

SharedMemory::ByteRange SharedMemory::BytesOf(PageRange pages) const {
  return {pages.first << page_shift_, pages.count << page_shift_};
}

// Uploads.

bool SharedMemory::EnsureRangeUploaded(uint32_t start, uint32_t length) {
  const ByteRange range{start, length};
  return EnsureRangesUploaded({&range, 1});
}

bool SharedMemory::EnsureRangesUploaded(std::span<const ByteRange> ranges) {
  // All ranges are checked before memory is allocated for any.
  for (const auto [start, length] : ranges) {
    if (length && !xenos::IsInPhysicalMemory(start, length)) return false;
  }
  // Memory is allocated for valid pages too: a scaled resolve makes pages valid that have none,
  // since it writes elsewhere.
  bool all_valid = true;
  for (const auto [start, length] : ranges) {
    const PageRange pages = PagesOf(start, length);
    if (!EnsureHostGpuMemoryAllocated(pages)) return false;
    all_valid = all_valid && valid_pages_.AllAre(pages, true);
  }
  // Nearly every draw returns here.
  if (all_valid) return true;

  wanted_pages_.clear();
  for (const auto [start, length] : ranges) wanted_pages_.push_back(PagesOf(start, length));
  // CollectUploadRanges relies on this order, both to skip what it has seen and to join
  // neighbours.
  std::ranges::sort(wanted_pages_, {}, &PageRange::first);
  CollectUploadRanges();
  return upload_ranges_.empty() || UploadRanges(upload_ranges_);
}

// The invalid ones of the wanted pages, each once, in runs as long as they can be.
void SharedMemory::CollectUploadRanges() {
  upload_ranges_.clear();
  const GlobalLock lock = AcquireGlobalMutex();
  uint32_t seen_end = 0;
  for (const PageRange wanted : wanted_pages_) {
    // Cuts off what earlier ranges covered: after pages 0 to 7, a wanted 4 to 11 leaves 8 to 11. A
    // range wholly covered leaves nothing.
    const PageRange unseen = wanted.From(std::clamp(seen_end, wanted.first, wanted.end()));
    valid_pages_.ForEachRun(unseen, false, [this](PageRange run) {
      // Runs from different wanted ranges become one upload if they touch.
      if (!upload_ranges_.empty() && upload_ranges_.back().end() == run.first) {
        upload_ranges_.back().count += run.count;
      } else {
        upload_ranges_.push_back(run);
      }
    });
    // A range can end before an earlier one does. After 0 to 9 and 2 to 3, a plain assignment
    // would go back to 4 and collect pages twice.
    seen_end = std::max(seen_end, wanted.end());
  }
}

// Asked only after InitializeSparseHostGpuMemory. A refusal makes EnsureRangesUploaded fail.
bool SharedMemory::AllocateSparseHostGpuMemoryRange(uint32_t, uint32_t) { return false; }

bool SharedMemory::EnsureHostGpuMemoryAllocated(PageRange pages) {
  if (!sparse_granularity_shift_ || !pages.count) return true;
  // From pages to granules: shifts of 16 and 12 leave 4, so pages 14 to 17 need granules 0 and 1.
  const uint32_t shift = *sparse_granularity_shift_ - page_shift_;
  const uint32_t first = pages.first >> shift;
  const PageRange granules{first, ((pages.end() - 1) >> shift) - first + 1};
  for (;;) {
    const PageRange missing = allocated_granules_.NextUnsetRange(granules);
    if (!missing.count) return true;
    // Granules allocated before a failure stay marked, so a later attempt asks only for the rest.
    if (!AllocateSparseHostGpuMemoryRange(missing.first, missing.count)) return false;
    allocated_granules_.Assign(missing, true);
  }
}

void SharedMemory::MakeRangeValid(uint32_t start, uint32_t length, bool written_by_gpu) {
  const PageRange pages = PagesOf(start, length);
  if (!pages.count) return;
  const GlobalLock lock = AcquireGlobalMutex();
  // A page that the host refuses to watch is uploaded each time. What only the GPU has could not
  // come back: it stays, at the risk of missing a write.
  const ByteRange bytes = BytesOf(pages);
  // The order matters: the watch is requested for the GPU's pages too, and written_by_gpu only
  // decides when the host refuses. Without a callback there is nobody to tell, and the pages
  // simply stay valid.
  const bool stays =
      !write_callback_ || memory_.WatchPhysicalRange(bytes.start, bytes.length) || written_by_gpu;
  valid_pages_.Assign(pages, stays);
  used_pages_.Assign(pages, true);
  // Finds the pages that change owner, so it has to run before the assignment below overwrites the
  // old owners.
  gpu_written_pages_.ForEachRun(pages, !written_by_gpu,
                                [this](PageRange changed) { MarkChanged(changed); });
  gpu_written_pages_.Assign(pages, written_by_gpu);
}

// This needs no lock: no command has used yet what a guest makes invalid meanwhile.
void SharedMemory::OnSubmissionBegin() {
  // Starts from the valid pages, because commands may use these without another upload.
  // MakeRangeValid adds those that become valid later.
  for (uint32_t word = 0; word < valid_pages_.word_count(); ++word) {
    used_pages_.set_word(word, valid_pages_.word(word));
  }
}

// Changes.

void SharedMemory::RangeWrittenByGpu(uint32_t start, uint32_t length) {
  const PageRange pages = PagesOf(start, length);
  if (!pages.count) return;
  if (FLAGS(qx4_dbg_gpu_written_log)) LogGpuWrittenRegion(start, length);
  GlobalLock lock = AcquireGlobalMutex();
  // Watchers hear of the write before the pages are marked as the GPU's.
  FireWatches(lock, pages, true);
  MakeRangeValid(start, length, true);
}

// Copies what the GPU produced into guest RAM, page by page, so that the lock is held for one page
// at a time. `before` is what the memory held earlier, or null to copy everything.
void SharedMemory::DeliverToGuest(uint32_t address, const uint8_t* data, uint32_t length,
                                  const uint8_t* before) {
  const uint32_t start = address & xenos::kPhysicalAddressMask;
  length = std::min(length, kBufferSize - start);
  const PageRange pages = PagesOf(start, length);
  for (uint32_t page = pages.first; page < pages.end(); ++page) {
    // The first and last page may be covered in part: 0x200 bytes at 0x1F00 become 0x1F00+0x100
    // and 0x2000+0x100 with pages of 4096 bytes.
    const ByteRange part = Overlap(BytesOf({page, 1}), start, length);
    uint8_t* const to = memory_.HostAddressOfPhysical(part.start);
    const uint32_t offset = part.start - start;
    bool is_of_gpu;
    {
      // A guest that is about to write to the page waits for this lock in the fault handler.
      const GlobalLock lock = AcquireGlobalMutex();
      // Must be read under the same lock as the copy. If the page is no longer the GPU's, the
      // guest may have written to it meanwhile, and only the changed words may go over that.
      is_of_gpu = gpu_written_pages_[page];
      if (is_of_gpu || !before) {
        std::memcpy(to, data + offset, part.length);
      } else {
        CopyChanges(to, before + offset, data + offset, part.length);
      }
    }
    memory_.ReportWrite(part.start, part.length, is_of_gpu ? write_callback_ : nullptr);
  }
}

// Splits the range by owner. For pages of the CPU a report of the written bytes is enough. Pages
// of the GPU cannot be invalidated and uploaded later, since guest RAM may lack the rest of their
// contents, so the written bytes go to the GPU's copy at once.
void SharedMemory::RangeWrittenByPacket(uint32_t start, uint32_t length) {
  const PageRange pages = PagesOf(start, length);
  gpu_written_pages_.ForEachRun(pages, false, [&](PageRange of_cpu) {
    const ByteRange written = Overlap(BytesOf(of_cpu), start, length);
    memory_.ReportWrite(written.start, written.length);
  });
  gpu_written_pages_.ForEachRun(pages, true, [&](PageRange of_gpu) {
    const ByteRange whole = BytesOf(of_gpu);
    memory_.ReportWrite(whole.start, whole.length, write_callback_);
    {
      GlobalLock lock = AcquireGlobalMutex();
      FireWatches(lock, of_gpu, true);
    }
    // Only the bytes of the packet: uploading the whole page would replace the GPU's newer data
    // around them.
    if (EnsureHostGpuMemoryAllocated(of_gpu)) UploadBytes(Overlap(whole, start, length));
  });
}

SharedMemory::ByteRange SharedMemory::OnPhysicalMemoryInvalidated(uint32_t start, uint32_t length,
                                                                  bool exact) {
  PageRange pages = PagesOf(start, length);
  // Nothing here depends on memory outside the buffer, so the whole address range is returned as
  // unneeded.
  if (!pages.count) return {0, UINT32_MAX};
  GlobalLock lock = AcquireGlobalMutex();
  // An inexact report may take neighbouring pages along, an exact one may not.
  if (!exact) pages = WidenInvalidation(pages);
  valid_pages_.Assign(pages, false);
  gpu_written_pages_.Assign(pages, false);
  MarkChanged(pages);
  FireWatches(lock, pages, false);
  // The pages after widening, which can be more than the caller reported.
  return BytesOf(pages);
}

// To whole words of the bitmap, but not over a page of the GPU's: nothing could bring that back.
PageRange SharedMemory::WidenInvalidation(PageRange pages) const {
  // Each side grows until it reaches a word's boundary or a page of the GPU's. With 64 pages in a
  // word, pages 70 and 71 would become 64 to 127, or 68 to 127 if page 67 is the GPU's.
  uint32_t first = pages.first;
  uint32_t end = pages.end();
  while (first % kPagesPerWord && !gpu_written_pages_[first - 1]) --first;
  while (end % kPagesPerWord && !gpu_written_pages_[end]) ++end;
  return {first, end - first};
}

// Needs at least one page, or `end() - 1` names the wrong word.
void SharedMemory::MarkChanged(PageRange pages) {
  const uint32_t first = pages.first / kPagesPerWord;
  changed_words_.Assign({first, (pages.end() - 1) / kPagesPerWord + 1 - first}, true);
}

// One page of the GPU's is enough, even if the GPU wrote only other bytes of it. No lock is taken,
// so the answer can be out of date on return.
bool SharedMemory::IsWrittenByGpu(uint32_t start, uint32_t length) const {
  return !gpu_written_pages_.AllAre(PagesOf(start, length), false);
}

bool SharedMemory::IsOnlyWrittenByGpu(uint32_t start, uint32_t length) const {
  return gpu_written_pages_.AllAre(PagesOf(start, length), true);
}

void SharedMemory::InvalidateAllPages() {
  const GlobalLock lock = AcquireGlobalMutex();
  valid_pages_.Assign(AllPages(), false);
  gpu_written_pages_.Assign(AllPages(), false);
}

void SharedMemory::PublishGpuWrittenPages() {
  const GlobalLock lock = AcquireGlobalMutex();
  const PageRange all_words{0, valid_pages_.word_count()};
  changed_words_.ForEachRun(all_words, true, [this](PageRange words) {
    for (uint32_t word = words.first; word < words.end(); ++word) {
      // Drops pages uploaded from guest RAM and keeps the GPU's: valid bits 0111 with GPU bits
      // 0010 become 0010. Dropped pages are uploaded again when next wanted. Words without a
      // change keep all their pages.
      valid_pages_.set_word(word, gpu_written_pages_.word(word));
    }
  });
  changed_words_.Assign(all_words, false);
}

void SharedMemory::ResetCache() {
  GlobalLock lock = AcquireGlobalMutex();
  watches_.FireAll(lock, true);
  PublishGpuWrittenPages();
}

// Pages uploaded from guest RAM become invalid, so that later use uploads them again. Pages of the
// GPU stay valid and are returned, since their contents have to be read back from it.
std::vector<SharedMemory::ByteRange> SharedMemory::PrepareForTraceDownload() {
  std::vector<ByteRange> downloads;
  GlobalLock lock = AcquireGlobalMutex();
  gpu_written_pages_.ForEachRun(AllPages(), false, [&](PageRange of_cpu) {
    valid_pages_.ForEachRun(of_cpu, true, [&](PageRange uploaded) {
      valid_pages_.Assign(uploaded, false);
      FireWatches(lock, uploaded, false);
    });
  });
  gpu_written_pages_.ForEachRun(AllPages(), true, [&](PageRange of_gpu) {
    // A valid page may have no memory yet, as after a scaled resolve. Where none can be had, the
    // range is left out.
    if (EnsureHostGpuMemoryAllocated(of_gpu)) downloads.push_back(BytesOf(of_gpu));
  });
  return downloads;
}

// Watches.

SharedMemory::GlobalWatchHandle SharedMemory::AddGlobalWatch(GlobalWatchCallback callback,
                                                             void* context) {
  const GlobalLock lock = AcquireGlobalMutex();
  return watches_.Add(MemoryWatches::GlobalWatch{callback, context});
}

void SharedMemory::RemoveGlobalWatch(GlobalWatchHandle handle) {
  const GlobalLock lock = AcquireGlobalMutex();
  watches_.Remove(handle);
}

SharedMemory::RangeWatchHandle SharedMemory::AddRangeWatch(uint32_t start, uint32_t length,
                                                           WatchCallback callback, void* context,
                                                           uint64_t data, uint64_t data2) {
  // A watch covers whole pages, so it can fire for a write beside the range. A range without pages
  // gets a null handle.
  const ByteRange bytes = BytesOf(PagesOf(start, length));
  if (!bytes.length) return nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  return watches_.Add(MemoryWatches::WatchRange{callback, context, data, data2, bytes.start,
                                                bytes.start + bytes.length - 1});
}

void SharedMemory::RemoveRangeWatch(RangeWatchHandle handle) {
  const GlobalLock lock = AcquireGlobalMutex();
  watches_.Remove(handle);
}

// The watches take an inclusive last byte: page 2 of 4096 bytes is 0x2000 to 0x2FFF. An empty
// range of pages would make it wrap.
void SharedMemory::FireWatches(GlobalLock& lock, PageRange pages, bool invalidated_by_gpu) {
  const ByteRange bytes = BytesOf(pages);
  watches_.Fire(lock, bytes.start, bytes.start + bytes.length - 1, invalidated_by_gpu);
}

}  // namespace zub::graphics
