// The stack that a thread's signal handlers run on.
//
// Fault callbacks are ordinary host code and need room, and a guest may have used up its own stack.
#pragma once

namespace platform {

// Gives the calling thread one, once. Threads that wait, run guest code or were made by
// CreateThread have it anyway.
void EnsureSignalStack();

}  // namespace platform
