// A host that has no room for one more change of protection.
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>

#include "zub/core/host_memory.h"

namespace zub::test {

inline size_t CountHostMappings() {
  std::ifstream maps("/proc/self/maps");
  return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
}

// Uses up the mappings that the host allows a process, for good. False when the host allows
// millions of them.
inline bool ExhaustHostMappings() {
  using namespace memory;
  constexpr size_t kPage = 0x1000;
  constexpr size_t kPages = 0x20000;
  auto* const filler = static_cast<uint8_t*>(HostAllocate(
      nullptr, kPages * kPage, AllocationKind::kReserveCommit, PageAccess::kReadWrite));
  for (size_t page = 1; page < kPages; page += 2) {
    if (!HostProtect(filler + page * kPage, kPage, PageAccess::kRead)) return true;
  }
  return false;
}

}  // namespace zub::test
