// How the CPU reads guest memory for the console's GPU.
//
// The host's GPU brings exports and sample counts there late. Whoever reads has them in place
// first, and traces learn what was read: so nothing that acts for the GPU reads guest memory past
// this.
#pragma once

#include <cstdint>
#include <functional>

namespace zub::memory {
class Memory;
}

namespace zub::graphics {

class TraceWriter;

class GuestMemoryReader {
 public:
  // Brings what the host's GPU still owes a range of guest memory.
  using Settle = std::function<void(uint32_t address, uint32_t size)>;

  explicit GuestMemoryReader(const memory::Memory& memory, TraceWriter* trace_writer = nullptr,
                             Settle settle = {});

  // The range lies in physical memory.
  const uint8_t* Read(uint32_t address, uint32_t size) const;

 private:
  const memory::Memory& memory_;
  TraceWriter* const trace_writer_;
  const Settle settle_;
};

}  // namespace zub::graphics
