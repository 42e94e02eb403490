// Draws 2D triangles at once, in the order in which they are given.
#pragma once

#include <cstdint>

#include "zub/ui/presenter.h"

namespace zub::ui {

// One draw of a batch. Coordinates are those that StartDraw names.
struct ImmediateDraw {
  bool scissor = false;
  float scissor_left = 0;
  float scissor_top = 0;
  float scissor_right = 0;
  float scissor_bottom = 0;
};

class ImmediateDrawer {
 public:
  virtual ~ImmediateDrawer() = default;

  void SetPresenter(Presenter* presenter);

 protected:
  // Stand around one pass. A size that is not above 0 means the render target's.
  void StartDraw(UIDrawContext* context, float coordinate_width, float coordinate_height);
  void FinishDraw() { draw_context_ = nullptr; }

  // The part of the render target that a draw may touch. False when it is empty.
  bool ComputeScissorPixels(const ImmediateDraw& draw, int32_t* x, int32_t* y, int32_t* width,
                            int32_t* height) const;

  virtual void DetachFromPresenter() {}
  virtual void AttachToPresenter() {}

  Presenter* presenter() const { return presenter_; }

 private:
  Presenter* presenter_ = nullptr;
  UIDrawContext* draw_context_ = nullptr;
  float coordinate_width_ = 0;
  float coordinate_height_ = 0;
};

}  // namespace zub::ui
