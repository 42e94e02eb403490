// The settings that the title is made to run with. They are set once at start-up, after the
// configuration was read, and replace the user's for this run.

#include <algorithm>
#include <string>

#include "overrides/internal_resolution.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "qx4_mp_app.h"
#include "zub/core/config_file.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"

using zub::cvar::Lifecycle;

// MirrorGammaRenderTargetFlag copies this to gamma_render_target_as_unorm16 at start-up, so a
// value given to that flag directly does not last.
ZUB_FLAG_BOOL(qx4_gamma_render_target_as_unorm16, false, "GPU",
              "QX4 workaround: use Quorvyn's UNORM16 gamma render target path instead of host sRGB "
              "gamma render targets")
    .lifecycle(Lifecycle::kInitOnly);

namespace {

// Values are text, whatever the type of the flag, because SetFlagForThisRun takes them so.
struct FlagValue {
  const char* name;
  const char* value;
};

// Applied from top to bottom by ConfigureQx4Input. With mnk_menu_direct_hover_stable_frames at 1,
// IsMenuHoverCandidateStable accepts a target at first sight and keeps no count.
constexpr FlagValue kInputPreset[] = {
    {"mnk_mode", "true"},
    {"mnk_raw_mouse", "true"},
    {"mnk_auto_capture_gameplay", "true"},
    {"mnk_auto_release_on_key_catcher", "true"},
    {"mnk_sensitivity", "1.0"},
    {"mnk_mouse_stick_deadzone", "8500"},
    {"mnk_mouse_stick_scale", "2800"},
    {"mnk_mouse_stick_hold_ms", "18"},
    {"keyboard_passthrough", "true"},
    {"keybind_b", "Control"},
    {"keybind_lstick_press", "Shift"},
    {"keybind_rstick_press", "V"},
    {"mnk_menu_virtual_cursor", "false"},
    {"mnk_menu_virtual_cursor_warp_os", "false"},
    {"mnk_menu_direct_hover", "true"},
    {"mnk_menu_direct_hover_cursor_only", "true"},
    {"mnk_menu_direct_hover_padding", "-2"},
    {"mnk_menu_direct_hover_suppress_fallback", "true"},
    {"mnk_menu_direct_hover_block_fallback_on_miss", "true"},
    {"mnk_menu_direct_hover_fallback_miss_frames", "5"},
    {"mnk_menu_direct_hover_stable_frames", "1"},
    {"mnk_menu_hover_y_offset", "-0.0425"},
    {"mnk_menu_hover_nav", "true"},
    {"mnk_menu_click_sync", "true"},
    {"mnk_menu_hover_clamp_edges", "false"},
    {"mnk_menu_hover_x_min", "0.20"},
    {"mnk_menu_hover_x_max", "0.36"},
    {"mnk_menu_hover_row_deadzone", "0.016"},
    {"mnk_menu_hover_row_count", "6"},
    {"mnk_menu_carousel_hover_nav", "false"},
};

// One changed flag is enough for true; an empty list gives false.
bool IsAnyNonDefault(std::initializer_list<const char*> flags) {
  return std::any_of(flags.begin(), flags.end(),
                     [](const char* flag) { return zub::cvar::IsFlagNonDefault(flag); });
}

}  // namespace

// A flag that cannot be set costs only a warning, so a misspelt name leaves that one setting
// unapplied and start-up goes on.
void Qx4MpApp::SetQx4ConfigFlag(std::string_view name, std::string_view value) {
  if (!zub::cvar::SetFlagForThisRun(name, value)) {
    ZUB_WARN(Core, "QX4: failed to set config flag '{}'", name);
  }
}

void Qx4MpApp::SetQx4InputFlag(std::string_view name, std::string_view value) {
  if (!zub::cvar::SetFlagForThisRun(name, value)) {
    ZUB_WARN(Core, "QX4: failed to set input flag '{}'", name);
  }
}

// Sets the flag in both cases, also to false, so the outcome depends on
// qx4_gamma_render_target_as_unorm16 alone.
void Qx4MpApp::MirrorGammaRenderTargetFlag() {
  const bool as_unorm16 = FLAGS(qx4_gamma_render_target_as_unorm16);
  if (zub::cvar::SetFlagForThisRun("gamma_render_target_as_unorm16",
                                   as_unorm16 ? "true" : "false")) {
    ZUB_INFO(Core, "QX4: gamma render targets use {}", as_unorm16 ? "UNORM16" : "sRGB");
  } else {
    ZUB_WARN(Core, "QX4: failed to set gamma_render_target_as_unorm16");
  }
}

// Derives the draw scale and the video mode from the chosen resolution. Without the internal
// resolution patch it leaves all of these flags as they are.
void Qx4MpApp::ConfigureQx4VideoMode() {
  if (!FLAGS(qx4_internal_resolution_patch)) return;
  const auto [output, guest] = qx4::ChosenResolution();
  // A whole-number division: an output of 2560 by 1440 over a guest picture of 1280 by 720 gives 2
  // and 2, and a fraction would be dropped. Neither side of the guest size may be 0.
  const uint32_t scale_x = output.width / guest.width;
  const uint32_t scale_y = output.height / guest.height;

  // At any size but the native one the filter quads are switched off regardless of the user's
  // setting.
  if (guest != qx4::kNativeSize) {
    SetQx4ConfigFlag("qx4_force_screen_filter_quads_off", "true");
    // Glow is different: a value that the user has changed from the default is kept.
    if (!zub::cvar::IsFlagNonDefault("qx4_force_glow_off")) {
      SetQx4ConfigFlag("qx4_force_glow_off", "true");
    }
    ZUB_INFO(Core,
             "QX4 MP: disabling 720p glow/filter quads for high internal resolution post effects");
  }
  // Both scales are written even when they are 1, so a scale from the configuration does not
  // multiply the chosen resolution again.
  SetQx4ConfigFlag("draw_resolution_scale_x", std::to_string(scale_x));
  SetQx4ConfigFlag("draw_resolution_scale_y", std::to_string(scale_y));
  // Only both sides are set, or none: one beside a side that the user has set would no longer be
  // 16:9.
  if (!IsAnyNonDefault({"video_mode_width", "video_mode_height", "window_width", "window_height",
                        "resolution"})) {
    // The window's size and the resolution flag are only looked at, not set: a change to any of
    // them keeps the user's video mode.
    SetQx4ConfigFlag("video_mode_width", std::to_string(output.width));
    SetQx4ConfigFlag("video_mode_height", std::to_string(output.height));
  }
  ZUB_INFO(Core,
           "QX4 MP: internal resolution patch configured for {}x{} guest, {}x{} output, {}x{} draw "
           "scale",
           guest.width, guest.height, output.width, output.height, scale_x, scale_y);
}

void Qx4MpApp::ConfigureQx4Performance() {
  // Held until OnPreDestroy, which releases it.
  RequestHighResolutionTimer();
  // A refusal is only logged, since the title runs at normal priority as well.
  if (!SetPriorityClass(GetCurrentProcess(), HIGH_PRIORITY_CLASS)) {
    ZUB_WARN(Core, "QX4: failed to raise process priority");
  }
  // Raises only the thread that runs this set-up; others keep their own priority.
  SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_HIGHEST);
}

void Qx4MpApp::ConfigureQx4Input() {
  // There is no test for changed flags here, unlike the video mode, so each entry replaces even a
  // value that the user has set.
  for (const FlagValue& flag : kInputPreset) SetQx4InputFlag(flag.name, flag.value);
}
