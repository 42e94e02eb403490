/*
 * A device that keeps no data: writes succeed and are dropped, and reads give zeros. `ResolvePath`
 * makes a new entry for each call, and whether its path is empty decides if opening it gives a
 * folder or a file.
 */
#include "zub/filesystem/null_device.h"

#include <cstring>

#include "common_files.h"
#include "names.h"

namespace zub::filesystem {
namespace {

class NullFile final : public File {
 public:
  using File::File;

  X_STATUS Read(void* buffer, uint32_t length, uint64_t, uint32_t* out_bytes_read) override {
    // The offset plays no part, so there is no end of file: a read at any place is filled whole.
    std::memset(buffer, 0, length);
    *out_bytes_read = length;
    return X_STATUS_SUCCESS;
  }
  X_STATUS Write(const void*, uint32_t length, uint64_t, uint32_t* out_bytes_written) override {
    *out_bytes_written = length;
    // The full length is reported as written, so the guest sees no short write.
    return X_STATUS_SUCCESS;
  }
  X_STATUS SetLength(uint64_t) override { return X_STATUS_SUCCESS; }
  X_STATUS Flush() override { return X_STATUS_SUCCESS; }
};

// The device itself or one partition.
class NullEntry final : public Entry {
 public:
  NullEntry(std::string_view mount_path, std::string_view path) : Entry(mount_path, path) {}

  EntryInfo GetInfo() const override {
    return {.attributes = IsDirectory() ? kFileAttributeDirectory : kFileAttributeNormal};
  }
  bool IsDirectory() const override { return path().empty(); }
  VolumeSpace GetVolumeSpace() const override { return {}; }
  std::vector<std::shared_ptr<Entry>> ListChildren() override { return {}; }

  X_STATUS Open(uint32_t access, std::unique_ptr<File>* out_file) override {
    // `shared_from_this` needs an entry that a `shared_ptr` owns already, as those from
    // `ResolvePath` are.
    if (IsDirectory()) {
      *out_file = std::make_unique<FolderFile>(shared_from_this(), access);
    } else {
      *out_file = std::make_unique<NullFile>(shared_from_this(), access);
    }
    return X_STATUS_SUCCESS;
  }
  X_STATUS OpenEmptied(uint32_t access, std::unique_ptr<File>* out_file) override {
    // There are no contents to empty, so this is a plain open.
    return Open(access, out_file);
  }
};

}  // namespace

std::shared_ptr<Entry> NullDevice::ResolvePath(std::string_view path) {
  // One name is taken whatever it is, and nothing lies below it: "a" resolves, "a\b" does not.
  if (SplitNames(path).size() > 1) return nullptr;
  return std::make_shared<NullEntry>(mount_path(), path);
}

}  // namespace zub::filesystem
