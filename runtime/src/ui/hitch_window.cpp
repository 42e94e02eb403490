/*
 * Hitches are collected by stage until one arrives whose frame is at or past the window's end.
 * That one is still counted, then the summary is made and the next window starts at its frame.
 */
#include "zub/ui/hitch_window.h"

#include <algorithm>
#include <functional>

namespace zub::ui {
namespace {

constexpr size_t kStagesInSummary = 6;

}  // namespace

std::optional<HitchWindow::Summary> HitchWindow::Add(const Hitch& hitch, uint32_t frame_count) {
  if (frame_count == 0) return std::nullopt;
  // Zero stands for a window that has not been started.
  if (first_frame_ == 0) Start(hitch.frame, frame_count);
  Count(hitch);
  if (hitch.frame < end_frame_) return std::nullopt;
  // Made before the restart, which clears the stages.
  Summary summary = Summarize();
  Start(hitch.frame, frame_count);
  return summary;
}

void HitchWindow::Start(uint64_t frame, uint32_t frame_count) {
  stages_.clear();
  first_frame_ = frame;
  end_frame_ = frame + frame_count;
}

void HitchWindow::Count(const Hitch& hitch) {
  auto stage =
      std::ranges::find(stages_, hitch.stage, [](const Stage& each) { return each.worst.stage; });
  if (stage == stages_.end()) stage = stages_.insert(stage, {hitch});
  ++stage->count;
  stage->total_microseconds += hitch.microseconds;
  // Of equally long hitches, the earliest stays the worst.
  if (hitch.microseconds > stage->worst.microseconds) stage->worst = hitch;
}

HitchWindow::Summary HitchWindow::Summarize() const {
  Summary summary{first_frame_, 0, stages_};
  // Counted over all the stages, including those that the cut to kStagesInSummary leaves out.
  for (const Stage& stage : stages_) summary.hitch_count += stage.count;
  std::ranges::sort(summary.worst_stages, std::greater(),
                    [](const Stage& each) { return each.worst.microseconds; });
  summary.worst_stages.resize(std::min(stages_.size(), kStagesInSummary));
  return summary;
}

}  // namespace zub::ui
