/*
 * Ties a saved folder into the kernel's virtual file system for as long as the object lives. The
 * constructor builds a device over the folder and links the root name to it; the destructor
 * detaches the handles of files under the device, then removes the link and the device. The device
 * path, drawn once per object, joins these steps.
 */
#include "mounted_package.h"

#include <fmt/format.h>

#include <atomic>

#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/file_object.h"
#include "zub/system/kernel_state.h"

namespace zub::system::xam {
namespace {

std::string NewDevicePath() {
  // Atomic, so mounts made at once get different numbers.
  static std::atomic<uint32_t> count = 0;
  // The closing backslash keeps "...\1\" from being a prefix of "...\11\" in the destructor's
  // test.
  return fmt::format("\\Device\\Content\\{}\\", ++count);
}

}  // namespace

MountedPackage::MountedPackage(KernelState* kernel_state, std::string_view root_name,
                               PackagePlace place, std::shared_ptr<filesystem::SavedFolder> saves,
                               std::shared_ptr<filesystem::SavedFolder::Writer> writer)
    : kernel_state_(kernel_state),
      root_name_(root_name),
      device_path_(NewDevicePath()),
      place_(std::move(place)),
      saves_(std::move(saves)),
      writer_(std::move(writer)) {
  auto device = std::make_unique<filesystem::HostPathDevice>(device_path_, saves_, writer_);
  device->Initialize();
  kernel_state_->file_system()->AddDevice(std::move(device));
  kernel_state_->file_system()->RegisterSymbolicLink(root_name_ + ':', device_path_);
}

MountedPackage::~MountedPackage() {
  // The handles stay the title's, which closes them later: they must not be others' by then.
  util::ObjectTable* const objects = kernel_state_->object_table();
  for (const auto& file : objects->CollectObjectsOfType<XFile>()) {
    // The added backslash lets a path that equals the device path without its last one match too.
    if ((file->Path() + '\\').starts_with(device_path_)) objects->DetachHandles(file.get());
  }
  kernel_state_->file_system()->UnregisterSymbolicLink(root_name_ + ':');
  kernel_state_->file_system()->UnregisterDevice(device_path_);
}

}  // namespace zub::system::xam
