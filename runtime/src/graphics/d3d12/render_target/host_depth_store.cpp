#include "render_target/host_depth_store.h"

#include "render_target/host_targets.h"
#include "shaders/host_depth_store_1x_cs.h"
#include "shaders/host_depth_store_2x_cs.h"
#include "shaders/host_depth_store_4x_cs.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

enum Parameter : uint32_t { kConstants, kSource, kEdram };
enum Constant : uint32_t { kRectangle, kTarget, kConstantCount };

struct TargetConstant {
  uint32_t pitch_tiles : 10;
  uint32_t scale_x : 3;
  uint32_t scale_y : 3;
  uint32_t msaa_2x_native : 1;
  uint32_t unused_17 : 15;
};
static_assert(reg::Word<TargetConstant>);

constexpr std::span<const uint32_t> kShaders[] = {host_depth_store_1x_cs, host_depth_store_2x_cs,
                                                  host_depth_store_4x_cs};

}  // namespace

bool HostDepthStore::Initialize() {
  root_signature_ = context_.MakeRootSignature(
      {RootParameter::Constants(0, kConstantCount), RootParameter::Srv(0), RootParameter::Uav(0)});
  if (!root_signature_) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to create the host depth storing root signature");
    return false;
  }
  for (uint32_t msaa = 0; msaa < pipelines_.size(); ++msaa) {
    pipelines_[msaa] = context_.MakeComputePipeline(
        kShaders[msaa], root_signature_.Get(), fmt::format("Host Depth Store {}xMSAA", 1 << msaa));
    if (!pipelines_[msaa]) {
      ZUB_ERROR(
          Gpu, "D3D12RenderTargetCache: Failed to create the {}-sample host depth storing pipeline",
          1 << msaa);
      return false;
    }
  }
  return true;
}

bool HostDepthStore::Store(const RenderTargetCache::Destination& destination,
                           const PixelRect& cutout) {
  bool is_wanted = false;
  bool has_begun = false;
  for (const RenderTargetCache::OwnershipTransfer& transfer : destination.transfers) {
    if (transfer.host_depth_source != destination.render_target) continue;
    is_wanted = true;
    has_begun = has_begun || Begin(destination.render_target);
    // What a transfer then finds in the buffer is taken only where it fits the guest's depth.
    if (!has_begun) continue;

    const RenderTargetKey key = destination.render_target->key();
    for (const PixelRect& rect :
         SplitTileRangeIntoRects(transfer.start_tile, transfer.end_tile, key, cutout)) {
      const auto dispatch = ComputeHostDepthStoreDispatch(rect, key.msaa, context_.settings.scale);
      context_.list().SetComputeRoot32BitConstants(kConstants, 1, &dispatch.rectangle, kRectangle);
      context_.Dispatch(dispatch.groups_x, dispatch.groups_y);
      edram_.MarkModified(EdramBuffer::Writes::kCompute);
    }
  }
  return is_wanted;
}

bool HostDepthStore::Begin(RenderTargetCache::RenderTarget* target) {
  D3D12RenderTarget& source = D3D12RenderTarget::From(target);
  const ShaderView edram_view = edram_.TypedUav(4);
  views_.Clear();
  views_.Add(source.srv());
  views_.Add(edram_view);
  if (!views_.MakeVisible()) return false;

  const RenderTargetKey key = source.key();
  const RenderTargetSettings& settings = context_.settings;
  const TargetConstant constant{key.pitch_tiles, settings.scale.x, settings.scale.y,
                                settings.msaa_2x_native};
  DeferredCommandList& list = context_.list();
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kEdram, views_[edram_view]);
  list.SetComputeRootDescriptorTable(kSource, views_[source.srv()]);
  list.SetComputeRoot32BitConstants(kConstants, 1, &constant, kTarget);
  edram_.SetState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  source.SetState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  context_.command_processor.BindInternalPipeline(
      pipelines_[static_cast<uint32_t>(key.msaa)].Get());
  return true;
}

}  // namespace zub::graphics::d3d12
