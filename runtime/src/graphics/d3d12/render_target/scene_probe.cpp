/*
 * Looks for resolves that cover one fixed span of the EDRAM, logs which render targets own it, and
 * copies the matching colour target into a readback buffer. The pixels are described in the log
 * later, when the submission with the copy has completed. There is one readback at a time, in
 * pending_, and it is OnResolve that both starts and finishes it.
 */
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

// Compared as a whole, so a resolve that differs in a single row or in its pitch is not taken for
// the scene.
constexpr TileSpan kSceneSpan{
    .first_tile = scene::kCompositeBaseTile, .row_length = 13, .rows = 75, .pitch = 13};
constexpr size_t kMostOwnersLogged = 8;

std::string Describe(RenderTargetKey key) {
  return fmt::format("key=0x{:08X} base={} pitch={} fmt={} depth={} msaa={}", key.word(),
                     uint32_t{key.base_tile}, key.row_tiles(), uint32_t{key.format},
                     uint32_t{key.depth}, SampleCount(key.msaa));
}

}  // namespace

void SceneProbe::OnResolve(const TileSpan& span,
                           std::span<const RenderTargetCache::ResolveSpanOwner> owners) {
  // Checked before the span, so any later resolve can finish the readback. Mapping it earlier
  // would show memory that the GPU has not written yet.
  if (pending_ && pending_->submission <= context_.command_processor.submission_completed()) {
    Report(*pending_);
    pending_.reset();
  }
  // The span is compared first, so the counter advances for dumps of the scene only.
  if (span != kSceneSpan || !dumps_.Next()) return;

  LogOwners(span, owners);
  // An owner may merely overlap the span. Only a colour target with the same base and pitch has
  // its rows where the picture has them.
  const auto scene = std::ranges::find_if(owners, [&](const auto& owner) {
    const RenderTargetKey key = owner.render_target->key();
    return !key.depth && key.base_tile == span.first_tile && key.row_tiles() == span.pitch;
  });
  // While a readback is pending, a new dump gets its owners logged but no copy.
  if (!pending_ && scene != owners.end()) Schedule(D3D12RenderTarget::From(scene->render_target));
}

void SceneProbe::LogOwners(const TileSpan& span,
                           std::span<const RenderTargetCache::ResolveSpanOwner> owners) const {
  ZUB_WARN(Gpu, "[QX4 scene-dump] dump #{} base=0x{:X} row_used={} rows={} pitch={} rects={}",
           dumps_.count(), span.first_tile, span.row_length, span.rows, span.pitch, owners.size());
  // The line above gives the full number of owners even when the list is cut short here.
  for (size_t i = 0; i < std::min(owners.size(), kMostOwnersLogged); ++i) {
    const auto& [target, run] = owners[i];
    ZUB_WARN(Gpu, "[QX4 scene-dump] rect {} {} row_first={} rows={} first_start={} last_end={}", i,
             Describe(target->key()), run.first_row, run.row_count, run.first_column,
             run.end_column);
  }
}

void SceneProbe::Schedule(D3D12RenderTarget& target) {
  const D3D12_RESOURCE_DESC desc = target.resource()->GetDesc();
  // A multisampled texture cannot be copied into a buffer without being resolved first.
  if (desc.SampleDesc.Count != 1) {
    ZUB_WARN(Gpu,
             "[QX4 scene-host-rt] dump #{} skipped resource dimension={} samples={} size={}x{}",
             dumps_.count(), static_cast<uint32_t>(desc.Dimension), desc.SampleDesc.Count,
             desc.Width, desc.Height);
    return;
  }
  const util::CopyLayout layout = util::CopyLayoutOf(context_.device(), *target.resource());
  if (!layout.size) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} skipped empty footprint", dumps_.count());
    return;
  }
  // The copy is recorded into the current submission, so the buffer may be read once that one has
  // completed. The dump's number is kept because the counter may have moved on by then.
  Readback readback{context_.command_processor.submission_current(), dumps_.count(), target.key(),
                    util::CreateReadbackBuffer(context_.provider(), layout.size), layout.footprint};
  if (!readback.buffer) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} readback allocation failed", dumps_.count());
    return;
  }
  // SetState only queues the transition. It has to be flushed before the copy is recorded, or the
  // copy would find the target in its former state.
  target.SetState(D3D12_RESOURCE_STATE_COPY_SOURCE);
  context_.recorder().FlushQueuedBarriers();
  context_.list().CopyTexture(util::FootprintLocation(readback.buffer.Get(), readback.layout),
                              util::SubresourceLocation(target.resource(), 0));
  // Set only after the copy is recorded, so an early return above leaves nothing to report. It
  // also keeps the buffer alive while the GPU writes to it.
  pending_ = std::move(readback);
}

void SceneProbe::Report(const Readback& readback) {
  const uint8_t* const rows = util::MapForReading(readback.buffer.Get());
  if (!rows) {
    ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} readback map failed", readback.dump);
    return;
  }
  const D3D12_SUBRESOURCE_FOOTPRINT& layout = readback.layout.Footprint;
  // The target may be larger or smaller than the scene. The smaller size in each direction keeps
  // the sample inside both.
  const ui::PixelSize sample{std::min(layout.Width, scene::kWidth),
                             std::min(layout.Height, scene::kHeight)};
  ZUB_WARN(Gpu, "[QX4 scene-host-rt] dump #{} {} dxgi={} size={}x{} sample={}x{} {}", readback.dump,
           Describe(readback.key), +layout.Format, layout.Width, layout.Height, sample.width,
           sample.height, DescribePixels(rows, layout, sample));
}

}  // namespace zub::graphics::d3d12
