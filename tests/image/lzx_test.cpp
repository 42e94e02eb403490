/*
 * Checks the LZX decoder against the encoder of the image writer and against libmspack. The
 * encoder yields a list of frames: joined they form the stream that DecodeLzx reads, and wrapped
 * in a cabinet file they go to libmspack, so an error shared by our encoder and decoder still
 * shows. Other tests decode with a history, read a stream put together by hand, and expect refusal
 * of broken input.
 */
#include "lzx.h"

#include <gtest/gtest.h>
#include <mspack.h>

#include <cstring>
#include <fstream>
#include <random>

#include "image_writer/image_writer.h"

namespace {

using image_writer::Bytes;
using zub::runtime::DecodeLzx;

// Words that repeat, numbers that don't, and long empty stretches.
Bytes SomeData(size_t size) {
  // The fixed seed yields the same data in each run, and a shorter result is the beginning of a
  // longer one.
  std::mt19937 random(7);
  Bytes data;
  while (data.size() < size) {
    const uint32_t kind = random() % 8;
    const size_t run = random() % 2000;
    for (size_t i = 0; i < run; ++i) {
      // Kinds 2 to 7 copy from 1995 to 6980 bytes back, which fits even the smallest window. Until
      // there is that much data they write 0xE8, the opcode of an x86 call, which LZX may
      // translate.
      const size_t back = 1 + kind * 997;
      const uint8_t copied = data.size() > back ? data[data.size() - back] : 0xE8;
      data.push_back(kind == 0 ? 0 : kind == 1 ? static_cast<uint8_t>(random()) : copied);
    }
    // Also makes sure that the loop advances when the run is empty.
    data.push_back(static_cast<uint8_t>(random()));
  }
  data.resize(size);
  return data;
}

Bytes Join(const std::vector<Bytes>& frames) {
  Bytes stream;
  for (const Bytes& frame : frames) stream.insert(stream.end(), frame.begin(), frame.end());
  return stream;
}

// Writes the bytes in the host's order, so the cabinet, whose numbers are little-endian, comes out
// right on a little-endian host.
template <class Value>
void Put(std::string& text, Value value) {
  text.append(reinterpret_cast<const char*>(&value), sizeof(value));
}

// Overload resolution prefers this to the template, which would append the vector object itself
// instead of its contents.
void Put(std::string& text, const Bytes& bytes) {
  text.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// The same frames in a cabinet, which an independent decoder reads.
Bytes DecodeAsCabinet(const std::vector<Bytes>& frames, size_t size, int window_bits) {
  std::string cabinet = "MSCF";
  // Header, folder entry, file entry, and the name "data" with its terminating zero: 65 bytes
  // before the first block.
  const uint32_t data_offset = 36 + 8 + 16 + 5;
  Put(cabinet, 0u);
  // Each frame has a block header of 8 bytes, which counts towards the size of the cabinet.
  Put(cabinet, static_cast<uint32_t>(data_offset + Join(frames).size() + 8 * frames.size()));
  for (const uint32_t word : {0u, 44u, 0u}) Put(cabinet, word);
  for (const uint16_t half : {0x0103, 1, 1, 0, 0, 0}) Put(cabinet, half);
  Put(cabinet, data_offset);
  Put(cabinet, static_cast<uint16_t>(frames.size()));
  Put(cabinet, static_cast<uint16_t>(3 | window_bits << 8));
  Put(cabinet, static_cast<uint32_t>(size));
  Put(cabinet, 0u);
  for (const uint16_t half : {0, 0x21, 0, 0x20}) Put(cabinet, half);
  cabinet.append("data", 5);
  for (size_t i = 0; i < frames.size(); ++i) {
    // A checksum of zero tells the reader that there is none to compare.
    Put(cabinet, 0u);
    Put(cabinet, static_cast<uint16_t>(frames[i].size()));
    // Each block unpacks to 0x8000 bytes except perhaps the last: a size of 0x8001 gives 0x8000
    // and then 1.
    Put(cabinet, static_cast<uint16_t>(std::min<size_t>(size - i * 0x8000, 0x8000)));
    Put(cabinet, frames[i]);
  }
  std::ofstream("data.cab", std::ios::binary) << cabinet;

  mscab_decompressor* reader = mspack_create_cab_decompressor(nullptr);
  mscabd_cabinet* opened = reader->open(reader, "data.cab");
  EXPECT_TRUE(opened && reader->extract(reader, opened->files, "data") == MSPACK_ERR_OK);
  if (opened) reader->close(reader, opened);
  mspack_destroy_cab_decompressor(reader);
  std::ifstream file("data", std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Lzx, ReadsWhatTheEncoderWrites) {
  // The sizes lie around the frame length of 0x8000. A million bytes overrun the windows of 15 and
  // 17 bits but never fill that of 21.
  for (const size_t size : {1, 2, 0x7FFF, 0x8000, 0x8001, 1'000'000}) {
    for (const int window_bits : {15, 17, 21}) {
      const Bytes data = SomeData(size);
      const std::vector<Bytes> frames = image_writer::CompressLzx(data, 1 << window_bits);
      Bytes decoded(size);
      EXPECT_TRUE(DecodeLzx(Join(frames), 1 << window_bits, {}, decoded)) << size;
      EXPECT_TRUE(decoded == data) << size << " " << window_bits;
      EXPECT_TRUE(DecodeAsCabinet(frames, size, window_bits) == data) << size;
    }
  }
}

TEST(Lzx, MatchesReachIntoTheHistory) {
  const Bytes history = SomeData(0x8000);
  Bytes data = history;
  // Changes 33 bytes of 32768. The rest equals the history, so a stream below 1000 bytes shows
  // that the encoder refers to it.
  for (size_t i = 0; i < data.size(); i += 999) data[i] ^= 0x55;
  const Bytes stream = Join(image_writer::CompressLzx(data, 0x20000, history));
  EXPECT_LT(stream.size(), 1000u);
  Bytes decoded(data.size());
  EXPECT_TRUE(DecodeLzx(stream, 0x20000, history, decoded));
  EXPECT_TRUE(decoded == data);
  // Without the history those matches point before the start of the data.
  EXPECT_FALSE(DecodeLzx(stream, 0x20000, {}, decoded));
}

// A stream of our own making: uncompressed blocks of odd size, with the calls of x86 code in them.
TEST(Lzx, ReadsUncompressedBlocksAndCalls) {
  Bytes code(0x101, 0x90);
  code[20] = 0xE8;
  const int32_t absolute = 0x80;
  std::memcpy(&code[21], &absolute, 4);

  std::string text;
  const auto put_word = [&](uint32_t bits) { Put(text, static_cast<uint16_t>(bits)); };
  // 1: there are calls; 32 bits: the size of the code; 3 bits: the type; 24 bits: the block's size.
  const uint64_t bits =
      uint64_t{1} << 63 | uint64_t{0x1000} << 31 | uint64_t{3} << 28 | uint64_t{0x101} << 4;
  // The fields take 1 + 32 + 3 + 24 = 60 bits, and four zero bits fill the last word. The highest
  // word goes first, each with its low byte first.
  for (const int shift : {48, 32, 16, 0}) put_word(static_cast<uint32_t>(bits >> shift));
  for (const uint32_t recent : {1u, 1u, 1u}) Put(text, recent);
  Put(text, code);
  // The block has 0x101 bytes, so one more byte brings the stream back to a 16-bit boundary.
  text += '\0';
  // The next block, of three bytes.
  const uint32_t next = 3u << 29 | 3u << 5;
  put_word(next >> 16);
  put_word(next);
  for (const uint32_t recent : {1u, 1u, 1u}) Put(text, recent);
  // Three bytes of data, and the literal's own zero as padding.
  text.append("\1\2\3", 4);
  const Bytes stream(text.begin(), text.end());

  Bytes decoded(0x104);
  ASSERT_TRUE(DecodeLzx(stream, 0x8000, {}, decoded));
  int32_t relative;
  std::memcpy(&relative, &decoded[21], 4);
  // The call stands at position 20, so the stored target 0x80 becomes the distance 0x80 - 20 =
  // 108.
  EXPECT_EQ(relative, absolute - 20);
  EXPECT_EQ(decoded[0x103], 3);
  EXPECT_TRUE(DecodeAsCabinet({stream}, decoded.size(), 15) == decoded);
}

TEST(Lzx, RefusesBrokenStreams) {
  const Bytes data = SomeData(100'000);
  const Bytes stream = Join(image_writer::CompressLzx(data, 0x8000));
  Bytes decoded(data.size());
  EXPECT_FALSE(DecodeLzx({}, 0x8000, {}, decoded));
  EXPECT_FALSE(DecodeLzx(std::span(stream).first(stream.size() / 2), 0x8000, {}, decoded));
  // None of these will do: zero, a power of two below 0x8000, a number that is no power of two,
  // and one that is too large.
  for (const uint32_t window_size : {0u, 0x4000u, 0x9000u, 1u << 26}) {
    EXPECT_FALSE(DecodeLzx(stream, window_size, {}, decoded));
  }
}

}  // namespace
