// Sets a draw's root signature, and everything that its parameters point at.
//
// Descriptors are written only for a stage whose textures or samplers differ from the last draw's.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "command_processor/descriptor_heaps.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::graphics::d3d12 {

class ConstantBuffers;
class D3D12CommandProcessor;
class D3D12Shader;
struct Draw;

class ResourceBindings {
 public:
  ResourceBindings(D3D12CommandProcessor& processor, DescriptorHeaps& heaps,
                   ConstantBuffers& constants);

  // Forget descriptors: views of textures may have gone since the last submission, and pages of
  // descriptors since the last frame.
  void OnSubmissionBegin();
  void OnFrameBegin();

  // Binds everything for a draw with translated shaders. False when there is no memory for
  // constants or descriptors.
  bool UpdateBindings(const Draw& draw, ID3D12RootSignature* root_signature);

 private:
  struct Stage {
    void ForgetTextures() {
      texture_table = {};
      descriptor_indices = 0;
    }
    void ForgetSamplers() {
      sampler_table = {};
      has_sampler_indices = false;
      descriptor_indices = 0;
    }

    std::span<const DxbcShader::TextureBinding> textures;  // of the draw's shader
    std::span<const DxbcShader::SamplerBinding> samplers;

    // What the stage's descriptors were last written for.
    uint64_t texture_layout_uid = 0;
    uint64_t sampler_layout_uid = 0;
    std::array<D3D12TextureCache::TextureSrvKey, DxbcShader::kMaxTextureBindings> texture_keys{};
    std::array<D3D12TextureCache::SamplerKey, DxbcShader::kMaxSamplerBindings> sampler_keys{};

    // Without bindless resources the tables of descriptors, with them a buffer of their indices. 0
    // for what has to be written anew.
    D3D12_GPU_DESCRIPTOR_HANDLE texture_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE sampler_table{};
    D3D12_GPU_VIRTUAL_ADDRESS descriptor_indices = 0;
    // The samplers' indices are kept apart: most draws that change textures keep the samplers.
    std::array<uint32_t, DxbcShader::kMaxSamplerBindings> sampler_indices{};
    bool has_sampler_indices = false;
  };

  void SetShader(Stage& stage, const D3D12Shader* shader);
  void ForgetDescriptors();

  bool WriteBindfulViews();
  D3D12_GPU_DESCRIPTOR_HANDLE WriteSharedMemoryTable(DescriptorRun& descriptors, bool is_writable);
  bool WriteBindfulSamplers();
  void RecordBindful(const Draw& draw);

  bool FindBindlessSamplers();
  bool WriteDescriptorIndices(Stage& stage);
  bool WriteBindless();
  void RecordBindless(const Draw& draw);

  D3D12CommandProcessor& processor_;
  D3D12TextureCache& texture_cache_;
  DescriptorHeaps& heaps_;
  ConstantBuffers& constants_;

  std::array<Stage, 2> stages_;  // vertex, pixel

  uint64_t view_generation_ = DescriptorPages::kNoGeneration;
  uint64_t sampler_generation_ = DescriptorPages::kNoGeneration;
  std::array<D3D12_GPU_DESCRIPTOR_HANDLE, 2> shared_memory_tables_{};  // to read, to write
};

}  // namespace zub::graphics::d3d12
