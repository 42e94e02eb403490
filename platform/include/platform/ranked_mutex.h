// Mutexes that know their place in the order in which a thread may take several.
//
// docs/architecture.md has the order. A rank's tens are the number in that list, its ones the place
// in the line. Where assertions are on, a thread that takes a mutex that comes before another one
// that it has ends the program, and the terminal names both.
#pragma once

#include <chrono>
#include <cstdint>

namespace platform {

struct LockRank {
  uint32_t number;
  const char* name;
};

inline constexpr LockRank kGuestMutexRank = {20, "the process-wide lock"};

#ifdef NDEBUG
inline void CheckLockRank(const LockRank&) {}
inline void NoteLocked(const LockRank&) {}
inline void NoteUnlocked(const LockRank&) {}
#else
void CheckLockRank(const LockRank& rank);
void NoteLocked(const LockRank& rank);
void NoteUnlocked(const LockRank& rank);
#endif

// Condition variables take it for the plain mutex, which is not checked.
template <class Mutex>
class RankedMutex : public Mutex {
 public:
  constexpr RankedMutex(uint32_t number, const char* name) : rank_{number, name} {}

  void lock() {
    CheckLockRank(rank_);
    Mutex::lock();
    NoteLocked(rank_);
  }
  bool try_lock() { return NoteIf(Mutex::try_lock()); }
  bool try_lock_for(std::chrono::nanoseconds longest) {
    CheckLockRank(rank_);
    return NoteIf(Mutex::try_lock_for(longest));
  }
  void unlock() {
    NoteUnlocked(rank_);
    Mutex::unlock();
  }

 private:
  bool NoteIf(bool locked) {
    if (locked) NoteLocked(rank_);
    return locked;
  }

  const LockRank rank_;
};

}  // namespace platform
