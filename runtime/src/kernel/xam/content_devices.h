// A hard disk, which has all content packages, and a drive for discs.
#pragma once

#include <cstdint>
#include <string_view>

namespace zub::kernel::xam {

struct ContentDeviceInfo {
  uint32_t id;
  uint32_t type;
  uint64_t total_bytes;
  uint64_t free_bytes;
  std::u16string_view name;
};

const ContentDeviceInfo* FindContentDevice(uint32_t id);

}  // namespace zub::kernel::xam
