// Those who have made something of the GPU's copy of guest memory, and want to know when it
// changes.
//
// The caller holds GlobalMutex, and the callbacks run under it, on the thread that made the change.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "zub/core/global_mutex.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics {

class MemoryWatches {
 public:
  // `first` and `last` are bytes of whole pages; the last one is included.
  using GlobalWatchCallback = void (*)(GlobalLock& lock, void* context, uint32_t first,
                                       uint32_t last, bool invalidated_by_gpu);
  using WatchCallback = void (*)(GlobalLock& lock, void* context, uint64_t data, uint64_t data2,
                                 bool invalidated_by_gpu);

  struct GlobalWatch {
    GlobalWatchCallback callback;
    void* context;
  };

  struct WatchNode;
  struct WatchRange {
    WatchCallback callback;
    void* context;
    uint64_t data;
    uint64_t data2;
    uint32_t first;
    uint32_t last;
    WatchNode* first_node;
  };

  // A range has one node in the list of each bucket that it touches.
  struct WatchNode {
    WatchRange* range;
    WatchNode* next_of_range;
    WatchNode* next_in_bucket;
    WatchNode** link_to_this;
  };

  GlobalWatch* Add(const GlobalWatch& watch);
  void Remove(GlobalWatch* watch);
  WatchRange* Add(const WatchRange& watch);
  void Remove(WatchRange* watch);

  // Tells the global watches, then tells and removes the ranges that overlap.
  void Fire(GlobalLock& lock, uint32_t first, uint32_t last, bool invalidated_by_gpu);
  // Fires all of memory, and frees the records of the ranges.
  void FireAll(GlobalLock& lock, bool invalidated_by_gpu);

 private:
  static constexpr uint32_t kBucketShift = 22;

  // Records that keep their addresses and are used again.
  template <class Record>
  struct Pool {
    Record* Take(const Record& contents);

    std::deque<Record> records;
    std::vector<Record*> free;
  };

  std::vector<std::unique_ptr<GlobalWatch>> global_watches_;
  std::array<WatchNode*, (xenos::kPhysicalMemorySize >> kBucketShift)> buckets_{};
  Pool<WatchRange> ranges_;
  Pool<WatchNode> nodes_;
};

}  // namespace zub::graphics
