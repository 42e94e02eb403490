/*
 * Makes the textures and CPU descriptors that back the guest's render targets, and sets which of
 * them the command list draws to. Initialize has to succeed first, because the descriptor pools
 * and the null views come from it. Create then builds a target in two steps, the resource before
 * the views that describe it, and gives up on the whole target if either step fails. Binding for
 * draws remembers the last set of slots to skip repeated calls, and binding for a transfer wipes
 * that memory.
 */
#include "render_target/host_targets.h"

#include "render_target/target_formats.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool HostRenderTargets::Initialize() {
  // A base-2 logarithm: 11 stands for 2048 descriptors.
  constexpr uint32_t kHeapSizeLog2 = 11;
  const auto& provider = context_.provider();
  rtv_pool_ = std::make_shared<Pool>(provider, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, kHeapSizeLog2);
  dsv_pool_ = std::make_shared<Pool>(provider, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, kHeapSizeLog2);
  srv_pool_ =
      std::make_shared<Pool>(provider, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kHeapSizeLog2);
  // With a null resource D3D12 can't infer a format or dimension, so the view has to state both.
  // There is one view for each dimension, so that a gap can match the multisampling of the targets
  // around it.
  null_rtv_ = MakeRtv(nullptr, DXGI_FORMAT_R8G8B8A8_UNORM, false);
  null_rtv_ms_ = MakeRtv(nullptr, DXGI_FORMAT_R8G8B8A8_UNORM, true);
  return null_rtv_ && null_rtv_ms_;
}

std::unique_ptr<D3D12RenderTarget> HostRenderTargets::Create(RenderTargetKey key, uint32_t height) {
  if (TargetFormatsOf(key.sample_format(), context_.settings).resource == DXGI_FORMAT_UNKNOWN) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Unknown {} render target format {}",
              key.depth ? "depth" : "color", uint32_t{key.format});
    return nullptr;
  }
  // The constructor is private and open to this class as a friend, so std::make_unique couldn't
  // call it. On failure below, the unique_ptr destroys the half-made target.
  std::unique_ptr<D3D12RenderTarget> target(new D3D12RenderTarget(key, context_.recorder()));
  if (!CreateResource(*target, height) || !CreateViews(*target)) return nullptr;
  return target;
}

bool HostRenderTargets::CreateResource(D3D12RenderTarget& target, uint32_t height) const {
  const RenderTargetKey key = target.key();
  const SampleFormat format = key.sample_format();
  const RenderTargetSettings& settings = context_.settings;
  const TargetFormats formats = TargetFormatsOf(format, settings);

  // Both sizes are scaled here, so `height` must arrive unscaled: at a scale of 2x2, a key width
  // of 1280 and a height of 720 give a texture of 2560x1440.
  D3D12_RESOURCE_DESC desc = util::Texture2DDesc(
      formats.resource, key.width() * settings.scale.x, height * settings.scale.y,
      key.depth ? D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL
                : D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
  desc.SampleDesc.Count = settings.HostSampleCount(key.msaa);
  // Guests clear fixed-point depth to the far plane at 1, and floating-point depth to one at 0.
  D3D12_CLEAR_VALUE usual_clear{.Format = formats.draw};
  // The rest of usual_clear is zero, which already suits colour and floating-point depth. Clearing
  // to another value still works in D3D12, but may be slower.
  if (key.depth && format.depth() == xenos::DepthRenderTargetFormat::kD24S8) {
    usual_clear.DepthStencil = {1, 0};
  }
  // The texture is created in the same state that the tracker is told, so the two agree from the
  // start and a first use for drawing needs no transition.
  const D3D12_RESOURCE_STATES state = target.writable_state();
  target.resource_ = {
      util::CreateCommittedResource(context_.device(), D3D12_HEAP_TYPE_DEFAULT,
                                    D3D12_HEAP_FLAG_NONE, desc, state, &usual_clear),
      state};
  if (!target.resource_) return false;
  SetObjectName(*target.resource(),
                fmt::format("RT @ {}t, <{}t>, {}xMSAA, {}", uint32_t{key.base_tile},
                            key.row_tiles(), SampleCount(key.msaa), format.name()));
  return true;
}

bool HostRenderTargets::CreateViews(D3D12RenderTarget& target) {
  const RenderTargetKey key = target.key();
  const TargetFormats formats = TargetFormatsOf(key.sample_format(), context_.settings);
  const bool multisampled = key.msaa != xenos::MsaaSamples::k1X;
  ID3D12Resource* resource = target.resource();

  // Plane 0 is the colour or the depth. Stencil is plane 1 of the same texture and gets a view of
  // its own below.
  target.srv_ = MakeSrv(resource, formats.exact, multisampled, 0);
  if (key.depth) {
    target.draw_view_ = MakeDsv(resource, formats.draw, multisampled);
    target.stencil_srv_ = MakeSrv(resource, formats.stencil, multisampled, 1);
    return target.srv_ && target.draw_view_ && target.stencil_srv_;
  }
  target.draw_view_ = MakeRtv(resource, formats.draw, multisampled);
  // When the formats are equal, transfer_view_ stays empty and transfer_view() falls back to the
  // view for draws. A failed allocation has to be reported here, or that fallback would hide it
  // and transfers would write through the wrong format.
  if (formats.exact != formats.draw) {
    target.transfer_view_ = MakeRtv(resource, formats.exact, multisampled);
    if (!target.transfer_view_) return false;
  }
  return target.srv_ && target.draw_view_;
}

auto HostRenderTargets::MakeRtv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled)
    -> Pool::DescriptorRef {
  const D3D12_RENDER_TARGET_VIEW_DESC desc{.Format = format,
                                           .ViewDimension = multisampled
                                                                ? D3D12_RTV_DIMENSION_TEXTURE2DMS
                                                                : D3D12_RTV_DIMENSION_TEXTURE2D};
  Pool::DescriptorRef view = rtv_pool_->AllocateDescriptor();
  if (view) context_.device()->CreateRenderTargetView(resource, &desc, view.GetCpuHandle());
  return view;
}

// The flags stay zero, so the view can write both depth and stencil, and the resource must be in
// the DEPTH_WRITE state when it is used.
auto HostRenderTargets::MakeDsv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled)
    -> Pool::DescriptorRef {
  const D3D12_DEPTH_STENCIL_VIEW_DESC desc{.Format = format,
                                           .ViewDimension = multisampled
                                                                ? D3D12_DSV_DIMENSION_TEXTURE2DMS
                                                                : D3D12_DSV_DIMENSION_TEXTURE2D};
  Pool::DescriptorRef view = dsv_pool_->AllocateDescriptor();
  if (view) context_.device()->CreateDepthStencilView(resource, &desc, view.GetCpuHandle());
  return view;
}

auto HostRenderTargets::MakeSrv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled,
                                uint32_t plane) -> Pool::DescriptorRef {
  // The Texture2D fields count only for single-sampled views. The multisampled description has no
  // plane, so there the format alone tells stencil from depth.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension =
          multisampled ? D3D12_SRV_DIMENSION_TEXTURE2DMS : D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2D = {.MipLevels = 1, .PlaneSlice = plane}};
  Pool::DescriptorRef view = srv_pool_->AllocateDescriptor();
  if (view) context_.device()->CreateShaderResourceView(resource, &desc, view.GetCpuHandle());
  return view;
}

void HostRenderTargets::BindHostRenderTargets(const RenderTargetCache::Slots& targets) {
  // This comes before the early return, because a target may have been read or copied since it was
  // bound, which changes its state but not the binding. It also drops the mark that the target is
  // unchanged since its last resolve.
  for (RenderTargetCache::RenderTarget* target : targets) {
    if (target) D3D12RenderTarget::From(target).SetWritable();
  }
  if (bound_ == targets) return;
  bound_ = targets;

  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, xenos::kColorTargetCount> colors;
  uint32_t count = 0;
  for (uint32_t i = 0; i < colors.size(); ++i) {
    // Colour target i is in slot i + 1. Gaps are filled only once a later target is found: with
    // targets at 0 and 2, index 1 gets a null view with the multisampling of target 2, and `count`
    // ends at 3. Empty slots after the last target are not bound.
    if (!targets[1 + i]) continue;
    const D3D12RenderTarget& target = D3D12RenderTarget::From(targets[1 + i]);
    const bool multisampled = target.key().msaa != xenos::MsaaSamples::k1X;
    while (count < i) colors[count++] = (multisampled ? null_rtv_ms_ : null_rtv_).GetCpuHandle();
    colors[count++] = target.draw_view();
  }
  RenderTargetCache::RenderTarget* depth = targets[RenderTargetCache::kDepthSlot];
  D3D12_CPU_DESCRIPTOR_HANDLE depth_view{};
  if (depth) depth_view = D3D12RenderTarget::From(depth).draw_view();
  // False means that `colors` is a list of separate handles; true would take the first as the
  // start of a contiguous range, which the pool's descriptors need not form.
  context_.list().OMSetRenderTargets(count, colors.data(), false, depth ? &depth_view : nullptr);
}

void HostRenderTargets::BindForTransfer(const D3D12RenderTarget& target) {
  // Without this, the next BindHostRenderTargets with the same slots would return early and leave
  // the guest's draw going to the transfer's target. No transition is queued here, so the target
  // must be made writable elsewhere.
  ForgetBinding();
  const D3D12_CPU_DESCRIPTOR_HANDLE view = target.transfer_view();
  if (target.key().depth) {
    context_.list().OMSetRenderTargets(0, nullptr, false, &view);
  } else {
    context_.list().OMSetRenderTargets(1, &view, false, nullptr);
  }
}

}  // namespace zub::graphics::d3d12
