/*
 * Answers file calls with the host's descriptors. CreateFileW opens a path, by its own spelling or
 * by the one that FindHostPath finds when it ignores case, and wraps the descriptor in a
 * FileObject, which later calls get back from the handle. ReadFile and WriteFile share the loop in
 * TransferAll; attribute calls and folder searches share FillAttributes. Failures of the host
 * reach the last error through errno, so nothing may disturb errno on the way.
 */
#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <pwd.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <memory>

#include "file.h"
#include "file_time.h"
#include "platform/error.h"
#include "platform/names.h"

namespace platform {
namespace {

// The most that one system call transfers.
constexpr size_t kLargestTransfer = 0x7FFFF000;

struct CloseFolder {
  void operator()(DIR* folder) const { closedir(folder); }
};
using Folder = std::unique_ptr<DIR, CloseFolder>;

class FolderSearch : public KernelObject {
 public:
  explicit FolderSearch(Folder folder) : folder_(std::move(folder)) {}

  DIR* folder() const { return folder_.get(); }

 private:
  const Folder folder_;
};

bool Exists(const std::string& path) {
  struct stat status;
  // Links are not followed, so a link whose target is gone still counts as existing.
  return lstat(path.c_str(), &status) == 0;
}

// The first name in byte order, so that the choice does not depend on the folder's order.
std::string FindNameIgnoringCase(const std::string& folder_path, const std::string& name) {
  std::string found;
  const Folder folder(opendir(folder_path.empty() ? "." : folder_path.c_str()));
  if (!folder) return found;
  while (const dirent* entry = readdir(folder.get())) {
    if (strcasecmp(entry->d_name, name.c_str()) != 0) continue;
    // With both Data and DATA in the folder, a search for data gives DATA, as capitals sort before
    // small letters.
    if (found.empty() || entry->d_name < found) found = entry->d_name;
  }
  return found;
}

struct Access {
  bool read;
  bool write;

  int HostFlags() const { return !write ? O_RDONLY : read ? O_RDWR : O_WRONLY; }
};

Access AccessFrom(DWORD rights) {
  return {(rights & (GENERIC_ALL | GENERIC_READ | GENERIC_EXECUTE | FILE_READ_DATA)) != 0,
          (rights & (GENERIC_ALL | GENERIC_WRITE | FILE_WRITE_DATA | FILE_APPEND_DATA)) != 0};
}

// Dispositions other than these three give -1, which must be checked before it is combined with
// other flags, as all its bits are set.
int DispositionFlags(DWORD disposition) {
  switch (disposition) {
    case CREATE_NEW:
      return O_CREAT | O_EXCL;
    case CREATE_ALWAYS:
      return O_CREAT | O_TRUNC;
    case OPEN_EXISTING:
      return 0;
  }
  return -1;
}

FILETIME FileTimeFrom(const statx_timestamp& time) {
  return FileTimeFromUnix({time.tv_sec, static_cast<long>(time.tv_nsec)});
}

// On failure errno tells the caller why, and the data stay as they were.
bool FillAttributes(int folder, const char* path, WIN32_FILE_ATTRIBUTE_DATA* data, int flags = 0) {
  struct statx status;
  if (statx(folder, path, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return false;
  const bool is_folder = S_ISDIR(status.stx_mode);
  const uint64_t size = is_folder ? 0 : status.stx_size;
  const bool has_birth = status.stx_mask & STATX_BTIME;
  data->dwFileAttributes = is_folder ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL;
  data->ftCreationTime = FileTimeFrom(has_birth ? status.stx_btime : status.stx_mtime);
  data->ftLastAccessTime = FileTimeFrom(status.stx_atime);
  data->ftLastWriteTime = FileTimeFrom(status.stx_mtime);
  // A size of 5 GiB, 0x140000000, becomes 1 and 0x40000000.
  data->nFileSizeHigh = static_cast<DWORD>(size >> 32);
  data->nFileSizeLow = static_cast<DWORD>(size);
  return true;
}

bool ReadNextEntry(DIR* folder, WIN32_FIND_DATAW* data) {
  while (const dirent* entry = readdir(folder)) {
    const std::string_view name = entry->d_name;
    // Entries whose attributes cannot be read are left out, such as a link without a target or a
    // file deleted since.
    if (name == "." || name == ".." || !FillAttributes(dirfd(folder), entry->d_name, data)) {
      continue;
    }
    const std::u16string wide = WideName(name);
    const size_t length = std::min(wide.size(), MAX_PATH - 1);
    std::copy_n(wide.begin(), length, data->cFileName);
    data->cFileName[length] = 0;
    return true;
  }
  SetLastError(ERROR_NO_MORE_FILES);
  return false;
}

// Goes on until all is transferred: a transfer that a bad page cuts short fails with its next part.
// `transfer` takes what is left and how much has gone before.
template <class Transfer>
bool TransferAll(size_t size, DWORD* transferred, Transfer transfer) {
  size_t done = 0;
  while (done < size) {
    // A size of 0xFFFFFFFF takes at least three calls: twice 0x7FFFF000 and then 0x1FFF.
    const ssize_t count = transfer(done, std::min(size - done, kLargestTransfer));
    // The end of a file is no error: asking for 10 bytes where 6 are left reads 6, then 0, and
    // reports 6.
    if (count == 0) break;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) {
      SetLastErrorFromErrno();
      return false;
    }
    done += count;
  }
  *transferred = static_cast<DWORD>(done);
  return true;
}

// Empty where it is not set.
std::string EnvironmentVariable(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

off_t OffsetOf(const OVERLAPPED& overlapped) {
  // The high half is widened before the shift, which 32 bits could not hold: high 1 and low 0x10
  // give 0x100000010.
  return static_cast<off_t>(uint64_t{overlapped.OffsetHigh} << 32 | overlapped.Offset);
}

}  // namespace

FileObject::~FileObject() { close(descriptor_); }

// Walks the path from the left and corrects one component at a time, looking in the folder found
// so far. For Save/Game.dat, where the host has save with game.dat in it, the result grows from
// save/ to save/game.dat. An exact name wins over one that differs in case.
std::string FindHostPath(std::string_view path) {
  std::string found(path);
  if (Exists(found)) return found;

  found.clear();
  for (size_t start = 0; start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const std::string name(path.substr(start, end - start));
    if (!name.empty() && !Exists(found + name)) {
      const std::string other = FindNameIgnoringCase(found, name);
      // Nothing below a missing component can exist, so the rest keeps its spelling, and a new
      // file lands in the folders that were found.
      if (other.empty()) return found.append(path.substr(start));
      found += other;
    } else {
      found += name;
    }
    if (end < path.size()) found += '/';
    start = end + 1;
  }
  return found;
}

std::string FindHostPath(std::u16string_view path) { return FindHostPath(HostName(path)); }

std::vector<std::u16string> DocumentsFolders() {
  // Programs that no login has started may have no HOME.
  std::string home = EnvironmentVariable("HOME");
  if (const passwd* user = home.empty() ? getpwuid(getuid()) : nullptr) home = user->pw_dir;
  if (home.empty()) return {};
  // The desktop keeps the folders' names in a file of shell assignments.
  std::string config = EnvironmentVariable("XDG_CONFIG_HOME");
  if (config.empty()) config = home + "/.config";
  std::ifstream folders(config + "/user-dirs.dirs");
  constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=\"";
  // The configured folder comes first, then the usual one, then the home folder. A folder appears
  // twice when the configured one is the usual one.
  std::vector<std::u16string> found;
  for (std::string line; std::getline(folders, line);) {
    if (!line.starts_with(kKey) || !line.ends_with('"')) continue;
    std::string folder = line.substr(kKey.size(), line.size() - kKey.size() - 1);
    if (folder.starts_with("$HOME")) folder.replace(0, 5, home);
    if (Exists(folder)) found.push_back(WideName(folder));
  }
  const std::string usual = home + "/Documents";
  if (Exists(usual)) found.push_back(WideName(usual));
  // Added without a look, so the list is empty only when no home is known.
  found.push_back(WideName(home));
  return found;
}

}  // namespace platform

using namespace platform;

HANDLE CreateFileW(LPCWSTR path, DWORD rights, DWORD, LPVOID, DWORD disposition, DWORD flags,
                   HANDLE) {
  const int disposition_flags = DispositionFlags(disposition);
  if (!path || disposition_flags < 0) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return INVALID_HANDLE_VALUE;
  }
  Access access = AccessFrom(rights);
  // Cutting a file takes the host's right to write.
  if (disposition_flags & O_TRUNC) access.write = true;

  // Pipes must not hold up whoever comes across them.
  const int host_flags = disposition_flags | O_CLOEXEC | O_NONBLOCK;
  // Most names have the host's very letters: looking first would walk their path twice.
  std::string host_path = HostName(path);
  // Only an existing file may be tried by the name as it stands. Creating that way could put a
  // second file beside one whose name differs in case, so the other dispositions go through
  // FindHostPath first.
  int descriptor =
      disposition == OPEN_EXISTING ? open(host_path.c_str(), host_flags | access.HostFlags()) : -1;
  if (descriptor < 0) {
    host_path = FindHostPath(host_path);
    descriptor = open(host_path.c_str(), host_flags | access.HostFlags(), 0666);
  }
  // The host opens no folder for writing, so one that was asked for with that right is opened for
  // reading instead.
  if (descriptor < 0 && errno == EISDIR && disposition == OPEN_EXISTING) {
    descriptor = open(host_path.c_str(), host_flags | O_RDONLY);
  }
  if (descriptor < 0) {
    SetLastErrorFromErrno();
    return INVALID_HANDLE_VALUE;
  }
  struct stat status;
  // Folders are opened only for callers that pass this flag; without it, a file that cannot be
  // examined is refused too.
  if (!(flags & FILE_FLAG_BACKUP_SEMANTICS) &&
      (fstat(descriptor, &status) != 0 || S_ISDIR(status.st_mode))) {
    close(descriptor);
    SetLastError(ERROR_ACCESS_DENIED);
    return INVALID_HANDLE_VALUE;
  }
  return HandleOf(new FileObject(descriptor));
}

BOOL ReadFile(HANDLE handle, LPVOID buffer, DWORD size, DWORD* read_size, OVERLAPPED* overlapped) {
  *read_size = 0;
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  if (!file) return FALSE;
  return TransferAll(size, read_size, [&](size_t done, size_t count) {
    uint8_t* to = static_cast<uint8_t*>(buffer) + done;
    // With an offset given, the file's own position stays unmoved, and each further part has to
    // add what was done; without one, read advances the position itself.
    return overlapped ? pread(file->descriptor(), to, count, OffsetOf(*overlapped) + done)
                      : read(file->descriptor(), to, count);
  });
}

BOOL WriteFile(HANDLE handle, LPCVOID buffer, DWORD size, DWORD* written, OVERLAPPED* overlapped) {
  *written = 0;
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  if (!file) return FALSE;
  return TransferAll(size, written, [&](size_t done, size_t count) {
    const uint8_t* from = static_cast<const uint8_t*>(buffer) + done;
    return overlapped ? pwrite(file->descriptor(), from, count, OffsetOf(*overlapped) + done)
                      : write(file->descriptor(), from, count);
  });
}

BOOL SetFilePointerEx(HANDLE handle, LARGE_INTEGER distance, LARGE_INTEGER* position,
                      DWORD origin) {
  static_assert(FILE_BEGIN == SEEK_SET && FILE_CURRENT == SEEK_CUR && FILE_END == SEEK_END);
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  if (!file) return FALSE;
  const off_t result = lseek(file->descriptor(), distance.QuadPart, static_cast<int>(origin));
  if (!CheckHostCall(result >= 0)) return FALSE;
  if (position) position->QuadPart = result;
  return TRUE;
}

BOOL SetEndOfFile(HANDLE handle) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  // A seek by 0 tells the position without moving it. The file is cut there, or grows with zeros
  // when the position lies past the end.
  return file &&
         CheckHostCall(ftruncate(file->descriptor(), lseek(file->descriptor(), 0, SEEK_CUR)) == 0);
}

BOOL GetFileSizeEx(HANDLE handle, LARGE_INTEGER* size) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  struct stat status;
  if (!file || !CheckHostCall(fstat(file->descriptor(), &status) == 0)) return FALSE;
  size->QuadPart = status.st_size;
  return TRUE;
}

BOOL FlushFileBuffers(HANDLE handle) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  return file && CheckHostCall(fsync(file->descriptor()) == 0);
}

BOOL LockFile(HANDLE handle, DWORD, DWORD, DWORD, DWORD) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  if (!file) return FALSE;
  // Locks the whole file, whatever range was asked for, and does not wait. Of the errors that
  // flock can give, only a lock held through another opening of the file makes the call fail.
  const bool is_taken = flock(file->descriptor(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  if (is_taken) SetLastError(ERROR_SHARING_VIOLATION);
  return !is_taken;
}

BOOL GetFileAttributesExW(LPCWSTR path, GET_FILEEX_INFO_LEVELS, LPVOID data) {
  auto* const attributes = static_cast<WIN32_FILE_ATTRIBUTE_DATA*>(data);
  const std::string name = HostName(path);
  return CheckHostCall(
      FillAttributes(AT_FDCWD, name.c_str(), attributes) ||
      (errno == ENOENT && FillAttributes(AT_FDCWD, FindHostPath(name).c_str(), attributes)));
}

BOOL GetFileInformationByHandle(HANDLE handle, BY_HANDLE_FILE_INFORMATION* information) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  return file && CheckHostCall(FillAttributes(file->descriptor(), "", information, AT_EMPTY_PATH));
}

HANDLE FindFirstFileW(LPCWSTR pattern, WIN32_FIND_DATAW* data) {
  std::string path = HostName(pattern);
  if (path != "*" && !path.ends_with("/*")) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return INVALID_HANDLE_VALUE;
  }
  path.pop_back();
  Folder folder(opendir(path.empty() ? "." : FindHostPath(path).c_str()));
  if (!folder) {
    SetLastErrorFromErrno();
    return INVALID_HANDLE_VALUE;
  }
  // An empty folder fails here with ERROR_NO_MORE_FILES, as its entries for itself and its parent
  // are skipped; the folder closes on return.
  if (!ReadNextEntry(folder.get(), data)) return INVALID_HANDLE_VALUE;
  return HandleOf(new FolderSearch(std::move(folder)));
}

BOOL FindNextFileW(HANDLE handle, WIN32_FIND_DATAW* data) {
  const FolderSearch* search = ObjectFromHandle<FolderSearch>(handle);
  return search && ReadNextEntry(search->folder(), data);
}

BOOL FindClose(HANDLE search) {
  return ObjectFromHandle<FolderSearch>(search) && CloseHandle(search);
}

FILE* _wfopen(LPCWSTR path, LPCWSTR mode) {
  return fopen(FindHostPath(path).c_str(), HostName(mode).c_str());
}

int _fseeki64(FILE* file, LONGLONG offset, int origin) { return fseeko(file, offset, origin); }
LONGLONG _ftelli64(FILE* file) { return ftello(file); }
int _fileno(FILE* file) { return fileno(file); }
int _chsize_s(int descriptor, LONGLONG size) { return ftruncate(descriptor, size) ? errno : 0; }

int _locking(int descriptor, int mode, long size) {
  // The range starts at the current position. All modes but unlocking wait for an exclusive lock,
  // which belongs to the opening and not to the process: two openings within one program shut each
  // other out. The zeroing matters, as the host wants a process id of 0 for such a lock.
  struct flock bytes = {};
  bytes.l_type = mode == _LK_UNLCK ? F_UNLCK : F_WRLCK;
  bytes.l_whence = SEEK_CUR;
  bytes.l_len = size;
  return fcntl(descriptor, F_OFD_SETLKW, &bytes);
}
