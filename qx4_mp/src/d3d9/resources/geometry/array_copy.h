// A buffer of the device that follows a guest's array, be it of vertices or of indices. It reaches
// as far as draws have read, and doubles when one reads on.
//
// Nobody watches them, so a draw checks what it reads: by a hash of each block, once in a frame.
// Games write on behind what they have drawn, through the same binding. So a block's hash covers
// only what has been drawn from it, and the rest is taken when a draw reads it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "d3d9/resources/requests.h"

namespace qx4::d3d9 {

template <class Buffer, uint32_t kItemsPerBlock>
class ArrayCopy {
 public:
  Buffer* buffer() const { return buffer_.Get(); }
  uint32_t capacity() const { return capacity_; }  // in items

  // For `needed` of the items that the guest's array has. create(count) makes a dynamic buffer, or
  // none: then it is false.
  template <class Create>
  bool MakeRoom(uint32_t needed, uint32_t available, Create create) {
    if (needed <= capacity_) return true;
    const uint32_t capacity = std::min(std::max(needed, 2 * capacity_), available);
    SetBuffer(create(capacity), capacity);
    return capacity_ != 0;
  }

  // Brings the items into the buffer as far as it lacks them. hash(range) is that of the guest's,
  // and convert(range, destination) writes them. False when the buffer cannot be written.
  template <class Hash, class Convert>
  bool Update(ItemRange items, uint32_t item_size, uint64_t frame, Hash hash, Convert convert) {
    const auto [missing, replaces] = TakeMissing(items, frame, hash);
    if (missing.empty()) return true;
    void* data;
    if (FAILED(buffer_->Lock(missing.first * item_size, missing.count() * item_size, &data,
                             replaces ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE))) {
      SetBuffer(nullptr, 0);
      return false;
    }
    convert(missing, static_cast<uint8_t*>(data));
    buffer_->Unlock();
    return true;
  }

  // Whether the guest has ever rewritten items that were drawn.
  bool was_rewritten() const { return was_rewritten_; }

  // A buffer is kept for as many frames without a draw as it was drawn in before. So buffers of
  // what the guest streams go at once, and others stay for a while.
  bool IsUnused(uint64_t frame) const {
    return frame > last_frame_ + std::min(frames_, kLongestPause);
  }

 private:
  static constexpr uint64_t kLongestPause = 600;

  struct Block {
    uint64_t hash = 0;   // of the items up to `end`
    uint64_t frame = 0;  // that has checked it last
    uint32_t end = 0;    // 0: the buffer has none of it
  };
  struct Missing {
    ItemRange items;
    bool replaces = false;  // others, which earlier draws may still read
  };

  template <class Hash>
  Missing TakeMissing(ItemRange items, uint64_t frame, Hash hash) {
    frames_ += std::exchange(last_frame_, frame) != frame;
    ItemRange missing;
    for (uint32_t i = items.first / kItemsPerBlock; i * kItemsPerBlock < items.end; ++i) {
      Block& block = blocks_[i];
      const uint32_t first = i * kItemsPerBlock;
      const uint32_t end = std::min(items.end, first + kItemsPerBlock);
      // A block between missing ones is written too, and so must not have changed.
      if (block.frame == frame && end <= block.end && missing.empty()) continue;
      // Before the old items are checked, since the guest may write meanwhile.
      const uint64_t grown_hash = end > block.end ? hash(ItemRange{first, end}) : 0;
      if (block.end && hash(ItemRange{first, block.end}) != block.hash) {
        std::ranges::fill(blocks_, Block{});
        was_rewritten_ = true;
        return {TakeMissing(items, frame, hash).items, true};
      }
      block.frame = frame;
      if (end <= block.end) continue;
      if (missing.empty()) missing.first = std::max(first, block.end);
      missing.end = end;
      block = {grown_hash, frame, end};
    }
    return {missing};
  }

  void SetBuffer(platform::ComPtr<Buffer> buffer, uint32_t capacity) {
    buffer_ = std::move(buffer);
    capacity_ = buffer_ ? capacity : 0;
    blocks_.assign(capacity_ / kItemsPerBlock + 1, {});
  }

  platform::ComPtr<Buffer> buffer_;
  uint32_t capacity_ = 0;
  std::vector<Block> blocks_;
  bool was_rewritten_ = false;
  uint64_t frames_ = 0;  // in which it was drawn from
  uint64_t last_frame_ = 0;
};

}  // namespace qx4::d3d9
