// A content package that the title has open: a writable device, and a link "<root name>:" to it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "package_place.h"

namespace zub::system::xam {

class MountedPackage {
 public:
  MountedPackage(KernelState* kernel_state, std::string_view root_name, PackagePlace place,
                 std::shared_ptr<filesystem::SavedFolder> saves,
                 std::shared_ptr<filesystem::SavedFolder::Writer> writer);
  // Closes the title's files in it.
  ~MountedPackage();
  MountedPackage(const MountedPackage&) = delete;
  MountedPackage& operator=(const MountedPackage&) = delete;

  const std::string& root_name() const { return root_name_; }
  const PackagePlace& place() const { return place_; }
  const std::shared_ptr<filesystem::SavedFolder>& saves() const { return saves_; }
  const std::shared_ptr<filesystem::SavedFolder::Writer>& writer() const { return writer_; }

 private:
  KernelState* const kernel_state_;
  const std::string root_name_;
  const std::string device_path_;
  const PackagePlace place_;
  const std::shared_ptr<filesystem::SavedFolder> saves_;
  const std::shared_ptr<filesystem::SavedFolder::Writer> writer_;
};

}  // namespace zub::system::xam
