// Loads textures: a shader untiles, swaps and converts the guest's data into the scratch buffer,
// from which it is copied into the texture.
#pragma once

#include <array>

#include "load_plan.h"
#include "zub/graphics/d3d12/descriptor_handles.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
class D3D12SharedMemory;
class ScaledResolveMemory;

// Keeps references to the command processor and the shared memory and a bare pointer to the scaled
// memory, so all three have to outlive it.
class TextureLoader {
 public:
  // `scaled_memory`: null unless the resolution is scaled.
  TextureLoader(D3D12CommandProcessor& command_processor, D3D12SharedMemory& shared_memory,
                ScaledResolveMemory* scaled_memory, bool is_bindless)
      : command_processor_(command_processor),
        shared_memory_(shared_memory),
        scaled_memory_(scaled_memory),
        is_bindless_(is_bindless) {}

  bool Initialize();

  // True if the shader has a pipeline for scaled data; a slot whose scaled pipeline was not
  // created holds null and answers false.
  bool CanLoadScaled(LoadShaderIndex shader) const {
    return ShaderAt(shader).scaled_pipeline.Get();
  }
  bool Load(D3D12Texture& texture, TextureCache::Parts parts, ResolutionScale scale);

 private:
  struct Shader {
    const LoadShaderInfo* info = nullptr;
    platform::ComPtr<ID3D12PipelineState> pipeline;
    platform::ComPtr<ID3D12PipelineState> scaled_pipeline;
  };
  // One call of Load.
  struct Job {
    // Everything in a job is borrowed, by reference or bare pointer, so it must not be kept after
    // the call whose plan and scratch buffer it names.
    D3D12Texture& texture;
    ResolutionScale scale;
    const LoadShaderInfo& shader;
    const LoadPlan& plan;
    ID3D12Resource* scratch;
  };

  const Shader& ShaderAt(LoadShaderIndex index) const {
    return shaders_[static_cast<size_t>(index)];
  }
  bool Convert(const Job& job, TextureCache::Parts parts);
  void BindSharedMemory(const Job& job, const DescriptorHandles& descriptor);
  bool BindScaledMemory(const Job& job, TextureCache::Part part,
                        const DescriptorHandles& descriptor);
  void Dispatch(const Job& job, const LoadPlan::StoredLevel& stored);
  void CopyToTexture(const Job& job);

  D3D12CommandProcessor& command_processor_;
  D3D12SharedMemory& shared_memory_;
  ScaledResolveMemory* const scaled_memory_;
  const bool is_bindless_;

  platform::ComPtr<ID3D12RootSignature> root_signature_;
  // The slots go up to and including kNone, so that it is a valid index too: CanLoadScaled can be
  // asked about a format that has no load shader.
  std::array<Shader, static_cast<size_t>(LoadShaderIndex::kNone) + 1> shaders_;
};

}  // namespace zub::graphics::d3d12
