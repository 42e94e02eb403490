#include "diagnostics/swap_pixel_probe.h"

#include <cstring>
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
  D3D12_RESOURCE_DESC texture;
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout{};
  uint64_t size = 0;
  platform::ComPtr<ID3D12Resource> buffer{};
};

std::optional<Readback> RecordReadback(D3D12CommandProcessor& processor, uint64_t swap_index,
                                       const char* name, ID3D12Resource* texture,
                                       D3D12_RESOURCE_STATES resting_state) {
  Readback readback{name, texture->GetDesc()};
  const D3D12_RESOURCE_DESC& desc = readback.texture;
  if (desc.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D || desc.SampleDesc.Count > 1) {
    return std::nullopt;
  }
  UINT rows = 0;
  UINT64 row_size = 0;
  processor.provider().GetDevice()->GetCopyableFootprints(&desc, 0, 1, 0, &readback.layout, &rows,
                                                          &row_size, &readback.size);
  // Pixels are read as words, which smaller ones and blocks would not fill.
  if (rows == 0 || rows < desc.Height || row_size < desc.Width * sizeof(uint32_t)) {
    return std::nullopt;
  }
  readback.buffer = util::CreateReadbackBuffer(processor.provider(), readback.size);
  if (!readback.buffer) {
    ZUB_WARN(Gpu, "[QX4 swap-pixels] IssueSwap #{} {} readback allocation failed", swap_index,
             name);
    return std::nullopt;
  }

  processor.QueueTransitionBarrier(texture, resting_state, D3D12_RESOURCE_STATE_COPY_SOURCE);
  processor.FlushQueuedBarriers();
  processor.deferred_command_list().CopyTexture(
      util::FootprintLocation(readback.buffer.Get(), readback.layout),
      util::SubresourceLocation(texture, 0));
  processor.QueueTransitionBarrier(texture, D3D12_RESOURCE_STATE_COPY_SOURCE, resting_state);
  processor.ReleaseAfterCurrentSubmission(readback.buffer.Get());
  return readback;
}

void LogPixels(uint64_t swap_index, const Readback& readback) {
  const D3D12_RANGE read = {0, readback.size}, written = {};
  void* mapping = nullptr;
  if (FAILED(readback.buffer->Map(0, &read, &mapping))) {
    ZUB_WARN(Gpu, "[QX4 swap-pixels] IssueSwap #{} {} map failed", swap_index, readback.name);
    return;
  }
  const uint64_t width = readback.texture.Width, height = readback.texture.Height;
  const uint32_t pitch = readback.layout.Footprint.RowPitch;
  const auto at = [&](uint64_t x, uint64_t y) {
    return static_cast<const uint32_t*>(mapping)[y * pitch / sizeof(uint32_t) + x];
  };

  const DXGI_FORMAT format = readback.texture.Format;
  PixelStatistics pixels(
      format == DXGI_FORMAT_R10G10B10A2_UNORM || format == DXGI_FORMAT_R10G10B10A2_TYPELESS ? 10
                                                                                            : 8);
  for (uint64_t y = 0; y < height; ++y) {
    for (uint64_t x = 0; x < width; ++x) pixels.Add(at(x, y));
  }
  ZUB_WARN(Gpu,
           "[QX4 swap-pixels] IssueSwap #{} {} fmt={} size={}x{} row_pitch={} color_nonzero={}/{} "
           "rgb_gt8={} rgb_gt32={} rgb_gt64={} min=0x{:08X} max=0x{:08X} center=0x{:08X} "
           "q1=0x{:08X} q3=0x{:08X} first=({}, {}) 0x{:08X}",
           swap_index, readback.name, +format, width, height, pitch, pixels.nonzero, pixels.count,
           pixels.brighter[0], pixels.brighter[1], pixels.brighter[2], pixels.min, pixels.max,
           at(width / 2, height / 2), at(width / 4, height / 4), at(3 * width / 4, 3 * height / 4),
           pixels.first_index % width, pixels.first_index / width, pixels.first);
  readback.buffer->Unmap(0, &written);
}

}  // namespace

void EndFrameWithPixelProbe(D3D12CommandProcessor& processor, const Swap& swap,
                            ID3D12Resource* output) {
  const std::optional<Readback> readbacks[] = {
      RecordReadback(processor, swap.index, "swap_source", swap.texture, kSwapTextureState),
      RecordReadback(processor, swap.index, "guest_output", output, kGuestOutputState)};

  Qx4HitchScope stage("D3D12.IssueSwap.ReadbackSubmitBarriers", processor.frame_current(),
                      swap.index);
  processor.FlushQueuedBarriers();
  stage.Next("D3D12.IssueSwap.ReadbackEndSubmission");
  processor.EndSubmission(true);
  stage.End();

  for (const std::optional<Readback>& readback : readbacks) {
    if (readback && processor.AwaitAllSubmissions()) LogPixels(swap.index, *readback);
  }
}

}  // namespace zub::graphics::d3d12
