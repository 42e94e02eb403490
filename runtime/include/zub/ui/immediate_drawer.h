// Draws coloured, textured 2D triangles and lines, in the order in which they are given.
//
// A UI drawer calls BeginUIDraw, any number of batches and EndUIDraw within its PaintUI. All of it
// belongs to the UI thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "zub/ui/ui_drawer.h"

namespace zub::ui {

// A texture may be destroyed at any time, also after its drawer.
class ImmediateTexture {
 public:
  virtual ~ImmediateTexture() = default;

  uint32_t width() const { return width_; }
  uint32_t height() const { return height_; }

 protected:
  ImmediateTexture(uint32_t width, uint32_t height) : width_(width), height_(height) {}

 private:
  const uint32_t width_;
  const uint32_t height_;
};

enum class ImmediateDrawerFilter : uint32_t { kPoint, kLinear };
enum class ImmediateDrawerPrimitive : uint32_t { kLineList, kTriangleList };

// Positions and scissors are in the coordinate space that BeginUIDraw names.
struct ImmediateDrawerVertex {
  float x, y;
  float u, v;
  uint32_t color;  // red in the lowest byte, alpha in the highest
};
static_assert(sizeof(ImmediateDrawerVertex) == 20);

struct ImmediateDrawerBatch {
  std::span<const ImmediateDrawerVertex> vertices;
  std::span<const uint16_t> indices;  // may be empty
};

struct ImmediateDrawerCall {
  ImmediateDrawerPrimitive primitive = ImmediateDrawerPrimitive::kTriangleList;
  uint32_t count = 0;  // of indices, or of vertices in a batch without
  uint32_t first_index = 0;
  uint32_t base_vertex = 0;
  ImmediateTexture* texture = nullptr;  // none: white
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

  // `pixels` are rows without gaps of red, green, blue and alpha. Never null: a texture that could
  // not be made draws as if there were none.
  virtual std::unique_ptr<ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                          ImmediateDrawerFilter filter, bool repeat,
                                                          const uint8_t* pixels) = 0;

  // A size that is not above 0 means the render target's.
  virtual void BeginUIDraw(UIDrawContext& context, float coordinate_width,
                           float coordinate_height) = 0;
  virtual void BeginDrawBatch(const ImmediateDrawerBatch& batch) = 0;
  virtual void SubmitDraw(const ImmediateDrawerCall& call) = 0;
  virtual void FinishDrawBatch() = 0;
  virtual void EndUIDraw() = 0;

 protected:
  // Called in a subclass's BeginUIDraw and EndUIDraw.
  void StartDraw(UIDrawContext* context, float coordinate_width, float coordinate_height);
  void FinishDraw() { draw_context_ = nullptr; }

  // The part of the render target that a draw may touch. False when it is empty.
  bool ComputeScissorPixels(const ImmediateDrawerCall& draw, int32_t* x, int32_t* y, int32_t* width,
                            int32_t* height) const;

  virtual void DetachFromPresenter() {}
  virtual void AttachToPresenter() {}

  Presenter* presenter() const { return presenter_; }
  UIDrawContext* draw_context() const { return draw_context_; }
  float coordinate_width() const { return coordinate_width_; }
  float coordinate_height() const { return coordinate_height_; }

 private:
  Presenter* presenter_ = nullptr;
  UIDrawContext* draw_context_ = nullptr;
  float coordinate_width_ = 0;
  float coordinate_height_ = 0;
};

}  // namespace zub::ui
