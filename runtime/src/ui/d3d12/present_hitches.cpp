#include "zub/ui/d3d12/present_hitches.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <span>

#include "zub/core/log.h"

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

constexpr size_t kStagesInSummary = 6;

struct StageHitches {
  const char* stage;
  uint64_t count;
  uint64_t total_us;
  uint64_t longest_us;
  uint64_t longest_present;
};

// The hitches of a run of presents. It ends with the first hitch from `end` on.
struct HitchWindow {
  uint64_t start = 0;  // 0: there has been no hitch yet
  uint64_t end = 0;
  std::array<StageHitches, 32> table{};
  size_t stage_count = 0;

  std::span<StageHitches> stages() { return std::span(table).first(stage_count); }
};

HitchWindow window;

double Milliseconds(double microseconds) { return microseconds / 1000; }

void CountHitch(const char* stage, uint64_t elapsed_us, uint64_t present_index) {
  size_t index = 0;
  while (index < window.stage_count && std::strcmp(window.table[index].stage, stage)) ++index;
  if (index == window.table.size()) return;
  if (index == window.stage_count) window.table[window.stage_count++].stage = stage;

  StageHitches& hitches = window.table[index];
  ++hitches.count;
  hitches.total_us += elapsed_us;
  if (elapsed_us <= hitches.longest_us) return;
  hitches.longest_us = elapsed_us;
  hitches.longest_present = present_index;
}

void Qx4LogPresentHitchSummary(uint64_t present_index) {
  const std::span<StageHitches> stages = window.stages();
  uint64_t count = 0;
  for (const StageHitches& hitches : stages) count += hitches.count;
  ZUB_WARN(Core, "[QX4 present hitch summary] presents={}..{} hitches={}", window.start,
           present_index, count);

  std::ranges::sort(stages, std::greater(), &StageHitches::longest_us);
  for (size_t i = 0; i < std::min(stages.size(), kStagesInSummary); ++i) {
    const StageHitches& hitches = stages[i];
    ZUB_WARN(Core,
             "[QX4 present hitch summary] #{} stage={} count={} avg={:.3f}ms max={:.3f}ms "
             "max_present={}",
             i + 1, hitches.stage, hitches.count, Milliseconds(hitches.total_us) / hitches.count,
             Milliseconds(hitches.longest_us), hitches.longest_present);
  }
}

}  // namespace

void Qx4RecordPresentStage(const char* stage, uint64_t elapsed_us, uint64_t present_index) {
  const uint64_t threshold_us = std::max(FLAGS(qx4_present_hitch_threshold_us), 1u);
  if (!FLAGS(qx4_present_hitch_profiling) || elapsed_us < threshold_us) return;

  if (const uint64_t length = FLAGS(qx4_present_hitch_summary_frames)) {
    if (!window.start) window = {present_index, present_index + length};
    CountHitch(stage, elapsed_us, present_index);
    if (present_index >= window.end) {
      Qx4LogPresentHitchSummary(present_index);
      window = {present_index, present_index + length};
    }
  }
  if (FLAGS(qx4_present_hitch_log_individual)) {
    ZUB_WARN(Core, "[QX4 present hitch] stage={} elapsed={:.3f}ms present={} threshold={:.3f}ms",
             stage, Milliseconds(elapsed_us), present_index, Milliseconds(threshold_us));
  }
}

}  // namespace zub::ui::d3d12
