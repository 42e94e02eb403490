/*
 * Copies a swap's source texture and the guest output to readback buffers, ends the frame and logs
 * statistics of both. The copies have to be recorded before the submission ends, and the buffers
 * are mapped only after the wait for the GPU. A texture that cannot be copied or read as 32-bit
 * pixels is passed over without holding up the other.
 */
#include "diagnostics/swap_pixel_probe.h"

#include <optional>

#include "diagnostics/hitch_log.h"
#include "diagnostics/pixel_statistics.h"
#include "guest_output/swap.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

struct Readback {
  const char* name;
  D3D12_SUBRESOURCE_FOOTPRINT layout;
  ui::PixelSize picture;  // the texture may be larger
  platform::ComPtr<ID3D12Resource> buffer;
};

std::optional<Readback> RecordReadback(D3D12CommandProcessor& processor, uint64_t swap_index,
                                       const char* name, ID3D12Resource* texture,
                                       ui::PixelSize picture, D3D12_RESOURCE_STATES resting_state) {
  const D3D12_RESOURCE_DESC desc = texture->GetDesc();
  // A multisampled texture cannot be copied to a buffer.
  if (desc.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D || desc.SampleDesc.Count > 1) {
    return std::nullopt;
  }
  const auto [footprint, rows, row_size, size] =
      util::CopyLayoutOf(processor.provider().GetDevice(), *texture);
  // Pixels are read as words, so formats of smaller pixels and of blocks are left out.
  if (rows == 0 || rows < desc.Height || row_size < desc.Width * sizeof(uint32_t)) {
    // A block format of 4x4 texels has 180 rows for a height of 720, and 16-bit pixels at a width
    // of 1280 fill 2560 bytes instead of 5120.
    return std::nullopt;
  }
  const Readback readback{name, footprint.Footprint, picture,
                          util::CreateReadbackBuffer(processor.provider(), size)};
  // Nothing has been recorded yet, so the texture's state needs no undoing.
  if (!readback.buffer) {
    ZUB_WARN(Gpu, "[QX4 swap-pixels] IssueSwap #{} {} readback allocation failed", swap_index,
             name);
    return std::nullopt;
  }

  processor.recorder().QueueTransitionBarrier(texture, resting_state,
                                              D3D12_RESOURCE_STATE_COPY_SOURCE);
  // The copy needs the texture in its new state, so the barrier cannot stay queued.
  processor.recorder().FlushQueuedBarriers();
  processor.recorder().list().CopyTexture(util::FootprintLocation(readback.buffer.Get(), footprint),
                                          util::SubresourceLocation(texture, 0));
  // This one stays queued until the flush in `EndFrameWithPixelProbe`.
  processor.recorder().QueueTransitionBarrier(texture, D3D12_RESOURCE_STATE_COPY_SOURCE,
                                              resting_state);
  processor.ReleaseAfterCurrentSubmission(readback.buffer.Get());
  return readback;
}

void LogPixels(uint64_t swap_index, const Readback& readback) {
  const uint8_t* const rows = util::MapForReading(readback.buffer.Get());
  if (!rows) {
    ZUB_WARN(Gpu, "[QX4 swap-pixels] IssueSwap #{} {} map failed", swap_index, readback.name);
    return;
  }
  const D3D12_SUBRESOURCE_FOOTPRINT& layout = readback.layout;
  // The plus turns the format's enumerator into a number for the log.
  ZUB_WARN(Gpu, "[QX4 swap-pixels] IssueSwap #{} {} fmt={} size={}x{} {}", swap_index,
           readback.name, +layout.Format, readback.picture.width, readback.picture.height,
           DescribePixels(rows, layout, readback.picture));
}

}  // namespace

void EndFrameWithPixelProbe(D3D12CommandProcessor& processor, const Swap& swap,
                            ID3D12Resource* output) {
  const std::optional<Readback> readbacks[] = {
      RecordReadback(processor, swap.index, "swap_source", swap.texture, swap.texture_size,
                     kSwapTextureState),
      RecordReadback(processor, swap.index, "guest_output", output, swap.output_size,
                     kGuestOutputState)};

  Qx4HitchScope stage("D3D12.IssueSwap.ReadbackSubmitBarriers", processor.frame_current(),
                      swap.index);
  // Puts the textures' return to their resting states into the submission that copied them.
  processor.recorder().FlushQueuedBarriers();
  stage.Next("D3D12.IssueSwap.ReadbackEndSubmission");
  processor.EndSubmission(true);
  stage.End();

  for (const std::optional<Readback>& readback : readbacks) {
    // Without a readback there is no wait, and after a failed wait the buffer is not read, since
    // the copy may be unfinished.
    if (readback && processor.AwaitAllSubmissions()) LogPixels(swap.index, *readback);
  }
}

}  // namespace zub::graphics::d3d12
