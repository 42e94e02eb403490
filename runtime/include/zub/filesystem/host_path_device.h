// A folder of the host as a device.
#pragma once

#include <filesystem>

#include "zub/filesystem/device.h"
#include "zub/filesystem/saved_folder.h"

namespace zub::filesystem {

class HostFolder;

class HostPathDevice : public Device {
 public:
  // The guest may only read.
  HostPathDevice(std::string_view mount_path, const ::std::filesystem::path& host_folder);
  // The guest may also write, and its changes go through `saves`. The default argument is
  // evaluated at each call, so every device built without a writer gets its own; devices given the
  // same one count as one name in SavedFolder::CommitChangesOf.
  HostPathDevice(
      std::string_view mount_path, std::shared_ptr<SavedFolder> saves,
      std::shared_ptr<SavedFolder::Writer> writer = std::make_shared<SavedFolder::Writer>());

  bool Initialize() override;
  std::shared_ptr<Entry> ResolvePath(std::string_view path) override;
  X_STATUS CreateFolder(std::string_view path, std::unique_ptr<File>* out_file) override;
  X_STATUS CreateFile(std::string_view path, uint32_t access,
                      std::unique_ptr<File>* out_file) override;

 private:
  // Shared ownership also lets the class stay incomplete in this header.
  const std::shared_ptr<HostFolder> folder_;
};

}  // namespace zub::filesystem
