/*
 * Builds the guest's address space in host memory and sorts addresses, allocations and faults to
 * the heaps that own them. Initialize maps one file several times behind a common base, so that a
 * guest address is an offset from virtual_membase_, apart from a shift in the top view, and
 * several guest ranges show the same physical bytes. Watches on physical memory close pages in the
 * three physical views; a guest write there faults, and AccessViolationCallback has it reported
 * and the page opened again. The global mutex guards this exchange, while function_table_mutex_
 * guards the list of function tables.
 */
#include "zub/memory/memory.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "zub/core/clock.h"
#include "zub/core/host_memory.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"

ZUB_FLAG_BOOL(protect_zero, true, "Memory", "Protect the zero page from reads and writes")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::memory {
namespace {

constexpr uint64_t kPhysicalOffset = 0x100000000;  // in the mapping and from the membase on
constexpr uint64_t kMappingSize = kPhysicalOffset + kPhysicalSize - 1;

// Each view's place behind the membase, and what it shows of the mapping.
constexpr struct {
  uint64_t host_offset;
  uint32_t size;
  // Rows with one file_offset show the same bytes. The byte at physical 0x1000 lies behind the
  // membase at 0xA0001000, at 0xC0001000 and, in the last row, at 0x100001000; 0x80000000 and
  // 0x90000000 share theirs as well.
  uint64_t file_offset;
} kViews[] = {
    {0x00000000, 0x40000000, 0x00000000},
    {0x40000000, 0x3F000000, 0x40000000},
    {0x7F000000, 0x01000000, kPhysicalOffset},  // device registers
    {0x80000000, 0x10000000, 0x80000000},
    {0x90000000, 0x10000000, 0x80000000},
    {0xA0000000, kPhysicalSize, kPhysicalOffset},
    {0xC0000000, kPhysicalSize, kPhysicalOffset},
    {kTopViewBase, kPhysicalSize, kPhysicalOffset},
    {kPhysicalOffset, kPhysicalSize, kPhysicalOffset},
};

Memory* active_memory = nullptr;

// The protection in force of a page that the guest may write, or could write when it was allocated.
std::optional<uint32_t> WritableProtect(BaseHeap& heap, uint32_t address) {
  constexpr uint32_t kWritable = kMemoryProtectWrite | kMemoryProtectWriteCombine;
  HeapRegionInfo page;
  if (!heap.QueryRegionInfo(address, &page)) return std::nullopt;
  const bool was_writable =
      (page.state & kMemoryAllocationCommit) && (page.allocation_protect & kWritable);
  if (!was_writable && !(page.protect & kWritable)) return std::nullopt;
  return page.protect;
}

}  // namespace

Memory::Memory()
    : system_page_size_(static_cast<uint32_t>(HostPageSize())),
      system_allocation_granularity_(static_cast<uint32_t>(HostAllocationGranularity())) {
  active_memory = this;
}

Memory::~Memory() {
  active_memory = nullptr;
  // The handler goes first, as its callbacks use the heaps and views. The heaps give back their
  // regions while the views are still mapped.
  mmio_handler_.reset();
  for (BaseHeap* heap : std::initializer_list<BaseHeap*>{
           &heaps_.v00000000, &heaps_.v40000000, &heaps_.v80000000, &heaps_.v90000000,
           &heaps_.vA0000000, &heaps_.vC0000000, &heaps_.vE0000000, &heaps_.physical}) {
    heap->FreeAllRegions();
  }
  if (mapping_ == INVALID_HANDLE_VALUE) return;
  UnmapViews();
  CloseHostFileMapping(mapping_);
}

Memory* Memory::Active() { return active_memory; }

bool Memory::Initialize() {
  file_name_ = fmt::format("yarvik_memory_{}", GuestClock::ReadHostTicks());
  mapping_ = CreateHostFileMapping(file_name_, kMappingSize, PageAccess::kReadWrite, false);
  if (mapping_ == INVALID_HANDLE_VALUE) {
    ZUB_ERROR(Sys, "Unable to reserve the 4gb guest address space.");
    return false;
  }
  // Tries 0x100000000, 0x200000000 and so on, doubling each time, until all views fit. Such a base
  // has 32 zero bits at its end, so with base 0x200000000 the guest address 0x80001234 is host
  // address 0x280001234.
  for (int shift = 0; shift < 32 && !mapping_base_; ++shift) {
    const uint64_t base = uint64_t{0x100000000} << shift;
    if (MapViews(reinterpret_cast<uint8_t*>(base))) mapping_base_ = base;
  }
  if (!mapping_base_) {
    ZUB_ERROR(Sys, "Unable to find a continuous block in the 64bit address space.");
    return false;
  }
  virtual_membase_ = reinterpret_cast<uint8_t*>(mapping_base_);
  physical_membase_ = virtual_membase_ + kPhysicalOffset;

  const auto initialize = [this](VirtualHeap& heap, HeapType type, uint32_t base, uint32_t size,
                                 uint32_t page_size) {
    heap.Initialize(this, virtual_membase_, type, base, size, page_size, 0);
  };
  // Bases and sizes have to match kViews and the limits in HeapForAddress. The two image heaps lie
  // over the same bytes, one with pages of 0x10000 and one with pages of 0x1000.
  initialize(heaps_.v00000000, HeapType::kVirtual, 0x00000000, 0x40000000, 0x1000);
  initialize(heaps_.v40000000, HeapType::kVirtual, 0x40000000, 0x3F000000, 0x10000);
  initialize(heaps_.v80000000, HeapType::kImage, 0x80000000, 0x10000000, 0x10000);
  initialize(heaps_.v90000000, HeapType::kImage, 0x90000000, 0x10000000, 0x1000);
  heaps_.physical.Initialize(this, physical_membase_, HeapType::kPhysical, 0, kPhysicalSize, 0x1000,
                             0);
  const auto initialize_view = [this](PhysicalHeap& heap, uint32_t base, uint32_t size,
                                      uint32_t page_size) {
    heap.Initialize(this, virtual_membase_, HeapType::kPhysical, base, size, page_size,
                    &heaps_.physical);
  };
  initialize_view(heaps_.vA0000000, 0xA0000000, kPhysicalSize, 0x10000);
  initialize_view(heaps_.vC0000000, 0xC0000000, kPhysicalSize, 0x1000000);
  initialize_view(heaps_.vE0000000, kTopViewBase, 0x1FD00000, 0x1000);

  HostAllocate(physical_membase_, kPhysicalSize, AllocationKind::kCommit, PageAccess::kReadWrite);

  // What the console's system keeps for itself.
  heaps_.v00000000.AllocFixed(0, 0x10000, 0x10000, kMemoryAllocationReserveCommit,
                              FLAGS(protect_zero) ? kMemoryProtectNone : kMemoryProtectReadWrite);
  heaps_.physical.AllocFixed(0x1FFF0000, 0x10000, 0x10000, kMemoryAllocationReserve,
                             kMemoryProtectNone);
  heaps_.vC0000000.AllocFixed(0xC0000000, 0x01000000, 32, kMemoryAllocationReserveCommit,
                              kMemoryProtectReadWrite);

  mmio_handler_ = runtime::MMIOHandler::Install(
      virtual_membase_, physical_membase_, physical_membase_ + kPhysicalSize - 1,
      [](const void* memory, const void* host_address) {
        return static_cast<const Memory*>(memory)->GuestAddressOf(host_address);
      },
      this, AccessViolationCallback, this);
  if (!mmio_handler_) {
    ZUB_ERROR(Sys, "Unable to install MMIO handlers");
    return false;
  }
  ZUB_DEBUG(Sys, "Installed MMIO handler for physical address translation");

  uint32_t system_block;
  heaps_.vA0000000.Alloc(0x340000, 0x10000, kMemoryAllocationReserve, kMemoryProtectNone, false,
                         &system_block);
  // The first allocation in this heap, from the bottom up, so it begins at 0x80000000. It has to
  // be committed before the mark is written into it at 0x8000001C.
  heaps_.v80000000.Alloc(0x40000, 0x1000, kMemoryAllocationCommit, kMemoryProtectReadWrite, false,
                         &system_block);
  constexpr uint32_t kSystemMark = 0x383F6E2A;  // in host byte order
  std::memcpy(TranslateVirtual(0x8000001C), &kSystemMark, sizeof(kSystemMark));
  return true;
}

bool Memory::MapViews(uint8_t* base) {
  for (size_t i = 0; i < std::size(kViews); ++i) {
    const auto& view = kViews[i];
    views_[i] = static_cast<uint8_t*>(MapHostFileView(mapping_, base + view.host_offset, view.size,
                                                      PageAccess::kReadWrite, view.file_offset));
    // A base serves only if every view fits. The views mapped so far are undone, so that the next
    // attempt starts with none.
    if (!views_[i]) {
      UnmapViews();
      return false;
    }
  }
  return true;
}

void Memory::UnmapViews() {
  for (size_t i = 0; i < std::size(kViews); ++i) {
    if (views_[i]) UnmapHostFileView(mapping_, views_[i], kViews[i].size);
    views_[i] = nullptr;
  }
}

// Takes back the shift between guest and host addresses in the top view. The subtraction is
// unsigned: offsets below the shifted view wrap to huge values and fail the comparison. With a
// shift of 0x1000, offset kTopViewBase + 0x1020 gives kTopViewBase + 0x20, and 0xA0001020 stays as
// it is.
uint32_t Memory::GuestAddressOf(const void* host_address) const {
  const uint64_t offset = static_cast<const uint8_t*>(host_address) - virtual_membase_;
  const uint64_t shift = heaps_.vE0000000.host_address_offset();
  const bool is_shifted = offset - shift - kTopViewBase < heaps_.vE0000000.heap_size();
  return static_cast<uint32_t>(is_shifted ? offset - shift : offset);
}

// UINT32_MAX stands for an address outside the three physical views. AccessViolationCallback goes
// by it, and AdmitWrite's cast to PhysicalHeap holds because HeapForAddress returns no other heap
// of that type.
uint32_t Memory::PhysicalAddressOf(uint32_t address) const {
  const BaseHeap* heap = const_cast<Memory*>(this)->HeapForAddress(address);
  if (!heap || heap->heap_type() != HeapType::kPhysical) return UINT32_MAX;
  return heap->PhysicalAddressOf(address);
}

// Null for the register range from 0x7F000000 to 0x7FFFFFFF and for addresses from 0xFFD00000 on,
// where the top heap ends. It never returns heaps_.physical, whose addresses overlap those of the
// low virtual heap.
BaseHeap* Memory::HeapForAddress(uint32_t address) {
  if (address < 0x40000000) return &heaps_.v00000000;
  if (address < 0x7F000000) return &heaps_.v40000000;
  if (address < 0x80000000) return nullptr;
  if (address < 0x90000000) return &heaps_.v80000000;
  if (address < 0xA0000000) return &heaps_.v90000000;
  if (address < 0xC0000000) return &heaps_.vA0000000;
  if (address < kTopViewBase) return &heaps_.vC0000000;
  if (address < 0xFFD00000) return &heaps_.vE0000000;
  return nullptr;
}

// Virtual ranges are judged by their own heap, which also refuses one that runs past its end.
// Physical ranges are judged by the pages of heaps_.physical, whichever view they come through,
// and must begin and end in the same view.
PageAccess Memory::AccessOfRange(uint32_t address, uint64_t length) {
  BaseHeap* const heap = HeapForAddress(address);
  const uint64_t end = address + length;
  if (!heap || !length || end > UINT32_MAX) return PageAccess::kNone;
  const auto last = static_cast<uint32_t>(end - 1);
  if (heap->heap_type() != HeapType::kPhysical) return heap->QueryRangeAccess(address, last);
  if (HeapForAddress(last) != heap) return PageAccess::kNone;
  return heaps_.physical.QueryRangeAccess(heap->PhysicalAddressOf(address),
                                          heap->PhysicalAddressOf(last));
}

// needed_access decides for physical ranges only; their pointer leads into the physical view,
// which watches do not close. Virtual ranges may cross from one virtual heap to the next, as their
// host addresses follow each other.
uint8_t* Memory::HostRange(uint32_t address, uint32_t length, PageAccess needed_access) {
  const uint64_t last = uint64_t{address} + length - 1;
  if (last >> 32) return nullptr;
  const auto last_address = static_cast<uint32_t>(last);
  BaseHeap* const heap = HeapForAddress(address);
  BaseHeap* const last_heap = HeapForAddress(last_address);
  if (!heap || !last_heap) return nullptr;
  const bool is_physical = heap->heap_type() == HeapType::kPhysical;
  if (is_physical != (last_heap->heap_type() == HeapType::kPhysical)) return nullptr;
  if (!is_physical) return TranslateVirtual(address);

  const auto needed = static_cast<uint8_t>(needed_access);
  if ((static_cast<uint8_t>(AccessOfRange(address, length)) & needed) != needed) return nullptr;
  return HostAddressOfPhysical(heap->PhysicalAddressOf(address));
}

// Physical requests up to 0x1000 go to the top view, up to 0x10000 to vA0000000 and larger ones to
// vC0000000. Virtual memory has two choices here, so 0x1001 already means v40000000.
BaseHeap* Memory::HeapForAllocation(bool physical, uint32_t page_size) {
  if (!physical) {
    if (page_size <= 0x1000) return &heaps_.v00000000;
    return &heaps_.v40000000;
  }
  if (page_size <= 0x1000) return &heaps_.vE0000000;
  if (page_size <= 0x10000) return &heaps_.vA0000000;
  return &heaps_.vC0000000;
}

void Memory::ZeroGuest(uint32_t address, uint32_t size) { FillGuest(address, size, 0); }

void Memory::FillGuest(uint32_t address, uint32_t size, uint8_t value) {
  std::memset(TranslateVirtual(address), value, size);
}

void Memory::CopyGuest(uint32_t destination, uint32_t source, uint32_t size) {
  std::memmove(TranslateVirtual(destination), TranslateVirtual(source), size);
}

// Looks at whole words only, from start in steps of 4: from 0x1000 to 0x100A two words are
// compared. They are compared as they lie in memory, so the caller's values need the byte order of
// the guest's memory. 0 means not found.
uint32_t Memory::SearchAligned(uint32_t start, uint32_t end, const uint32_t* values, size_t count) {
  if (count == 0 || start >= end) return 0;
  const auto* const first = TranslateVirtual<const uint32_t>(start);
  const auto* const last = first + (TranslateVirtual(end) - TranslateVirtual(start)) / 4;
  const auto* const found = std::search(first, last, values, values + count);
  return found == last ? 0 : GuestAddressOf(found);
}

// Returns 0 on failure, which is no address in either heap's search range, and otherwise
// read-write memory with its first size bytes cleared.
uint32_t Memory::AllocKernelMemory(uint32_t size, uint32_t alignment, uint32_t flags) {
  BaseHeap& heap =
      flags & kKernelMemoryPhysical ? static_cast<BaseHeap&>(heaps_.vE0000000) : heaps_.v00000000;
  uint32_t address;
  if (!heap.AllocForKernel(size, alignment, kMemoryAllocationReserveCommit, kMemoryProtectReadWrite,
                           false, &address)) {
    return 0;
  }
  ZeroGuest(address, size);
  return address;
}

void Memory::FreeKernelMemory(uint32_t address, uint32_t* out_region_size) {
  if (!address) return;
  if (BaseHeap* heap = HeapForAddress(address)) heap->Release(address, out_region_size);
}

bool Memory::AddVirtualMappedRange(uint32_t address, uint32_t mask, uint32_t size, void* context,
                                   runtime::MMIOReadCallback read,
                                   runtime::MMIOWriteCallback write) {
  // The pages are closed to every access, so each access to the range faults and can go to the
  // callbacks that RegisterRange is given.
  if (!HostAllocate(TranslateVirtual(address), size, AllocationKind::kCommit, PageAccess::kNone)) {
    ZUB_ERROR(Sys, "Unable to map range; commit/protect failed");
    return false;
  }
  return mmio_handler_->RegisterRange(address, mask, size, context, read, write);
}

runtime::MMIOMapping* Memory::LookupVirtualMappedRange(uint32_t address) {
  return mmio_handler_->LookupRange(address);
}

bool Memory::InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                                     uint32_t image_size) {
  const uint32_t table_address = image_base + image_size;
  const uint32_t table_size = runtime::FunctionTableSize(code_size);
  ZUB_DEBUG(Sys,
            "Initializing function table at {:08X}, size {:08X} for code {:08X}-{:08X} (+{:08X} "
            "thunk reserve)",
            table_address, table_size, code_base, code_base + code_size, runtime::kThunkReserve);
  // The table directly follows the image, so the image has to end on a multiple of the heap's
  // 0x10000-byte pages, or AllocFixed refuses the address.
  if (!heaps_.v80000000.AllocFixed(table_address, table_size, 0x10000,
                                   kMemoryAllocationReserveCommit, kMemoryProtectReadWrite)) {
    ZUB_ERROR(Sys, "Failed to allocate function table at {:08X}", table_address);
    return false;
  }
  ZeroGuest(table_address, table_size);
  // The table is listed only when its memory is ready, because SetFunctionTableEntry writes to any
  // table it finds in the list.
  std::lock_guard lock(function_table_mutex_);
  function_tables_.push_back({table_address, code_base, code_size, runtime::kThunkReserve});
  return true;
}

bool Memory::DestroyFunctionTable(uint32_t code_base) {
  FunctionTableRecord table;
  {
    std::lock_guard lock(function_table_mutex_);
    const auto found =
        std::ranges::find(function_tables_, code_base, &FunctionTableRecord::code_base);
    if (found == function_tables_.end()) return false;
    // The record leaves the list before the memory is released, so no later search can find a
    // table without memory. It is copied because erase invalidates the iterator.
    table = *found;
    function_tables_.erase(found);
  }
  ZUB_DEBUG(Sys, "Destroying function table at {:08X}, size {:08X} for code {:08X}-{:08X}",
            table.table_address, runtime::FunctionTableSize(table.code_size), table.code_base,
            table.code_base + table.code_size);
  heaps_.v80000000.Release(table.table_address);
  return true;
}

bool Memory::SetFunctionTableEntry(uint32_t guest_address, RecompiledFunction function) {
  uint32_t entry;
  {
    std::lock_guard lock(function_table_mutex_);
    const auto found = std::ranges::find_if(function_tables_, [&](const auto& table) {
      // Unsigned, so an address below code_base wraps to a huge distance and fails. The reserve
      // behind the code has entries, too.
      return guest_address - table.code_base < table.code_size + table.thunk_reserve;
    });
    if (found == function_tables_.end()) return false;
    // 4 bytes of code take 8 bytes of table: with code_base 0x82000000, function 0x82000010 has
    // its entry at table_address + 0x20.
    entry = found->table_address + (guest_address - found->code_base) * 2;
  }
  // Guest code reads entries while they are set.
  __atomic_store_n(TranslateVirtual<RecompiledFunction>(entry), function, __ATOMIC_RELEASE);
  return true;
}

bool Memory::HasFunctionTables() {
  std::lock_guard lock(function_table_mutex_);
  return !function_tables_.empty();
}

PhysicalWriteCallback* Memory::AddPhysicalWriteCallback(PhysicalWriteFunction function,
                                                        void* context) {
  const GlobalLock lock = AcquireGlobalMutex();
  return write_watches_.Add(function, context);
}

void Memory::RemovePhysicalWriteCallback(PhysicalWriteCallback* callback) {
  const GlobalLock lock = AcquireGlobalMutex();
  write_watches_.Remove(callback);
}

// Returns false if a view could not be closed. The range is then reported as written at once,
// since later writes through that view might pass unseen. ReportWrite takes the global mutex
// again, so it has to be one that its holder can lock twice.
bool Memory::WatchPhysicalRange(uint32_t physical_address, uint32_t length) {
  const PageRange pages = HostPagesOf(physical_address, length);
  const GlobalLock lock = AcquireGlobalMutex();
  if (write_watches_.AreWatched(pages)) return true;
  write_watches_.Watch(pages);
  bool complete = true;
  for (PhysicalHeap* view : {&heaps_.vA0000000, &heaps_.vC0000000, &heaps_.vE0000000}) {
    complete &= view->Close(pages);
  }
  if (!complete) ReportWrite(physical_address, length);
  return complete;
}

void Memory::ReportWrite(uint32_t physical_address, uint32_t length,
                         const PhysicalWriteCallback* except) {
  const PageRange pages = HostPagesOf(physical_address, length);
  // This test runs without the lock, so a write that touches no watch does not wait for the global
  // mutex.
  if (!write_watches_.MayTouch(pages)) return;
  const GlobalLock lock = AcquireGlobalMutex();
  write_watches_.Report(pages, except);
}

// The host pages that the range touches, as far as physical memory has them.
PageRange Memory::HostPagesOf(uint32_t physical_address, uint32_t length) const {
  if (length == 0 || physical_address >= kPhysicalSize) return {};
  // With host pages of 4096 bytes, 4 bytes at 0x1FFE touch pages 1 and 2, which gives {1, 2},
  // first page and count. The length is cut to the end of physical memory before the sum, which
  // thus cannot wrap.
  const uint32_t last = physical_address + std::min(length, kPhysicalSize - physical_address) - 1;
  const uint32_t first_page = physical_address / system_page_size_;
  return {first_page, last / system_page_size_ - first_page + 1};
}

// Returns true when the write can be tried again. Reads and addresses outside the physical views
// are not handled here. The lock arrives held and stays so through AdmitWrite and into
// RecoverStaleProtection, so watches cannot change in between.
bool Memory::AccessViolationCallback(GlobalLock lock, void* context, void* host_address,
                                     bool is_write) {
  Memory& memory = *static_cast<Memory*>(context);
  auto* const host_byte = static_cast<uint8_t*>(host_address);
  // The physical view itself is never watched.
  if (host_byte < memory.virtual_membase_ || host_byte >= memory.physical_membase_) return false;
  const uint32_t address = memory.GuestAddressOf(host_byte);
  if (!is_write || memory.PhysicalAddressOf(address) == UINT32_MAX) return false;
  return memory.AdmitWrite(address) ||
         memory.RecoverStaleProtection(std::move(lock), address, host_byte);
}

// A page that is closed may only lie beside a watched one. It is opened alone then, while the host
// has mappings for that; after that the write counts as one to the watched pages too.
bool Memory::AdmitWrite(uint32_t address) {
  constexpr uint32_t kMostPieces = 1024;
  auto& view = static_cast<PhysicalHeap&>(*HeapForAddress(address));
  const uint32_t page = view.PhysicalAddressOf(address) / system_page_size_;
  if (!view.IsClosed(page)) return false;
  const bool is_beside = !write_watches_.AreWatched({page, 1}) && view.CountPieces() < kMostPieces;
  // A watched page is reported before it is opened, so the watch hears of the write before it
  // takes place. Only the view that faulted is opened, and a write through another one faults on
  // its own.
  if (!view.Open(is_beside ? write_watches_.UnwatchedAround(page)
                           : write_watches_.ReportGuestWrite(page))) {
    // Opening a part takes one more mapping, and none was left. Opening everything takes none.
    ReportWrite(0, kPhysicalSize);
    view.Open(HostPagesOf(0, kPhysicalSize));
  }
  return true;
}

// A write that no watch explains. The guest may be allowed it all the same, when the host's page
// has kept the protection of an earlier use. No watch can have begun since: the lock was kept.
bool Memory::RecoverStaleProtection(GlobalLock lock, uint32_t address, uint8_t* host_address) {
  BaseHeap& view = *HeapForAddress(address);
  const uint32_t physical_address = PhysicalAddressOf(address);
  // The view's own entry is asked first, then the physical heap's entry for the same byte; one
  // that admits writes is enough.
  std::optional<uint32_t> protect = WritableProtect(view, address);
  if (!protect) protect = WritableProtect(heaps_.physical, physical_address);

  uint8_t* const host_page =
      host_address - reinterpret_cast<uintptr_t>(host_address) % system_page_size_;
  const bool recovered =
      protect && HostProtect(host_page, system_page_size_, PageAccess::kReadWrite);
  lock.unlock();
  if (recovered) {
    // A page recovers anew after each watch on it.
    static OncePerKey warned_pages(1000);
    if (warned_pages.Take(reinterpret_cast<uintptr_t>(host_page))) {
      ZUB_WARN(Sys,
               "Recovered stale physical page protection for guest {:08X} (host {:016X}, "
               "guest_protect {:08X})",
               address, reinterpret_cast<uintptr_t>(host_page), *protect);
    }
    return true;
  }
  uint32_t view_protect;
  uint32_t physical_protect;
  // QueryProtect stores 0 before its own checks, so both values are set for the message even if it
  // fails.
  view.QueryProtect(address, &view_protect);
  heaps_.physical.QueryProtect(physical_address, &physical_protect);
  ZUB_ERROR(Sys,
            "Unhandled guest physical write fault: guest={:08X} host={:016X} phys={:08X} "
            "guest_protect={:08X} physical_protect={:08X}",
            address, reinterpret_cast<uintptr_t>(host_address), physical_address, view_protect,
            physical_protect);
  return false;
}

// Adds to the caller's totals, which therefore have to start at 0. Three used pages of 0x10000
// bytes add 3 to used_pages, 48 to used_4k_units and 196608 to used_bytes.
void Memory::SumHeapUsage(std::span<BaseHeap* const> heaps, uint32_t* unreserved_pages,
                          uint32_t* used_pages, uint32_t* used_4k_units, uint32_t* used_bytes) {
  for (const BaseHeap* heap : heaps) {
    const uint32_t unreserved = heap->unreserved_page_count();
    const uint32_t used = heap->PageCount() - unreserved;
    *unreserved_pages += unreserved;
    *used_pages += used;
    *used_4k_units += used * (heap->page_size() / 4096);
    *used_bytes += used * heap->page_size();
  }
}

// The physical views are left out: what they show is in the physical heap.

bool Memory::Save(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "Serializing memory...");
  // The stream holds no marks between heaps, so Restore has to read them in this same order. The
  // first failure stops the chain.
  return heaps_.v00000000.Save(stream) && heaps_.v40000000.Save(stream) &&
         heaps_.v80000000.Save(stream) && heaps_.v90000000.Save(stream) &&
         heaps_.physical.Save(stream);
}

bool Memory::Restore(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "Restoring memory...");
  return heaps_.v00000000.Restore(stream) && heaps_.v40000000.Restore(stream) &&
         heaps_.v80000000.Restore(stream) && heaps_.v90000000.Restore(stream) &&
         heaps_.physical.Restore(stream);
}

// Covers the same five heaps as Save, the physical one included, and leaves the views' tables
// alone.
void Memory::ClearVirtualPageTables() {
  for (BaseHeap* heap :
       std::initializer_list<BaseHeap*>{&heaps_.v00000000, &heaps_.v40000000, &heaps_.v80000000,
                                        &heaps_.v90000000, &heaps_.physical}) {
    heap->ClearPageTable();
  }
}

void Memory::DumpMap() {
  const std::string double_rule(66, '=');
  const std::string rule(66, '-');
  ZUB_ERROR(Sys, "{}", double_rule);
  ZUB_ERROR(Sys, "Memory Dump");
  ZUB_ERROR(Sys, "{}", double_rule);
  ZUB_ERROR(Sys, "               System Page Size: {0} ({0:08X})", system_page_size_);
  ZUB_ERROR(Sys, "  System Allocation Granularity: {0} ({0:08X})", system_allocation_granularity_);
  ZUB_ERROR(Sys, "                Virtual Membase: {}", fmt::ptr(virtual_membase_));
  ZUB_ERROR(Sys, "               Physical Membase: {}", fmt::ptr(physical_membase_));

  const auto dump = [&rule](const char* title, std::initializer_list<BaseHeap*> heaps) {
    ZUB_ERROR(Sys, "");
    ZUB_ERROR(Sys, "{}", rule);
    ZUB_ERROR(Sys, "{}", title);
    ZUB_ERROR(Sys, "{}", rule);
    ZUB_ERROR(Sys, "");
    // Each heap locks itself for its own part, so heaps may change between one part of the dump
    // and the next.
    for (BaseHeap* heap : heaps) heap->DumpMap();
  };
  dump("Virtual Heaps",
       {&heaps_.v00000000, &heaps_.v40000000, &heaps_.v80000000, &heaps_.v90000000});
  dump("Physical Heaps",
       {&heaps_.physical, &heaps_.vA0000000, &heaps_.vC0000000, &heaps_.vE0000000});
  ZUB_ERROR(Sys, "");
}

}  // namespace zub::memory
