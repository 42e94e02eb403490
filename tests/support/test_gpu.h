// The GPU's front end over back ends that only note what they are given, for tests and benchmarks.
#pragma once

#include <cstring>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "zub/graphics/command_processor.h"
#include "zub/graphics/graphics_system.h"
#include "zub/graphics/pipeline/shader/shader.h"
#include "zub/graphics/primitive_processor.h"
#include "zub/graphics/shared_memory.h"
#include "zub/memory/memory.h"
#include "zub/ui/graphics_provider.h"

namespace zub::test {

// Commands, in host order. They are joined with +.
struct Packets : std::vector<uint32_t> {
  using vector::vector;

  // Returns a new sequence and leaves both operands alone, so one packet can be reused in several
  // command streams.
  Packets operator+(const Packets& other) const {
    Packets both = *this;
    both.insert(both.end(), other.begin(), other.end());
    return both;
  }
};

// The header carries the payload's length less one from bit 16, the opcode from bit 8 and the
// predicate in bit 0. Opcode 0x22 with two payload words gives 0xC0012200. The payload must hold
// at least one word, because a count of 0 would wrap and fill the upper half of the header with
// ones.
inline Packets Operation(uint32_t opcode, const Packets& payload, bool predicated = false) {
  const auto count = static_cast<uint32_t>(payload.size());
  return Packets{0xC0000000 | (count - 1) << 16 | opcode << 8 | predicated} + payload;
}

// The top two bits stay clear here, which sets this header apart from that of Operation. Three
// values from register 0x2000 on give 0x00022000. The values must not be empty, and the first
// register has to fit below bit 16, where the count begins.
inline Packets SetRegisters(uint32_t first, const Packets& values) {
  return Packets{static_cast<uint32_t>(values.size() - 1) << 16 | first} + values;
}

// Writes through the view that no watch sees.
inline void PutWords(memory::Memory& memory, uint32_t address, std::span<const uint32_t> words) {
  for (const uint32_t word : words) {
    // Guest memory is big-endian, so each word is swapped on a little-endian host.
    StoreBig<uint32_t>(memory.HostAddressOfPhysical(address), word);
    address += sizeof(word);
  }
}

// Memory that a guest can write to. Answers the view's address of physical address 0.
inline uint8_t* AllocatePhysical(memory::Memory& memory, uint32_t physical_address, uint32_t size) {
  constexpr uint32_t kView = 0xA0000000;
  // The heap is asked for an address within its own view, so physical address 0x10000 is allocated
  // as 0xA0010000.
  const bool allocated = memory.HeapForAddress(kView)->AllocFixed(
      kView + physical_address, size, 0x10000, memory::kMemoryAllocationReserveCommit,
      memory::kMemoryProtectRead | memory::kMemoryProtectWrite);
  // The pointer belongs to the start of the view, not to the new range: callers add the physical
  // address themselves. Null means that the range could not be had.
  return allocated ? memory.TranslateVirtual(kView) : nullptr;
}

// Its notes only grow; a test that wants to see a single step clears them or compares their sizes.
class NotingCommandProcessor : public graphics::CommandProcessor {
 public:
  struct Draw {
    graphics::xenos::PrimitiveType type;
    uint32_t count;
    // A copy of what IssueDraw was pointed to, so that the note does not depend on the caller's
    // object. Empty when the draw came without an index buffer.
    std::optional<graphics::IndexBufferInfo> indices;
    bool major_mode_explicit;
  };

  NotingCommandProcessor(graphics::GraphicsSystem* system, system::KernelState* kernel_state)
      : CommandProcessor(system, kernel_state) {}

  using CommandProcessor::gamma_ramps;
  using CommandProcessor::legacy_memexport_flag_name_;
  using CommandProcessor::ParseReadbackResolveMode;
  using CommandProcessor::ShouldReadbackMemexport;
  using CommandProcessor::swap_post_effect;

  std::vector<Draw> draws;
  std::vector<std::array<uint32_t, 3>> swaps;
  // A deque, because RegisterGuestShader hands out pointers to its elements: appending to a deque
  // leaves them valid, whereas a growing vector would move the shaders.
  std::deque<graphics::Shader> shaders;
  std::vector<uint32_t> opened_storages;
  uint32_t gamma_changes = 0;
  // What IssueDraw answers. A refused draw is noted all the same.
  bool can_draw = true;

 private:
  bool SetupContext() override { return CommandProcessor::SetupContext(); }
  void TeardownContext() override { CommandProcessor::TeardownContext(); }
  void OnTracePlaybackMemoryWritten(uint32_t, uint32_t) override {}
  void LoadEdramSnapshot(const void*) override {}
  void OnGammaTableWritten() override { ++gamma_changes; }
  void OnGammaPwlWritten() override { ++gamma_changes; }
  // Reports success without touching memory, so a copy leaves no note.
  bool IssueCopy() override { return true; }

  void OpenShaderStorage(const std::filesystem::path&, uint32_t title_id, bool) override {
    opened_storages.push_back(title_id);
  }
  graphics::Shader* RegisterGuestShader(graphics::xenos::ShaderType type, uint32_t,
                                        std::span<const be_u32> microcode) override {
    // There is no lookup: the same microcode registered twice makes two entries. The words are
    // passed on in guest byte order; the cast changes their type and not their bytes.
    return &shaders.emplace_back(type, 0, reinterpret_cast<const uint32_t*>(microcode.data()),
                                 microcode.size());
  }
  bool IssueDraw(graphics::xenos::PrimitiveType type, uint32_t count,
                 const graphics::IndexBufferInfo* indices, bool major_mode_explicit) override {
    draws.push_back(
        {type, count, indices ? std::optional(*indices) : std::nullopt, major_mode_explicit});
    return can_draw;
  }
  void IssueSwap(uint32_t address, uint32_t width, uint32_t height) override {
    swaps.push_back({address, width, height});
  }
};

class NotingGraphicsSystem final : public graphics::GraphicsSystem {
 public:
  std::string DescribeBackend() const override { return "None"; }
  NotingCommandProcessor& processor() const {
    // The cast holds because MakeCommandProcessor makes no other type. The processor has to exist
    // before this is called.
    return static_cast<NotingCommandProcessor&>(*command_processor());
  }

 private:
  std::unique_ptr<ui::GraphicsProvider> MakeProvider(bool) override { return nullptr; }
  std::unique_ptr<graphics::CommandProcessor> MakeCommandProcessor() override {
    return std::make_unique<NotingCommandProcessor>(this, kernel_state());
  }
};

// Shared memory whose buffer is host memory, for the first `size` bytes of the guest's.
class MirroredMemory final : public graphics::SharedMemory {
 public:
  explicit MirroredMemory(memory::Memory& memory, size_t size = 0)
      : SharedMemory(memory), buffer(size) {
    // Called here and not by the base's constructor, since only from this point on do virtual
    // calls reach the overrides of this class.
    InitializeCommon();
  }

  using SharedMemory::InitializeSparseHostGpuMemory;
  using SharedMemory::PrepareForTraceDownload;

  // The pages that were uploaded since the last call.
  std::vector<PageRange> TakeUploads() { return std::exchange(uploads_, {}); }

  // Indexed by physical address. With the default size of 0 nothing is copied, but uploads are
  // still noted.
  std::vector<uint8_t> buffer;
  std::vector<PageRange> allocated_granules;
  bool can_allocate = true;

 private:
  // A refused allocation leaves no note, so allocated_granules lists only what was granted.
  bool AllocateSparseHostGpuMemoryRange(uint32_t first, uint32_t count) override {
    if (can_allocate) allocated_granules.push_back({first, count});
    return can_allocate;
  }
  bool UploadRanges(std::span<const PageRange> ranges) override {
    for (const PageRange pages : ranges) {
      uploads_.push_back(pages);
      const auto [start, length] = BytesOf(pages);
      // A range is noted and made valid even if it lies outside the buffer; only the copy is left
      // out.
      MakeRangeValid(start, length, false);
      // A range that crosses the end is skipped whole, not cut: with a buffer of 0x1800 bytes, a
      // range from 0x1000 to 0x2000 copies nothing.
      if (start + length > buffer.size()) continue;
      std::memcpy(&buffer[start], memory().HostAddressOfPhysical(start), length);
    }
    return true;
  }

  // Unlike UploadRanges, this neither notes the range nor makes it valid.
  void UploadBytes(ByteRange range) override {
    if (range.start + range.length > buffer.size()) return;
    std::memcpy(&buffer[range.start], memory().HostAddressOfPhysical(range.start), range.length);
  }

  std::vector<PageRange> uploads_;
};

// A primitive processor whose index buffers are host memory.
class HostPrimitiveProcessor final : public graphics::PrimitiveProcessor {
 public:
  using PrimitiveProcessor::EndFrame;
  using PrimitiveProcessor::HostFeatures;

  HostPrimitiveProcessor(const graphics::RegisterFile& regs, memory::Memory& memory,
                         graphics::SharedMemory& shared_memory, const HostFeatures& features)
      : PrimitiveProcessor(regs, memory, graphics::GuestMemoryReader(memory), shared_memory) {
    // Runs once the members below exist, so an override that it calls can use them.
    InitializeCommon(features);
  }

  std::vector<uint8_t> builtin;
  // Each conversion reuses this storage, so a pointer from an earlier one may dangle and its
  // indices are overwritten.
  std::vector<uint8_t> converted;  // the last conversion
  // Also the source of the handles: the first buffer gets 0, the next 1. Refused allocations use
  // up no number.
  uint64_t conversions = 0;
  // Asked before every allocation; a test replaces it to make some or all of them fail.
  std::function<bool()> may_allocate = [] { return true; };

 private:
  bool InitializeBuiltinIndexBuffer(size_t size, const std::function<void(void*)>& fill) override {
    // The size has to be set first, because fill writes through a bare pointer.
    builtin.resize(size);
    fill(builtin.data());
    return true;
  }
  FrameIndexBuffer AllocateFrameIndexBuffer(graphics::xenos::IndexFormat format, uint32_t count,
                                            std::optional<uint32_t>) override {
    if (!may_allocate()) return {};
    // Even a count of 0 gets room for one index, since the data pointer of an empty vector may be
    // null.
    converted.resize(std::max(count, 1u) * graphics::xenos::IndexSize(format));
    return {converted.data(), conversions++};
  }
};

}  // namespace zub::test
