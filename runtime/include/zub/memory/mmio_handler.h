// Memory-mapped device ranges.
//
// Recompiled code calls TryLoad and TryStore for accesses that it knows to be device accesses. All
// others reach a range through the host fault of its pages, which have no access; the faulting
// instruction is decoded, served by the range's callback and stepped over. The same faults are how
// writes to watched guest memory are noticed.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zub/core/global_mutex.h"
#include "zub/core/host_exceptions.h"

namespace zub::runtime {

// Values are logical register contents: what an ordinary big-endian word access would carry.
using MMIOReadCallback = uint32_t (*)(void* unused, void* context, uint32_t address);
using MMIOWriteCallback = void (*)(void* unused, void* context, uint32_t address, uint32_t value);

struct MMIOMapping {
  uint32_t base;
  uint32_t mask;  // an address belongs to the range when (address & mask) == base
  uint32_t size;
  void* context;
  MMIOReadCallback read;
  MMIOWriteCallback write;
};

// One host instruction that moves a word between a register and memory.
struct DecodedMov {
  uint32_t length;
  bool is_load;
  bool byte_swap;
  uint32_t value_register;
  bool is_constant;
  uint32_t constant;
};

bool DecodeMovInstruction(const uint8_t* instruction, DecodedMov* mov);

class MMIOHandler {
 public:
  using HostToGuest = uint32_t (*)(const void* context, const void* host_address);
  // Takes the lock over and releases it. True when the access may run again.
  using AccessViolationCallback = bool (*)(GlobalLock lock, void* context, void* host_address,
                                           bool is_write);

  // Null when the process already has a handler.
  static std::unique_ptr<MMIOHandler> Install(uint8_t* virtual_membase, uint8_t* physical_membase,
                                              uint8_t* memory_end, HostToGuest host_to_guest,
                                              const void* host_to_guest_context,
                                              AccessViolationCallback access_violation,
                                              void* access_violation_context);
  static MMIOHandler* Instance();

  virtual ~MMIOHandler();

  bool RegisterRange(uint32_t base, uint32_t mask, uint32_t size, void* context,
                     MMIOReadCallback read, MMIOWriteCallback write);
  MMIOMapping* LookupRange(uint32_t address);

  bool TryLoad(uint32_t address, uint32_t* value);
  bool TryStore(uint32_t address, uint32_t value);

 private:
  MMIOHandler() = default;

  static bool ExceptionCallbackThunk(HostException* exception, void* handler);
  bool ExceptionCallback(HostException* exception);
  static bool EmulateAccess(const MMIOMapping& range, uint32_t address, HostException* exception);

  uint8_t* virtual_membase_ = nullptr;
  uint8_t* physical_membase_ = nullptr;
  uint8_t* memory_end_ = nullptr;
  std::vector<MMIOMapping> mapped_ranges_;
  HostToGuest host_to_guest_virtual_ = nullptr;
  const void* host_to_guest_context_ = nullptr;
  AccessViolationCallback access_violation_callback_ = nullptr;
  void* access_violation_context_ = nullptr;
};

}  // namespace zub::runtime
