// Reads a volume of blocks with hash tables between them.

#include <array>
#include <chrono>
#include <map>

#include "container.h"
#include "container_format.h"

namespace zub::filesystem {
namespace {

using namespace stfs;

// How many blocks lie below one table of each level, the lowest first.
constexpr uint32_t kBlocksPerLevel[kTableLevels] = {
    kBlocksPerTable, kBlocksPerTable* kBlocksPerTable,
    kBlocksPerTable* kBlocksPerTable* kBlocksPerTable};

// Two 16-bit fields as old file systems have them: the date, then the time in steps of 2 s.
uint64_t FileTimeFrom(const uint8_t* data) {
  using namespace std::chrono;
  // The date 0x3C21 gives 30, 1 and 1, which is 1 January 2010; the time 0x6000 gives 12:00:00.
  const auto date = LoadBig<uint16_t>(data);
  const auto time = LoadBig<uint16_t>(data + 2);
  const year_month_day day(year(1980 + (date >> 9)), month((date >> 5) & 15),
                           std::chrono::day(date & 31));
  // A field of zeros has month 0 and day 0, so a time that was not set comes out as 0.
  if (!day.ok()) return 0;
  const auto since_1601 = sys_days(day) - sys_days(year(1601) / 1 / 1);
  const auto seconds_of_day =
      hours(time >> 11) + minutes((time >> 5) & 63) + seconds((time & 31) * 2);
  // Counts steps of 100 ns since 1601, ten million to the second.
  return static_cast<uint64_t>((since_1601 + seconds_of_day) / seconds(1)) * 10'000'000;
}

// Turns the file table into nodes and extents of the container. It points into the caller's header
// and container, so both must outlive it.
class StfsVolume {
 public:
  StfsVolume(const uint8_t* header, Container* container)
      : container_(container),
        start_(RoundUpToBlock(LoadBig<uint32_t>(header + container_header::kHeaderSize))),
        descriptor_(header + container_header::kVolumeDescriptor),
        tables_each_(descriptor_[kFlags] & kOneTableEach ? 1 : 2),
        block_count_(LoadBig<uint32_t>(descriptor_ + kAllocatedBlocks)) {}

  bool Read(std::string* out_error) {
    std::vector<uint8_t> table;
    if (!ReadFileTable(&table)) {
      *out_error = "its file table cannot be read";
      return false;
    }
    const size_t count = table.size() / kFileEntrySize;
    nodes_.assign(count, 0);
    // The first entry whose flag byte is zero ends the table, even if more slots follow.
    for (size_t i = 0; i < count && table[i * kFileEntrySize + kNameFlags]; ++i) {
      // A folder's entry stands before those of its files, but for the rare one in a slot that was
      // used again.
      if (!AddEntry(table, static_cast<uint32_t>(i), 0)) {
        *out_error = "an entry of its file table is broken";
        return false;
      }
    }
    return true;
  }

 private:
  using Block = std::array<uint8_t, kBlockSize>;

  // Counts the tables that lie before the block. With N for kBlocksPerTable, block 0 has one table
  // before it. Block N has three: two of the lowest level and the first of the next. Each counts
  // double when tables come in pairs.
  uint64_t DataOffset(uint32_t block) const {
    uint64_t tables = 0;
    for (const uint32_t covered : kBlocksPerLevel) {
      // A level has no table before the first group that needs it is full.
      tables += block / covered + 1;
      if (block < covered) break;
    }
    return start_ + (block + tables * tables_each_) * kBlockSize;
  }

  // The tables of all levels that begin with a group lie before its first block, the lowest last.
  uint64_t TableOffset(uint32_t block, int level) const {
    // In the first group a higher table does not stand at the very front but after the first full
    // group of the level below. For level 1 the reference is therefore block N: three tables
    // precede it, and going back two of them lands right behind the first N blocks.
    const uint32_t group = block / kBlocksPerLevel[level] * kBlocksPerLevel[level];
    const uint32_t first = group ? group : level ? kBlocksPerLevel[level - 1] : 0;
    return DataOffset(first) - (level + 1) * tables_each_ * kBlockSize;
  }

  // Finds the entry for a block, or for the lower table that covers it. Where tables come in
  // pairs, the entry one level up tells which of the two is current, so the call climbs to the top
  // table first; the descriptor's flags choose that one. Null if a table on the way cannot be
  // read.
  const uint8_t* HashEntry(uint32_t block, int level) {
    uint64_t offset = TableOffset(block, level);
    if (tables_each_ == 2) {
      // The top is the lowest level at which one table covers all blocks: level 0 for up to N
      // blocks, level 1 from N + 1 on.
      const bool is_top = block_count_ <= kBlocksPerLevel[level] || level == kTableLevels - 1;
      const uint8_t* upper = is_top ? nullptr : HashEntry(block, level + 1);
      if (!is_top && !upper) return nullptr;
      const bool second =
          is_top ? descriptor_[kFlags] & kSecondTopTable : upper[kHashStatus] & kSecondTable;
      if (second) offset += kBlockSize;
    }
    const auto [found, is_new] = tables_.try_emplace(offset);
    if (is_new && !container_->ReadFragment(0, offset, found->second.data(), kBlockSize)) {
      // Without this, the next call would find the block in the map and take it for a table that
      // was read.
      tables_.erase(found);
      return nullptr;
    }
    // For block N + 3 this gives entry 3 at level 0 and entry 1 at level 1.
    const uint32_t covered = level ? kBlocksPerLevel[level - 1] : 1;
    return &found->second[block / covered % kBlocksPerTable * kHashEntrySize];
  }

  // Moves to the block that follows in a file. False when the chain is broken.
  bool Advance(uint32_t* block, bool consecutive) {
    // The blocks of such a file are numbered in a row, so no table has to be read.
    if (consecutive) {
      ++*block;
    } else {
      const uint8_t* entry = HashEntry(*block, 0);
      if (!entry) return false;
      *block = LoadBig24(entry + kNextBlock);
    }
    return *block != kNoBlock;
  }

  bool ReadFileTable(std::vector<uint8_t>* table) {
    const uint32_t count = LoadLittle16(descriptor_ + kFileTableBlocks);
    uint32_t block = LoadLittle24(descriptor_ + kFileTableStart);
    if (!container_->Claim(count * kBlockSize)) return false;
    table->resize(count * kBlockSize);
    for (uint32_t i = 0; i < count; ++i) {
      // The descriptor names the first block, so a step is needed only before the later ones.
      if (i && !Advance(&block, false)) return false;
      if (!container_->ReadFragment(0, DataOffset(block), &(*table)[i * kBlockSize], kBlockSize)) {
        return false;
      }
    }
    return true;
  }

  // Adds an entry after its parent, wherever that stands in the table. An entry that is there
  // already counts as success, so Read can simply go through all of them. Entries that name each
  // other as parents would recurse without end; the limit on depth makes them fail.
  bool AddEntry(const std::vector<uint8_t>& table, uint32_t index, int depth) {
    constexpr int kDeepest = 64;
    if (index >= nodes_.size() || depth > kDeepest) return false;
    if (nodes_[index]) return true;

    const uint8_t* entry = &table[index * kFileEntrySize];
    uint32_t parent = 0;
    const auto parent_index = LoadBig<uint16_t>(entry + kParent);
    if (parent_index != kRootParent) {
      if (!AddEntry(table, parent_index, depth + 1)) return false;
      parent = nodes_[parent_index];
    }

    EntryInfo info;
    const uint8_t flags = entry[kNameFlags];
    if (flags & kDirectory) {
      info.attributes = kFileAttributeDirectory;
    } else {
      info.size = LoadBig<uint32_t>(entry + kFileSize);
      info.allocation_size = RoundUpToBlock(info.size);
    }
    info.last_write_time = info.creation_time = FileTimeFrom(entry + kWriteTime);
    info.last_access_time = FileTimeFrom(entry + kAccessTime);
    // The length in the flags may exceed the field, and the name must not run into what follows
    // it.
    const size_t length = std::min<size_t>(flags & kNameLengthMask, kNameSize);
    const std::string_view name(reinterpret_cast<const char*>(entry), length);
    nodes_[index] = container_->AddNode(parent, name, info);
    // A folder has size 0 here, so no extents are added for it.
    return nodes_[index] && AddContents(nodes_[index], entry, info.size);
  }

  bool AddContents(uint32_t node, const uint8_t* entry, uint64_t size) {
    uint32_t block = LoadLittle24(entry + kFirstBlock);
    const bool consecutive = entry[kNameFlags] & kConsecutive;
    while (size) {
      // The last extent may be shorter: kBlockSize + 1 bytes make one full extent and one of a
      // single byte.
      const uint64_t count = std::min(size, kBlockSize);
      if (!container_->AddExtent(node, 0, DataOffset(block), count)) return false;
      size -= count;
      // No step after the last block, whose link may well be the end mark that Advance reports as
      // broken.
      if (size && !Advance(&block, consecutive)) return false;
    }
    return true;
  }

  Container* const container_;
  const uint64_t start_;
  const uint8_t* const descriptor_;
  const uint32_t tables_each_;
  const uint32_t block_count_;
  // Keyed by offset in the file. A map does not move its elements, so pointers from HashEntry stay
  // good while more tables are read.
  std::map<uint64_t, Block> tables_;
  std::vector<uint32_t> nodes_;  // by index in the file table; 0 until the entry is added
};

}  // namespace

bool ReadStfsVolume(const uint8_t* header, Container* container, std::string* out_error) {
  return StfsVolume(header, container).Read(out_error);
}

}  // namespace zub::filesystem
