// Copies tiles from their last owners into the targets that have taken them, by drawing their
// rectangles with shaders that look each sample up in the source. A resolve's clear comes with it.
#pragma once

#include <span>
#include <vector>

#include "render_target/host_depth_store.h"
#include "render_target/host_targets.h"
#include "render_target/target_clears.h"
#include "render_target/transfer_pipelines.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"

namespace zub::graphics::d3d12 {

class OwnershipTransfers {
 public:
  using Destination = RenderTargetCache::Destination;

  OwnershipTransfers(const RenderTargetContext& context, EdramBuffer& edram,
                     HostRenderTargets& targets);

  bool Initialize();
  void OnSubmissionCompleted();

  TransferPipelines& pipelines() { return pipelines_; }

  // The destination of depth comes first. With a clear value for each destination, its overwritten
  // rectangle gets that. False, after a message, when nothing could be done.
  bool ExecuteOwnershipTransfers(std::span<const Destination> destinations,
                                 std::span<const uint64_t> clear_values = {});

 private:
  using Transfer = RenderTargetCache::OwnershipTransfer;

  struct QueuedTransfer {
    Transfer transfer;
    TransferPipelineKey key;
  };

  void QueueTransitions(std::span<const Destination> destinations, bool clears);
  bool MakeSourcesVisible(std::span<const Destination> destinations);
  ShaderView HostDepthView(const Transfer& transfer,
                           const RenderTargetCache::RenderTarget* destination) const;

  void TransferInto(const Destination& destination);
  void AddRects(const Destination& destination, const Transfer& transfer);
  void ClearStencil(const Destination& destination);
  // Draws the rectangles that were added, with the pipelines and the sources of `queued`.
  void DrawRects(const D3D12RenderTarget& destination, const QueuedTransfer& queued,
                 RootArguments& root);
  bool BindVertices();
  void BindSources(const D3D12RenderTarget& destination, const QueuedTransfer& queued,
                   RootArguments& root);

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  HostRenderTargets& targets_;
  HostDepthStore host_depth_store_;
  TransferPipelines pipelines_;
  RenderTargetClears clears_;
  ui::d3d12::D3D12UploadBufferPool vertex_pool_;

  // These outlive a call only to keep their storage.
  ShaderViews views_;
  std::vector<QueuedTransfer> queue_;
  std::vector<D3D12_RECT> rects_;
};

}  // namespace zub::graphics::d3d12
