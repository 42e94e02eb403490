// Faults of the processor, offered to the process's handlers before they become fatal.
//
// Handlers run on the faulting thread, which counts as being in the host while they do. A fault
// that none of them handles goes on to whoever handled the signal before.
#pragma once

#include "platform/types.h"

inline constexpr DWORD EXCEPTION_ACCESS_VIOLATION = 0xC0000005;
inline constexpr DWORD EXCEPTION_IN_PAGE_ERROR = 0xC0000006;  // the page's bytes cannot be had
inline constexpr DWORD EXCEPTION_ILLEGAL_INSTRUCTION = 0xC000001D;

inline constexpr LONG EXCEPTION_CONTINUE_EXECUTION = -1;
inline constexpr LONG EXCEPTION_CONTINUE_SEARCH = 0;

struct EXCEPTION_RECORD {
  DWORD ExceptionCode;
  LPVOID ExceptionAddress;
  // Of access violations and page errors: 0 read, 1 write, 8 execute; then the address.
  ULONG_PTR ExceptionInformation[2];
};

struct alignas(16) M128A {
  ULONGLONG Low;
  LONGLONG High;
};

struct XMM_SAVE_AREA32 {
  M128A XmmRegisters[16];
};

// The faulting thread's registers. The general ones lie in the order of their encoding.
struct CONTEXT {
  DWORD EFlags;
  UINT64 Rax, Rcx, Rdx, Rbx, Rsp, Rbp, Rsi, Rdi;
  UINT64 R8, R9, R10, R11, R12, R13, R14, R15;
  UINT64 Rip;
  XMM_SAVE_AREA32 FltSave;
};

struct EXCEPTION_POINTERS {
  EXCEPTION_RECORD* ExceptionRecord;
  CONTEXT* ContextRecord;
};

// Answers EXCEPTION_CONTINUE_EXECUTION when the thread may go on with the registers in the record.
using PVECTORED_EXCEPTION_HANDLER = LONG (*)(EXCEPTION_POINTERS* exception);

// A handler that is added as `first` is asked before those that are there.
LPVOID AddVectoredExceptionHandler(ULONG first, PVECTORED_EXCEPTION_HANDLER handler);
ULONG RemoveVectoredExceptionHandler(LPVOID handle);
