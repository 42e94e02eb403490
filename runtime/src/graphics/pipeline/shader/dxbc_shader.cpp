/*
 * Builds a shader's translations and keeps one set of texture and sampler bindings for them all,
 * that of the first to publish.
 */
#include "zub/graphics/pipeline/shader/dxbc_shader.h"

namespace zub::graphics {

void DxbcShader::PublishBindings(const std::vector<TextureBinding>& textures,
                                 const std::vector<SamplerBinding>& samplers) {
  std::call_once(publication_, [&] {
    bindings_ = {textures, samplers, 0};
    for (const TextureBinding& texture : textures) {
      bindings_.used_texture_mask |= 1u << texture.fetch_constant;
    }
    // Stored last, so whoever loads true with acquire ordering sees the bindings complete.
    bindings_published_.store(true, std::memory_order_release);
  });
}

std::unique_ptr<Shader::Translation> DxbcShader::CreateTranslation(uint64_t modification) {
  return std::make_unique<DxbcTranslation>(*this, modification);
}

}  // namespace zub::graphics
