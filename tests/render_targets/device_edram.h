// The EDRAM of a running GPU, driven through the render-target cache and kept beside its model.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "edram_model.h"
#include "graphics/guest_gpu.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics::d3d12 {

class DeviceEdram {
 public:
  // The tiles that get contents. They lie around the EDRAM's end, where addresses go wrong first.
  static constexpr uint32_t kFirstTile = 2032;
  static constexpr uint32_t kTileCount = 32;

  // Sees them all, and every word as it is.
  static constexpr GuestResolve kCopyOfAll{.source = {Color(xenos::ColorTargetFormat::k_32_FLOAT),
                                                      xenos::MsaaSamples::k1X, kFirstTile, 320},
                                           .rect = {0, 0, 320, 128},
                                           .dest = {.format = xenos::TextureFormat::k_32_FLOAT},
                                           .dest_pitch = 320,
                                           .dest_height = 128};

  explicit DeviceEdram(test::GuestGpu& gpu);

  EdramModel& model() { return model_; }

  void Fill(const std::function<uint32_t()>& next_word);

  // As a draw does. The targets are bound afterwards.
  void Take(std::initializer_list<GuestSurface> surfaces, uint32_t height);

  // Into the bound depth target; where the test passes, stencil becomes `stencil`.
  void DrawPreciseDepth(const GuestSurface& surface, uint32_t height, D3D12_COMPARISON_FUNC test,
                        uint8_t stencil);

  // On the device alone.
  bool Resolve(const GuestResolve& resolve);

  // Guest memory, or its scaled form, as the GPU has it.
  std::vector<uint8_t> Download(uint32_t address, uint32_t size);

 private:
  template <class T>
  using ComPtr = platform::ComPtr<T>;

  // On the command thread.
  void DrawWords(const std::vector<uint32_t>& words, const GuestSurface& surface, uint32_t height);
  void CopyWords(const std::vector<uint32_t>& words, uint32_t first);
  ComPtr<ID3D12RootSignature> MakeRootSignature() const;
  D3D12_GRAPHICS_PIPELINE_STATE_DESC DescribePipeline(std::span<const uint32_t> pixel_shader) const;
  void Draw(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc, uint32_t width, uint32_t height);
  // The words, and the EDRAM buffer.
  std::array<DescriptorHandles, 2> MakeViews(const std::vector<uint32_t>& words);

  test::GuestGpu& gpu_;
  D3D12CommandProcessor& processor_;
  D3D12RenderTargetCache& cache_;
  const ResolutionScale scale_;
  EdramModel model_;
  const Shader vertex_shader_{xenos::ShaderType::kVertex, 0, nullptr, 0};
  const ComPtr<ID3D12RootSignature> root_signature_;
};

}  // namespace zub::graphics::d3d12
