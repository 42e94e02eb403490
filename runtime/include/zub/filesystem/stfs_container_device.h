// A content package in one file (STFS) or in a header file beside a folder of fragments (SVOD).
// Read-only.
#pragma once

#include <filesystem>
#include <string>

#include "zub/filesystem/device.h"

namespace zub::filesystem {

class Container;

class StfsContainerDevice : public Device {
 public:
  StfsContainerDevice(std::string_view mount_path, const ::std::filesystem::path& host_path);
  ~StfsContainerDevice() override;

  // False when the file is no valid container; the log says why.
  bool Initialize() override;

  // The header's first display name.
  const std::u16string& display_name() const;

  std::shared_ptr<Entry> ResolvePath(std::string_view path) override;

 private:
  const ::std::filesystem::path host_path_;
  std::shared_ptr<const Container> container_;
};

}  // namespace zub::filesystem
