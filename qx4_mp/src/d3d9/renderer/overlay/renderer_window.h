// The frame rate, the switches that are used most in hunting a wrong texture, and all settings.
#pragma once

#include <array>

#include "overlay/settings_browser.h"

namespace qx4::d3d9 {

class RendererWindow {
 public:
  void Draw();

 private:
  void DrawDiagnostics();
  void DrawTrackedAddress();

  std::array<char, 16> tracked_address_{};
  SettingsBrowser settings_;
};

}  // namespace qx4::d3d9
