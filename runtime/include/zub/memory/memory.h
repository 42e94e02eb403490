// The guest's 4 GiB address space.
//
// One host mapping of 4.5 GiB is seen through nine views that lie one after the other, so that a
// guest address is an offset from the membase. The last 512 MiB of the mapping are the console's
// physical memory; three guest ranges and the physical membase show it.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "zub/core/byte_stream.h"
#include "zub/memory/function_table.h"
#include "zub/memory/guest_address.h"
#include "zub/memory/heap.h"
#include "zub/memory/mmio_handler.h"
#include "zub/memory/write_watches.h"

namespace zub::memory {

// Kernel allocations: where the block comes from.
enum KernelMemoryFlags : uint32_t {
  kKernelMemoryVirtual = 1,
  kKernelMemoryPhysical = 2,
};

class Memory {
 public:
  Memory();
  ~Memory();
  Memory(const Memory&) = delete;
  Memory& operator=(const Memory&) = delete;

  static Memory* Active();

  bool Initialize();

  uint8_t* virtual_membase() const { return virtual_membase_; }
  uint8_t* physical_membase() const { return physical_membase_; }

  // Null for address 0.
  uint8_t* HostAddressOf(uint32_t address) const {
    return address ? TranslateVirtual(address) : nullptr;
  }
  uint8_t* HostAddressOfPhysical(uint32_t address) const {
    return physical_membase_ + (address & 0x1FFFFFFF);
  }
  template <class T = uint8_t>
  T* TranslateVirtual(uint32_t address) const {
    return reinterpret_cast<T*>(HostAddress(virtual_membase_, address));
  }
  uint32_t GuestAddressOf(const void* host_address) const;
  uint32_t PhysicalAddressOf(uint32_t address) const;  // 0xFFFFFFFF when it is not physical

  BaseHeap* HeapForAddress(uint32_t address);
  BaseHeap* HeapForAllocation(bool physical, uint32_t page_size);
  // What the guest may do with every byte of a range. Addresses and lengths can be anything.
  // Physical memory is the same through each of its views, whichever allocated it.
  PageAccess AccessOfRange(uint32_t address, uint64_t length);
  VirtualHeap* GetPhysicalHeap() { return &heaps_.physical; }

  // A guest range as the host's system calls may use it. Null when the guest has no such memory.
  //
  // Physical memory goes through the view that is never watched: a system call that meets a watched
  // page fails instead of reporting the access. Who has written calls ReportWrite.
  uint8_t* HostRange(uint32_t address, uint32_t length, PageAccess needed_access);

  void ZeroGuest(uint32_t address, uint32_t size);
  void FillGuest(uint32_t address, uint32_t size, uint8_t value);
  void CopyGuest(uint32_t destination, uint32_t source, uint32_t size);
  uint32_t SearchAligned(uint32_t start, uint32_t end, const uint32_t* values, size_t count);

  // Zero-filled memory for the kernel's own records.
  uint32_t AllocKernelMemory(uint32_t size, uint32_t alignment = 0x20,
                             uint32_t flags = kKernelMemoryVirtual);
  void FreeKernelMemory(uint32_t address, uint32_t* out_region_size = nullptr);

  bool AddVirtualMappedRange(uint32_t address, uint32_t mask, uint32_t size, void* context,
                             runtime::MMIOReadCallback read, runtime::MMIOWriteCallback write);
  runtime::MMIOMapping* LookupVirtualMappedRange(uint32_t address);

  // Tables of host functions in guest memory, through which recompiled code calls indirectly.
  bool InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                               uint32_t image_size);
  bool DestroyFunctionTable(uint32_t code_base);
  bool SetFunctionTableEntry(uint32_t guest_address, RecompiledFunction function);
  bool HasFunctionTables();

  PhysicalWriteCallback* AddPhysicalWriteCallback(PhysicalWriteFunction function, void* context);
  void RemovePhysicalWriteCallback(PhysicalWriteCallback* callback);
  // The guest's next write to each of the pages reaches the callbacks. False when the host refused
  // to watch some of them: the callbacks have been told of a write at once then, and who keeps a
  // copy only after this call has to take the bytes as changed.
  bool WatchPhysicalRange(uint32_t physical_address, uint32_t length);
  // Physical memory has changed, and no guest has written it through its views. Takes GlobalMutex
  // only if somebody keeps a copy: the guest may hold that while it waits for a device. What lies
  // outside of physical memory, as PhysicalAddressOf answers it, concerns nobody.
  void ReportWrite(uint32_t physical_address, uint32_t length,
                   const PhysicalWriteCallback* except = nullptr);

  void SumHeapUsage(std::span<BaseHeap* const> heaps, uint32_t* unreserved_pages,
                    uint32_t* used_pages, uint32_t* used_4k_units, uint32_t* used_bytes);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);
  void DumpMap();
  void ClearVirtualPageTables();

 private:
  struct FunctionTableRecord {
    uint32_t table_address;
    uint32_t code_base;
    uint32_t code_size;
    uint32_t thunk_reserve;
  };

  bool MapViews(uint8_t* base);
  void UnmapViews();
  PageRange HostPagesOf(uint32_t physical_address, uint32_t length) const;
  bool AdmitWrite(uint32_t address);
  bool RecoverStaleProtection(GlobalLock lock, uint32_t address, uint8_t* host_address);
  static bool AccessViolationCallback(GlobalLock lock, void* memory, void* host_address,
                                      bool is_write);

  std::filesystem::path file_name_;
  uint32_t system_page_size_;
  uint32_t system_allocation_granularity_;
  uint8_t* virtual_membase_ = nullptr;
  uint8_t* physical_membase_ = nullptr;
  std::vector<FunctionTableRecord> function_tables_;
  std::mutex function_table_mutex_;
  HANDLE mapping_ = INVALID_HANDLE_VALUE;
  uint64_t mapping_base_ = 0;
  uint8_t* views_[9] = {};
  std::unique_ptr<runtime::MMIOHandler> mmio_handler_;
  struct {
    VirtualHeap v00000000;
    VirtualHeap v40000000;
    VirtualHeap v80000000;
    VirtualHeap v90000000;
    DeviceHeap physical;
    PhysicalHeap vA0000000;
    PhysicalHeap vC0000000;
    PhysicalHeap vE0000000;
  } heaps_;
  WriteWatches write_watches_;
};

}  // namespace zub::memory
