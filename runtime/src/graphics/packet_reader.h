// The words of a command buffer that are still to be executed.
#pragma once

#include <cstdint>
#include <vector>

#include "zub/graphics/packets.h"

namespace zub::graphics {

class PacketReader {
 public:
  // A whole buffer.
  PacketReader(uint32_t address, pm4::Payload words)
      : address_(address), words_(words), words_left_(static_cast<uint32_t>(words.size())) {}

  // A ring, from one index up to another.
  PacketReader(uint32_t address, pm4::Payload ring, uint32_t read_index, uint32_t write_index)
      : address_(address),
        words_(ring),
        position_(read_index % ring.size()),
        words_left_((write_index % ring.size() + ring.size() - position_) % ring.size()) {}

  uint32_t words_left() const { return words_left_; }
  uint32_t address() const { return address_ + position_ * sizeof(be_u32); }
  uint32_t Peek() const { return words_[position_]; }

  // Takes the next words, at most `words_left`. They stay in guest memory, unless they go round the
  // ring's end.
  pm4::Payload Take(uint32_t count) {
    const pm4::Payload to_end = words_.subspan(position_);
    words_left_ -= count;
    position_ += count;
    if (position_ >= words_.size()) position_ -= words_.size();
    if (count <= to_end.size()) return to_end.first(count);

    joined_.assign(to_end.begin(), to_end.end());
    joined_.insert(joined_.end(), words_.begin(), words_.begin() + position_);
    return joined_;
  }

 private:
  const uint32_t address_;
  const pm4::Payload words_;
  uint32_t position_ = 0;
  uint32_t words_left_;
  std::vector<be_u32> joined_;
};

}  // namespace zub::graphics
