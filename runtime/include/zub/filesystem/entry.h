// Files and folders of the guest's devices.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "zub/core/host_files.h"
#include "zub/core/mapped_memory.h"
#include "zub/core/status.h"

namespace zub::filesystem {

class File;
class WildcardPattern;

enum FileAttribute : uint32_t {
  kFileAttributeReadOnly = 0x01,
  kFileAttributeDirectory = 0x10,
  kFileAttributeNormal = 0x80,
};

struct EntryInfo {
  uint32_t attributes = kFileAttributeNormal;
  uint64_t size = 0;  // end of file, in bytes
  uint64_t allocation_size = 0;
  uint64_t creation_time = 0;  // 100 ns since 1601, like the other two
  uint64_t last_access_time = 0;
  uint64_t last_write_time = 0;
};

struct VolumeSpace {
  uint64_t total_bytes = 0;
  uint64_t free_bytes = 0;
};

// A file or folder as one look-up found it. Every look-up makes its own, so an entry is used by one
// thread at a time; it outlives the mount of its device.
class Entry : public std::enable_shared_from_this<Entry> {
 public:
  virtual ~Entry() = default;

  const std::string& absolute_path() const { return absolute_path_; }
  std::string_view path() const;  // within the device; empty for its root
  std::string_view name() const;

  // Brings the entry's path up to date: an open file may be renamed through another handle.
  virtual void FollowRenaming() {}

  // What the host says of the file at the moment. Zeros when the file has gone.
  virtual EntryInfo GetInfo() const = 0;
  virtual bool IsDirectory() const = 0;
  virtual VolumeSpace GetVolumeSpace() const = 0;

  // In the order of their names without regard to case; none for a file.
  virtual std::vector<std::shared_ptr<Entry>> ListChildren() = 0;

  // Walks the children from *index on, which it moves behind the match. Index 0 looks at the folder
  // anew; the rest of the walk keeps to what was found then. Null at the end.
  std::shared_ptr<Entry> NextMatchingChild(const WildcardPattern& pattern, uint64_t* index);

  // `access` is a guest access mask (FileAccess). Folders open too: they can be listed.
  virtual X_STATUS Open(uint32_t access, std::unique_ptr<File>* out_file) = 0;
  // Null where the contents lie in no host file of their own.
  virtual std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode,
                                                           uint64_t offset, uint64_t length);

  // The functions from here on change the device. They fail with ACCESS_DENIED where the guest may
  // only read.

  // Opens the file as an empty one.
  virtual X_STATUS OpenEmptied(uint32_t access, std::unique_ptr<File>* out_file);
  // A single name renames the file in its folder. Else the path is one of the device, with or
  // without the mount path; its folder has to exist. Only a file that nobody has open is replaced.
  virtual X_STATUS RenameTo(std::string_view new_path, bool replace = false);
  // Folders have to be empty.
  virtual X_STATUS Delete();
  // Fails where Delete would: a guest that asks for a deletion when the file is closed never hears
  // of the deletion itself.
  virtual X_STATUS PrepareDeletion();

 protected:
  Entry(std::string_view mount_path, std::string_view path);

  std::string_view MountPath() const;

  // For a file that was renamed.
  void SetPath(std::string_view path);

 private:
  std::string absolute_path_;
  size_t path_start_;  // in absolute_path_
  std::vector<std::shared_ptr<Entry>> listing_;
};

// An open file or folder; deleting it closes it. Several threads may use it at once.
class File {
 public:
  File(std::shared_ptr<Entry> entry, uint32_t access) : entry_(std::move(entry)), access_(access) {}
  virtual ~File() = default;
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  Entry* entry() const { return entry_.get(); }
  uint32_t access() const { return access_; }

  // END_OF_FILE when nothing lies at the offset. The buffer is host memory that can be written: of
  // a guest's physical memory, the physical view.
  virtual X_STATUS Read(void* buffer, uint32_t length, uint64_t offset,
                        uint32_t* out_bytes_read) = 0;
  // ACCESS_DENIED where the guest may not write, DISK_FULL when the host cannot.
  virtual X_STATUS Write(const void* buffer, uint32_t length, uint64_t offset,
                         uint32_t* out_bytes_written) = 0;
  virtual X_STATUS SetLength(uint64_t length) = 0;
  // DISK_FULL while something is missing of what the guest has written. What was written survives a
  // crash from the next commit of its folder on.
  virtual X_STATUS Flush() = 0;

 private:
  const std::shared_ptr<Entry> entry_;
  const uint32_t access_;
};

}  // namespace zub::filesystem
