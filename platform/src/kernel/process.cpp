/*
 * Answers process calls with the host's own calls and /proc. The handle parameters are ignored,
 * and the memory figures are those of the calling process. Two timer functions that accept any
 * period are listed for a built-in module.
 */
#include "platform/process.h"

#include <limits.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fstream>

#include "platform/error.h"
#include "platform/modules.h"

DWORD GetCurrentProcessId() { return static_cast<DWORD>(getpid()); }

BOOL SetPriorityClass(HANDLE, DWORD priority_class) {
  const int nice = priority_class == HIGH_PRIORITY_CLASS ? -10 : 0;
  if (setpriority(PRIO_PROCESS, 0, nice) == 0) return TRUE;
  SetLastError(ERROR_ACCESS_DENIED);
  return FALSE;
}

BOOL GetProcessMemoryInfo(HANDLE, PROCESS_MEMORY_COUNTERS_EX* counters, DWORD) {
  std::ifstream pages("/proc/self/statm");
  SIZE_T total, resident, shared, code, libraries, data;
  // The fields have a fixed order, so the unused ones are read to get to `data`. They count pages:
  // 1000 pages of 4096 bytes are 4,096,000 bytes.
  if (!(pages >> total >> resident >> shared >> code >> libraries >> data)) {
    SetLastError(ERROR_ACCESS_DENIED);
    return FALSE;
  }
  const SIZE_T page_size = getpagesize();
  *counters = {.WorkingSetSize = resident * page_size, .PrivateUsage = data * page_size};
  return TRUE;
}

namespace platform {
namespace {

// This host's timers are finer than any period that can be asked for.
UINT AcceptTimerPeriod(UINT) { return 0; }

const ModuleFunction kTimerFunctions[] = {
    {"timeBeginPeriod", reinterpret_cast<FARPROC>(AcceptTimerPeriod)},
    {"timeEndPeriod", reinterpret_cast<FARPROC>(AcceptTimerPeriod)},
};
const BuiltInModule winmm("winmm", kTimerFunctions);

}  // namespace

bool IsProcessRunning(DWORD process_id) {
  const auto id = static_cast<pid_t>(process_id);
  // Signal 0 only tests for the process, and EPERM means that it exists under another user. Ids of
  // 0 or less would address process groups.
  return id > 0 && (kill(id, 0) == 0 || errno == EPERM);
}

void ExportComputerName() {
  if (std::getenv("HOSTNAME")) return;
  char name[HOST_NAME_MAX + 1] = {};
  // The last byte stays zero even if the name is cut off. An existing COMPUTERNAME is kept.
  if (gethostname(name, sizeof(name) - 1) == 0) setenv("COMPUTERNAME", name, 0);
}

}  // namespace platform
