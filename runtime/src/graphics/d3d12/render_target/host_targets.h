// The textures that stand for the guest's render targets, and which of them the command list has.
#pragma once

#include <memory>
#include <optional>

#include "render_target/context.h"
#include "zub/graphics/d3d12/tracked_resource.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/ui/d3d12/d3d12_cpu_descriptor_pool.h"

namespace zub::graphics::d3d12 {

class D3D12RenderTarget final : public RenderTargetCache::RenderTarget {
 public:
  static D3D12RenderTarget& From(RenderTarget* target) {
    return static_cast<D3D12RenderTarget&>(*target);
  }

  ID3D12Resource* resource() const { return resource_.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE draw_view() const { return draw_view_.GetCpuHandle(); }
  // The view through which transfers write the guest's bits as they are.
  D3D12_CPU_DESCRIPTOR_HANDLE transfer_view() const {
    return (transfer_view_ ? transfer_view_ : draw_view_).GetCpuHandle();
  }
  ShaderView srv() const { return {srv_.GetCpuHandle()}; }
  ShaderView stencil_srv() const { return {stencil_srv_.GetCpuHandle()}; }

  // These queue a transition, if one is needed.
  void SetState(D3D12_RESOURCE_STATES state) {
    if (state == writable_state() || state == D3D12_RESOURCE_STATE_COPY_DEST) is_resolved_ = false;
    resource_.UseAs(state, recorder_);
  }
  void SetWritable() { SetState(writable_state()); }

  // Whether the target still has the pixels of its last resolve: it may not have been written
  // since.
  bool is_resolved() const { return is_resolved_; }
  void MarkAsResolved() { is_resolved_ = true; }

 private:
  friend class HostRenderTargets;
  using DescriptorRef = ui::d3d12::D3D12CpuDescriptorPool::DescriptorRef;

  D3D12RenderTarget(RenderTargetKey key, CommandRecorder& recorder)
      : RenderTarget(key), recorder_(recorder) {}

  D3D12_RESOURCE_STATES writable_state() const {
    return key().depth ? D3D12_RESOURCE_STATE_DEPTH_WRITE : D3D12_RESOURCE_STATE_RENDER_TARGET;
  }

  CommandRecorder& recorder_;
  TrackedResource resource_;
  bool is_resolved_ = false;
  DescriptorRef draw_view_;
  DescriptorRef transfer_view_;  // where the view for draws is not exact
  DescriptorRef srv_;
  DescriptorRef stencil_srv_;
};

class HostRenderTargets {
 public:
  explicit HostRenderTargets(const RenderTargetContext& context) : context_(context) {}

  bool Initialize();

  // `height` in guest pixels. Null on failure.
  std::unique_ptr<D3D12RenderTarget> Create(RenderTargetKey key, uint32_t height);

  // Binds the targets of the guest's draws.
  void BindHostRenderTargets(const RenderTargetCache::Slots& targets);
  // Binds the target of a draw of the cache's own.
  void BindForTransfer(const D3D12RenderTarget& target);
  void ForgetBinding() { bound_.reset(); }

 private:
  using Pool = ui::d3d12::D3D12CpuDescriptorPool;

  bool CreateResource(D3D12RenderTarget& target, uint32_t height) const;
  bool CreateViews(D3D12RenderTarget& target);

  // Each is empty when the pool has no descriptor.
  Pool::DescriptorRef MakeRtv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled);
  Pool::DescriptorRef MakeDsv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled);
  Pool::DescriptorRef MakeSrv(ID3D12Resource* resource, DXGI_FORMAT format, bool multisampled,
                              uint32_t plane);

  const RenderTargetContext& context_;
  std::shared_ptr<Pool> rtv_pool_;
  std::shared_ptr<Pool> dsv_pool_;
  std::shared_ptr<Pool> srv_pool_;
  // Views for the gaps between colour targets.
  Pool::DescriptorRef null_rtv_;
  Pool::DescriptorRef null_rtv_ms_;
  std::optional<RenderTargetCache::Slots> bound_;
};

}  // namespace zub::graphics::d3d12
