// The hash table of the tracker's caches: flat arrays, linear probing, no allocation for an entry.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace qx4::d3d9 {

inline constexpr uint64_t kGoldenRatio = 0x9E3779B97F4A7C15;

// A key made of several values.
template <class... More>
constexpr uint64_t HashCombine(uint64_t hash, uint64_t value, More... more) {
  hash *= kGoldenRatio;
  hash ^= (hash >> 2) + value + (hash << 6) + kGoldenRatio;
  if constexpr (sizeof...(more) != 0) return HashCombine(hash, more...);
  return hash;
}

template <class Slot>
class SlotTable {
 public:
  size_t size() const { return live_; }

  Slot* Find(uint64_t key) {
    for (size_t i = ProbeStart(key); control_[i] != kEmpty; i = Next(i)) {
      if (control_[i] == kFull && keys_[i] == key) return &slots_[i];
    }
    return nullptr;
  }

  // This may move every slot of the table.
  Slot& FindOrInsert(uint64_t key) {
    if (used_ * 4 + 4 >= capacity() * 3) {
      Rehash(live_ * 4 >= capacity() ? capacity() * 2 : capacity());
    }
    if (Slot* const slot = Find(key)) return *slot;
    size_t i = ProbeStart(key);
    while (control_[i] == kFull) i = Next(i);
    used_ += control_[i] == kEmpty;
    ++live_;
    control_[i] = kFull;
    keys_[i] = key;
    return slots_[i];
  }

  // visit(key, slot), in the order of the slots.
  template <class Visit>
  void ForEach(Visit visit) {
    for (size_t i = 0; i < capacity(); ++i) {
      if (control_[i] == kFull) visit(keys_[i], slots_[i]);
    }
  }

  // Returns how many slots were erased.
  template <class Predicate>
  size_t EraseIf(Predicate is_erased) {
    const size_t live_before = live_;
    for (size_t i = 0; i < capacity(); ++i) {
      if (control_[i] != kFull || !is_erased(slots_[i])) continue;
      control_[i] = kErased;
      slots_[i] = Slot{};
      --live_;
    }
    return live_before - live_;
  }

 private:
  enum Control : uint8_t { kEmpty, kFull, kErased };
  static constexpr size_t kFirstCapacity = 64;

  size_t capacity() const { return keys_.size(); }
  size_t Next(size_t i) const { return (i + 1) & (capacity() - 1); }
  size_t ProbeStart(uint64_t key) const {
    const uint64_t hash = (key ^ key >> 33) * 0xFF51AFD7ED558CCD;
    return (hash ^ hash >> 29) & (capacity() - 1);
  }

  void Rehash(size_t new_capacity) {
    SlotTable old = std::move(*this);
    keys_.assign(new_capacity, 0);
    control_.assign(new_capacity, kEmpty);
    slots_ = std::vector<Slot>(new_capacity);
    live_ = used_ = 0;
    old.ForEach([&](uint64_t key, Slot& slot) { FindOrInsert(key) = std::move(slot); });
  }

  std::vector<uint64_t> keys_ = std::vector<uint64_t>(kFirstCapacity);
  std::vector<Control> control_ = std::vector<Control>(kFirstCapacity);
  std::vector<Slot> slots_ = std::vector<Slot>(kFirstCapacity);
  size_t live_ = 0;
  size_t used_ = 0;  // with the slots that were erased
};

}  // namespace qx4::d3d9
