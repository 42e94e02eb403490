/*
 * Feeds the title's app a table of user flags and checks which flag values it derives from them.
 * Each case sets the user's flags, calls OnPostInitLogging on one shared Title and reads the
 * listed results back by name. The config text is generated before and after that call and must
 * not differ, so derived values take effect without turning up among the user's own settings.
 */
#include <gtest/gtest.h>

#include <map>

#include "instrumentation/workaround_flags.h"
#include "qx4_mp_app.h"
#include "set_flag.h"
#include "zub/core/config_file.h"

namespace {

class NoLoop final : public zub::ui::WindowedAppContext {
  void WakeUILoop() override {}
  void QuitPlatformLoop() override {}
};

class Title final : public Qx4MpApp {
 public:
  using Qx4MpApp::OnPostInitLogging;
  using Qx4MpApp::Qx4MpApp;
};

TEST(TitlePresets, DrawTheAskedResolution) {
  using Flags = std::map<std::string, std::string>;
  const auto resolution = [](const char* width, const char* height) {
    return Flags{{"qx4_internal_resolution_width", width},
                 {"qx4_internal_resolution_height", height}};
  };
  // Only the flags listed in result are compared, so a case names just those it is about. The
  // scales count whole multiples of 1280x720: 3840x1440 expects 3 and 2, while 2560x1080 expects 1
  // across, its height being 1.5 times 720.
  struct {
    Flags user;
    Flags result;
  } cases[] = {
      {{},
       {{"video_mode_width", "1920"},
        {"video_mode_height", "1080"},
        {"draw_resolution_scale_x", "1"},
        {"qx4_force_screen_filter_quads_off", "true"},
        {"qx4_force_glow_off", "true"},
        {"gamma_render_target_as_unorm16", "false"},
        {"mnk_mode", "true"},
        {"mnk_menu_direct_hover_padding", "-2.000000"},
        {"keybind_b", "Control"}}},
      {resolution("2560", "1440"),
       {{"video_mode_width", "2560"},
        {"draw_resolution_scale_x", "2"},
        {"draw_resolution_scale_y", "2"},
        {"qx4_force_glow_off", "false"}}},
      {resolution("3840", "1440"),
       {{"draw_resolution_scale_x", "3"}, {"draw_resolution_scale_y", "2"}}},
      {resolution("2560", "1080"),
       {{"draw_resolution_scale_x", "1"}, {"qx4_force_glow_off", "true"}}},
      {resolution("1280", "720"), {{"video_mode_width", "1280"}, {"qx4_force_glow_off", "false"}}},
      {{{"window_width", "800"}}, {{"video_mode_width", "1280"}, {"video_mode_height", "720"}}},
      {{{"resolution", "4k"}}, {{"video_mode_width", "1280"}, {"video_mode_height", "720"}}},
      {{{"qx4_internal_resolution_patch", "false"}},
       {{"video_mode_width", "1280"}, {"qx4_force_glow_off", "false"}}},
  };
  NoLoop context;
  Title title(context);
  for (const auto& test : cases) {
    // The same Title and the same flags serve all cases, so without the reset one case's values
    // would leak into the next.
    zub::cvar::ResetAllFlags();
    for (const auto& [name, value] : test.user) {
      zub::test::SetFlag(name, value);
    }
    const std::string users_settings = zub::cvar::GenerateConfigText();
    title.OnPostInitLogging();
    EXPECT_EQ(zub::cvar::GenerateConfigText(), users_settings);
    for (const auto& [name, value] : test.result) {
      EXPECT_EQ(zub::cvar::GetFlagValue(name), value) << name;
    }
  }
}

}  // namespace
