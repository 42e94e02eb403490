#include "render_target/context.h"

#include <algorithm>
#include <utility>

#include "zub/core/text.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

ComPtr<ID3D12PipelineState> RenderTargetContext::MakeComputePipeline(
    std::span<const uint32_t> shader, ID3D12RootSignature* root_signature,
    std::string_view name) const {
  auto pipeline =
      util::MakeComputePipelineState(device(), shader.data(), shader.size_bytes(), root_signature);
  if (pipeline) SetObjectName(*pipeline, name);
  return pipeline;
}

ComPtr<ID3D12PipelineState> RenderTargetContext::MakeGraphicsPipeline(
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) const {
  ComPtr<ID3D12PipelineState> pipeline;
  device()->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf()));
  return pipeline;
}

D3D12_GRAPHICS_PIPELINE_STATE_DESC RenderTargetContext::DescribePipeline(
    ID3D12RootSignature* root_signature, std::span<const uint32_t> vertex_shader,
    std::span<const uint32_t> pixel_shader, xenos::MsaaSamples msaa) const {
  return {.pRootSignature = root_signature,
          .VS = {vertex_shader.data(), vertex_shader.size_bytes()},
          .PS = {pixel_shader.data(), pixel_shader.size_bytes()},
          .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
          .SampleMask = settings.HostSampleMask(msaa),
          .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                              .CullMode = D3D12_CULL_MODE_NONE,
                              .DepthClipEnable = TRUE},
          .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
          .SampleDesc = {settings.HostSampleCount(msaa), 0}};
}

D3D12_RECT RenderTargetContext::HostRect(const PixelRect& rect) const {
  const auto [x, y] = settings.scale;
  return {static_cast<LONG>(rect.x * x), static_cast<LONG>(rect.y * y),
          static_cast<LONG>(rect.right() * x), static_cast<LONG>(rect.bottom() * y)};
}

void RenderTargetContext::CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                   D3D12_CPU_DESCRIPTOR_HANDLE view) const {
  device()->CopyDescriptorsSimple(1, destination, view, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void RenderTargetContext::Dispatch(uint32_t groups_x, uint32_t groups_y) const {
  command_processor.FlushQueuedBarriers();
  list().Dispatch(groups_x, groups_y, 1);
}

void RenderTargetContext::DrawTriangles(uint32_t vertex_count) const {
  command_processor.ApplyPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  command_processor.FlushQueuedBarriers();
  list().DrawInstanced(vertex_count, 1, 0, 0);
}

void SetObjectName(ID3D12Object& object, std::string_view name) {
  object.SetName(Utf8ToUtf16(name).c_str());
}

void ShaderViews::Add(const ShaderView& view) {
  if (IsVisible(view) || std::ranges::count(originals_, view.original.ptr)) return;
  originals_.push_back(view.original.ptr);
}

bool ShaderViews::MakeVisible() {
  copies_.resize(originals_.size());
  if (!context_.command_processor.AllocateTransientViewDescriptors(copies_)) return false;
  for (size_t i = 0; i < copies_.size(); ++i) context_.CopyView(copies_[i].cpu, {originals_[i]});
  return true;
}

D3D12_GPU_DESCRIPTOR_HANDLE ShaderViews::operator[](const ShaderView& view) const {
  if (IsVisible(view))
    return context_.command_processor.GetSystemViewHandles(*view.system_view).gpu;
  return copies_[std::ranges::find(originals_, view.original.ptr) - originals_.begin()].gpu;
}

void RootArguments::SetSignature(ID3D12RootSignature* signature) {
  if (std::exchange(signature_, signature) == signature) return;
  values_ = {};
  if (kind_ == Kind::kCompute) {
    context_.list().SetComputeRootSignature(signature);
  } else {
    context_.command_processor.BindInternalGraphicsRootSignature(signature);
  }
}

void RootArguments::SetConstant(uint32_t parameter, uint32_t value) {
  if (!Change(parameter, value)) return;
  if (kind_ == Kind::kCompute) {
    context_.list().SetComputeRoot32BitConstants(parameter, 1, &value, 0);
  } else {
    context_.list().SetGraphicsRoot32BitConstants(parameter, 1, &value, 0);
  }
}

void RootArguments::SetTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
  if (!Change(parameter, table.ptr)) return;
  if (kind_ == Kind::kCompute) {
    context_.list().SetComputeRootDescriptorTable(parameter, table);
  } else {
    context_.list().SetGraphicsRootDescriptorTable(parameter, table);
  }
}

bool RootArguments::Change(uint32_t parameter, uint64_t value) {
  return std::exchange(values_[parameter], value) != value;
}

}  // namespace zub::graphics::d3d12
