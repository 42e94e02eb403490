// What the system library tells the title's listeners.
#pragma once

#include <cstdint>

namespace zub::kernel::xam {

inline constexpr uint32_t XN_SYS_UI = 9;               // 1 when it comes up, 0 when it has gone
inline constexpr uint32_t XN_SYS_SIGNIN_CHANGED = 10;  // a bit for each user that is signed in
inline constexpr uint32_t XN_XMP_STATE_CHANGED = 0x0A000001;
inline constexpr uint32_t XN_XMP_BEHAVIOR_CHANGED = 0x0A000002;    // 1 when a playlist begins
inline constexpr uint32_t XN_XMP_CONTROLLER_CHANGED = 0x0A000003;  // 1 when it is the system

}  // namespace zub::kernel::xam
