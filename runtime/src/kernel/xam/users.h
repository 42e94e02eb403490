// How the guest names users. One is signed in.
#pragma once

#include <cstdint>

#include "zub/system/kernel_state.h"
#include "zub/system/user_profile.h"

namespace zub::kernel::xam {

inline constexpr uint32_t kSignedInUser = 0;
inline constexpr uint32_t kUserCount = 4;
inline constexpr uint32_t kNoUser = 0xFE;
inline constexpr uint32_t kAnyUser = 0xFF;

inline system::xam::UserProfile& Profile() {
  return *system::KernelState::Shared()->user_profile();
}

}  // namespace zub::kernel::xam
