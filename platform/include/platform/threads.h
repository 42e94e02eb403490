// Host threads.
//
// Stopping them is safe, not immediate: platform/guest_code.h tells when it takes effect. Threads
// that were made otherwise can use everything here too.
#pragma once

#include "platform/handle.h"
#include "platform/types.h"

inline constexpr DWORD CREATE_SUSPENDED = 0x4;

inline constexpr int THREAD_PRIORITY_IDLE = -15;
inline constexpr int THREAD_PRIORITY_LOWEST = -2;
inline constexpr int THREAD_PRIORITY_BELOW_NORMAL = -1;
inline constexpr int THREAD_PRIORITY_NORMAL = 0;
inline constexpr int THREAD_PRIORITY_ABOVE_NORMAL = 1;
inline constexpr int THREAD_PRIORITY_HIGHEST = 2;
inline constexpr int THREAD_PRIORITY_TIME_CRITICAL = 15;
inline constexpr int THREAD_PRIORITY_ERROR_RETURN = 0x7FFFFFFF;

inline constexpr DWORD STILL_ACTIVE = 259;
inline constexpr DWORD TLS_OUT_OF_INDEXES = 0xFFFFFFFF;

using LPTHREAD_START_ROUTINE = DWORD (*)(LPVOID parameter);

// A stack size of 0 is the host's default. A thread that is ended before it has started still runs
// its routine, which can free its parameter: platform::IsEnding() tells it.
HANDLE CreateThread(LPVOID attributes, SIZE_T stack_size, LPTHREAD_START_ROUTINE routine,
                    LPVOID parameter, DWORD flags, LPDWORD thread_id);

// The calling thread and the process, whoever uses them.
HANDLE GetCurrentThread();
HANDLE GetCurrentProcess();

DWORD GetCurrentThreadId();
DWORD GetThreadId(HANDLE thread);
BOOL GetExitCodeThread(HANDLE thread, LPDWORD exit_code);

// Both answer the suspend count before, 0xFFFFFFFF on failure.
DWORD SuspendThread(HANDLE thread);
DWORD ResumeThread(HANDLE thread);
// Asks the thread to end and returns. The thread's object is signalled when it has ended.
BOOL TerminateThread(HANDLE thread, DWORD exit_code);

// Runs `routine` on the thread while it waits or sleeps alertably. Calls that are left when the
// thread ends run then, so that they can free their data: platform::IsEnding() tells them.
using PAPCFUNC = void (*)(ULONG_PTR data);
DWORD QueueUserAPC(PAPCFUNC routine, HANDLE thread, ULONG_PTR data);

// The priority reads back as set. Scheduling follows it where the host lets the process raise
// priorities, since it could not take back a lower one otherwise.
BOOL SetThreadPriority(HANDLE thread, int priority);
int GetThreadPriority(HANDLE thread);

struct GROUP_AFFINITY {
  ULONG_PTR Mask;
  WORD Group;
  WORD Reserved[3];
};

// Masks hold the first 64 processors.
DWORD_PTR SetThreadAffinityMask(HANDLE thread, DWORD_PTR mask);  // answers the mask before
BOOL GetThreadGroupAffinity(HANDLE thread, GROUP_AFFINITY* affinity);
BOOL GetProcessAffinityMask(HANDLE process, DWORD_PTR* process_mask, DWORD_PTR* system_mask);
BOOL SetProcessAffinityMask(HANDLE process, DWORD_PTR mask);

BOOL SwitchToThread();

// The name that debuggers and process lists show: 15 bytes of it.
HRESULT SetThreadDescription(HANDLE thread, LPCWSTR description);

DWORD TlsAlloc();
BOOL TlsFree(DWORD index);
LPVOID TlsGetValue(DWORD index);
BOOL TlsSetValue(DWORD index, LPVOID value);

using LPFIBER_START_ROUTINE = void (*)(LPVOID parameter);

LPVOID ConvertThreadToFiber(LPVOID parameter);
BOOL ConvertFiberToThread();
LPVOID CreateFiber(SIZE_T stack_size, LPFIBER_START_ROUTINE routine, LPVOID parameter);
void SwitchToFiber(LPVOID fiber);
void DeleteFiber(LPVOID fiber);
