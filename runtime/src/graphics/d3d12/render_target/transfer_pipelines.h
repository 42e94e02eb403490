// The pipelines of ownership transfers. Nothing can go on without them, so those that the title has
// needed before are made at the start (see pipeline_cache/shader_storage.h), and only new kinds
// when they are first needed.
#pragma once

#include <map>
#include <mutex>
#include <span>
#include <unordered_map>
#include <vector>

#include "render_target/context.h"
#include "render_target/transfer_key.h"

namespace zub::graphics::d3d12 {

struct TransferVertex {
  float x;
  float y;
};

class TransferPipelines {
 public:
  explicit TransferPipelines(const RenderTargetContext& context) : context_(context) {}

  bool Initialize();

  ID3D12RootSignature* root_signature(TransferRootSignatureKind kind) const {
    return root_signatures_.at(kind).Get();
  }

  // One pipeline, or one for each bit of the stencil. None when they could not be made, which is
  // not tried again.
  std::span<const ComPtr<ID3D12PipelineState>> GetOrCreateTransferPipelines(
      TransferPipelineKey key);
  // Makes pipelines ahead. Any thread may call this.
  void Prepare(TransferPipelineKey key) { Make(key); }

 private:
  using Pipelines = std::vector<ComPtr<ID3D12PipelineState>>;
  struct Entry {
    std::once_flag made;
    Pipelines pipelines;
    bool is_needed = false;
  };

  Entry& Make(TransferPipelineKey key);
  Pipelines Create(TransferPipelineKey key) const;
  void LogFailure(TransferPipelineKey key) const;

  const RenderTargetContext& context_;
  std::map<TransferRootSignatureKind, ComPtr<ID3D12RootSignature>> root_signatures_;
  std::mutex mutex_;
  std::unordered_map<uint32_t, Entry> entries_;  // by key
};

}  // namespace zub::graphics::d3d12
