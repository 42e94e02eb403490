// A television hides the edges of its picture, and games keep what matters out of them. So before
// bars appear along one axis, the frame may overflow along the other down to its safe area.

#include "zub/ui/paint_flow.h"

#include <algorithm>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"

using zub::cvar::Lifecycle;

// Read for each paint, as are the safe areas, so a change shows without a restart.
ZUB_FLAG_BOOL(present_letterbox, true, "UI/Presenter",
              "Enable letterboxing for non-native aspect ratios");
ZUB_FLAG_INT32(present_safe_area_x, 90, "UI/Presenter", "Horizontal safe area percentage (0-100)")
    .range(0, 100);
ZUB_FLAG_INT32(present_safe_area_y, 90, "UI/Presenter", "Vertical safe area percentage (0-100)")
    .range(0, 100);
ZUB_FLAG_STRING(present_effect, "bilinear", "UI/Presenter", "Guest output effect: bilinear")
    .allowed({"bilinear"})
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(present_dither, false, "UI/Presenter",
              "Enable output dithering in the final present pass (needs "
              "qx4_native_present_fast_paint off)")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(present_allow_overscan_cutoff, false, "UI/Presenter",
              "Allow overscan cutoff based on safe area settings")
    .lifecycle(Lifecycle::kRequiresRestart);

namespace zub::ui {
namespace {

// The sizes along one axis.
struct Axis {
  uint64_t display;
  uint64_t surface;
};

// The frame along one axis.
struct Extent {
  int64_t start;
  int64_t size;

  int64_t end() const { return start + size; }
};

// One axis of the frame may lose its edges while the other may get bars. Which is which depends on
// the shapes of frame and surface, so ComputePass sorts them back into x and y.
struct Fit {
  Extent cut;   // may overflow the surface
  Extent bars;  // may fall short of it
};

// Rounds to the nearest, with a half going up: 5 / 2 becomes (5 + 1) / 2 = 3. Being unsigned, it
// is not for negative values.
int64_t DivideRounding(uint64_t dividend, uint64_t divisor) {
  return (dividend + divisor / 2) / divisor;
}

// A size larger than the surface gives a negative start: 1200 on 1080 starts at -60.
Extent Centred(int64_t size, int64_t surface) { return {(surface - size) / 2, size}; }

// The percentage of the frame that has to stay visible.
uint64_t SafeArea(int32_t flag, const GuestOutputPaintSettings& settings) {
  // A flag of 0 counts as 100 here, so nothing is cut off.
  return settings.allow_overscan_cutoff && flag >= 1 && flag <= 100 ? flag : 100;
}

// Fills the surface along the bars' axis first and lets the other overflow. If that hides more
// than the safe area allows, the overflow is cut back and bars appear. Take a frame of 1280x720 on
// 2560x1080 with a safe area of 90: the height would be 1440, but 90 percent of that exceeds 1080,
// so it becomes 1200 and the width 2133.
Fit FitToSurface(Axis cut, Axis bars, uint64_t safe_area) {
  int64_t bars_size = bars.surface;
  int64_t cut_size = DivideRounding(cut.display * bars.surface, bars.display);
  if (safe_area * cut_size > 100 * cut.surface) {
    cut_size = DivideRounding(100 * cut.surface, safe_area);
    // Without letterboxing the frame still fills the bars' axis here, stretched out of its
    // proportions.
    if (FLAGS(present_letterbox)) {
      bars_size = DivideRounding(100 * cut.surface * bars.display, safe_area * cut.display);
    }
  }
  return {Centred(cut_size, cut.surface), Centred(bars_size, bars.surface)};
}

Extent ScaleToTarget(Extent extent, int64_t surface, int64_t target) {
  // Integer division cuts towards zero, so the half has to point away from it. From 1080 to 720, a
  // start of -61 gives (-43920 - 540) / 1080 = -41; with the half added it would be -40.
  const int64_t away_from_zero = extent.start < 0 ? -(surface / 2) : surface / 2;
  return {(extent.start * target + away_from_zero) / surface,
          DivideRounding(extent.size * target, surface)};
}

// When surface and target are equally large, centring gives such a start for gaps of one to three
// pixels.
bool CoversOnlyTheStart(Extent extent, int64_t target) {
  return (extent.start == 0 || extent.start == 1) && extent.size < target;
}

void WarnOnceOfExpanding(Extent x, Extent y, PixelSize target) {
  if (static Once once; !once.Take()) return;
  ZUB_WARN(Core,
           "Presenter: expanding guest output from {}x{} to host render target {}x{} to avoid "
           "top-left-only presentation",
           x.size, y.size, target.width, target.height);
}

// The end is exclusive, so a frame that ends at 0 or starts at the target's size shows nothing.
bool IsVisible(Extent extent, int64_t target) {
  return extent.size && extent.end() > 0 && extent.start < target;
}

std::optional<GuestOutputPaintFlow::Pass> ComputePass(const GuestOutputInfo& info,
                                                      PixelSize surface, PixelSize target,
                                                      const GuestOutputPaintSettings& settings) {
  // The surface's sizes are divisors further down, so zeros have to be turned away here.
  if (!info.has_output() || !surface.width || !surface.height || !target.width || !target.height) {
    return std::nullopt;
  }

  const Axis horizontal{info.display_width, surface.width};
  const Axis vertical{info.display_height, surface.height};
  // Compares the two shapes by multiplying crosswise in 64 bits, which loses nothing to rounding.
  // Equal shapes count as not wider, and the frame then fits both axes exactly.
  const bool surface_is_wider =
      vertical.display * horizontal.surface > vertical.surface * horizontal.display;
  const Fit fit =
      surface_is_wider
          ? FitToSurface(vertical, horizontal, SafeArea(FLAGS(present_safe_area_y), settings))
          : FitToSurface(horizontal, vertical, SafeArea(FLAGS(present_safe_area_x), settings));
  Extent x = ScaleToTarget(surface_is_wider ? fit.bars : fit.cut, surface.width, target.width);
  Extent y = ScaleToTarget(surface_is_wider ? fit.cut : fit.bars, surface.height, target.height);

  // Only when both axes say so is the frame stretched over the target; a gap along one axis is an
  // ordinary bar.
  if (CoversOnlyTheStart(x, target.width) && CoversOnlyTheStart(y, target.height)) {
    WarnOnceOfExpanding(x, y, target);
    x.size = target.width;
    y.size = target.height;
  }
  if (!IsVisible(x, target.width) || !IsVisible(y, target.height)) return std::nullopt;

  const PixelSize size{static_cast<uint32_t>(x.size), static_cast<uint32_t>(y.size)};
  // Pixel for pixel, 8-bit colours have nothing between their steps that dithering could show.
  const bool is_exact_copy =
      info.is_8bpc && size == PixelSize{info.frontbuffer_width, info.frontbuffer_height};
  return GuestOutputPaintFlow::Pass{
      settings.dither && !is_exact_copy ? GuestOutputPaintEffect::kBilinearDither : settings.effect,
      static_cast<int32_t>(x.start), static_cast<int32_t>(y.start), size};
}

}  // namespace

GuestOutputPaintSettings GuestOutputPaintSettings::FromFlags() {
  return {.allow_overscan_cutoff = FLAGS(present_allow_overscan_cutoff),
          .dither = FLAGS(present_dither)};
}

GuestOutputPaintFlow ComputeGuestOutputPaintFlow(const GuestOutputInfo& info, PixelSize surface,
                                                 PixelSize render_target,
                                                 const GuestOutputPaintSettings& settings) {
  GuestOutputPaintFlow flow{.pass = ComputePass(info, surface, render_target, settings)};
  const auto clear = [&](RECT area) { flow.clear_rectangles[flow.clear_rectangle_count++] = area; };
  const LONG width = render_target.width;
  const LONG height = render_target.height;
  if (!flow.pass) {
    clear({0, 0, width, height});
    return flow;
  }

  const LONG left = flow.pass->x;
  const LONG right = left + flow.pass->size.width;
  // The side bars run from top to bottom, so these two are clamped to the target. Above and below,
  // bars take the full width, so the rectangles do not overlap. A frame of 2133x1200 at (213, -60)
  // on 2560x1080 leaves two: 0 to 213 and 2346 to 2560, both at full height.
  const LONG top = std::max(flow.pass->y, 0);
  const LONG bottom = std::min<LONG>(flow.pass->y + flow.pass->size.height, height);
  if (top > 0) clear({0, 0, width, top});
  if (left > 0) clear({0, top, left, bottom});
  if (right < width) clear({right, top, width, bottom});
  if (bottom < height) clear({0, bottom, width, height});
  return flow;
}

}  // namespace zub::ui
