// Tells which stages of the command thread's work take too long. While `qx4_gpu_hitch_profiling` is
// off a stage costs one look at that flag.
#pragma once

#include <chrono>
#include <cstdint>

#include "zub/graphics/d3d12/flags.h"

namespace zub::graphics::d3d12 {

// Each step opens a scope of its own. A stage lasts until the next one of its scope, or to the
// scope's end. Labels are literals.
class Qx4HitchScope {
 public:
  // `item`: whatever tells this stage from its like, such as the number of a draw.
  Qx4HitchScope(uint64_t frame, uint64_t item) : frame_(frame), item_(item) {}
  Qx4HitchScope(const char* stage, uint64_t frame, uint64_t item) : Qx4HitchScope(frame, item) {
    Next(stage);
  }
  Qx4HitchScope(const Qx4HitchScope&) = delete;
  ~Qx4HitchScope() { End(); }

  void Next(const char* stage) {
    End();
    if (!FLAGS(qx4_gpu_hitch_profiling)) return;
    stage_ = stage;
    start_ = std::chrono::steady_clock::now();
  }

  void End() {
    if (stage_) Close();
  }

 private:
  void Close();

  const char* stage_ = nullptr;  // while one is measured
  uint64_t frame_;
  uint64_t item_;
  std::chrono::steady_clock::time_point start_;
};

}  // namespace zub::graphics::d3d12
