// The host GPU's copy of guest physical memory, page by page.
//
// The console's GPU reads memory as it is; the host's reads a buffer of the same size. A page of
// the buffer is valid from its upload to the guest's next write to it. Pages that the GPU wrote are
// newer in the buffer than in guest memory, and are not uploaded over.
//
// The command thread uses it, and guest threads report their writes; GlobalMutex guards what they
// share.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "zub/core/page_bitmap.h"
#include "zub/graphics/memory_watches.h"
#include "zub/graphics/xenos.h"

namespace zub::memory {
class Memory;
struct PhysicalWriteCallback;
}  // namespace zub::memory

namespace zub::graphics {

class SharedMemory {
 public:
  static constexpr uint32_t kBufferSize = xenos::kPhysicalMemorySize;

  struct ByteRange {
    uint32_t start;
    uint32_t length;

    bool operator==(const ByteRange&) const = default;
  };

  using GlobalWatchCallback = MemoryWatches::GlobalWatchCallback;
  using GlobalWatchHandle = MemoryWatches::GlobalWatch*;
  using WatchCallback = MemoryWatches::WatchCallback;
  using RangeWatchHandle = MemoryWatches::WatchRange*;

  virtual ~SharedMemory();

  // Called before the GPU reads. False when a range does not end inside memory, or an upload fails.
  bool EnsureRangesUploaded(std::span<const ByteRange> ranges);
  bool EnsureRangeUploaded(uint32_t start, uint32_t length);
  // Called after the GPU has written.
  void RangeWrittenByGpu(uint32_t start, uint32_t length);
  // Brings what the GPU has written to guest memory too. The buffer's copy stays the one that
  // counts, unless the guest has written to the page since: then what is still as `before`, if that
  // is given, is the guest's. What would lie behind physical memory is left out.
  void DeliverToGuest(uint32_t address, const uint8_t* data, uint32_t length,
                      const uint8_t* before = nullptr);
  // Called after a packet has written guest memory. What the GPU has written beside it stays.
  void RangeWrittenByPacket(uint32_t start, uint32_t length);
  // Whether a page of the range is newer in the buffer than in guest memory.
  bool IsWrittenByGpu(uint32_t start, uint32_t length) const;
  // Whether every page is.
  bool IsOnlyWrittenByGpu(uint32_t start, uint32_t length) const;

  // Any thread: the CPU has written. Unless `exact`, neighbouring pages become invalid too, which
  // saves their faults. Answers the range that needs no write watch any more.
  ByteRange OnPhysicalMemoryInvalidated(uint32_t start, uint32_t length, bool exact);

  // Makes all pages invalid, without firing a watch.
  void InvalidateAllPages();
  // Called at the end of a frame. Where something has changed, only pages that the GPU has written
  // stay valid.
  void PublishGpuWrittenPages();
  // Fires all range watches, and does what the end of a frame does.
  virtual void ResetCache();

  // A global watch is told of every range that changes.
  GlobalWatchHandle AddGlobalWatch(GlobalWatchCallback callback, void* context);
  void RemoveGlobalWatch(GlobalWatchHandle handle);
  // A range watch is told once, when a page of its range changes; its handle is dead then. Null for
  // an empty range.
  RangeWatchHandle AddRangeWatch(uint32_t start, uint32_t length, WatchCallback callback,
                                 void* context, uint64_t data, uint64_t data2);
  void RemoveRangeWatch(RangeWatchHandle handle);

 protected:
  explicit SharedMemory(memory::Memory& memory);

  void InitializeCommon();
  // The buffer gets its memory in granules, when they are first used.
  void InitializeSparseHostGpuMemory(uint32_t granularity_shift);
  void ShutdownCommon();

  virtual bool AllocateSparseHostGpuMemoryRange(uint32_t first_granule, uint32_t granule_count);
  // Copies the pages into the buffer. It calls MakeRangeValid before it reads them, so that a write
  // during the copy makes them invalid again.
  virtual bool UploadRanges(std::span<const PageRange> ranges) = 0;
  // Copies bytes into a page that stays valid, in the order of the draws.
  virtual void UploadBytes(ByteRange range) = 0;

  void MakeRangeValid(uint32_t start, uint32_t length, bool written_by_gpu);

  // The pages that have been valid since the submission began, if only for a time: its commands may
  // have used them.
  const PageBitmap& used_pages() const { return used_pages_; }
  void OnSubmissionBegin();

  // For the beginning of a trace. Answers the GPU's pages, which the back end has to download, and
  // makes all others invalid, so that the trace sees their uploads.
  std::vector<ByteRange> PrepareForTraceDownload();

  memory::Memory& memory() const { return memory_; }
  uint32_t page_size() const { return 1u << page_shift_; }
  ByteRange BytesOf(PageRange pages) const;

 private:
  // The pages of a range, as far as it lies in memory.
  PageRange PagesOf(uint32_t start, uint32_t length) const;
  PageRange AllPages() const { return {0, kBufferSize >> page_shift_}; }
  PageRange WidenInvalidation(PageRange pages) const;
  void CollectUploadRanges();
  bool EnsureHostGpuMemoryAllocated(PageRange pages);
  void MarkChanged(PageRange pages);
  void FireWatches(GlobalLock& lock, PageRange pages, bool invalidated_by_gpu);

  memory::Memory& memory_;
  const uint32_t page_shift_;
  memory::PhysicalWriteCallback* write_callback_ = nullptr;

  PageBitmap valid_pages_;
  PageBitmap gpu_written_pages_;
  PageBitmap used_pages_;
  // Words of these bitmaps with a change since the last publication. Guests rewrite words in the
  // midst of meshes that never change, so the less goes with one, the less is uploaded again.
  PageBitmap changed_words_;
  MemoryWatches watches_;

  std::optional<uint32_t> sparse_granularity_shift_;
  PageBitmap allocated_granules_;
  std::vector<PageRange> wanted_pages_;  // kept for their memory
  std::vector<PageRange> upload_ranges_;
};

}  // namespace zub::graphics
