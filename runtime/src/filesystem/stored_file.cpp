/*
 * Saves files so that the old contents stay in place until the new ones are complete. The first
 * change to a StoredFile goes through BeginChange, which makes a copy and turns the handle to it;
 * reads and writes then use the copy until a commit flushes it and renames it over the file.
 * StoredFiles keeps one StoredFile for each open path and counts its users, and the last Close
 * commits. Recover removes the copies of processes that have ended, which it knows by the number
 * in their names.
 */
#include "stored_file.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <vector>

#include "common_files.h"
#include "platform/process.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

namespace zub::filesystem {
namespace {

using Path = ::std::filesystem::path;

// A copy is called "<file>.<process><suffix>". One run may still be saving when the next begins.
constexpr std::string_view kCopySuffix = ".zub-copy";
// The copy of a file that did not exist before. The file itself is empty until the copy is
// complete, and goes with it if that never happens.
constexpr std::string_view kNewSuffix = ".zub-new";

// The empty part adds a separator at the end: below "/a/b" lies "/a/b/c", but neither "/a/bc" nor
// "/a/b" itself.
bool IsBelow(const Path& path, const Path& folder) {
  return path.native().starts_with((folder / "").native());
}

void RemoveIfEmpty(const Path& file) {
  std::error_code error;
  if (::std::filesystem::is_empty(file, error) && !error) ::std::filesystem::remove(file, error);
}

// The standard library's copying does not tell that the disk is full.
bool CopyContents(const Path& from, FileHandle& to) {
  const auto source = FileHandle::OpenExisting(from, FileAccess::kGenericRead);
  std::vector<uint8_t> buffer(0x40000);
  uint64_t read = 0;
  uint64_t written = 0;
  // Success is only the read that returns no bytes, at the end of the source. A source that cannot
  // be opened or read ends the loop and gives false.
  for (uint64_t offset = 0; source && source->Read(offset, buffer.data(), buffer.size(), &read);
       offset += read) {
    if (!read) return true;
    if (!to.Write(offset, buffer.data(), read, &written)) return false;
  }
  return false;
}

}  // namespace

bool IsPauseSince(uint64_t change_millis) {
  constexpr uint64_t kPauseMillis = 1000;
  // A change at 5000 counts as followed by a pause from 6000 on.
  return thread::TickCountMillis() - change_millis >= kPauseMillis;
}

X_STATUS StoredFile::OpenExisting() {
  // The host would also open a file in other letters, which has a path of its own here.
  std::error_code error;
  if (!::std::filesystem::exists(path_, error)) return X_STATUS_NO_SUCH_FILE;
  // Reading is enough, since the first change replaces this handle with that of the copy.
  handle_ = FileHandle::OpenExisting(path_, FileAccess::kGenericRead);
  return handle_ ? X_STATUS_SUCCESS : StatusFromLastError();
}

X_STATUS StoredFile::Create() {
  // Set first, because BeginChange chooses the suffix of the copy by it.
  is_new_ = true;
  // The copy comes before the empty file. After a crash in between, or later, its name tells
  // Recover that an empty file beside it has to go too.
  const X_STATUS status = BeginChange(false);
  if (XFailed(status)) return status;
  if (CreateEmptyFile(path_)) return X_STATUS_SUCCESS;
  // Taken before Discard, whose own calls to the host may change the last error.
  const X_STATUS failure = StatusFromLastError();
  Discard();
  return failure;
}

// Makes sure that changes go to a copy. If there is one already, or the file is deleted and has no
// place to return to, only the time is noted. Callers that will drop the old contents anyway pass
// false and save the copying.
X_STATUS StoredFile::BeginChange(bool keep_contents) {
  last_change_millis_ = thread::TickCountMillis();
  if (!copy_.empty() || is_deleted_) return X_STATUS_SUCCESS;
  Path copy = path_;
  // In process 1234 "save.dat" gets the copy "save.dat.1234.zub-copy". Recover takes this name
  // apart again, so the two must agree.
  copy += fmt::format(".{}{}", GetCurrentProcessId(), is_new_ ? kNewSuffix : kCopySuffix);
  if (!CreateEmptyFile(copy)) return StatusFromLastError();
  std::unique_ptr<FileHandle> handle = FileHandle::OpenExisting(copy, FileAccess::kGenericAll);
  // Last, because the old file may be one that its owner cannot write to.
  std::error_code error;
  const auto old = ::std::filesystem::status(path_, error);
  if (exists(old)) ::std::filesystem::permissions(copy, old.permissions(), error);
  if (!handle || (keep_contents && !CopyContents(path_, *handle))) {
    const X_STATUS status = StatusFromLastError();
    ::std::filesystem::remove(copy, error);
    return status;
  }
  // The members change only after the copy is complete. Until then a failure leaves the old handle
  // in use, and the file can still be read.
  copy_ = std::move(copy);
  handle_ = std::move(handle);
  is_written_anew_ = !keep_contents;
  // The whole capacity, not what is free: it only serves to refuse offsets that no file on this
  // disk could reach. If the call fails it yields the largest number, and no offset is refused.
  disk_size_ = ::std::filesystem::space(copy_, error).capacity;
  return X_STATUS_SUCCESS;
}

X_STATUS StoredFile::Read(void* buffer, uint32_t length, uint64_t offset,
                          uint32_t* out_bytes_read) {
  // BeginChange may replace handle_ in another thread, so reading takes the lock as well.
  std::lock_guard lock(mutex_);
  return ReadHostFile(*handle_, buffer, length, offset, out_bytes_read);
}

X_STATUS StoredFile::Write(const void* buffer, uint32_t length, uint64_t offset,
                           uint32_t* out_bytes_written) {
  std::lock_guard lock(mutex_);
  *out_bytes_written = 0;
  uint64_t written = 0;
  X_STATUS status = BeginChange(true);
  if (XSucceeded(status) && offset > disk_size_) return X_STATUS_INVALID_PARAMETER;
  if (XSucceeded(status) && !handle_->Write(offset, buffer, length, &written)) {
    status = StatusFromLastError();
  }
  const bool is_guests_fault =
      status == X_STATUS_ACCESS_VIOLATION || status == X_STATUS_INVALID_PARAMETER;
  // Returns before the range is noted as missing: a bad buffer or offset must not keep the rest of
  // the file from being saved.
  if (is_guests_fault) return status;
  // After success the range is no longer missing. After a failure it is added again as a whole, so
  // that the ranges do not overlap.
  ForgetMissing(offset, offset + length);
  if (XFailed(status)) {
    // Failed writes in a row grow one range: 0 to 4096 and then 4096 to 8192 leave a single one, 0
    // to 8192.
    if (!missing_.empty() && missing_.back().end == offset) {
      missing_.back().end += length;
    } else {
      missing_.push_back({offset, offset + length});
    }
    return status;
  }
  *out_bytes_written = static_cast<uint32_t>(written);
  return X_STATUS_SUCCESS;
}

// Cuts the stretch from start up to end out of the ranges and keeps what sticks out on either
// side. Cutting 40 to 60 out of 0 to 100 leaves 0 to 40 and 60 to 100; out of 50 to 70 it leaves
// 60 to 70.
void StoredFile::ForgetMissing(uint64_t start, uint64_t end) {
  std::vector<Range> rest;
  for (const Range& range : missing_) {
    if (range.start < start) rest.push_back({range.start, std::min(range.end, start)});
    if (range.end > end) rest.push_back({std::max(range.start, end), range.end});
  }
  missing_ = std::move(rest);
}

X_STATUS StoredFile::SetLength(uint64_t length) {
  std::lock_guard lock(mutex_);
  // At length 0 nothing of the old contents remains, so a new copy can begin empty.
  const X_STATUS status = BeginChange(length != 0);
  if (XFailed(status)) return status;
  // The host would make any length of holes, which the next copy of the file has to fill.
  std::error_code error;
  const uint64_t size = ::std::filesystem::file_size(copy_, error);
  const auto space = ::std::filesystem::space(copy_, error);
  // Only the growth needs room: from 10 to 30 bytes, 20 must be available.
  if (!error && length > size && length - size > space.available) return X_STATUS_DISK_FULL;
  if (!handle_->SetLength(length)) return StatusFromLastError();
  // A copy that began with the old contents counts as written anew once it is cut to nothing, and
  // stays so when it grows again.
  is_written_anew_ |= !length;
  // What lies past the new end is not missed any more: at length 150 a range from 100 to 200
  // shrinks to 100 to 150.
  ForgetMissing(length, ~uint64_t{0});
  return X_STATUS_SUCCESS;
}

X_STATUS StoredFile::Commit() {
  std::lock_guard lock(mutex_);
  return CommitLocked();
}

// For callers that hold mutex_ already; it cannot be locked twice by one thread. On failure the
// copy stays, so a later commit can try again.
X_STATUS StoredFile::CommitLocked() {
  if (copy_.empty()) return X_STATUS_SUCCESS;
  if (!missing_.empty()) return X_STATUS_DISK_FULL;
  // Must come before the rename, or a crash could leave the file's name on contents that never
  // reached the disk.
  if (!handle_->Flush()) return StatusFromLastError();
  // A link keeps pointing to the file that it names, unless that lies on another disk.
  std::error_code error;
  const Path target = ::std::filesystem::canonical(path_, error);
  ::std::filesystem::rename(copy_, error ? path_ : target, error);
  // The copy lies beside path_, so this rename stays on one disk. It replaces the link itself.
  if (error == std::errc::cross_device_link) ::std::filesystem::rename(copy_, path_, error);
  if (error) return StatusFrom(error);
  // handle_ stays open on what is now the file, so reading goes on. The next change finds no copy
  // and makes a new one.
  copy_.clear();
  is_new_ = false;
  // The new name is a change to the folder, which flushing the file does not cover.
  FlushFolder(path_.parent_path());
  return X_STATUS_SUCCESS;
}

void StoredFile::Discard() {
  std::error_code error;
  ::std::filesystem::remove(copy_, error);
  // Still set only if no commit has succeeded, so the file is the empty one that Create made.
  if (is_new_) RemoveIfEmpty(path_);
  copy_.clear();
}

// For the end of a file's use, when nobody will try again: a copy that cannot be committed is
// given up and the failure logged.
X_STATUS StoredFile::CommitOrDiscard() {
  const X_STATUS status = CommitLocked();
  if (XSucceeded(status)) return status;
  const std::string reason =
      status == X_STATUS_DISK_FULL ? "the disk is full" : fmt::format("status {:08X}", status);
  ZUB_ERROR(Fs, "{} could not be saved ({}): it stays as it was", path_.native(), reason);
  Discard();
  return status;
}

X_STATUS StoredFile::Close() {
  std::lock_guard lock(mutex_);
  const X_STATUS status = CommitOrDiscard();
  // Only now, since the commit still flushes through the handle.
  handle_.reset();
  return status;
}

void StoredFile::Settle() {
  // Whoever holds the lock is in the middle of a change.
  std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock || copy_.empty()) return;
  // A file that was emptied and last changed 300 ms ago is taken for half written and dropped;
  // after 1500 ms it is committed.
  if (is_written_anew_ && !IsPauseSince(last_change_millis_)) {
    ZUB_WARN(Fs, "{} was being saved when the game was ended: it stays as it was", path_.native());
    Discard();
  } else {
    CommitOrDiscard();
  }
}

X_STATUS StoredFile::MoveTo(const Path& path) {
  std::lock_guard lock(mutex_);
  // The copy is named after the old path and lies beside it, so it is put in place before the file
  // moves.
  const X_STATUS status = CommitLocked();
  if (XFailed(status)) return status;
  std::error_code error;
  ::std::filesystem::rename(path_, path, error);
  if (!error) path_ = path;
  return StatusFrom(error);
}

X_STATUS StoredFile::Delete() {
  std::lock_guard lock(mutex_);
  // Whoever has the file open goes on with what has no name any more, and may still write there.
  // That must not show under the file's other names: a backup may be one.
  std::error_code error;
  if (::std::filesystem::hard_link_count(path_, error) > 1 && !error) {
    // Gives the users a copy of their own, so that later writes do not reach the contents that the
    // other names share.
    BeginChange(true);
  } else if (copy_.empty()) {
    // Nothing has changed so far, so the handle may be for reading only. Without a copy to come,
    // later writes need one that can write. If that cannot be had, the old one stays for reading.
    auto handle = FileHandle::OpenExisting(path_, FileAccess::kGenericAll);
    if (handle) handle_ = std::move(handle);
  }
  ::std::filesystem::remove(path_, error);
  if (error) return StatusFrom(error);
  // Only the name goes. The open handle keeps the contents until it is closed.
  if (!copy_.empty()) ::std::filesystem::remove(copy_, error);
  copy_.clear();
  is_new_ = false;
  // From here on BeginChange makes no copy and writes go straight to handle_. With copy_ empty,
  // Close has nothing to commit.
  is_deleted_ = true;
  return X_STATUS_SUCCESS;
}

void StoredFile::LookAtContents(const std::function<void(const Path&)>& look) {
  std::lock_guard lock(mutex_);
  // The lock is held meanwhile, so `look` must not call back into this file.
  look(copy_.empty() ? path_ : copy_);
}

StoredFiles& StoredFiles::Shared() {
  static StoredFiles files;
  return files;
}

X_STATUS StoredFiles::Open(const Path& path, std::shared_ptr<StoredFile>* out_file) {
  std::lock_guard lock(mutex_);
  const auto found = open_files_.find(path);
  if (found != open_files_.end()) {
    // Later users get the same object and so see changes that are not committed yet.
    ++found->second.users;
    *out_file = found->second.file;
    return X_STATUS_SUCCESS;
  }
  auto file = std::make_shared<StoredFile>(path);
  const X_STATUS status = file->OpenExisting();
  if (XFailed(status)) return status;
  // Entered only after success, so a failed call leaves nothing that would need a Close.
  open_files_[path] = {file, 1};
  *out_file = std::move(file);
  return X_STATUS_SUCCESS;
}

X_STATUS StoredFiles::Create(const Path& path, std::shared_ptr<StoredFile>* out_file) {
  std::lock_guard lock(mutex_);
  HostFileInfo info;
  if (GetHostFileInfo(path, &info)) return X_STATUS_OBJECT_NAME_COLLISION;
  auto file = std::make_shared<StoredFile>(path);
  const X_STATUS status = file->Create();
  if (XFailed(status)) return status;
  open_files_[path] = {file, 1};
  *out_file = std::move(file);
  return X_STATUS_SUCCESS;
}

X_STATUS StoredFiles::Close(const std::shared_ptr<StoredFile>& file) {
  std::lock_guard lock(mutex_);
  // Searched by object and not by path, which Move may have changed.
  const auto found =
      std::ranges::find_if(open_files_, [&](const auto& each) { return each.second.file == file; });
  // A deleted file has left the list.
  if (found == open_files_.end() || --found->second.users) return X_STATUS_SUCCESS;
  open_files_.erase(found);
  // The list stays locked during the commit, so nobody can open the path before the copy is in
  // place.
  return file->Close();
}

X_STATUS StoredFiles::Move(const Path& from, const Path& to, bool replace) {
  std::lock_guard lock(mutex_);
  // A file may have come there since the caller looked, in other letters too.
  std::error_code error;
  HostFileInfo info;
  // A new name that differs only in its letters would find the file itself at the target, so it is
  // not checked. With `replace`, only a file of exactly the target's name may give way.
  const bool is_taken = !EqualsIgnoringCase(from.native(), to.native()) &&
                        GetHostFileInfo(to, &info) &&
                        !(replace && ::std::filesystem::exists(to, error));
  if (is_taken) return X_STATUS_OBJECT_NAME_COLLISION;
  // Files open below a folder are listed under their full paths, which would no longer be true
  // after the folder moved.
  const bool holds_open_files =
      std::ranges::any_of(open_files_, [&](const auto& each) { return IsBelow(each.first, from); });
  if (holds_open_files || (from != to && open_files_.contains(to))) return X_STATUS_ACCESS_DENIED;
  const auto found = open_files_.find(from);
  if (found == open_files_.end()) {
    ::std::filesystem::rename(from, to, error);
    return StatusFrom(error);
  }
  const X_STATUS status = found->second.file->MoveTo(to);
  if (XFailed(status)) return status;
  // Changes the key and leaves the rest of the entry, with its count of users, as it is.
  auto node = open_files_.extract(found);
  node.key() = to;
  open_files_.insert(std::move(node));
  return X_STATUS_SUCCESS;
}

X_STATUS StoredFiles::Delete(const Path& path) {
  std::lock_guard lock(mutex_);
  const auto found = open_files_.find(path);
  if (found == open_files_.end()) {
    std::error_code error;
    ::std::filesystem::remove(path, error);
    return StatusFrom(error);
  }
  const X_STATUS status = found->second.file->Delete();
  // Frees the path for a new file while the users of the old one still hold theirs.
  if (XSucceeded(status)) open_files_.erase(found);
  return status;
}

void StoredFiles::LookAtContents(const Path& path, const std::function<void(const Path&)>& look) {
  // Held even for a file that is not open, so that nobody begins to change it through this list
  // while `look` runs.
  std::lock_guard lock(mutex_);
  const auto found = open_files_.find(path);
  if (found == open_files_.end()) {
    look(path);
  } else {
    found->second.file->LookAtContents(look);
  }
}

bool StoredFiles::CommitBelow(const Path& folder) {
  std::lock_guard lock(mutex_);
  bool is_whole = true;
  for (const auto& [path, open_file] : open_files_) {
    // The operator &= does not stop at the first failure, so the other files are still committed.
    if (IsBelow(path, folder)) is_whole &= XSucceeded(open_file.file->Commit());
  }
  return is_whole;
}

bool StoredFiles::IsCopy(std::string_view name) {
  return name.ends_with(kCopySuffix) || name.ends_with(kNewSuffix);
}

void StoredFiles::Settle() {
  // A thread that hangs in the host may hold the lock.
  std::unique_lock lock(mutex_, std::chrono::seconds(1));
  if (!lock) return;
  for (const auto& [path, open_file] : open_files_) open_file.file->Settle();
}

void StoredFiles::Recover(const Path& folder) {
  std::lock_guard lock(mutex_);
  std::error_code error;
  // Gathered first, because removing files while the iterator walks the same folders could disturb
  // it.
  std::vector<Path> left;
  for (::std::filesystem::recursive_directory_iterator entry(folder, error), end;
       !error && entry != end; entry.increment(error)) {
    if (IsCopy(entry->path().native())) left.push_back(entry->path());
  }
  for (const Path& copy : left) {
    const std::string name = copy.filename();
    // In "save.dat.1234.zub-new" the last dot is at 13 and the one before at 8: between them
    // stands the process, before them the file. A name without a second dot is not one of these
    // copies and is left alone.
    const size_t process_end = name.rfind('.');
    const size_t file_end = process_end ? name.rfind('.', process_end - 1) : name.npos;
    if (file_end == name.npos) continue;
    DWORD process = 0;
    std::from_chars(&name[file_end + 1], &name[process_end], process);
    const Path file = copy.parent_path() / name.substr(0, file_end);
    // An earlier run may have had the same process number, so for this process the list of open
    // files decides.
    const bool is_in_use = process == GetCurrentProcessId() ? open_files_.contains(file)
                                                            : platform::IsProcessRunning(process);
    if (is_in_use) continue;
    ZUB_WARN(Fs, "{} was not complete when the last run ended: removed", copy.native());
    ::std::filesystem::remove(copy, error);
    // Removes the empty file that stood in for the new one; if it has contents by now, it stays.
    if (name.ends_with(kNewSuffix)) RemoveIfEmpty(file);
  }
}

}  // namespace zub::filesystem
