// Where guest shaders find their constants, guest memory, the EDRAM, textures and samplers.
//
// With bindless resources two signatures serve all translated shaders. Without them there is one
// for each combination of counts of textures and samplers.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "platform/d3d12.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}
namespace zub::graphics {
class DxbcShader;
}

namespace zub::graphics::d3d12 {

struct BindfulRoot {
  enum : uint32_t {
    kFetchConstants,
    kVertexFloatConstants,
    kPixelFloatConstants,
    kSystemConstants,
    kBoolLoopConstants,
    kSharedMemoryAndEdram,
    // The pixel shader's textures, its samplers, then the vertex shader's: those that there are.
    kFirstStageTable,
  };
};

struct BindlessRoot {
  enum : uint32_t {
    kFetchConstants,
    kVertexFloatConstants,
    kPixelFloatConstants,
    kPixelDescriptorIndices,
    kVertexDescriptorIndices,
    kSystemConstants,
    kBoolLoopConstants,
    kSharedMemory,
    kSamplerHeap,
    kViewHeap,
    kCount,
  };
};

struct PrecompiledRoot {
  enum : uint32_t {
    kVertexFloatConstants,
    kPixelFloatConstants,
    kShaderConstants,
    kFetchConstants,
    kSharedMemory,
    kSamplerHeap,
    kViewHeap,
    kCount,
  };
};

// The parameters of a bindful signature's tables.
struct RootExtraParameterIndices {
  static constexpr uint32_t kNone = UINT32_MAX;

  uint32_t pixel_textures;
  uint32_t pixel_samplers;
  uint32_t vertex_textures;
  uint32_t vertex_samplers;
  uint32_t parameter_count;
};
RootExtraParameterIndices GetRootExtraParameterIndices(const DxbcShader& vertex_shader,
                                                       const DxbcShader* pixel_shader);

class RootSignatures {
 public:
  RootSignatures(const ui::d3d12::D3D12Provider& provider, bool bindless, bool edram_is_rov)
      : provider_(provider), bindless_(bindless), edram_is_rov_(edram_is_rov) {}

  bool Initialize();

  // Any thread may call this, for shaders that have been translated. Null on failure.
  ID3D12RootSignature* GetRootSignature(const DxbcShader& vertex_shader,
                                        const DxbcShader* pixel_shader, bool tessellated);
  // For the title's precompiled shaders. Null without bindless resources.
  ID3D12RootSignature* precompiled() const { return precompiled_.Get(); }

 private:
  using Signature = platform::ComPtr<ID3D12RootSignature>;

  Signature CreateBindful(const DxbcShader& vertex_shader, const DxbcShader* pixel_shader,
                          bool tessellated) const;
  Signature CreateBindless(bool tessellated) const;
  Signature CreatePrecompiled() const;

  const ui::d3d12::D3D12Provider& provider_;
  const bool bindless_;
  const bool edram_is_rov_;

  Signature bindless_plain_;
  Signature bindless_tessellated_;
  Signature precompiled_;

  std::mutex bindful_mutex_;
  std::unordered_map<uint32_t, Signature> bindful_;
};

}  // namespace zub::graphics::d3d12
