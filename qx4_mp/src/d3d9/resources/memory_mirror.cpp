/*
 * Keeps a copy of guest physical memory and tracks writes to the original. MirrorRead and LiveRead
 * arm a write watch on the pages they hand out, and MirrorRead first copies those that are not
 * valid. OnPhysicalWrite queues each reported write under the mutex. DrainWrites takes the queue
 * and clears the valid and armed bits of the pages that are no longer watched, so the next read
 * copies or watches them again. Prefill does the first copying ahead of demand, a part at each
 * call.
 */
#include "d3d9/resources/memory_mirror.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "zub/core/bits.h"
#include "zub/core/host_memory.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

using zub::PageRange;

constexpr uint32_t kPrefillPagesPerFrame = 4096;
constexpr uint32_t kPagesPerBlock = 64;
constexpr uint32_t kMostUnwatchedPieces = 1024;

uint8_t* AllocateMirror() {
  using namespace zub::memory;
  return static_cast<uint8_t*>(HostAllocate(
      nullptr, kPhysicalMemorySize, AllocationKind::kReserveCommit, PageAccess::kReadWrite));
}

// The length is narrowed to 32 bits, so callers first pass it through GuestPhysicalToHost.
PageRange PagesOf(uint32_t address, uint64_t length) {
  return GuestRange{address & kPhysicalAddressMask, static_cast<uint32_t>(length)}.pages();
}

// `first` is the position in the list from which writes count. It is negative when the whole list
// is newer, and behind the end when none of it is; both are clamped.
bool HasWrite(std::span<const PendingWrite> writes, int64_t first, GuestRange range) {
  const size_t known = std::clamp<int64_t>(first, 0, writes.size());
  return std::ranges::any_of(writes.subspan(known),
                             [&](const PendingWrite& write) { return write.Overlaps(range); });
}

}  // namespace

// A range that runs past physical memory is cut there, and one that begins behind it has no pages.
// A page that is touched by a single byte counts.
PageRange GuestRange::pages() const {
  const uint64_t limit = std::min<uint64_t>(end(), kPhysicalMemorySize);
  if (address >= limit) return {};
  const uint32_t first = address / kPageSize;
  return {first, zub::DivideRoundingUp(limit, kPageSize) - first};
}

// With a count of 10 and 12 writes before this list, the difference is -2, so the whole list is
// searched.
bool GuestWrites::HasWriteSince(uint64_t count, GuestRange range) const {
  return MayTouch(range) && HasWrite(std::span(list), count - count_before, range);
}

MemoryMirror::MemoryMirror()
    : memory_(*zub::memory::Memory::Active()),
      mirror_(AllocateMirror()),
      write_callback_(memory_.AddPhysicalWriteCallback(OnPhysicalWrite, this)) {
  ZUB_INFO(Gpu, "qx4_d3d9: texture write-watch {}, mirror {}",
           write_callback_ ? "registered" : "FAILED", mirror_ ? "allocated" : "FAILED");
}

MemoryMirror::~MemoryMirror() {
  // When the process exits in mid-run, guest memory is gone before this object.
  if (zub::memory::Memory::Active()) memory_.RemovePhysicalWriteCallback(write_callback_);
  if (mirror_) zub::memory::HostRelease(mirror_, 0, zub::memory::DeallocationKind::kRelease);
}

// Without a mirror this falls back to the guest's own memory, which may change while it is read.
std::span<const uint8_t> MemoryMirror::MirrorRead(uint32_t address, uint64_t length) {
  if (!mirror_) return LiveRead(address, length);
  if (!GuestPhysicalToHost(address, length)) return {};
  // Marks the pages as read, so that a write nearby tends to leave them watched.
  read_.Assign(PagesOf(address, length), true);
  Snapshot(PagesOf(address, length));
  return {mirror_ + (address & kPhysicalAddressMask), length};
}

std::span<const uint8_t> MemoryMirror::LiveRead(uint32_t address, uint64_t length) {
  const uint8_t* const bytes = GuestPhysicalToHost(address, length);
  if (!bytes) return {};
  read_.Assign(PagesOf(address, length), true);
  ArmWriteWatch(PagesOf(address, length));
  return {bytes, length};
}

// Pages that the host refuses to watch are reported as written at once. That is no write, so the
// count is taken after it.
uint64_t MemoryMirror::WatchResolve(GuestRange range) {
  const PageRange pages = range.pages();
  // Set before the watch, because a refused page is reported during that call and PagesToUnwatch
  // consults these bits.
  resolved_.Assign(pages, true);
  memory_.WatchPhysicalRange(pages.first * kPageSize, pages.count * kPageSize);
  // Taken only after the watch call, since OnPhysicalWrite takes the same lock.
  std::lock_guard lock(pending_mutex_);
  // The number of all writes queued so far, drained or not, so it stays comparable after a drain.
  return drained_count_ + pending_writes_.size();
}

bool MemoryMirror::HasPendingWrite(uint64_t count_before, GuestRange range) {
  std::lock_guard lock(pending_mutex_);
  // With a count of 12 and 10 drained, the first 2 pending writes are skipped. Drained writes are
  // not searched.
  return HasWrite(pending_writes_, count_before - drained_count_, range);
}

// Watched first, so that a write during the copy is reported.
void MemoryMirror::Snapshot(PageRange pages) {
  mirror_valid_.ForEachRun(pages, false, [&](PageRange run) {
    ArmWriteWatch(run);
    const uint32_t address = run.first * kPageSize;
    std::memcpy(mirror_ + address, memory_.HostAddressOfPhysical(address), run.count * kPageSize);
    mirror_valid_.Assign(run, true);
  });
}

// Pages that the host refuses to watch are reported as written at once, and so every frame anew.
void MemoryMirror::ArmWriteWatch(PageRange pages) {
  watch_armed_.ForEachRun(pages, false, [&](PageRange run) {
    memory_.WatchPhysicalRange(run.first * kPageSize, run.count * kPageSize);
    watch_armed_.Assign(run, true);
  });
}

// Returns the address and length of the pages to unwatch. An exact write gives up only its own
// pages.
std::pair<uint32_t, uint32_t> MemoryMirror::OnPhysicalWrite(void* mirror, uint32_t address,
                                                            uint32_t length, bool exact) {
  MemoryMirror& self = *static_cast<MemoryMirror*>(mirror);
  const GuestRange write{address, length};
  std::lock_guard lock(self.pending_mutex_);
  const PageRange unwatched = exact ? write.pages() : self.PagesToUnwatch(write.pages());
  // Both ranges are kept: the write says what changed, while the unwatched pages are those where
  // further changes may go unreported.
  self.pending_writes_.push_back({write, unwatched});
  return {unwatched.first * kPageSize, unwatched.count * kPageSize};
}

PageRange MemoryMirror::PagesToUnwatch(PageRange written) const {
  // Sparing read pages splits the watched memory into pieces. When there are too many, only
  // resolved pages are still spared.
  const bool spares_read_pages = unwatched_pieces_ + pending_writes_.size() < kMostUnwatchedPieces;
  const auto is_spared = [&](uint32_t page) {
    return resolved_[page] || (spares_read_pages && read_[page]);
  };
  // Grows to the block of 64 pages, so that writes to its neighbours need no report of their own.
  // Page 70 can grow to pages 64 to 127, but stops at the first spared page on either side.
  uint32_t first = written.first;
  uint32_t end = written.end();
  while (first % kPagesPerBlock && !is_spared(first - 1)) --first;
  while (end % kPagesPerBlock && !is_spared(end)) ++end;
  return {first, end - first};
}

// The result is a reference to a member, so it holds only until the next call.
const GuestWrites& MemoryMirror::DrainWrites() {
  // Takes back just the bits that the last list set, and so must come before the list is cleared.
  for (const PendingWrite& write : drained_.list) drained_.pages.Assign(write.unwatched, false);
  drained_.list.clear();
  {
    std::lock_guard lock(pending_mutex_);
    drained_.list.swap(pending_writes_);
    // Read before the total grows, so that it is the number of writes in front of this list.
    drained_.count_before = drained_count_;
    drained_count_ += drained_.list.size();
  }
  for (const PendingWrite& write : drained_.list) {
    const PageRange pages = write.pages();
    for (uint8_t& count : std::span(page_writes_).subspan(pages.first, pages.count)) {
      // Stops at 255 instead of wrapping to 0.
      count += count != UINT8_MAX;
    }
    // The wider unwatched range is used here, not just the written pages, because nothing reports
    // what happens there until the watch is armed again.
    drained_.pages.Assign(write.unwatched, true);
    read_.Assign(write.unwatched, false);
    Forget(write.unwatched);
  }
  if (!drained_.list.empty()) {
    uint32_t pieces = 0;
    // Counts the runs of unarmed pages, which PagesToUnwatch compares with its limit.
    watch_armed_.ForEachRun({0, kPageCount}, false, [&](PageRange) { ++pieces; });
    unwatched_pieces_ = pieces;
  }
  return drained_;
}

void MemoryMirror::ReportHostWrite(GuestRange range) {
  memory_.ReportWrite(range.address, range.length, write_callback_);
}

// Copying a page that the guest has not committed would make the host find room for it, twice.
void MemoryMirror::Prefill() {
  if (!mirror_ || prefill_next_ == kPageCount) return;
  const PageRange part{prefill_next_, kPrefillPagesPerFrame};
  // Covers pages that are not committed as well, although those are not copied.
  ArmWriteWatch(part);
  while (prefill_next_ < part.end()) {
    zub::memory::HeapRegionInfo region;
    memory_.GetPhysicalHeap()->QueryRegionInfo(prefill_next_ * kPageSize, &region);
    // A region may reach beyond this call's part, so the run is cut at its end.
    const PageRange run{prefill_next_,
                        std::min(region.region_size / kPageSize, part.end() - prefill_next_)};
    // Skipped pages stay invalid, and MirrorRead copies them if they are ever asked for.
    if (region.state & zub::memory::kMemoryAllocationCommit) Snapshot(run);
    prefill_next_ = run.end();
  }
}

// Both go together: a page marked valid without a watch would keep stale bytes.
void MemoryMirror::Forget(PageRange pages) {
  mirror_valid_.Assign(pages, false);
  watch_armed_.Assign(pages, false);
}

size_t MemoryMirror::CountPendingWrites() {
  std::lock_guard lock(pending_mutex_);
  return pending_writes_.size();
}

uint32_t MemoryMirror::CountMirroredPages() const {
  uint32_t count = 0;
  for (uint32_t i = 0; i < mirror_valid_.word_count(); ++i) {
    count += std::popcount(mirror_valid_.word(i));
  }
  return count;
}

}  // namespace qx4::d3d9
