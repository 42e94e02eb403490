// The EDRAM on a Direct3D 12 device.
//
// A buffer has the EDRAM's layout. On the ROV path it is the EDRAM. On the host path the
// contents live in render targets, and are dumped into the buffer when a resolve wants them. Either
// way, resolves copy from the buffer into guest memory.
//
// All work is recorded into the command processor's open submission; nothing here waits.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/render_target_settings.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/graphics/pipeline/texture/key.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
class D3D12SharedMemory;
class D3D12TextureCache;
struct TargetRows;
struct TransferPipelineKey;

class D3D12RenderTargetCache final : public RenderTargetCache {
 public:
  D3D12RenderTargetCache(const RegisterFile& register_file, const GuestMemoryReader& memory_reader,
                         TraceWriter& trace_writer, ResolutionScale scale,
                         D3D12CommandProcessor& command_processor, bool bindless);
  ~D3D12RenderTargetCache() override;

  bool Initialize();
  void Shutdown();

  RenderTargetPath RenderTargetPathInUse() const override { return path_; }
  const RenderTargetSettings& settings() const { return settings_; }

  // What pipelines draw to. DXGI_FORMAT_UNKNOWN for a number that is no format.
  DXGI_FORMAT HostFormatForColorRenderTarget(xenos::ColorTargetFormat format) const;
  static DXGI_FORMAT HostFormatForDepthRenderTarget(xenos::DepthRenderTargetFormat format);

  // Views of the EDRAM buffer. Typed ones have elements of 2^2 to 2^4 bytes.
  void CopyEdramRawSrvTo(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyEdramRawUavTo(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyEdramTypedSrvTo(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;
  void CopyEdramTypedUavTo(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;

  void OnSubmissionBegin();
  void OnSubmissionCompleted();
  // While the GPU is idle.
  void ClearCache();

  // Transfers tiles to the draw's targets and binds them, or orders the draw's use of the buffer.
  bool Update(bool is_rasterization_done, reg::DepthControl normalized_depth_control,
              uint32_t normalized_color_mask, const Shader& vertex_shader,
              const Shader* pixel_shader) override;

  // Makes pipelines ahead, so that they are there when a draw needs them. Any thread may call this.
  void MakeTransferPipelines(TransferPipelineKey key);

  // Copies and clears as the registers say. The range is what was written in guest memory; it may
  // be told even when the clear has failed.
  bool Resolve(const GuestMemoryReader& memory_reader, D3D12SharedMemory& shared_memory,
               D3D12TextureCache& texture_cache, uint32_t& written_address,
               uint32_t& written_length);

  // The render target that still has a texture's pixels, in the state of a non-pixel shader
  // resource.
  struct ResolvedTexture {
    ID3D12Resource* resource;
    bool has_exchanged_red_and_blue;  // compared with the texture
  };
  std::optional<ResolvedTexture> FindResolvedTexture(const TextureKey& key);

  // The EDRAM in traces, which have no resolution scale. After true from the first, the caller
  // waits for the submission and calls the second.
  bool InitializeTraceSubmitDownloads();
  void InitializeTraceCompleteDownloads();
  void RestoreEdramSnapshot(const void* snapshot);

 private:
  struct Parts;

  xenos::ColorTargetFormat GammaRenderTargetResourceFormat() const override;
  uint32_t MaxHostRenderTargetWidth() const override;
  uint32_t MaxHostRenderTargetHeight() const override;
  std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) override;
  bool HostDepthEncodingDiffers(xenos::DepthRenderTargetFormat format) const override;
  void RequestInterlockBarrier() override;
  bool IsNewerOnGpu(uint32_t address, uint32_t length) const override;

  bool CreateParts();

  // Finds the rows of a render target to copy from, or dumps the tiles into the buffer.
  bool PrepareSource(const draw_util::ResolveInfo& info, const draw_util::ResolveCopyDispatch& copy,
                     std::optional<TargetRows>& rows);
  bool ClearAfterResolve(const draw_util::ResolveInfo& info);

  D3D12CommandProcessor& command_processor_;
  TraceWriter& trace_writer_;
  const bool bindless_;
  RenderTargetPath path_ = RenderTargetPath::kRtvDsv;
  RenderTargetSettings settings_;
  std::unique_ptr<Parts> parts_;  // between Initialize and Shutdown
};

}  // namespace zub::graphics::d3d12
