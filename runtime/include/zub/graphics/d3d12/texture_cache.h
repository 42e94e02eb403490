// The texture cache on Direct3D 12: host textures, their loading, their views and their samplers.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/d3d12.h"
#include "zub/graphics/pipeline/shader/dxbc_shader.h"
#include "zub/graphics/pipeline/texture/cache.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
class D3D12SharedMemory;
class D3D12Texture;
class ScaledResolveMemory;
class TextureDescriptors;
class TextureLoader;

class D3D12TextureCache final : public TextureCache {
 public:
  // What a descriptor was written for. As long as this stays the same, it need not be written
  // again.
  struct TextureSrvKey {
    TextureKey key{};
    uint32_t host_swizzle = kSwizzleOfZeros;
    SwizzledSigns signs;

    bool operator==(const TextureSrvKey&) const = default;
  };

  using SamplerKey = uint32_t;

  struct SwapTexture {
    ID3D12Resource* resource;  // in the state of a non-pixel shader resource
    D3D12_SHADER_RESOURCE_VIEW_DESC view;
    xenos::TextureFormat format;
    uint32_t width;
    uint32_t height;
    ResolutionScale scale;  // of the picture in the resource, which may be larger still
  };

  struct ScaledResolveRange {
    ID3D12Resource* buffer;  // null while no range is current in this submission
    uint64_t offset;         // in the buffer
    uint64_t length;
  };

  // Lowers the scale to what the device can hold. False when it had to.
  static bool FitResolutionScaleToDevice(ResolutionScale& scale,
                                         const ui::d3d12::D3D12Provider& provider);

  D3D12TextureCache(const RegisterFile& registers, D3D12SharedMemory& shared_memory,
                    ResolutionScale scale, D3D12CommandProcessor& command_processor,
                    bool bindless_resources_used);
  ~D3D12TextureCache() override;

  bool Initialize();

  void DropAllTextures() override;
  void OnSubmissionBegin(uint64_t submission) override;
  void OnFrameBegin() override;
  // Reports the formats that the frame could not have.
  void EndFrame();

  // May record loads, and queues the barriers that let shaders read the textures.
  void RequestTextures(uint32_t used_mask) override;
  // The texture of fetch constant 0, which the guest wants shown.
  std::optional<SwapTexture> RequestSwapTexture();

  // What a draw's shaders read, after RequestTextures. A binding without a texture that fits it
  // gets a view that reads 0.

  bool TextureSrvKeysMatch(std::span<const DxbcShader::TextureBinding> shader_bindings,
                           const TextureSrvKey* keys) const;
  void StoreTextureSrvKeys(std::span<const DxbcShader::TextureBinding> shader_bindings,
                           TextureSrvKey* keys) const;
  void WriteTextureSrvDescriptor(const DxbcShader::TextureBinding& shader_binding,
                                 D3D12_CPU_DESCRIPTOR_HANDLE handle);
  // The index of the view in the bindless heap, counted from the heap's start.
  uint32_t GetBindingBindlessSrvIndex(const DxbcShader::TextureBinding& shader_binding);

  SamplerKey ComputeSamplerKey(const DxbcShader::SamplerBinding& shader_binding) const;
  void WriteSamplerDescriptor(SamplerKey key, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;

  // Scaled-resolve memory, only when the resolution is scaled. Ranges are the guest's; the
  // alignment is that of their scaled length. The rest is about the range that is current.

  bool EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                          uint32_t length_alignment_log2) override;
  bool MakeScaledResolveRangeCurrent(uint32_t start, uint32_t length,
                                     uint32_t length_alignment_log2);
  ScaledResolveRange GetCurrentScaledResolveRange() const;
  void CreateCurrentScaledResolveRangeUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                          uint32_t element_size_log2) const;
  void SetScaledResolveBufferState(D3D12_RESOURCE_STATES state);
  // Called after work that wrote through an unordered view: the next such work waits for it.
  void MarkScaledResolveUavWritten();

 private:
  // The views of a binding that has the dimension of its texture.
  struct D3D12TextureBinding {
    std::optional<uint32_t> unsigned_index;
    std::optional<uint32_t> signed_index;
  };

  enum UnsupportedFeature : uint8_t { kResource = 1, kUnsignedView = 2, kSignedView = 4 };

  bool HasSeparateSignedFormat(const TextureKey& key) const override;
  bool SupportsScaledResolveLoad(const TextureKey& key) const override;
  uint32_t HostSwizzleForFormat(const TextureKey& key) const override;
  uint32_t MaxHostWidthHeight(xenos::DataDimension dimension) const override;
  uint32_t MaxHostDepthOrArraySize(xenos::DataDimension dimension) const override;
  std::unique_ptr<Texture> CreateHostTexture(const TextureKey& key) override;
  bool UploadGuestTextureData(Texture& texture, Parts parts) override;
  void OnBindingsChanged(uint32_t changed_mask) override;

  std::unique_ptr<D3D12Texture> CreateTexture(const TextureKey& key, bool is_wrapper);
  D3D12Texture* GetOrCreate3DAs2DWrapper(D3D12Texture& texture);
  void MarkUnsupported(const TextureKey& key, UnsupportedFeature feature);

  D3D12Texture* TextureFor(const TextureBinding& binding, bool is_signed) const;
  TextureSrvKey SrvKeyOf(uint32_t fetch_constant) const;
  std::optional<uint32_t> FindDescriptor(const DxbcShader::TextureBinding& shader_binding);
  std::optional<uint32_t> FindOrCreateTextureDescriptor(const TextureBinding& binding,
                                                        xenos::DataDimension dimension,
                                                        bool is_signed);

  D3D12CommandProcessor& command_processor_;
  const ui::d3d12::D3D12Provider& provider_;
  std::unique_ptr<ScaledResolveMemory> scaled_memory_;
  std::unique_ptr<TextureLoader> loader_;
  std::unique_ptr<TextureDescriptors> descriptors_;

  std::array<D3D12TextureBinding, kBindingCount> d3d12_bindings_;
  std::array<uint8_t, xenos::kTextureFormatCount> unsupported_features_{};  // by format
};

}  // namespace zub::graphics::d3d12
