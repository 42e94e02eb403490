// The privileges of the process. This host grants none of them.
#pragma once

#include "platform/types.h"

inline constexpr DWORD TOKEN_ADJUST_PRIVILEGES = 0x20;
inline constexpr DWORD SE_PRIVILEGE_ENABLED = 2;

struct LUID_AND_ATTRIBUTES {
  LUID Luid;
  DWORD Attributes;
};

struct TOKEN_PRIVILEGES {
  DWORD PrivilegeCount;
  LUID_AND_ATTRIBUTES Privileges[1];
};

BOOL LookupPrivilegeValueA(LPCSTR system_name, LPCSTR name, LUID* luid);
// CloseHandle takes the token.
BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token);
// Succeeds, with ERROR_NOT_ALL_ASSIGNED as the last error.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disable_all, TOKEN_PRIVILEGES* new_state,
                           DWORD previous_size, TOKEN_PRIVILEGES* previous_state,
                           DWORD* returned_size);
