/*
 * Provides the thread calls on top of pthreads and the host's scheduler. Handles go through
 * ThreadFromHandle, so the pseudo handle works too, and one that names no thread gives the failure
 * value of the call. Suspending, resuming and ending are left to the Thread object. Priority and
 * affinity act on the host thread by its id, through IfRunning, because that id may belong to
 * another thread once this one has ended.
 */
#include "platform/threads.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/com.h"
#include "platform/names.h"
#include "platform/rounding.h"
#include "thread.h"

namespace platform {
namespace {

constexpr DWORD kMaskBits = 64;

// Pairs a thread priority with a host nice value, where a lower value means more processor time.
struct PriorityLevel {
  int priority;
  int nice;
};

constexpr PriorityLevel kPriorityLevels[] = {
    {THREAD_PRIORITY_IDLE, 19},          {THREAD_PRIORITY_LOWEST, 4},
    {THREAD_PRIORITY_BELOW_NORMAL, 2},   {THREAD_PRIORITY_NORMAL, 0},
    {THREAD_PRIORITY_ABOVE_NORMAL, -2},  {THREAD_PRIORITY_HIGHEST, -4},
    {THREAD_PRIORITY_TIME_CRITICAL, -10}};

// Tried out on the calling thread: limits, rights and containers all have a say in it.
bool MayRaisePriorities() {
  // Tried once, and the answer is kept. Lowering the nice value is the step that can be refused;
  // the second call puts the old value back.
  static const bool may = [] {
    const int before = getpriority(PRIO_PROCESS, 0);
    if (setpriority(PRIO_PROCESS, 0, before - 1) != 0) return false;
    return setpriority(PRIO_PROCESS, 0, before) == 0;
  }();
  return may;
}

DWORD_PTR MaskOf(const cpu_set_t& processors) {
  DWORD_PTR mask = 0;
  for (DWORD i = 0; i < kMaskBits; ++i) {
    // Processors 0 and 2 give the mask 5. Those from 64 on have no bit and are left out.
    if (CPU_ISSET(i, &processors)) mask |= DWORD_PTR{1} << i;
  }
  return mask;
}

bool GetAffinity(pid_t thread, DWORD_PTR* mask) {
  cpu_set_t processors;
  if (sched_getaffinity(thread, sizeof(processors), &processors) != 0) return false;
  *mask = MaskOf(processors);
  return true;
}

bool SetAffinity(pid_t thread, DWORD_PTR mask) {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  for (DWORD i = 0; i < kMaskBits; ++i) {
    // The shift binds tighter than the &, so a mask of 5 selects processors 0 and 2.
    if (mask >> i & 1) CPU_SET(i, &processors);
  }
  return sched_setaffinity(thread, sizeof(processors), &processors) == 0;
}

// The host tells another thread's id only as a part of its clock's. 0 when the thread has ended.
pid_t IdOf(pthread_t thread) {
  clockid_t clock;
  // The clock's id holds the inverted thread id above three low bits. For thread 5 it is -42:
  // shifted right by 3 that is -6, which inverts to 5.
  return pthread_getcpuclockid(thread, &clock) == 0 ? ~(clock >> 3) : 0;
}

DWORD_PTR SystemMask() {
  // Also turns a failed query, -1, into 1. The shift below thus stays between 0 and 63, as
  // shifting by 64 is undefined. With 8 processors it is 56, which leaves 0xFF.
  const long count = std::clamp(sysconf(_SC_NPROCESSORS_CONF), 1L, long{kMaskBits});
  return ~DWORD_PTR{0} >> (kMaskBits - count);
}

}  // namespace
}  // namespace platform

using namespace platform;

HANDLE CreateThread(LPVOID, SIZE_T stack_size, LPTHREAD_START_ROUTINE routine, LPVOID parameter,
                    DWORD flags, LPDWORD thread_id) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  if (stack_size != 0) {
    const SIZE_T page = sysconf(_SC_PAGESIZE);
    // A size below the minimum would be refused and leave the default in place. A size of 0 asks
    // for that default.
    const SIZE_T size = std::max<SIZE_T>(stack_size, PTHREAD_STACK_MIN);
    pthread_attr_setstacksize(&attributes, RoundUp(size, page));
  }

  auto* const thread = new Thread({routine, parameter}, flags & CREATE_SUSPENDED);
  thread->Retain();  // the thread's own reference
  pthread_t host_thread;
  const int error = pthread_create(&host_thread, &attributes, Thread::Run, thread);
  pthread_attr_destroy(&attributes);
  if (error != 0) {
    // Neither the handle nor the thread came to be, so both references are dropped, which deletes
    // the object.
    thread->Release();
    thread->Release();
    // pthread_create returns its error and does not set errno.
    errno = error;
    SetLastErrorFromErrno();
    return nullptr;
  }
  // The new thread sets its id in Begin, but perhaps not before the caller needs it below. This
  // must come before the detach, after which host_thread may no longer be valid.
  thread->SetId(IdOf(host_thread));
  pthread_detach(host_thread);
  if (thread_id) *thread_id = thread->id();
  return HandleOf(thread);
}

// Differs from INVALID_HANDLE_VALUE, and ObjectFromHandle refuses both, so only ThreadFromHandle
// gives it a meaning.
HANDLE GetCurrentThread() { return reinterpret_cast<HANDLE>(intptr_t{-2}); }
HANDLE GetCurrentProcess() { return INVALID_HANDLE_VALUE; }

DWORD GetCurrentThreadId() {
  // Asks the host once for each thread.
  static thread_local const DWORD id = gettid();
  return id;
}

DWORD GetThreadId(HANDLE handle) {
  const Thread* const thread = ThreadFromHandle(handle);
  return thread ? thread->id() : 0;
}

BOOL GetExitCodeThread(HANDLE handle, LPDWORD exit_code) {
  const Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return FALSE;
  *exit_code = thread->exit_code();
  return TRUE;
}

DWORD SuspendThread(HANDLE handle) {
  Thread* const thread = ThreadFromHandle(handle);
  return thread ? thread->Suspend() : MAXDWORD;
}

DWORD ResumeThread(HANDLE handle) {
  Thread* const thread = ThreadFromHandle(handle);
  return thread ? thread->Resume() : MAXDWORD;
}

BOOL TerminateThread(HANDLE handle, DWORD exit_code) {
  Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return FALSE;
  thread->Terminate(exit_code);
  return TRUE;
}

DWORD QueueUserAPC(PAPCFUNC routine, HANDLE handle, ULONG_PTR data) {
  Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return FALSE;
  // Declared before the lock, so it is destroyed only after the lock has been let go.
  WakeList wakes;
  WaitLock lock;
  if (thread->QueueCallLocked({routine, data}, wakes)) return TRUE;
  SetLastError(ERROR_GEN_FAILURE);
  return FALSE;
}

BOOL SetThreadPriority(HANDLE handle, int priority) {
  Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return FALSE;
  const auto* const level =
      std::find_if(std::begin(kPriorityLevels), std::end(kPriorityLevels),
                   [&](const PriorityLevel& candidate) { return candidate.priority == priority; });
  // Only the values in the table are accepted; others change nothing.
  if (level == std::end(kPriorityLevels)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  thread->priority = priority;
  // Without the right to lower nice values, a thread set to 19 could not come back to 0. The
  // host's value then stays as it is, and only the recorded priority changes.
  if (MayRaisePriorities()) {
    // With a thread's id the host changes that thread alone. A failure is not reported, as the
    // priority is already recorded.
    thread->IfRunning([&](pid_t id) { return setpriority(PRIO_PROCESS, id, level->nice) == 0; });
  }
  return TRUE;
}

int GetThreadPriority(HANDLE handle) {
  const Thread* const thread = ThreadFromHandle(handle);
  return thread ? thread->priority.load() : THREAD_PRIORITY_ERROR_RETURN;
}

DWORD_PTR SetThreadAffinityMask(HANDLE handle, DWORD_PTR mask) {
  const Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return 0;
  DWORD_PTR previous = 0;
  // The old mask is the result, so it is read first, and nothing is set if that fails. For an
  // ended thread IfRunning answers false with ESRCH in errno.
  const bool done = thread->IfRunning(
      [&](pid_t id) { return GetAffinity(id, &previous) && SetAffinity(id, mask); });
  return CheckHostCall(done) ? previous : 0;
}

BOOL GetThreadGroupAffinity(HANDLE handle, GROUP_AFFINITY* affinity) {
  const Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return FALSE;
  *affinity = {};
  return CheckHostCall(
      thread->IfRunning([&](pid_t id) { return GetAffinity(id, &affinity->Mask); }));
}

BOOL GetProcessAffinityMask(HANDLE, DWORD_PTR* process_mask, DWORD_PTR* system_mask) {
  *system_mask = SystemMask();
  // The process id is also the main thread's id, whose mask stands for the whole process.
  return CheckHostCall(GetAffinity(getpid(), process_mask));
}

// The host keeps a mask for each thread; new threads inherit it.
BOOL SetProcessAffinityMask(HANDLE, DWORD_PTR mask) {
  // Sets the main thread first, and its result alone decides whether the call fails. The loop then
  // reaches the threads that already run.
  if (!CheckHostCall(SetAffinity(getpid(), mask))) return FALSE;
  std::error_code error;
  // With `error`, a folder that can't be opened gives an empty loop instead of an exception.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", error)) {
    // One that has ended meanwhile is no failure.
    SetAffinity(std::stoi(thread.path().filename()), mask);
  }
  return TRUE;
}

BOOL SwitchToThread() { return sched_yield() == 0; }

HRESULT SetThreadDescription(HANDLE handle, LPCWSTR description) {
  // The host keeps 15 bytes and a terminating zero, and refuses no longer name here because it is
  // cut first.
  constexpr size_t kLongestName = 15;
  const Thread* const thread = ThreadFromHandle(handle);
  if (!thread) return E_FAIL;
  std::string name = HostName(description);
  if (name.size() > kLongestName) {
    // 14 ASCII letters and a two-byte character make 16 bytes. Byte 15 is the character's second
    // one, so the end moves back to 14 and the whole character goes.
    size_t end = kLongestName;
    while (end > 0 && (name[end] & 0xC0) == 0x80) --end;  // not inside a character
    name.resize(end);
  }
  std::ofstream file("/proc/self/task/" + std::to_string(thread->id()) + "/comm");
  file << name;
  // The name may sit in the stream's buffer until now, so only the flush shows whether the host
  // took it.
  return file.flush() ? S_OK : E_FAIL;
}
