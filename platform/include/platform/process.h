// The process as the host schedules it.
//
// The library "winmm" has timeBeginPeriod and timeEndPeriod, which take a period in milliseconds.
#pragma once

#include "platform/types.h"

inline constexpr DWORD HIGH_PRIORITY_CLASS = 0x80;

DWORD GetCurrentProcessId();

// Fails where the host does not let the process raise its priority.
BOOL SetPriorityClass(HANDLE process, DWORD priority_class);

// Of its members, those that anybody reads. In bytes.
struct PROCESS_MEMORY_COUNTERS_EX {
  SIZE_T WorkingSetSize;
  SIZE_T PrivateUsage;
};

// Of this process only.
BOOL GetProcessMemoryInfo(HANDLE process, PROCESS_MEMORY_COUNTERS_EX* counters, DWORD size);

namespace platform {

bool IsProcessRunning(DWORD process_id);

// Programs look for the computer's name in the environment, as COMPUTERNAME or HOSTNAME. Sets the
// first where there is neither. Called before there are other threads.
void ExportComputerName();

}  // namespace platform
