/*
 * Packs a list of files into either of two container formats, both behind the same kind of header.
 * An STFS container is one string of 4 KB blocks with hash tables between them; an SVOD container
 * is a disc volume built in memory, then written to one file or split into fragments. No hashes
 * are computed: the tables take up their places and, in STFS, hold the links between blocks. In
 * both formats a folder must be listed before what it contains, with a backslash at the end of its
 * path.
 */
#include "container_writer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <map>

namespace zub::test {
namespace {

constexpr size_t kBlock = 0x1000;
constexpr size_t kHeaderSize = 0x971A;
// kHeaderSize rounded up to a whole block.
constexpr size_t kVolumeStart = 0xA000;

// Writes the lowest `width` bytes, highest first, over bytes that must already exist: 0x1234 in
// two bytes becomes 12 34.
void PutBig(std::string& data, size_t offset, uint64_t value, int width) {
  for (int i = 0; i < width; ++i) {
    data[offset + i] = static_cast<char>(value >> 8 * (width - 1 - i));
  }
}

void PutLittle(std::string& data, size_t offset, uint64_t value, int width) {
  for (int i = 0; i < width; ++i) data[offset + i] = static_cast<char>(value >> 8 * i);
}

std::string MakeHeader(std::u16string_view display_name, uint32_t volume_type) {
  std::string header(kVolumeStart, 0);
  header.replace(0, 4, "LIVE");
  PutBig(header, 0x340, kHeaderSize, 4);
  // The volume's descriptor starts at 0x379. The callers fill in the rest of it, relative to that
  // offset.
  header[0x379] = 0x24;
  PutBig(header, 0x3A9, volume_type, 4);
  for (size_t i = 0; i < display_name.size(); ++i) {
    PutBig(header, 0x411 + 2 * i, display_name[i], 2);
  }
  return header;
}

// Lays blocks out one after the other and puts a hash table wherever one is due.
class StfsLayout {
 public:
  explicit StfsLayout(std::string& data, int copies) : data_(data), copies_(copies) {}

  void Append(std::string_view contents, uint32_t next_block) {
    // A table covers 170 entries, and a higher level starts only when a second table below it is
    // due. Before block 170 come table 0 of level 1 and table 1 of level 0. Before block 28900,
    // which is 170 * 170, come table 0 of level 2, table 1 of level 1 and table 170 of level 0.
    if (count_ && count_ % 170 == 0) {
      if (count_ == 28900) AddTable(2, 0);
      if (count_ == 170) AddTable(1, 0);
      if (count_ % 28900 == 0) AddTable(1, count_ / 28900);
    }
    if (count_ % 170 == 0) AddTable(0, count_ / 170);
    // Block 171 has entry 1 of table 1, 0x18 bytes into it.
    const size_t entry = tables_.at({0, count_ / 170}) + count_ % 170 * 0x18;
    PutBig(data_, entry + 0x14, 0x80000000 | next_block, 4);
    // The size is read after the append. The outer remainder keeps a full block from growing: 10
    // bytes get 4086 more, 4096 get none.
    data_.append(contents).resize(data_.size() + (kBlock - contents.size() % kBlock) % kBlock);
    ++count_;
  }

  // Makes the second of two tables the valid one. The first is full of rubbish.
  void MarkSecondTables() {
    for (const auto& [key, offset] : tables_) {
      const auto [level, index] = key;
      // Table 171 of level 0 is entry 1 of table 1 above it. The topmost table has no such entry;
      // the descriptor in the header speaks for it.
      const auto upper = tables_.find({level + 1, index / 170});
      if (upper != tables_.end()) data_[upper->second + index % 170 * 0x18 + 0x14] = 0x40;
    }
  }

  uint32_t count() const { return count_; }

 private:
  void AddTable(int level, uint32_t index) {
    // The rubbish goes first and the offset is taken after it, so links are written only to the
    // second table.
    if (copies_ == 2) data_.append(kBlock, '\x55');
    tables_[{level, index}] = data_.size();
    data_.append(kBlock, 0);
  }

  std::string& data_;
  const int copies_;
  uint32_t count_ = 0;
  std::map<std::pair<int, uint32_t>, size_t> tables_;
};

// The folder keeps its final backslash, so that it matches the path under which it was listed:
// "a\b\" gives "a\" and "b".
std::pair<std::string, std::string> SplitLast(std::string path) {
  if (path.ends_with('\\')) path.pop_back();
  const size_t end = path.rfind('\\');
  if (end == std::string::npos) return {"", path};
  return {path.substr(0, end + 1), path.substr(end + 1)};
}

}  // namespace

std::string MakeStfsContainer(std::u16string_view display_name,
                              const std::vector<PackedFile>& files, StfsOptions options) {
  std::string data = MakeHeader(display_name, 0);
  StfsLayout layout(data, options.tables_twice ? 2 : 1);

  // A block holds 64 entries. The added block leaves at least one empty entry at the end: 64 files
  // take 2 blocks.
  const auto table_blocks = static_cast<uint32_t>(files.size() * 0x40 / kBlock + 1);
  std::string table(table_blocks * kBlock, 0);
  std::map<std::string, size_t> folders;
  uint32_t block = table_blocks;
  for (size_t i = 0; i < files.size(); ++i) {
    const PackedFile& file = files[i];
    const auto [folder, name] = SplitLast(file.path);
    const bool is_folder = file.path.ends_with('\\');
    const auto blocks = static_cast<uint32_t>((file.contents.size() + kBlock - 1) / kBlock);
    const size_t entry = i * 0x40;
    table.replace(entry, name.size(), name);
    // The name's length shares its byte with two flags, 0x80 for a folder and 0x40 for blocks in
    // sequence. A folder "ab" in sequence gives 0xC2.
    table[entry + 0x28] =
        static_cast<char>(name.size() | (is_folder ? 0x80 : 0) | (options.scattered ? 0 : 0x40));
    // Scattered files are laid out backwards, so they start at their last block: 3 blocks from 10
    // on start at 12. An empty file has no last block and keeps the plain number.
    PutLittle(table, entry + 0x2F, options.scattered && blocks ? block + blocks - 1 : block, 3);
    // The parent is given by its index in the list, 0xFFFF for the root. at() throws if the folder
    // was not listed earlier.
    PutBig(table, entry + 0x32, folder.empty() ? 0xFFFF : folders.at(folder), 2);
    PutBig(table, entry + 0x34, file.contents.size(), 4);
    PutBig(table, entry + 0x38, 0x3C9E6000, 4);  // 2010-04-30 12:00
    if (is_folder) folders[file.path] = i;
    block += blocks;
  }

  for (uint32_t i = 0; i < table_blocks; ++i) {
    layout.Append(std::string_view(table).substr(i * kBlock, kBlock),
                  i + 1 < table_blocks ? i + 1 : 0xFFFFFF);
  }
  for (const PackedFile& file : files) {
    const auto blocks = static_cast<uint32_t>((file.contents.size() + kBlock - 1) / kBlock);
    for (uint32_t i = 0; i < blocks; ++i) {
      const uint32_t part = options.scattered ? blocks - 1 - i : i;
      // count() is the number of the block about to be laid. Scattered over blocks 10 to 12, part
      // 2 lies in 10 and ends the chain, part 1 in 11 links to 10, and part 0 in 12 links to 11.
      const uint32_t next = options.scattered ? layout.count() - 1 : layout.count() + 1;
      layout.Append(std::string_view(file.contents).substr(part * kBlock, kBlock),
                    part + 1 == blocks ? 0xFFFFFF : next);
    }
  }
  if (options.tables_twice) layout.MarkSecondTables();

  data[0x379 + 2] = options.tables_twice ? 0x02 : 0x01;
  PutLittle(data, 0x379 + 3, table_blocks, 2);
  PutBig(data, 0x379 + 0x1C, layout.count(), 4);
  return data;
}

void WriteSvodContainer(const std::filesystem::path& path, const std::vector<PackedFile>& files,
                        bool fragmented) {
  constexpr uint32_t kFirstStoredBlock = 100;
  std::string header = MakeHeader(u"disc", 1);
  PutLittle(header, 0x379 + 0x1C, kFirstStoredBlock, 3);

  // The volume's blocks: the descriptor, then files and folders in reverse, so that a folder knows
  // where its files are.
  std::string volume(kBlock, 0);
  const std::string signature = "A DISC'S SIGNATURE 1";
  volume.replace(0, 20, signature).replace(0x7EC, 20, signature);
  // A block is two sectors of 0x800 bytes, and the descriptor's block is not counted: offset
  // 0x1000 is sector 200, 0x1800 is 201.
  const auto sector_of = [&](size_t offset) {
    return (offset - kBlock) / 0x800 + 2 * kFirstStoredBlock;
  };

  std::map<std::string, std::string> folders = {{"", ""}};
  // Entry i is files[i - 1], and 0 is the root, which comes last, when its table is complete.
  for (size_t i = files.size() + 1; i-- > 0;) {
    const std::string path_of_entry = i ? files[i - 1].path : "";
    const bool is_folder = !i || path_of_entry.ends_with('\\');
    // This may refer into `folders`. A map's elements stay where they are, so adding the parent
    // below does not disturb it.
    const std::string& contents = is_folder ? folders[path_of_entry] : files[i - 1].contents;
    const size_t sector = sector_of(volume.size());
    volume.append(contents).resize((volume.size() + 0x7FF) / 0x800 * 0x800);
    if (!i) {
      PutLittle(volume, 0x14, sector, 4);
      PutLittle(volume, 0x18, contents.size(), 4);
      break;
    }
    const auto [folder, name] = SplitLast(path_of_entry);
    std::string& table = folders[folder];
    const size_t entry = table.size();
    // Links count in units of 4 bytes, so entries are padded to that: a name of 5 bytes makes 19,
    // then 20. The new bytes are 0xFF, so both links must be cleared.
    table.resize((entry + 14 + name.size() + 3) / 4 * 4, '\xFF');
    PutLittle(table, entry, 0, 2);
    PutLittle(table, entry + 2, 0, 2);
    if (entry) {
      // Each entry hangs to the right of the last: a chain is a tree, too.
      size_t last = 0;
      // Zero can mark the end because the first entry, at offset 0, is no other entry's child. A
      // link of 5 leads to byte 20.
      while (table[last + 2] || table[last + 3]) {
        last = 4 *
               (static_cast<uint8_t>(table[last + 2]) | static_cast<uint8_t>(table[last + 3]) << 8);
      }
      PutLittle(table, last + 2, entry / 4, 2);
    }
    PutLittle(table, entry + 4, sector, 4);
    PutLittle(table, entry + 8, contents.size(), 4);
    table[entry + 12] = is_folder ? 0x10 : 0;
    table[entry + 13] = static_cast<char>(name.size());
    table.replace(entry + 14, name.size(), name);
  }
  volume.resize((volume.size() + kBlock - 1) / kBlock * kBlock);

  std::ofstream file(path, std::ios::binary);
  file << header;
  const std::string table(kBlock, '\x77');
  for (size_t block = 0; block * kBlock < volume.size(); ++block) {
    // A fragment holds 203 * 204 = 41412 blocks. When fragmented, the file at `path` keeps only
    // the header, since the stream is replaced before block 0.
    if (fragmented && block % (203 * 204) == 0) {
      const std::filesystem::path folder = path.string() + ".data";
      std::filesystem::create_directories(folder);
      file = std::ofstream(folder / ("Data000" + std::to_string(block / (203 * 204))));
    }
    // A fragment starts with two tables, one for the whole and one for its first 204 blocks. Each
    // further 204 blocks get one more.
    if (block % (203 * 204) == 0) file << table;
    if (block % 204 == 0) file << table;
    file << std::string_view(volume).substr(block * kBlock, kBlock);
  }
}

}  // namespace zub::test
