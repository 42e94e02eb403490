/*
 * Copies bytes into and out of a circular buffer in at most two pieces, the second at the buffer's
 * front. ReadInto takes a span, copies it and commits it. Counts are cut to the capacity alone, so
 * the caller must know how much is filled.
 */
#include "zub/core/ring_buffer.h"

#include <algorithm>
#include <cstring>

namespace zub {

void RingBuffer::SkipRead(uint32_t count) { read_offset_ = OffsetAfter(read_offset_, count); }
void RingBuffer::SkipWrite(uint32_t count) { write_offset_ = OffsetAfter(write_offset_, count); }

uint32_t RingBuffer::OffsetAfter(uint32_t offset, uint32_t count) const {
  // The sum has 64 bits so that it cannot wrap: with capacity 100, offset 90 and count 25 give
  // 115, then 15.
  const uint64_t next = uint64_t{offset} + count;
  if (next < capacity_) return static_cast<uint32_t>(next);
  return capacity_ ? static_cast<uint32_t>(next % capacity_) : 0;
}

RingBuffer::ReadSpan RingBuffer::SpanForRead(uint32_t count) const {
  count = std::min(count, capacity_);
  if (!count) return {};
  const uint32_t to_end = capacity_ - read_offset_;
  // A read that ends exactly at the buffer's end takes the split form with a second length of 0,
  // so CommitRead sets the offset to 0 and not to the capacity.
  if (count < to_end) return {buffer_ + read_offset_, nullptr, count, 0};
  return {buffer_ + read_offset_, buffer_, to_end, count - to_end};
}

void RingBuffer::CommitRead(const ReadSpan& span) {
  read_offset_ = span.second ? span.second_length : read_offset_ + span.first_length;
}

uint32_t RingBuffer::ReadInto(uint8_t* destination, uint32_t count) {
  const ReadSpan span = SpanForRead(count);
  if (span.first) std::memcpy(destination, span.first, span.first_length);
  if (span.second) std::memcpy(destination + span.first_length, span.second, span.second_length);
  CommitRead(span);
  return span.first_length + span.second_length;
}

uint32_t RingBuffer::WriteFrom(const uint8_t* source, uint32_t count) {
  count = std::min(count, capacity_);
  // With capacity 8 and offset 6, 5 bytes go as 2 at the end and 3 at the front.
  const uint32_t to_end = std::min(count, capacity_ - write_offset_);
  std::memcpy(buffer_ + write_offset_, source, to_end);
  std::memcpy(buffer_, source + to_end, count - to_end);
  SkipWrite(count);
  return count;
}

}  // namespace zub
