// A resolve: the copy of a rectangle of the EDRAM into guest memory, and then its clear.

#include "render_target/parts.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {

// The written range stays zero unless the copy succeeds. It is set before the clear, so a failed
// clear returns false together with a range that was written.
bool D3D12RenderTargetCache::Resolve(const GuestMemoryReader& memory_reader,
                                     D3D12SharedMemory& shared_memory,
                                     D3D12TextureCache& texture_cache, uint32_t& written_address,
                                     uint32_t& written_length) {
  written_address = written_length = 0;
  const ResolutionScale scale = settings_.scale;
  const bool is_host_path = path_ == RenderTargetPath::kRtvDsv;
  const bool is_range_reduced = is_host_path && !FLAGS(snorm16_render_target_full_range);
  const std::optional<draw_util::ResolveInfo> info = draw_util::GetResolveInfo(
      register_file(), memory_reader, {scale, is_range_reduced, is_range_reduced});
  if (!info) return false;
  // An empty rectangle counts as success, and neither copies nor clears.
  if (!info->coordinates.width_div_8 || !info->height_div_8) return true;
  ResolveProbe& probe = parts_->resolve_probe;
  probe.OnBegin(*info, scale.is_scaled());

  parts_->resolved_picture.Forget();
  bool copied = true;
  // If there is no range to write, `copied` stays true, so a resolve that only clears can succeed.
  if (info->dest_range_length) {
    const draw_util::ResolveCopyDispatch copy = info->GetCopyShader(scale);
    const bool has_shader = copy.shader != draw_util::ResolveCopyShaderIndex::kNone;
    std::optional<TargetRows> rows;
    if (has_shader && is_host_path && !PrepareSource(*info, copy, rows)) return false;
    copied = has_shader && parts_->copies.Copy(*info, copy, rows, shared_memory, texture_cache);
    if (copied) {
      written_address = info->dest_range_start;
      written_length = info->dest_range_length;
      probe.OnCopied(written_address, written_length);
      // The picture is kept only if the rows came straight from a target's texture, at the guest's
      // own resolution and through this one shader. In other cases FindResolvedTexture has nothing
      // from this resolve to offer.
      if (rows && !scale.is_scaled() &&
          copy.shader == draw_util::ResolveCopyShaderIndex::kFast32bpp1x2xMsaa) {
        parts_->resolved_picture.Keep(*info, *rows);
      }
    }
  }

  // Follows the copy because it overwrites the tiles that the copy reads. A copy that failed to be
  // recorded doesn't prevent it.
  const bool cleared = ClearAfterResolve(*info);
  probe.OnEnd(copied, cleared, written_address, written_length);
  return copied && cleared;
}

std::optional<D3D12RenderTargetCache::ResolvedTexture> D3D12RenderTargetCache::FindResolvedTexture(
    const TextureKey& key) {
  D3D12RenderTarget* const target = parts_->resolved_picture.Find(key);
  if (!target) return std::nullopt;
  // This is a state for reading, so SetState leaves the target's is_resolved mark alone.
  target->SetState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  return ResolvedTexture{target->resource(), parts_->resolved_picture.has_exchanged_red_and_blue()};
}

bool D3D12RenderTargetCache::PrepareSource(const draw_util::ResolveInfo& info,
                                           const draw_util::ResolveCopyDispatch& copy,
                                           std::optional<TargetRows>& rows) {
  const TileSpan span = GetResolveEdramTileSpan(info);
  std::vector<ResolveSpanOwner>& owners = parts_->span_owners;
  CollectResolveSpanOwners(span, owners);
  if (FLAGS(qx4_probe_scene_composite_host_rt)) parts_->scene_probe.OnResolve(span, owners);
  // Depth always takes the longer way through a dump. For colour, `rows` stays empty if the span
  // can't be read from a texture directly.
  if (FLAGS(direct_host_resolve) && !info.copy_control.source_is_depth) {
    rows = FindTargetRows(info.color_edram.base_tile, span, owners, settings_);
  }
  parts_->resolve_probe.OnDump(info, copy, rows.has_value());
  // On the host path the EDRAM's contents are in the owners' textures. Either the copy reads such
  // a texture through `rows`, or the owners are first dumped to the EDRAM buffer that it reads
  // otherwise.
  if (rows || parts_->dumps.DumpRenderTargets(span, owners)) return true;
  ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to dump host render targets for resolve");
  return false;
}

bool D3D12RenderTargetCache::ClearAfterResolve(const draw_util::ResolveInfo& info) {
  if (!info.clears_depth() && !info.clears_color()) return true;
  if (path_ == RenderTargetPath::kRov) {
    RequestInterlockBarrier();
    return parts_->edram_clears.Clear(info);
  }
  ResolveClear& clear = parts_->resolve_clear;
  // False means that no target needs a clear, which is a success.
  if (!PrepareHostRenderTargetsResolveClear(info, clear)) return true;
  // Despite its name, the second register has the upper half of a 64-bit colour.
  const uint64_t values[] = {info.depth_clear,
                             uint64_t{info.color_clear_low} << 32 | info.color_clear};
  // The first value is for depth, the second for colour. With color_clear_low 1 and color_clear 2
  // the colour is 0x100000002; the cast to 64 bits has to come before the shift, which would be
  // undefined on 32 bits.
  return parts_->transfers.ExecuteOwnershipTransfers(clear.targets, values);
}

}  // namespace zub::graphics::d3d12
