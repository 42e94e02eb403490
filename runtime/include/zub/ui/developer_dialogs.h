// The overlays that the application opens with its hot keys.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "zub/core/log_capture.h"
#include "zub/ui/imgui_dialog.h"

namespace zub::ui {

// The guest's frame rate.
class DebugOverlayDialog : public ImGuiDialog {
 public:
  // Milliseconds of a frame, and frames in a second.
  using StatsSource = std::function<std::optional<std::pair<double, double>>()>;

  DebugOverlayDialog(ImGuiDrawer* drawer, StatsSource stats_source)
      : ImGuiDialog(drawer), stats_source_(std::move(stats_source)) {}

  void ChangeStatsSource(StatsSource stats_source) { stats_source_ = std::move(stats_source); }

 private:
  StatsSource stats_source_;
};

// The log and a command line for flags.
class ConsoleDialog : public ImGuiDialog {
 public:
  ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> log)
      : ImGuiDialog(drawer), log_(std::move(log)) {}

 private:
  std::shared_ptr<LogCaptureSink> log_;
};

// Every flag, to be looked at and changed.
class SettingsDialog : public ImGuiDialog {
 public:
  using ChangeHook = std::function<void(std::string_view name, std::string_view value)>;

  SettingsDialog(ImGuiDrawer* drawer, std::filesystem::path config_path, ChangeHook change_hook)
      : ImGuiDialog(drawer),
        config_path_(std::move(config_path)),
        change_hook_(std::move(change_hook)) {}

 private:
  std::filesystem::path config_path_;
  ChangeHook change_hook_;
};

}  // namespace zub::ui
