// The way of packets to guest memory.
//
// The host's GPU may answer queries and deliver exports late, but the guest must not see that: they
// are there before packets read them, and before packets tell the guest anything else.

#include <atomic>
#include <cstring>

#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/memory/memory.h"
#include "zub/title/renderer.h"

namespace zub::graphics {

// Only a range that lies wholly inside physical memory is announced to memory_reader_; one that
// does not returns empty after PhysicalRange has logged it. The payload is a view of guest memory,
// not a copy, so later writes show through it.
std::optional<pm4::Payload> CommandProcessor::ReadMemory(uint32_t address, uint32_t count) {
  const std::optional<pm4::Payload> words = PhysicalWords(address, count);
  if (words) memory_reader_.Read(address & xenos::kPhysicalAddressMask, words->size_bytes());
  return words;
}

// Copies the record out of guest memory, so the caller's counts stay as they were when read. The
// size goes to ReadMemory in words, not bytes.
std::optional<pm4::SampleCounts> CommandProcessor::ReadSampleCounts(uint32_t address) {
  pm4::SampleCounts counts;
  const auto record = ReadMemory(address, sizeof(counts) / sizeof(be_u32));
  if (!record) return std::nullopt;
  std::memcpy(&counts, record->data(), sizeof(counts));
  return counts;
}

// The guest may store to this word at any moment, hence the atomic load; std::atomic_ref wants a
// type that is not const, hence the cast. There is no range check here, unlike in ReadMemory.
uint32_t CommandProcessor::ReadWord(pm4::MemoryAddress address) {
  const auto* const word =
      reinterpret_cast<const uint32_t*>(memory_reader_.Read(address.physical(), sizeof(uint32_t)));
  return xenos::SwapWord(std::atomic_ref(const_cast<uint32_t&>(*word)).load(), address.endian);
}

bool CommandProcessor::WriteMemory(uint32_t address, const void* data, uint32_t size) {
  // Both waits come before the store. A guest that polls for this write may go on to read earlier
  // results as soon as it sees it.
  SettleReadbacks();
  title::await_native_draws();
  if (!WritePhysical(address, data, size)) return false;
  // Only a write that took place gets into the trace, under its masked address.
  trace_writer_.WriteMemoryWrite(address & xenos::kPhysicalAddressMask, size, data);
  return true;
}

// The result of WriteMemory is dropped, so a word beyond physical memory is logged and otherwise
// ignored.
void CommandProcessor::WriteWord(pm4::MemoryAddress address, uint32_t value) {
  const uint32_t word = xenos::SwapWord(value, address.endian);
  WriteMemory(address.physical(), &word, sizeof(word));
}

uint8_t* CommandProcessor::PhysicalRange(uint32_t address, uint32_t size) const {
  // The mask comes first, so that the bounds check, the host address and the log all speak of the
  // same physical address.
  address &= xenos::kPhysicalAddressMask;
  if (xenos::IsInPhysicalMemory(address, size)) return memory_.HostAddressOfPhysical(address);
  ZUB_ERROR(Gpu, "GPU: 0x{:X} bytes at 0x{:08X} reach beyond physical memory", size, address);
  return nullptr;
}

std::optional<pm4::Payload> CommandProcessor::PhysicalWords(uint32_t address,
                                                            uint32_t count) const {
  const uint8_t* const bytes = PhysicalRange(address, count * sizeof(be_u32));
  if (!bytes) return std::nullopt;
  return pm4::Payload(reinterpret_cast<const be_u32*>(bytes), count);
}

bool CommandProcessor::WritePhysical(uint32_t address, const void* data, uint32_t size) {
  uint8_t* const destination = PhysicalRange(address, size);
  if (!destination) return false;
  // The guest polls single words and answers in them: each is stored once, after all else.
  if (size == sizeof(uint32_t) && address % size == 0) {
    // The release order makes everything written before this word visible to a guest thread that
    // reads it with acquire order. Four bytes at an address such as 0x1002 are not aligned and
    // take the plain copy below, which promises no such thing.
    std::atomic_ref(*reinterpret_cast<uint32_t*>(destination))
        .store(*static_cast<const uint32_t*>(data), std::memory_order_release);
  } else {
    std::memcpy(destination, data, size);
  }
  ReportWrite(address & xenos::kPhysicalAddressMask, size);
  return true;
}

void CommandProcessor::ReportWrite(uint32_t physical_address, uint32_t size) {
  memory_.ReportWrite(physical_address, size);
}

}  // namespace zub::graphics
