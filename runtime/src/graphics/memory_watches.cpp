/*
 * Calls back when a span of guest physical memory is invalidated: global watches each time, range
 * watches once. A range has a node in the linked list of every bucket it touches, so Fire searches
 * only the buckets its span covers. Fired and removed ranges return to pools for reuse, so a
 * pointer to one is dead from then on.
 */
#include "zub/graphics/memory_watches.h"

namespace zub::graphics {

template <class Record>
Record* MemoryWatches::Pool<Record>::Take(const Record& contents) {
  if (free.empty()) return &records.emplace_back(contents);
  Record* const record = free.back();
  free.pop_back();
  *record = contents;
  return record;
}

MemoryWatches::GlobalWatch* MemoryWatches::Add(const GlobalWatch& watch) {
  return global_watches_.emplace_back(std::make_unique<GlobalWatch>(watch)).get();
}

void MemoryWatches::Remove(GlobalWatch* watch) {
  std::erase_if(global_watches_, [watch](const auto& held) { return held.get() == watch; });
}

MemoryWatches::WatchRange* MemoryWatches::Add(const WatchRange& watch) {
  WatchRange* const range = ranges_.Take(watch);
  for (uint32_t bucket = range->first >> kBucketShift; bucket <= range->last >> kBucketShift;
       ++bucket) {
    WatchNode*& head = buckets_[bucket];
    // link_to_this holds the address of whichever pointer leads to the node, at first the bucket's
    // head, so Remove can unlink it without walking the list.
    WatchNode* const node = nodes_.Take({.range = range,
                                         .next_of_range = range->first_node,
                                         .next_in_bucket = head,
                                         .link_to_this = &head});
    if (head) head->link_to_this = &node->next_in_bucket;
    head = range->first_node = node;
  }
  return range;
}

void MemoryWatches::Remove(WatchRange* watch) {
  for (WatchNode* node = watch->first_node; node; node = node->next_of_range) {
    *node->link_to_this = node->next_in_bucket;
    if (node->next_in_bucket) node->next_in_bucket->link_to_this = node->link_to_this;
    // The freed node keeps its fields, so the loop can still read next_of_range from it.
    nodes_.free.push_back(node);
  }
  ranges_.free.push_back(watch);
}

void MemoryWatches::Fire(GlobalLock& lock, uint32_t first, uint32_t last, bool invalidated_by_gpu) {
  for (const auto& watch : global_watches_) {
    watch->callback(lock, watch->context, first, last, invalidated_by_gpu);
  }
  for (uint32_t bucket = first >> kBucketShift; bucket <= last >> kBucketShift; ++bucket) {
    for (WatchNode* node = buckets_[bucket]; node;) {
      WatchRange* const range = node->range;
      // Both ends are inclusive. Sharing a bucket is not enough, as a bucket also holds ranges
      // beside the span.
      const bool overlaps = range->first <= last && range->last >= first;
      if (overlaps) {
        range->callback(lock, range->context, range->data, range->data2, invalidated_by_gpu);
      }
      // The next watch is looked up after the callback, which may have removed the one that was
      // next.
      node = node->next_in_bucket;
      // This also takes the range out of later buckets, so one that spans several is called once.
      // Its callback must not remove it too, or it would enter the free list twice.
      if (overlaps) Remove(range);
    }
  }
}

void MemoryWatches::FireAll(GlobalLock& lock, bool invalidated_by_gpu) {
  Fire(lock, 0, xenos::kPhysicalMemorySize - 1, invalidated_by_gpu);
  // The heads point into nodes_, so they must be cleared along with the pools.
  buckets_ = {};
  ranges_ = {};
  nodes_ = {};
}

}  // namespace zub::graphics
