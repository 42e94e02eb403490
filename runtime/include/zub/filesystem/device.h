// What serves a part of the guest's path names.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "zub/filesystem/entry.h"

namespace zub::filesystem {

class Device {
 public:
  // A trailing backslash makes no difference.
  explicit Device(std::string_view mount_path) : mount_path_(mount_path) {}
  virtual ~Device() = default;
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  const std::string& mount_path() const { return mount_path_; }

  // False when the device has nothing to serve: the host's folder or file is missing or broken.
  virtual bool Initialize() = 0;

  // Paths are relative to the mount and canonical: without "." and "..". The empty one is the root.
  // Null when there is no such file.
  virtual std::shared_ptr<Entry> ResolvePath(std::string_view path) = 0;

  // These two make a new folder or file in a folder that exists. ACCESS_DENIED where the guest may
  // only read.
  virtual X_STATUS CreateFolder(std::string_view path, std::unique_ptr<File>* out_file);
  virtual X_STATUS CreateFile(std::string_view path, uint32_t access,
                              std::unique_ptr<File>* out_file);

 private:
  const std::string mount_path_;
};

}  // namespace zub::filesystem
