// The title may bring a renderer of its own, which then has the window to itself. The guest's
// packets are still executed, but their pictures are not shown.
#pragma once

#include <atomic>

#include "zub/core/flags.h"

namespace zub::title {

inline bool OwnsWindow() { return cvar::GetFlagBool("qx4_d3d9"); }

// Whether that renderer stores resolved pictures in guest memory too.
inline bool WritesResolvesBack() { return cvar::GetFlagBool("qx4_d3d9_resolve_writeback"); }

// Waits until that renderer has read what it has been told to draw by now. Packets do so before
// they tell the guest anything, since the guest may then write over it.
inline std::atomic<void (*)()> await_native_draws{[] {}};

}  // namespace zub::title
