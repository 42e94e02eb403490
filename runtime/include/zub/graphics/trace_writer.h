// Trace files (.xtr): what the GPU executed, and the memory that it read and wrote.
//
// A header and records, little-endian and without padding. Every record begins with its type. While
// no file is open, a record costs the test of a flag. Any thread may close the file.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <initializer_list>
#include <mutex>
#include <span>

#include "platform/ranked_mutex.h"
#include "zub/core/endian.h"

namespace zub::graphics {

// With the words that follow the type. A block is an encoding, the encoded length and the bytes.
enum class TraceRecordType : uint32_t {
  kPrimaryBufferStart,  // address, 0
  kPrimaryBufferEnd,
  kIndirectBufferStart,  // address, 0
  kIndirectBufferEnd,
  kPacketStart,  // address, count, the packet's words as they are in guest memory
  kPacketEnd,
  kMemoryRead,     // address, a block with its decoded length before the bytes
  kMemoryWrite,    // the same
  kEdramContents,  // block
  kEvent,          // TraceEvent
  kRegisters,      // first index, count, whether writing them has its side effects, block
  kGammaRamps,     // the next component to be written, block of both ramps
};

enum class TraceEncoding : uint32_t { kRaw, kSnappy };
enum class TraceEvent : uint32_t { kSwap };

struct TraceHeader {
  uint32_t version;
  char build[40];
  uint32_t title_id;
};
static_assert(sizeof(TraceHeader) == 48);

struct GammaRamps;

class TraceWriter {
 public:
  explicit TraceWriter(const uint8_t* physical_membase) : physical_membase_(physical_membase) {}
  ~TraceWriter() { Close(); }

  bool is_open() const { return is_open_.load(std::memory_order_relaxed); }

  // Makes missing folders, and ends the trace before.
  bool Open(const std::filesystem::path& path, uint32_t title_id);
  void Close();
  void Flush();

  void WritePrimaryBufferStart(uint32_t address) {
    if (is_open()) WriteRecord(TraceRecordType::kPrimaryBufferStart, {address, 0});
  }
  void WritePrimaryBufferEnd() {
    if (is_open()) WriteRecord(TraceRecordType::kPrimaryBufferEnd);
  }
  void WriteIndirectBufferStart(uint32_t address) {
    if (is_open()) WriteRecord(TraceRecordType::kIndirectBufferStart, {address, 0});
  }
  void WriteIndirectBufferEnd() {
    if (is_open()) WriteRecord(TraceRecordType::kIndirectBufferEnd);
  }
  void WritePacketStart(uint32_t address, std::span<const be_u32> words) {
    if (!is_open()) return;
    WriteRecord(TraceRecordType::kPacketStart, {address, static_cast<uint32_t>(words.size())},
                std::as_bytes(words));
  }
  void WritePacketEnd() {
    if (is_open()) WriteRecord(TraceRecordType::kPacketEnd);
  }

  // Without `data`, the bytes are read from guest memory.
  void WriteMemoryRead(uint32_t address, uint32_t length, const void* data = nullptr) {
    if (is_open()) WriteMemory(TraceRecordType::kMemoryRead, address, length, data);
  }
  void WriteMemoryWrite(uint32_t address, uint32_t length, const void* data = nullptr) {
    if (is_open()) WriteMemory(TraceRecordType::kMemoryWrite, address, length, data);
  }

  void WriteEdramContents(const void* edram);
  void WriteEvent(TraceEvent event);
  void WriteRegisters(uint32_t first_index, std::span<const uint32_t> values,
                      bool execute_callbacks);
  void WriteGammaRamps(const GammaRamps& ramps, uint32_t next_component);

 private:
  using Words = std::initializer_list<uint32_t>;
  using Bytes = std::span<const std::byte>;

  void WriteRecord(TraceRecordType type, Words fields = {}, Bytes data = {});
  void WriteMemory(TraceRecordType type, uint32_t address, uint32_t length, const void* data);
  void WriteCompressed(TraceRecordType type, Words before_encoding, Words after_length, Bytes data);

  const uint8_t* const physical_membase_;
  std::atomic<bool> is_open_{false};
  platform::RankedMutex<std::mutex> mutex_{88, "the trace file's"};  // guards the file
  FILE* file_ = nullptr;
  bool open_failed_ = false;
};

}  // namespace zub::graphics
