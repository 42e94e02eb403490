/*
 * Replaces the render size that the game would pick with the one that the flags ask for.
 * ChosenResolution turns the flags into an output size and a guest size. The override combines the
 * guest size with the video mode, fills the game's window parameters, and then tells the game's
 * scaling dvar whether the render and display sizes differ.
 */
#include "overrides/internal_resolution.h"

#include <algorithm>

#include "game_layout.h"
#include "override_support.h"
#include "zub/core/log.h"
#include "zub/kernel/video_mode.h"

using zub::cvar::Lifecycle;

ZUB_FLAG_BOOL(qx4_internal_resolution_patch, true, "QX4",
              "Override QX4's internal HD render resolution")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_UINT32(qx4_internal_resolution_width, 1920, "QX4", "QX4 internal render width")
    .range(640, 4095)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_UINT32(qx4_internal_resolution_height, 1080, "QX4", "QX4 internal render height")
    .range(480, 4095)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(qx4_internal_resolution_auto_draw_scale, true, "QX4",
              "Use Quorvyn draw-resolution scaling for requested resolutions that are integer "
              "multiples of the native 720p frontbuffer")
    .lifecycle(Lifecycle::kRequiresRestart);

namespace qx4 {
namespace {

// The sizes and samples that the game's own code chooses.
constexpr Size kHighDefinitionScene = {1024, 600};
constexpr Size kStandardScene = {896, 576};
constexpr uint32_t kSampleCount = 2;

// Keeps to the same limits as the ranges of the flags, and applies them to the video mode too,
// which has no such range: 320x200 becomes 640x480.
Size Limited(uint32_t width, uint32_t height) {
  return {std::clamp(width, 640u, 4095u), std::clamp(height, 480u, 4095u)};
}

}  // namespace

// 2560x1440 is twice the native size, so the guest is told 1280x720 and the output stays
// 2560x1440. 1920x1080 is no whole multiple, so both sizes are 1920x1080. Width and height are
// tested apart: 2560x2160 passes, too, at 2 by 3.
InternalResolution ChosenResolution() {
  const Size output =
      Limited(FLAGS(qx4_internal_resolution_width), FLAGS(qx4_internal_resolution_height));
  const bool is_scaled =
      FLAGS(qx4_internal_resolution_auto_draw_scale) && output.width % kNativeSize.width == 0 &&
      output.height % kNativeSize.height == 0 && output.width >= 2 * kNativeSize.width &&
      output.height >= 2 * kNativeSize.height;
  return {output, is_scaled ? kNativeSize : output};
}

// The guest body runs only with the patch off or without a window structure. Otherwise the
// assignments below take its place.
ZUB_GUEST_OVERRIDE(zub_R_SetWndParms_YAXPAUGfxWindowParms_Z) {
  const auto window = game::At<game::WindowParameters>(base, ctx.r3.u32);
  if (!FLAGS(qx4_internal_resolution_patch) || !window) {
    zub::guest::CallGuest(__imp__zub_R_SetWndParms_YAXPAUGfxWindowParms_Z, ctx, base);
    return;
  }
  zub::kernel::xboxkrnl::GuestVideoMode mode = {};
  FillVideoMode(&mode);
  const Size display = Limited(mode.width, mode.height);
  const auto [output, guest] = ChosenResolution();
  if (static Once once; once.Take()) {
    ZUB_INFO(Core,
             "QX4 MP: overriding R_SetWndParms internal resolution to {}x{} guest for {}x{} output",
             guest.width, guest.height, output.width, output.height);
  }

  const bool is_high = mode.is_high_definition;
  const Size scene = is_high ? kHighDefinitionScene : kStandardScene;
  // A high-definition mode takes the guest size even if it exceeds the display. In other modes
  // each side is cut to the display: 1920x1080 on a 640x480 display renders at 640x480.
  const Size render =
      is_high ? guest
              : Size{std::min(guest.width, display.width), std::min(guest.height, display.height)};
  window->is_widescreen = mode.is_widescreen != 0;
  window->is_high_definition = is_high;
  window->refresh_rate = mode.refresh_rate;
  window->scene_width = scene.width;
  window->scene_height = scene.height;
  window->render_width = render.width;
  window->render_height = render.height;
  window->sample_count = kSampleCount;

  if (const uint32_t dvar = *game::At<zub::be_u32>(base, game::kDisplayScaledDvar)) {
    // Called aside so that the registers of the override's caller survive. The answer can be
    // ignored, as nothing follows that an ended thread would have to skip.
    CallAside(game::Dvar_SetFromBool, ctx, base, {dvar, render != display});
  }
}

}  // namespace qx4
