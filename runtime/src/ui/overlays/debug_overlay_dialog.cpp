/*
 * Shows the guest's frame rate in a small window and a line of build text near the bottom of the
 * display. FrameRateMeter turns a running frame count into a rate, which it keeps between
 * measurements. The overlay takes its numbers from stats_source_ on each draw and prints them only
 * if there are any.
 */
#include <imgui.h>

#include "zub/ui/developer_dialogs.h"

namespace zub::ui {
namespace {

constexpr char kBuildText[] = "build: quorvyn-v0.8.0.0-dev.unknown-win-amd64-Release@20260718_1117";

constexpr std::chrono::milliseconds kMeasuringTime{500};
constexpr std::chrono::seconds kLongestWaitForFrame{2};

void DrawWatermark(ImVec2 display) {
  constexpr ImGuiWindowFlags kFlags = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoInputs |
                                      ImGuiWindowFlags_AlwaysAutoResize |
                                      ImGuiWindowFlags_NoBackground |
                                      ImGuiWindowFlags_NoSavedSettings;
  const ImVec2 text = ImGui::CalcTextSize(kBuildText);
  // The window starts one padding left of the text, so that the text itself is centred: 480 wide
  // on a display of 1280, it begins at 400.
  ImGui::SetNextWindowPos({(display.x - text.x) / 2 - ImGui::GetStyle().WindowPadding.x,
                           display.y - text.y - 0.03f * display.y});
  ImGui::PushStyleColor(ImGuiCol_Text, ImVec4(1, 1, 1, 0.5f));
  if (ImGui::Begin("##watermark", nullptr, kFlags)) ImGui::TextUnformatted(kBuildText);
  ImGui::End();
  ImGui::PopStyleColor();
}

}  // namespace

// The count must not fall between calls, because the difference is unsigned. The first call only
// sets the starting point, and calls before the time is up answer the previous result. From 100 to
// 130 frames in 0.5 seconds gives 60 frames per second and 16.67 milliseconds.
std::optional<FrameStats> FrameRateMeter::Measure(uint64_t frame_count, Clock::time_point now) {
  const bool has_new_frame = std::exchange(last_count_, frame_count) != frame_count;
  if (start_) {
    const std::chrono::duration<double> elapsed = now - *start_;
    // Only whole frames are counted, so the time has to end with one, or a steady rate would jump.
    if (elapsed < (has_new_frame ? kMeasuringTime : kLongestWaitForFrame)) return stats_;
    const double rate = (frame_count - count_at_start_) / elapsed.count();
    // A rate of 0 has no frame time, and 0 stands in for it to avoid the division.
    stats_ = {rate > 0 ? 1000 / rate : 0, rate};
  }
  start_ = now;
  count_at_start_ = frame_count;
  return stats_;
}

void DebugOverlayDialog::OnDraw(ImGuiIO& io) {
  ImGui::SetNextWindowPos({10, 10}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSizeConstraints({220, 60}, {FLT_MAX, FLT_MAX});
  ImGui::SetNextWindowBgAlpha(0.5f);
  constexpr ImGuiWindowFlags kFlags =
      ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_AlwaysAutoResize;
  if (ImGui::Begin("Debug##overlay", nullptr, kFlags) && stats_source_) {
    if (const std::optional<FrameStats> stats = stats_source_()) {
      ImGui::Text("Guest: %.1f FPS (%.2f ms)", stats->frames_per_second, stats->frame_milliseconds);
    }
  }
  ImGui::End();
  DrawWatermark(io.DisplaySize);
}

}  // namespace zub::ui
