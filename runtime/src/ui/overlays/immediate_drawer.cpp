/*
 * Keeps the drawer's link to its presenter and turns scissors into whole pixels of the render
 * target. StartDraw has to come before ComputeScissorPixels, which uses the context and coordinate
 * size stored there.
 */
#include "zub/ui/immediate_drawer.h"

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::ui {
namespace {

// The nearest pixel edge; an exact half goes down.
int32_t PixelEdge(float position) { return (FloatToFixed16p8(position) + 127) >> 8; }

}  // namespace

void ImmediateDrawer::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  // The detach hook still sees the old presenter in presenter_, and the attach hook already sees
  // the new one.
  if (presenter_) DetachFromPresenter();
  presenter_ = presenter;
  if (presenter_) AttachToPresenter();
}

void ImmediateDrawer::StartDraw(UIDrawContext* context, float coordinate_width,
                                float coordinate_height) {
  draw_context_ = context;
  // Unless both sizes are positive, the render target's stand in for both, and coordinates are
  // pixels.
  const bool sizes_are_given = coordinate_width > 0 && coordinate_height > 0;
  coordinate_width_ =
      sizes_are_given ? coordinate_width : static_cast<float>(context->render_target_width());
  coordinate_height_ =
      sizes_are_given ? coordinate_height : static_cast<float>(context->render_target_height());
}

bool ImmediateDrawer::ComputeScissorPixels(const ImmediateDrawerCall& draw, int32_t* x, int32_t* y,
                                           int32_t* width, int32_t* height) const {
  const auto target_width = static_cast<float>(draw_context_->render_target_width());
  const auto target_height = static_cast<float>(draw_context_->render_target_height());
  float left = 0, top = 0, right = target_width, bottom = target_height;
  if (draw.scissor) {
    const float scale_x = target_width / coordinate_width_;
    const float scale_y = target_height / coordinate_height_;
    left = std::clamp(draw.scissor_left * scale_x, 0.0f, target_width);
    top = std::clamp(draw.scissor_top * scale_y, 0.0f, target_height);
    // Clamping from left up turns a reversed scissor into an empty one. With 640 units on 1280
    // pixels, 10 to 20 becomes 20 to 40.
    right = std::clamp(draw.scissor_right * scale_x, left, target_width);
    bottom = std::clamp(draw.scissor_bottom * scale_y, top, target_height);
  }
  *x = PixelEdge(left);
  *y = PixelEdge(top);
  *width = PixelEdge(right) - *x;
  *height = PixelEdge(bottom) - *y;
  // Sizes are differences of rounded edges, so scissors that share an edge neither overlap nor
  // leave a gap.
  return *width > 0 && *height > 0;
}

}  // namespace zub::ui
