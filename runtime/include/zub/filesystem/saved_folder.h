// A folder in which the guest saves, and the one answer to whether the save is whole.
//
// On the disk the folder is as the last commit has left it, or there is a backup of that:
//   - The first change after a commit makes the backup, out of hard links. That takes neither room
//     nor time, but nothing may write into a file that has another name.
//   - A commit has all that is new reach the disk, then takes the backup away in one step. There is
//     none while something is missing that the host has refused to take.
//   - A backup that nobody works on any more comes back: at the end, at the next start, or before
//     the folder is used again.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/clock.h"
#include "zub/core/host_files.h"
#include "zub/core/status.h"

namespace zub::filesystem {

class SavedFolder {
 public:
  using Path = ::std::filesystem::path;

  struct Places {
    Path folder;
    Path header;  // a file that belongs to the folder
    Path backup;
  };

  enum class When {
    kAsked,         // the guest waits for the answer
    kAfterPause,    // the guest is at its end: what it has just changed may be half a save
    kBetweenSaves,  // some seconds after the last change, or half a minute after the first
  };

  // Shared by all who have the file open.
  struct OpenFile {
    Path path;  // empty once the file is deleted
    std::unique_ptr<FileHandle> handle;
    bool is_writable = false;
  };

  explicit SavedFolder(const Places& places);

  const Path& root() const { return places_.folder; }

  // Puts back what a run that has gone did not commit. False when the host does not let it: the
  // folder is not to be used then.
  bool Recover();
  // False when what the guest has changed does not count, or not yet. For a guest that was cut off,
  // `now` is when that was.
  bool Commit(When when, uint64_t now = thread::TickCountMillis());
  // The last call. What is not committed by now never will be.
  void End();

  // Leaves the folder empty.
  X_STATUS MakeAnew(std::string_view header);
  // Folder and header. On a full disk even without a backup: this alone is how room is made.
  X_STATUS Remove();
  // Whatever else changes files in the folder. None of them may be there yet.
  X_STATUS Fill(const std::function<bool(const Path& folder)>& fill);

  X_STATUS Open(const Path& path, std::shared_ptr<OpenFile>* out_file);
  X_STATUS Create(const Path& path, std::shared_ptr<OpenFile>* out_file);
  X_STATUS CreateFolder(const Path& path);
  X_STATUS Move(const Path& from, const Path& to, bool replace);
  X_STATUS Delete(const Path& path);
  // Makes sure that the file could come back.
  X_STATUS PrepareDeletion(const Path& path);

  X_STATUS Read(OpenFile& file, void* buffer, uint32_t length, uint64_t offset,
                uint32_t* out_bytes_read);
  X_STATUS Write(OpenFile& file, const void* buffer, uint32_t length, uint64_t offset,
                 uint32_t* out_bytes_written);
  X_STATUS SetLength(OpenFile& file, uint64_t length);
  HostFileInfo GetInfo(const OpenFile& file);
  Path PathOf(const OpenFile& file);
  // What is written reaches the disk with the folder's next commit. This tells whether it can.
  X_STATUS Flush(const OpenFile& file);

 private:
  // What the host has refused to take of a file.
  class MissingParts {
   public:
    bool none() const { return !length_ && ranges_.empty(); }
    void NoteWrite(uint64_t start, uint64_t end, bool is_done);
    void NoteLength(uint64_t length, bool is_done);

   private:
    struct Range {
      uint64_t start;
      uint64_t end;
    };

    void Forget(uint64_t start, uint64_t end);

    uint64_t length_ = 0;  // which the file should have and has not
    std::vector<Range> ranges_;
  };

  bool IsDue(When when, uint64_t now) const;
  bool Sync(std::vector<Path>* out_lost) const;
  bool MakeBackup();
  bool DropBackup();
  bool PutBack();

  // The caller holds the lock.
  X_STATUS Change(auto change, bool needs_backup = true);
  void NoteMissing(const Path& path, X_STATUS status, auto note);
  void NoteWhole(const Path& path, X_STATUS status);
  void NoteCreation(const Path& path, X_STATUS status);
  bool WriteHeader(std::string_view header) const;
  X_STATUS MakeOwn(OpenFile& file, bool keep_contents) const;
  std::shared_ptr<OpenFile> FindOpenFile(const Path& path);

  const Places places_;
  const Path copy_;  // of a file, before it takes its place

  platform::RankedMutex<std::timed_mutex> mutex_{60, "a saved folder's"};
  bool is_ended_ = false;
  bool has_backup_ = false;
  bool is_made_anew_ = false;                // since the last commit
  std::unique_ptr<FileHandle> backup_lock_;  // tells other runs that somebody works on it
  uint64_t changes_ = 0;
  uint64_t first_change_millis_ = 0;  // since the last commit
  uint64_t last_change_millis_ = 0;
  std::map<Path, MissingParts> missing_;
  std::map<Path, std::weak_ptr<OpenFile>> open_files_;
};

}  // namespace zub::filesystem
