// A file of a writable device, while somebody has it open.
//
// The first change moves the work to a copy beside the file. The copy takes the file's place when
// the last user closes it, or when the guest flushes it; until then a crash loses the changes and
// nothing else. Everybody who has the file open shares the copy.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "zub/core/host_files.h"
#include "zub/core/status.h"

namespace zub::filesystem {

// A guest saves without a pause. After one, what it has written is whole, even if it never closes
// it.
bool IsPauseSince(uint64_t change_millis);

class StoredFile {
 public:
  using Path = ::std::filesystem::path;

  explicit StoredFile(Path path) : path_(std::move(path)) {}

  X_STATUS OpenExisting();
  // Makes the file, which must not exist, and begins to work on it.
  X_STATUS Create();

  X_STATUS Read(void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_read);
  X_STATUS Write(const void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_written);
  X_STATUS SetLength(uint64_t length);

  // Puts the copy in the file's place.
  X_STATUS Commit();
  // The last user has gone.
  X_STATUS Close();
  // The guest has been cut off and will not close the file. What it was in the middle of writing
  // anew stays as it was before; all other changes are kept.
  void Settle();

  // The file moves or goes from the folder while it is open.
  X_STATUS MoveTo(const Path& path);
  X_STATUS Delete();

  // Tells `look` where the current contents lie. They stay there until it returns.
  void LookAtContents(const std::function<void(const Path&)>& look);

 private:
  struct Range {
    uint64_t start;
    uint64_t end;
  };

  X_STATUS BeginChange(bool keep_contents);
  X_STATUS CommitLocked();
  X_STATUS CommitOrDiscard();
  void Discard();
  void ForgetMissing(uint64_t start, uint64_t end);

  std::mutex mutex_;
  Path path_;
  Path copy_;  // empty while nothing has changed
  std::unique_ptr<FileHandle> handle_;
  bool is_new_ = false;
  bool is_deleted_ = false;
  bool is_written_anew_ = false;  // the copy began without the old contents
  uint64_t last_change_millis_ = 0;
  uint64_t disk_size_ = ~uint64_t{0};  // the host would make a hole up to any offset
  // What the host had no room for. While any is missing the copy is not fit to replace the file.
  std::vector<Range> missing_;
};

// The open files of all writable devices: a folder may be mounted twice, and files stay open when
// their device goes.
class StoredFiles {
 public:
  using Path = ::std::filesystem::path;

  static StoredFiles& Shared();

  // Each successful call takes a Close.
  X_STATUS Open(const Path& path, std::shared_ptr<StoredFile>* out_file);
  X_STATUS Create(const Path& path, std::shared_ptr<StoredFile>* out_file);
  X_STATUS Close(const std::shared_ptr<StoredFile>& file);

  X_STATUS Move(const Path& from, const Path& to, bool replace);
  X_STATUS Delete(const Path& path);
  void LookAtContents(const Path& path, const std::function<void(const Path&)>& look);

  // Puts the copies of all that are open below the folder in their files' places.
  bool CommitBelow(const Path& folder);

  // Whether the name belongs to a copy: the guest does not see those.
  static bool IsCopy(std::string_view name);
  // Removes what a crash left below the folder.
  void Recover(const Path& folder);
  // For when the guest has been cut off.
  void Settle();

 private:
  struct OpenFile {
    std::shared_ptr<StoredFile> file;
    uint32_t users;
  };

  std::timed_mutex mutex_;  // taken before a file's own
  std::map<Path, OpenFile> open_files_;
};

}  // namespace zub::filesystem
