/*
 * Turns guest paths into entries and open files on the mounted devices. DevicePathOf replaces
 * symbolic links at the start of a path, FindPlace picks the device whose mount path begins the
 * result, and ResolvePath and OpenFile ask that device for the rest. The lists of devices and
 * links are read and changed under the global mutex. A device that was found is held by a
 * shared_ptr, so it is used after the lock is released and stays alive even if it is unregistered
 * meanwhile.
 */
#include "zub/filesystem/virtual_file_system.h"

#include <algorithm>

#include "names.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

namespace zub::filesystem {
namespace {

// Links may lead to links; a circle has to end somewhere.
constexpr int kMostLinksInAPath = 16;

bool SamePath(std::string_view left, std::string_view right) {
  return std::ranges::equal(SplitNames(left), SplitNames(right), EqualsIgnoringCase);
}

}  // namespace

VirtualFileSystem::VirtualFileSystem() = default;
VirtualFileSystem::~VirtualFileSystem() = default;

void VirtualFileSystem::AddDevice(std::unique_ptr<Device> device) {
  const GlobalLock lock = AcquireGlobalMutex();
  devices_.push_back(std::move(device));
}

bool VirtualFileSystem::UnregisterDevice(std::string_view mount_path) {
  // Declared outside the locked block, so that if this is the last owner the device is destroyed
  // after the mutex is released.
  std::shared_ptr<Device> removed;
  {
    const GlobalLock lock = AcquireGlobalMutex();
    const auto found = std::ranges::find_if(devices_, [&](const std::shared_ptr<Device>& device) {
      return SamePath(device->mount_path(), mount_path);
    });
    if (found == devices_.end()) return false;
    removed = std::move(*found);
    devices_.erase(found);
  }
  ZUB_INFO(Fs, "Unregistered device: {}", mount_path);
  return true;
}

bool VirtualFileSystem::RegisterSymbolicLink(std::string_view path, std::string_view target) {
  {
    const GlobalLock lock = AcquireGlobalMutex();
    // A link of the same path is replaced, so there is at most one target for each path.
    std::erase_if(links_, [&](const Link& link) { return SamePath(link.path, path); });
    links_.push_back({std::string(path), std::string(target)});
  }
  ZUB_INFO(Fs, "Registered symbolic link: {} => {}", path, target);
  return true;
}

bool VirtualFileSystem::UnregisterSymbolicLink(std::string_view path) {
  std::string target;
  {
    const GlobalLock lock = AcquireGlobalMutex();
    const auto found =
        std::ranges::find_if(links_, [&](const Link& link) { return SamePath(link.path, path); });
    if (found == links_.end()) return false;
    target = std::move(found->target);
    links_.erase(found);
  }
  ZUB_INFO(Fs, "Unregistered symbolic link: {} => {}", path, target);
  return true;
}

bool VirtualFileSystem::LookupSymbolicLink(std::string_view path, std::string* out_target) {
  const GlobalLock lock = AcquireGlobalMutex();
  const auto found =
      std::ranges::find_if(links_, [&](const Link& link) { return SamePath(link.path, path); });
  if (found == links_.end()) return false;
  *out_target = found->target;
  return true;
}

std::string VirtualFileSystem::DevicePathOf(std::string_view guest_path) {
  std::string path(guest_path);
  // A path may name the kernel's own folder of links, which changes nothing.
  if (path.starts_with("\\??\\")) path.erase(0, 4);

  const GlobalLock lock = AcquireGlobalMutex();
  // Each round replaces one link. With d: => \Device\Disc, d:\a\b becomes \Device\Disc\a\b, and
  // the next round ends the loop if no link begins that. After the last round the path is returned
  // as it stands, even if a link still begins it.
  for (int i = 0; i < kMostLinksInAPath; ++i) {
    const Names names = SplitNames(path);
    const auto link = std::ranges::find_if(
        links_, [&](const Link& each) { return StartsWithNames(names, SplitNames(each.path)); });
    if (link == links_.end()) break;
    const std::span<const std::string_view> rest(names);
    path = JoinPaths(link->target, JoinNames(rest.subspan(SplitNames(link->path).size())));
  }
  return path;
}

VirtualFileSystem::Place VirtualFileSystem::FindPlace(std::string_view path) {
  // No file's name has a zero in it, and the host would read such a path only up to there.
  if (path.find('\0') != path.npos) return {};
  const std::string device_path = DevicePathOf(path);

  const GlobalLock lock = AcquireGlobalMutex();
  const Names names = SplitNames(device_path);
  // The first device that fits wins, in the order in which they were added, even if a later one
  // has a longer mount path.
  for (const std::shared_ptr<Device>& device : devices_) {
    const Names mount = SplitNames(device->mount_path());
    if (!StartsWithNames(names, mount)) continue;
    const std::span<const std::string_view> rest(names);
    // Dots are resolved only in what follows the mount path, so a ".." cannot lead to another
    // device.
    return {device, JoinNames(ResolveDots(rest.subspan(mount.size())))};
  }
  return {};
}

std::shared_ptr<Entry> VirtualFileSystem::ResolvePath(std::string_view path) {
  const Place place = FindPlace(path);
  return place.device ? place.device->ResolvePath(place.path) : nullptr;
}

X_STATUS VirtualFileSystem::OpenFile(Entry* root, std::string_view path,
                                     FileDisposition disposition, uint32_t desired_access,
                                     bool is_directory, bool is_non_directory,
                                     std::unique_ptr<File>* out_file, FileAction* out_action) {
  using enum FileDisposition;
  FileAction ignored;
  FileAction& action = out_action ? *out_action : ignored;
  action = FileAction::kOpened;
  if (disposition > kOverwriteIf || (is_directory && is_non_directory)) {
    return X_STATUS_INVALID_PARAMETER;
  }

  // With a root the path is relative to it; the joined path then goes through links and devices
  // like any other.
  const Place place = FindPlace(root ? JoinPaths(root->absolute_path(), path) : path);
  if (!place.device) return X_STATUS_OBJECT_PATH_NOT_FOUND;
  // For a\b.txt the parent is a; a path without a separator gets an empty one.
  const size_t parent_end = place.path.rfind('\\');
  const std::string parent =
      parent_end == std::string::npos ? std::string() : place.path.substr(0, parent_end);

  // Another thread may make or delete the file after it was looked up and before it is opened. Then
  // it is looked up again.
  constexpr int kMostLooks = 16;
  X_STATUS status = X_STATUS_UNSUCCESSFUL;
  for (int i = 0; i < kMostLooks; ++i) {
    const std::shared_ptr<Entry> entry = place.device->ResolvePath(place.path);
    if (!entry) {
      // A missing folder and a missing file in an existing folder are told apart by their
      // statuses.
      if (!place.device->ResolvePath(parent)) return X_STATUS_OBJECT_PATH_NOT_FOUND;
      if (disposition == kOpen || disposition == kOverwrite) return X_STATUS_NO_SUCH_FILE;
      action = FileAction::kCreated;
      status = is_directory ? place.device->CreateFolder(place.path, out_file)
                            : place.device->CreateFile(place.path, desired_access, out_file);
      // A collision means that the file has appeared since the look. The next round then finds it
      // and opens it, or reports the collision if the caller wanted a new file.
      if (status != X_STATUS_OBJECT_NAME_COLLISION) return status;
      continue;
    }

    // An earlier round may have left kCreated here.
    action = FileAction::kOpened;
    if (disposition == kCreate) return X_STATUS_OBJECT_NAME_COLLISION;
    if (is_directory && !entry->IsDirectory()) return X_STATUS_NOT_A_DIRECTORY;
    if (is_non_directory && entry->IsDirectory()) return X_STATUS_FILE_IS_A_DIRECTORY;
    if (disposition == kOpen || disposition == kOpenIf) {
      status = entry->Open(desired_access, out_file);
    } else {
      if (entry->IsDirectory()) return X_STATUS_FILE_IS_A_DIRECTORY;
      action = disposition == kSupersede ? FileAction::kSuperseded : FileAction::kOverwritten;
      status = entry->OpenEmptied(desired_access, out_file);
    }
    // The file was deleted between the look and the opening, so the next round may create it. When
    // the rounds run out, the status of the last attempt is returned.
    if (status != X_STATUS_NO_SUCH_FILE) return status;
  }
  return status;
}

}  // namespace zub::filesystem
