// Host files and folders.
//
// Names are bytes: whatever the host calls a file passes through unharmed.
#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zub::filesystem {

std::string PathToUtf8(const ::std::filesystem::path& path);
::std::filesystem::path PathFromUtf8(std::string_view text);
::std::filesystem::path PathFromWideView(std::u16string_view text);

::std::filesystem::path GetExecutablePath();
::std::filesystem::path GetExecutableFolder();
// Where they lie, then where they may have been before the desktop had this folder.
std::vector<::std::filesystem::path> GetUserDocumentsFolders();

bool CreateEmptyFile(const ::std::filesystem::path& path);
FILE* OpenStdioFile(const ::std::filesystem::path& path, std::string_view mode);
bool Seek(FILE* file, int64_t offset, int origin);
int64_t Tell(FILE* file);
bool TruncateStdioFile(FILE* file, int64_t length);

// While it lives, others who want one for the same file wait, in other processes too. The file's
// position is lost.
class StdioFileLock {
 public:
  explicit StdioFileLock(FILE* file);
  ~StdioFileLock();
  StdioFileLock(const StdioFileLock&) = delete;

 private:
  FILE* const file_;
};

// The file's bytes, as far as they lie below the limit.
std::optional<std::string> ReadFileStart(const ::std::filesystem::path& path, uint64_t limit);

// Has the names in the folder reach the disk.
bool FlushFolder(const ::std::filesystem::path& folder);

// Whether there is a file that this user may not or does not want to write.
bool IsWriteProtected(const ::std::filesystem::path& path);

// Puts `contents` in place of the file in one step: a crash leaves the old file or the new one.
// What it leaves besides goes when the next file of that folder is replaced. A protected file
// stays, and others keep their permissions. Without `flushes` the caller has a backup until he has
// had the file reach the disk.
bool ReplaceFile(const ::std::filesystem::path& path, std::string_view contents,
                 bool flushes = true);

enum class HostFileKind : uint32_t { kFile, kFolder };

struct HostFileInfo {
  HostFileKind kind = HostFileKind::kFile;
  ::std::filesystem::path name;
  ::std::filesystem::path folder;
  uint64_t size = 0;
  uint64_t creation_time = 0;  // 100 ns since 1601, like the other two
  uint64_t last_access_time = 0;
  uint64_t last_write_time = 0;
};

bool GetHostFileInfo(const ::std::filesystem::path& path, HostFileInfo* info);
std::vector<HostFileInfo> ListHostFolder(const ::std::filesystem::path& folder);

// The rights of a guest access mask that reach the host.
struct FileAccess {
  enum : uint32_t {
    kReadData = 0x00000001,
    kWriteData = 0x00000002,
    kAppendData = 0x00000004,
    kGenericAll = 0x10000000,
    kGenericExecute = 0x20000000,
    kGenericWrite = 0x40000000,
    kGenericRead = 0x80000000,
  };
};

class FileHandle {
 public:
  static std::unique_ptr<FileHandle> OpenExisting(const ::std::filesystem::path& path,
                                                  uint32_t desired_access);

  virtual ~FileHandle() = default;

  virtual bool Read(uint64_t offset, void* buffer, uint64_t count, uint64_t* out_read) = 0;
  virtual bool Write(uint64_t offset, const void* buffer, uint64_t count,
                     uint64_t* out_written) = 0;
  virtual bool SetLength(uint64_t length) = 0;
  // Also of a file that has no name any more.
  virtual bool GetInfo(HostFileInfo* info) = 0;
  virtual bool Flush() = 0;
  // Until the handle goes. False when another handle, maybe of another process, has the lock.
  virtual bool Lock() = 0;

  const ::std::filesystem::path& path() const { return path_; }

 protected:
  explicit FileHandle(::std::filesystem::path path) : path_(std::move(path)) {}

 private:
  ::std::filesystem::path path_;
};

}  // namespace zub::filesystem
