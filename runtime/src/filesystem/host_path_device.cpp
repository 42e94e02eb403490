#include "zub/filesystem/host_path_device.h"

#include <algorithm>
#include <concepts>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

#include "common_files.h"
#include "host_status.h"
#include "names.h"
#include "stored_file.h"
#include "zub/core/bits.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"

namespace zub::filesystem {
namespace {

using Path = ::std::filesystem::path;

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
    if (!GetHostFileInfo(folder, &info)) return;
    if (info.last_write_time == write_time_ && read_at_ > write_time_ + kClockStep) return;

    const uint64_t now = thread::QuerySystemFileTime();
    std::unordered_multimap<std::string, std::string> names;
    std::error_code error;
    for (::std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      std::string name = entry->path().filename().native();
      if (!StoredFiles::IsCopy(name)) names.emplace(FoldName(name), std::move(name));
    }
    // The host may be short of something for a moment.
    if (error) return;
    write_time_ = info.last_write_time;
    read_at_ = now;
    names_ = std::move(names);
  }

 private:
  uint64_t write_time_ = 0;
  uint64_t read_at_ = 0;
  std::unordered_multimap<std::string, std::string> names_;
};

struct Changes {
  // The pause is longer than a busy host makes within a save. It shrinks as the first change gets
  // older, because a guest may never pause for that long.
  bool SeemDone() const {
    constexpr uint64_t kPauseMillis = 5'000;
    constexpr uint64_t kLongestSaveMillis = 30'000;
    const uint64_t now = thread::TickCountMillis();
    const uint64_t age = std::min(now - first_millis, kLongestSaveMillis);
    return now - last_millis >= kPauseMillis - kPauseMillis * age / kLongestSaveMillis;
  }

  uint64_t first_millis;
  uint64_t last_millis;
};

}  // namespace

// What the device and its entries share: entries outlive the mount.
class HostFolder {
 public:
  HostFolder(const Path& root, bool read_only)
      : root_(WholePath(root)), read_only_(read_only), files_(StoredFiles::Shared()) {}

  const Path& root() const { return root_; }
  bool read_only() const { return read_only_; }
  StoredFiles& files() { return files_; }

  // Whatever changes a file passes through here, one at a time.
  X_STATUS Change(const Path& file, std::invocable auto change) {
    std::lock_guard lock(changes_mutex_);
    const X_STATUS status = change();
    if (status == X_STATUS_DISK_FULL) incomplete_files_.insert(file);
    const uint64_t now = thread::TickCountMillis();
    changes_ = {changes_ ? changes_->first_millis : now, now};
    return status;
  }
  // The same for a change that empties the file: what was missing of it is missing no more.
  X_STATUS BeginAnew(const Path& file, std::invocable auto change) {
    return Change(file, [&] {
      const X_STATUS status = change();
      if (XSucceeded(status)) incomplete_files_.erase(file);
      return status;
    });
  }

  bool Commit(HostPathDevice::When when, const std::function<void()>& with_whole_folder) {
    std::lock_guard lock(changes_mutex_);
    const bool is_due = when == HostPathDevice::When::kNow || (changes_ && changes_->SeemDone());
    if (!is_due || !incomplete_files_.empty() || !files_.CommitBelow(root_)) return false;
    changes_.reset();
    with_whole_folder();
    return true;
  }

  bool IsBeingChanged() {
    std::lock_guard lock(changes_mutex_);
    return changes_ && !IsPauseSince(changes_->last_millis);
  }

  // The path has the very letters by which the host knows it.
  std::optional<Path> Find(std::string_view path) {
    std::lock_guard lock(mutex_);
    // What was read before may be gone by now, or have got other letters.
    std::error_code error;
    const std::optional<Path> known = Walk(path, false);
    return known && ::std::filesystem::exists(*known, error) ? known : Walk(path, true);
  }

  // Where a file goes that does not exist yet.
  X_STATUS FindNewPlace(std::string_view path, Path* out_path) {
    if (read_only_) return X_STATUS_ACCESS_DENIED;
    const size_t name_start = path.rfind('\\') + 1;
    const std::string_view name = path.substr(name_start);
    if (name.empty() || StoredFiles::IsCopy(name)) return X_STATUS_ACCESS_DENIED;
    const auto folder = Find(path.substr(0, name_start));
    if (!folder) return X_STATUS_OBJECT_PATH_NOT_FOUND;
    *out_path = *folder / name;
    return X_STATUS_SUCCESS;
  }

 private:
  // Open files are known by their paths, whichever way those were given.
  static Path WholePath(const Path& path) {
    std::error_code error;
    Path whole = ::std::filesystem::weakly_canonical(path, error);
    return error ? path : whole;
  }

  std::optional<Path> Walk(std::string_view path, bool refresh) {
    std::string found = root_.native();
    for (const std::string_view name : SplitNames(path)) {
      FolderNames& names = folders_[found];
      if (refresh) names.Refresh(found);
      const std::string* host_name = names.Find(name);
      if (!host_name) return std::nullopt;
      found.append("/").append(*host_name);
    }
    return found;
  }

  const Path root_;
  const bool read_only_;
  StoredFiles& files_;

  std::mutex changes_mutex_;        // taken before the locks of the files
  std::optional<Changes> changes_;  // since the last commit
  std::set<Path> incomplete_files_;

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
            Path host_path, std::shared_ptr<StoredFile> file)
      : File(std::move(entry), access),
        folder_(std::move(folder)),
        host_path_(std::move(host_path)),
        file_(std::move(file)) {}
  ~SavedFile() override {
    Finish([this] { return folder_->files().Close(file_); });
  }

  X_STATUS Read(void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_read) override {
    return file_->Read(buffer, length, offset, out_bytes_read);
  }
  X_STATUS Write(const void* buffer, uint32_t length, uint64_t offset,
                 uint32_t* out_bytes_written) override {
    *out_bytes_written = 0;
    if (!WantsToWrite(access())) return X_STATUS_ACCESS_DENIED;
    return folder_->Change(host_path_,
                           [&] { return file_->Write(buffer, length, offset, out_bytes_written); });
  }
  X_STATUS SetLength(uint64_t length) override {
    if (!WantsToWrite(access())) return X_STATUS_ACCESS_DENIED;
    return folder_->Change(host_path_, [&] { return file_->SetLength(length); });
  }
  X_STATUS Flush() override {
    return Finish([this] { return file_->Commit(); });
  }

 private:
  // A writer's wait for the disk is part of its save, and no pause in it.
  X_STATUS Finish(const std::function<X_STATUS()>& finish) {
    return WantsToWrite(access()) ? folder_->Change(host_path_, finish) : finish();
  }

  const std::shared_ptr<HostFolder> folder_;
  const Path host_path_;  // when it was opened
  const std::shared_ptr<StoredFile> file_;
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
    LookAtContents([&](const Path& path) { GetHostFileInfo(path, &info); });
    return InfoFrom(info, folder_->read_only());
  }

  bool IsDirectory() const override { return is_directory_; }

  VolumeSpace GetVolumeSpace() const override {
    std::error_code error;
    const auto space = ::std::filesystem::space(folder_->root(), error);
    if (error) return {};
    return {space.capacity, folder_->read_only() ? 0 : space.available};
  }

  std::vector<std::shared_ptr<Entry>> ListChildren() override {
    std::vector<std::shared_ptr<Entry>> children;
    if (!is_directory_) return children;
    std::vector<std::pair<std::string, HostFileInfo>> files;  // with what they are sorted by
    for (HostFileInfo& info : ListHostFolder(host_path_)) {
      std::string folded = FoldName(info.name.native());
      if (!StoredFiles::IsCopy(folded)) files.emplace_back(std::move(folded), std::move(info));
    }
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
    if (is_directory_) {
      *out_file = std::make_unique<FolderFile>(shared_from_this(), access);
      return X_STATUS_SUCCESS;
    }
    if (!folder_->read_only()) {
      std::shared_ptr<StoredFile> file;
      const X_STATUS status = folder_->files().Open(host_path_, &file);
      if (XFailed(status)) return status;
      *out_file = MakeSavedFile(access, std::move(file));
      return X_STATUS_SUCCESS;
    }
    if (WantsToWrite(access)) return X_STATUS_ACCESS_DENIED;
    auto handle = FileHandle::OpenExisting(host_path_, FileAccess::kGenericRead);
    if (!handle) return StatusFromLastError();
    *out_file = std::make_unique<GameFile>(shared_from_this(), access, std::move(handle));
    return X_STATUS_SUCCESS;
  }

  std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode, uint64_t offset,
                                                   uint64_t length) override {
    if (folder_->read_only() && mode != memory::MappedMemory::Mode::kRead) return nullptr;
    std::unique_ptr<memory::MappedMemory> mapped;
    LookAtContents(
        [&](const Path& path) { mapped = memory::MappedMemory::Open(path, mode, offset, length); });
    return mapped;
  }

  X_STATUS OpenEmptied(uint32_t access, std::unique_ptr<File>* out_file) override {
    if (folder_->read_only()) return X_STATUS_ACCESS_DENIED;
    std::shared_ptr<StoredFile> file;
    X_STATUS status = folder_->files().Open(host_path_, &file);
    if (XFailed(status)) return status;
    *out_file = MakeSavedFile(access, file);
    status = folder_->BeginAnew(host_path_, [&] { return file->SetLength(0); });
    if (XFailed(status)) out_file->reset();
    return status;
  }

  X_STATUS RenameTo(std::string_view new_path, bool replace) override {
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

    const std::string target_path = JoinNames(target);
    Path host_path;
    X_STATUS status = folder_->FindNewPlace(target_path, &host_path);
    if (XFailed(status)) return status;
    const auto existing = folder_->Find(target_path);
    HostFileInfo info;
    if (existing && *existing != host_path_ && GetHostFileInfo(*existing, &info)) {
      if (!replace) return X_STATUS_OBJECT_NAME_COLLISION;
      if (is_directory_ || info.kind == HostFileKind::kFolder) return X_STATUS_ACCESS_DENIED;
      host_path = *existing;
    }
    status = folder_->Change(host_path_,
                             [&] { return folder_->files().Move(host_path_, host_path, replace); });
    if (XFailed(status)) return status;
    host_path_ = std::move(host_path);
    SetPath(target_path);
    return X_STATUS_SUCCESS;
  }

  X_STATUS Delete() override {
    if (folder_->read_only() || path().empty()) return X_STATUS_ACCESS_DENIED;
    return folder_->Change(host_path_, [&] { return folder_->files().Delete(host_path_); });
  }

  std::unique_ptr<File> MakeSavedFile(uint32_t access, std::shared_ptr<StoredFile> file) {
    return std::make_unique<SavedFile>(shared_from_this(), access, folder_, host_path_,
                                       std::move(file));
  }

 private:
  void LookAtContents(const std::function<void(const Path&)>& look) const {
    if (folder_->read_only() || is_directory_) {
      look(host_path_);
    } else {
      folder_->files().LookAtContents(host_path_, look);
    }
  }

  const std::shared_ptr<HostFolder> folder_;
  Path host_path_;
  const bool is_directory_;
};

}  // namespace

HostPathDevice::HostPathDevice(std::string_view mount_path, const Path& host_folder, bool read_only)
    : Device(mount_path), folder_(std::make_shared<HostFolder>(host_folder, read_only)) {}

HostPathDevice::~HostPathDevice() = default;

bool HostPathDevice::Initialize() {
  HostFileInfo info;
  if (!GetHostFileInfo(folder_->root(), &info) || info.kind != HostFileKind::kFolder) {
    ZUB_ERROR(Fs, "There is no folder {}", folder_->root().native());
    return false;
  }
  if (!folder_->read_only()) folder_->files().Recover(folder_->root());
  return true;
}

void HostPathDevice::SettleOpenFiles() { StoredFiles::Shared().Settle(); }

bool HostPathDevice::Commit(When when, const std::function<void()>& with_whole_folder) {
  return folder_->Commit(when, with_whole_folder);
}

bool HostPathDevice::IsBeingChanged() const { return folder_->IsBeingChanged(); }

std::shared_ptr<Entry> HostPathDevice::ResolvePath(std::string_view path) {
  const auto host_path = folder_->Find(path);
  HostFileInfo info;
  if (!host_path || !GetHostFileInfo(*host_path, &info)) return nullptr;
  return std::make_shared<HostPathEntry>(folder_, mount_path(), path, *host_path,
                                         info.kind == HostFileKind::kFolder);
}

X_STATUS HostPathDevice::CreateFolder(std::string_view path, std::unique_ptr<File>* out_file) {
  Path host_path;
  X_STATUS status = folder_->FindNewPlace(path, &host_path);
  if (XFailed(status)) return status;
  status = folder_->BeginAnew(host_path, [&] {
    std::error_code error;
    const bool is_new = ::std::filesystem::create_directory(host_path, error);
    return is_new || error ? StatusFrom(error) : X_STATUS_OBJECT_NAME_COLLISION;
  });
  if (XFailed(status)) return status;
  const auto entry =
      std::make_shared<HostPathEntry>(folder_, mount_path(), path, std::move(host_path), true);
  return entry->Open(0, out_file);
}

X_STATUS HostPathDevice::CreateFile(std::string_view path, uint32_t access,
                                    std::unique_ptr<File>* out_file) {
  Path host_path;
  X_STATUS status = folder_->FindNewPlace(path, &host_path);
  if (XFailed(status)) return status;
  std::shared_ptr<StoredFile> file;
  status = folder_->BeginAnew(host_path, [&] { return folder_->files().Create(host_path, &file); });
  if (XFailed(status)) return status;
  const auto entry =
      std::make_shared<HostPathEntry>(folder_, mount_path(), path, std::move(host_path), false);
  *out_file = entry->MakeSavedFile(access, std::move(file));
  return X_STATUS_SUCCESS;
}

}  // namespace zub::filesystem
