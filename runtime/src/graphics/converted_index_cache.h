// What has been made of the guest's index buffers in this frame, until the guest writes to them.
//
// The command thread looks up and stores; any thread invalidates, holding GlobalMutex. So nothing
// that takes that lock, or touches guest memory, is done under the cache's own.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/page_bitmap.h"
#include "zub/graphics/primitive_processor.h"

namespace zub::memory {
struct PhysicalWriteCallback;
}

namespace zub::graphics {

// All that a conversion depends on, besides the indices.
struct ConvertedIndexKey {
  uint32_t base;
  uint32_t count;
  xenos::IndexFormat format;
  xenos::Endian endian;
  std::optional<uint32_t> reset_index;  // as it lies in memory
  xenos::PrimitiveType converted_type;  // kNone when the primitives stay
  bool mask_and_swap;

  uint32_t size() const { return count * xenos::IndexSize(format); }
  bool operator==(const ConvertedIndexKey&) const = default;
};

class ConvertedIndexCache {
 public:
  using HostIndices = PrimitiveProcessor::HostIndices;

  explicit ConvertedIndexCache(memory::Memory& memory) : memory_(memory) {}
  ~ConvertedIndexCache();

  // A miss begins to watch the buffer. The caller reads it then, and stores what it has made.
  std::optional<HostIndices> Lookup(const ConvertedIndexKey& key);
  // Called after a miss of that key. Nothing is kept when the guest has written to the buffer
  // since.
  void Store(const ConvertedIndexKey& key, const HostIndices& result);

  // Answers {start, length} of the range that the cache needs no watch on any more.
  std::pair<uint32_t, uint32_t> Invalidate(uint32_t start, uint32_t length, bool exact);
  void Clear();

 private:
  // Larger than any index buffer: one ends in the bucket that it begins in, or in the next.
  static constexpr uint32_t kBucketSize = 0x40000;
  static constexpr uint32_t kBucketCount = xenos::kPhysicalMemorySize / kBucketSize;

  struct KeyHash {
    size_t operator()(const ConvertedIndexKey& key) const {
      return uint64_t{key.count} << 32 | key.base;
    }
  };

  memory::Memory& memory_;
  memory::PhysicalWriteCallback* write_callback_ = nullptr;  // from the first miss on

  platform::RankedMutex<std::mutex> mutex_{31, "the converted indices'"};  // guards what follows
  std::unordered_map<ConvertedIndexKey, HostIndices, KeyHash> entries_;
  std::array<std::vector<ConvertedIndexKey>, kBucketCount> keys_by_first_bucket_;
  PageBitmap used_buckets_{kBucketCount};
  std::optional<ConvertedIndexKey> awaited_key_;  // the last miss, while its buffer is unchanged
};

}  // namespace zub::graphics
