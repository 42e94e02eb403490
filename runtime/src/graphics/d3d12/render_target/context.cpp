/*
 * Holds what render-target work has in common: making pipelines, scaling rectangles, recording
 * dispatches and draws, and passing views and root arguments to shaders. A user adds its views,
 * makes them visible together, and only then looks up their handles for root tables. Root
 * arguments are remembered, so that unchanged ones are not recorded again.
 */
#include "render_target/context.h"

#include <algorithm>
#include <utility>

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

D3D12_GRAPHICS_PIPELINE_STATE_DESC RenderTargetContext::DescribePipeline(
    ID3D12RootSignature* root_signature, std::span<const uint32_t> vertex_shader,
    std::span<const uint32_t> pixel_shader, xenos::MsaaSamples msaa) const {
  auto desc = util::PlainPipelineDesc(root_signature, vertex_shader, pixel_shader);
  desc.SampleMask = settings.HostSampleMask(msaa);
  desc.SampleDesc.Count = settings.HostSampleCount(msaa);
  return desc;
}

// Scales both edges rather than a size, so rectangles that touch still do: at a horizontal scale
// of 2, x = 80 and right() = 160 become 160 and 320.
D3D12_RECT RenderTargetContext::HostRect(const PixelRect& rect) const {
  const auto [x, y] = settings.scale;
  return {static_cast<LONG>(rect.x * x), static_cast<LONG>(rect.y * y),
          static_cast<LONG>(rect.right() * x), static_cast<LONG>(rect.bottom() * y)};
}

void RenderTargetContext::Dispatch(uint32_t groups_x, uint32_t groups_y) const {
  // Barriers may still be waiting in the queue, and they have to reach the list before the work
  // that relies on them.
  recorder().FlushQueuedBarriers();
  list().Dispatch(groups_x, groups_y, 1);
}

void RenderTargetContext::DrawTriangles(uint32_t vertex_count) const {
  recorder().ApplyPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  recorder().FlushQueuedBarriers();
  list().DrawInstanced(vertex_count, 1, 0, 0);
}

void ShaderViews::Add(const ShaderView& view) {
  if (IsVisible(view) || std::ranges::count(originals_, view.original.ptr)) return;
  originals_.push_back(view.original.ptr);
}

bool ShaderViews::MakeVisible() {
  // copies_[i] becomes the visible copy of originals_[i]; operator[] finds a handle by that shared
  // position.
  copies_.resize(originals_.size());
  if (!context_.command_processor.AllocateTransientViewDescriptors(copies_)) return false;
  for (size_t i = 0; i < copies_.size(); ++i) {
    util::CopyView(context_.device(), copies_[i].cpu, {originals_[i]});
  }
  return true;
}

D3D12_GPU_DESCRIPTOR_HANDLE ShaderViews::operator[](const ShaderView& view) const {
  if (IsVisible(view)) {
    return context_.command_processor.GetSystemViewHandles(*view.system_view).gpu;
  }
  // The view must have been added before the last MakeVisible, or the position lies past the end
  // of copies_.
  return copies_[std::ranges::find(originals_, view.original.ptr) - originals_.begin()].gpu;
}

void RootArguments::SetSignature(ID3D12RootSignature* signature) {
  if (std::exchange(signature_, signature) == signature) return;
  // In D3D12, arguments do not survive a change of root signature, so each has to be recorded
  // again.
  values_ = {};
  if (kind_ == Kind::kCompute) {
    context_.list().SetComputeRootSignature(signature);
  } else {
    context_.recorder().BindInternalGraphicsRootSignature(signature);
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
  // An unset value differs from every number, so the first argument after a new signature is
  // recorded even if it is 0. The parameter has to be below kMostParameters.
  return std::exchange(values_[parameter], value) != value;
}

}  // namespace zub::graphics::d3d12
