// Reads a disc volume.

#include <algorithm>

#include "container.h"
#include "container_format.h"

namespace zub::filesystem {
namespace {

using namespace svod;
using Path = ::std::filesystem::path;

// Takes what it needs from the header when made; Read then works in a fixed order. OpenFragments
// settles where the blocks lie, FindDescriptor settles how sectors are counted, and AddFolder
// walks the tree from the root and enters nodes and extents in the container. Locate and
// ForEachPiece depend on what those first two steps have set.
class SvodVolume {
 public:
  SvodVolume(const uint8_t* header, Container* container)
      : container_(container),
        header_size_(RoundUpToBlock(LoadBig<uint32_t>(header + container_header::kHeaderSize))),
        first_sector_(
            LoadLittle24(header + container_header::kVolumeDescriptor + kFirstStoredBlock) *
            kSectorsPerBlock) {}

  bool Read(const Path& path, std::string* out_error) {
    if (!OpenFragments(path)) {
      *out_error = "its data files cannot be opened";
      return false;
    }
    std::vector<uint8_t> descriptor(kSectorSize);
    if (!FindDescriptor(descriptor.data())) {
      *out_error = "there is no disc volume in it";
      return false;
    }
    if (!AddFolder(0, LoadLittle32(&descriptor[kRootSector]), LoadLittle32(&descriptor[kRootSize]),
                   0)) {
      *out_error = "one of its folders is broken";
      return false;
    }
    return true;
  }

 private:
  // The fragments lie in a folder beside the header. A small volume has none: it lies behind the
  // header, in the same file.
  bool OpenFragments(const Path& path) {
    Path folder = path;
    folder += ".data";
    std::vector<HostFileInfo> files = ListHostFolder(folder);
    // With no data files the header's size stays in force, and the volume is read from fragment 0.
    if (files.empty()) return true;
    // Locate works out a fragment's number from the block's, so the files must be added in the
    // order of their names.
    std::ranges::sort(files, {}, &HostFileInfo::name);
    first_fragment_ = 1;
    header_size_ = 0;
    for (const HostFileInfo& info : files) {
      auto file = FileHandle::OpenExisting(info.folder / info.name, FileAccess::kGenericRead);
      if (!file) return false;
      container_->AddFragment(std::move(file), info.size);
    }
    return true;
  }

  // Most volumes begin with the descriptor and leave out what a disc has before it.
  bool FindDescriptor(uint8_t* descriptor) {
    // The descriptor's block then stands ahead of first_sector_, so that sector is found one block
    // in.
    sectors_before_volume_ = kSectorsPerBlock;
    if (IsDescriptor(0, descriptor)) return true;
    sectors_before_volume_ = 0;
    // Here stored sectors are disc sectors less first_sector_. The comparison comes first because
    // the unsigned difference would wrap if the volume began after the descriptor.
    return first_sector_ <= kDescriptorSector &&
           IsDescriptor(kDescriptorSector - first_sector_, descriptor);
  }

  bool IsDescriptor(uint64_t stored_sector, uint8_t* data) const {
    const Place place = Locate(stored_sector);
    // The signature lies twice in the sector, and the two are compared with each other. A sector
    // of zeros would pass that, so the first byte must not be zero.
    return container_->ReadFragment(place.fragment, place.offset, data, kSectorSize) && data[0] &&
           !std::memcmp(data, data + kSecondSignature, kSignatureSize);
  }

  struct Place {
    uint32_t fragment;
    uint64_t offset;
  };

  Place Locate(uint64_t stored_sector) const {
    const uint64_t block = stored_sector / kSectorsPerBlock;
    const uint64_t block_in_fragment = block % kBlocksPerFragment;
    // Tables lie between the data blocks: one at the start of the fragment and one ahead of each
    // run of kBlocksPerTable. Block 0 has 1 + 0 + 1 = 2 before it, block kBlocksPerTable has 3.
    const uint64_t tables = 1 + block_in_fragment / kBlocksPerTable + 1;
    return {static_cast<uint32_t>(first_fragment_ + block / kBlocksPerFragment),
            header_size_ + (block_in_fragment + tables) * kBlockSize +
                stored_sector % kSectorsPerBlock * kSectorSize};
  }

  // Calls `use` with the place, the offset and the size of each piece of a stored file, until it
  // fails.
  template <class Use>
  bool ForEachPiece(uint32_t sector, uint64_t size, Use use) const {
    if (size && sector < first_sector_) return false;
    uint64_t stored = uint64_t{sector} - first_sector_ + sectors_before_volume_;
    for (uint64_t done = 0; done < size; done += kSectorSize) {
      if (!use(Locate(stored++), done, std::min<uint64_t>(size - done, kSectorSize))) return false;
    }
    return true;
  }

  bool AddFolder(uint32_t node, uint32_t sector, uint32_t size, int depth) {
    constexpr int kDeepest = 64;
    constexpr uint32_t kLargestFolder = 16 << 20;
    if (!size) return true;
    // The root has depth 0, so folders at depth 64 are still read. The limit bounds the recursion
    // through AddEntry, and with it the tables held at once.
    if (depth > kDeepest || size > kLargestFolder) return false;

    if (!container_->Claim(size)) return false;
    std::vector<uint8_t> table(size);
    const bool complete =
        ForEachPiece(sector, size, [&](const Place& place, uint64_t done, uint64_t count) {
          return container_->ReadFragment(place.fragment, place.offset, &table[done], count);
        });
    if (!complete) return false;
    // Links count in units of four bytes. A table of 100 bytes gets 26 flags, enough for each link
    // that passes the bounds test below.
    std::vector<bool> seen(size / 4 + 1);
    std::vector<uint32_t> pending = {0};
    while (!pending.empty()) {
      const uint32_t link = pending.back();
      pending.pop_back();
      const size_t start = size_t{link} * 4;
      // A link met twice would let a circle of entries be walked without end. The bounds test must
      // come first, as it keeps the index into seen in range.
      if (start + kName > size || seen[link]) return false;
      seen[link] = true;
      const uint8_t* entry = &table[start];
      const uint32_t left = LoadLittle16(entry + kLeft);
      const uint32_t right = LoadLittle16(entry + kRight);
      // An empty folder has no entries, only this value throughout.
      if (left == kNoEntry && right == kNoEntry) continue;
      if (left && left != kNoEntry) pending.push_back(left);
      if (right && right != kNoEntry) pending.push_back(right);
      // The name's length is a byte from the table, so the name's end is tested before AddEntry
      // reads it.
      if (start + kName + entry[kNameLength] > size || !AddEntry(node, entry, depth)) return false;
    }
    return true;
  }

  bool AddEntry(uint32_t folder, const uint8_t* entry, int depth) {
    const bool is_directory = entry[kAttributes] & kDirectory;
    const uint32_t sector = LoadLittle32(entry + kSector);
    const uint32_t size = LoadLittle32(entry + svod::kSize);
    EntryInfo info;
    if (is_directory) {
      info.attributes = kFileAttributeDirectory;
    } else {
      info.size = size;
      info.allocation_size = RoundUpToBlock(size);
    }
    const std::string_view name(reinterpret_cast<const char*>(entry + kName), entry[kNameLength]);
    const uint32_t node = container_->AddNode(folder, name, info);
    if (!node) return false;
    if (is_directory) return AddFolder(node, sector, size, depth + 1);
    return ForEachPiece(sector, size, [&](const Place& place, uint64_t, uint64_t count) {
      return container_->AddExtent(node, place.fragment, place.offset, count);
    });
  }

  Container* const container_;
  uint64_t header_size_;  // what lies before the volume in each fragment
  const uint32_t first_sector_;
  uint32_t first_fragment_ = 0;
  uint32_t sectors_before_volume_ = 0;
};

}  // namespace

bool ReadSvodVolume(const uint8_t* header, const Path& path, Container* container,
                    std::string* out_error) {
  return SvodVolume(header, container).Read(path, out_error);
}

}  // namespace zub::filesystem
