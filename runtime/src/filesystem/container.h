// What is in a container file, whatever its format: a tree of files, each a list of pieces of the
// host's files.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "zub/core/host_files.h"
#include "zub/filesystem/entry.h"

namespace zub::filesystem {

// Consecutive bytes of a file in one of the container's fragments.
struct Extent {
  uint64_t start;  // within the file
  uint64_t size;
  uint32_t fragment;
  uint64_t fragment_offset;
};

struct ContainerNode {
  std::string path;
  EntryInfo info;
  std::vector<Extent> extents;
  std::vector<uint32_t> children;  // in the order of their names

  bool is_directory() const { return info.attributes & kFileAttributeDirectory; }
};

class Container {
 public:
  Container();

  // Null, and the reason, when the file is no container or a broken one.
  static std::shared_ptr<const Container> Read(const ::std::filesystem::path& path,
                                               std::string* out_error);

  const std::u16string& display_name() const { return display_name_; }
  const ContainerNode& node(uint32_t index) const { return nodes_[index]; }
  const ContainerNode* Find(std::string_view path, uint32_t* out_index) const;
  uint64_t size() const;

  bool ReadFile(const ContainerNode& node, void* buffer, uint32_t length, uint64_t offset,
                uint32_t* out_read) const;

  // For the readers of the formats. Names are checked: some callers make host files of them.
  // Returns the node's index, or 0 when the name or the parent is not valid.
  uint32_t AddNode(uint32_t parent, std::string_view name, const EntryInfo& info);
  // Adds to the end of the file. False when the fragment has no such bytes, or none are left.
  bool AddExtent(uint32_t node, uint32_t fragment, uint64_t offset, uint64_t size);
  uint32_t AddFragment(std::unique_ptr<FileHandle> file, uint64_t size);
  // Stored bytes belong to one file or table. A container that claims more than it has would keep a
  // reader busy for ever.
  bool Claim(uint64_t size);
  bool ReadFragment(uint32_t fragment, uint64_t offset, void* buffer, uint64_t size) const;

 private:
  struct Fragment {
    std::unique_ptr<FileHandle> file;
    uint64_t size;
  };

  std::u16string display_name_;
  std::vector<Fragment> fragments_;
  uint64_t unclaimed_size_ = 0;
  std::vector<ContainerNode> nodes_;  // the root first
  std::unordered_map<std::string, uint32_t> nodes_by_path_;
};

// Both fill a container whose first fragment is the file with the header. False, with the reason,
// for a broken one.
bool ReadStfsVolume(const uint8_t* header, Container* container, std::string* out_error);
bool ReadSvodVolume(const uint8_t* header, const ::std::filesystem::path& path,
                    Container* container, std::string* out_error);

}  // namespace zub::filesystem
