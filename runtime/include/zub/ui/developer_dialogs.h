// The overlays that the application opens with its hot keys.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_capture.h"
#include "zub/ui/imgui_dialog.h"

struct ImGuiInputTextCallbackData;

namespace zub::ui {

struct FrameStats {
  double frame_milliseconds;
  double frames_per_second;
};

// The rate at which a counter of frames grows, over half a second at a time.
class FrameRateMeter {
 public:
  using Clock = std::chrono::steady_clock;

  // Nothing until the first half second is over.
  std::optional<FrameStats> Measure(uint64_t frame_count, Clock::time_point now);

 private:
  std::optional<Clock::time_point> start_;
  uint64_t count_at_start_ = 0;
  uint64_t last_count_ = 0;
  std::optional<FrameStats> stats_;
};

// The guest's frame rate, and which build this is.
class DebugOverlayDialog final : public ImGuiDialog {
 public:
  using StatsSource = std::function<std::optional<FrameStats>()>;

  DebugOverlayDialog(ImGuiDrawer* drawer, StatsSource stats_source)
      : ImGuiDialog(drawer), stats_source_(std::move(stats_source)) {}

  void ChangeStatsSource(StatsSource stats_source) { stats_source_ = std::move(stats_source); }

 private:
  void OnDraw(ImGuiIO& io) override;
  // The overlay is there to be watched while playing.
  bool NeedsPointer() const override { return false; }

  StatsSource stats_source_;
};

// The log and a command line for flags.
class ConsoleDialog final : public ImGuiDialog {
 public:
  ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> log)
      : ImGuiDialog(drawer), log_(std::move(log)) {}

  // "help", "<flag> <value>", or a flag alone to show or run it.
  void ExecuteCommand(std::string_view line);

 private:
  void OnDraw(ImGuiIO& io) override;

  void RefreshLog();
  void DrawFilters();
  void DrawLines();
  void DrawCommandLine();

  void Remember(std::string_view line);
  void BrowseHistory(ImGuiInputTextCallbackData& input);
  void ListFlags();
  void SetFlag(std::string_view name, std::string_view value);
  void ShowOrRunFlag(std::string_view name);
  void Answer(LogLevel level, std::string text);

  const std::shared_ptr<LogCaptureSink> log_;
  uint64_t seen_entry_count_ = 0;
  std::vector<CapturedLogEntry> log_lines_;
  std::vector<CapturedLogEntry> answers_;  // the console's own, below the log

  int min_level_ = spdlog::level::trace;
  std::map<std::string, bool> category_is_shown_;
  bool scroll_to_bottom_ = true;

  std::array<char, 512> command_{};
  bool focus_command_ = true;
  std::deque<std::string> history_;  // the newest first
  size_t history_depth_ = 0;         // how far the user has gone back; 0: not at all
};

// Every flag, to be looked at and changed.
class SettingsDialog final : public ImGuiDialog {
 public:
  SettingsDialog(ImGuiDrawer* drawer, std::filesystem::path config_path)
      : ImGuiDialog(drawer), config_path_(std::move(config_path)) {}

 private:
  struct CatNode;

  void OnDraw(ImGuiIO& io) override;

  void DrawCategories();
  void DrawCategoryNodes(const CatNode& parent);
  void DrawFlags();
  bool IsShown(const cvar::FlagEntry& flag) const;
  void DrawEditorRow(const cvar::FlagEntry& flag);
  void DrawKeyBindingRow(const cvar::FlagEntry& flag);
  void AwaitKey(const cvar::FlagEntry& flag);

  const std::filesystem::path config_path_;
  std::array<char, 128> search_{};
  std::string selected_category_;  // empty: all
  std::string rebinding_flag_;     // the flag that waits for its new key
  bool is_save_refused_ = false;
};

}  // namespace zub::ui
