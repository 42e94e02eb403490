// The second step of the start-up, the window and what lies over the game in it, and its hot keys.

#include "platform/virtual_keys.h"
#include "zub/app/zub_app.h"
#include "zub/audio/sdl/sdl_audio_system.h"
#include "zub/core/log.h"
#include "zub/graphics/graphics_system.h"
#include "zub/input/input_system.h"
#include "zub/kernel/system_modules.h"
#include "zub/ui/graphics_provider.h"
#include "zub/ui/key_bindings.h"
#include "zub/ui/presenter.h"

namespace zub {
namespace {

constexpr char kBuildTag[] = "[quorvyn-v0.8.0.0-dev.unknown-Release]";

constexpr uint32_t kDefaultWidth = 1280;
constexpr uint32_t kDefaultHeight = 720;

struct OverlayBind {
  const char* name;
  const char* default_key;
  const char* description;
};

constexpr OverlayBind kDebugOverlayBind = {"bind_debug_overlay", "F3", "Toggle debug overlay"};
constexpr OverlayBind kConsoleBind = {"bind_console", "F10", "Toggle console overlay"};
constexpr OverlayBind kSettingsBind = {"bind_settings", "F4", "Toggle settings overlay"};
// The static declaration below and TakeDownOverlays both walk this list, so a bind missing here
// would be neither declared early nor unregistered.
constexpr OverlayBind kOverlayBinds[] = {kDebugOverlayBind, kConsoleBind, kSettingsBind};

// Runs with the static initialisation of this file, ahead of SetupOverlays, which gives the binds
// their actions.
[[maybe_unused]] const bool binds_are_declared = [] {
  for (const OverlayBind& bind : kOverlayBinds) {
    ui::DeclareBind(bind.name, bind.default_key, bind.description);
  }
  return true;
}();

void Register(const OverlayBind& bind, std::function<void()> action) {
  ui::RegisterBind(bind.name, bind.default_key, bind.description, std::move(action));
}

// Every overlay gets a copy of this function, so its meter starts when it opens.
ui::DebugOverlayDialog::StatsSource CountFramesOf(const ui::Presenter& presenter) {
  // The presenter is held by reference, so it has to outlive each copy of this function, also the
  // one kept in debug_overlay_stats_source_.
  return [&presenter, meter = ui::FrameRateMeter()]() mutable {
    return meter.Measure(presenter.publish_count(), ui::FrameRateMeter::Clock::now());
  };
}

}  // namespace

// Fills the configuration that Runtime::Setup takes over later, then opens the window. OnPreSetup
// comes after the defaults, so it can replace them, and before the graphics system is first used.
bool ZubApp::SetupPresentation() {
  runtime_config_.graphics_system = graphics::MakeGraphicsSystem();
  runtime_config_.audio_system_factory = audio::sdl::SDLAudioSystem::Create;
  runtime_config_.input_system_factory = input::InputSystem::Create;
  runtime_config_.post_init_hook = InstallSystemModules;
  OnPreSetup(runtime_config_);

  // Read only after the hook, which may have exchanged or removed the system; hence the null tests
  // below.
  system::IGraphicsSystem* const graphics_system = runtime_config_.graphics_system.get();
  if (graphics_system && !runtime_config_.native_rendering) {
    // Runtime::SetupGraphics finds the presenter made here and does not set the presentation up a
    // second time.
    const X_STATUS status = graphics_system->SetupPresentation(app_context());
    if (XFailed(status)) {
      ZUB_ERROR(Core, "Graphics presentation setup failed: {:08X}", status);
      return false;
    }
  }

  window_ = ui::Window::Make(app_context(), name(), kDefaultWidth, kDefaultHeight);
  window_->ChangeTitle(name() + ' ' + kBuildTag);
  window_->AttachListener(this);
  window_->AttachInputListener(this, ui::kGameZOrder);
  if (FLAGS(fullscreen)) window_->ChangeFullscreen(true);
  cvar::AddFlagChangeCallback("fullscreen", [this](auto, auto) { FollowFullscreenFlag(); });
  if (!window_->Open()) {
    ZUB_ERROR(Core, "Failed to create window");
    return false;
  }

  if (ui::Presenter* presenter = graphics_system ? graphics_system->presenter() : nullptr) {
    if (ui::GraphicsProvider* provider = graphics_system->provider()) {
      SetupOverlays(*provider, *presenter);
    }
    // The window gets its presenter even when there is no provider or immediate drawer; it then
    // merely has no overlays.
    window_->AttachPresenter(presenter);
  }
  return true;
}

void ZubApp::SetupOverlays(ui::GraphicsProvider& provider, ui::Presenter& presenter) {
  immediate_drawer_ = provider.BuildImmediateDrawer();
  if (!immediate_drawer_) return;
  immediate_drawer_->SetPresenter(&presenter);
  imgui_drawer_ = std::make_unique<ui::ImGuiDrawer>(
      window_.get(), ui::kOverlayZOrder, [this](ImFontAtlas* atlas) { OnConfigureFonts(atlas); });
  imgui_drawer_->AttachPresenter(&presenter);
  imgui_drawer_->AttachImmediateDrawer(immediate_drawer_.get());

  // A source that is set already is kept; the frame counter is only the default.
  if (!debug_overlay_stats_source_) debug_overlay_stats_source_ = CountFramesOf(presenter);
  Register(kDebugOverlayBind, [this] { ToggleDebugOverlay(); });
  Register(kConsoleBind, [this] { ToggleConsole(); });
  Register(kSettingsBind, [this] { ToggleSettings(); });
  OnImGuiDrawerReady(imgui_drawer_.get());
}

// Undoes SetupOverlays from the outside in. The binds go first, so that their keys cannot open a
// dialog again, then the dialogs, which were given the raw pointer to the ImGui drawer, and then
// that drawer, which was given the raw pointer to the immediate drawer.
void ZubApp::TakeDownOverlays() {
  for (const OverlayBind& bind : kOverlayBinds) ui::UnregisterBind(bind.name);
  settings_.reset();
  console_.reset();
  debug_overlay_.reset();
  if (imgui_drawer_) {
    imgui_drawer_->AttachPresenter(nullptr);
    imgui_drawer_->AttachImmediateDrawer(nullptr);
    imgui_drawer_.reset();
  }
  if (immediate_drawer_) {
    immediate_drawer_->SetPresenter(nullptr);
    immediate_drawer_.reset();
  }
}

// The dialog's existence is its open state: closing destroys it, and opening builds a new one with
// a fresh copy of the stats source.
void ZubApp::ToggleDebugOverlay() {
  if (debug_overlay_) {
    debug_overlay_.reset();
  } else {
    debug_overlay_ =
        std::make_unique<ui::DebugOverlayDialog>(imgui_drawer_.get(), debug_overlay_stats_source_);
  }
}

void ZubApp::ToggleConsole() {
  // F10 reaches this method through OnKeyDown even without a registered bind, so there may be no
  // drawer yet, or none any more.
  if (!imgui_drawer_) return;
  if (console_) {
    console_.reset();
  } else {
    console_ = std::make_unique<ui::ConsoleDialog>(imgui_drawer_.get(), log_capture_);
  }
}

void ZubApp::ToggleSettings() {
  if (settings_) {
    settings_.reset();
  } else {
    settings_ = std::make_unique<ui::SettingsDialog>(imgui_drawer_.get(), paths_.config_path);
  }
}

// The setting may be changed while a dialog is being drawn, when the window must not change. So the
// window follows later.
void ZubApp::FollowFullscreenFlag() {
  // The value is read now and travels with the task. If the flag changes twice before the tasks
  // run, each applies the value it was posted with.
  const bool fullscreen = FLAGS(fullscreen);
  const char* const word = fullscreen ? "on" : "off";
  ZUB_INFO(Core, "Scheduling fullscreen {}", word);
  app_context()->PostToUIThread([this, fullscreen, word] {
    // By now the window may be gone, or already be in the wanted state.
    if (!window_ || window_->fullscreen() == fullscreen) return;
    ZUB_INFO(Core, "Applying fullscreen {}", word);
    window_->ChangeFullscreen(fullscreen);
  });
}

void ZubApp::OnKeyDown(ui::KeyEvent& event) {
  // With the console on its default key, the bind handles F10 and the method ends here. Going on
  // would toggle the console a second time and close it at once.
  if (ui::HandleBindKey(event)) return;
  // F10 opens the console as well, whatever key the user has given it.
  if (event.key_code != VK_F1 + 9) return;
  ToggleConsole();
  event.handled = true;
}

}  // namespace zub
