/*
 * Makes a compute pipeline from a root signature and shader bytecode, and records runs of it.
 * Dispatch expects a signature that has its constants at parameter 0 and its descriptor tables
 * from parameter 1 on, in the order of `views`.
 */
#include "command_processor/compute_pass.h"

#include <utility>

#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool ComputePass::Initialize(ID3D12Device* device, platform::ComPtr<ID3D12RootSignature> signature,
                             std::span<const uint32_t> shader, std::string_view name) {
  root_signature = std::move(signature);
  pipeline = util::MakeComputePipelineState(device, shader.data(), shader.size_bytes(),
                                            root_signature.Get());
  if (pipeline && !name.empty()) util::SetObjectName(*pipeline, name);
  return static_cast<bool>(pipeline);
}

void ComputePass::Dispatch(CommandRecorder& recorder, std::span<const uint32_t> constants,
                           std::initializer_list<D3D12_GPU_DESCRIPTOR_HANDLE> views,
                           uint32_t groups_x, uint32_t groups_y) const {
  DeferredCommandList& list = recorder.list();
  // The signature goes first, because arguments set before a change of signature would be lost.
  list.SetComputeRootSignature(root_signature.Get());
  list.SetComputeRoot32BitConstants(0, static_cast<uint32_t>(constants.size()), constants.data(),
                                    0);
  uint32_t parameter = 1;
  for (const auto view : views) list.SetComputeRootDescriptorTable(parameter++, view);
  // Binding through the recorder lets its cache forget the guest pipeline, so that the next guest
  // draw binds its own again.
  recorder.BindInternalPipeline(pipeline.Get());
  recorder.FlushQueuedBarriers();
  list.Dispatch(groups_x, groups_y, 1);
}

}  // namespace zub::graphics::d3d12
