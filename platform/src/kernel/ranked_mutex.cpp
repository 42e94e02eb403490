/*
 * Stops debug builds at the first lock taken out of order. Each thread lists the ranks that it
 * holds, and CheckLockRank compares a new one with them and with the GuestMutex, while NoteLocked
 * and NoteUnlocked keep the list.
 */
#include "platform/ranked_mutex.h"

#ifndef NDEBUG

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#include "platform/guest_code.h"

namespace platform {
namespace {

// What the thread holds, but for the GuestMutex, which knows that itself.
struct HeldLocks {
  std::array<const LockRank*, 32> ranks;
  size_t count;
};
thread_local constinit HeldLocks held{};

void CheckBehind(const LockRank& rank, const LockRank& other) {
  // Ranks must not fall: 5 after 3 or after 5 passes, 3 after 5 aborts.
  if (rank.number >= other.number) return;
  std::fprintf(stderr, "Lock order: %s (%u) is taken after %s (%u)\n", rank.name, rank.number,
               other.name, other.number);
  std::abort();
}

}  // namespace

void CheckLockRank(const LockRank& rank) {
  const auto end = held.ranks.begin() + held.count;
  if (std::find(held.ranks.begin(), end, &rank) != end) return;  // it is recursive
  if (thread_mark.mutex) CheckBehind(rank, kGuestMutexRank);
  for (auto other = held.ranks.begin(); other != end; ++other) CheckBehind(rank, **other);
}

void NoteLocked(const LockRank& rank) {
  // A full list takes no more entries, which is why NoteUnlocked accepts a rank that it can't
  // find.
  if (held.count < held.ranks.size()) held.ranks[held.count++] = &rank;
}

void NoteUnlocked(const LockRank& rank) {
  const auto end = held.ranks.begin() + held.count;
  const auto found = std::find(held.ranks.begin(), end, &rank);
  if (found == end) return;
  // Locks may be released in any order, so the later entries close the gap.
  std::copy(found + 1, end, found);
  --held.count;
}

}  // namespace platform

#endif
