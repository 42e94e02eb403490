// What the kernel costs guest code: a call beside that of a plain function, a critical section
// beside a mutex, waking a thread, looking a handle up, and what titles ask for in every frame.

#include <benchmark/benchmark.h>

#include <atomic>
#include <mutex>

#include "guest_kernel.h"
#include "platform/guest_code.h"
#include "zub/kernel/export_registry.h"
#include "zub/kernel/video_mode.h"
#include "zub/system/sync_objects.h"

namespace {

// Runs the handler as guest code does: directly, with the thread marked as a guest.
void CallExport(benchmark::State& state, const char* name) {
  // Times kernel exports called through their handlers, with a plain function and a std::mutex as
  // yardsticks, and some work of the kernel without guest code around it. The benchmarks that need
  // a kernel share the one from Kernel(), and those that need a current guest thread do their work
  // inside its Run. Handles, events and guest memory are prepared before the measured loops.
  const RecompiledFunction handler = zub::kernel::GetExportRegistry().Find(name);
  PPCContext context = {};
  platform::RunGuestCode([&] {
    for (auto _ : state) {
      // The base is null, so this suits only exports that don't reach guest memory through it.
      handler(context, nullptr);
      benchmark::ClobberMemory();
    }
  });
}
BENCHMARK_CAPTURE(CallExport, ConstantResult, "__imp__KeLockL2");
BENCHMARK_CAPTURE(CallExport, SmallImplementation, "__imp__XamUserGetMembershipTier");
BENCHMARK_CAPTURE(CallExport, PerformanceFrequency, "__imp__KeQueryPerformanceFrequency");

[[gnu::noinline]] void PlainFunction(PPCContext& context, uint8_t*) { context.r3.u64 = 0; }

void CallPlainFunction(benchmark::State& state) {
  RecompiledFunction function = PlainFunction;
  // Hides the pointer's value, so that the call stays indirect, like the one through a handler.
  benchmark::DoNotOptimize(function);
  PPCContext context = {};
  for (auto _ : state) {
    function(context, nullptr);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CallPlainFunction);

zub::test::GuestKernel& Kernel() {
  // Never deleted, so no destructor of the kernel runs among those of other statics at exit.
  static auto* const kernel = new zub::test::GuestKernel;
  return *kernel;
}

uint32_t NewEvent() {
  const auto handle = Kernel().New<zub::be_u32>();
  // Type 1 is an event that resets itself and 0 leaves it unsignalled: each signal releases one
  // wait, and nobody has to clear it between rounds.
  Kernel().Call("NtCreateEvent", handle, 0, 1, 0);
  return *handle;
}

void GuestCriticalSection(benchmark::State& state) {
  const RecompiledFunction enter = Kernel().FindExport("RtlEnterCriticalSection");
  const RecompiledFunction leave = Kernel().FindExport("RtlLeaveCriticalSection");
  Kernel().Run([&] {
    const uint32_t section = Kernel().New<zub::be_u32>(28).guest_address();
    Kernel().Call("RtlInitializeCriticalSection", section);
    // The current thread's state has to be fetched inside Run, where a guest thread is current.
    PPCContext& context = *zub::system::GuestThreadState::Current()->context();
    uint8_t* const base = Kernel().memory.virtual_membase();
    platform::RunGuestCode([&] {
      for (auto _ : state) {
        context.r3.u64 = section;
        enter(context, base);
        benchmark::ClobberMemory();
        leave(context, base);
      }
    });
  });
}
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

// An NtSetEvent wakes a guest thread that waits, and that thread answers the same way: two
// wake-ups.
void WakeGuestThreadAndBack(benchmark::State& state) {
  const RecompiledFunction set_event = Kernel().FindExport("NtSetEvent");
  const RecompiledFunction wait = Kernel().FindExport("NtWaitForSingleObjectEx");
  Kernel().Run([&] {
    const uint32_t request = NewEvent();
    const uint32_t answer = NewEvent();
    std::atomic<bool> done{false};
    const auto server = Kernel().Start([&] {
      for (bool last = false; !last;) {
        Kernel().Call(wait, request, 1, 0, 0);
        // Read before the answer is sent. Afterwards, the other side could already have set done
        // for its final request; the server would leave without answering it, and that last wait
        // would never end.
        last = done;
        Kernel().Call(set_event, answer, 0);
      }
    });
    // Each round signals the request and then waits for the answer, so at most one request is open
    // at a time.
    const auto ask = [&] {
      Kernel().Call(set_event, request, 0);
      Kernel().Call(wait, answer, 1, 0, 0);
    };
    for (auto _ : state) ask();
    // The server sits in its wait by now. Setting the flag alone would not wake it, so one more
    // request follows, which it answers before it leaves and can be joined.
    done = true;
    ask();
    Kernel().Join(server);
  });
}
BENCHMARK(WakeGuestThreadAndBack)->UseRealTime();

void LookUpHandle(benchmark::State& state) {
  zub::system::util::ObjectTable* table = Kernel().kernel_state->object_table();
  // With eight threads, each has an event of its own, but all look up in the same table.
  const auto event = zub::system::MakeObject<zub::system::XEvent>(Kernel().kernel_state.get());
  for (auto _ : state) benchmark::DoNotOptimize(table->ObjectRefForHandle(event->handle()));
}
BENCHMARK(LookUpHandle)->Threads(1)->Threads(8)->UseRealTime();

void FillVideoMode(benchmark::State& state) {
  zub::kernel::xboxkrnl::GuestVideoMode mode;
  for (auto _ : state) {
    zub::kernel::xboxkrnl::FillVideoMode(&mode);
    benchmark::DoNotOptimize(mode);
  }
}
BENCHMARK(FillVideoMode);

}  // namespace
