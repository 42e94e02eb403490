#include "diagnostics/hitch_log.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>
#include <vector>

#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

struct Hitch {
  std::string_view stage;
  uint64_t microseconds;
  uint64_t frame;
  uint64_t item;
};

// The hitches of some frames, by stage. The first hitch after those frames has them told.
class HitchSummary {
 public:
  void Add(const Hitch& hitch, uint32_t frame_count) {
    if (first_frame_ == 0) StartWindow(hitch.frame, frame_count);
    Count(hitch);
    if (hitch.frame < end_frame_) return;
    Log(hitch.frame);
    StartWindow(hitch.frame, frame_count);
  }

 private:
  static constexpr size_t kMaxStages = 64;
  static constexpr size_t kLoggedStages = 6;

  struct Stage {
    Hitch worst;
    uint64_t count = 0;
    uint64_t total_microseconds = 0;
  };

  void StartWindow(uint64_t frame, uint32_t frame_count) {
    stages_.clear();
    first_frame_ = frame;
    end_frame_ = frame + frame_count;
  }

  void Count(const Hitch& hitch) {
    auto stage = std::ranges::find(stages_, hitch.stage, [](auto& s) { return s.worst.stage; });
    if (stage == stages_.end()) {
      if (stages_.size() == kMaxStages) return;
      stage = stages_.insert(stage, {hitch});
    }
    ++stage->count;
    stage->total_microseconds += hitch.microseconds;
    if (hitch.microseconds > stage->worst.microseconds) stage->worst = hitch;
  }

  void Log(uint64_t last_frame) {
    std::ranges::sort(stages_, std::greater(), [](auto& s) { return s.worst.microseconds; });
    uint64_t hitches = 0;
    for (const Stage& stage : stages_) hitches += stage.count;
    ZUB_WARN(Gpu, "[QX4 hitch summary] frames={}..{} hitches={}", first_frame_, last_frame,
             hitches);
    for (size_t i = 0; i < std::min(stages_.size(), kLoggedStages); ++i) {
      const auto& [worst, count, total] = stages_[i];
      ZUB_WARN(Gpu,
               "[QX4 hitch summary] #{} stage={} count={} avg={:.3f}ms max={:.3f}ms max_frame={} "
               "max_item={}",
               i + 1, worst.stage, count, total / 1000.0 / count, worst.microseconds / 1000.0,
               worst.frame, worst.item);
    }
  }

  std::vector<Stage> stages_;
  uint64_t first_frame_ = 0;  // 0: not started
  uint64_t end_frame_ = 0;
};

void Qx4LogHitchSummary(const Hitch& hitch) {
  static HitchSummary summary;
  if (const uint32_t frames = FLAGS(qx4_gpu_hitch_summary_frames)) summary.Add(hitch, frames);
}

void Qx4LogHitch(const Hitch& hitch) {
  const uint32_t threshold = std::max(FLAGS(qx4_gpu_hitch_threshold_us), 1u);
  if (!FLAGS(qx4_gpu_hitch_profiling) || hitch.microseconds < threshold) return;
  Qx4LogHitchSummary(hitch);
  if (FLAGS(qx4_gpu_hitch_log_individual)) {
    ZUB_WARN(Gpu, "[QX4 hitch] stage={} elapsed={:.3f}ms frame={} item={} threshold={:.3f}ms",
             hitch.stage, hitch.microseconds / 1000.0, hitch.frame, hitch.item, threshold / 1000.0);
  }
}

}  // namespace

void Qx4HitchScope::Close() {
  const uint64_t elapsed =
      (std::chrono::steady_clock::now() - start_) / std::chrono::microseconds(1);
  Qx4LogHitch({std::exchange(stage_, nullptr), elapsed, frame_, item_});
}

}  // namespace zub::graphics::d3d12
