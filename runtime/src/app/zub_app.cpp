// The order of the application's life.
//
// It ends when the window is closed, when the title's main thread returns, or with a start that
// fails. First the title's threads end and its files are settled, while all that they use is still
// there. Then DestroyApp takes down, within a second, the overlays, the runtime and the window.

#include "zub/app/zub_app.h"

#include <chrono>
#include <cstdlib>
#include <utility>

#include "zub/core/background_thread.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/core/threading.h"
#include "zub/system/content_packages.h"
#include "zub/system/graphics_system.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

constexpr auto kLongestShutdown = std::chrono::seconds(1);

}  // namespace

ZubApp::ZubApp(ui::WindowedAppContext* app_context, std::string name,
               const PPCImageInfo& image_info, std::string positional_options_usage)
    : WindowedApp(app_context, std::move(name), std::move(positional_options_usage)),
      image_info_(image_info) {}

ZubApp::~ZubApp() = default;

bool ZubApp::InitializeApp() {
  if (!SetupEnvironment() || !SetupPresentation()) return false;
  const std::optional<PathConfig> paths = OnResolvePaths(paths_, MakeResumeCallback());
  if (!paths) return true;
  if (!ConstructRuntime(*paths)) return false;
  LaunchModule();
  return true;
}

ZubApp::ResumeCallback ZubApp::MakeResumeCallback() {
  return [this](const PathConfig& paths) {
    // Only the first call counts: the runtime takes its configuration out of the application.
    if (shutting_down_ || runtime_) return;
    if (ConstructRuntime(paths)) {
      LaunchModule();
    } else {
      app_context()->QuitUILoop(1);
    }
  };
}

void ZubApp::OnClosing(ui::UIEvent&) {
  ZUB_INFO(Core, "Window closing, shutting down...");
  EndTitle();
  app_context()->QuitUILoop();
}

void ZubApp::WaitForTitle(system::XThread* main_thread) {
  ZUB_INFO(Core, "LaunchModule: wait thread started");
  thread::Wait(main_thread->HostWaitHandle(), false);
  OnMainThreadExited(main_thread);
  ZUB_INFO(Core, "Execution complete");
  if (shutting_down_) return;
  runtime_->kernel_state()->content_packages()->FinishSaves();
  app_context()->RunOnUIThread([context = app_context()] { context->QuitUILoop(); });
}

// Ends the process when the shut-down takes too long. A graphics driver that compiles may go on for
// seconds, and nothing interrupts it. The title has ended by then and its files are settled, so
// only the network still has to hear of the end.
void ZubApp::LimitShutdownTime() {
  const auto watch = [runtime = runtime_.get()](std::stop_token stop) {
    if (!thread::SleepUnlessStopped(stop, kLongestShutdown)) return;
    runtime->LeaveNetwork();
    ZUB_WARN(Core, "Shutting down takes too long; leaving the process");
    LeaveProcess(EXIT_SUCCESS);
  };
  shutdown_watch_ = thread::StartBackgroundThread("Shutdown Watch", watch);
}

// From here on nothing starts the title any more.
void ZubApp::EndTitle() {
  shutting_down_ = true;
  if (runtime_ && runtime_->kernel_state()) runtime_->kernel_state()->TerminateTitle();
  if (module_wait_thread_.joinable() && !shutdown_watch_.joinable()) LimitShutdownTime();
}

void ZubApp::DestroyApp() {
  // When the title's main thread returns, the loop ends without the window. The title's other
  // threads may still run.
  EndTitle();
  OnPreDestroy();

  cvar::RemoveFlagChangeCallbacks("fullscreen");
  TakeDownOverlays();
  if (runtime_) {
    runtime_->host().window = nullptr;
    runtime_->host().imgui_drawer = nullptr;
  }
  if (window_) window_->AttachPresenter(nullptr);
  if (module_wait_thread_.joinable()) module_wait_thread_.join();
  if (window_) {
    window_->DetachInputListener(this);
    window_->DetachListener(this);
  }
  if (runtime_) runtime_->Shutdown();
  shutdown_watch_ = {};
  runtime_.reset();
  window_.reset();
}

void ZubApp::SetDebugOverlayStatsSource(ui::DebugOverlayDialog::StatsSource stats_source) {
  debug_overlay_stats_source_ = std::move(stats_source);
  if (debug_overlay_) debug_overlay_->ChangeStatsSource(debug_overlay_stats_source_);
}

}  // namespace zub
