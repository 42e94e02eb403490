/*
 * Keeps a last error code for each thread and fills it from the host's errno through a table.
 */
#include "platform/error.h"

#include <cerrno>

namespace {

thread_local constinit DWORD last_error = ERROR_SUCCESS;

struct ErrnoMeaning {
  int number;
  DWORD error;
};

// Several numbers share a code, so the way back is not unique: EACCES, EPERM, EROFS and EISDIR all
// become ERROR_ACCESS_DENIED.
constexpr ErrnoMeaning kErrnoMeanings[] = {
    {ENOENT, ERROR_FILE_NOT_FOUND},
    {ENOTDIR, ERROR_PATH_NOT_FOUND},
    {EMFILE, ERROR_TOO_MANY_OPEN_FILES},
    {ENFILE, ERROR_TOO_MANY_OPEN_FILES},
    {EACCES, ERROR_ACCESS_DENIED},
    {EPERM, ERROR_ACCESS_DENIED},
    {EROFS, ERROR_ACCESS_DENIED},
    {EISDIR, ERROR_ACCESS_DENIED},
    {EBADF, ERROR_INVALID_HANDLE},
    {ESRCH, ERROR_INVALID_HANDLE},
    {ENOMEM, ERROR_NOT_ENOUGH_MEMORY},
    {EAGAIN, ERROR_NOT_ENOUGH_MEMORY},
    {EBUSY, ERROR_SHARING_VIOLATION},
    {ETXTBSY, ERROR_SHARING_VIOLATION},
    {ENOSYS, ERROR_NOT_SUPPORTED},
    {EOPNOTSUPP, ERROR_NOT_SUPPORTED},
    {EINVAL, ERROR_INVALID_PARAMETER},
    {ENOSPC, ERROR_DISK_FULL},
    {EDQUOT, ERROR_DISK_FULL},
    {EFBIG, ERROR_DISK_FULL},
    {ENOTEMPTY, ERROR_DIR_NOT_EMPTY},
    {EEXIST, ERROR_ALREADY_EXISTS},
    {ENAMETOOLONG, ERROR_FILENAME_EXCED_RANGE},
    {EFAULT, ERROR_NOACCESS},
};

// A number that the table lacks, such as EIO, becomes ERROR_GEN_FAILURE.
DWORD ErrorFromErrno(int number) {
  for (const ErrnoMeaning& meaning : kErrnoMeanings) {
    if (meaning.number == number) return meaning.error;
  }
  return ERROR_GEN_FAILURE;
}

}  // namespace

DWORD GetLastError() { return last_error; }

void SetLastError(DWORD code) { last_error = code; }

namespace platform {

// Call it right after the host call that failed, since the next one may overwrite errno.
void SetLastErrorFromErrno() { SetLastError(ErrorFromErrno(errno)); }

}  // namespace platform
