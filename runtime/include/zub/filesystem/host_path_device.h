// A folder of the host as a device.
//
// Whoever rewrites a file of a writable device works on a copy, which takes the file's place when
// the last user closes or flushes it: a crash leaves the old file or the new one.
#pragma once

#include <filesystem>
#include <functional>

#include "zub/filesystem/device.h"

namespace zub::filesystem {

class HostFolder;

class HostPathDevice : public Device {
 public:
  enum class When {
    kNow,
    // When there are changes and the guest seems done with them: some seconds after the last, and
    // half a minute after the first at the latest.
    kBetweenSaves,
  };

  HostPathDevice(std::string_view mount_path, const ::std::filesystem::path& host_folder,
                 bool read_only);
  ~HostPathDevice() override;

  // For when the guest has been cut off: keeps what it wrote and did not close. A file that it was
  // in the middle of writing anew stays as it was.
  static void SettleOpenFiles();

  // Flushes the open files, and calls `with_whole_folder` before the guest changes anything again.
  // False when it is not the time, or while something is missing that the host had no room for.
  bool Commit(When when, const std::function<void()>& with_whole_folder);
  // Whether the guest has changed something, since the last commit, so lately that it may not be
  // done.
  bool IsBeingChanged() const;

  bool Initialize() override;
  std::shared_ptr<Entry> ResolvePath(std::string_view path) override;
  X_STATUS CreateFolder(std::string_view path, std::unique_ptr<File>* out_file) override;
  X_STATUS CreateFile(std::string_view path, uint32_t access,
                      std::unique_ptr<File>* out_file) override;

 private:
  const std::shared_ptr<HostFolder> folder_;
};

}  // namespace zub::filesystem
