// How the guest names users. One is signed in.
#pragma once

#include <cstdint>

namespace zub::kernel::xam {

inline constexpr uint32_t kSignedInUser = 0;
inline constexpr uint32_t kUserCount = 4;
inline constexpr uint32_t kAnyUser = 0xFF;

}  // namespace zub::kernel::xam
