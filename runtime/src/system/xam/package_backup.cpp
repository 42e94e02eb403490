/*
 * Keeps the earlier state of a package on disk while it is being changed, and puts it back when
 * the change was not completed. Take makes a folder and has Fill load it; Recover goes through the
 * folders of ended runs and has Restore put each back and delete it. What a folder still holds
 * tells how far things got: without a readable record it is only deleted, and without its files
 * there is nothing left to put back.
 */
#include "package_backup.h"

#include <atomic>

#include "platform/process.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

namespace zub::system::xam {
namespace {

namespace fs = std::filesystem;

// PackagePlace::BackupsFolder gives a folder of the same name, whose entries are named in another
// way.
constexpr char kBackups[] = "Unfinished";
constexpr char kFiles[] = "files";
constexpr char kHeader[] = "header";
constexpr char kPackage[] = "package";

bool LinkOrCopy(const fs::path& from, const fs::path& to) {
  constexpr auto kWhole = fs::copy_options::recursive | fs::copy_options::copy_symlinks;
  std::error_code error;
  fs::copy(from, to, kWhole | fs::copy_options::create_hard_links, error);
  if (!error) return true;
  // A failed attempt may leave part of the tree, so all of it goes before the real copy starts.
  // Callers must therefore pass a target whose content may be lost.
  fs::remove_all(to, error);
  fs::copy(from, to, kWhole, error);
  return !error;
}

std::optional<DWORD> ProcessOf(const fs::path& backup) {
  const std::string name = backup.filename();
  const size_t dash = name.find('-');
  // "1234-7" gives process 1234. A name without a dash, or without a number behind it, is not a
  // backup of this kind.
  if (dash == name.npos || !ParseNumber<uint32_t>(name.substr(dash + 1))) return std::nullopt;
  return ParseNumber<DWORD>(name.substr(0, dash));
}

std::optional<PackagePlace> ReadPlace(const fs::path& content_root, const fs::path& backup) {
  const std::optional<XCONTENT_RECORD> record = ReadRecordFile(backup / kPackage);
  // The name becomes part of a path, so one such as ".." must not get through. Without a place,
  // Restore does no more than discard the folder.
  if (!record || !IsPlainName(record->data.FileName())) return std::nullopt;
  return PackagePlace{content_root, record->xuid, record->title_id, record->data.content_type,
                      std::string(record->data.FileName())};
}

bool WritePlace(const PackagePlace& place, const fs::path& backup) {
  XCONTENT_RECORD record = {
      .data = {.content_type = place.content_type}, .xuid = place.xuid, .title_id = place.title_id};
  record.data.SetFileName(place.name);
  return WriteRecordFile(backup / kPackage, record);
}

}  // namespace

std::optional<PackageBackup> PackageBackup::Take(const PackagePlace& place) {
  static std::atomic<uint32_t> count = 0;
  const PackageBackup backup(
      place.content_root / kBackups / fmt::format("{}-{}", GetCurrentProcessId(), ++count), place);
  std::error_code error;
  // This is false for a folder that exists already, too, so what an earlier run left under the
  // same number is never mixed with a new backup.
  if (!fs::create_directories(backup.folder_, error)) return std::nullopt;
  if (backup.Fill()) return backup;
  backup.Discard();
  return std::nullopt;
}

bool PackageBackup::Fill() const {
  std::error_code error;
  // The folder itself may be a link, and it is what it holds that changes.
  const bool has_files =
      place_->HasFolder()
          ? LinkOrCopy(fs::canonical(place_->PackageFolder(), error), folder_ / kFiles)
          : fs::create_directory(folder_ / kFiles, error);
  return has_files &&
         (!place_->HasHeader() || LinkOrCopy(place_->HeaderFilePath(), folder_ / kHeader)) &&
         WritePlace(*place_, folder_);
}

std::vector<PackageBackup> PackageBackup::List(const fs::path& content_root) {
  std::vector<PackageBackup> backups;
  for (const filesystem::HostFileInfo& info : filesystem::ListHostFolder(content_root / kBackups)) {
    const fs::path folder = info.folder / info.name;
    // A backup whose record cannot be read is listed all the same, with no place, so that Recover
    // can clear it away.
    if (ProcessOf(folder)) backups.push_back({folder, ReadPlace(content_root, folder)});
  }
  return backups;
}

void PackageBackup::DiscardAllOf(const PackagePlace& place) {
  for (const PackageBackup& backup : List(place.content_root)) {
    if (backup.place_ == place) backup.Discard();
  }
}

void PackageBackup::Recover(const fs::path& content_root) {
  for (const PackageBackup& backup : List(content_root)) {
    // An earlier run may have had this one's number. Another may be saving even now.
    const DWORD process = *ProcessOf(backup.folder_);
    // A folder with this process's number is taken for an earlier run's. That holds only until
    // this run takes a backup, so Recover has to come before the first Take.
    if (process == GetCurrentProcessId() || !platform::IsProcessRunning(process)) backup.Restore();
  }
}

void PackageBackup::Restore() const {
  std::error_code error;
  // Once the files have been moved out, the package is back, and a repeated run only has to
  // discard the rest.
  const bool is_due = place_ && fs::exists(folder_ / kFiles, error);
  if (is_due && !PutBack()) {
    ZUB_ERROR(Sys, "{} cannot be put back as it was: its backup is {}",
              place_->PackageFolder().native(), folder_.native());
    // The backup stays whole on disk, for a later Recover to try again.
    return;
  }
  if (is_due) {
    ZUB_WARN(Sys, "{} is as it was before a save that was not completed",
             place_->PackageFolder().native());
  }
  Discard();
}

// The files go last and in one step: as long as the backup has them, all is still to do.
bool PackageBackup::PutBack() const {
  if (!place_->Remove()) return false;
  std::error_code error;
  const bool has_header = fs::exists(folder_ / kHeader, error);
  // No header and no files: there was no package, or just an empty folder, so nothing is put back.
  if (!has_header && fs::is_empty(folder_ / kFiles, error)) return true;
  if (has_header && !LinkOrCopy(folder_ / kHeader, place_->HeaderFilePath())) return false;
  fs::rename(folder_ / kFiles, place_->PackageFolder(), error);
  // The saves may be linked to another disk.
  return !error || LinkOrCopy(folder_ / kFiles, place_->PackageFolder());
}

void PackageBackup::Discard() const {
  std::error_code error;
  // The record goes first, and the folder is flushed before the rest is deleted. If the deletion
  // is cut short, the remains have no place and cannot be restored as if they were whole.
  if (fs::remove(folder_ / kPackage, error)) filesystem::FlushFolder(folder_);
  fs::remove_all(folder_, error);
}

}  // namespace zub::system::xam
