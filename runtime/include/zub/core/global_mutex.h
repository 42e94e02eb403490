// The process-wide lock.
//
// It stands for the guest's disabled interrupts: recompiled code holds it between disabling and
// enabling them, and the kernel takes it around its own tables, so that a guest section keeps both
// other guest threads and the kernel out. docs/architecture.md has the order of the locks.
#pragma once

#include <mutex>

#include "platform/guest_code.h"

namespace zub {

using GlobalLock = std::unique_lock<platform::GuestMutex>;

platform::GuestMutex& GlobalMutex();

inline GlobalLock AcquireGlobalMutex() { return GlobalLock(GlobalMutex()); }

}  // namespace zub
