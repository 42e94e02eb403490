// A resolve's clear where the EDRAM buffer holds the render targets.
#pragma once

#include <array>

#include "../command_processor/compute_pass.h"
#include "render_target/edram_buffer.h"
#include "zub/graphics/resolve_info.h"

namespace zub::graphics::d3d12 {

class EdramClears {
 public:
  EdramClears(const RenderTargetContext& context, EdramBuffer& edram)
      : context_(context), edram_(edram), views_(context) {}

  bool Initialize();

  // Earlier writes to the buffer have to be committed before this is called.
  bool Clear(const draw_util::ResolveInfo& info);

 private:
  void Fill(const draw_util::ResolveInfo& info, draw_util::ResolveEdramInfo surface,
            std::array<uint32_t, 2> value) const;

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  ShaderViews views_;
  std::array<ComputePass, 2> passes_;  // by whether samples have 64 bits
};

}  // namespace zub::graphics::d3d12
