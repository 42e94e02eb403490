/*
 * Takes the application through start-up and shutdown by filling in the steps that ZubApp calls.
 * The presets are applied once logging is up, so that their warnings reach the log. The qx4_d3d9
 * flag decides whether the native renderer owns the window or the host presents. The timer request
 * made with the presets is given back before the application is destroyed.
 */
#include "qx4_mp_app.h"

#include <fmt/core.h>

#include <cstdio>

#include "d3d9/renderer/flags.h"
#include "d3d9/renderer/renderer.h"
#include "platform/modules.h"
#include "qx4_map_names.h"
#include "qx4_mp_init.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/presence/presence_client.h"
#include "zub/system/graphics_system.h"
#include "zub/ui/graphics_provider.h"

namespace {

// One timer for the process, however many applications there are.
HMODULE timer_library = nullptr;
// True only between a successful begin and its end, so a second request is not counted twice and a
// release without a request does nothing.
bool timer_is_held = false;

// Calls timeBeginPeriod or timeEndPeriod, for one millisecond.
bool CallTimerFunction(const char* name) {
  using TimerFunction = UINT (*)(UINT period_ms);
  const auto function = reinterpret_cast<TimerFunction>(GetProcAddress(timer_library, name));
  // A missing function counts as a failure. Both timer functions return 0 on success.
  return function && function(1) == 0;
}

void RecommendNativeRenderer() {
  constexpr char kAdvice[] =
      "No graphics card was found. The processor draws, and --qx4_d3d9 is several times as fast "
      "then.";
  ZUB_WARN(Core, "{}", kAdvice);
  // The terminal shows only errors while there is a log file, so the advice is printed as well.
  if (zub::LogFilePath()) fmt::print("{}\n", kAdvice);
  // Standard output may be buffered, so the advice is pushed out at once.
  std::fflush(stdout);
}

std::unique_ptr<zub::ui::WindowedApp> CreateQx4MpApp(zub::ui::WindowedAppContext& app_context) {
  return std::make_unique<Qx4MpApp>(app_context);
}

}  // namespace

// Hands out the function, not an application; the caller creates one when it has a context.
zub::ui::AppCreator GetTitleAppCreator() { return CreateQx4MpApp; }

Qx4MpApp::Qx4MpApp(zub::ui::WindowedAppContext& app_context)
    : ZubApp(&app_context, "qx4_mp", image_info, "") {
  zub::system::DiscordPresenceClient::Get().SetMapNames(kMapNames);
}

void Qx4MpApp::OnPreSetup(zub::RuntimeConfig& config) {
  if (!FLAGS(qx4_d3d9)) return;
  config.native_rendering = true;
  ZUB_INFO(Core, "QX4 MP: qx4_d3d9 set -- host presenter suppressed, D3D9 owns the window");
}

void Qx4MpApp::GetEntryModulePath(std::string& path) { path = kImagePath; }

void Qx4MpApp::OnPostInitLogging() {
  MirrorGammaRenderTargetFlag();
  ConfigureQx4VideoMode();
  ConfigureQx4Performance();
  ConfigureQx4Input();
}

void Qx4MpApp::OnPostConstructRuntime() {
  // The provider is asked only when the host draws: with qx4_d3d9 set, the advice would be
  // pointless.
  if (!FLAGS(qx4_d3d9) && runtime()->graphics_system()->provider()->DrawsOnProcessor()) {
    RecommendNativeRenderer();
  }
}

bool Qx4MpApp::SetupPresentation() {
  // The base class goes first, since the title needs a window to go on.
  if (!ZubApp::SetupPresentation()) return false;
  window()->ChangeTitle("Dravenholt");
  return true;
}

void Qx4MpApp::OnPreDestroy() {
  qx4::d3d9::Renderer::Get().Shutdown();
  ReleaseHighResolutionTimer();
}

void Qx4MpApp::RequestHighResolutionTimer() {
  if (timer_is_held) return;
  // The library stays loaded after a release, so a later request uses the same handle.
  if (!timer_library) timer_library = LoadLibraryW(u"winmm.dll");
  if (!timer_library) {
    ZUB_WARN(Core, "QX4: failed to load winmm.dll for high resolution timer");
    return;
  }
  timer_is_held = CallTimerFunction("timeBeginPeriod");
  if (timer_is_held) {
    ZUB_INFO(Core, "QX4: requested 1 ms Windows timer resolution");
  } else {
    ZUB_WARN(Core, "QX4: failed to request 1 ms Windows timer resolution");
  }
}

void Qx4MpApp::ReleaseHighResolutionTimer() {
  if (!timer_is_held) return;
  // The result is ignored, and the flag is cleared either way, so the end is not tried twice.
  CallTimerFunction("timeEndPeriod");
  timer_is_held = false;
}
