/*
 * Holds what the entries of different devices share: their place among the guest's paths, a
 * filtered walk over children, and refusals for what a device does not offer. An entry keeps one
 * full path and the offset where the device's own part starts, so path, name and MountPath are
 * views into one string, and SetPath makes earlier views invalid.
 */
#include "zub/filesystem/entry.h"

#include "names.h"
#include "zub/core/text.h"
#include "zub/filesystem/device.h"
#include "zub/filesystem/wildcard_pattern.h"

namespace zub::filesystem {

Entry::Entry(std::string_view mount_path, std::string_view path)
    : absolute_path_(JoinPaths(mount_path, path)),
      path_start_(absolute_path_.size() - path.size()) {}

std::string_view Entry::path() const {
  return std::string_view(absolute_path_).substr(path_start_);
}

std::string_view Entry::name() const { return FileNameOf(path()); }

std::string_view Entry::MountPath() const {
  return std::string_view(absolute_path_).substr(0, path_start_);
}

void Entry::SetPath(std::string_view path) {
  absolute_path_.replace(path_start_, std::string::npos, path);
}

std::shared_ptr<Entry> Entry::NextMatchingChild(const WildcardPattern& pattern, uint64_t* index) {
  // Index 0 takes a new listing and later calls go on in it, so changes to the folder do not shift
  // positions. The index counts children that did not match, too.
  if (*index == 0) listing_ = ListChildren();
  while (*index < listing_.size()) {
    const std::shared_ptr<Entry>& child = listing_[(*index)++];
    if (pattern.Matches(child->name())) return child;
  }
  return nullptr;
}

std::unique_ptr<memory::MappedMemory> Entry::OpenMapped(memory::MappedMemory::Mode, uint64_t,
                                                        uint64_t) {
  return nullptr;
}

// A device that can be written overrides these; for others the refusal stands.
X_STATUS Entry::OpenEmptied(uint32_t, std::unique_ptr<File>*) { return X_STATUS_ACCESS_DENIED; }
X_STATUS Entry::RenameTo(std::string_view, bool) { return X_STATUS_ACCESS_DENIED; }
X_STATUS Entry::Delete() { return X_STATUS_ACCESS_DENIED; }
X_STATUS Entry::PrepareDeletion() { return X_STATUS_ACCESS_DENIED; }

X_STATUS Device::CreateFolder(std::string_view, std::unique_ptr<File>*) {
  return X_STATUS_ACCESS_DENIED;
}
X_STATUS Device::CreateFile(std::string_view, uint32_t, std::unique_ptr<File>*) {
  return X_STATUS_ACCESS_DENIED;
}

}  // namespace zub::filesystem
