/*
 * Connects the guest's view of the XMA hardware, a physical array of records and a range of
 * registers, to the contexts that decode. Setup allocates the array, ties each context to its
 * record, starts the worker and then maps the registers. A write to a kick, lock or clear register
 * is spread bit by bit over contexts. A kick also wakes the worker, and the writing thread stays
 * in WriteRegister until those kicks are done. The guest's side of the registers is byte-swapped,
 * while registers_ holds host order.
 */
#include "xma/xma_decoder.h"

#include <bit>
#include <string>

#include "zub/core/log.h"
#include "zub/memory/memory.h"

namespace zub::audio {
namespace {

constexpr uint32_t kContextsPerRegister = 32;
// 320 contexts with one bit each fill 10 registers of a group.
constexpr uint32_t kRegistersPerGroup = kXmaContextCount / kContextsPerRegister;
constexpr uint32_t kContextArrayBytes = kXmaContextCount * sizeof(XmaContextRecord);

// The subtraction is unsigned: an index below `group` wraps to a huge number, so one comparison
// checks both ends.
bool IsInGroup(uint32_t index, XmaRegister group) { return index - group < kRegistersPerGroup; }

// Empty for one without a name.
std::string RegisterName(uint32_t index) {
  constexpr std::pair<XmaRegister, const char*> kGroups[] = {
      {kXmaUnknown610, "Unknown610"},
      {kXmaUnknown620, "Unknown620"},
      {kXmaKick, "Kick"},
      {kXmaUnknown660, "Unknown660"},
      {kXmaLock, "Lock"},
      {kXmaClear, "Clear"},
  };
  if (index == kXmaContextArrayAddress) return "ContextArrayAddress";
  if (index == kXmaCurrentContextIndex) return "CurrentContextIndex";
  if (index == kXmaNextContextIndex) return "NextContextIndex";
  for (const auto& [group, name] : kGroups) {
    if (IsInGroup(index, group)) return fmt::format("Context{}{}", index - group, name);
  }
  return {};
}

std::string DescribeRegister(uint32_t index) {
  const std::string name = RegisterName(index);
  return name.empty() ? fmt::format("unknown register ({:04X})", index)
                      : fmt::format("unhandled register ({:04X}, {})", index, name);
}

}  // namespace

X_STATUS XmaDecoder::Setup(system::KernelState* kernel_state) {
  InstallFfmpegLog();
  context_array_ =
      memory_->AllocKernelMemory(kContextArrayBytes, 256, memory::kKernelMemoryPhysical);
  if (!context_array_) return X_STATUS_NO_MEMORY;
  const uint32_t physical_address = memory_->PhysicalAddressOf(context_array_);
  auto* const records =
      reinterpret_cast<XmaContextRecord*>(memory_->HostAddressOfPhysical(physical_address));
  for (uint32_t id = 0; id < kXmaContextCount; ++id)
    contexts_[id].Setup(id, memory_, &decoders_, &records[id]);
  registers_[kXmaContextArrayAddress] = physical_address;
  // The first read of the current index thus gives 1 and leaves 2 here.
  registers_[kXmaNextContextIndex] = 1;

  // The worker has to run before a guest can reach the registers, since a kick waits for it inside
  // WriteRegister.
  const X_STATUS status =
      worker_.Start(kernel_state, "XMA Decoder", [this] { WorkerThreadMain(); });
  if (XFailed(status)) return status;

  // The registers come last, because a mapped range cannot be taken back.
  memory_->AddVirtualMappedRange(
      kXmaRegisterBase, 0xFFFF0000, 0xFFFF, this,
      [](void*, void* self, uint32_t address) {
        return static_cast<XmaDecoder*>(self)->ReadRegister(address);
      },
      [](void*, void* self, uint32_t address, uint32_t value) {
        static_cast<XmaDecoder*>(self)->WriteRegister(address, value);
      });
  ZUB_DEBUG(Apu, "XMA: Registered MMIO handlers at 0x7FEA0000-0x7FEAFFFF");
  return X_STATUS_SUCCESS;
}

void XmaDecoder::Shutdown() {
  if (!context_array_) return;
  // The worker goes first, because its steps use the records that are freed below.
  worker_.Stop();
  for (XmaContext& context : contexts_) context.Release();
  // With the address back at 0, AllocateContext answers 0, GetContextId answers -1 and a second
  // Shutdown does nothing.
  memory_->FreeKernelMemory(std::exchange(context_array_, 0));
}

void XmaDecoder::WorkerThreadMain() {
  thread::Wait(worker_.wake_event(), false);
  // The event does not say who was kicked, so each context is asked in the order of ids.
  for (XmaContext& context : contexts_) context.Work();
}

// The lowest free id wins. 0 means that all are taken or that there is no array.
uint32_t XmaDecoder::AllocateContext() {
  for (uint32_t id = 0; id < kXmaContextCount && context_array_; ++id) {
    if (contexts_[id].Allocate()) return context_array_ + id * sizeof(XmaContextRecord);
  }
  return 0;
}

void XmaDecoder::ReleaseContext(uint32_t context) {
  if (const int32_t id = GetContextId(context); id >= 0) contexts_[id].Release();
}

bool XmaDecoder::BlockOnContext(uint32_t context, bool poll) {
  const int32_t id = GetContextId(context);
  return id < 0 || contexts_[id].Block(poll);
}

int32_t XmaDecoder::GetContextId(uint32_t context) const {
  const uint32_t offset = context - context_array_;
  // An address below the array wraps and fails the same test as one behind it. Without the check
  // for 0, small addresses would pass as contexts when there is no array.
  if (!context_array_ || offset >= kContextArrayBytes) return -1;
  return static_cast<int32_t>(offset / sizeof(XmaContextRecord));
}

uint32_t XmaDecoder::ReadRegister(uint32_t address) {
  // The 64 KB range holds 0x4000 registers of 4 bytes: 0x7FEA0010 gives index 4.
  const uint32_t index = address / 4 % kRegisterCount;
  if (index == kXmaCurrentContextIndex) {
    // Guests wait until the hardware has gone past a context.
    const uint32_t current = registers_[index] = registers_[kXmaNextContextIndex].load();
    // Each read moves the index on by one, whatever the worker is doing. After 319 comes 0.
    registers_[kXmaNextContextIndex] = (current + 1) % kXmaContextCount;
  } else if (index != kXmaContextArrayAddress) {
    ZUB_DEBUG(Apu, "XMA: Read from {}", DescribeRegister(index));
  }
  return ByteSwap(registers_[index].load());
}

void XmaDecoder::WriteRegister(uint32_t address, uint32_t value) {
  const uint32_t index = address / 4 % kRegisterCount;
  value = registers_[index] = ByteSwap(value);
  const auto for_each_context = [&](XmaRegister group, void (XmaContext::*act)()) {
    // `bits & (bits - 1)` drops the lowest set bit. The value 5 in a group's second register
    // reaches contexts 32 and 34.
    for (uint32_t bits = value; bits; bits &= bits - 1) {
      (contexts_[(index - group) * kContextsPerRegister + std::countr_zero(bits)].*act)();
    }
  };
  if (IsInGroup(index, kXmaKick)) {
    for_each_context(kXmaKick, &XmaContext::Enable);
    // All contexts are enabled before the wake-up, or the worker's round could pass one that is
    // not kicked yet. The waits come last, so one round can serve them all.
    worker_.wake_event()->Set();
    for_each_context(kXmaKick, &XmaContext::WaitForStep);
  } else if (IsInGroup(index, kXmaLock)) {
    for_each_context(kXmaLock, &XmaContext::Disable);
  } else if (IsInGroup(index, kXmaClear)) {
    for_each_context(kXmaClear, &XmaContext::Clear);
  } else {
    ZUB_DEBUG(Apu, "XMA: Write to {}: {:08X}", DescribeRegister(index), value);
  }
}

}  // namespace zub::audio
