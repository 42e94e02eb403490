/*
 * Opens a content package and serves the files in it as ranges of host files. Read checks the
 * header, hands the container to the reader for its volume type and sorts the children of each
 * folder last. The readers fill it through AddNode, AddExtent and AddFragment, parents before
 * children and the bytes of a file in order, while Claim keeps the total within what the fragments
 * hold. Read then returns it as const, so Find and ReadFile work on nodes that no longer move.
 */
#include "container.h"

#include <algorithm>

#include "container_format.h"
#include "names.h"
#include "zub/core/endian.h"

namespace zub::filesystem {
namespace {

using Path = ::std::filesystem::path;

bool IsContainer(const uint8_t* header) {
  return std::ranges::any_of(container_header::kMagics,
                             [&](const char* magic) { return std::memcmp(header, magic, 4) == 0; });
}

std::u16string ReadDisplayName(const uint8_t* header) {
  std::u16string name;
  for (size_t i = 0; i < container_header::kDisplayNameUnits; ++i) {
    const auto unit = LoadBig<char16_t>(header + container_header::kDisplayName + 2 * i);
    if (!unit) break;
    name += unit;
  }
  return name;
}

}  // namespace

// The root is node 0 and has an empty path. AddNode can therefore return 0 for a failure, since no
// new node gets that index.
Container::Container() {
  nodes_.push_back({.info = {.attributes = kFileAttributeDirectory | kFileAttributeReadOnly}});
  nodes_by_path_.emplace("", 0);
}

std::shared_ptr<const Container> Container::Read(const Path& path, std::string* out_error) {
  HostFileInfo info;
  auto file = FileHandle::OpenExisting(path, FileAccess::kGenericRead);
  if (!file || !GetHostFileInfo(path, &info) || info.kind == HostFileKind::kFolder) {
    *out_error = "it cannot be opened";
    return nullptr;
  }
  // A file may be shorter than the longest header, so the rest of the buffer stays zero.
  std::vector<uint8_t> header(container_header::kSize);
  // The file must be added first: ReadFragment reaches files by index, and the volume readers
  // expect the header's file at 0.
  auto container = std::make_shared<Container>();
  container->AddFragment(std::move(file), info.size);
  if (!container->ReadFragment(0, 0, header.data(), std::min<uint64_t>(info.size, header.size())) ||
      !IsContainer(header.data())) {
    *out_error = "it is no content package";
    return nullptr;
  }
  // The display name ends at 0x411 + 2 * 128 = 0x511, behind the volume's fields, so a file of
  // that size holds all that is read here.
  if (info.size < container_header::kShortest) {
    *out_error = "it is cut short";
    return nullptr;
  }
  container->display_name_ = ReadDisplayName(header.data());

  const auto type = LoadBig<uint32_t>(&header[container_header::kVolumeType]);
  const bool succeeded = type == container_header::kStfsVolume
                             ? ReadStfsVolume(header.data(), container.get(), out_error)
                             : type == container_header::kSvodVolume &&
                                   ReadSvodVolume(header.data(), path, container.get(), out_error);
  if (!succeeded) {
    // An empty text means that no reader gave a reason, which holds only if the caller's string
    // came in empty.
    if (out_error->empty()) *out_error = "its kind of volume is not known";
    return nullptr;
  }
  // Children are indices, so sorting them moves no node. Siblings share their parent's path, so
  // comparing whole paths orders them by name, without regard to case.
  for (ContainerNode& node : container->nodes_) {
    std::ranges::sort(node.children, {},
                      [&](uint32_t child) { return FoldName(container->nodes_[child].path); });
  }
  return container;
}

const ContainerNode* Container::Find(std::string_view path, uint32_t* out_index) const {
  const auto found = nodes_by_path_.find(FoldName(JoinNames(SplitNames(path))));
  if (found == nodes_by_path_.end()) return nullptr;
  *out_index = found->second;
  return &nodes_[found->second];
}

uint64_t Container::size() const {
  uint64_t size = 0;
  for (const Fragment& fragment : fragments_) size += fragment.size;
  return size;
}

bool Container::ReadFile(const ContainerNode& node, void* buffer, uint32_t length, uint64_t offset,
                         uint32_t* out_read) const {
  *out_read = 0;
  // Finds the first extent that starts behind the offset; the one before it holds the offset. With
  // extents at 0, 0x1000 and 0x3000, offset 0x1800 finds the third, steps back to the second and
  // skips 0x800 there. Later extents are read from their start.
  auto extent = std::ranges::upper_bound(node.extents, offset, {}, &Extent::start);
  if (extent == node.extents.begin()) return true;
  for (--extent; length && extent != node.extents.end(); ++extent) {
    const uint64_t skipped = offset - extent->start;
    // The offset is at or past the file's end, which is a success with no bytes.
    if (skipped >= extent->size) break;
    const auto count = static_cast<uint32_t>(std::min<uint64_t>(length, extent->size - skipped));
    if (!ReadFragment(extent->fragment, extent->fragment_offset + skipped,
                      static_cast<uint8_t*>(buffer) + *out_read, count)) {
      return false;
    }
    *out_read += count;
    offset += count;
    length -= count;
  }
  return true;
}

uint32_t Container::AddNode(uint32_t parent, std::string_view name, const EntryInfo& info) {
  // The view needs its explicit length of 3, or it would end before the zero character.
  const bool is_name = !name.empty() && name != "." && name != ".." &&
                       name.find_first_of(std::string_view("\\/\0", 3)) == std::string_view::npos;
  if (!is_name || parent >= nodes_.size() || !nodes_[parent].is_directory()) return 0;
  const auto index = static_cast<uint32_t>(nodes_.size());
  std::string path = JoinPaths(nodes_[parent].path, name);
  // Keys are folded, so a name that differs from a sibling's only in case is refused as a
  // duplicate.
  if (!nodes_by_path_.emplace(FoldName(path), index).second) return 0;
  nodes_.push_back({.path = std::move(path), .info = info});
  nodes_.back().info.attributes |= kFileAttributeReadOnly;
  nodes_[parent].children.push_back(index);
  return index;
}

bool Container::AddExtent(uint32_t node, uint32_t fragment, uint64_t offset, uint64_t size) {
  // The offset is checked before it is subtracted, so the difference cannot wrap. Claim comes last
  // and takes nothing for a range that is not valid.
  if (fragment >= fragments_.size() || offset > fragments_[fragment].size ||
      size > fragments_[fragment].size - offset || !Claim(size)) {
    return false;
  }
  std::vector<Extent>& extents = nodes_[node].extents;
  if (!extents.empty()) {
    Extent& last = extents.back();
    // Neighbouring pieces grow into one extent: 0x1000 bytes at 0x5000 and then at 0x6000 become
    // 0x2000 bytes at 0x5000.
    if (last.fragment == fragment && last.fragment_offset + last.size == offset) {
      last.size += size;
      return true;
    }
  }
  const uint64_t start = extents.empty() ? 0 : extents.back().start + extents.back().size;
  extents.push_back({start, size, fragment, offset});
  return true;
}

uint32_t Container::AddFragment(std::unique_ptr<FileHandle> file, uint64_t size) {
  fragments_.push_back({std::move(file), size});
  unclaimed_size_ += size;
  return static_cast<uint32_t>(fragments_.size() - 1);
}

bool Container::Claim(uint64_t size) {
  if (size > unclaimed_size_) return false;
  unclaimed_size_ -= size;
  return true;
}

bool Container::ReadFragment(uint32_t fragment, uint64_t offset, void* buffer,
                             uint64_t size) const {
  uint64_t read = 0;
  return fragment < fragments_.size() &&
         fragments_[fragment].file->Read(offset, buffer, size, &read) && read == size;
}

}  // namespace zub::filesystem
