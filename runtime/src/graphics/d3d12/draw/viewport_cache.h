// The host viewport of the last draw, for the next one with the same registers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "zub/graphics/draw_util.h"

namespace zub::graphics::d3d12 {

class ViewportCache {
 public:
  // Called in each submission, since flags that can change have a part in the viewport.
  void Forget() { key_.reset(); }

  // The scale and the limits in `options` never change.
  const draw_util::HostViewport& Get(const RegisterFile& regs,
                                     const draw_util::HostViewportOptions& options) {
    const Key key = {regs[reg::PA_CL_CLIP_CNTL], regs[reg::PA_CL_VTE_CNTL],
                     regs[reg::PA_SU_SC_MODE_CNTL], regs[reg::PA_SU_VTX_CNTL],
                     regs[reg::PA_SC_WINDOW_OFFSET], regs[reg::PA_CL_VPORT_XSCALE],
                     regs[reg::PA_CL_VPORT_XOFFSET], regs[reg::PA_CL_VPORT_YSCALE],
                     regs[reg::PA_CL_VPORT_YOFFSET], regs[reg::PA_CL_VPORT_ZSCALE],
                     regs[reg::PA_CL_VPORT_ZOFFSET],
                     // The viewport's range of depths depends on the depth format.
                     static_cast<uint32_t>(regs.Get<reg::DepthInfo>().format),
                     reg::ToWord(options.depth_control), options.pixel_shader_writes_depth};
    if (key != key_) {
      key_ = key;
      viewport_ = draw_util::ComputeHostViewport(regs, options);
    }
    return viewport_;
  }

 private:
  using Key = std::array<uint32_t, 14>;

  std::optional<Key> key_;
  draw_util::HostViewport viewport_{};
};

}  // namespace zub::graphics::d3d12
