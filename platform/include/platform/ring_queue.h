// A queue for the paths of a frame. Unlike std::deque it keeps its memory: once it has had its
// greatest length, it allocates no more.
#pragma once

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace platform {

template <class T>
class RingQueue {
 public:
  bool empty() const { return size_ == 0; }
  size_t size() const { return size_; }

  T& front() { return *slots_[first_]; }
  T& back() { return *slots_[(first_ + size_ - 1) % slots_.size()]; }

  void push_back(T item) {
    if (size_ == slots_.size()) Grow();
    slots_[(first_ + size_++) % slots_.size()].emplace(std::move(item));
  }

  void pop_front() {
    slots_[first_].reset();
    first_ = (first_ + 1) % slots_.size();
    --size_;
  }

  T TakeFront() {
    T item = std::move(front());
    pop_front();
    return item;
  }

  void clear() {
    while (!empty()) pop_front();
  }

 private:
  void Grow() {
    constexpr size_t kFirstCapacity = 16;
    std::rotate(slots_.begin(), slots_.begin() + std::exchange(first_, 0), slots_.end());
    slots_.resize(std::max(2 * size_, kFirstCapacity));
  }

  std::vector<std::optional<T>> slots_;
  size_t first_ = 0;
  size_t size_ = 0;
};

}  // namespace platform
