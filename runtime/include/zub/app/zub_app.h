// The application shell: what a title's application class derives from.
//
// It runs the start-up (environment, presentation, runtime, launch) and the shut-down, and calls
// the title's hooks between the steps. All hooks run on the UI thread but OnMainThreadExited.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "zub/app/runtime.h"
#include "zub/core/log_capture.h"
#include "zub/ui/developer_dialogs.h"
#include "zub/ui/imgui_drawer.h"
#include "zub/ui/immediate_drawer.h"
#include "zub/ui/window.h"
#include "zub/ui/windowed_app.h"

struct ImFontAtlas;

namespace zub::ui {
class GraphicsProvider;
}

namespace zub {

struct PathConfig {
  std::filesystem::path game_data_root;
  std::filesystem::path user_data_root;
  std::filesystem::path update_data_root;
  std::filesystem::path cache_root;
  std::filesystem::path config_path;
};

class ZubApp : public ui::WindowedApp, public ui::WindowListener, public ui::WindowInputListener {
 public:
  using ResumeCallback = std::function<void(PathConfig)>;

  ~ZubApp() override;

  bool InitializeApp() override;
  void DestroyApp() override;

  void SetDebugOverlayStatsSource(ui::DebugOverlayDialog::StatsSource stats_source);

 protected:
  ZubApp(ui::WindowedAppContext* app_context, std::string name, const PPCImageInfo& image_info,
         std::string positional_options_usage);

  // The title's hooks, in the order in which they are called.

  virtual void OnConfigurePaths(PathConfig& /*paths*/) {}
  virtual void OnPostInitLogging() {}
  // The console is about to be configured; the title may replace any part.
  virtual void OnPreSetup(RuntimeConfig& /*config*/) {}
  virtual void OnConfigureFonts(ImFontAtlas* /*atlas*/) {}
  virtual void OnImGuiDrawerReady(ui::ImGuiDrawer* /*drawer*/) {}
  // A title that answers no paths calls `resume` later, on the UI thread, with the paths to use.
  virtual std::optional<PathConfig> OnResolvePaths(const PathConfig& paths,
                                                   ResumeCallback /*resume*/) {
    return paths;
  }
  virtual void GetEntryModulePath(std::string& /*path*/) {}
  virtual void OnPostLoadXex() {}
  virtual void OnPostConstructRuntime() {}
  virtual void OnPreLaunchModule() {}
  virtual void OnMainThreadCreated(system::XThread* /*thread*/) {}
  virtual void OnMainThreadExited(system::XThread* /*thread*/) {}
  virtual void OnPreDestroy() {}

  // The steps of the start-up.
  virtual bool SetupEnvironment();
  virtual bool SetupPresentation();
  virtual bool ConstructRuntime(const PathConfig& paths);
  virtual void LaunchModule();

  Runtime* runtime() const { return runtime_.get(); }
  ui::Window* window() const { return window_.get(); }

 private:
  void OnClosing(ui::UIEvent& event) override;
  void OnKeyDown(ui::KeyEvent& event) override;

  void ApplyFolderFlags();
  void SetupLogging();
  void LogBanner() const;

  void SetupOverlays(ui::GraphicsProvider& provider, ui::Presenter& presenter);
  void TakeDownOverlays();
  void ToggleDebugOverlay();
  void ToggleConsole();
  void ToggleSettings();
  void FollowFullscreenFlag();

  ResumeCallback MakeResumeCallback();
  bool LoadTitle(const std::string& entry_path, const std::filesystem::path& host_path);
  void LaunchTitle();
  void OpenShaderStorage();
  void WaitForTitle(system::XThread* main_thread);
  void EndTitle();
  void LimitShutdownTime();

  const PPCImageInfo image_info_;
  PathConfig paths_;
  RuntimeConfig runtime_config_;
  std::unique_ptr<Runtime> runtime_;
  std::unique_ptr<ui::Window> window_;
  std::jthread module_wait_thread_;
  std::atomic<bool> shutting_down_{false};
  std::jthread shutdown_watch_;
  std::unique_ptr<ui::ImmediateDrawer> immediate_drawer_;
  std::unique_ptr<ui::ImGuiDrawer> imgui_drawer_;
  std::shared_ptr<LogCaptureSink> log_capture_;
  std::unique_ptr<ui::DebugOverlayDialog> debug_overlay_;
  std::unique_ptr<ui::ConsoleDialog> console_;
  std::unique_ptr<ui::SettingsDialog> settings_;
  ui::DebugOverlayDialog::StatsSource debug_overlay_stats_source_;
};

}  // namespace zub
