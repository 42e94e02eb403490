/*
 * Captures log lines through a sink of its own and lists those that pass the filters. The first
 * Draw registers the sink, and the destructor removes it. Draw works on entries_, a private copy
 * that is renewed only when the sink's total has changed.
 */
#include "overlay/log_window.h"

#include <imgui.h>

#include <utility>

#include "overlay/widgets.h"
#include "zub/core/log_config.h"

namespace qx4::d3d9 {
namespace {

ImVec4 ColorOf(int32_t level) {
  if (level >= spdlog::level::err) return {1, 0.45f, 0.45f, 1};
  if (level == spdlog::level::warn) return {1, 0.85f, 0.45f, 1};
  return {0.8f, 0.8f, 0.8f, 1};
}

}  // namespace

LogWindow::~LogWindow() {
  if (sink_) zub::RemoveLogSink(sink_);
}

bool LogWindow::Draw() {
  if (!sink_) {
    sink_ = std::make_shared<zub::LogCaptureSink>();
    zub::AddLogSink(sink_);
  }
  // The total is read before the copy is made, so a line that arrives in between changes the next
  // total and is picked up then.
  if (const uint64_t total = sink_->TotalCaptured();
      std::exchange(total_of_entries_, total) != total) {
    sink_->Snapshot(entries_);
  }

  bool is_open = true;
  if (BeginWindow("Log (F2)", {60, 60}, {900, 420}, &is_open)) {
    ImGui::SetNextItemWidth(260);
    ImGui::InputTextWithHint("##logfilter", "filter (substring)", filter_.data(), filter_.size());
    ImGui::SameLine();
    ImGui::Checkbox("qx4 only", &shows_only_renderer_);
    ImGui::SameLine();
    ImGui::Checkbox("autoscroll", &autoscrolls_);
    ImGui::SameLine();
    if (ImGui::Button("clear filter")) filter_ = {};
    ImGui::SameLine();
    ImGui::TextDisabled("%zu entries", entries_.size());
    ImGui::Separator();
    DrawEntries();
  }
  ImGui::End();
  return is_open;
}

void LogWindow::DrawEntries() {
  ImGui::BeginChild("##logscroll", {}, ImGuiChildFlags_None, ImGuiWindowFlags_HorizontalScrollbar);
  for (const zub::CapturedLogEntry& entry : entries_) {
    const auto contains = [&](const char* part) {
      return entry.text.find(part) != entry.text.npos;
    };
    // An empty filter is found in every line, so it hides nothing.
    if ((shows_only_renderer_ && !contains("qx4_d3d9")) || !contains(filter_.data())) continue;
    ImGui::PushStyleColor(ImGuiCol_Text, ColorOf(entry.level));
    ImGui::TextUnformatted(entry.text.c_str());
    ImGui::PopStyleColor();
  }
  // Follows new lines only while the view is within a pixel of the end, so a user who has scrolled
  // up stays there.
  if (autoscrolls_ && ImGui::GetScrollY() >= ImGui::GetScrollMaxY() - 1) ImGui::SetScrollHereY(1);
  ImGui::EndChild();
}

}  // namespace qx4::d3d9
