// A content package that the title has open: a writable device, and a link "<root name>:" to it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "package_backup.h"
#include "zub/core/status.h"
#include "zub/filesystem/host_path_device.h"

namespace zub::system::xam {

class MountedPackage {
 public:
  enum class Origin { kOpened, kMade };
  using When = filesystem::HostPathDevice::When;

  // Without a backup every change counts at once.
  MountedPackage(KernelState* kernel_state, std::string_view root_name, PackagePlace place,
                 Origin origin, std::optional<PackageBackup> backup);
  ~MountedPackage();
  MountedPackage(const MountedPackage&) = delete;
  MountedPackage& operator=(const MountedPackage&) = delete;

  const std::string& root_name() const { return root_name_; }
  const PackagePlace& place() const { return place_; }

  X_RESULT Flush();
  // Some titles neither flush nor close their packages, and must not lose their saves for that.
  void FlushUnasked(When when);
  // One of these is the last call.
  X_RESULT Close();
  void Settle();

 private:
  // The save that it was made for has not begun.
  bool AwaitsFiles() const;
  bool Commit(When when);
  void End(bool save_counts);

  KernelState* const kernel_state_;
  const std::string root_name_;
  const std::string device_path_;
  const PackagePlace place_;
  std::optional<PackageBackup> backup_;
  bool is_just_made_;                   // and not flushed since
  filesystem::HostPathDevice* device_;  // the file system's
};

}  // namespace zub::system::xam
