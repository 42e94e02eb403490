// The guest's path names: devices under mount paths, and links that stand for path prefixes.
//
// Paths are separated by backslashes and compared without regard to ASCII case. No path leaves the
// device that it names, whatever it is made of.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "zub/filesystem/device.h"
#include "zub/filesystem/entry.h"

namespace zub::filesystem {

// What opening does with a file that exists and with one that does not.
enum class FileDisposition : uint32_t {
  kSupersede = 0,    // empties or creates
  kOpen = 1,         // opens or fails
  kCreate = 2,       // fails or creates
  kOpenIf = 3,       // opens or creates
  kOverwrite = 4,    // empties or fails
  kOverwriteIf = 5,  // empties or creates
};

enum class FileAction : uint32_t {
  kSuperseded = 0,
  kOpened = 1,
  kCreated = 2,
  kOverwritten = 3,
};

class VirtualFileSystem {
 public:
  VirtualFileSystem();
  ~VirtualFileSystem();

  // The first device whose mount path fits serves a path.
  void AddDevice(std::unique_ptr<Device> device);
  bool UnregisterDevice(std::string_view mount_path);

  bool RegisterSymbolicLink(std::string_view path, std::string_view target);
  bool UnregisterSymbolicLink(std::string_view path);
  bool LookupSymbolicLink(std::string_view path, std::string* out_target);

  // The path on its device, with all links replaced.
  std::string DevicePathOf(std::string_view path);

  std::shared_ptr<Entry> ResolvePath(std::string_view path);

  // A path is relative to `root` when that is given. The action may be null.
  X_STATUS OpenFile(Entry* root, std::string_view path, FileDisposition disposition,
                    uint32_t desired_access, bool is_directory, bool is_non_directory,
                    std::unique_ptr<File>* out_file, FileAction* out_action);

 private:
  struct Place {
    std::shared_ptr<Device> device;  // null when no device serves the path
    std::string path;                // within the device
  };
  struct Link {
    std::string path;
    std::string target;
  };

  Place FindPlace(std::string_view path);

  // Devices and links are guarded by GlobalMutex.
  std::vector<std::shared_ptr<Device>> devices_;
  std::vector<Link> links_;
};

}  // namespace zub::filesystem
