// What recompiled code costs beside the C++ that it stands for: indirect calls beside virtual ones,
// big-endian accesses beside plain ones, and calls from the host.

#include <benchmark/benchmark.h>

#include <vector>

#include "guest_program.h"
#include "zub/guest/recompiled.h"

namespace zub::guest {
namespace {

// Compares guest and host costs per call and per word. The guest side runs functions in the form
// of recompiled code, on a program and a thread that the fixture makes for the benchmark; the host
// side does the same work with a virtual call and with volatile 32-bit accesses. The loops sit
// inside the measured functions, so the item counts multiply the iterations by kCalls or kWords.
constexpr uint32_t kCalls = 1000;
constexpr uint32_t kWords = 1024;

ZUB_GUEST_FUNCTION(bench_Count) { ctx.r3.s64 += 1; }

ZUB_GUEST_FUNCTION(bench_CallIndirectly) {
  for (uint32_t i = 0; i < kCalls; ++i) {
    // The target is copied from r31 in each round; bench_Count changes r3 alone, so r31 holds for
    // all 1000 calls.
    ctx.ctr.u64 = ctx.r31.u64;
    ctx.lr = 0x820C0F10;
    IndirectTarget(kImage, ctx, base)(ctx, base);
  }
}

ZUB_GUEST_FUNCTION(bench_Copy) {
  // The count is tested after the body, so kWords has to be at least 1: from 0 the 32-bit
  // decrement would wrap and the loop would run 2^32 times.
  ctx.ctr.s64 = kWords;
  do {
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r4.u32);
    ctx.r4.s64 += 4;
    ctx.r11.s64 += 1;
    Store<uint32_t>(base, ctx.r3.u32, ctx.r11.u32);
    ctx.r3.s64 += 4;
  } while (--ctx.ctr.u32 != 0);
}

class GuestCode : public benchmark::Fixture {
 public:
  void SetUp(benchmark::State&) override {
    program_ = std::make_unique<test::GuestProgram>();
    thread_ = std::make_unique<test::GuestThread>(*program_);
  }
  void TearDown(benchmark::State&) override {
    // The thread was made from *program_, so it goes first.
    thread_.reset();
    program_.reset();
  }

 protected:
  std::unique_ptr<test::GuestProgram> program_;
  std::unique_ptr<test::GuestThread> thread_;
};

BENCHMARK_F(GuestCode, IndirectCall)(benchmark::State& state) {
  PPCContext& ctx = thread_->context();
  ctx.r31.u64 = program_->dispatcher.AllocateThunk(bench_Count, 0);
  for (auto _ : state) bench_CallIndirectly(ctx, program_->memory.virtual_membase());
  state.SetItemsProcessed(state.iterations() * kCalls);
}

struct Counter {
  virtual ~Counter() = default;
  virtual void Count() = 0;
  uint64_t count = 0;
};
struct OneCounter final : Counter {
  [[gnu::noinline]] void Count() override { ++count; }
};

[[gnu::noinline]] void CallVirtually(Counter& counter) {
  for (uint32_t i = 0; i < kCalls; ++i) counter.Count();
}

void VirtualCall(benchmark::State& state) {
  std::unique_ptr<Counter> counter = std::make_unique<OneCounter>();
  // Hides what the pointer refers to, so that the compiler can't resolve the virtual call at
  // compile time.
  benchmark::DoNotOptimize(counter);
  for (auto _ : state) CallVirtually(*counter);
  state.SetItemsProcessed(state.iterations() * kCalls);
}
BENCHMARK(VirtualCall);

BENCHMARK_F(GuestCode, LoadAndStore)(benchmark::State& state) {
  PPCContext& ctx = thread_->context();
  const uint32_t target = program_->memory.AllocKernelMemory(4 * kWords);
  const uint32_t source = program_->memory.AllocKernelMemory(4 * kWords);
  for (auto _ : state) {
    // bench_Copy moves both registers on by 4 for each word. Without the reset the second
    // iteration would start 4096 bytes further, behind both blocks.
    ctx.r3.u64 = target;
    ctx.r4.u64 = source;
    bench_Copy(ctx, program_->memory.virtual_membase());
  }
  state.SetItemsProcessed(state.iterations() * kWords);
}

void PlainLoadAndStore(benchmark::State& state) {
  std::vector<uint32_t> from(kWords), to(kWords);
  // volatile demands one 32-bit load and one store per word, as in bench_Copy, and rules out
  // vector instructions.
  const volatile uint32_t* source = from.data();
  volatile uint32_t* target = to.data();
  for (auto _ : state) {
    for (uint32_t i = 0; i < kWords; ++i) target[i] = source[i] + 1;
  }
  state.SetItemsProcessed(state.iterations() * kWords);
}
BENCHMARK(PlainLoadAndStore);

BENCHMARK_F(GuestCode, ExecuteWithArgs)(benchmark::State& state) {
  const uint32_t function = program_->dispatcher.AllocateThunk(bench_Count, 0);
  for (auto _ : state) benchmark::DoNotOptimize(thread_->Call(function, {1, 2, 3}));
}

}  // namespace
}  // namespace zub::guest
