#include "platform/privileges.h"

#include "platform/error.h"
#include "platform/synchronization.h"

BOOL LookupPrivilegeValueA(LPCSTR, LPCSTR, LUID* luid) {
  *luid = {};
  return TRUE;
}

// A token without privileges has no state: any object that can be closed stands for it.
BOOL OpenProcessToken(HANDLE, DWORD, HANDLE* token) {
  *token = CreateEventW(nullptr, TRUE, FALSE, nullptr);
  return *token != nullptr;
}

BOOL AdjustTokenPrivileges(HANDLE, BOOL, TOKEN_PRIVILEGES*, DWORD, TOKEN_PRIVILEGES*, DWORD*) {
  SetLastError(ERROR_NOT_ALL_ASSIGNED);
  return TRUE;
}
