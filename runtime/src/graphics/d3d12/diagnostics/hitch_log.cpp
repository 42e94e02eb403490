/*
 * Turns the time of a finished stage into a hitch if it reached the threshold. A scope closes its
 * stage here, the hitch goes into a window that all scopes share, and now and then that window
 * yields a summary of its worst stages.
 */
#include "diagnostics/hitch_log.h"

#include <algorithm>
#include <utility>

#include "zub/core/log.h"
#include "zub/ui/hitch_window.h"

namespace zub::graphics::d3d12 {
namespace {

using ui::Hitch;
using ui::Milliseconds;

void Qx4LogHitchSummary(const Hitch& hitch) {
  static ui::HitchWindow window;
  const auto summary = window.Add(hitch, FLAGS(qx4_gpu_hitch_summary_frames));
  if (!summary) return;
  ZUB_WARN(Gpu, "[QX4 hitch summary] frames={}..{} hitches={}", summary->first_frame, hitch.frame,
           summary->hitch_count);
  for (size_t rank = 1; const ui::HitchWindow::Stage& stage : summary->worst_stages) {
    ZUB_WARN(Gpu,
             "[QX4 hitch summary] #{} stage={} count={} avg={:.3f}ms max={:.3f}ms max_frame={} "
             "max_item={}",
             rank, stage.worst.stage, stage.count, stage.average_milliseconds(),
             Milliseconds(stage.worst.microseconds), stage.worst.frame, stage.worst.item);
    ++rank;
  }
}

void Qx4LogHitch(const Hitch& hitch) {
  // A threshold of 0 counts as 1, so stages of 0 us are still left out.
  const uint32_t threshold = std::max(FLAGS(qx4_gpu_hitch_threshold_us), 1u);
  // The flag may have been turned off since the stage began.
  if (!FLAGS(qx4_gpu_hitch_profiling) || hitch.microseconds < threshold) return;
  Qx4LogHitchSummary(hitch);
  if (FLAGS(qx4_gpu_hitch_log_individual)) {
    ZUB_WARN(Gpu, "[QX4 hitch] stage={} elapsed={:.3f}ms frame={} item={} threshold={:.3f}ms",
             hitch.stage, Milliseconds(hitch.microseconds), hitch.frame, hitch.item,
             Milliseconds(threshold));
  }
}

}  // namespace

void Qx4HitchScope::Close() {
  const uint64_t elapsed =
      (std::chrono::steady_clock::now() - start_) / std::chrono::microseconds(1);
  // Clearing `stage_` keeps the destructor from reporting the stage again.
  Qx4LogHitch({std::exchange(stage_, nullptr), elapsed, frame_, item_});
}

}  // namespace zub::graphics::d3d12
