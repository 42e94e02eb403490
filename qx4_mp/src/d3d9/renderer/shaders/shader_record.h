// One of the cache's shaders, made for the device.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>

#include "d3d9/guest_library.h"
#include "d3d9/shader_cache_image.h"
#include "platform/d3d9.h"
#include "shaders/bytecode.h"

namespace qx4::d3d9 {

inline constexpr PerStage<uint32_t> kHostConstantCounts = {256, 224};

struct ShaderRecord {
  Stage stage() const {
    return entry->flags & ShaderCacheEntry::kPixelShader ? kPixelStage : kVertexStage;
  }
  // How many constants are the guest's. The renderer's own follow them.
  uint32_t ConstantCount() const { return std::max<uint32_t>(remap.size(), 1); }
  uint32_t FirstTexelSize() const { return ConstantCount() + 2; }
  bool NoRendererConstants() const { return entry->flags & ShaderCacheEntry::kNoRendererConstants; }
  bool Defines(uint32_t constant) const {
    return constant < kConstantCount && declared.def_mask[constant];
  }

  const ShaderCacheEntry* entry;
  std::span<const uint32_t> tokens;  // as stored
  std::span<const uint16_t> remap;   // the guest's constant for each of the host's
  ShaderDeclarations declared;
  bool reads_texel_sizes = false;
  platform::ComPtr<IDirect3DVertexShader9> vertex_shader;  // a record has one of the two shaders
  platform::ComPtr<IDirect3DPixelShader9> pixel_shader;
};

template <class Visit>
void ForEachSampler(uint32_t mask, Visit visit) {
  for (; mask; mask &= mask - 1) visit(std::countr_zero(mask));
}

// Sets a stage's constants, but for those that the device does not have.
inline void SetShaderConstants(IDirect3DDevice9Ex& device, Stage stage, uint32_t first,
                               std::span<const Vector> values) {
  if (first >= kHostConstantCounts[stage]) return;
  const uint32_t count = std::min<uint32_t>(values.size(), kHostConstantCounts[stage] - first);
  if (stage == kVertexStage) {
    device.SetVertexShaderConstantF(first, values[0].data(), count);
  } else {
    device.SetPixelShaderConstantF(first, values[0].data(), count);
  }
}

}  // namespace qx4::d3d9
