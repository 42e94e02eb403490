// What the parts of the render-target cache record with.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/render_target_settings.h"
#include "zub/graphics/pipeline/render_target/tile_rects.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

using platform::ComPtr;
using ui::d3d12::util::RootParameter;
using ui::d3d12::util::SetObjectName;

// A shader for the guest's resolution, and its twin for a raised one.
struct ScalableShader {
  std::span<const uint32_t> unscaled;
  std::span<const uint32_t> scaled;
};

struct RenderTargetContext {
  const ui::d3d12::D3D12Provider& provider() const { return command_processor.provider(); }
  ID3D12Device* device() const { return provider().GetDevice(); }
  CommandRecorder& recorder() const { return command_processor.recorder(); }
  DeferredCommandList& list() const { return recorder().list(); }

  // These answer null on failure.
  ComPtr<ID3D12RootSignature> MakeRootSignature(
      const std::vector<RootParameter>& parameters,
      const ui::d3d12::util::RootSignatureOptions& options = {}) const {
    return ui::d3d12::util::MakeRootSignature(provider(), parameters, options);
  }
  ComPtr<ID3D12PipelineState> MakeComputePipeline(std::span<const uint32_t> shader,
                                                  ID3D12RootSignature* root_signature,
                                                  std::string_view name) const;

  // A pipeline that draws plain triangles into all samples; the caller adds the targets.
  D3D12_GRAPHICS_PIPELINE_STATE_DESC DescribePipeline(ID3D12RootSignature* root_signature,
                                                      std::span<const uint32_t> vertex_shader,
                                                      std::span<const uint32_t> pixel_shader,
                                                      xenos::MsaaSamples msaa) const;

  std::span<const uint32_t> ForScale(const ScalableShader& shader) const {
    return settings.scale.is_scaled() ? shader.scaled : shader.unscaled;
  }
  D3D12_RECT HostRect(const PixelRect& rect) const;

  // These record their work after the barriers that are queued.
  void Dispatch(uint32_t groups_x, uint32_t groups_y) const;
  void DrawTriangles(uint32_t vertex_count) const;

  D3D12CommandProcessor& command_processor;
  const RenderTargetSettings& settings;
  bool bindless;
};

// A view that shaders cannot see, and its lasting copy in the bindless heap if it has one.
struct ShaderView {
  D3D12_CPU_DESCRIPTOR_HANDLE original;
  std::optional<SystemView> system_view;
};

// The views of one piece of work. They are made visible together, since asking for descriptors may
// change the heap.
class ShaderViews {
 public:
  explicit ShaderViews(const RenderTargetContext& context) : context_(context) {}

  void Clear() { originals_.clear(); }
  void Add(const ShaderView& view);
  bool MakeVisible();
  D3D12_GPU_DESCRIPTOR_HANDLE operator[](const ShaderView& view) const;

 private:
  bool IsVisible(const ShaderView& view) const { return context_.bindless && view.system_view; }

  const RenderTargetContext& context_;
  std::vector<SIZE_T> originals_;
  std::vector<DescriptorHandles> copies_;
};

// Records a root signature and its arguments unless they are the last ones that it has recorded.
// For one piece of work, in which nobody else sets any.
class RootArguments {
 public:
  enum class Kind { kGraphics, kCompute };

  RootArguments(const RenderTargetContext& context, Kind kind) : context_(context), kind_(kind) {}

  void SetSignature(ID3D12RootSignature* signature);
  void SetConstant(uint32_t parameter, uint32_t value);
  void SetTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table);

 private:
  static constexpr size_t kMostParameters = 5;

  bool Change(uint32_t parameter, uint64_t value);

  const RenderTargetContext& context_;
  const Kind kind_;
  ID3D12RootSignature* signature_ = nullptr;
  std::array<std::optional<uint64_t>, kMostParameters> values_;
};

}  // namespace zub::graphics::d3d12
