/*
 * Logs the course of a resolve in stages. OnBegin counts the resolve and decides whether it is
 * logged; OnDump and OnEnd obey that decision through is_probing_ and print the same number, so
 * the lines of one resolve can be matched. OnCopied stands apart from it and logs a destination
 * address when it is first seen.
 */
#include "render_target/resolve_probe.h"

#include <algorithm>

#include "zub/core/log.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/pipeline/render_target/tile_rects.h"

namespace zub::graphics::d3d12 {

void ResolveProbe::OnBegin(const draw_util::ResolveInfo& info, bool is_scaled) {
  // The counter advances before the flag is looked at. The printed numbers therefore count
  // resolves that were not logged too, and do not depend on when the flag was switched on.
  is_probing_ = resolves_.Next() && FLAGS(qx4_gpu_probe_logging);
  if (!is_probing_) return;
  const uint32_t control = reg::ToWord(info.copy_control);
  ZUB_WARN(Gpu,
           "[QX4 resolve-probe] resolve #{} rb_copy_control=0x{:08X} copy_dest_info=0x{:08X} "
           "copy_src={} copy_dest_base=0x{:08X} extent=0x{:08X}+0x{:X} coord_width_div8={} "
           "height_div8={} clear_depth={} clear_color={} draw_scaled={}",
           resolves_.count(), control, reg::ToWord(info.dest_info), control & 0b111, info.dest_base,
           info.dest_range_start, info.dest_range_length, uint32_t{info.coordinates.width_div_8},
           info.height_div_8, info.clears_depth(), info.clears_color(), is_scaled);
}

void ResolveProbe::OnDump(const draw_util::ResolveInfo& info,
                          const draw_util::ResolveCopyDispatch& copy, bool is_direct) const {
  if (!is_probing_) return;
  const auto index = static_cast<uint32_t>(copy.shader);
  const draw_util::ResolveCopyShaderInfo& shader = draw_util::kResolveCopyShaderInfo[index];
  const TileSpan span = GetResolveEdramTileSpan(info);
  ZUB_WARN(Gpu,
           "[QX4 resolve-probe] resolve #{} copy shader={} groups={}x{} dest_bpe_log2={} "
           "source_bpe_log2={} source_raw={} direct_resolved={} edram_base=0x{:X} edram_rows={} "
           "row_used={} pitch={}",
           resolves_.count(), index, copy.group_count_x, copy.group_count_y, shader.dest_bpe_log2,
           shader.source_bpe_log2, shader.source_raw, is_direct, span.first_tile, span.rows,
           span.row_length, span.pitch);
}

void ResolveProbe::OnCopied(uint32_t address, uint32_t length) {
  constexpr size_t kMostDestinations = 64;
  // Only the address is compared, so the same address with another length is not logged again.
  // After 64 addresses nothing is added, which bounds both the log and this linear search.
  if (destinations_.size() == kMostDestinations || std::ranges::count(destinations_, address)) {
    return;
  }
  destinations_.push_back(address);
  // The size is taken after the push, so the first destination is #1.
  ZUB_WARN(Gpu, "qx4_d3d9: REFRESOLVE {:08X}+{:X} (#{} distinct seen by the reference)", address,
           length, destinations_.size());
}

void ResolveProbe::OnEnd(bool copied, bool cleared, uint32_t address, uint32_t length) const {
  if (!is_probing_) return;
  ZUB_WARN(Gpu, "[QX4 resolve-probe] resolve #{} result copied={} cleared={} wrote=0x{:08X}+0x{:X}",
           resolves_.count(), copied, cleared, address, length);
}

}  // namespace zub::graphics::d3d12
