// What the program tells a debugger, when there is one.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

namespace zub::debugging {

bool IsDebuggerAttached();

// Stops in the debugger; without one it returns at once.
void Break();

void DebugPrint(const char* text);

}  // namespace zub::debugging
