/*
 * Writes packages with known contents to disk, opens them with StfsContainerDevice and compares
 * what comes out with what went in. The same list of files goes through both container layouts,
 * each in several arrangements, and is read back in steps of different sizes. Other tests check
 * the order and lookup of entries, that changes are denied, and that damaged or truncated packages
 * are refused. Every device has to be initialized before its files are looked up, and the tests
 * share file names in the working directory, overwriting what was there.
 */
#include <gtest/gtest.h>

#include <random>

#include "container_writer.h"
#include "text_files.h"
#include "zub/filesystem/stfs_container_device.h"

namespace {

using namespace zub::filesystem;
using zub::test::PackedFile;
using zub::test::WriteText;

// The generator is seeded, so a second call gives the same bytes. The tests rely on it: they build
// Files() once for the package and again for the comparison.
std::string Pattern(size_t size, uint32_t seed) {
  std::string text(size, 0);
  std::mt19937 random(seed);
  for (char& letter : text) letter = static_cast<char>(random());
  return text;
}

// Big enough for tables of all levels that a test can afford.
std::vector<PackedFile> Files() {
  // A trailing backslash marks a folder, and folders come before what they hold. The sizes sit
  // around the 4096-byte block: empty, exactly one, and one byte more. The damage cases below
  // refer to entries by their position here, so reordering the list breaks them.
  return {{"Data\\", ""},
          {"Data\\Maps\\", ""},
          {"Data\\Maps\\big.bin", Pattern(1'500'000, 1)},
          {"Data\\b.txt", "text"},
          {"Data\\Empty", ""},
          {"Data\\a.bin", Pattern(4096, 2)},
          {"Readme", Pattern(4097, 3)}};
}

std::string ReadAll(Entry& entry, uint32_t step) {
  std::string contents;
  std::string buffer(step, 0);
  std::unique_ptr<File> file;
  EXPECT_EQ(entry.Open(FileAccess::kGenericRead, &file), X_STATUS_SUCCESS);
  uint32_t read = 0;
  // Reads on from what has been collected so far until a read fails, which is how the end of the
  // file shows. If opening failed there is no file, and the result is empty.
  while (file && XSucceeded(file->Read(buffer.data(), step, contents.size(), &read))) {
    contents.append(buffer, 0, read);
  }
  return contents;
}

void ExpectFiles(StfsContainerDevice& device, const std::vector<PackedFile>& files) {
  for (const PackedFile& packed : files) {
    const bool is_folder = packed.path.ends_with('\\');
    // is_folder counts as 1 or 0, so this removes just the trailing backslash.
    const auto entry = device.ResolvePath(packed.path.substr(0, packed.path.size() - is_folder));
    ASSERT_TRUE(entry) << packed.path;
    EXPECT_EQ(entry->IsDirectory(), is_folder);
    EXPECT_EQ(entry->GetInfo().size, packed.contents.size());
    if (is_folder) continue;
    // The large step takes the big file in two reads. 5000 is no multiple of the block size, so
    // reads start and end inside blocks.
    for (const uint32_t step : {1'000'000, 5000}) {
      // Compared inside EXPECT_TRUE, so a mismatch prints the path and not the contents.
      EXPECT_TRUE(ReadAll(*entry, step) == packed.contents) << packed.path;
    }
  }
}

TEST(StfsContainer, GivesItsFiles) {
  for (const bool tables_twice : {false, true}) {
    for (const bool scattered : {false, true}) {
      WriteText("package",
                zub::test::MakeStfsContainer(u"A n\u00E4me", Files(), {tables_twice, scattered}));
      StfsContainerDevice device("\\Device\\Package", "package");
      ASSERT_TRUE(device.Initialize());
      EXPECT_EQ(device.display_name(), u"A n\u00E4me");
      ExpectFiles(device, Files());
    }
  }
}

TEST(StfsContainer, IsATreeThatNobodyChanges) {
  WriteText("package", zub::test::MakeStfsContainer(u"", Files()));
  StfsContainerDevice device("", "package");
  ASSERT_TRUE(device.Initialize());
  const auto root = device.ResolvePath("");
  std::string names;
  for (const auto& child : root->ListChildren()) names.append(child->path()).append(" ");
  EXPECT_EQ(names, "Data Readme ");
  const auto data = device.ResolvePath("DATA");
  names.clear();
  for (const auto& child : data->ListChildren()) names.append(child->path()).append(" ");
  // Sorted without regard to case, unlike the order in which they were packed: Empty comes after
  // b.txt and before Maps.
  EXPECT_EQ(names, "Data\\a.bin Data\\b.txt Data\\Empty Data\\Maps ");
  const auto entry = device.ResolvePath("data\\B.TXT");
  EXPECT_EQ(entry->GetInfo().last_write_time, 129'171'024'000'000'000u);
  std::unique_ptr<File> file;
  EXPECT_EQ(entry->Open(FileAccess::kGenericWrite, &file), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(entry->OpenEmptied(FileAccess::kGenericWrite, &file), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(entry->Delete(), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(device.CreateFile("new", FileAccess::kGenericWrite, &file), X_STATUS_ACCESS_DENIED);
}

TEST(SvodContainer, GivesItsFiles) {
  for (const bool fragmented : {false, true}) {
    zub::test::WriteSvodContainer("disc", Files(), fragmented);
    StfsContainerDevice device("\\Device\\Disc", "disc");
    ASSERT_TRUE(device.Initialize());
    ExpectFiles(device, Files());
  }
}

TEST(Container, RefusesWhatIsNone) {
  const std::string good = zub::test::MakeStfsContainer(u"", Files());
  // Offset of an entry in the file table, which starts at 0xB000 with 0x40 bytes per entry.
  // Readme, the seventh, is at 0xB000 + 6 * 0x40 = 0xB180.
  const auto entry = [&](size_t index) { return 0xB000 + index * 0x40; };
  // Each case overwrites a few bytes of a good package, so that the one damage is the only reason
  // to refuse it. Bytes with zeros in them need an explicit length.
  const struct {
    const char* name;
    size_t offset;
    std::string bytes;
  } cases[] = {
      {"magic", 0, "RAR!"},
      {"volume type", 0x3A9, std::string("\0\0\0\2", 4)},
      {"header size", 0x340, "\x7F\xFF\xFF\xFF"},
      {"size of the file table", 0x37C, "\xFF\xFF"},
      {"parent that is its own", entry(0) + 0x32, std::string("\0\0", 2)},
      {"parent that is a file", entry(3) + 0x32, std::string("\0\5", 2)},
      {"name that leads out", entry(6), "../../x"},
      {"name that leads up", entry(6), std::string("..\0", 3)},
      {"size beyond the end", entry(6) + 0x34, "\x7F"},
      {"first block beyond the end", entry(6) + 0x2F, "\xF0\xFF\xFF"},
  };
  for (const auto& c : cases) {
    std::string data = good;
    data.replace(c.offset, c.bytes.size(), c.bytes);
    // A new name needs its new length in the entry too: for the seven characters of "../../x" the
    // byte becomes 0x47.
    if (c.bytes.starts_with("..")) data[c.offset + 0x28] = static_cast<char>(c.bytes.size() | 0x40);
    WriteText("package", data);
    EXPECT_FALSE(StfsContainerDevice("", "package").Initialize()) << c.name;
  }
  // Cut at nothing, inside the magic, inside the header, right before the file table, and in the
  // middle of the data.
  for (const size_t size : {size_t{0}, size_t{3}, size_t{0x300}, size_t{0xB000}, good.size() / 2}) {
    WriteText("package", good.substr(0, size));
    StfsContainerDevice device("", "package");
    EXPECT_FALSE(device.Initialize()) << size;
    // Even a device that failed to initialize must have a root.
    EXPECT_TRUE(device.ResolvePath(""));
  }
  EXPECT_FALSE(StfsContainerDevice("", "missing").Initialize());
  EXPECT_FALSE(StfsContainerDevice("", ".").Initialize());
}

}  // namespace
