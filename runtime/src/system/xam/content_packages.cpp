/*
 * Keeps the title's content packages as host folders and mounts them under root names that the
 * title chooses. Creating, replacing and opening all find the package's place, get the SavedFolder
 * that guards its files, and end in MountLocked(); closing commits the changes and ends the
 * SavedFolder once no other mount shares it. mutex_ covers whole operations, while list_mutex_
 * covers only changes to the list of open packages, so a background thread can commit saves
 * without waiting for a long operation. Where both are taken, mutex_ comes first.
 */
#include "zub/system/content_packages.h"

#include <algorithm>
#include <chrono>

#include "mounted_package.h"
#include "platform/guest_code.h"
#include "user_identity.h"
#include "zub/core/background_thread.h"
#include "zub/core/clock.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/kernel_state.h"
#include "zub/system/user_profile.h"

namespace zub::system::xam {

using filesystem::SavedFolder;

namespace {

constexpr uint64_t kLargestThumbnail = 16 << 20;

// Marketplace content belongs to no single player and lies under owner 0. Other records without an
// owner of their own, or with kCallersXuid, belong to the caller.
uint64_t OwnerOf(const XCONTENT_RECORD& record, uint64_t caller) {
  if (record.data.content_type == kMarketplaceContent) return 0;
  return record.xuid == 0 || record.xuid == kCallersXuid ? caller : record.xuid.value();
}

// The names of packages in the folder, as far as a record can hold them.
std::vector<std::string> PackageNames(const std::filesystem::path& type_folder) {
  std::vector<std::string> names;
  // An error while walking the folder ends the list, but one from testing a single entry only
  // leaves that entry out. A folder that does not exist gives no names.
  std::error_code error, ignored;
  for (std::filesystem::directory_iterator entry(type_folder, error), end; !error && entry != end;
       entry.increment(error)) {
    std::string name = filesystem::PathToUtf8(entry->path().filename());
    const bool fits = name.size() <= sizeof(XCONTENT_DATA::file_name);
    if (fits && IsPlainName(name) && entry->is_directory(ignored)) names.push_back(std::move(name));
  }
  // The host lists a folder in no fixed order; sorting gives the title the same order each time.
  std::ranges::sort(names);
  return names;
}

std::optional<std::string> ReadThumbnail(const PackagePlace& place) {
  return filesystem::ReadFileStart(place.ThumbnailPath(), kLargestThumbnail);
}

// The closure only views the bytes, so they must outlive it. An error in making the folder is not
// looked at here, because ReplaceFile() then reports the failure.
auto ThumbnailWriter(std::string_view bytes) {
  return [bytes](const std::filesystem::path& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    return filesystem::ReplaceFile(folder / PackagePlace::kThumbnail, bytes, false);
  };
}

}  // namespace

// A name may fill the whole field with no zero behind it, so the end of the field also ends the
// name.
std::string_view XCONTENT_DATA::FileName() const {
  return {file_name, std::ranges::find(file_name, 0)};
}

// Zeros first, so that nothing of a longer old name stays behind. A name that is too long is cut
// to the field's size.
void XCONTENT_DATA::SetFileName(std::string_view name) {
  std::ranges::fill(file_name, 0);
  name.copy(file_name, sizeof(file_name));
}

XCONTENT_RECORD ContentRecordFromData(const XCONTENT_DATA& data) {
  XCONTENT_RECORD record = {
      .data = {.device_id = data.device_id, .content_type = data.content_type},
      .title_id = kRunningTitle};
  // The search stops one short of the end, so at most all but the last character are copied, and
  // the record's name ends with a zero even if the source's does not.
  const be_u16* const end = std::find(data.display_name, std::end(data.display_name) - 1, 0);
  std::copy(data.display_name, end, record.data.display_name);
  record.data.SetFileName(data.FileName());
  return record;
}

ContentPackageStore::ContentPackageStore(KernelState* kernel_state,
                                         std::filesystem::path content_root)
    : kernel_state_(kernel_state), content_root_(std::move(content_root)) {
  // Puts right what an interrupted save left behind, before any package can be opened through this
  // store. Names that do not lead to a place are passed over.
  for (const auto& info : filesystem::ListHostFolder(PackagePlace::BackupsFolder(content_root_))) {
    const auto place = PackagePlace::OfBackup(info.folder / info.name);
    if (place) SavedFolder(place->SavePlaces()).Recover(0);
  }
}

ContentPackageStore::~ContentPackageStore() = default;

// Where things lie

std::filesystem::path ContentPackageStore::ProfileFolderPath() const {
  return ProfileFolder(content_root_ / fmt::format("{:08X}", kernel_state_->GetTitleId()),
                       kernel_state_->user_profile()->xuid());
}

uint32_t ContentPackageStore::EffectiveTitle(uint32_t title_id) const {
  return title_id == kRunningTitle ? kernel_state_->GetTitleId() : title_id;
}

// The name becomes part of a host path, so one that is not plain is refused before anything is
// looked up. An exact match wins over one that differs in case: "SAVE1" finds a folder "Save1"
// only if there is no "SAVE1". With no match the place keeps the given name, ready for a new
// package.
std::optional<PackagePlace> ContentPackageStore::PlaceOf(uint64_t xuid,
                                                         const XCONTENT_RECORD& record) const {
  if (!IsPlainName(record.data.FileName())) return std::nullopt;
  PackagePlace place = {content_root_, OwnerOf(record, xuid), EffectiveTitle(record.title_id),
                        record.data.content_type, std::string(record.data.FileName())};
  if (place.HasFolder()) return place;
  // To the title, names that differ in case only are the same.
  for (std::string& name : PackageNames(place.PackageTypeFolder())) {
    if (!EqualsIgnoringCase(name, place.name)) continue;
    place.name = std::move(name);
    break;
  }
  return place;
}

bool ContentPackageStore::PackageExists(uint64_t xuid, const XCONTENT_RECORD& record) const {
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  return place && place->HasPackage();
}

// The xuid is taken as the owner just as it is given; unlike in PlaceOf(), nothing in a record can
// change it. Packages without a readable header are left out.
std::vector<XCONTENT_RECORD> ContentPackageStore::ListPackages(uint64_t xuid, uint32_t content_type,
                                                               uint32_t title_id) const {
  const PackagePlace place = {content_root_, xuid, EffectiveTitle(title_id), content_type};
  const std::filesystem::path headers = place.HeadersFolder();
  const std::vector<std::string> names = PackageNames(place.PackageTypeFolder());
  std::vector<XCONTENT_RECORD> records;
  records.reserve(names.size());
  for (const std::string& name : names) {
    std::optional<XCONTENT_RECORD> record =
        ReadRecordFile(headers / PackagePlace::HeaderName(name));
    if (!record) continue;
    // The title opens the package with this record, whoever has damaged or renamed the file.
    record->data.content_type = content_type;
    record->data.SetFileName(name);
    // The header file may hold anything here, and readers of the record rely on the closing zero.
    std::end(record->data.display_name)[-1] = 0;
    records.push_back(*record);
  }
  return records;
}

// Opening

// By a package, or by a link that closing the package would take away: "game" is one.
bool ContentPackageStore::IsRootNameTaken(std::string_view root_name) const {
  std::string target;
  return kernel_state_->file_system()->LookupSymbolicLink(fmt::format("{}:", root_name), &target);
}

// Like the other methods ending in Locked, this needs mutex_ held by the caller, also for as long
// as the iterator is used.
auto ContentPackageStore::FindRootLocked(std::string_view root_name) -> OpenPackages::iterator {
  return std::ranges::find_if(open_packages_, [&](const auto& package) {
    return EqualsIgnoringCase(package->root_name(), root_name);
  });
}

// The owner is not compared: a package with the same title, type and name counts as open whoever
// opened it.
auto ContentPackageStore::FindOpenPackageLocked(const XCONTENT_RECORD& record)
    -> OpenPackages::iterator {
  const uint32_t title_id = EffectiveTitle(record.title_id);
  return std::ranges::find_if(open_packages_, [&](const auto& package) {
    const PackagePlace& place = package->place();
    return place.title_id == title_id && place.content_type == record.data.content_type &&
           EqualsIgnoringCase(place.name, record.data.FileName());
  });
}

// The lock is held from the checks to the mount, so two calls cannot both find the name free.
X_RESULT ContentPackageStore::CreatePackage(std::string_view root_name, uint64_t xuid,
                                            const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  if (!place) return X_ERROR_INVALID_PARAMETER;
  if (IsRootNameTaken(root_name) || place->HasPackage()) return X_ERROR_ALREADY_EXISTS;
  return MakePackageLocked(root_name, *place, record, false);
}

X_RESULT ContentPackageStore::ReplacePackage(std::string_view root_name, uint64_t xuid,
                                             const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  if (!place) return X_ERROR_INVALID_PARAMETER;
  if (IsRootNameTaken(root_name)) return X_ERROR_ALREADY_EXISTS;
  // Refused under whatever root name the package is open, since its files would change beneath the
  // title.
  if (FindOpenPackageLocked(record) != open_packages_.end()) return X_ERROR_ACCESS_DENIED;
  return MakePackageLocked(root_name, *place, record, true);
}

// Null when the package is half a save, and the disk does not let the whole one come back.
std::shared_ptr<SavedFolder> ContentPackageStore::SavesOfLocked(const PackagePlace& place) {
  // The package may be open under another root name.
  for (const auto& package : open_packages_) {
    // Mounts of one place must share one SavedFolder; CloseLocked() compares these pointers to
    // learn whether another mount still needs it.
    if (package->place() == place) return package->saves();
  }
  auto saves = std::make_shared<SavedFolder>(place.SavePlaces());
  return saves->Recover() ? saves : nullptr;
}

// Returns with the package mounted, or with the SavedFolder ended and nothing mounted. The writer
// used to fill the package goes on to the mount, so what is written here counts among that mount's
// changes.
X_RESULT ContentPackageStore::MakePackageLocked(std::string_view root_name,
                                                const PackagePlace& place,
                                                const XCONTENT_RECORD& record, bool replace) {
  const UserProfile& player = *kernel_state_->user_profile();
  // The player's XUID is part of the path, so a package under one that could not be kept would be
  // lost to later runs. KeepXuid() is called only when the package belongs to the player.
  const bool is_found_again = place.xuid != player.xuid() || player.KeepXuid();
  const auto saves = is_found_again ? SavesOfLocked(place) : nullptr;
  // A thumbnail can be set before its package exists. It is read before the package is made and
  // written into it afterwards; a package that is being replaced does not hand on its old one.
  const auto thumbnail = place.HasPackage() ? std::nullopt : ReadThumbnail(place);
  const auto writer = std::make_shared<SavedFolder::Writer>();
  // From here on, success implies that saves is not null.
  X_STATUS status =
      saves ? saves->MakeAnew(*writer, HeaderOf(place, record), replace) : X_STATUS_ACCESS_DENIED;
  if (XSucceeded(status) && thumbnail) status = saves->Fill(*writer, ThumbnailWriter(*thumbnail));
  if (XFailed(status)) {
    if (saves) saves->End();
    if (status == X_STATUS_OBJECT_NAME_COLLISION) return X_ERROR_ALREADY_EXISTS;
    ZUB_ERROR(Sys, "The package {} could not be made", place.PackageFolder().native());
    return X_ERROR_ACCESS_DENIED;
  }
  MountLocked(root_name, place, saves, writer);
  return X_ERROR_SUCCESS;
}

// The place is looked at twice, because SavesOfLocked() may recover the folder and thereby change
// what is there.
X_RESULT ContentPackageStore::OpenPackage(std::string_view root_name, uint64_t xuid,
                                          const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  if (IsRootNameTaken(root_name)) return X_ERROR_ALREADY_EXISTS;
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  if (!place || !place->HasPackage()) return X_ERROR_FILE_NOT_FOUND;
  const auto saves = SavesOfLocked(*place);
  if (!saves) return X_ERROR_ACCESS_DENIED;
  // The package may have been another copy's that was not completed, and is gone then.
  if (!place->HasPackage()) return X_ERROR_FILE_NOT_FOUND;
  MountLocked(root_name, *place, saves, std::make_shared<SavedFolder::Writer>());
  return X_ERROR_SUCCESS;
}

void ContentPackageStore::MountLocked(std::string_view root_name, const PackagePlace& place,
                                      std::shared_ptr<SavedFolder> saves,
                                      std::shared_ptr<SavedFolder::Writer> writer) {
  auto package = std::make_unique<MountedPackage>(kernel_state_, root_name, place, std::move(saves),
                                                  std::move(writer));
  {
    // Changes to the list take this lock as well as mutex_, so holding either one is enough to
    // read it.
    const std::lock_guard lock(list_mutex_);
    open_packages_.push_back(std::move(package));
  }
  // The first mount starts the thread, which then serves all later ones.
  if (flusher_.joinable()) return;
  flusher_ = thread::StartBackgroundThread("Save Flusher", [this](std::stop_token stop) {
    constexpr std::chrono::milliseconds kPeriod(250);
    // Wakes every 250 ms until it is told to stop.
    while (thread::SleepUnlessStopped(stop, kPeriod)) {
      FlushOpenPackages(SavedFolder::When::kBetweenSaves);
    }
  });
}

bool ContentPackageStore::IsPackageOpen(const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  return FindOpenPackageLocked(record) != open_packages_.end();
}

// Gives an empty path when nothing is open under the root name.
std::filesystem::path ContentPackageStore::PackageHostFolder(std::string_view root_name) {
  const std::lock_guard lock(mutex_);
  const auto package = FindRootLocked(root_name);
  return package == open_packages_.end() ? "" : (*package)->place().PackageFolder();
}

// Closing and deleting

X_RESULT ContentPackageStore::FlushPackage(std::string_view root_name) {
  // A root name with no package has nothing to save and counts as success. Only the changes of
  // this mount's writer are committed, not those of other mounts of the same folder.
  const std::lock_guard lock(mutex_);
  const auto package = FindRootLocked(root_name);
  const bool is_saved = package == open_packages_.end() ||
                        (*package)->saves()->CommitChangesOf(*(*package)->writer());
  return is_saved ? X_ERROR_SUCCESS : X_ERROR_DISK_FULL;
}

bool ContentPackageStore::FlushOpenPackages(SavedFolder::When when) {
  std::vector<std::shared_ptr<SavedFolder>> folders;
  {
    const std::lock_guard lock(list_mutex_);
    // The folders are copied out so that the disk work happens without the lock. The shared
    // pointers keep them alive if a package is closed in the meantime.
    for (const auto& package : open_packages_) folders.push_back(package->saves());
  }
  bool are_saved = true;
  // Written with &= so that one folder's failure does not keep the others from being committed.
  for (const auto& saves : folders) are_saved &= saves->Commit(when, TitleMillis());
  return are_saved;
}

// Tries every 20 ms until all is saved, the platform is ending or three seconds have passed. The
// deadline uses the real tick count, because TitleMillis() may stand still and would then never
// reach it.
void ContentPackageStore::FinishSaves() {
  constexpr uint64_t kLongestSaveMillis = 3000;
  const uint64_t deadline = thread::TickCountMillis() + kLongestSaveMillis;
  is_finishing_saves_ = true;
  while (!FlushOpenPackages(SavedFolder::When::kAfterPause) && !platform::IsEnding() &&
         thread::TickCountMillis() < deadline) {
    thread::SleepMicros(20'000);
  }
  is_finishing_saves_ = false;
}

// A second call changes nothing, since TitleMillis() already stops at the first cut-off: noted at
// 5000, it still gives 5000 when asked at 8000.
void ContentPackageStore::NoteCutOff() { cut_off_millis_ = TitleMillis(); }

// The title's time, which stands still once the title is cut off.
uint64_t ContentPackageStore::TitleMillis() const {
  return std::min(thread::TickCountMillis(), cut_off_millis_.load());
}

X_RESULT ContentPackageStore::ClosePackage(std::string_view root_name) {
  const std::lock_guard lock(mutex_);
  return CloseLocked(FindRootLocked(root_name));
}

X_RESULT ContentPackageStore::ClosePackageFor(const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  return CloseLocked(FindOpenPackageLocked(record));
}

// Takes the package off the list, destroys the mount and only then commits what its writer
// changed. X_ERROR_DISK_FULL means that the commit failed; the package is closed all the same.
X_RESULT ContentPackageStore::CloseLocked(OpenPackages::iterator package) {
  if (package == open_packages_.end()) return X_ERROR_FILE_NOT_FOUND;
  const std::shared_ptr<SavedFolder> saves = (*package)->saves();
  const std::shared_ptr<SavedFolder::Writer> writer = (*package)->writer();
  std::unique_ptr<MountedPackage> closed;
  {
    const std::lock_guard lock(list_mutex_);
    // Moved out so that the package is destroyed after list_mutex_ is free again and the flusher
    // need not wait for it.
    closed = std::move(*package);
    open_packages_.erase(package);
  }
  closed.reset();
  const bool is_saved = saves->CommitChangesOf(*writer);
  const bool is_still_open = std::ranges::any_of(
      open_packages_, [&](const auto& other) { return other->saves() == saves; });
  // Another root name may still use the same folder; only the last mount to go ends it.
  if (!is_still_open) saves->End();
  return is_saved ? X_ERROR_SUCCESS : X_ERROR_DISK_FULL;
}

// Commits each folder as a whole before closing its mount, and ends a folder whose commit fails.
void ContentPackageStore::SettleOpenPackages() {
  const std::lock_guard lock(mutex_);
  while (!open_packages_.empty()) {
    const std::shared_ptr<SavedFolder> saves = open_packages_.back()->saves();
    if (!saves->Commit(SavedFolder::When::kAfterPause, TitleMillis())) saves->End();
    CloseLocked(open_packages_.end() - 1);
  }
  // Cleared last, because the commits above still go by the time at which the title was cut off.
  cut_off_millis_ = kNotCutOff;
}

X_RESULT ContentPackageStore::DeletePackage(uint64_t xuid, const XCONTENT_RECORD& record) {
  const std::lock_guard lock(mutex_);
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  if (!place) return X_ERROR_INVALID_PARAMETER;
  if (FindOpenPackageLocked(record) != open_packages_.end()) return X_ERROR_ACCESS_DENIED;
  // A folder without a header, or a header without a folder, is enough to be deleted, so remains
  // of a package can be cleared too.
  if (!place->HasFolder() && !place->HasHeader()) return X_ERROR_FILE_NOT_FOUND;
  const auto saves = SavesOfLocked(*place);
  if (!saves) return X_ERROR_ACCESS_DENIED;
  // Removal counts only once it is committed. The SavedFolder is ended either way.
  const bool is_removed = XSucceeded(saves->Remove()) && saves->Commit(SavedFolder::When::kAsked);
  saves->End();
  return is_removed ? X_ERROR_SUCCESS : X_ERROR_ACCESS_DENIED;
}

X_RESULT ContentPackageStore::ForceDeletePackage(uint64_t xuid, const XCONTENT_RECORD& record) {
  // The result is dropped, because a package that was not open is just as ready to be deleted. The
  // lock is free between the two calls; if the package is opened again there, DeletePackage()
  // refuses.
  ClosePackageFor(record);
  return DeletePackage(xuid, record);
}

// Thumbnails

std::optional<std::string> ContentPackageStore::GetThumbnail(uint64_t xuid,
                                                             const XCONTENT_RECORD& record) const {
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  return place ? ReadThumbnail(*place) : std::nullopt;
}

// Does not ask for the package to exist: MakePackageLocked() picks up a thumbnail that was set
// beforehand.
X_RESULT ContentPackageStore::SetThumbnail(uint64_t xuid, const XCONTENT_RECORD& record,
                                           std::string_view bytes) {
  const std::lock_guard lock(mutex_);
  const std::optional<PackagePlace> place = PlaceOf(xuid, record);
  if (!place || bytes.size() > kLargestThumbnail) return X_ERROR_INVALID_PARAMETER;
  const auto saves = SavesOfLocked(*place);
  if (!saves) return X_ERROR_ACCESS_DENIED;
  // Matches only if SavesOfLocked() returned the SavedFolder of a mounted package; a newly made
  // one is in no mount.
  const auto package = std::ranges::find(open_packages_, saves, &MountedPackage::saves);
  const bool is_open = package != open_packages_.end();
  // Stands in as the writer when no mount is there to supply one.
  SavedFolder::Writer unnamed;
  bool is_set =
      XSucceeded(saves->Fill(is_open ? *(*package)->writer() : unnamed, ThumbnailWriter(bytes)));
  // In an open package it is part of what the title saves there.
  if (!is_open) {
    is_set = is_set && saves->Commit(SavedFolder::When::kAsked);
    saves->End();
  }
  return is_set ? X_ERROR_SUCCESS : X_ERROR_ACCESS_DENIED;
}

}  // namespace zub::system::xam
