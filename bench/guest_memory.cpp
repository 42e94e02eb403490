// Faults that the runtime serves, and the arming of write watches.

#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/mman.h>

#include <chrono>
#include <cstdlib>
#include <cstring>

#include "zub/core/host_exceptions.h"
#include "zub/memory/memory.h"

namespace {

using zub::memory::Memory;

// Times faults on guest addresses, and the change of protection that leads to them, each beside a
// bare host mechanism. The benchmarks that need guest memory share one Memory, made on first use,
// and three of them also one 16 MiB block. Where an iteration has steps that must not count,
// SecondsOf times the one that does and the result is reported as manual time.
constexpr uint32_t kPage = 0x1000;
constexpr uint32_t kBlock = 0x1000000;

Memory& GuestMemory() {
  static Memory memory;
  static const bool initialized = memory.Initialize();
  if (!initialized) std::abort();
  return memory;
}

// The address of 16 MiB of physical memory that are in use.
uint32_t PhysicalBlock() {
  static const uint32_t address = [] {
    uint32_t result;
    GuestMemory()
        .HeapForAddress(0xA0000000)
        ->Alloc(kBlock, 0, zub::memory::kMemoryAllocationReserveCommit,
                zub::memory::kMemoryProtectReadWrite, false, &result);
    // Writes to the whole block once, so that first touches of its pages don't fall into a
    // measurement.
    GuestMemory().FillGuest(result, kBlock, 1);
    return result;
  }();
  return address;
}

template <class Action>
double SecondsOf(Action&& action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The yardstick of the faults: a signal that does nothing.
void SignalAlone(benchmark::State& state) {
  signal(SIGUSR1, [](int) {});
  for (auto _ : state) raise(SIGUSR1);
}
BENCHMARK(SignalAlone);

void FaultServedByHandler(benchmark::State& state) {
  const auto step_over = [](zub::HostException* exception, void*) {
    // With rcx as its base, the faulting load is two bytes long (8B 01), so adding 2 resumes at
    // the instruction after it.
    exception->context->rip += 2;
    return true;
  };
  zub::AddHostExceptionHandler(step_over, nullptr);
  // The "c" constraint fixes the length that step_over relies on: a base such as r8 would add a
  // prefix byte. The loaded value is not used.
  for (auto _ : state) asm volatile("movl (%0), %%eax" : : "c"(0x1234ull) : "eax", "memory");
  zub::RemoveHostExceptionHandler(step_over, nullptr);
}
BENCHMARK(FaultServedByHandler);

uint32_t ReadRegister(void*, void*, uint32_t address) { return address; }

void DeviceRegisterFault(benchmark::State& state) {
  // Static, because the library may call this function several times while it looks for an
  // iteration count, and the range is to be added once. The mask keeps the upper 16 bits:
  // 0x7FC81000 & 0xFFFF0000 is 0x7FC80000, so the address read below falls into the range.
  static const bool mapped = GuestMemory().AddVirtualMappedRange(0x7FC80000, 0xFFFF0000, 0xFFFF,
                                                                 nullptr, ReadRegister, nullptr);
  benchmark::DoNotOptimize(mapped);
  auto* const device_register = GuestMemory().TranslateVirtual<volatile uint32_t>(0x7FC81000);
  for (auto _ : state) benchmark::DoNotOptimize(uint32_t{*device_register});
}
BENCHMARK(DeviceRegisterFault);

void WatchFault(benchmark::State& state) {
  const uint32_t address = PhysicalBlock();
  const uint32_t physical = GuestMemory().PhysicalAddressOf(address);
  auto* const callback = GuestMemory().AddPhysicalWriteCallback(
      [](void*, uint32_t start, uint32_t length, bool) {
        return std::pair{start, length};
      },
      nullptr);
  uint32_t offset = 0;
  for (auto _ : state) {
    // Each iteration takes the next page, from 0x1000 on, and returns to offset 0 after 4096
    // pages. Arming the watch stays outside the timing; only the write is inside.
    offset = (offset + kPage) % kBlock;
    GuestMemory().WatchPhysicalRange(physical + offset, kPage);
    state.SetIterationTime(SecondsOf(
        [&] { *GuestMemory().TranslateVirtual<volatile uint32_t>(address + offset) = 1; }));
  }
  GuestMemory().RemovePhysicalWriteCallback(callback);
}
BENCHMARK(WatchFault)->UseManualTime();

// The yardstick of arming: the host's call alone.
void ProtectBlock(benchmark::State& state) {
  void* const block = GuestMemory().TranslateVirtual(PhysicalBlock());
  for (auto _ : state) {
    state.SetIterationTime(SecondsOf([&] { mprotect(block, kBlock, PROT_READ); }));
    // Not timed: the block has to be writable again before memset, and the next iteration has to
    // start from a writable block.
    mprotect(block, kBlock, PROT_READ | PROT_WRITE);
    std::memset(block, 1, kBlock);
  }
}
BENCHMARK(ProtectBlock)->UseManualTime();

void ArmWatchesOfBlock(benchmark::State& state) {
  const uint32_t address = PhysicalBlock();
  const uint32_t physical = GuestMemory().PhysicalAddressOf(address);
  for (auto _ : state) {
    state.SetIterationTime(SecondsOf([&] { GuestMemory().WatchPhysicalRange(physical, kBlock); }));
    // Not timed: the write is reported first, then the whole block is filled, as ProtectBlock does
    // with memset, so that the two stay comparable.
    GuestMemory().ReportWrite(physical, kBlock);
    GuestMemory().FillGuest(address, kBlock, 1);
  }
}
BENCHMARK(ArmWatchesOfBlock)->UseManualTime();

}  // namespace
