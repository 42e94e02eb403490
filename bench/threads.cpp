// Waits, locks and the marks between guest code and the host, beside what the host itself offers.

#include <benchmark/benchmark.h>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "platform/guest_code.h"
#include "platform/synchronization.h"
#include "zub/core/global_mutex.h"
#include "zub/core/timer_queue.h"

namespace {

// Times single operations of synchronization: an event without a waiter, a timer's callback, two
// threads waking each other, mutexes, and the passage between guest code and the host. WakeInTurn
// and LockMutex hold the loops, and their callers supply the primitive. Here each thread has its
// own auto-reset event, which the wait of no duration resets, so four threads show what separate
// events cost one another.
void SetAndTestFreeEvent(benchmark::State& state) {
  const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  for (auto _ : state) {
    SetEvent(event);
    benchmark::DoNotOptimize(WaitForSingleObject(event, 0));
  }
  CloseHandle(event);
}
BENCHMARK(SetAndTestFreeEvent)->Threads(1)->Threads(4);

// How long after its time the callback of a timer runs.
void TimerLateness(benchmark::State& state) {
  std::atomic<int64_t> lateness;
  for (auto _ : state) {
    const int64_t due_time = zub::thread::SteadyNanoseconds() + 1'000'000;
    // Means that the callback has not run. It has to be stored before the timer is scheduled, or
    // it could overwrite the result and the wait would not end.
    lateness = -1;
    zub::thread::ScheduleOneShotTimer(
        [&](void*) {
          lateness = zub::thread::SteadyNanoseconds() - due_time;
          lateness.notify_one();
        },
        nullptr, due_time);
    lateness.wait(-1);
    state.SetIterationTime(lateness * 1e-9);
  }
}
// The reported time is the lateness alone, while a round takes at least a millisecond. A fixed
// count keeps the library from adding rounds until the tiny times sum up.
BENCHMARK(TimerLateness)->UseManualTime()->Iterations(300);

// Two threads wake each other in turn; a round is two wake-ups.
template <class Word, class Signal, class Wait>
void WakeInTurn(benchmark::State& state, Word& ping, Word& pong, Signal signal, Wait wait) {
  std::atomic<bool> done{false};
  std::jthread other([&] {
    while (wait(ping), !done) signal(pong);
  });
  for (auto _ : state) {
    signal(ping);
    wait(pong);
  }
  // An inverted rate is the time for one wake-up: 1000 rounds in 10 ms are 2000 wake-ups of 5
  // microseconds.
  state.counters["per_wake"] = benchmark::Counter(
      2 * state.iterations(), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
  // Has to precede the signal. Otherwise the other thread could miss it and wait again, and the
  // jthread's destructor would join forever.
  done = true;
  signal(ping);
}

void WakeThreadByEvent(benchmark::State& state) {
  HANDLE ping = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  HANDLE pong = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  WakeInTurn(state, ping, pong, SetEvent,
             [](HANDLE event) { WaitForSingleObject(event, INFINITE); });
  CloseHandle(ping);
  CloseHandle(pong);
}
BENCHMARK(WakeThreadByEvent)->UseRealTime();

void WakeThreadByFutex(benchmark::State& state) {
  std::atomic<int> ping{0};
  std::atomic<int> pong{0};
  const auto signal = [](std::atomic<int>& word) {
    word = 1;
    syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
  };
  const auto wait = [](std::atomic<int>& word) {
    // The exchange takes the signal. The kernel puts the thread to sleep only if the word is still
    // 0, so a signal that arrives in between is not lost; the loop covers wake-ups without one.
    while (!word.exchange(0)) {
      syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, 0, nullptr, nullptr, 0);
    }
  };
  WakeInTurn(state, ping, pong, signal, wait);
}
BENCHMARK(WakeThreadByFutex)->UseRealTime();

template <class Mutex>
void LockMutex(benchmark::State& state, Mutex& mutex) {
  for (auto _ : state) {
    const std::lock_guard lock(mutex);
    benchmark::ClobberMemory();
  }
}

void LockGlobalMutex(benchmark::State& state) { LockMutex(state, zub::GlobalMutex()); }
BENCHMARK(LockGlobalMutex)->Threads(1)->Threads(4)->UseRealTime();

void LockStdMutex(benchmark::State& state) {
  // Static, so that the four threads compete for one mutex; a local one would be each thread's
  // own.
  static std::mutex mutex;
  LockMutex(state, mutex);
}
BENCHMARK(LockStdMutex)->Threads(1)->Threads(4)->UseRealTime();

void LockStdRecursiveMutex(benchmark::State& state) {
  static std::recursive_mutex mutex;
  LockMutex(state, mutex);
}
BENCHMARK(LockStdRecursiveMutex)->Threads(1)->Threads(4)->UseRealTime();

// Kept out of line like PlainCall, so that the two differ by the HostScope alone.
[[gnu::noinline]] void HostCall() {
  const platform::HostScope host;
  benchmark::ClobberMemory();
}

[[gnu::noinline]] void PlainCall() { benchmark::ClobberMemory(); }

void CallHostFromGuestCode(benchmark::State& state) {
  // Entered once around the loop, so only the way to the host and back is timed; EnterGuestCode
  // times the entry itself.
  platform::RunGuestCode([&] {
    for (auto _ : state) HostCall();
  });
}
BENCHMARK(CallHostFromGuestCode);

void CallPlainFunction(benchmark::State& state) {
  for (auto _ : state) PlainCall();
}
BENCHMARK(CallPlainFunction);

void EnterGuestCode(benchmark::State& state) {
  for (auto _ : state) platform::RunGuestCode([] { benchmark::ClobberMemory(); });
}
BENCHMARK(EnterGuestCode);

}  // namespace
