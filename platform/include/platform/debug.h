// What debuggers are told.
#pragma once

#include "platform/types.h"

// Cheap enough for every log statement: it looks again once a second.
BOOL IsDebuggerPresent();

// A breakpoint. Without a debugger it ends the process.
void DebugBreak();

// Shown by the debugger. Nobody sees it without one.
void OutputDebugStringA(LPCSTR text);
