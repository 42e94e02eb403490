// The state of every page that the memory calls manage, one byte for each.
//
// It is written under the memory lock and read without it, by fault handlers among others. It
// covers the whole user address space in leaves of 4 GiB, which are made on first use and stay.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace platform {

inline constexpr size_t kPageShift = 12;
inline constexpr size_t kPageSize = size_t{1} << kPageShift;

// From kNoAccess on the page is committed.
enum class PageState : uint8_t {
  kFree,
  kReserved,
  kNoAccess,
  kReadOnly,
  kReadWrite,
  kExecuteRead,
  kExecuteReadWrite,
};

class PageTable {
 public:
  static constexpr size_t kPageCount = size_t{1} << (47 - kPageShift);

  PageState StateOf(size_t page) const;

  // Counts the pages from `page` on, up to `end`, that are in its state. The count ends where
  // another reservation begins.
  size_t CountAlike(size_t page, size_t end = kPageCount) const;

  // False when the host has no memory for the table itself.
  bool Prepare(size_t page, size_t count);
  void SetReservation(size_t page, size_t count, PageState state);
  void SetState(size_t page, size_t count, PageState state);
  void Clear(size_t page, size_t count);

 private:
  static constexpr size_t kLeafPages = size_t{1} << (32 - kPageShift);
  // Set in the first page of a reservation.
  static constexpr uint8_t kReservationStart = 0x80;

  void Fill(size_t page, size_t count, uint8_t value);

  std::atomic<uint8_t*> leaves_[kPageCount / kLeafPages] = {};
};

}  // namespace platform
