// Saved games and other content packages. Each is a folder of the host with a header file, and a
// device of the guest's for as long as the title has it open under a root name:
//
//   <content root>/<XUID>/<title>/<type>/<name>/
//   <content root>/<XUID>/<title>/Headers/<type>/<name>.header
//
// A save counts once the title closes or flushes the package, or has left it alone for some
// seconds. What it was before comes back otherwise (zub/filesystem/saved_folder.h).
//
// An XUID argument is the caller's. A name that could lead out of its folder names no package.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/endian.h"
#include "zub/core/status.h"
#include "zub/filesystem/saved_folder.h"

namespace zub::system {
class KernelState;
}

namespace zub::system::xam {

inline constexpr uint32_t kHardDiskDeviceId = 1;
inline constexpr uint32_t kSavedGameContent = 1;
inline constexpr uint32_t kMarketplaceContent = 2;  // belongs to nobody: its XUID is 0
inline constexpr uint32_t kRunningTitle = 0xFFFFFFFF;

struct XCONTENT_DATA {
  be_u32 device_id;
  be_u32 content_type;
  be_u16 display_name[128];
  char file_name[42];  // without a terminator when it is that long
  uint8_t unused_132[2];

  std::string_view FileName() const;
  void SetFileName(std::string_view name);
};
static_assert(sizeof(XCONTENT_DATA) == 308);

// Also the contents of a header file.
struct XCONTENT_RECORD {
  XCONTENT_DATA data;
  uint8_t unused_134[4];
  be_u64 xuid;  // 0 and all ones stand for the caller's
  be_u32 title_id;
  uint8_t unused_144[4];
};
static_assert(offsetof(XCONTENT_RECORD, xuid) == 312);
static_assert(sizeof(XCONTENT_RECORD) == 328);

// The record of a package of the caller and the running title.
XCONTENT_RECORD ContentRecordFromData(const XCONTENT_DATA& data);

class MountedPackage;
struct PackagePlace;

class ContentPackageStore {
 public:
  // Takes back what earlier runs have left half done.
  ContentPackageStore(KernelState* kernel_state, std::filesystem::path content_root);
  ~ContentPackageStore();

  std::filesystem::path ProfileFolderPath() const;

  bool PackageExists(uint64_t xuid, const XCONTENT_RECORD& record) const;
  // The packages that have a header file.
  std::vector<XCONTENT_RECORD> ListPackages(uint64_t xuid, uint32_t content_type,
                                            uint32_t title_id) const;

  // All three leave the package open. Replacing makes it anew, whether it exists or not.
  X_RESULT CreatePackage(std::string_view root_name, uint64_t xuid, const XCONTENT_RECORD& record);
  X_RESULT ReplacePackage(std::string_view root_name, uint64_t xuid, const XCONTENT_RECORD& record);
  X_RESULT OpenPackage(std::string_view root_name, uint64_t xuid, const XCONTENT_RECORD& record);

  // DISK_FULL when the save does not count. Closing also closes the title's files in the package.
  X_RESULT FlushPackage(std::string_view root_name);
  X_RESULT ClosePackage(std::string_view root_name);
  X_RESULT ClosePackageFor(const XCONTENT_RECORD& record);
  // Commits the saves of open packages. False when one of them does not count, or not yet.
  bool FlushOpenPackages(filesystem::SavedFolder::When when);

  // How a title ends. One that ends itself is done with saving, but its other threads may not be:
  // they get some time, also when the player closes the window meanwhile.
  void FinishSaves();
  bool IsFinishingSaves() const { return is_finishing_saves_; }
  // After FinishSaves the title's threads are cut off. A save that one of them is in the middle of
  // does not count.
  void NoteCutOff();
  // At last, every package that the title has left open is closed.
  void SettleOpenPackages();

  bool IsPackageOpen(const XCONTENT_RECORD& record);
  // Empty unless a package is open under the name.
  std::filesystem::path PackageHostFolder(std::string_view root_name);

  // An open package is refused by the first, and closed by the second.
  X_RESULT DeletePackage(uint64_t xuid, const XCONTENT_RECORD& record);
  X_RESULT ForceDeletePackage(uint64_t xuid, const XCONTENT_RECORD& record);

  std::optional<std::string> GetThumbnail(uint64_t xuid, const XCONTENT_RECORD& record) const;
  X_RESULT SetThumbnail(uint64_t xuid, const XCONTENT_RECORD& record, std::string_view bytes);

  // Unpacks an STFS or SVOD file, as marketplace content of the running title.
  X_RESULT InstallPackageFile(const std::filesystem::path& container_file);

 private:
  static constexpr uint64_t kNotCutOff = ~uint64_t{0};
  using OpenPackages = std::vector<std::unique_ptr<MountedPackage>>;

  uint32_t EffectiveTitle(uint32_t title_id) const;
  std::optional<PackagePlace> PlaceOf(uint64_t xuid, const XCONTENT_RECORD& record) const;

  bool IsRootNameTaken(std::string_view root_name) const;
  OpenPackages::iterator FindRootLocked(std::string_view root_name);
  OpenPackages::iterator FindOpenPackageLocked(const XCONTENT_RECORD& record);
  std::shared_ptr<filesystem::SavedFolder> SavesOfLocked(const PackagePlace& place);
  X_RESULT MakePackageLocked(std::string_view root_name, const PackagePlace& place,
                             const XCONTENT_RECORD& record, bool replace);
  void MountLocked(std::string_view root_name, const PackagePlace& place,
                   std::shared_ptr<filesystem::SavedFolder> saves,
                   std::shared_ptr<filesystem::SavedFolder::Writer> writer);
  X_RESULT CloseLocked(OpenPackages::iterator package);
  uint64_t TitleMillis() const;

  KernelState* const kernel_state_;
  const std::filesystem::path content_root_;
  // Held over whole changes, which wait for the disk and for other copies of the program. Taken
  // before GlobalMutex.
  platform::RankedMutex<std::mutex> mutex_{3, "the content package store's"};
  // Held besides while the packages below change. Their saves are committed without the first:
  // another copy may wait for one of them, and one of the title's threads for that copy.
  platform::RankedMutex<std::mutex> list_mutex_{4, "its list's"};
  OpenPackages open_packages_;
  std::atomic<bool> is_finishing_saves_ = false;
  std::atomic<uint64_t> cut_off_millis_ = kNotCutOff;
  std::jthread flusher_;  // from the first package on
};

}  // namespace zub::system::xam
