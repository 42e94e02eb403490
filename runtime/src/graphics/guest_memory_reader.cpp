/*
 * Gives out host pointers to guest physical memory, after the range has been settled and noted in
 * a trace.
 */
#include "zub/graphics/guest_memory_reader.h"

#include <utility>

#include "zub/graphics/trace_writer.h"
#include "zub/memory/memory.h"

namespace zub::graphics {

GuestMemoryReader::GuestMemoryReader(const memory::Memory& memory, TraceWriter* trace_writer,
                                     Settle settle)
    : memory_(memory), trace_writer_(trace_writer), settle_(std::move(settle)) {}

const uint8_t* GuestMemoryReader::Read(uint32_t address, uint32_t size) const {
  // Goes first, so that the trace and the caller see the memory as settling leaves it.
  if (settle_) settle_(address, size);
  if (trace_writer_) trace_writer_->WriteMemoryRead(address, size);
  return memory_.HostAddressOfPhysical(address);
}

}  // namespace zub::graphics
