/*
 * Turns host errors into guest statuses. Failures known by a `std::error_code` take a detour
 * through the thread's last error, so that one switch serves both kinds.
 */
#include "host_status.h"

#include "platform/error.h"

namespace zub::filesystem {

X_STATUS StatusFromLastError() {
  switch (GetLastError()) {
    case ERROR_FILE_NOT_FOUND:
      return X_STATUS_NO_SUCH_FILE;
    case ERROR_PATH_NOT_FOUND:
      return X_STATUS_OBJECT_PATH_NOT_FOUND;
    case ERROR_ACCESS_DENIED:
      return X_STATUS_ACCESS_DENIED;
    case ERROR_ALREADY_EXISTS:
      return X_STATUS_OBJECT_NAME_COLLISION;
    case ERROR_DIR_NOT_EMPTY:
      return X_STATUS_DIRECTORY_NOT_EMPTY;
    case ERROR_DISK_FULL:
      return X_STATUS_DISK_FULL;
    case ERROR_NOACCESS:
      return X_STATUS_ACCESS_VIOLATION;
    case ERROR_FILENAME_EXCED_RANGE:
    case ERROR_INVALID_PARAMETER:
      return X_STATUS_INVALID_PARAMETER;
  }
  // Any host error without a case above ends here, so a caller cannot tell such errors apart.
  return X_STATUS_UNSUCCESSFUL;
}

X_STATUS StatusFrom(const std::error_code& error) {
  if (!error) return X_STATUS_SUCCESS;
  // Only the number is passed on, not its category, and `errno` is overwritten.
  errno = error.value();
  platform::SetLastErrorFromErrno();
  return StatusFromLastError();
}

}  // namespace zub::filesystem
