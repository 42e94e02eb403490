// The whole EDRAM, for the beginning of a trace and from one. A snapshot has the layout of the
// unscaled buffer.

#include <cstring>

#include "render_target/parts.h"
#include "zub/core/log.h"
#include "zub/graphics/trace_writer.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

using xenos::kEdramSizeBytes;
using xenos::kEdramTileCount;

// Lays the tiles beside each other, `pitch` to a row.
void Untile(const uint8_t* tiles, uint32_t pitch, uint8_t* image, size_t image_row_size) {
  // Samples are counted as 32-bit words here, so a 64-bit sample would simply be two neighbouring
  // words.
  constexpr size_t kTileRowSize = xenos::kEdramTileWidthSamples * sizeof(uint32_t);
  // The source is read straight through, so `tiles` only ever moves forward, while the destination
  // is computed. With a pitch of 4, tile 6 goes to the second row of tiles (6 / 4 = 1) and the
  // third column (6 % 4 = 2).
  for (uint32_t tile = 0; tile < kEdramTileCount; ++tile) {
    for (uint32_t row = 0; row < xenos::kEdramTileHeightSamples; ++row, tiles += kTileRowSize) {
      const size_t y = tile / pitch * xenos::kEdramTileHeightSamples + row;
      std::memcpy(image + y * image_row_size + tile % pitch * kTileRowSize, tiles, kTileRowSize);
    }
  }
}

}  // namespace

// True means that a copy has been recorded, not that it has run. The buffer then waits in `parts_`
// for InitializeTraceCompleteDownloads. A scaled EDRAM is refused, as its buffer does not have the
// snapshot's layout.
bool D3D12RenderTargetCache::InitializeTraceSubmitDownloads() {
  if (settings_.scale.is_scaled()) return false;
  ComPtr<ID3D12Resource>& download = parts_->trace_download_buffer;
  // Completing takes the buffer away, so one is found here only if an earlier snapshot was begun
  // and not completed.
  if (!download) {
    download = util::CreateReadbackBuffer(command_processor_.provider(), kEdramSizeBytes);
  }
  if (!download) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create a EDRAM snapshot download buffer");
    return false;
  }
  if (path_ == RenderTargetPath::kRtvDsv) {
    // One row that is as long as the EDRAM covers every tile once. On this path the newest
    // contents are in the host render targets, so they have to be dumped into the buffer before it
    // is copied.
    constexpr TileSpan kAll{.row_length = kEdramTileCount, .rows = 1, .pitch = kEdramTileCount};
    CollectResolveSpanOwners(kAll, parts_->span_owners);
    if (!parts_->dumps.DumpRenderTargets(kAll, parts_->span_owners)) {
      ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to dump host render targets for trace");
      return false;
    }
  }
  parts_->edram.SetEdramBufferState(D3D12_RESOURCE_STATE_COPY_SOURCE);
  // The change of state above has to be in the command list before the copy that relies on it.
  command_processor_.recorder().FlushQueuedBarriers();
  parts_->context.list().CopyBufferRegion(download.Get(), 0, parts_->edram.resource(), 0,
                                          kEdramSizeBytes);
  return true;
}

void D3D12RenderTargetCache::InitializeTraceCompleteDownloads() {
  // Moving the buffer out releases it on every way out of here, also when mapping fails. Without a
  // begun snapshot it is null and nothing is written.
  const ComPtr<ID3D12Resource> download = std::move(parts_->trace_download_buffer);
  if (!download) return;
  // Nothing here waits for the GPU, so the submission with the copy must have finished before this
  // is called.
  const uint8_t* const edram = util::MapForReading(download.Get());
  if (!edram) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to map the EDRAM snapshot download buffer");
    return;
  }
  trace_writer_.WriteEdramContents(edram);
}

// `snapshot` must have kEdramSizeBytes bytes. They are copied into upload memory before this
// returns, and the GPU's copy is only recorded.
void D3D12RenderTargetCache::RestoreEdramSnapshot(const void* snapshot) {
  if (settings_.scale.is_scaled()) return;
  // The alignment is that of texture data, because the offset also serves as the start of a
  // texture footprint on the render target path.
  const ui::d3d12::UploadSpace upload = parts_->snapshot_upload_pool.AcquireUploadSpace(
      command_processor_.submission_current(), kEdramSizeBytes,
      D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
  if (!upload) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to get a buffer for restoring a EDRAM snapshot");
    return;
  }
  DeferredCommandList& list = parts_->context.list();

  if (path_ == RenderTargetPath::kRov) {
    std::memcpy(upload.data, snapshot, kEdramSizeBytes);
    parts_->edram.SetEdramBufferState(D3D12_RESOURCE_STATE_COPY_DEST);
    command_processor_.recorder().FlushQueuedBarriers();
    list.CopyBufferRegion(parts_->edram.resource(), 0, upload.buffer, upload.offset,
                          kEdramSizeBytes);
    return;
  }

  // The snapshot's target has a format that keeps every word. Transfers convert to what the guest
  // then asks for.
  RenderTarget* owner = PrepareEdramSnapshotRenderTarget(xenos::ColorTargetFormat::k_32_FLOAT);
  if (!owner) return;
  D3D12RenderTarget& target = D3D12RenderTarget::From(owner);
  const D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout =
      util::CopyLayoutOf(parts_->context.device(), *target.resource(), upload.offset).footprint;
  // The rows are written with the footprint's pitch, which D3D12 aligns and which may thus be
  // longer than the tiles in a row.
  Untile(static_cast<const uint8_t*>(snapshot), target.key().pitch_tiles, upload.data,
         layout.Footprint.RowPitch);
  target.SetState(D3D12_RESOURCE_STATE_COPY_DEST);
  command_processor_.recorder().FlushQueuedBarriers();
  list.CopyTexture(util::SubresourceLocation(target.resource(), 0),
                   util::FootprintLocation(upload.buffer, layout));
}

}  // namespace zub::graphics::d3d12
