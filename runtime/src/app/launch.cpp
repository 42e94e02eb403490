// The last steps of the start-up: the console with the title in it, and the title's main thread.

#include <algorithm>

#include "game_folder.h"
#include "zub/app/zub_app.h"
#include "zub/core/background_thread.h"
#include "zub/core/command_line.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"
#include "zub/kernel/crt_heap.h"
#include "zub/net/web_client.h"
#include "zub/system/graphics_system.h"
#include "zub/system/input_system.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"
#include "zub/ui/message_box.h"

namespace zub {
namespace {

using filesystem::PathToUtf8;

// Shows why the title does not start, where only the user can put it right.
bool Refuse(const std::string& reason) {
  ZUB_ERROR(Core, "{}", reason);
  ui::ShowSimpleMessageBox(ui::MessageBoxKind::kError, reason);
  return false;
}

// Collects the errors that a step of the start logs, for the message box. The step's own answer is
// a number, which tells nobody what to put right.
class StepErrors {
 public:
  StepErrors() {
    sink_->set_level(spdlog::level::err);
    sink_->set_pattern("%v");
    AddLogSink(sink_);
  }
  ~StepErrors() { RemoveLogSink(sink_); }
  StepErrors(const StepErrors&) = delete;

  // A line for each of the first errors, as many as a message box has room for. They are the cause
  // of the others.
  std::string Lines() const {
    constexpr size_t kMostLines = 5;
    std::vector<CapturedLogEntry> errors;
    sink_->Snapshot(errors);
    errors.resize(std::min(errors.size(), kMostLines));
    std::string lines;
    for (const CapturedLogEntry& error : errors) lines += '\n' + error.text;
    return lines;
  }

 private:
  const std::shared_ptr<LogCaptureSink> sink_ = std::make_shared<LogCaptureSink>();
};

// Says where a folder comes from that this start was not given: the settings keep the folders of
// the first start's command line.
std::string SourceOf(const char* folder_flag, const PathConfig& paths) {
  if (!cvar::IsFlagNonDefault(folder_flag) || cvar::IsSetAtStart(folder_flag)) return {};
  return fmt::format("\nThe folder is {} in {}", folder_flag, PathToUtf8(paths.config_path));
}

bool CanWriteTo(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  const std::filesystem::path probe = folder / ".can-write";
  if (!filesystem::CreateEmptyFile(probe)) return false;
  std::filesystem::remove(probe, error);  // another copy's probe may be this file
  return !error;
}

}  // namespace

bool ZubApp::ConstructRuntime(const PathConfig& paths) {
  std::string entry_path = "game:\\default.xex";
  GetEntryModulePath(entry_path);
  const std::filesystem::path marker = PathInGameFolder(entry_path);

  std::filesystem::path game_folder = paths.game_data_root;
  if (game_folder.empty()) {
    const auto found = FindGameFolder(marker);
    if (!found) {
      return Refuse(fmt::format(
          "Game data root was not provided and could not be auto-detected from the current "
          "directory. Run from a directory containing {0} or a child folder containing it.",
          PathToUtf8(marker)));
    }
    game_folder = paths_.game_data_root = *found;
    ZUB_INFO(Core, "Auto-detected game directory: {}", PathToUtf8(game_folder));
  }
  if (!IsHostFolder(game_folder)) {
    return Refuse(fmt::format("--game_data_root does not exist: {}", PathToUtf8(game_folder)) +
                  SourceOf("game_data_root", paths_));
  }
  if (!paths.update_data_root.empty() && !IsHostFolder(paths.update_data_root)) {
    return Refuse(
        fmt::format("--update_data_root does not exist: {}", PathToUtf8(paths.update_data_root)) +
        SourceOf("update_data_root", paths_));
  }

  runtime_ = std::make_unique<Runtime>(game_folder, paths.user_data_root, paths.update_data_root,
                                       paths.cache_root);
  if (!CanWriteTo(runtime_->content_root())) {
    const std::string warning = fmt::format("Nothing can be saved: {} cannot be written",
                                            PathToUtf8(runtime_->content_root()));
    ZUB_WARN(Core, "{}", warning);
    ui::ShowSimpleMessageBox(ui::MessageBoxKind::kWarning,
                             warning + SourceOf("user_data_root", paths_));
  }
  runtime_->host() = {app_context(), window_.get(), imgui_drawer_.get()};
  const StepErrors errors;
  const X_STATUS status = runtime_->Setup(image_info_, std::move(runtime_config_));
  if (XFailed(status)) {
    return Refuse(fmt::format("Runtime setup failed: {:08X}{}", status, errors.Lines()));
  }

  system::IInputSystem* const input_system = runtime_->input_system();
  if (window_ && input_system) input_system->AttachWindow(window_.get());
  if (image_info_.post_setup_hook) image_info_.post_setup_hook(runtime_->kernel_state());
  if (imgui_drawer_ && input_system) {
    // The title gets no input while a dialog wants it. A modal one wants the mouse wherever that
    // is.
    input_system->SetInputActiveCallback(
        [this] { return !imgui_drawer_ || !imgui_drawer_->wants_input(); });
    imgui_drawer_->SetPointerHook(
        [input_system](bool is_needed) { input_system->SetOverlayOpen(is_needed); });
  }

  if (!LoadTitle(entry_path, game_folder / marker)) return false;
  if (FLAGS(xlive_web_probe_on_startup)) {
    system::XLiveWebClient::Get().LogStatus(true);
  }
  if (image_info_.zubcrt_heap == 1 &&
      !kernel::crt::InitGuestCrtHeap(FLAGS(zubcrt_heap_size_mb), runtime_->memory())) {
    return Refuse("Failed to initialize zubcrt heap" + errors.Lines());
  }
  OnPostConstructRuntime();
  return true;
}

bool ZubApp::LoadTitle(const std::string& entry_path, const std::filesystem::path& host_path) {
  if (!IsHostFile(host_path)) {
    return Refuse(fmt::format("Entrypoint XEX not found: {}", PathToUtf8(host_path)) +
                  SourceOf("game_data_root", paths_));
  }
  const StepErrors errors;
  const X_STATUS status = runtime_->LoadXexImage(entry_path);
  if (XFailed(status)) {
    return Refuse(
        fmt::format("Failed to load XEX ({}): {:08X}{}\nThe game folder (--game_data_root) is {}",
                    entry_path, status, errors.Lines(), PathToUtf8(host_path.parent_path())));
  }
  OnPostLoadXex();
  return true;
}

void ZubApp::LaunchModule() {
  app_context()->PostToUIThread([this] { LaunchTitle(); });
}

void ZubApp::LaunchTitle() {
  // The window may have been closed since the launch was queued.
  if (shutting_down_) return;
  ZUB_INFO(Core, "LaunchModule: deferred launch begin");
  OnPreLaunchModule();
  const StepErrors errors;
  system::object_ref<system::XThread> main_thread = runtime_->PrepareModuleLaunch();
  if (!main_thread) {
    Refuse("Failed to launch module" + errors.Lines());
    app_context()->QuitUILoop(1);
    return;
  }
  OpenShaderStorage();
  OnMainThreadCreated(main_thread.get());

  ZUB_INFO(Core, "LaunchModule: resuming main guest thread");
  main_thread->Resume();
  ZUB_INFO(Core, "LaunchModule: main guest thread resumed");
  module_wait_thread_ = thread::StartBackgroundThread(
      "Module Wait", [this, main_thread] { WaitForTitle(main_thread.get()); });
}

void ZubApp::OpenShaderStorage() {
  system::IGraphicsSystem* const graphics_system = runtime_->graphics_system();
  const uint32_t title_id = runtime_->kernel_state()->GetTitleId();
  if (!graphics_system || runtime_->cache_root().empty() || !title_id) return;
  ZUB_INFO(Core, "Initializing shader storage for title {:08X}...", title_id);
  graphics_system->InitializeShaderStorage(runtime_->cache_root(), title_id, true);
  ZUB_INFO(Core, "LaunchModule: shader storage initialized");
}

}  // namespace zub
