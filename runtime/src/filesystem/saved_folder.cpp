#include "zub/filesystem/saved_folder.h"

#include <algorithm>
#include <chrono>

#include "common_files.h"
#include "platform/guest_code.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/core/threading.h"

namespace zub::filesystem {
namespace {

namespace fs = ::std::filesystem;
using Path = fs::path;

// What a backup holds. Its header is an empty file when the folder had none.
constexpr char kFiles[] = "files";
constexpr char kHeader[] = "header";

// Where a backup is made and taken apart. What lies there is incomplete, and never put back.
Path StagingFolderOf(const Path& backup) {
  return backup.parent_path() / ("." + backup.filename().native());
}

// Where a file's copy is made: beside the folder, on the same disk, where the guest does not see
// it. The name is longer than any that the guest gives to a folder there.
Path CopyBeside(Path folder) { return folder += " (a file that is about to get new contents)"; }

// The lock file is never deleted: nobody could tell whether one that is about to go still keeps
// others out. It has a byte in it while another copy of the program waits.
Path LockFileOf(const Path& backup) { return backup.parent_path() / "locks" / backup.filename(); }

// The folder's path without links, since open files are found by their paths. The folder itself may
// be a link, which stays when the guest deletes what it leads to.
Path WholePath(const Path& path) {
  std::error_code error;
  const Path target = fs::read_symlink(path, error);
  const Path whole = fs::weakly_canonical(error ? path : path.parent_path() / target, error);
  return error ? path : whole;
}

bool IsBelow(const Path& path, const Path& folder) {
  return path.native().starts_with((folder / "").native());
}

// Whether the file's contents have another name too, as those in a backup do: writing would change
// them there as well.
bool IsShared(const Path& file) {
  std::error_code error;
  return fs::hard_link_count(file, error) != 1 || fs::is_symlink(file, error);
}

// The standard library's copying of a folder throws when the disk fails in the middle.
bool LinkOrCopy(const Path& from, const Path& to) {
  std::error_code error;
  if (fs::symlink_status(from, error).type() != fs::file_type::directory) {
    if (error) return false;
    fs::create_hard_link(from, to, error);
    if (!error) return true;
    fs::copy(from, to, fs::copy_options::copy_symlinks | fs::copy_options::overwrite_existing,
             error);
    return !error;
  }
  fs::create_directory(to, error);
  if (error) return false;
  for (fs::directory_iterator entry(from, error), end; !error && entry != end;
       entry.increment(error)) {
    if (!LinkOrCopy(*entry, to / entry->path().filename())) return false;
  }
  return !error;
}

// Moves a file or folder out of the backup. Where one takes the place of a file or of an empty
// folder, the disk needs no room for a new name.
bool MoveBack(const Path& from, const Path& to) {
  std::error_code error;
  fs::create_directories(to.parent_path(), error);
  fs::rename(from, to, error);
  // The folder of the saves may be a link to another disk.
  return error == std::errc::cross_device_link ? LinkOrCopy(from, to) : !error;
}

bool ClearFolder(const Path& folder) {
  std::error_code error, failure;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    fs::remove_all(*entry, failure);
    if (failure) return false;
  }
  return !error || error == std::errc::no_such_file_or_directory;
}

// The standard library's copying does not tell that the disk is full.
bool CopyContents(FileHandle& from, FileHandle& to) {
  std::vector<uint8_t> buffer(0x40000);
  uint64_t read = 0;
  uint64_t written = 0;
  for (uint64_t offset = 0; from.Read(offset, buffer.data(), buffer.size(), &read);
       offset += read) {
    if (!read) return true;
    if (!to.Write(offset, buffer.data(), read, &written)) return false;
  }
  return false;
}

// Lets those who have the file open go on with what lies at its path by now, for reading.
void Reopen(SavedFolder::OpenFile& file) {
  auto handle = FileHandle::OpenExisting(file.path, FileAccess::kGenericRead);
  if (!handle) return;
  file.handle = std::move(handle);
  file.is_writable = false;
}

bool IsRefusal(X_STATUS status) {
  return status == X_STATUS_DISK_FULL || status == X_STATUS_UNSUCCESSFUL ||
         status == X_STATUS_ACCESS_DENIED;
}

}  // namespace

SavedFolder::SavedFolder(const Places& places)
    : places_{WholePath(places.folder), places.header, places.backup},
      copy_(CopyBeside(places_.folder)),
      lock_file_(LockFileOf(places_.backup)) {}

// Whether the save is whole

bool SavedFolder::Recover(uint64_t patience_millis) {
  std::lock_guard lock(mutex_);
  const auto is_gone = [](const Path& path) {
    std::error_code error;
    return !fs::exists(path, error) && !error;
  };
  if (is_gone(places_.backup) && is_gone(StagingFolderOf(places_.backup))) return true;
  const bool is_whole = TakeLocked(patience_millis);
  lock_.reset();
  return is_whole;
}

bool SavedFolder::TakeLocked(uint64_t patience_millis) {
  std::error_code error;
  fs::create_directories(lock_file_.parent_path(), error);
  if (!fs::exists(lock_file_, error)) CreateEmptyFile(lock_file_);
  lock_ = FileHandle::OpenExisting(lock_file_, FileAccess::kGenericWrite);
  // A lock file that another user has left may be open to readers only. That is enough for a lock.
  if (!lock_) lock_ = FileHandle::OpenExisting(lock_file_, FileAccess::kGenericRead);
  // Where there was no room to make the lock file, no other copy of the program holds it.
  if (!lock_ && fs::exists(lock_file_, error)) return false;

  // Who waits already comes first. The byte in the file is gone once he has the lock.
  for (int looks = 0; patience_millis && looks < 10 && IsWantedLocked(); ++looks) {
    thread::SleepMicros(10'000);
  }
  const uint64_t deadline = thread::TickCountMillis() + patience_millis;
  while (lock_ && !lock_->Lock()) {
    lock_->SetLength(1);
    if (platform::IsEnding() || thread::TickCountMillis() >= deadline) {
      has_waited_in_vain_ = true;
      lock_.reset();
      return false;
    }
    thread::SleepMicros(10'000);
  }
  has_waited_in_vain_ = false;
  if (lock_) lock_->SetLength(0);
  fs::remove_all(StagingFolderOf(places_.backup), error);
  if (fs::exists(places_.backup, error) && !PutBackLocked()) return false;
  // The copy that had the folder last may have put other files in the places of those that are open
  // here.
  ReopenFilesLocked();
  return true;
}

bool SavedFolder::IsWantedLocked() const {
  HostFileInfo info;
  return lock_ && lock_->GetInfo(&info) && info.size > 0;
}

bool SavedFolder::Commit(When when, uint64_t now) {
  std::unique_lock lock(mutex_, std::defer_lock);
  // A thread that hangs may hold the mutex for ever.
  if (when == When::kAsked) {
    lock.lock();
  } else if (!lock.try_lock_for(std::chrono::seconds(1))) {
    return false;
  }
  if (!has_backup_ && missing_.empty()) return true;
  if (!IsDueLocked(when, now)) return false;
  if (IsSpoiledLocked()) {
    if (when == When::kBetweenSaves) EndSpoiledSaveLocked();
    return false;
  }
  std::erase_if(missing_, [&](const auto& file) { return PutBackFileLocked(file.first); });
  if (!missing_.empty()) return false;
  if (!has_backup_) return true;

  // Only a guest that waits for the answer is kept from changing more, and one that makes no pause
  // while another copy waits.
  const uint64_t changes = changes_;
  const bool makes_pause = now - last_change_millis_ >= 500;
  const bool may_change = when != When::kAsked && (makes_pause || !IsWantedLocked());
  if (may_change) lock.unlock();
  std::vector<Path> lost;
  const bool is_synced = Sync(&lost);
  if (may_change) lock.lock();

  // The host tells only once that it has lost something, which may be any part of the file.
  std::error_code error;
  for (const Path& file : lost) {
    missing_[file] = {{0, fs::file_size(file, error), changes_, Cause::kLoss}};
  }
  if (!is_synced || changes_ != changes) return false;
  if (has_backup_ && !DropBackupLocked()) return false;
  committed_changes_ = changes_;
  lock_.reset();
  return true;
}

bool SavedFolder::CommitChangesOf(Writer& writer) {
  {
    std::lock_guard lock(mutex_);
    if (writer.last_change <= committed_changes_) {
      const uint64_t change = std::exchange(writer.last_change, 0);
      return change <= unspoiled_changes_ || change > spoiled_changes_;
    }
  }
  return Commit(When::kAsked);
}

// A part that a file misses spoils the save in which it was refused, but no later one: for that,
// the file is put back as the last commit left it.
bool SavedFolder::IsSpoiledLocked() const {
  const auto is_of_this_save = [&](const auto& file) {
    return std::ranges::any_of(
        file.second, [&](const MissingPart& part) { return part.change > spoiled_changes_; });
  };
  return !missing_.empty() &&
         (changes_ == spoiled_changes_ || std::ranges::any_of(missing_, is_of_this_save));
}

// The guest may still make up for what a spoiled save misses. But no other copy of the program
// waits for that.
void SavedFolder::EndSpoiledSaveLocked() {
  unspoiled_changes_ = committed_changes_;
  spoiled_changes_ = changes_;
  first_change_millis_ = 0;
  // A folder that was made anew stays: putting it back could take it away from the guest.
  if (is_made_anew_ || !IsWantedLocked() || !PutBackLocked()) return;
  ReopenFilesLocked();
  lock_.reset();
}

// Puts a file back as the last commit left it. One that is newer than the commit stays: the guest
// knows what it misses.
bool SavedFolder::PutBackFileLocked(const Path& path) {
  std::error_code error;
  const Path old = InBackup(path);
  if (!has_backup_ || !fs::exists(old, error)) return !error;
  fs::remove_all(path, error);
  fs::create_directories(path.parent_path(), error);
  if (!LinkOrCopy(old, path)) return false;
  if (const std::shared_ptr<OpenFile> file = FindOpenFileLocked(path)) Reopen(*file);
  return true;
}

SavedFolder::Path SavedFolder::InBackup(const Path& path) const {
  return places_.backup / kFiles / path.lexically_relative(places_.folder);
}

bool SavedFolder::IsDueLocked(When when, uint64_t now) const {
  if (when == When::kAsked) return true;
  // A folder that was made anew is empty until the guest begins to save into it. Another copy of
  // the program does not wait for that.
  std::error_code error;
  const bool is_empty = fs::is_empty(places_.folder, error);
  const bool is_wanted = when == When::kBetweenSaves && IsWantedLocked();
  if (error || (is_empty && is_made_anew_ && !is_wanted)) return false;

  // A guest that was cut off at `now` may have gone on for a moment, and begun another save.
  if (now < last_change_millis_) return false;
  const uint64_t pause = now - last_change_millis_;
  if (when == When::kAfterPause) return pause >= 1000;
  // The pause is longer than a busy host makes within a save. It shrinks as the first change gets
  // older, because a guest may never pause for that long. Where another copy waits, that goes five
  // times as fast, unless the save has yet to begin, or to make up for what it misses.
  constexpr uint64_t kPauseMillis = 5'000;
  const uint64_t haste = is_wanted && !is_empty && missing_.empty() ? 5 : 1;
  const uint64_t age = std::min(haste * (now - first_change_millis_), kLongestSaveMillis);
  return pause >= kPauseMillis - kPauseMillis * age / kLongestSaveMillis;
}

// The backup's name reaches the disk first: not every host writes names in the order in which they
// changed.
bool SavedFolder::Sync(std::vector<Path>* out_lost) const {
  if (!FlushFolder(places_.backup.parent_path())) return false;
  const auto sync = [&](const Path& path) {
    std::error_code error;
    const bool is_in_backup = fs::hard_link_count(path, error) > 1 && !error;
    if (is_in_backup) return true;
    const auto file = FileHandle::OpenExisting(path, FileAccess::kGenericRead);
    if (!file) return false;
    if (file->Flush()) return true;
    out_lost->push_back(path);
    return false;
  };
  std::error_code error;
  const bool has_header = fs::exists(places_.header, error);
  if (error || (has_header && !sync(places_.header))) return false;
  for (fs::recursive_directory_iterator entry(places_.folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::file_type type = entry->symlink_status(error).type();
    if (error || (type == fs::file_type::regular && !sync(*entry)) ||
        (type == fs::file_type::directory && !FlushFolder(*entry))) {
      return false;
    }
  }
  return error ? error == std::errc::no_such_file_or_directory : FlushFolder(places_.folder);
}

bool SavedFolder::MakeBackupLocked() {
  if (!lock_) return false;
  std::error_code error;
  const Path made = StagingFolderOf(places_.backup);
  const auto fill = [&] {
    fs::remove_all(made, error);
    if (!fs::create_directories(made, error)) return false;
    const bool has_header = fs::exists(places_.header, error);
    if (error || !(has_header ? LinkOrCopy(places_.header, made / kHeader)
                              : CreateEmptyFile(made / kHeader))) {
      return false;
    }
    const bool has_folder = fs::exists(places_.folder, error);
    if (error || !(has_folder ? LinkOrCopy(places_.folder, made / kFiles)
                              : fs::create_directory(made / kFiles, error))) {
      return false;
    }
    fs::rename(made, places_.backup, error);
    return !error;
  };
  has_backup_ = fill();
  if (!has_backup_) fs::remove_all(made, error);
  return has_backup_;
}

bool SavedFolder::DropBackupLocked() {
  const Path dropped = StagingFolderOf(places_.backup);
  std::error_code error;
  fs::rename(places_.backup, dropped, error);
  // The player may have deleted the backup.
  if (error && error != std::errc::no_such_file_or_directory) return false;
  if (!FlushFolder(places_.backup.parent_path())) {
    fs::rename(dropped, places_.backup, error);
    return false;
  }
  has_backup_ = is_made_anew_ = false;
  fs::remove_all(dropped, error);
  return true;
}

void SavedFolder::End() {
  std::lock_guard lock(mutex_);
  is_ended_ = true;
  if (has_backup_) PutBackLocked();
  has_backup_ = false;
  lock_.reset();
}

// What has been put back is no longer in the backup, so putting back can be cut short and begun
// again.
bool SavedFolder::PutBackLocked() {
  const Path header = places_.backup / kHeader;
  const Path files = places_.backup / kFiles;
  const auto put_back = [&] {
    std::error_code error;
    const bool has_header = fs::exists(header, error);
    const bool was_there = !has_header || fs::file_size(header, error) > 0;
    if (error) return false;
    if (!was_there) {
      fs::remove(places_.header, error);
    } else if (has_header && !MoveBack(header, places_.header)) {
      return false;
    }
    const bool has_files = !error && fs::exists(files, error);
    if (error) return false;
    if (has_files && !(ClearFolder(places_.folder) && MoveBack(files, places_.folder))) {
      return false;
    }
    // The host deletes no folder that has something in it.
    if (!was_there) fs::remove(places_.folder, error);
    fs::remove(copy_, error);
    return DropBackupLocked();
  };
  if (put_back()) {
    ZUB_WARN(Fs, "{} is as it was before a save that was not completed", places_.folder.native());
    return true;
  }
  ZUB_ERROR(Fs, "{} cannot be put back as it was: its backup is {}", places_.folder.native(),
            places_.backup.native());
  return false;
}

// Changes

X_STATUS SavedFolder::ChangeLocked(Writer& writer, auto change, bool needs_backup) {
  if (is_ended_) return X_STATUS_ACCESS_DENIED;
  if (!has_backup_ && missing_.empty()) first_change_millis_ = 0;
  // The guest would wait again for each of a save's many changes.
  const uint64_t patience_millis = has_waited_in_vain_ ? 0 : kPatienceMillis;
  const bool can_change =
      has_backup_ || (TakeLocked(patience_millis) && (MakeBackupLocked() || !needs_backup));
  const X_STATUS status = can_change ? change() : X_STATUS_DISK_FULL;
  if (!has_backup_) lock_.reset();
  // The guest's wait for the disk is part of its save, and no pause in it.
  last_change_millis_ = thread::TickCountMillis();
  if (!first_change_millis_) first_change_millis_ = last_change_millis_;
  writer.last_change = ++changes_;
  return status;
}

void SavedFolder::NoteChangeLocked(const Path& path, const MissingPart& part, X_STATUS status) {
  if (path.empty() || (XFailed(status) && !IsRefusal(status))) return;
  MissingParts& parts = missing_[path];
  if (XSucceeded(status) || part.cause == Cause::kWrite)
    ForgetMissingLocked(parts, part.start, part.end);
  // A guest that does not look at the answers may go on in many small steps, which count as one
  // missing part.
  const bool goes_on =
      !parts.empty() && parts.back().end == part.start && parts.back().cause == part.cause;
  if (XFailed(status) && goes_on) {
    parts.back().end = part.end;
  } else if (XFailed(status)) {
    parts.push_back(part);
  }
  if (parts.empty()) missing_.erase(path);
}

// What was refused is no longer missing once the guest tries again there, even with less, or goes
// on with the file in a later save. Only what the host has lost has to be written again as a whole.
void SavedFolder::ForgetMissingLocked(MissingParts& parts, uint64_t start, uint64_t end) const {
  MissingParts rest;
  for (const MissingPart& part : parts) {
    const bool is_asked_again =
        part.cause == Cause::kLength || (start <= part.start && part.start < end);
    const bool is_over = is_asked_again || part.change <= spoiled_changes_;
    if (part.cause != Cause::kLoss && is_over) continue;
    if (part.start < start) {
      rest.push_back({part.start, std::min(part.end, start), changes_, part.cause});
    }
    if (part.end > end) {
      rest.push_back({std::max(part.start, end), part.end, changes_, part.cause});
    }
  }
  parts = std::move(rest);
}

// A file or folder that could not be made is missing from the save only where a commit would take
// an old one away for it. Elsewhere the guest has been told, and nothing is lost.
void SavedFolder::NoteCreationLocked(const Path& path, X_STATUS status) {
  std::error_code error;
  if (XSucceeded(status)) {
    missing_.erase(path);
  } else if (IsRefusal(status) && !fs::exists(path, error) && has_backup_ &&
             (is_made_anew_ || fs::exists(InBackup(path), error))) {
    missing_[path] = {{0, ~uint64_t{0}, changes_, Cause::kWrite}};
  }
}

X_STATUS SavedFolder::MakeAnew(Writer& writer, std::string_view header, bool replace) {
  std::lock_guard lock(mutex_);
  return ChangeLocked(writer, [&] {
    std::error_code error;
    if (!replace && fs::exists(places_.header, error) && fs::exists(places_.folder, error)) {
      return X_STATUS_OBJECT_NAME_COLLISION;
    }
    is_made_anew_ = true;
    const bool is_made = ClearFolder(places_.folder) &&
                         (fs::create_directories(places_.folder, error), !error) &&
                         WriteHeader(header);
    return is_made ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
  });
}

bool SavedFolder::WriteHeader(std::string_view header) const {
  std::error_code error;
  fs::remove(places_.header, error);
  fs::create_directories(places_.header.parent_path(), error);
  if (!CreateEmptyFile(places_.header)) return false;
  const auto file = FileHandle::OpenExisting(places_.header, FileAccess::kGenericWrite);
  uint64_t written = 0;
  return file && file->Write(0, header.data(), header.size(), &written) && written == header.size();
}

X_STATUS SavedFolder::Remove() {
  std::lock_guard lock(mutex_);
  const auto remove = [&] {
    std::error_code error;
    fs::remove_all(places_.folder, error);
    if (!error) fs::remove(places_.header, error);
    return StatusFrom(error);
  };
  Writer nobody;
  return ChangeLocked(nobody, remove, false);
}

X_STATUS SavedFolder::Fill(Writer& writer, const std::function<bool(const Path& folder)>& fill) {
  std::lock_guard lock(mutex_);
  return ChangeLocked(
      writer, [&] { return fill(places_.folder) ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL; });
}

// Files

std::shared_ptr<SavedFolder::OpenFile> SavedFolder::FindOpenFileLocked(const Path& path) {
  std::erase_if(open_files_, [](const auto& each) { return each.second.expired(); });
  const auto found = open_files_.find(path);
  return found == open_files_.end() ? nullptr : found->second.lock();
}

void SavedFolder::ReopenFilesLocked() {
  for (const auto& [path, open_file] : open_files_) {
    if (const std::shared_ptr<OpenFile> file = open_file.lock()) Reopen(*file);
  }
}

X_STATUS SavedFolder::Open(const Path& path, std::shared_ptr<OpenFile>* out_file) {
  std::lock_guard lock(mutex_);
  *out_file = FindOpenFileLocked(path);
  if (*out_file) return X_STATUS_SUCCESS;
  // The host would also open a file whose name differs in case, and that one has a path of its own
  // here.
  std::error_code error;
  if (!fs::exists(path, error)) return X_STATUS_NO_SUCH_FILE;
  auto handle = FileHandle::OpenExisting(path, FileAccess::kGenericRead);
  if (!handle) return StatusFromLastError();
  *out_file = std::make_shared<OpenFile>(path, std::move(handle));
  open_files_[path] = *out_file;
  return X_STATUS_SUCCESS;
}

X_STATUS SavedFolder::Create(Writer& writer, const Path& path,
                             std::shared_ptr<OpenFile>* out_file) {
  std::lock_guard lock(mutex_);
  const X_STATUS status = ChangeLocked(writer, [&] {
    HostFileInfo info;
    if (GetHostFileInfo(path, &info)) return X_STATUS_OBJECT_NAME_COLLISION;
    if (!CreateEmptyFile(path)) return StatusFromLastError();
    auto handle = FileHandle::OpenExisting(path, FileAccess::kGenericAll);
    if (!handle) {
      const X_STATUS refusal = StatusFromLastError();
      std::error_code error;
      fs::remove(path, error);
      return refusal;
    }
    *out_file = std::make_shared<OpenFile>(path, std::move(handle), true);
    open_files_[path] = *out_file;
    return X_STATUS_SUCCESS;
  });
  NoteCreationLocked(path, status);
  return status;
}

X_STATUS SavedFolder::CreateFolder(Writer& writer, const Path& path) {
  std::lock_guard lock(mutex_);
  const X_STATUS status = ChangeLocked(writer, [&] {
    std::error_code error;
    const bool is_new = fs::create_directory(path, error);
    return is_new || error ? StatusFrom(error) : X_STATUS_OBJECT_NAME_COLLISION;
  });
  NoteCreationLocked(path, status);
  return status;
}

X_STATUS SavedFolder::Move(Writer& writer, const Path& from, const Path& to, bool replace) {
  std::lock_guard lock(mutex_);
  // Since the caller looked, a file may have got the new name, also in other upper and lower case.
  std::error_code error;
  HostFileInfo info;
  const bool is_taken = !EqualsIgnoringCase(from.native(), to.native()) &&
                        GetHostFileInfo(to, &info) && !(replace && fs::exists(to, error));
  if (is_taken) return X_STATUS_OBJECT_NAME_COLLISION;
  const std::shared_ptr<OpenFile> file = FindOpenFileLocked(from);
  const bool holds_open_files =
      std::ranges::any_of(open_files_, [&](const auto& each) { return IsBelow(each.first, from); });
  if (holds_open_files || (from != to && FindOpenFileLocked(to))) return X_STATUS_ACCESS_DENIED;

  const X_STATUS status = ChangeLocked(writer, [&] {
    fs::rename(from, to, error);
    if (error) return StatusFrom(error);
    if (file) {
      open_files_.erase(from);
      open_files_[to] = file;
      file->path = to;
    }
    if (from != to) missing_.erase(to);
    for (auto& [path, parts] : std::exchange(missing_, {})) {
      const bool has_moved = path == from || IsBelow(path, from);
      const std::string rest = path.native().substr(has_moved ? from.native().size() : 0);
      missing_[has_moved ? to.native() + rest : rest] = std::move(parts);
    }
    return X_STATUS_SUCCESS;
  });
  if (XFailed(status)) NoteCreationLocked(to, status);
  return status;
}

X_STATUS SavedFolder::Delete(Writer& writer, const Path& path) {
  std::lock_guard lock(mutex_);
  return ChangeLocked(writer, [&] {
    const bool is_shared = IsShared(path);
    std::error_code error;
    if (!fs::remove(path, error)) return error ? StatusFrom(error) : X_STATUS_NO_SUCH_FILE;
    // Whoever has the file open goes on with contents that have no name any more, and may still
    // write to them.
    if (const std::shared_ptr<OpenFile> file = FindOpenFileLocked(path)) {
      file->path.clear();
      file->is_writable &= !is_shared;
      open_files_.erase(path);
    }
    std::erase_if(missing_, [&](const auto& each) {
      return each.first == path || IsBelow(each.first, path);
    });
    return X_STATUS_SUCCESS;
  });
}

X_STATUS SavedFolder::PrepareDeletion(Writer& writer) {
  std::lock_guard lock(mutex_);
  return ChangeLocked(writer, [] { return X_STATUS_SUCCESS; });
}

X_STATUS SavedFolder::Read(OpenFile& file, void* buffer, uint32_t length, uint64_t offset,
                           uint32_t* out_bytes_read) {
  std::lock_guard lock(mutex_);
  return ReadHostFile(*file.handle, buffer, length, offset, out_bytes_read);
}

X_STATUS SavedFolder::Write(Writer& writer, OpenFile& file, const void* buffer, uint32_t length,
                            uint64_t offset, uint32_t* out_bytes_written) {
  std::lock_guard lock(mutex_);
  uint64_t written = 0;
  const X_STATUS status = ChangeLocked(writer, [&] {
    // The host would take any offset, and leave a hole before it.
    std::error_code error;
    const bool is_far = offset >> 32;
    if (is_far && offset > fs::space(root(), error).capacity) return X_STATUS_INVALID_PARAMETER;
    const X_STATUS copied = CopyOnWriteLocked(file, true);
    if (XFailed(copied)) return copied;
    return file.handle->Write(offset, buffer, length, &written) ? X_STATUS_SUCCESS
                                                                : StatusFromLastError();
  });
  NoteChangeLocked(file.path, {offset, offset + length, changes_, Cause::kWrite}, status);
  *out_bytes_written = static_cast<uint32_t>(written);
  return status;
}

X_STATUS SavedFolder::SetLength(Writer& writer, OpenFile& file, uint64_t length) {
  std::lock_guard lock(mutex_);
  const X_STATUS status = ChangeLocked(writer, [&] {
    const X_STATUS copied = CopyOnWriteLocked(file, length != 0);
    if (XFailed(copied)) return copied;
    // The host would take any length, with a hole for what is missing. The next copy of the file
    // has to fill that.
    std::error_code error;
    const uint64_t size = fs::file_size(file.path, error);
    const uint64_t available = fs::space(root(), error).available;
    if (!error && length > size && length - size > available) return X_STATUS_DISK_FULL;
    return file.handle->SetLength(length) ? X_STATUS_SUCCESS : StatusFromLastError();
  });
  NoteChangeLocked(file.path, {length, ~uint64_t{0}, changes_, Cause::kLength}, status);
  return status;
}

HostFileInfo SavedFolder::GetInfo(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  HostFileInfo info;
  file.handle->GetInfo(&info);
  return info;
}

SavedFolder::Path SavedFolder::PathOf(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  return file.path;
}

X_STATUS SavedFolder::Flush(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  return missing_.contains(file.path) ? X_STATUS_DISK_FULL : X_STATUS_SUCCESS;
}

// Nothing writes into a file that has another name too, as those in a backup have. A copy takes its
// place, with which all who have the file open go on. The copy of a deleted file has no name
// either.
X_STATUS SavedFolder::CopyOnWriteLocked(OpenFile& file, bool keep_contents) const {
  const bool is_deleted = file.path.empty();
  const bool is_shared = !is_deleted && IsShared(file.path);
  file.is_writable &= !is_shared;
  if (file.is_writable) return X_STATUS_SUCCESS;

  std::error_code error;
  std::unique_ptr<FileHandle> own;
  if (!is_deleted && !is_shared) {
    own = FileHandle::OpenExisting(file.path, FileAccess::kGenericAll);
  }
  if (!own) {
    if (!CreateEmptyFile(copy_)) return StatusFromLastError();
    own = FileHandle::OpenExisting(copy_, FileAccess::kGenericAll);
    const bool is_whole = own && (!keep_contents || CopyContents(*file.handle, *own));
    X_STATUS status = is_whole ? X_STATUS_SUCCESS : StatusFromLastError();
    // The copy gets the old file's permissions last, because they may forbid its owner to write.
    const fs::file_status old = fs::status(file.path, error);
    if (fs::exists(old)) fs::permissions(copy_, old.permissions(), error);
    if (is_whole) {
      if (is_deleted) {
        fs::remove(copy_, error);
      } else {
        fs::rename(copy_, file.path, error);
      }
      status = StatusFrom(error);
    }
    if (XFailed(status)) {
      fs::remove(copy_, error);
      return status;
    }
  }
  file.handle = std::move(own);
  file.is_writable = true;
  return X_STATUS_SUCCESS;
}

}  // namespace zub::filesystem
