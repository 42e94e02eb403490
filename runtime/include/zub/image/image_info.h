// The description of the recompiled image that the title hands to the runtime.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/memory/function_table.h"

namespace zub::system {
class KernelState;
}

struct GuestFunctionMapping {
  uint64_t guest_address;  // 0 ends the table
  RecompiledFunction host_function;
};

struct PPCImageInfo {
  uint32_t code_base;
  uint32_t code_size;
  uint32_t image_base;
  uint32_t image_size;
  const GuestFunctionMapping* func_mappings;  // sorted by guest address
  uint8_t zubcrt_heap;                        // 1: the runtime serves the guest's heap functions
  void (*post_setup_hook)(zub::system::KernelState* kernel_state);  // may be null
};

static_assert(offsetof(PPCImageInfo, zubcrt_heap) == 0x18);
