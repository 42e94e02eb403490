/*
 * Keeps converted index buffers by key and drops them when the guest's memory under them is
 * written. A miss in Lookup notes the key before it watches the range, so a write that comes while
 * the caller converts clears the note in Invalidate, and Store then discards the outdated result.
 */
#include "converted_index_cache.h"

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/memory/memory.h"

namespace zub::graphics {

ConvertedIndexCache::~ConvertedIndexCache() {
  if (write_callback_) memory_.RemovePhysicalWriteCallback(write_callback_);
}

std::optional<ConvertedIndexCache::HostIndices> ConvertedIndexCache::Lookup(
    const ConvertedIndexKey& key) {
  {
    const std::lock_guard lock(mutex_);
    if (const auto found = entries_.find(key); found != entries_.end()) return found->second;
    awaited_key_ = key;
  }
  if (!write_callback_) {
    write_callback_ = memory_.AddPhysicalWriteCallback(
        [](void* self, uint32_t start, uint32_t length, bool exact) {
          return static_cast<ConvertedIndexCache*>(self)->Invalidate(start, length, exact);
        },
        this);
  }
  memory_.WatchPhysicalRange(key.base, key.size());
  return std::nullopt;
}

void ConvertedIndexCache::Store(const ConvertedIndexKey& key, const HostIndices& result) {
  const std::lock_guard lock(mutex_);
  if (std::exchange(awaited_key_, std::nullopt) != key) return;
  const uint32_t bucket = key.base / kBucketSize;
  entries_.emplace(key, result);
  keys_by_first_bucket_[bucket].push_back(key);
  used_buckets_.Assign({bucket, 1}, true);
}

std::pair<uint32_t, uint32_t> ConvertedIndexCache::Invalidate(uint32_t start, uint32_t length,
                                                              bool exact) {
  if (length == 0 || start >= xenos::kPhysicalMemorySize) return {0, UINT32_MAX};
  // Cut to the end of memory without a sum that could overflow.
  uint32_t end = start + std::min(length, xenos::kPhysicalMemorySize - start);
  // The whole buckets around an inexact write go at once: 0x41000 to 0x41100 becomes 0x40000 to
  // 0x80000.
  if (!exact) {
    start = RoundDown(start, kBucketSize);
    end = RoundUp(end, kBucketSize);
  }
  const auto overlaps = [=](const ConvertedIndexKey& key) {
    return key.base < end && key.base + key.size() > start;
  };

  const std::lock_guard lock(mutex_);
  if (awaited_key_ && overlaps(*awaited_key_)) awaited_key_.reset();
  // A buffer may reach in from the bucket before, so a write in bucket 3 searches 2 and 3. The
  // maximum keeps bucket 0 from wrapping.
  const uint32_t first_bucket = std::max(start / kBucketSize, 1u) - 1;
  const PageRange buckets{first_bucket, (end - 1) / kBucketSize - first_bucket + 1};
  used_buckets_.ForEachRun(buckets, true, [&](PageRange used) {
    for (uint32_t bucket = used.first; bucket < used.end(); ++bucket) {
      std::erase_if(keys_by_first_bucket_[bucket], [&](const ConvertedIndexKey& key) {
        return overlaps(key) && entries_.erase(key);
      });
    }
  });
  return {start, end - start};
}

// The write watches stay: when they fire, there is nothing left to invalidate.
void ConvertedIndexCache::Clear() {
  const std::lock_guard lock(mutex_);
  for (const auto& [key, result] : entries_) keys_by_first_bucket_[key.base / kBucketSize].clear();
  entries_.clear();
  used_buckets_.Assign({0, kBucketCount}, false);
}

}  // namespace zub::graphics
