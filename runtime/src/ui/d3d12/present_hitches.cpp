/*
 * Times that presenter stages took enter through Qx4RecordPresentStage, which drops them unless
 * profiling is on and the threshold is reached. What remains goes into one window, shared by all
 * calls, and from there to the log as a periodic summary, and also one by one if that is asked
 * for. As only hitches reach the window, a summary is logged with the first hitch at or after the
 * end of its interval, not at the end itself.
 */
#include "zub/ui/d3d12/present_hitches.h"

#include <algorithm>

#include "zub/core/log.h"
#include "zub/ui/hitch_window.h"

ZUB_FLAG_BOOL(qx4_present_hitch_profiling, false, "UI/D3D12",
              "QX4 diagnostic: log D3D12 presenter stages that exceed the hitch threshold");
ZUB_FLAG_BOOL(qx4_present_hitch_log_individual, false, "UI/D3D12",
              "QX4 diagnostic: log every presenter hitch immediately instead of summary-only");
ZUB_FLAG_UINT32(qx4_present_hitch_threshold_us, 4000, "UI/D3D12",
                "QX4 D3D12 presenter hitch logging threshold in microseconds")
    .range(100, 1000000);
ZUB_FLAG_UINT32(qx4_present_hitch_summary_frames, 600, "UI/D3D12",
                "QX4 D3D12 presenter hitch summary interval in presents, or 0 to disable")
    .range(0, 60000);

namespace zub::ui::d3d12 {
namespace {

void Qx4LogPresentHitchSummary(const Hitch& hitch) {
  static HitchWindow window;
  const auto summary = window.Add(hitch, FLAGS(qx4_present_hitch_summary_frames));
  if (!summary) return;
  ZUB_WARN(Core, "[QX4 present hitch summary] presents={}..{} hitches={}", summary->first_frame,
           hitch.frame, summary->hitch_count);
  for (size_t rank = 1; const HitchWindow::Stage& stage : summary->worst_stages) {
    ZUB_WARN(Core,
             "[QX4 present hitch summary] #{} stage={} count={} avg={:.3f}ms max={:.3f}ms "
             "max_present={}",
             rank, stage.worst.stage, stage.count, stage.average_milliseconds(),
             Milliseconds(stage.worst.microseconds), stage.worst.frame);
    ++rank;
  }
}

}  // namespace

void Qx4RecordPresentStage(const char* stage, uint64_t elapsed_us, uint64_t present_index) {
  // With at least 1 here, a stage that took zero microseconds can't count as a hitch.
  const uint64_t threshold_us = std::max(FLAGS(qx4_present_hitch_threshold_us), 1u);
  if (!FLAGS(qx4_present_hitch_profiling) || elapsed_us < threshold_us) return;

  // A summary that this hitch completes already counts it, and is logged ahead of the hitch's own
  // line.
  Qx4LogPresentHitchSummary({stage, elapsed_us, present_index});
  if (FLAGS(qx4_present_hitch_log_individual)) {
    ZUB_WARN(Core, "[QX4 present hitch] stage={} elapsed={:.3f}ms present={} threshold={:.3f}ms",
             stage, Milliseconds(elapsed_us), present_index, Milliseconds(threshold_us));
  }
}

}  // namespace zub::ui::d3d12
