// What the system library's network exports share.
#pragma once

#include <cstdint>

namespace zub::kernel::xam {

// The System Link session whose key the title has registered; 0 while there is none.
uint64_t CurrentSystemLinkSessionId();

// A handle that names no event is ignored.
void SignalEventByHandle(uint32_t handle);

}  // namespace zub::kernel::xam
