// A guest shader that is translated to DXBC, with the textures and samplers that it needs bound.
//
// These depend on the microcode alone, so the first valid translation speaks for all.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {

class DxbcShader : public Shader {
 public:
  class DxbcTranslation : public Translation {
   public:
    using Translation::Translation;
  };

  // A host view has one signedness, so a fetch constant usually comes with two of these.
  struct TextureBinding {
    uint32_t bindless_descriptor_index;  // the word of the descriptor indices' buffer
    uint32_t fetch_constant;
    xenos::DataDimension dimension;  // never 1D
    uint32_t is_signed;              // a word, so that the records can be hashed as bytes

    bool operator==(const TextureBinding&) const = default;
  };

  struct SamplerBinding {
    uint32_t bindless_descriptor_index;
    uint32_t fetch_constant;
    xenos::TextureFilter mag_filter;
    xenos::TextureFilter min_filter;
    xenos::TextureFilter mip_filter;
    xenos::AnisoFilter aniso_filter;

    bool operator==(const SamplerBinding&) const = default;
  };

  static constexpr uint32_t kMaxTextureBindings = 255;
  static constexpr uint32_t kMaxSamplerBindings = 127;

  using Shader::Shader;

  // Any thread may ask for these. They are empty until a translation has been valid.
  const std::vector<TextureBinding>& host_texture_bindings() const { return bindings().textures; }
  const std::vector<SamplerBinding>& host_sampler_bindings() const { return bindings().samplers; }
  uint32_t used_texture_mask() const { return bindings().used_texture_mask; }

  // Only the first call stores the bindings. Others return when it is through.
  void PublishBindings(const std::vector<TextureBinding>& textures,
                       const std::vector<SamplerBinding>& samplers);

 protected:
  std::unique_ptr<Translation> CreateTranslation(uint64_t modification) override;

 private:
  struct Bindings {
    std::vector<TextureBinding> textures;
    std::vector<SamplerBinding> samplers;
    uint32_t used_texture_mask;
  };

  const Bindings& bindings() const {
    return bindings_published_.load(std::memory_order_acquire) ? bindings_ : kNoBindings;
  }

  static inline const Bindings kNoBindings{};

  std::once_flag publication_;
  std::atomic<bool> bindings_published_ = false;
  Bindings bindings_{};
};
static_assert(sizeof(DxbcShader::TextureBinding) == 16);

}  // namespace zub::graphics
