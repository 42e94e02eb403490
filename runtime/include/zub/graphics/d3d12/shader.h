// A guest shader as the pipeline cache keeps it.
#pragma once

#include <atomic>
#include <cstdint>

#include "zub/graphics/pipeline/shader/dxbc_shader.h"

struct IDxbcConverter;
struct IDxcCompiler;
struct IDxcUtils;

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

class D3D12Shader : public DxbcShader {
 public:
  class D3D12Translation : public DxbcTranslation {
   public:
    using DxbcTranslation::DxbcTranslation;

    // Fills the host disassembly, for dumps. DXIL takes all three tools.
    void DisassembleDxbcAndDxil(const ui::d3d12::D3D12Provider& provider, bool disassemble_dxbc,
                                IDxbcConverter* converter = nullptr, IDxcUtils* utils = nullptr,
                                IDxcCompiler* compiler = nullptr);
  };

  using DxbcShader::DxbcShader;

  // Shaders with equal numbers can share their descriptor tables. Both are 0 until they are set, by
  // the one caller to whom ClaimBindingLayoutSetup says yes.
  uint64_t texture_binding_layout_uid() const { return texture_binding_layout_uid_; }
  uint64_t sampler_binding_layout_uid() const { return sampler_binding_layout_uid_; }
  bool ClaimBindingLayoutSetup() { return !binding_layout_claimed_.exchange(true); }
  void SetBindingLayoutUids(uint64_t textures, uint64_t samplers) {
    texture_binding_layout_uid_ = textures;
    sampler_binding_layout_uid_ = samplers;
  }

 protected:
  std::unique_ptr<Translation> CreateTranslation(uint64_t modification) override;

 private:
  std::atomic<bool> binding_layout_claimed_ = false;
  std::atomic<uint64_t> texture_binding_layout_uid_ = 0;
  std::atomic<uint64_t> sampler_binding_layout_uid_ = 0;
};

}  // namespace zub::graphics::d3d12
