/*
 * Gives the runtime its file operations: handles that read and write at explicit offsets, C
 * streams with 64-bit positions, folder listings and the replacement of whole files. Paths are
 * kept as byte strings and widened by WidePath just before a wide call of the host. Handles come
 * from FileHandle::OpenExisting, which the helpers for reading, flushing and replacing use too.
 * ReplaceFile writes the new contents to a neighbouring file and renames it over the target, so a
 * failed write leaves the old contents in place.
 */
#include "zub/core/host_files.h"

#include <algorithm>
#include <limits>
#include <system_error>

#include "platform/error.h"
#include "platform/files.h"
#include "platform/modules.h"
#include "platform/names.h"
#include "platform/process.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/core/threading.h"

namespace zub::filesystem {
namespace {

using Path = ::std::filesystem::path;

std::u16string WidePath(const Path& path) { return platform::WideName(path.native()); }

// Widens the high half before the shift, because shifting a 32-bit value by 32 is undefined.
// Halves 1 and 2 give 0x100000002.
uint64_t Combine(DWORD high, DWORD low) { return uint64_t{high} << 32 | low; }

uint64_t Combine(const FILETIME& time) { return Combine(time.dwHighDateTime, time.dwLowDateTime); }

// A folder's size is reported as 0, whatever the host put in its size fields. Times stay in the
// host's unit, steps of 100 nanoseconds.
HostFileInfo InfoFrom(const WIN32_FILE_ATTRIBUTE_DATA& data, Path name, Path folder) {
  const bool is_folder = data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
  return {is_folder ? HostFileKind::kFolder : HostFileKind::kFile,
          std::move(name),
          std::move(folder),
          is_folder ? 0 : Combine(data.nFileSizeHigh, data.nFileSizeLow),
          Combine(data.ftCreationTime),
          Combine(data.ftLastAccessTime),
          Combine(data.ftLastWriteTime)};
}

// One call of the host transfers a 32-bit number of bytes.
DWORD ClampCount(uint64_t count) {
  // A count of 0x100000001 becomes 0xFFFFFFFF, where a bare cast would leave 1. The caller sees
  // the shorter transfer in the count it gets back.
  return static_cast<DWORD>(std::min<uint64_t>(count, std::numeric_limits<DWORD>::max()));
}

// Carries the position of a transfer, so that Read and Write need no seek beforehand. Offset
// 0x100000010 becomes OffsetHigh 1 and Offset 0x10.
OVERLAPPED AtOffset(uint64_t offset) {
  OVERLAPPED overlapped{};
  overlapped.Offset = LowHalf(offset);
  overlapped.OffsetHigh = HighHalf(offset);
  return overlapped;
}

// Owns the host's handle from construction on and closes it on destruction, so nobody else may
// close it.
class Win32FileHandle final : public FileHandle {
 public:
  Win32FileHandle(Path path, HANDLE handle) : FileHandle(std::move(path)), handle_(handle) {}
  ~Win32FileHandle() override { CloseHandle(handle_); }

  bool Read(uint64_t offset, void* buffer, uint64_t count, uint64_t* out_read) override {
    *out_read = 0;
    OVERLAPPED place = AtOffset(offset);
    DWORD read = 0;
    if (!ReadFile(handle_, buffer, ClampCount(count), &read, &place)) {
      if (GetLastError() == ERROR_NOACCESS) {
        ZUB_WARN(Core,
                 "Win32FileHandle::Read(..., {}, 0x{:X}, ...) returned ERROR_NOACCESS. Read-only "
                 "memory?",
                 fmt::ptr(buffer), count);
      }
      return false;
    }
    *out_read = read;
    return true;
  }

  // True does not promise that the whole count was written, as ClampCount may have cut it. Callers
  // compare out_written with their count, as WriteReplacement does.
  bool Write(uint64_t offset, const void* buffer, uint64_t count, uint64_t* out_written) override {
    *out_written = 0;
    OVERLAPPED place = AtOffset(offset);
    DWORD written = 0;
    if (!WriteFile(handle_, buffer, ClampCount(count), &written, &place)) return false;
    *out_written = written;
    return true;
  }

  // Moves the file pointer to the new end and cuts or extends the file there. Read and Write are
  // not disturbed, since they name their own offsets.
  bool SetLength(uint64_t length) override {
    LARGE_INTEGER end;
    end.QuadPart = static_cast<LONGLONG>(length);
    return SetFilePointerEx(handle_, end, nullptr, FILE_BEGIN) && SetEndOfFile(handle_);
  }

  bool GetInfo(HostFileInfo* info) override {
    BY_HANDLE_FILE_INFORMATION data;
    if (!GetFileInformationByHandle(handle_, &data)) return false;
    *info = InfoFrom(data, path().filename(), path().parent_path());
    return true;
  }

  bool Flush() override { return FlushFileBuffers(handle_); }
  // Asks for the widest range that two 32-bit halves can express, from the first byte on. LockFile
  // does not wait: it fails at once if the range is taken.
  bool Lock() override { return LockFile(handle_, 0, 0, MAXDWORD, MAXDWORD); }

 private:
  const HANDLE handle_;
};

bool WriteReplacement(const Path& path, const Path& of, std::string_view contents, bool flushes) {
  if (!CreateEmptyFile(path)) return false;
  // First, because the contents may be for the user's eyes alone.
  std::error_code error;
  // When there is no old file, the status says so without throwing, and the replacement keeps the
  // permissions it was created with.
  const ::std::filesystem::file_status old = ::std::filesystem::status(of, error);
  if (::std::filesystem::exists(old)) {
    ::std::filesystem::permissions(path, old.permissions(), error);
  }
  // The handle closes on return, which has to happen before ReplaceFile renames the file:
  // OpenExisting does not share the right to delete or rename.
  const auto file = FileHandle::OpenExisting(path, FileAccess::kGenericWrite);
  // A single Write moves at most 0xFFFFFFFF bytes, so longer contents fail the comparison below
  // and the replacement is rejected.
  uint64_t written = 0;
  return file && file->Write(0, contents.data(), contents.size(), &written) &&
         written == contents.size() && (!flushes || file->Flush());
}

// A replacement is written as "<file>.<process>-<thread>.zub-next": no two writers share one.
constexpr char kReplacementExtension[] = ".zub-next";

// For "save.dat", process 12 and thread 34 this gives "save.dat.12-34.zub-next", in the same
// folder as the file.
Path ReplacementOf(Path file) {
  return file += fmt::format(".{}-{}{}", GetCurrentProcessId(), thread::CurrentHostThreadId(),
                             kReplacementExtension);
}

// Removes the replacements of writers that were killed.
void RemoveAbandonedReplacements(const Path& folder) {
  // A failure in error ends the walk, while a file that cannot be removed only sets ignored and
  // the walk goes on.
  std::error_code error, ignored;
  for (::std::filesystem::directory_iterator entry(folder.empty() ? "." : folder, error), end;
       !error && entry != end; entry.increment(error)) {
    if (entry->path().extension() != kReplacementExtension) continue;
    // From "save.dat.12-34.zub-next" the stem is "save.dat.12-34", the part after its last dot is
    // "12-34", and the leading number is process 12. A replacement of a running process stays,
    // this process's own included.
    const std::string stem = entry->path().stem();
    const auto process = ParseLeadingNumber<DWORD>(stem.substr(stem.rfind('.') + 1));
    if (process && !platform::IsProcessRunning(*process)) {
      ::std::filesystem::remove(*entry, ignored);
    }
  }
}

}  // namespace

// The native form is already a byte string on this host, so it is returned as it is.
std::string PathToUtf8(const Path& path) { return path.native(); }
Path PathFromUtf8(std::string_view text) { return Path(text); }
Path PathFromWideView(std::u16string_view text) { return platform::HostName(text); }

Path GetExecutablePath() {
  std::u16string path(0x8000, 0);
  // The call returns the length without the terminator, and the buffer is cut to it. A failure
  // returns 0 and so gives an empty path.
  path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
  return PathFromWideView(path);
}

Path GetExecutableFolder() { return GetExecutablePath().parent_path(); }

std::vector<Path> GetUserDocumentsFolders() {
  std::vector<Path> folders;
  for (const std::u16string& folder : platform::DocumentsFolders()) {
    folders.push_back(PathFromWideView(folder));
  }
  return folders;
}

bool CreateEmptyFile(const Path& path) {
  // CREATE_ALWAYS also empties a file that already exists. No access is requested because nothing
  // is written through this handle.
  const HANDLE file = CreateFileW(WidePath(path).c_str(), 0, 0, nullptr, CREATE_ALWAYS,
                                  FILE_ATTRIBUTE_NORMAL, nullptr);
  return file != INVALID_HANDLE_VALUE && CloseHandle(file);
}

FILE* OpenStdioFile(const Path& path, std::string_view mode) {
  return _wfopen(WidePath(path).c_str(), Utf8ToUtf16(mode).c_str());
}

bool Seek(FILE* file, int64_t offset, int origin) { return _fseeki64(file, offset, origin) == 0; }

int64_t Tell(FILE* file) { return _ftelli64(file); }

bool TruncateStdioFile(FILE* file, int64_t length) {
  // Buffered bytes must reach the file before the cut, or a later flush could write them beyond
  // the new end.
  if (fflush(file) != 0) return false;
  const int64_t position = Tell(file);
  if (position < 0 || _chsize_s(_fileno(file), length) != 0) return false;
  // After a cut to 100 bytes, a stream at 250 moves to the new end, while one at 40 needs no seek.
  return position <= length || Seek(file, 0, SEEK_END);
}

// The lock covers the file's first byte, which stands for the whole file.
StdioFileLock::StdioFileLock(FILE* file) : file_(file) {
  // _locking works from the current position, hence the seek to the byte to be locked.
  Seek(file_, 0, SEEK_SET);
  _locking(_fileno(file_), _LK_LOCK, 1);
}

StdioFileLock::~StdioFileLock() {
  // The stream may have moved since the constructor, and the unlock has to name the same byte as
  // the lock.
  Seek(file_, 0, SEEK_SET);
  _locking(_fileno(file_), _LK_UNLCK, 1);
}

std::optional<std::string> ReadFileStart(const Path& path, uint64_t limit) {
  constexpr uint64_t kStep = 0x10000;
  const auto file = FileHandle::OpenExisting(path, FileAccess::kGenericRead);
  if (!file) return std::nullopt;
  std::string bytes;
  // Grows the buffer by one step at a time, so a huge limit costs no more memory than the file
  // needs. With a limit of 0x18000 and a file of 0x11234 bytes, the first read brings 0x10000 and
  // the second 0x1234.
  while (bytes.size() < limit) {
    const uint64_t offset = bytes.size();
    bytes.resize(std::min(limit, offset + kStep));
    uint64_t read = 0;
    if (!file->Read(offset, &bytes[offset], bytes.size() - offset, &read)) return std::nullopt;
    // A short read is taken for the end of the file. Lowering the limit to the bytes received ends
    // the loop and lets the resize below drop the unfilled tail.
    if (offset + read < bytes.size()) limit = offset + read;
  }
  bytes.resize(limit);
  return bytes;
}

bool FlushFolder(const Path& folder) {
  // A bare file name has an empty parent path, which stands for the current folder.
  const auto handle = FileHandle::OpenExisting(folder.empty() ? "." : folder, 0);
  if (!handle) return false;
  // Some disks of the network and of virtual machines have nothing to wait for, and say so.
  return handle->Flush() || GetLastError() == ERROR_INVALID_PARAMETER;
}

bool IsWriteProtected(const Path& path) {
  using enum ::std::filesystem::perms;
  std::error_code error;
  const ::std::filesystem::file_status status = ::std::filesystem::status(path, error);
  // A missing file does not count as protected, so ReplaceFile can create it.
  if (!::std::filesystem::exists(status)) return false;
  // The administrator may open any file for writing.
  const bool is_read_only =
      (status.permissions() & (owner_write | group_write | others_write)) == none;
  return is_read_only || !FileHandle::OpenExisting(path, FileAccess::kGenericWrite);
}

bool ReplaceFile(const Path& path, std::string_view contents, bool flushes) {
  if (IsWriteProtected(path)) return false;
  // A link keeps pointing to the file that it names.
  std::error_code error;
  const Path linked = ::std::filesystem::canonical(path, error);
  // canonical fails for a file that does not exist yet, and the path is then used as given.
  const Path target = error ? path : linked;
  // Where a link leads, no caller flushes.
  flushes |= ::std::filesystem::is_symlink(path, error);
  RemoveAbandonedReplacements(target.parent_path());
  const Path replacement = ReplacementOf(target);
  const bool is_written = WriteReplacement(replacement, target, contents, flushes);
  // On success rename clears error, so an earlier failure of canonical for a new file does not
  // count as a failure below.
  if (is_written) ::std::filesystem::rename(replacement, target, error);
  if (!is_written || error) {
    ::std::filesystem::remove(replacement, error);
    return false;
  }
  // The rename changes the folder, which has to reach the disk as well. By now the new contents
  // are in place, so the result of this flush does not alter the answer.
  if (flushes) FlushFolder(target.parent_path());
  return true;
}

// Clears info before asking the host, so a failed call leaves default values rather than those of
// an earlier one.
bool GetHostFileInfo(const Path& path, HostFileInfo* info) {
  *info = {};
  WIN32_FILE_ATTRIBUTE_DATA data;
  if (!GetFileAttributesExW(WidePath(path).c_str(), GetFileExInfoStandard, &data)) return false;
  *info = InfoFrom(data, path.filename(), path.parent_path());
  return true;
}

std::vector<HostFileInfo> ListHostFolder(const Path& folder) {
  std::vector<HostFileInfo> entries;
  WIN32_FIND_DATAW data;
  const HANDLE search = FindFirstFileW(WidePath(folder / "*").c_str(), &data);
  if (search == INVALID_HANDLE_VALUE) return entries;
  // FindFirstFileW has already filled data with the first entry, so the body runs before the next
  // one is fetched.
  do {
    entries.push_back(InfoFrom(data, PathFromWideView(data.cFileName), folder));
  } while (FindNextFileW(search, &data));
  FindClose(search);
  return entries;
}

std::unique_ptr<FileHandle> FileHandle::OpenExisting(const Path& path, uint32_t desired_access) {
  // Access bits outside this set are dropped and never reach the host. kGenericAll is not passed
  // on either, but becomes generic read and write.
  constexpr uint32_t kKept = FileAccess::kGenericRead | FileAccess::kGenericWrite |
                             FileAccess::kGenericExecute | FileAccess::kReadData |
                             FileAccess::kWriteData | FileAccess::kAppendData;
  uint32_t access = desired_access & kKept;
  if (desired_access & FileAccess::kGenericAll) {
    access |= FileAccess::kGenericRead | FileAccess::kGenericWrite;
  }
  // FILE_FLAG_BACKUP_SEMANTICS is what lets the host open a folder, as FlushFolder needs.
  const HANDLE handle =
      CreateFileW(WidePath(path).c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                  OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL | FILE_FLAG_BACKUP_SEMANTICS, nullptr);
  if (handle == INVALID_HANDLE_VALUE) return nullptr;
  return std::make_unique<Win32FileHandle>(path, handle);
}

}  // namespace zub::filesystem
