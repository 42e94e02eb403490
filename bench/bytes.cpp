// Byte-swapping copies beside memcpy, for data in the cache and far outside it, and the guest's
// clock.

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "zub/core/clock.h"
#include "zub/core/swap_copy.h"

namespace {

// 16 KiB for each of the two buffers, against 256 MiB for each.
constexpr int64_t kInCache = 16 << 10;
constexpr int64_t kOutside = 256 << 20;

// Drops memcpy's return value, which gives it the form of the swapping copies, so that it can
// stand in their place as `kCopy`.
void Memcpy(void* destination, const void* source, size_t count) {
  std::memcpy(destination, source, count);
}

// The copies take a count of elements, not bytes, so `kWidth` must be the element size of `kCopy`.
// For 16 KiB and a width of 4, the count is 4096.
template <auto kCopy, size_t kWidth>
void Copy(benchmark::State& state) {
  const size_t size = state.range(0);
  // Filling both buffers touches their pages before the timing starts.
  std::vector<char> source(size, 1);
  std::vector<char> destination(size, 2);
  for (auto _ : state) {
    kCopy(destination.data(), source.data(), size / kWidth);
    // The buffers are never read, so the compiler is told that they might be.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

BENCHMARK(Copy<Memcpy, 1>)->Arg(kInCache)->Arg(kOutside);
BENCHMARK(Copy<zub::SwapCopy16Unaligned, 2>)->Arg(kInCache)->Arg(kOutside);
BENCHMARK(Copy<zub::SwapCopy32Unaligned, 4>)->Arg(kInCache)->Arg(kOutside);
BENCHMARK(Copy<zub::SwapCopy64Unaligned, 8>)->Arg(kInCache)->Arg(kOutside);

void ReadGuestClock(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(zub::GuestClock::ReadGuestTicks());
}
BENCHMARK(ReadGuestClock);

}  // namespace
