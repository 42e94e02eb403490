// Objects that threads wait for, and the waits.
//
// Timeouts are milliseconds of the monotonic clock. A thread that has been asked to end waits no
// more: all waits answer WAIT_FAILED at once, with ERROR_CANCELLED as the last error.
//
// Objects belong to this process and have no names.
#pragma once

#include "platform/handle.h"
#include "platform/types.h"

inline constexpr DWORD WAIT_OBJECT_0 = 0;
inline constexpr DWORD WAIT_ABANDONED = 0x80;
inline constexpr DWORD WAIT_ABANDONED_0 = 0x80;
inline constexpr DWORD WAIT_IO_COMPLETION = 0xC0;  // queued calls have run instead
inline constexpr DWORD WAIT_TIMEOUT = 0x102;
inline constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;

inline constexpr DWORD MAXIMUM_WAIT_OBJECTS = 64;

HANDLE CreateEventW(LPVOID attributes, BOOL manual_reset, BOOL initial_state, LPCWSTR name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);
// Releases the threads that wait at this moment, an auto-reset event one of them.
BOOL PulseEvent(HANDLE event);

HANDLE CreateSemaphoreW(LPVOID attributes, LONG initial_count, LONG maximum_count, LPCWSTR name);
// All or nothing: a release past the maximum changes nothing.
BOOL ReleaseSemaphore(HANDLE semaphore, LONG count, LONG* previous_count);

// Recursive. When its owner ends, the next thread that gets it is told so by WAIT_ABANDONED.
HANDLE CreateMutexW(LPVOID attributes, BOOL initial_owner, LPCWSTR name);
BOOL ReleaseMutex(HANDLE mutex);

using PTIMERAPCROUTINE = void (*)(LPVOID argument, DWORD time_low, DWORD time_high);

HANDLE CreateWaitableTimerW(LPVOID attributes, BOOL manual_reset, LPCWSTR name);
// Due times are intervals of 100 ns: negative ones count from now, positive ones are system times.
// The period is in milliseconds, 0 for none. The routine is queued to the calling thread at each
// expiry, unless its last call is still waiting there. `resume` has no effect.
BOOL SetWaitableTimer(HANDLE timer, const LARGE_INTEGER* due_time, LONG period,
                      PTIMERAPCROUTINE routine, LPVOID argument, BOOL resume);
// Takes back a call that has not run yet, and leaves the timer's signal as it is.
BOOL CancelWaitableTimer(HANDLE timer);

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds);
DWORD WaitForSingleObjectEx(HANDLE object, DWORD milliseconds, BOOL alertable);
DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL wait_all, DWORD milliseconds);
DWORD WaitForMultipleObjectsEx(DWORD count, const HANDLE* objects, BOOL wait_all,
                               DWORD milliseconds, BOOL alertable);
// No other thread sees the one object signalled before this one waits for the other.
DWORD SignalObjectAndWait(HANDLE signal, HANDLE wait, DWORD milliseconds, BOOL alertable);

void Sleep(DWORD milliseconds);
DWORD SleepEx(DWORD milliseconds, BOOL alertable);

namespace platform {

// Whether a wait for the object would succeed at once. Takes nothing from it.
bool IsSignaled(HANDLE object);

}  // namespace platform
