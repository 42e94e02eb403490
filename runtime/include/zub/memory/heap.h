// Page-granular allocators over the fixed ranges of the guest address space.
//
// A heap keeps one word for every guest page and asks the host to commit and protect; it never
// copies or clears data. The three views of physical memory allocate in the physical heap first and
// pin the same pages in their own tables, and they close watched pages to the guest's writes.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "zub/core/byte_stream.h"
#include "zub/core/global_mutex.h"
#include "zub/core/host_memory.h"
#include "zub/core/page_bitmap.h"

namespace zub::memory {

class Memory;

enum class HeapType : uint8_t { kVirtual, kImage, kPhysical };

enum MemoryProtect : uint32_t {
  kMemoryProtectNone = 0,
  kMemoryProtectRead = 1,
  kMemoryProtectWrite = 2,
  kMemoryProtectNoCache = 4,
  kMemoryProtectWriteCombine = 8,
  kMemoryProtectReadWrite = kMemoryProtectRead | kMemoryProtectWrite,
};

enum MemoryAllocationType : uint32_t {
  kMemoryAllocationReserve = 1,
  kMemoryAllocationCommit = 2,
  kMemoryAllocationReserveCommit = 3,
};

PageAccess ToPageAccess(uint32_t protect);

// One guest page. Snapshots hold these words as they are.
union PageEntry {
  uint64_t word;
  struct {
    uint64_t base_page : 20;  // first page of the region
    uint64_t spare0 : 12;
    uint64_t region_page_count : 20;
    uint64_t allocation_protect : 4;
    uint64_t current_protect : 4;
    uint64_t reserved : 1;
    uint64_t committed : 1;
    uint64_t spare1 : 2;
  };
  bool used() const { return reserved || committed; }
};
static_assert(sizeof(PageEntry) == 8);

struct HeapRegionInfo {
  uint32_t base_address;
  uint32_t allocation_base;
  uint32_t allocation_protect;
  uint32_t allocation_size;
  uint32_t region_size;
  uint32_t state;  // MemoryAllocationType bits, 0 for a free page
  uint32_t protect;
};

class BaseHeap {
 public:
  virtual ~BaseHeap() = default;

  // Results are written as 0 first. An alignment of 0 means the page size.
  virtual void FreeAllRegions();
  virtual bool Alloc(uint32_t size, uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                     bool top_down, uint32_t* out_address);
  virtual bool AllocFixed(uint32_t address, uint32_t size, uint32_t alignment,
                          uint32_t allocation_type, uint32_t protect);
  // The block lies between the two addresses, the last of which belongs to the range.
  virtual bool AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                          uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                          bool top_down, uint32_t* out_address);
  virtual bool AllocForKernel(uint32_t size, uint32_t alignment, uint32_t allocation_type,
                              uint32_t protect, bool top_down, uint32_t* out_address);
  virtual bool Decommit(uint32_t address, uint32_t size);
  virtual bool Release(uint32_t address, uint32_t* out_region_size = nullptr);
  virtual bool Protect(uint32_t address, uint32_t size, uint32_t protect,
                       uint32_t* out_old_protect = nullptr);

  bool QueryProtect(uint32_t address, uint32_t* out_protect);
  bool QueryRegionInfo(uint32_t address, HeapRegionInfo* out_info);
  bool QuerySize(uint32_t address, uint32_t* out_size);
  bool QueryBaseAndSize(uint32_t* in_out_address, uint32_t* out_size);
  PageAccess QueryRangeAccess(uint32_t first_address, uint32_t last_address);
  bool IsRangeCommitted(uint32_t first_address, uint32_t last_address);

  uint32_t CountUnreservedPages();
  uint32_t PageCount() const { return static_cast<uint32_t>(page_table_.size()); }
  uint32_t unreserved_page_count() const { return unreserved_page_count_; }
  void ClearPageTable();
  uint32_t PhysicalAddressOf(uint32_t address) const {
    return address - heap_base_ + host_address_offset_;
  }

  void DumpMap();
  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

  HeapType heap_type() const { return heap_type_; }
  uint32_t heap_base() const { return heap_base_; }
  uint32_t heap_size() const { return heap_size_; }
  uint32_t page_size() const { return page_size_; }
  uint32_t host_address_offset() const { return host_address_offset_; }
  uint8_t* HostAddressOf(uint32_t address) const {
    return membase_ + address + host_address_offset_;
  }

 protected:
  friend class PhysicalHeap;

  // What an operation has to say. It is logged when the operation has left its locks.
  struct Outcome {
    const char* error = nullptr;  // why the operation was refused
    const char* warning = nullptr;
  };

  BaseHeap() = default;
  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size, uint32_t host_address_offset);

  static bool Report(const Outcome& outcome);

  uint32_t heap_end() const { return heap_base_ + (heap_size_ - 1); }  // the last address
  uint32_t PageOf(uint32_t address) const { return (address - heap_base_) >> page_size_shift_; }
  uint8_t* HostPage(uint32_t page) const {
    return HostAddressOf(heap_base_ + (page << page_size_shift_));
  }
  uint64_t RoundToPages(uint64_t size) const;
  uint32_t RegionEnd(uint32_t page) const;

  bool SettleAlignment(uint32_t address, uint32_t requested_alignment, uint64_t* alignment) const;
  bool CheckProtectRange(uint32_t address, uint32_t size) const;

  // These take the heap's lock and log nothing, so that a view can use its parent's under its own.
  // Sizes and alignments are whole pages.
  Outcome TakeRange(uint32_t low_address, uint32_t high_address, uint64_t size, uint64_t alignment,
                    uint32_t allocation_type, uint32_t protect, bool top_down,
                    uint32_t* out_address);
  Outcome TakeFixed(uint32_t address, uint64_t size, uint32_t allocation_type, uint32_t protect);
  void DecommitPages(uint32_t address, uint32_t size);
  Outcome FreeRegion(uint32_t address, uint32_t* out_region_size);
  Outcome ProtectPages(uint32_t address, uint32_t size, uint32_t protect,
                       uint32_t* out_old_protect);

  std::optional<uint32_t> FindFreePages(uint32_t low_page, uint32_t end_page, uint32_t count,
                                        uint32_t alignment, bool top_down) const;
  bool AllocateOnHost(uint32_t first_page, uint32_t count, uint32_t allocation_type,
                      uint32_t protect);
  // Commits the host's pages, if they are not, and gives them the access that the guest gets.
  virtual bool SetHostAccess(uint32_t first_page, uint32_t count, PageAccess access);
  void CutRegions(uint32_t first_page, uint32_t count);
  void SetRegion(uint32_t first_page, uint32_t count);

  Memory* memory_ = nullptr;
  uint8_t* membase_ = nullptr;
  HeapType heap_type_ = HeapType::kVirtual;
  uint32_t heap_base_ = 0;
  uint32_t heap_size_ = 0;
  uint32_t page_size_ = 0;
  uint32_t page_size_shift_ = 0;
  uint32_t host_address_offset_ = 0;
  uint32_t unreserved_page_count_ = 0;
  std::recursive_mutex heap_mutex_;
  std::vector<PageEntry> page_table_;
};

class VirtualHeap : public BaseHeap {
 public:
  using BaseHeap::Initialize;
};

// Physical memory as the console's devices reach it, whatever the processor's page protection says.
// So this heap only records protections, for all views: the views enforce them.
class DeviceHeap : public VirtualHeap {
 protected:
  bool SetHostAccess(uint32_t, uint32_t, PageAccess) override { return true; }
};

// A view of physical memory.
//
// The host pages of a view are those of physical memory in the same order. A view above 0xE0000000
// has its first guest page on the second of them.
class PhysicalHeap : public BaseHeap {
 public:
  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size, VirtualHeap* parent);

  // Takes the highest free place, whatever `top_down` says.
  bool Alloc(uint32_t size, uint32_t alignment, uint32_t allocation_type, uint32_t protect,
             bool top_down, uint32_t* out_address) override;
  bool AllocFixed(uint32_t address, uint32_t size, uint32_t alignment, uint32_t allocation_type,
                  uint32_t protect) override;
  bool AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size, uint32_t alignment,
                  uint32_t allocation_type, uint32_t protect, bool top_down,
                  uint32_t* out_address) override;
  bool AllocForKernel(uint32_t size, uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                      bool top_down, uint32_t* out_address) override;
  bool Decommit(uint32_t address, uint32_t size) override;
  bool Release(uint32_t address, uint32_t* out_region_size = nullptr) override;
  bool Protect(uint32_t address, uint32_t size, uint32_t protect,
               uint32_t* out_old_protect = nullptr) override;

  // These take host pages, counted from the start of physical memory, and GlobalMutex is held.
  //
  // The guest's writes to the pages, and to others beside them, fault from now on. False when the
  // host refused that.
  bool Close(PageRange pages);
  // Lets the guest write to the pages again. False when the host refused that.
  bool Open(PageRange pages);
  bool IsClosed(uint32_t page) const { return closed_pages_[page]; }
  // The runs of closed pages. The view takes up about as many of the host's mappings.
  uint32_t CountPieces() const;

 protected:
  bool SetHostAccess(uint32_t first_page, uint32_t count, PageAccess access) override;

 private:
  Outcome Pin(uint32_t address, uint64_t size, uint32_t allocation_type, uint32_t protect);
  static bool ReportAllocation(const Outcome& granted, const Outcome& pinned);
  void Abandon(uint32_t address, uint32_t size);
  void WidenToPages(uint32_t* address, uint32_t* size) const;

  PageRange AllHostPages() const;
  PageRange Reach(PageRange pages) const;
  PageAccess GuestAccess(uint32_t host_page) const;
  template <class AccessOf>
  bool ProtectHostPages(PageRange pages, AccessOf&& access_of) const;
  bool ApplyAccess(PageRange pages) const;

  VirtualHeap* parent_heap_ = nullptr;
  uint32_t system_page_size_ = 0;
  PageBitmap closed_pages_;
};

}  // namespace zub::memory
