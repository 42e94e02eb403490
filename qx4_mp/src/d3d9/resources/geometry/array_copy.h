// A buffer of the device that follows a guest's array, be it of vertices or of indices. It reaches
// as far as draws have read, and doubles when one reads on.
//
// Nobody watches the array, so a draw compares what it is the first to read in a frame with a copy.
// Through one binding games write on behind what they have drawn, in front of it and between.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

#include "d3d9/resources/requests.h"
#include "zub/core/bits.h"
#include "zub/core/page_bitmap.h"

namespace qx4::d3d9 {

// An array as the guest stores it, up to the last item that a draw reads.
struct GuestArray {
  uint64_t SizeOf(uint32_t count) const { return uint64_t{count} * item_size + overhang; }

  const uint8_t* items;
  uint32_t item_size;
  uint32_t overhang = 0;  // how many bytes an item reaches into the next ones
};

template <class Buffer>
class ArrayCopy {
 public:
  Buffer* buffer() const { return buffer_.Get(); }
  uint32_t capacity() const { return capacity_; }  // in items
  // The guest's items, as far as draws have read them.
  const uint8_t* items() const { return items_.get(); }

  // For `needed` of the items that the guest's array has. create(count) makes a dynamic buffer, or
  // none: then it is false.
  template <class Create>
  bool MakeRoom(uint32_t needed, uint32_t available, const GuestArray& array, Create create) {
    if (needed <= capacity_) return true;
    const uint32_t capacity = std::min(std::max(needed, 2 * capacity_), available);
    SetBuffer(create(capacity), capacity);
    if (capacity_) items_ = std::make_unique_for_overwrite<uint8_t[]>(array.SizeOf(capacity_));
    return capacity_ != 0;
  }

  // Copies the items that no draw of this frame has read. Returns how many bytes it has looked at.
  uint64_t Read(ItemRange drawn, const GuestArray& array, uint64_t frame) {
    if (std::exchange(last_frame_, frame) != frame) {
      ++frames_;
      read_.Assign(All(), false);
    }
    const zub::PageRange items = PagesOf(drawn);
    uint64_t bytes = 0;
    bool is_outdated = false;
    read_.ForEachRun(items, false, [&](zub::PageRange run) {
      is_outdated |= !written_.AllAre(run, true) || HasChanged(run, array);
      bytes += array.SizeOf(run.count);
    });
    read_.Assign(items, true);
    if (!is_outdated) return bytes;
    // Where the guest writes, it may also have rewritten what this frame has drawn.
    if (HasChanged(items, array)) DropContents();
    written_.ForEachRun(items, false, [&](zub::PageRange run) {
      const uint64_t offset = uint64_t{run.first} * array.item_size;
      std::memcpy(&items_[offset], array.items + offset, array.SizeOf(run.count));
    });
    return bytes;
  }

  // Brings into the buffer what it lacks of items that have been read. convert(range, all items,
  // destination) writes them. False when the buffer cannot be written.
  template <class Convert>
  bool Write(ItemRange drawn, uint32_t item_size, Convert convert) {
    const uint32_t first = written_.NextUnsetRange(PagesOf(drawn)).first;
    const ItemRange missing{first, drawn.end};
    if (missing.empty()) return true;
    void* data;
    if (FAILED(buffer_->Lock(missing.first * item_size, missing.count() * item_size, &data,
                             is_outdated_ ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE))) {
      SetBuffer(nullptr, 0);
      return false;
    }
    is_outdated_ = false;
    convert(missing, items_.get(), static_cast<uint8_t*>(data));
    buffer_->Unlock();
    written_.Assign(PagesOf(missing), true);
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

  static zub::PageRange PagesOf(ItemRange items) { return {items.first, items.count()}; }
  zub::PageRange All() const { return {0, capacity_}; }

  // The neighbours count too, when items reach into each other.
  bool HasChanged(zub::PageRange items, const GuestArray& array) const {
    const uint32_t reach = zub::DivideRoundingUp(array.overhang, array.item_size);
    const uint32_t first = items.first - std::min(items.first, reach);
    const uint32_t end = std::min(items.end() + reach, capacity_);
    bool has_changed = false;
    written_.ForEachRun({first, end - first}, true, [&](zub::PageRange run) {
      const uint64_t offset = uint64_t{run.first} * array.item_size;
      has_changed |= std::memcmp(&items_[offset], array.items + offset, array.SizeOf(run.count));
    });
    return has_changed;
  }

  // Earlier draws may still read the buffer, so it gets other memory.
  void DropContents() {
    written_.Assign(All(), false);
    is_outdated_ = was_rewritten_ = true;
  }

  void SetBuffer(platform::ComPtr<Buffer> buffer, uint32_t capacity) {
    buffer_ = std::move(buffer);
    capacity_ = buffer_ ? capacity : 0;
    read_ = zub::PageBitmap(capacity_);
    written_ = zub::PageBitmap(capacity_);
    is_outdated_ = false;
  }

  platform::ComPtr<Buffer> buffer_;
  uint32_t capacity_ = 0;
  std::unique_ptr<uint8_t[]> items_;
  zub::PageBitmap read_;      // items that the last frame has read
  zub::PageBitmap written_;   // items that the buffer holds
  bool is_outdated_ = false;  // all that the buffer holds
  bool was_rewritten_ = false;
  uint64_t frames_ = 0;  // in which it was drawn from
  uint64_t last_frame_ = 0;
};

}  // namespace qx4::d3d9
