// The numbers by which titles know the message apps.
#pragma once

#include <cstdint>

namespace zub::kernel::xam::apps {

inline constexpr uint32_t kXmpAppId = 0xFA;
inline constexpr uint32_t kXgiAppId = 0xFB;
inline constexpr uint32_t kXLiveBaseAppId = 0xFC;
inline constexpr uint32_t kXamAppId = 0xFE;

}  // namespace zub::kernel::xam::apps
