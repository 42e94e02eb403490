// Reads fields of bits, the most significant first. Behind the end there are zeros.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#include "zub/core/endian.h"

namespace zub::audio {

// The offset counts bits and never passes the end, so BitsRemaining cannot wrap.
class BitCursor {
 public:
  explicit BitCursor(std::span<const uint8_t> bytes, size_t offset = 0) : bytes_(bytes) {
    Advance(offset);
  }

  size_t offset() const { return offset_; }
  size_t BitsRemaining() const { return 8 * bytes_.size() - offset_; }
  void Advance(size_t count) { offset_ += std::min(count, BitsRemaining()); }

  // 1 to 57 bits.
  uint64_t Peek(size_t count) const {
    const std::span rest = bytes_.subspan(offset_ / 8);
    uint64_t window = 0;
    if (rest.size() >= sizeof(window)) {
      std::memcpy(&window, rest.data(), sizeof(window));
    } else {
      // The bytes that are missing stay zero.
      std::ranges::copy(rest, reinterpret_cast<uint8_t*>(&window));
    }
    // Up to 7 bits are shifted out in front, which leaves 57 of 64. With bytes AB CD, offset 4 and
    // count 8, the left shift brings BCD to the top and the right shift by 56 leaves BC.
    return ByteSwap(window) << offset_ % 8 >> (64 - count);
  }

  uint64_t Read(size_t count) {
    const uint64_t value = Peek(count);
    Advance(count);
    return value;
  }

 private:
  std::span<const uint8_t> bytes_;
  size_t offset_ = 0;
};

}  // namespace zub::audio
