// What the cached shaders read behind the guest's constants: see shader_cache_image.h.
#pragma once

#include <array>
#include <optional>

#include "platform/d3d9.h"
#include "recording/draw_state.h"

namespace qx4::d3d9 {

class SupportConstants {
 public:
  explicit SupportConstants(IDirect3DDevice9Ex& device) : device_(device) {}

  // For every draw's shaders, also those that read none: their constants overwrite the others'.
  void SetViewportConstants(const ShaderRecord& record, const std::array<Vector, 2>& correction);
  void SetPixelSupportConstants(const ShaderRecord& record, const DrawStateSnapshot& draw);
  void Invalidate();

 private:
  // What the device has, as long as the shader stays.
  struct VertexUploads {
    const ShaderRecord* record;
    std::optional<std::array<Vector, 2>> correction;
  };
  struct PixelUploads {
    const ShaderRecord* record;
    std::optional<std::array<Vector, 2>> alpha_test;
    std::optional<std::array<Vector, kSamplerCount>> texel_sizes;
  };

  void Upload(const ShaderRecord& record, uint32_t constant, const Vector& value);
  void SetTexelSizes(const ShaderRecord& record, const DrawStateSnapshot& draw);

  IDirect3DDevice9Ex& device_;
  VertexUploads vertex_{};
  PixelUploads pixel_{};
};

}  // namespace qx4::d3d9
