// Finds the draws that cover a point of the picture.
//
// For one frame the scissor lets only a small box through, and every draw stands in an occlusion
// query. It belongs to the executing thread; the overlay uses it between frames.
#pragma once

#include <cstdint>
#include <vector>

#include "execution/device_state.h"
#include "platform/d3d9.h"
#include "recording/draw_state.h"

namespace qx4::d3d9 {

struct PickHit {
  // True unless the draw is a decal, an overlay, or a pass that only lays down depth.
  bool is_opaque_surface() const { return depth_test && depth_write && ps_object; }

  uint32_t draw_index;
  uint32_t ps_object, vs_object;
  uint64_t microcode_hash;  // of the pixel shader; 0 without one
  uint32_t render_target;
  bool depth_test, depth_write;
  TextureFetchDesc sampler_0;
  uint32_t pixels = 0;
  bool on_main_target = false;
};

class Picker {
 public:
  Picker(IDirect3DDevice9Ex& device, DeviceState& state) : device_(device), state_(state) {}

  // Picks at a point in a window of this size.
  void RequestPick(float x, float y, float width, float height);
  bool is_busy() const { return is_requested_ || is_armed_; }
  // The hits of the last pick, in the order of the draws.
  const std::vector<PickHit>& hits() const { return hits_; }

  // Ignored shaders, whose draws are no hits, are named by the low half of their hash.
  void TogglePickIgnore(uint32_t hash);
  bool IsPickIgnored(uint32_t hash) const;
  size_t ignored_count() const { return ignored_.size(); }
  void ClearIgnored() { ignored_.clear(); }

  // The steps of a frame.
  void ArmIfRequested();
  void BeginDraw(const DrawStateSnapshot& draw, uint32_t render_target) {
    if (is_armed_) BeginQuery(draw, render_target);
  }
  void EndDraw() {
    if (open_query_) std::exchange(open_query_, nullptr)->Issue(D3DISSUE_END);
  }
  void Collect();

 private:
  void BeginQuery(const DrawStateSnapshot& draw, uint32_t render_target);
  void SetScissorBox();
  void MarkMainTarget();

  IDirect3DDevice9Ex& device_;
  DeviceState& state_;
  bool is_requested_ = false;
  bool is_armed_ = false;
  float x_ = 0, y_ = 0;  // fractions of the viewport
  std::vector<platform::ComPtr<IDirect3DQuery9>> queries_;
  IDirect3DQuery9* open_query_ = nullptr;
  std::vector<PickHit> tested_;
  std::vector<PickHit> hits_;
  std::vector<uint32_t> ignored_;
};

}  // namespace qx4::d3d9
