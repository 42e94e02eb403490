// A byte ring over a buffer that somebody else owns, usually in guest memory. It does not track how
// full it is: the two offsets move independently.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>

namespace zub {

class RingBuffer {
 public:
  // Up to two pieces; `second` is set only when the request reaches the end of the ring.
  struct ReadSpan {
    const uint8_t* first = nullptr;
    const uint8_t* second = nullptr;
    uint32_t first_length = 0;
    uint32_t second_length = 0;
  };

  RingBuffer(uint8_t* buffer, uint32_t capacity) : buffer_(buffer), capacity_(capacity) {}

  uint8_t* buffer() const { return buffer_; }
  uint32_t capacity() const { return capacity_; }
  uint32_t read_offset() const { return read_offset_; }
  uint32_t write_offset() const { return write_offset_; }
  void set_read_offset(uint32_t offset) { read_offset_ = offset; }
  void set_write_offset(uint32_t offset) { write_offset_ = offset; }

  void SkipRead(uint32_t count);
  void SkipWrite(uint32_t count);
  ReadSpan SpanForRead(uint32_t count) const;
  void CommitRead(const ReadSpan& span);
  uint32_t ReadInto(uint8_t* destination, uint32_t count);
  uint32_t WriteFrom(const uint8_t* source, uint32_t count);

 private:
  uint32_t OffsetAfter(uint32_t offset, uint32_t count) const;

  uint8_t* buffer_;
  uint32_t capacity_;
  uint32_t read_offset_ = 0;
  uint32_t write_offset_ = 0;
};

}  // namespace zub
