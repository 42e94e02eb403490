/*
 * Reserves, commits, protects and maps memory of the host in terms of the runtime's PageAccess.
 * The table kAccesses ties an access to its page protection and its view access, and serves the
 * translations in both directions as well as the mapping of views. Callers pair the calls:
 * HostAllocate with HostRelease, CreateHostFileMapping with CloseHostFileMapping, and
 * MapHostFileView with UnmapHostFileView.
 */
#include "zub/core/host_memory.h"

#include <string>

#include "platform/handle.h"
#include "platform/memory.h"
#include "zub/core/bits.h"
#include "zub/core/flags.h"

ZUB_FLAG_BOOL(writable_executable_memory, true, "Memory", "Allow executable memory to be writable")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::memory {
namespace {

const SYSTEM_INFO& SystemInfo() {
  // The host is asked once, on first use, and later calls share the answer.
  static const SYSTEM_INFO info = [] {
    SYSTEM_INFO result;
    GetSystemInfo(&result);
    return result;
  }();
  return info;
}

constexpr struct {
  PageAccess access;
  DWORD protection;
  DWORD view_access;
} kAccesses[] = {
    {PageAccess::kRead, PAGE_READONLY, FILE_MAP_READ},
    {PageAccess::kReadWrite, PAGE_READWRITE, FILE_MAP_ALL_ACCESS},
    {PageAccess::kExecuteRead, PAGE_EXECUTE_READ, FILE_MAP_READ | FILE_MAP_EXECUTE},
    {PageAccess::kExecuteReadWrite, PAGE_EXECUTE_READWRITE, FILE_MAP_ALL_ACCESS | FILE_MAP_EXECUTE},
};

DWORD ToProtection(PageAccess access) {
  for (const auto& row : kAccesses) {
    if (row.access == access) return row.protection;
  }
  // kNone has no row in the table and ends up here.
  return PAGE_NOACCESS;
}

// Compares the whole value, so a protection with a modifier such as PAGE_GUARD matches no row and
// reads as kNone.
PageAccess FromProtection(DWORD protection) {
  for (const auto& row : kAccesses) {
    if (row.protection == protection) return row.access;
  }
  return PageAccess::kNone;
}

}  // namespace

size_t HostPageSize() { return SystemInfo().dwPageSize; }
size_t HostAllocationGranularity() { return SystemInfo().dwAllocationGranularity; }

void* HostAllocate(void* base, size_t size, AllocationKind kind, PageAccess access) {
  DWORD type = 0;
  switch (kind) {
    case AllocationKind::kReserve:
      type = MEM_RESERVE;
      break;
    case AllocationKind::kCommit:
      type = MEM_COMMIT;
      break;
    case AllocationKind::kReserveCommit:
      type = MEM_RESERVE | MEM_COMMIT;
      break;
  }
  return VirtualAlloc(base, size, type, ToProtection(access));
}

bool HostRelease(void* base, size_t size, DeallocationKind kind) {
  switch (kind) {
    case DeallocationKind::kRelease:
      // MEM_RELEASE demands a size of 0 and the base of the reservation, and frees it whole.
      // Decommitting below keeps the addresses reserved.
      return VirtualFree(base, 0, MEM_RELEASE);
    case DeallocationKind::kDecommit:
      return VirtualFree(base, size, MEM_DECOMMIT);
  }
  return false;
}

bool HostProtect(void* base, size_t size, PageAccess access, PageAccess* old_access) {
  if (old_access) *old_access = PageAccess::kNone;
  // VirtualProtect fails without a place for the old protection, so one is supplied even when the
  // caller does not ask. It receives the protection of the first page only.
  DWORD old_protection;
  if (!VirtualProtect(base, size, ToProtection(access), &old_protection)) return false;
  if (old_access) *old_access = FromProtection(old_protection);
  return true;
}

// On failure access is kNone and region_size keeps its old value.
bool HostQueryAccess(const void* address, size_t* region_size, PageAccess* access) {
  *access = PageAccess::kNone;
  MEMORY_BASIC_INFORMATION info;
  if (!VirtualQuery(address, &info, sizeof(info))) return false;
  *region_size = info.RegionSize;
  *access = FromProtection(info.Protect);
  return true;
}

HANDLE CreateHostFileMapping(const std::filesystem::path& path, uint64_t size, PageAccess access,
                             bool commit) {
  // The path only names the mapping, which is backed by the paging file. While a mapping of that
  // name exists, another call with the same path opens it.
  const std::u16string name = u"Local\\" + path.u16string();
  const DWORD protection = ToProtection(access) | (commit ? SEC_COMMIT : SEC_RESERVE);
  const HANDLE mapping = CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, protection,
                                            HighHalf(size), LowHalf(size), name.c_str());
  // CreateFileMappingW reports failure with null, which callers of this function see as
  // INVALID_HANDLE_VALUE.
  return mapping ? mapping : INVALID_HANDLE_VALUE;
}

bool CloseHostFileMapping(HANDLE mapping) { return CloseHandle(mapping); }

void* MapHostFileView(HANDLE mapping, void* base, size_t size, PageAccess access,
                      uint64_t file_offset) {
  for (const auto& row : kAccesses) {
    if (row.access != access) continue;
    return MapViewOfFileEx(mapping, row.view_access, HighHalf(file_offset), LowHalf(file_offset),
                           size, base);
  }
  // Reached for an access without a row, such as kNone, before the host is asked for anything.
  return nullptr;
}

bool UnmapHostFileView(HANDLE, void* base, size_t) { return UnmapViewOfFile(base); }

}  // namespace zub::memory
