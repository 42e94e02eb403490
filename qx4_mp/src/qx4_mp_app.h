// The title's application.
#pragma once

#include <string_view>

#include "zub/app/zub_app.h"

// Plugs the title into the application shell, which drives it: the base class calls these
// overrides during start-up and shut-down, and the static helpers need no instance.
class Qx4MpApp : public zub::ZubApp {
 public:
  explicit Qx4MpApp(zub::ui::WindowedAppContext& app_context);

 protected:
  void OnPreSetup(zub::RuntimeConfig& config) override;
  void GetEntryModulePath(std::string& path) override;
  void OnPreDestroy() override;
  void OnPostInitLogging() override;
  void OnPostConstructRuntime() override;
  // Unlike the hooks, whose base versions are empty, this replaces a start-up step: the base's own
  // work happens only if the override calls it.
  bool SetupPresentation() override;

 private:
  // The title's presets (presets.cpp). They replace what the configuration says.
  static void MirrorGammaRenderTargetFlag();
  static void ConfigureQx4VideoMode();
  static void ConfigureQx4Performance();
  static void ConfigureQx4Input();
  static void SetQx4ConfigFlag(std::string_view name, std::string_view value);
  static void SetQx4InputFlag(std::string_view name, std::string_view value);

  static void RequestHighResolutionTimer();
  static void ReleaseHighResolutionTimer();
};

zub::ui::AppCreator GetTitleAppCreator();
