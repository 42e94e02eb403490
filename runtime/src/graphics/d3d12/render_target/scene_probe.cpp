#include "render_target/scene_probe.h"

#include <algorithm>

#include "diagnostics/pixel_statistics.h"
#include "zub/core/log.h"
#include "zub/graphics/title_scene.h"
#include "zub/ui/d3d12/d3d12_util.h"

ZUB_FLAG_BOOL(qx4_probe_scene_composite_host_rt, false, "GPU/D3D12",
              "QX4 diagnostic: sample the host render target used by the scene composite resolve "
              "before it is dumped to EDRAM");

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr TileSpan kSceneSpan{
    .first_tile = title_scene::kCompositeBaseTile, .row_length = 13, .rows = 75, .pitch = 13};
constexpr size_t kMostOwnersLogged = 8;

std::string Describe(RenderTargetKey key) {
  return fmt::format("key=0x{:08X} base={} pitch={} fmt={} depth={} msaa={}", key.word(),
                     uint32_t{key.base_tile}, key.row_tiles(), uint32_t{key.format},
                     uint32_t{key.depth}, SampleCount(key.msaa));
}

}  // namespace

void SceneProbe::OnDump(const TileSpan& span,
                        std::span<const RenderTargetCache::ResolveSpanOwner> owners) {
  if (pending_ && pending_->submission <= context_.command_processor.submission_completed()) {
    Report(*pending_);
    pending_.reset();
  }
  if (span != kSceneSpan || !dumps_.Next()) return;

  LogOwners(span, owners);
  const auto scene = std::ranges::find_if(owners, [&](const auto& owner) {
    const RenderTargetKey key = owner.render_target->key();
    return !key.depth && key.base_tile == span.first_tile && key.row_tiles() == span.pitch;
  });
  if (!pending_ && scene != owners.end()) Schedule(D3D12RenderTarget::From(scene->render_target));
}

void SceneProbe::LogOwners(const TileSpan& span,
                           std::span<const RenderTargetCache::ResolveSpanOwner> owners) const {
  ZUB_WARN(Gpu, "[QX4 scene-dump] dump #{} base=0x{:X} row_used={} rows={} pitch={} rects={}",
           dumps_.count(), span.first_tile, span.row_length, span.rows, span.pitch, owners.size());
  for (size_t i = 0; i < std::min(owners.size(), kMostOwnersLogged); ++i) {
    const auto& [target, run] = owners[i];
    ZUB_WARN(Gpu, "[QX4 scene-dump] rect {} {} row_first={} rows={} first_start={} last_end={}", i,
             Describe(target->key()), run.first_row, run.row_count, run.first_column,
             run.end_column);
  }
}

void SceneProbe::Schedule(D3D12RenderTarget& target) {
  const D3D12_RESOURCE_DESC desc = target.resource()->GetDesc();
  if (desc.SampleDesc.Count != 1) {
    ZUB_WARN(Gpu,
             "[QX4 scene-host-rt] dump #{} skipped resource dimension={} samples={} size={}x{}",
             dumps_.count(), static_cast<uint32_t>(desc.Dimension), desc.SampleDesc.Count,
             desc.Width, desc.Height);
    return;
  }
  Readback readback{context_.command_processor.submission_current(), dumps_.count(), target.key()};
  UINT64 size = 0;
  context_.device()->GetCopyableFootprints(&desc, 0, 1, 0, &readback.layout, nullptr, nullptr,
                                           &size);
  if (!size) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} skipped empty footprint", dumps_.count());
    return;
  }
  readback.buffer = util::CreateReadbackBuffer(context_.provider(), size);
  if (!readback.buffer) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} readback allocation failed", dumps_.count());
    return;
  }
  target.SetState(D3D12_RESOURCE_STATE_COPY_SOURCE);
  context_.command_processor.FlushQueuedBarriers();
  context_.list().CopyTexture(util::FootprintLocation(readback.buffer.Get(), readback.layout),
                              util::SubresourceLocation(target.resource(), 0));
  pending_ = std::move(readback);
}

void SceneProbe::Report(const Readback& readback) {
  void* mapping;
  if (FAILED(readback.buffer->Map(0, nullptr, &mapping))) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} readback map failed", readback.dump);
    return;
  }
  const D3D12_SUBRESOURCE_FOOTPRINT& layout = readback.layout.Footprint;
  const uint32_t w = std::min(layout.Width, title_scene::kWidth);
  const uint32_t h = std::min(layout.Height, title_scene::kHeight);
  const auto pixel = [&](uint32_t x, uint32_t y) {
    return static_cast<const uint32_t*>(mapping)[y * layout.RowPitch / sizeof(uint32_t) + x];
  };
  PixelStatistics found(layout.Format == DXGI_FORMAT_R10G10B10A2_UNORM ? 10 : 8);
  for (uint32_t i = 0; i < w * h; ++i) found.Add(pixel(i % w, i / w));
  ZUB_WARN(Gpu,
           "[QX4 scene-host-rt] dump #{} {} dxgi={} size={}x{} sample={}x{} row_pitch={} "
           "color_nonzero={}/{} rgb_gt8={} rgb_gt32={} rgb_gt64={} min=0x{:08X} max=0x{:08X} "
           "center=0x{:08X} q1=0x{:08X} q3=0x{:08X} first=({}, {}) 0x{:08X}",
           readback.dump, Describe(readback.key), static_cast<uint32_t>(layout.Format),
           layout.Width, layout.Height, w, h, layout.RowPitch, found.nonzero, w * h,
           found.brighter[0], found.brighter[1], found.brighter[2], found.min, found.max,
           pixel(w / 2, h / 2), pixel(w / 4, h / 4), pixel(3 * w / 4, 3 * h / 4),
           found.first_index % w, found.first_index / w, found.first);
  const D3D12_RANGE nothing_written{};
  readback.buffer->Unmap(0, &nothing_written);
}

}  // namespace zub::graphics::d3d12
