#include "command_processor/compute_pass.h"

#include <vector>

#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

platform::ComPtr<ID3D12RootSignature> CreateComputeRootSignature(
    const ui::d3d12::D3D12Provider& provider, uint32_t constant_count,
    std::initializer_list<ComputeView> views, const D3D12_STATIC_SAMPLER_DESC* sampler) {
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
  for (const ComputeView& view : views)
    ranges.push_back({view.type, 1, view.shader_register, 0, 0});
  std::vector<D3D12_ROOT_PARAMETER> parameters = {util::ConstantsParameter(0, constant_count)};
  for (const auto& range : ranges) parameters.push_back(util::TableParameter(&range));
  return util::CreateRootSignature(
      provider, {static_cast<UINT>(parameters.size()), parameters.data(), sampler ? 1u : 0u,
                 sampler, D3D12_ROOT_SIGNATURE_FLAG_NONE});
}

bool ComputePass::Initialize(ID3D12Device* device, platform::ComPtr<ID3D12RootSignature> signature,
                             std::span<const uint32_t> shader) {
  root_signature = std::move(signature);
  pipeline = util::MakeComputePipelineState(device, shader.data(), shader.size_bytes(),
                                            root_signature.Get());
  return static_cast<bool>(pipeline);
}

void ComputePass::Dispatch(CommandRecorder& recorder, std::initializer_list<uint32_t> constants,
                           std::initializer_list<D3D12_GPU_DESCRIPTOR_HANDLE> views,
                           uint32_t groups_x, uint32_t groups_y) const {
  DeferredCommandList& list = recorder.list();
  list.SetComputeRootSignature(root_signature.Get());
  list.SetComputeRoot32BitConstants(0, static_cast<uint32_t>(constants.size()), constants.begin(),
                                    0);
  uint32_t parameter = 1;
  for (const auto view : views) list.SetComputeRootDescriptorTable(parameter++, view);
  recorder.BindInternalPipeline(pipeline.Get());
  recorder.FlushQueuedBarriers();
  list.Dispatch(groups_x, groups_y, 1);
}

}  // namespace zub::graphics::d3d12
