// Kernel services that guests, or the GPU, ask for all the time.

#include <benchmark/benchmark.h>

#include <mutex>

#include "platform/guest_code.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/kernel/video_mode.h"
#include "zub/system/export_tables.h"
#include "zub/system/function_dispatcher.h"
#include "zub/system/kernel_state.h"
#include "zub/system/memory.h"
#include "zub/system/thread.h"

extern "C" {
// Times two kernel services from the host's side: filling in a video mode, and entering and
// leaving a critical section, with std::mutex as the yardstick. For the critical section a small
// kernel is put together and LockAndUnlock becomes the entry point of a guest thread. A guest
// function receives just a context and a base, so the benchmark's state reaches it through
// guest_state.
void __imp__RtlInitializeCriticalSection(PPCContext& context, uint8_t* base);
void __imp__RtlEnterCriticalSection(PPCContext& context, uint8_t* base);
void __imp__RtlLeaveCriticalSection(PPCContext& context, uint8_t* base);
}

namespace {

using zub::system::KernelState;

void FillVideoMode(benchmark::State& state) {
  zub::kernel::xboxkrnl::GuestVideoMode mode;
  for (auto _ : state) {
    zub::kernel::xboxkrnl::FillVideoMode(&mode);
    benchmark::DoNotOptimize(mode);
  }
}
BENCHMARK(FillVideoMode);

// The measured loop runs as guest code does, on a guest thread.
benchmark::State* guest_state;

void LockAndUnlock(PPCContext& context, uint8_t* base) {
  const uint32_t section = KernelState::Shared()->memory()->AllocKernelMemory(28);
  context.r3.u64 = section;
  __imp__RtlInitializeCriticalSection(context, base);
  for (auto _ : *guest_state) {
    // r3 carries the argument, and is set in each round rather than expected to survive the calls.
    context.r3.u64 = section;
    __imp__RtlEnterCriticalSection(context, base);
    benchmark::ClobberMemory();
    __imp__RtlLeaveCriticalSection(context, base);
  }
}

void GuestCriticalSection(benchmark::State& state) {
  constexpr uint32_t kImageBase = 0x82000000, kCodeBase = 0x82010000;
  // Set before the thread exists, because LockAndUnlock reads it there.
  guest_state = &state;
  zub::memory::Memory memory;
  memory.Initialize();
  zub::runtime::ExportTableSet export_tables;
  zub::runtime::FunctionDispatcher dispatcher(&memory, &export_tables);
  // The code, 0x82010000 to 0x82010FFF, lies inside the image, 0x82000000 to 0x8201FFFF.
  // LockAndUnlock takes its first address.
  dispatcher.InitializeFunctionTable(kCodeBase, 0x1000, kImageBase, 0x20000, true);
  dispatcher.SetFunction(kCodeBase, LockAndUnlock);
  zub::filesystem::VirtualFileSystem file_system;
  KernelState kernel({.memory = &memory,
                      .function_dispatcher = &dispatcher,
                      .export_tables = &export_tables,
                      .file_system = &file_system});
  const auto thread =
      zub::system::MakeObject<zub::system::XThread>(&kernel, 0x4000, 0, kCodeBase, 0, 0, true);
  thread->Create();
  // Waits for the thread to end: the state, the memory and the kernel that it uses are gone once
  // this function returns.
  thread->WaitForSignal(0, 0, false, nullptr);
}
// The loop runs on another thread, so this thread's CPU time would say nothing about it.
BENCHMARK(GuestCriticalSection)->UseRealTime();

void StandardMutex(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) {
    mutex.lock();
    benchmark::ClobberMemory();
    mutex.unlock();
  }
}
BENCHMARK(StandardMutex)->UseRealTime();

}  // namespace
