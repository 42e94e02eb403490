/*
 * Shows a host folder to the guest as a device, either read-only or with saves that go through
 * SavedFolder. Guest paths ignore case and the host's may not, so HostFolder walks a path name by
 * name through remembered listings and returns the host's spelling. The device finds or creates
 * entries, and entries open files; the device, its entries and its saved files share one
 * HostFolder. Without saves, requests to write are refused before the writer is needed. An entry
 * keeps a weak link to its open file, from which it learns of new sizes, renaming and deletion.
 */
#include "zub/filesystem/host_path_device.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "common_files.h"
#include "host_status.h"
#include "names.h"
#include "zub/core/bits.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"

namespace zub::filesystem {
namespace {

using Path = ::std::filesystem::path;

// Sizes on disk are reported in whole units: a file of 5000 bytes takes up 8192.
constexpr uint64_t kAllocationUnit = 4096;

EntryInfo InfoFrom(const HostFileInfo& host, bool read_only) {
  const bool is_folder = host.kind == HostFileKind::kFolder;
  EntryInfo info;
  info.attributes = is_folder ? kFileAttributeDirectory : kFileAttributeNormal;
  if (read_only) info.attributes |= kFileAttributeReadOnly;
  info.size = host.size;
  info.allocation_size = RoundUp(host.size, kAllocationUnit);
  info.creation_time = host.creation_time;
  info.last_access_time = host.last_access_time;
  info.last_write_time = host.last_write_time;
  return info;
}

// The names in a folder, by what they are without regard to case.
class FolderNames {
 public:
  // Prefers the exact name, then the first one in byte order.
  const std::string* Find(std::string_view name) const {
    const std::string* found = nullptr;
    // Several host names may fold to the same key, and the map gives them in no fixed order.
    // Taking the smallest keeps the answer stable: for "save.dat", "SAVE.DAT" wins over
    // "Save.dat", since 'A' sorts before 'a'. The pointer is good until the next Refresh.
    const auto [begin, end] = names_.equal_range(FoldName(name));
    for (auto each = begin; each != end; ++each) {
      if (each->second == name) return &each->second;
      if (!found || each->second < *found) found = &each->second;
    }
    return found;
  }

  // Reads the folder again, unless it is still what it was. A folder that changes twice within the
  // host's clock step keeps its time, so a young time proves nothing.
  void Refresh(const Path& folder) {
    constexpr uint64_t kClockStep = 20'000'000;  // 2 s
    HostFileInfo info;
    // A folder that cannot be looked up keeps the names known so far.
    if (!GetHostFileInfo(folder, &info)) return;
    // Times count 100 ns. If the folder changed at 10 s and was read at 11 s, it is read again on
    // each call until a reading falls later than 12 s. Both times start at 0, which fails this
    // test, so the first call reads the folder.
    if (info.last_write_time == write_time_ && read_at_ > write_time_ + kClockStep) return;

    // Taken before the listing starts, so that a slow listing does not make the reading look
    // younger than its first names.
    const uint64_t now = thread::QuerySystemFileTime();
    std::unordered_multimap<std::string, std::string> names;
    std::error_code error;
    for (::std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      std::string name = entry->path().filename().native();
      names.emplace(FoldName(name), std::move(name));
    }
    // The host may fail to list the folder for a moment, for want of memory or handles. The names
    // that are known stay.
    if (error) return;
    // The times and the names change together, and only after a complete listing. Otherwise a
    // partial list could pass for a current one.
    write_time_ = info.last_write_time;
    read_at_ = now;
    names_ = std::move(names);
  }

 private:
  uint64_t write_time_ = 0;
  uint64_t read_at_ = 0;
  std::unordered_multimap<std::string, std::string> names_;
};

}  // namespace

// What the device and its entries share: entries outlive the mount.
class HostFolder {
 public:
  HostFolder(Path root, std::shared_ptr<SavedFolder> saves,
             std::shared_ptr<SavedFolder::Writer> writer)
      : root_(std::move(root)), saves_(std::move(saves)), writer_(std::move(writer)) {}

  const Path& root() const { return root_; }
  // Null where the guest may only read.
  SavedFolder* saves() { return saves_.get(); }
  // Must not be called where saves() is null, because the read-only device has no writer either.
  SavedFolder::Writer& writer() { return *writer_; }

  // The host's path of a file, with upper and lower case as the host has it.
  std::optional<Path> Find(std::string_view path) {
    // Held over both walks, since each may add to folders_ and read or replace the names in it.
    std::lock_guard lock(mutex_);
    // A file that was there when its folder was last read may be gone by now, or be renamed in case
    // only.
    std::error_code error;
    // The first walk uses the remembered names and then asks the host once. If a name is unknown
    // or the path is gone, the second walk refreshes each folder on its way.
    const std::optional<Path> known = Walk(path, false);
    return known && ::std::filesystem::exists(*known, error) ? known : Walk(path, true);
  }

  // The host's path for a file that does not exist yet.
  X_STATUS FindNewPlace(std::string_view path, Path* out_path) {
    // Without a backslash, rfind gives npos, and adding 1 wraps to 0, so the whole path is the
    // name. For "saves\slot1" the name starts at 6 and the folder is "saves\".
    const size_t name_start = path.rfind('\\') + 1;
    const std::string_view name = path.substr(name_start);
    // Callers rely on this check: after a success they use saves() and writer() without testing
    // them.
    if (!saves_ || name.empty()) return X_STATUS_ACCESS_DENIED;
    const auto folder = Find(path.substr(0, name_start));
    if (!folder) return X_STATUS_OBJECT_PATH_NOT_FOUND;
    *out_path = *folder / name;
    return X_STATUS_SUCCESS;
  }

 private:
  std::optional<Path> Walk(std::string_view path, bool refresh) {
    std::string found = root_.native();
    for (const std::string_view name : SplitNames(path)) {
      // Listings are kept by the host's path. From a root of "/data", "Saves\a.bin" looks up
      // "Saves" in the listing of "/data", then "a.bin" in that of "/data/saves", if the host
      // spells it so. The caller holds the mutex.
      FolderNames& names = folders_[found];
      if (refresh) names.Refresh(found);
      const std::string* host_name = names.Find(name);
      if (!host_name) return std::nullopt;
      found.append("/").append(*host_name);
    }
    return found;
  }

  const Path root_;
  const std::shared_ptr<SavedFolder> saves_;
  const std::shared_ptr<SavedFolder::Writer> writer_;

  std::mutex mutex_;
  std::unordered_map<std::string, FolderNames> folders_;
};

namespace {

class GameFile final : public ReadOnlyFile {
 public:
  GameFile(std::shared_ptr<Entry> entry, uint32_t access, std::unique_ptr<FileHandle> handle)
      : ReadOnlyFile(std::move(entry), access), handle_(std::move(handle)) {}

  X_STATUS Read(void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_read) override {
    return ReadHostFile(*handle_, buffer, length, offset, out_bytes_read);
  }

 private:
  const std::unique_ptr<FileHandle> handle_;
};

class SavedFile final : public File {
 public:
  SavedFile(std::shared_ptr<Entry> entry, uint32_t access, std::shared_ptr<HostFolder> folder,
            std::shared_ptr<SavedFolder::OpenFile> file)
      : File(std::move(entry), access), folder_(std::move(folder)), file_(std::move(file)) {}

  X_STATUS Read(void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_read) override {
    return folder_->saves()->Read(*file_, buffer, length, offset, out_bytes_read);
  }
  X_STATUS Write(const void* buffer, uint32_t length, uint64_t offset,
                 uint32_t* out_bytes_written) override {
    *out_bytes_written = 0;
    // SavedFolder opens a file without being told the access mask, so the guest's rights are
    // checked here, as in SetLength.
    if (!WantsToWrite(access())) return X_STATUS_ACCESS_DENIED;
    return folder_->saves()->Write(folder_->writer(), *file_, buffer, length, offset,
                                   out_bytes_written);
  }
  X_STATUS SetLength(uint64_t length) override {
    if (!WantsToWrite(access())) return X_STATUS_ACCESS_DENIED;
    return folder_->saves()->SetLength(folder_->writer(), *file_, length);
  }
  X_STATUS Flush() override { return folder_->saves()->Flush(*file_); }

 private:
  const std::shared_ptr<HostFolder> folder_;
  const std::shared_ptr<SavedFolder::OpenFile> file_;
};

class HostPathEntry final : public Entry {
 public:
  HostPathEntry(std::shared_ptr<HostFolder> folder, std::string_view mount_path,
                std::string_view path, Path host_path, bool is_directory)
      : Entry(mount_path, path),
        folder_(std::move(folder)),
        host_path_(std::move(host_path)),
        is_directory_(is_directory) {}

  EntryInfo GetInfo() const override {
    HostFileInfo info;
    // An open file is asked through SavedFolder, which also knows it after a rename. The link is
    // set only by MakeSavedFile, so saves() is not null here.
    if (const auto file = open_file_.lock()) {
      info = folder_->saves()->GetInfo(*file);
    } else {
      GetHostFileInfo(host_path_, &info);
    }
    return InfoFrom(info, !folder_->saves());
  }

  bool IsDirectory() const override { return is_directory_; }

  VolumeSpace GetVolumeSpace() const override {
    std::error_code error;
    const auto space = ::std::filesystem::space(folder_->root(), error);
    if (error) return {};
    // A guest that may only read sees a volume with no room left.
    return {space.capacity, folder_->saves() ? space.available : 0};
  }

  std::vector<std::shared_ptr<Entry>> ListChildren() override {
    std::vector<std::shared_ptr<Entry>> children;
    // A file has no children. PrepareDeletion relies on this to use one check for files and
    // folders.
    if (!is_directory_) return children;
    std::vector<std::pair<std::string, HostFileInfo>> files;  // by names without case
    for (HostFileInfo& info : ListHostFolder(host_path_)) {
      std::string folded = FoldName(info.name.native());
      files.emplace_back(std::move(folded), std::move(info));
    }
    // Folded names come first and exact names break ties, so names that differ only in case keep a
    // fixed order, the byte order that FolderNames::Find prefers too.
    std::ranges::sort(files, {}, [](const auto& file) {
      return std::pair<std::string_view, std::string_view>(file.first, file.second.name.native());
    });
    children.reserve(files.size());
    for (const auto& [folded, info] : files) {
      children.push_back(std::make_shared<HostPathEntry>(
          folder_, MountPath(), JoinPaths(path(), info.name.native()), host_path_ / info.name,
          info.kind == HostFileKind::kFolder));
    }
    return children;
  }

  X_STATUS Open(uint32_t access, std::unique_ptr<File>* out_file) override {
    // A folder opens with whatever access is asked for, because FolderFile refuses reads and
    // writes itself.
    if (is_directory_) {
      *out_file = std::make_unique<FolderFile>(shared_from_this(), access);
      return X_STATUS_SUCCESS;
    }
    if (folder_->saves()) {
      std::shared_ptr<SavedFolder::OpenFile> file;
      const X_STATUS status = folder_->saves()->Open(host_path_, &file);
      if (XSucceeded(status)) *out_file = MakeSavedFile(access, std::move(file));
      return status;
    }
    // Refused before the host is asked, so the handle below needs no more than read access.
    if (WantsToWrite(access)) return X_STATUS_ACCESS_DENIED;
    auto handle = FileHandle::OpenExisting(host_path_, FileAccess::kGenericRead);
    if (!handle) return StatusFromLastError();
    *out_file = std::make_unique<GameFile>(shared_from_this(), access, std::move(handle));
    return X_STATUS_SUCCESS;
  }

  std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode, uint64_t offset,
                                                   uint64_t length) override {
    if (mode != memory::MappedMemory::Mode::kRead) return nullptr;
    return memory::MappedMemory::Open(host_path_, mode, offset, length);
  }

  X_STATUS OpenEmptied(uint32_t access, std::unique_ptr<File>* out_file) override {
    if (!folder_->saves()) return X_STATUS_ACCESS_DENIED;
    std::shared_ptr<SavedFolder::OpenFile> file;
    X_STATUS status = folder_->saves()->Open(host_path_, &file);
    // The cut goes straight to SavedFolder and not through SavedFile, so it does not depend on the
    // access mask. If it fails, out_file stays as it was.
    if (XSucceeded(status)) status = folder_->saves()->SetLength(folder_->writer(), *file, 0);
    if (XSucceeded(status)) *out_file = MakeSavedFile(access, std::move(file));
    return status;
  }

  // Another entry may have moved or deleted the same file while it was open. Without an open file
  // there is nothing to ask, and the entry keeps its path.
  void FollowRenaming() override {
    const auto file = open_file_.lock();
    if (!file) return;
    Path host_path = folder_->saves()->PathOf(*file);
    if (host_path == host_path_) return;
    host_path_ = std::move(host_path);
    // The file was deleted. The guest's path stays as it last was, since there is no new one to
    // derive.
    if (host_path_.empty()) return;
    SetPath(JoinNames(SplitNames(host_path_.lexically_relative(folder_->root()).native())));
  }

  // Takes a full path that starts with the mount's names, a path from the device's root, or a
  // single name, which stays in the entry's folder. For the entry "saves\a.bin", "b.bin" becomes
  // "saves\b.bin". The entry's own paths change only after the host's move succeeded.
  X_STATUS RenameTo(std::string_view new_path, bool replace) override {
    FollowRenaming();
    const Names names = SplitNames(new_path);
    const Names mount = SplitNames(MountPath());
    const bool is_whole = StartsWithNames(names, mount);
    const std::span<const std::string_view> rest(names);
    Names target = ResolveDots(is_whole ? rest.subspan(mount.size()) : rest);
    if (!is_whole && names.size() == 1) {
      Names siblings = SplitNames(path());
      if (siblings.empty() || target.empty()) return X_STATUS_ACCESS_DENIED;
      siblings.back() = target.back();
      target = std::move(siblings);
    }

    // The names in target are views into new_path or into this entry's path, so they are joined
    // into a string of their own before SetPath replaces that path.
    const std::string target_path = JoinNames(target);
    Path host_path;
    // Also refuses a device without saves and an empty target, such as the mount path alone.
    X_STATUS status = folder_->FindNewPlace(target_path, &host_path);
    if (XFailed(status)) return status;
    const auto existing = folder_->Find(target_path);
    HostFileInfo info;
    // A rename that changes only the case finds the entry's own file. That is no collision, and
    // host_path keeps the new spelling.
    if (existing && *existing != host_path_ && GetHostFileInfo(*existing, &info)) {
      if (!replace) return X_STATUS_OBJECT_NAME_COLLISION;
      if (is_directory_ || info.kind == HostFileKind::kFolder) return X_STATUS_ACCESS_DENIED;
      // Uses the spelling of the file to be replaced, so that no second file differing only in
      // case appears beside it.
      host_path = *existing;
    }
    status = folder_->saves()->Move(folder_->writer(), host_path_, host_path, replace);
    if (XFailed(status)) return status;
    host_path_ = std::move(host_path);
    SetPath(target_path);
    return X_STATUS_SUCCESS;
  }

  X_STATUS Delete() override {
    // An empty path is the device's root, which cannot be deleted.
    if (!folder_->saves() || path().empty()) return X_STATUS_ACCESS_DENIED;
    FollowRenaming();
    return folder_->saves()->Delete(folder_->writer(), host_path_);
  }

  X_STATUS PrepareDeletion() override {
    if (!folder_->saves() || path().empty()) return X_STATUS_ACCESS_DENIED;
    if (!ListChildren().empty()) return X_STATUS_DIRECTORY_NOT_EMPTY;
    return folder_->saves()->PrepareDeletion(folder_->writer());
  }

  std::unique_ptr<File> MakeSavedFile(uint32_t access,
                                      std::shared_ptr<SavedFolder::OpenFile> file) {
    // Set before the file is moved away below. The link is weak, so an entry that outlives its
    // files does not hold them open.
    open_file_ = file;
    return std::make_unique<SavedFile>(shared_from_this(), access, folder_, std::move(file));
  }

 private:
  const std::shared_ptr<HostFolder> folder_;
  Path host_path_;  // empty once the open file is deleted
  const bool is_directory_;
  std::weak_ptr<SavedFolder::OpenFile> open_file_;
};

}  // namespace

// Two null pointers make the device read-only: HostFolder then refuses new places, and entries
// refuse access for writing.
HostPathDevice::HostPathDevice(std::string_view mount_path, const Path& host_folder)
    : Device(mount_path), folder_(std::make_shared<HostFolder>(host_folder, nullptr, nullptr)) {}

HostPathDevice::HostPathDevice(std::string_view mount_path, std::shared_ptr<SavedFolder> saves,
                               std::shared_ptr<SavedFolder::Writer> writer)
    : Device(mount_path),
      folder_(std::make_shared<HostFolder>(saves->root(), saves, std::move(writer))) {}

bool HostPathDevice::Initialize() {
  HostFileInfo info;
  if (GetHostFileInfo(folder_->root(), &info) && info.kind == HostFileKind::kFolder) return true;
  ZUB_ERROR(Fs, "There is no folder {}", folder_->root().native());
  return false;
}

std::shared_ptr<Entry> HostPathDevice::ResolvePath(std::string_view path) {
  const auto host_path = folder_->Find(path);
  // The device's root is there as long as the device is mounted, whatever the host says of its
  // folder at the moment.
  HostFileInfo info = {.kind = HostFileKind::kFolder};
  // For the root the host is not asked, so info keeps the kind it was given above.
  const bool is_there = path.empty() || (host_path && GetHostFileInfo(*host_path, &info));
  if (!is_there) return nullptr;
  // The path has a value even for the root, as a walk over no names returns the root folder
  // itself.
  return std::make_shared<HostPathEntry>(folder_, mount_path(), path, *host_path,
                                         info.kind == HostFileKind::kFolder);
}

X_STATUS HostPathDevice::CreateFolder(std::string_view path, std::unique_ptr<File>* out_file) {
  Path host_path;
  X_STATUS status = folder_->FindNewPlace(path, &host_path);
  if (XFailed(status)) return status;
  status = folder_->saves()->CreateFolder(folder_->writer(), host_path);
  if (XFailed(status)) return status;
  const auto entry =
      std::make_shared<HostPathEntry>(folder_, mount_path(), path, std::move(host_path), true);
  // For a folder, Open does not go to the host again, and the new file keeps the entry alive after
  // this function returns.
  return entry->Open(0, out_file);
}

X_STATUS HostPathDevice::CreateFile(std::string_view path, uint32_t access,
                                    std::unique_ptr<File>* out_file) {
  Path host_path;
  X_STATUS status = folder_->FindNewPlace(path, &host_path);
  if (XFailed(status)) return status;
  std::shared_ptr<SavedFolder::OpenFile> file;
  // Create hands back the file already open, so the entry wraps it directly and does not open it a
  // second time by its path.
  status = folder_->saves()->Create(folder_->writer(), host_path, &file);
  if (XFailed(status)) return status;
  const auto entry =
      std::make_shared<HostPathEntry>(folder_, mount_path(), path, std::move(host_path), false);
  *out_file = entry->MakeSavedFile(access, std::move(file));
  return X_STATUS_SUCCESS;
}

}  // namespace zub::filesystem
