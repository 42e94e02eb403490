// A folder in which the guest saves, and the one answer to whether the save is whole.
//
// On the disk the folder is as the last commit has left it, or there is a backup of that:
//   - The first change after a commit makes the backup, out of hard links. That takes neither room
//     nor time, but nothing may write into a file that has another name.
//   - A commit has all that is new reach the disk, then takes the backup away in one step. There is
//     none of a save in which a file misses something that the host has refused to take.
//   - From the backup to the commit the folder belongs to one copy of the program; others wait. A
//     backup that nobody works on any more comes back: at the end, at the next start, before the
//     folder is used again, or when somebody waits for a save that the host has cut short.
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
    Path header;  // one file outside the folder that is saved with it
    Path backup;
  };

  // One name under which the guest has the folder open.
  struct Writer {
    uint64_t last_change = 0;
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

  // Puts the folder back as the last commit left it, if the copy of the program that has changed it
  // since is gone, and waits for a copy that is saving. False when that takes too long, or the host
  // does not let it: the folder is not to be used then.
  bool Recover(uint64_t patience_millis = kPatienceMillis);
  // Makes what the guest has changed the folder's state that lasts. False when it is not, or not
  // yet. For a guest that was cut off, `now` is when that was.
  bool Commit(When when, uint64_t now = thread::TickCountMillis());
  // For a guest that closes or flushes one of several names of the folder: under another, it may be
  // in the middle of a save. So nothing is committed unless something was changed under this one.
  // False once, too, when that was in a spoiled save, and a later one has been committed since.
  bool CommitChangesOf(Writer& writer);
  // The last call. Takes back what is not committed by now.
  void End();

  // Makes an empty folder, in place of the old one if there is one. Without `replace` that is a
  // collision: another copy of the program may have made the folder just before.
  X_STATUS MakeAnew(Writer& writer, std::string_view header, bool replace = true);
  // Deletes folder and header. On a full disk it does so even without a backup, because only
  // deleting makes room.
  X_STATUS Remove();
  // For whatever else puts files into the folder. `fill` replaces files, and never writes into one
  // that is there.
  X_STATUS Fill(Writer& writer, const std::function<bool(const Path& folder)>& fill);

  X_STATUS Open(const Path& path, std::shared_ptr<OpenFile>* out_file);
  X_STATUS Create(Writer& writer, const Path& path, std::shared_ptr<OpenFile>* out_file);
  X_STATUS CreateFolder(Writer& writer, const Path& path);
  X_STATUS Move(Writer& writer, const Path& from, const Path& to, bool replace);
  X_STATUS Delete(Writer& writer, const Path& path);
  // Makes sure that what is deleted could come back.
  X_STATUS PrepareDeletion(Writer& writer);

  X_STATUS Read(OpenFile& file, void* buffer, uint32_t length, uint64_t offset,
                uint32_t* out_bytes_read);
  X_STATUS Write(Writer& writer, OpenFile& file, const void* buffer, uint32_t length,
                 uint64_t offset, uint32_t* out_bytes_written);
  X_STATUS SetLength(Writer& writer, OpenFile& file, uint64_t length);
  HostFileInfo GetInfo(const OpenFile& file);
  Path PathOf(const OpenFile& file);
  // What is written reaches the disk with the folder's next commit. This tells whether it can.
  X_STATUS Flush(const OpenFile& file);

 private:
  static constexpr uint64_t kLongestSaveMillis = 30'000;
  // How long to wait for another copy's save. The host may take its time for the commit.
  static constexpr uint64_t kPatienceMillis = kLongestSaveMillis + 10'000;

  enum class Cause {
    kLength,  // the guest has only asked for room
    kWrite,
    kLoss,  // the host had taken it, and then lost it
  };

  // What a file does not have because the host has refused to take it.
  struct MissingPart {
    uint64_t start;
    uint64_t end;
    uint64_t change;  // the one in which it was refused
    Cause cause;
  };
  using MissingParts = std::vector<MissingPart>;

  bool IsDueLocked(When when, uint64_t now) const;
  bool Sync(std::vector<Path>* out_lost) const;
  bool TakeLocked(uint64_t patience_millis);
  bool IsWantedLocked() const;  // by another copy of the program
  bool MakeBackupLocked();
  bool DropBackupLocked();
  bool PutBackLocked();

  X_STATUS ChangeLocked(Writer& writer, auto change, bool needs_backup = true);
  void NoteChangeLocked(const Path& path, const MissingPart& part, X_STATUS status);
  void NoteCreationLocked(const Path& path, X_STATUS status);
  void ForgetMissingLocked(MissingParts& parts, uint64_t start, uint64_t end) const;
  bool IsSpoiledLocked() const;
  void EndSpoiledSaveLocked();
  bool PutBackFileLocked(const Path& path);
  Path InBackup(const Path& path) const;
  bool WriteHeader(std::string_view header) const;
  X_STATUS CopyOnWriteLocked(OpenFile& file, bool keep_contents) const;
  std::shared_ptr<OpenFile> FindOpenFileLocked(const Path& path);
  void ReopenFilesLocked();

  const Places places_;
  const Path copy_;  // of a file that is about to be changed
  const Path lock_file_;

  platform::RankedMutex<std::timed_mutex> mutex_{61, "a saved folder's"};
  bool is_ended_ = false;
  bool has_backup_ = false;
  bool is_made_anew_ = false;         // since the last commit
  std::unique_ptr<FileHandle> lock_;  // keeps other copies of the program out
  bool has_waited_in_vain_ = false;   // for one of them
  uint64_t changes_ = 0;
  uint64_t committed_changes_ = 0;
  uint64_t unspoiled_changes_ = 0;    // up to the last save that missed something
  uint64_t spoiled_changes_ = 0;      // up to its end
  uint64_t first_change_millis_ = 0;  // of this save
  uint64_t last_change_millis_ = 0;
  std::map<Path, MissingParts> missing_;
  std::map<Path, std::weak_ptr<OpenFile>> open_files_;
};

}  // namespace zub::filesystem
