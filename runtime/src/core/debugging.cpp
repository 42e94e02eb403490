/*
 * Wraps the platform's debugger calls; Break does nothing unless a debugger is attached.
 */
#include "zub/core/debugging.h"

#include "platform/debug.h"

namespace zub::debugging {

bool IsDebuggerAttached() { return IsDebuggerPresent(); }

void Break() {
  if (IsDebuggerAttached()) DebugBreak();
}

void DebugPrint(const char* text) { OutputDebugStringA(text); }

}  // namespace zub::debugging
