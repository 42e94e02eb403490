/*
 * Takes the program from its command line to its exit code. Flags, environment and logging are set
 * up before the desktop opens, so a missing display can be logged. The app is then initialized,
 * runs the message pump and is destroyed.
 */
#include "zub/ui/windowed_app.h"

#include <algorithm>
#include <exception>

#include "host_app_context.h"
#include "zub/core/command_line.h"
#include "zub/core/log.h"

namespace zub::ui {
namespace {

bool Initialize(WindowedApp& app) {
  try {
    return app.InitializeApp();
  } catch (const std::exception& error) {
    ZUB_ERROR(Core, "Start-up failed: {}", error.what());
    return false;
  }
}

}  // namespace

void WindowedApp::TakePositionalArguments(const std::vector<std::string>& arguments) {
  options_.clear();
  const size_t count = std::min(arguments.size(), positional_option_names_.size());
  // With names a and b and arguments x, y and z, a becomes x, b becomes y, and z only draws a
  // warning.
  for (size_t i = 0; i < count; ++i) options_[positional_option_names_[i]] = arguments[i];
  for (size_t i = count; i < arguments.size(); ++i) {
    ZUB_WARN(Core, "Command line: unknown option {}", arguments[i]);
  }
}

int RunWindowedApp(int argc, char** argv, AppCreator create_app,
                   const DesktopOpener& open_desktop) {
  const std::optional<std::vector<std::string>> arguments = cvar::Init(argc, argv);
  if (!arguments) return 0;
  cvar::ApplyEnvironment();
  EnsureEarlyLogging();

  std::string error;
  std::unique_ptr<platform::Desktop> desktop = open_desktop(&error);
  if (!desktop) {
    ZUB_ERROR(Core, "No display to open a window on: {}", error);
    return 1;
  }
  HostAppContext app_context(std::move(desktop));
  const std::unique_ptr<WindowedApp> app = create_app(app_context);
  app->TakePositionalArguments(*arguments);

  const int exit_code = Initialize(*app) ? app_context.RunMessagePump() : 1;
  // Runs after a failed start too, while the app still exists for functions that use it.
  app_context.RunPendingUIFunctions(false);
  app->DestroyApp();
  return exit_code;
}

}  // namespace zub::ui
