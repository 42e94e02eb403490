// The clock of the renderer's statistics.
#pragma once

#include <chrono>
#include <cstdint>

namespace qx4::d3d9 {

inline uint64_t NowNs() {
  return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Adds the time of its scope to a total, and costs nothing but a test while it is not enabled.
class ScopedNsTimer {
 public:
  ScopedNsTimer(bool enabled, uint64_t& total_ns)
      : total_ns_(enabled ? &total_ns : nullptr), start_ns_(enabled ? NowNs() : 0) {}
  ~ScopedNsTimer() {
    if (total_ns_) *total_ns_ += NowNs() - start_ns_;
  }
  ScopedNsTimer(const ScopedNsTimer&) = delete;

 private:
  uint64_t* const total_ns_;
  const uint64_t start_ns_;
};

// Times steps that follow each other: each lap goes to a total of its own.
class Stopwatch {
 public:
  explicit Stopwatch(bool enabled) : enabled_(enabled), lap_start_ns_(enabled ? NowNs() : 0) {}

  void Lap(uint64_t& total_ns) {
    if (!enabled_) return;
    const uint64_t now = NowNs();
    total_ns += now - lap_start_ns_;
    lap_start_ns_ = now;
  }

 private:
  const bool enabled_;
  uint64_t lap_start_ns_;
};

}  // namespace qx4::d3d9
