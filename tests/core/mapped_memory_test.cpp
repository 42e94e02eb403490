/*
 * Maps windows of files into memory, writes through them and looks at the files afterwards. The
 * second half hands out pieces of memory from a row of equally large files, where a piece that no
 * longer fits starts the next file. The tests share file names in the working directory and write
 * them anew.
 */
#include "zub/core/mapped_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

namespace {

using zub::memory::ChunkedMappedMemoryWriter;
using zub::memory::MappedMemory;
using Mode = MappedMemory::Mode;

// The "e" marks the last byte, so a window that is shifted by one is noticed. The size must be at
// least 1.
void MakeFile(size_t size) { std::ofstream("file") << std::string(size - 1, 'x') << 'e'; }

TEST(MappedMemory, ShowsTheWindowAskedFor) {
  MakeFile(100'000);
  const struct {
    // A length of 0 means up to the end of the file: from 99'999 that is one byte.
    uint64_t offset, length, size;
  } cases[] = {{0, 0, 100'000}, {0, 4, 4}, {99'999, 0, 1}, {99'990, 10, 10}};
  for (const auto& c : cases) {
    const auto memory = MappedMemory::Open("file", Mode::kRead, c.offset, c.length);
    ASSERT_TRUE(memory) << c.offset;
    EXPECT_EQ(memory->size(), c.size);
    EXPECT_EQ(memory->data()[c.size - 1], c.offset + c.size == 100'000 ? 'e' : 'x');
  }
  EXPECT_FALSE(MappedMemory::Open("file", Mode::kRead, 100'000));
  EXPECT_FALSE(MappedMemory::Open("file", Mode::kRead, 0, 100'001));
  // Offset and length add up to 3 in 64 bits, so a check of the bare sum would let this through.
  EXPECT_FALSE(MappedMemory::Open("file", Mode::kRead, 8, ~0ull - 4));
  EXPECT_FALSE(MappedMemory::Open("file", static_cast<Mode>(2)));
  EXPECT_FALSE(MappedMemory::Open("missing", Mode::kRead));
  std::ofstream("empty").flush();
  EXPECT_FALSE(MappedMemory::Open("empty", Mode::kRead));
}

TEST(MappedMemory, WritesAndEndsTheFile) {
  MakeFile(100);
  // A writable window that is longer than the file makes the file grow, here from 100 to 200
  // bytes.
  auto memory = MappedMemory::Open("file", Mode::kReadWrite, 0, 200);
  ASSERT_TRUE(memory);
  EXPECT_EQ(std::filesystem::file_size("file"), 200u);
  std::memcpy(memory->data(), "begin", 5);
  EXPECT_TRUE(memory->Flush());
  EXPECT_TRUE(memory->Remap(99, 2));
  EXPECT_EQ(memory->data()[0], 'e');
  EXPECT_FALSE(memory->Remap(0, 100'000));
  // A failed remap leaves no window at all, not the old one.
  EXPECT_FALSE(memory->data());
  memory->Close(10);
  // The first call cut the file to 10 bytes and ended the mapping, so this one changes nothing.
  memory->Close(5);
  std::string text;
  std::ifstream("file") >> text;
  EXPECT_EQ(text, "beginxxxxx");
}

TEST(ChunkedMappedMemoryWriter, GoesOnInNewFiles) {
  for (const bool low : {false, true}) {
    // The size of 1 is rounded up to 65'536. Two pieces of 40'000 do not fit in that, so the
    // second begins out.1.
    const auto writer = ChunkedMappedMemoryWriter::Open("out.bin", 1, low);
    uint8_t* first = writer->Allocate(40'000);
    uint8_t* second = writer->Allocate(40'000);
    ASSERT_TRUE(first && second);
    // 40'000 and 25'000 make 65'000, which still fits, so the piece lies right behind the one
    // before.
    EXPECT_EQ(writer->Allocate(25'000), second + 40'000);
    std::memset(second, 'a', 65'000);
    writer->FlushNew();
    writer->FlushNew();
    writer->Flush();
    EXPECT_EQ(std::filesystem::file_size("out.0"), 65'536u);
    std::string text;
    std::ifstream("out.1") >> text;
    EXPECT_EQ(text.find_first_not_of('a'), 65'000u);
    EXPECT_TRUE(!low || reinterpret_cast<uintptr_t>(second) <= 0xFFFFFFFF);

    EXPECT_FALSE(writer->Allocate(70'000));
    // The refused piece was too large for a whole file, yet a new file was begun for it. The next
    // piece fills exactly that one.
    EXPECT_TRUE(std::filesystem::exists("out.2"));
    EXPECT_TRUE(writer->Allocate(65'536));
    EXPECT_FALSE(std::filesystem::exists("out.3"));
  }
  // Opening does not report the folder that does not exist. The first allocation does.
  EXPECT_FALSE(ChunkedMappedMemoryWriter::Open("missing/out", 0, false)->Allocate(1));
}

}  // namespace
