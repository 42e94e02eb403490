#include "mounted_package.h"

#include <fmt/format.h>

#include <atomic>

#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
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
  if (!FlushOpenFiles()) return X_ERROR_DISK_FULL;
  is_just_made_ = false;
  if (backup_) {
    PackageBackup::DiscardAllOf(place_);
    backup_ = PackageBackup::Take(place_);
  }
  return X_ERROR_SUCCESS;
}

X_RESULT MountedPackage::Close() {
  const bool is_whole = FlushOpenFiles();
  End(is_whole);
  return is_whole ? X_ERROR_SUCCESS : X_ERROR_DISK_FULL;
}

// Some titles never close their packages, and what they have saved must not be lost for that.
void MountedPackage::Settle() {
  std::error_code error;
  const bool awaits_files =
      is_just_made_ && std::filesystem::is_empty(place_.PackageFolder(), error);
  End(!awaits_files && !device_->IsBeingChanged() && FlushOpenFiles());
}

std::vector<object_ref<XFile>> MountedPackage::OpenFiles() const {
  auto files = kernel_state_->object_table()->CollectObjectsOfType<XFile>();
  std::erase_if(files, [&](const object_ref<XFile>& file) {
    return !(file->Path() + '\\').starts_with(device_path_);
  });
  return files;
}

bool MountedPackage::FlushOpenFiles() const {
  bool is_whole = true;
  for (const object_ref<XFile>& file : OpenFiles()) is_whole &= XSucceeded(file->file()->Flush());
  return is_whole && !device_->HasRunOutOfSpace();
}

void MountedPackage::End(bool save_counts) {
  for (const object_ref<XFile>& file : OpenFiles()) file->DropHandleReference();
  if (save_counts) {
    PackageBackup::DiscardAllOf(place_);
  } else if (backup_) {
    backup_->Restore();
  }
}

}  // namespace zub::system::xam
