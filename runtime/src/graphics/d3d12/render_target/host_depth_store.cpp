/*
 * Copies depth from a render target into the EDRAM buffer, for transfers whose destination is also
 * their source of host depth. Store picks out those transfers and splits their tiles into
 * rectangles. Begin makes the views visible and sets the states once, before the first rectangle,
 * and StoreRect then records a dispatch for each. The writes are marked, so that a barrier can be
 * queued before the transfers read them.
 */
#include "render_target/host_depth_store.h"

#include "render_target/host_targets.h"
#include "shaders/host_depth_store_1x_cs.h"
#include "shaders/host_depth_store_2x_cs.h"
#include "shaders/host_depth_store_4x_cs.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr uint32_t kConstantCount = 2;

// The shaders get this as one root constant, so the fields have to fill exactly 32 bits: 10 + 3 +
// 3 + 1 + 15. Three bits hold a scale of up to 7.
struct TargetConstant {
  uint32_t pitch_tiles : 10;
  uint32_t scale_x : 3;
  uint32_t scale_y : 3;
  uint32_t msaa_2x_native : 1;
  uint32_t unused_17 : 15;
};
static_assert(reg::Word<TargetConstant>);

// Indexed by the value of MsaaSamples: 0, 1 and 2 stand for 1 << 0 = 1, 1 << 1 = 2 and 1 << 2 = 4
// samples.
constexpr std::span<const uint32_t> kShaders[] = {host_depth_store_1x_cs, host_depth_store_2x_cs,
                                                  host_depth_store_4x_cs};

}  // namespace

bool HostDepthStore::Initialize() {
  const auto signature = context_.MakeRootSignature(
      {RootParameter::Constants(0, kConstantCount), RootParameter::Srv(0), RootParameter::Uav(0)});
  if (!signature) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to create the host depth storing root signature");
    return false;
  }
  for (uint32_t msaa = 0; msaa < passes_.size(); ++msaa) {
    if (!passes_[msaa].Initialize(context_.device(), signature, kShaders[msaa],
                                  fmt::format("Host Depth Store {}xMSAA", 1 << msaa))) {
      ZUB_ERROR(
          Gpu, "D3D12RenderTargetCache: Failed to create the {}-sample host depth storing pipeline",
          1 << msaa);
      return false;
    }
  }
  return true;
}

bool HostDepthStore::Store(const RenderTargetCache::Destination& destination) {
  bool is_wanted = false;
  bool has_begun = false;
  for (const RenderTargetCache::OwnershipTransfer& transfer : destination.transfers) {
    if (transfer.host_depth_source != destination.render_target) continue;
    is_wanted = true;
    D3D12RenderTarget& source = D3D12RenderTarget::From(destination.render_target);
    // Once Begin has succeeded, its views serve all later transfers, since the source is the same.
    // After a failure, the next matching transfer tries again.
    has_begun = has_begun || Begin(source);
    // Without a store, a transfer finds something else in the buffer. It takes only what fits the
    // guest's depth.
    if (!has_begun) continue;

    // Whole tiles are stored, also where nothing is transferred: the shader goes in steps of eight
    // pixels.
    for (const PixelRect& rect :
         SplitTileRangeIntoRects(transfer.start_tile, transfer.end_tile, source.key())) {
      StoreRect(source, rect);
    }
  }
  // True even if Begin has failed: the answer tells what the transfers ask for, not what was
  // stored.
  return is_wanted;
}

bool HostDepthStore::Begin(D3D12RenderTarget& source) {
  views_.Clear();
  views_.Add(source.srv());
  views_.Add(EdramView());
  // Checked before the states are touched, so a failure queues no transitions.
  if (!views_.MakeVisible()) return false;

  edram_.SetEdramBufferState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  source.SetState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  return true;
}

void HostDepthStore::StoreRect(const D3D12RenderTarget& source, const PixelRect& rect) {
  const RenderTargetKey key = source.key();
  const RenderTargetSettings& settings = context_.settings;
  // The rectangle comes back packed into one word, which becomes the first of the two root
  // constants.
  const auto [rectangle, groups_x, groups_y] =
      ComputeHostDepthStoreDispatch(rect, key.msaa, settings.scale);
  const TargetConstant target{key.pitch_tiles, settings.scale.x, settings.scale.y,
                              settings.msaa_2x_native};
  const uint32_t constants[kConstantCount] = {rectangle, reg::ToWord(target)};
  // The views are in the order of the root signature: the source for t0, then the buffer for u0.
  passes_[static_cast<uint32_t>(key.msaa)].Dispatch(context_.recorder(), constants,
                                                    {views_[source.srv()], views_[EdramView()]},
                                                    groups_x, groups_y);
  edram_.MarkEdramBufferModified(EdramBuffer::Writes::kCompute);
}

}  // namespace zub::graphics::d3d12
