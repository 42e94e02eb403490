// Host pages: reservation, commitment, protection, and views of a shared mapping.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>

#include "platform/types.h"

namespace zub::memory {

// Bits: 1 read, 2 write, 4 execute.
enum class PageAccess : uint8_t {
  kNone = 0,
  kRead = 1,
  kReadWrite = 3,
  kExecuteRead = 5,
  kExecuteReadWrite = 7,
};

enum class AllocationKind : uint32_t { kReserve = 1, kCommit = 2, kReserveCommit = 3 };
enum class DeallocationKind : uint32_t { kRelease = 1, kDecommit = 2 };

size_t HostPageSize();
size_t HostAllocationGranularity();

void* HostAllocate(void* base, size_t size, AllocationKind kind, PageAccess access);
bool HostRelease(void* base, size_t size, DeallocationKind kind);
bool HostProtect(void* base, size_t size, PageAccess access, PageAccess* old_access = nullptr);
bool HostQueryAccess(const void* address, size_t* region_size, PageAccess* access);

HANDLE CreateHostFileMapping(const std::filesystem::path& path, uint64_t size, PageAccess access,
                             bool commit);
bool CloseHostFileMapping(HANDLE mapping);
void* MapHostFileView(HANDLE mapping, void* base, size_t size, PageAccess access,
                      uint64_t file_offset);
bool UnmapHostFileView(HANDLE mapping, void* base, size_t size);

}  // namespace zub::memory
