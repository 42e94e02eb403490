#include "mounted_package.h"

#include <fmt/format.h>

#include <atomic>

#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/file_object.h"
#include "zub/system/kernel_state.h"

namespace zub::system::xam {
namespace {

std::string NewDevicePath() {
  static std::atomic<uint32_t> count = 0;
  return fmt::format("\\Device\\Content\\{}\\", ++count);
}

}  // namespace

MountedPackage::MountedPackage(KernelState* kernel_state, std::string_view root_name,
                               PackagePlace place, Origin origin,
                               std::optional<PackageBackup> backup)
    : kernel_state_(kernel_state),
      root_name_(root_name),
      device_path_(NewDevicePath()),
      place_(std::move(place)),
      backup_(std::move(backup)),
      is_just_made_(origin == Origin::kMade) {
  auto device =
      std::make_unique<filesystem::HostPathDevice>(device_path_, place_.PackageFolder(), false);
  device->Initialize();
  device_ = device.get();
  kernel_state_->file_system()->AddDevice(std::move(device));
  kernel_state_->file_system()->RegisterSymbolicLink(root_name_ + ':', device_path_);
}

MountedPackage::~MountedPackage() {
  kernel_state_->file_system()->UnregisterSymbolicLink(root_name_ + ':');
  kernel_state_->file_system()->UnregisterDevice(device_path_);
}

X_RESULT MountedPackage::Flush() {
  return Commit(When::kNow) ? X_ERROR_SUCCESS : X_ERROR_DISK_FULL;
}

void MountedPackage::FlushUnasked(When when) {
  if (!AwaitsFiles()) Commit(when);
}

X_RESULT MountedPackage::Close() {
  const bool is_whole = device_->Commit(When::kNow, [] {});
  End(is_whole);
  return is_whole ? X_ERROR_SUCCESS : X_ERROR_DISK_FULL;
}

void MountedPackage::Settle() {
  if (AwaitsFiles() || device_->IsBeingChanged()) {
    End(false);
  } else {
    Close();
  }
}

bool MountedPackage::AwaitsFiles() const {
  std::error_code error;
  return is_just_made_ && std::filesystem::is_empty(place_.PackageFolder(), error);
}

bool MountedPackage::Commit(When when) {
  return device_->Commit(when, [this] {
    is_just_made_ = false;
    PackageBackup::DiscardAllOf(place_);
    if (backup_) backup_ = PackageBackup::Take(place_);
  });
}

void MountedPackage::End(bool save_counts) {
  for (const auto& file : kernel_state_->object_table()->CollectObjectsOfType<XFile>()) {
    if ((file->Path() + '\\').starts_with(device_path_)) file->DropHandleReference();
  }
  if (save_counts) {
    PackageBackup::DiscardAllOf(place_);
  } else if (backup_) {
    backup_->Restore();
  }
}

}  // namespace zub::system::xam
