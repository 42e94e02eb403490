// What the system library's network exports share.
#pragma once

#include <cstdint>

namespace zub::kernel::xam {

// The System Link session whose key the title has registered; 0 while there is none.
uint64_t CurrentSystemLinkSessionId();

// What a socket call answers when it fails. The reason becomes the guest thread's last error.
inline constexpr int32_t kSocketError = -1;
int32_t SocketError(uint32_t error);

// A handle that names no event is ignored.
void SignalEventByHandle(uint32_t handle);

}  // namespace zub::kernel::xam
