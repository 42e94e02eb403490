/*
 * Checks the byte-swapping copies, the stream of typed values and the ring buffer on small local
 * arrays whose contents are known byte by byte. One test body serves each pair of an aligned and
 * an unaligned swap function and works out the expected bytes from a table. A stream goes on from
 * its start offset and stays failed once a read or write does not fit. A ring hands out a region
 * as up to two spans, and its offsets wrap to 0 at its capacity.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "zub/core/byte_stream.h"
#include "zub/core/ring_buffer.h"
#include "zub/core/swap_copy.h"

namespace {

using testing::ElementsAre;
using zub::RingBuffer;
using zub::stream::ByteStream;

struct SwapCase {
  const char* name;
  void (*aligned)(void*, const void*, size_t);
  void (*unaligned)(void*, const void*, size_t);
  size_t width;
  std::array<uint8_t, 8> order;  // which source byte each byte of an element takes
};

void PrintTo(const SwapCase& swap, std::ostream* out) { *out << swap.name; }

class SwapCopy : public testing::TestWithParam<SwapCase> {};

TEST_P(SwapCopy, ConvertsExactlyItsElements) {
  const SwapCase& swap = GetParam();
  alignas(16) uint8_t source[512 + 1];
  std::iota(std::begin(source), std::end(source), 0);

  // 0 must write nothing, and the odd counts leave a rest behind blocks of two or more elements.
  for (const size_t count : {0, 1, 3, 7, 9, 35}) {
    const size_t size = count * swap.width;
    alignas(16) uint8_t expected[512 + 1];
    // The filler behind the last element must survive, which catches a function that rounds its
    // work up to a whole vector.
    std::fill(std::begin(expected), std::end(expected), 0xEE);
    for (size_t i = 0; i < size; ++i) {
      // With "16In32" byte 5 lies in the element that starts at 5 / 4 * 4 = 4 and takes source
      // byte 4 + order[1] = 7.
      expected[i] = source[i / swap.width * swap.width + swap.order[i % swap.width]];
    }

    alignas(16) uint8_t copy[512 + 1];
    std::fill(std::begin(copy), std::end(copy), 0xEE);
    swap.aligned(copy, source, count);
    EXPECT_TRUE(std::equal(std::begin(copy), std::end(copy), expected)) << count;

    std::fill(std::begin(copy), std::end(copy), 0xEE);
    swap.unaligned(copy + 1, source, count);
    EXPECT_TRUE(std::equal(copy + 1, std::end(copy), expected)) << count;

    // Source and destination may be the same, so an element has to be read whole before it is
    // written.
    std::copy_n(source, size, copy);
    swap.aligned(copy, copy, count);
    EXPECT_TRUE(std::equal(copy, copy + size, expected)) << count;
  }
}

INSTANTIATE_TEST_SUITE_P(
    , SwapCopy,
    testing::Values(
        SwapCase{"16", zub::SwapCopy16Aligned, zub::SwapCopy16Unaligned, 2, {1, 0}},
        SwapCase{"32", zub::SwapCopy32Aligned, zub::SwapCopy32Unaligned, 4, {3, 2, 1, 0}},
        SwapCase{
            "64", zub::SwapCopy64Aligned, zub::SwapCopy64Unaligned, 8, {7, 6, 5, 4, 3, 2, 1, 0}},
        SwapCase{
            "16In32", zub::SwapCopy16In32Aligned, zub::SwapCopy16In32Unaligned, 4, {2, 3, 0, 1}}),
    [](const auto& info) { return info.param.name; });

TEST(ByteStream, StoresFieldsAsTheyLieInMemory) {
  uint8_t buffer[64] = {};
  ByteStream out(buffer, sizeof(buffer), 8);
  out.Write(0x11223344u);
  out.WriteLengthPrefixedString("Main XThread");
  out.WriteLengthPrefixedString(u"a\u20ACb");
  out.Write(1.5f);
  // Start 8, number 4, text 4 + 12, UTF-16 text 4 + 3 * 2, float 4: 42 in all, with no padding and
  // no terminators.
  EXPECT_EQ(out.offset(), 8u + 4 + 16 + 10 + 4);
  EXPECT_THAT(std::vector<uint8_t>(buffer + 8, buffer + 17),
              ElementsAre(0x44, 0x33, 0x22, 0x11, 12, 0, 0, 0, 'M'));

  ByteStream in(buffer, sizeof(buffer), 8);
  EXPECT_EQ(in.Read<uint32_t>(), 0x11223344u);
  EXPECT_EQ(in.ReadLengthPrefixedString(), "Main XThread");
  EXPECT_EQ(in.ReadLengthPrefixedU16String(), u"a\u20ACb");
  EXPECT_EQ(in.Read<float>(), 1.5f);
  EXPECT_TRUE(in.ok());
}

TEST(ByteStream, FailsForGoodWhenItsEndIsPassed) {
  uint8_t buffer[8] = {0xFF, 0xFF, 0xFF, 0xFF, 1, 2, 3, 4};
  ByteStream text(buffer, sizeof(buffer));
  // The length reads as 0xFFFFFFFF while four bytes are left.
  EXPECT_EQ(text.ReadLengthPrefixedU16String(), u"");
  EXPECT_FALSE(text.ok());
  // Bytes follow the length, yet a failed stream gives only zero.
  EXPECT_EQ(text.Read<uint8_t>(), 0);

  ByteStream out(buffer, sizeof(buffer), 6);
  out.Write(0xAAAAAAAAu);
  // The four bytes before did not fit into the last two. This one would, but it comes after the
  // failure and is dropped too.
  out.Write(uint8_t{0xAA});
  EXPECT_FALSE(out.ok());
  EXPECT_EQ(buffer[6], 3);

  ByteStream skipped(buffer, sizeof(buffer), 4);
  // 4 + (2^64 - 1) wraps to 3, which a plain comparison with the size would let pass.
  skipped.Advance(~0ull);
  EXPECT_FALSE(skipped.ok());
}

TEST(RingBuffer, SpansWrapOnce) {
  uint8_t buffer[16];
  std::iota(std::begin(buffer), std::end(buffer), 0);
  RingBuffer ring(buffer, sizeof(buffer));

  ring.set_read_offset(12);
  const RingBuffer::ReadSpan wrapped = ring.SpanForRead(8);
  EXPECT_EQ(wrapped.first, buffer + 12);
  EXPECT_EQ(wrapped.first_length, 4u);
  EXPECT_EQ(wrapped.second, buffer);
  EXPECT_EQ(wrapped.second_length, 4u);
  ring.CommitRead(wrapped);
  EXPECT_EQ(ring.read_offset(), 4u);

  ring.set_read_offset(12);
  // A read that ends exactly at 16 leaves the offset at 0.
  ring.CommitRead(ring.SpanForRead(4));
  EXPECT_EQ(ring.read_offset(), 0u);

  uint8_t copy[40];
  ring.set_read_offset(3);
  // Asked for 40 bytes, the ring gives one full turn, 3 to 15 and then 0 to 2, so the offset comes
  // back to 3.
  EXPECT_EQ(ring.ReadInto(copy, sizeof(copy)), 16u);
  EXPECT_EQ(copy[0], 3);
  EXPECT_EQ(copy[15], 2);
  EXPECT_EQ(ring.read_offset(), 3u);
}

TEST(RingBuffer, WritesAndSkipsWrap) {
  uint8_t buffer[16] = {};
  RingBuffer ring(buffer, sizeof(buffer));
  ring.set_write_offset(14);
  EXPECT_EQ(ring.WriteFrom(reinterpret_cast<const uint8_t*>("abcdef"), 6), 6u);
  EXPECT_EQ(buffer[15], 'b');
  EXPECT_EQ(buffer[3], 'f');
  EXPECT_EQ(ring.write_offset(), 4u);

  ring.set_read_offset(12);
  ring.SkipRead(8);
  EXPECT_EQ(ring.read_offset(), 4u);
  // 4 + 172 is 176, or 11 turns of 16: a skip may be longer than the ring.
  ring.SkipRead(12 + 160);
  EXPECT_EQ(ring.read_offset(), 0u);
}

}  // namespace
