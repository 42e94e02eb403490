// The immediate drawer on Direct3D 12. It records into the command list of the paint that calls it.
//
// Whatever the GPU reads is marked with the paint's UI submission, and kept until that is complete.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "zub/ui/d3d12/d3d12_descriptor_heap_pool.h"
#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"
#include "zub/ui/immediate_drawer.h"

namespace zub::ui::d3d12 {

class D3D12ImmediateDrawer final : public ImmediateDrawer {
 public:
  explicit D3D12ImmediateDrawer(const D3D12Provider& provider);
  ~D3D12ImmediateDrawer() override;

  bool Initialize();

  std::unique_ptr<ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                  ImmediateDrawerFilter filter, bool repeat,
                                                  const uint8_t* pixels) override;
  void BeginUIDraw(UIDrawContext& context, float coordinate_width,
                   float coordinate_height) override;
  void BeginDrawBatch(const ImmediateDrawerBatch& batch) override;
  void SubmitDraw(const ImmediateDrawerCall& call) override;
  void FinishDrawBatch() override { batch_open_ = false; }
  void EndUIDraw() override { FinishDraw(); }

 private:
  struct D3D12ImmediateTexture final : ImmediateTexture {
    D3D12ImmediateTexture(uint32_t width, uint32_t height) : ImmediateTexture(width, height) {}
    ~D3D12ImmediateTexture() override;

    // Both null when it could not be made, and after the drawer's end.
    D3D12ImmediateDrawer* drawer = nullptr;
    ComPtr<ID3D12Resource> resource;
    uint32_t sampler = 0;
    uint64_t last_use = 0;
  };

  struct TextureUpload {
    ComPtr<ID3D12Resource> texture;
    ComPtr<ID3D12Resource> buffer;
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint;
  };

  // A resource that only the GPU still needs: one of the two ends of an upload, or a texture that
  // was destroyed.
  struct DeferredRelease {
    ComPtr<ID3D12Resource> resource;
    uint64_t last_use;
  };

  // What the command list was last given in this pass.
  struct BoundState {
    D3D12_RECT scissor{};
    D3D_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    ID3D12Resource* texture = nullptr;
    uint64_t view_heap = D3D12DescriptorHeapPool::kNoGeneration;
    std::optional<uint32_t> sampler;
  };

  void DetachFromPresenter() override;

  bool CreatePipelines();
  bool CreateSamplers();
  std::optional<TextureUpload> PrepareUpload(uint32_t width, uint32_t height,
                                             const uint8_t* pixels) const;
  void ForgetTexture(D3D12ImmediateTexture& texture);
  void FlushPendingTextureUploads();
  void WaitForDraws();

  ID3D12GraphicsCommandList& command_list() const;
  bool BindScissor(const ImmediateDrawerCall& call);
  bool BindTexture(ID3D12Resource* texture);
  void BindSampler(uint32_t sampler);
  bool BindPipeline(ImmediateDrawerPrimitive primitive);

  const D3D12Provider& provider_;
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12PipelineState> triangle_pipeline_;
  ComPtr<ID3D12PipelineState> line_pipeline_;
  ComPtr<ID3D12DescriptorHeap> sampler_heap_;

  std::vector<D3D12ImmediateTexture*> textures_;  // those that have a resource
  std::vector<TextureUpload> pending_uploads_;
  std::vector<DeferredRelease> deferred_releases_;
  D3D12UploadBufferPool vertex_pool_;
  D3D12DescriptorHeapPool view_pool_;

  uint64_t current_submission_ = 0;
  uint64_t completed_submission_ = 0;
  bool batch_open_ = false;
  bool batch_has_indices_ = false;
  BoundState bound_;
};

}  // namespace zub::ui::d3d12
