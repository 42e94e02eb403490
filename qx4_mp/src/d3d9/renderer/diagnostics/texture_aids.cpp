// The aids that follow, compare and replace a material's textures.

#include "d3d9/renderer/flags.h"
#include "d3d9/resources/flags.h"
#include "diagnostics/draw_aids.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/graphics_system.h"

namespace qx4::d3d9 {

// The command processor logs the same of its own draws, and counts the flag down.
void DrawAids::LogFetchSequence(const DrawStateSnapshot& draw) {
  if (!FLAGS(qx4_dbg_fetch_seq)) return;
  // Counts logged draws, not all draws, so the numbers have no gaps after the flag was off for a
  // while.
  const uint64_t number = logged_fetches_++;
  ZUB_WARN(Gpu, "qx4_d3d9: D9FETCH #{} idx={} ps={:08X} s0={:08X} s1={:08X}", number,
           draw.range.count, draw.ps_object(), draw.texture(0).base_address,
           draw.texture(1).base_address);
}

// BindTextures calls this before it looks for a draw's textures and EndTextures after it, so the
// tracker's filter covers just the lookups in between. OverrideTexture relies on the kill
// selection stored here.
void DrawAids::BeginTextures(const DrawStateSnapshot& draw) {
  const uint32_t material = FLAGS(qx4_d3d9_dbg_blend_ps);
  ResourceTracker::Get().SetMaterialFilter(material != 0, Selects(material, draw));

  const std::pair kill = {FLAGS(qx4_d3d9_dbg_kill_sampler_ps),
                          FLAGS(qx4_d3d9_dbg_kill_sampler_mask)};
  // An unchanged selection ends here. A changed one clears the mask of reported samplers, so that
  // each is logged once more under the new selection.
  if (std::exchange(kill_selection_, kill) == kill) return;
  reported_kills_ = 0;
  if (kill.first && kill.second) {
    ZUB_INFO(Gpu, "qx4_d3d9: KILLSAMPLER selection now ps={:08X} mask={:#x}", kill.first,
             kill.second);
  }
}

void DrawAids::EndTextures() { ResourceTracker::Get().SetMaterialFilter(false, false); }

void DrawAids::InspectFetch(const DrawStateSnapshot& draw, uint32_t sampler,
                            const TextureFetchDesc& fetch) {
  if (FLAGS(qx4_d3d9_dbg_fetchcmp)) CompareWithGpu(draw, sampler, fetch);

  // The flag counts samplers from 1, and 0 follows none: 3 follows sampler 2. The exchange stands
  // last because it overwrites the tracked address, which may happen only once the sampler and
  // draw match and the address is not null. An address equal to the tracked one ends here without
  // a message.
  if (FLAGS(qx4_d3d9_dbg_track_sampler_n) != sampler + 1 ||
      !Selects(FLAGS(qx4_d3d9_dbg_blend_ps), draw) || !fetch.base_address ||
      std::exchange(FLAGS(qx4_d3d9_dbg_track_addr), fetch.base_address) == fetch.base_address) {
    return;
  }
  ZUB_INFO(Gpu, "qx4_d3d9: TRACKFOLLOW ps={:08X} sampler={} -> {:08X} ({}x{} fmt={})",
           draw.ps_object(), sampler, fetch.base_address, fetch.width, fetch.height, fetch.format);
}

void DrawAids::CompareWithGpu(const DrawStateSnapshot& draw, uint32_t sampler,
                              const TextureFetchDesc& ours) {
  auto* const graphics = zub::graphics::GraphicsSystem::GetCurrent();
  if (!graphics) return;
  const TextureFetchDesc gpu =
      DecodeTextureFetch(graphics->register_file().GetTextureFetchConstant(sampler));
  // Take comes last, so that a draw whose addresses agree does not use up the one message of its
  // key. The key keeps the sampler in the low eight bits: shader object 0x82001234 with sampler 3
  // gives 0x8200123403. A difference in size or format alone is not reported.
  if (!ours.valid || !gpu.valid || ours.base_address == gpu.base_address ||
      !reported_mismatches_.Take(uint64_t{draw.ps_object()} << 8 | sampler)) {
    return;
  }
  ZUB_WARN(Gpu,
           "qx4_d3d9: FETCHCMP s{} MISMATCH ps={:08X} | ours base={:08X} {}x{} fmt={} | gpu "
           "base={:08X} {}x{} fmt={}",
           sampler, draw.ps_object(), ours.base_address, ours.width, ours.height, ours.format,
           gpu.base_address, gpu.width, gpu.height, gpu.format);
}

void DrawAids::OverrideTexture(const DrawStateSnapshot& draw, uint32_t sampler,
                               const TextureFetchDesc& fetch, IDirect3DBaseTexture9*& texture) {
  const auto [material, samplers] = kill_selection_;
  const uint32_t bit = 1u << sampler;
  if (!Selects(material, draw) || !(samplers & bit)) return;
  const bool is_white = FLAGS(qx4_d3d9_dbg_kill_sampler_white);
  // The exchange returns the mask from before this bit was added. For sampler 2 the bit is 0x4:
  // the first time it is missing and the message is logged, afterwards it is found.
  if (!(std::exchange(reported_kills_, reported_kills_ | bit) & bit)) {
    ZUB_INFO(Gpu, "qx4_d3d9: KILLSAMPLER ps={:08X} slot={} -> {} (was {}, {}x{} fmt={})", material,
             sampler, is_white ? "1x1 WHITE" : "unbound/zero", fmt::ptr(texture), fetch.width,
             fetch.height, fetch.format);
  }
  // A null makes BindTexture unbind the sampler and skip its sampler states.
  texture = is_white ? ResourceTracker::Get().white_texture() : nullptr;
}

void DrawAids::OverrideSampler(const DrawStateSnapshot& draw, uint32_t sampler,
                               SamplerStates& states) const {
  if (FLAGS(qx4_d3d9_dbg_nomips)) states.mip_filter = D3DTEXF_NONE;
  // The shift binds tighter than the &, so a mask of 0x5 clamps samplers 0 and 2.
  if (Selects(FLAGS(qx4_d3d9_dbg_mipclamp_ps), draw) &&
      FLAGS(qx4_d3d9_dbg_mipclamp_mask) >> sampler & 1) {
    // Direct3D takes this as the index of the largest level it may use: with 2, a 256x256 texture
    // is sampled from its 64x64 level down.
    states.max_mip_level = FLAGS(qx4_d3d9_dbg_mipclamp_level);
  }
}

}  // namespace qx4::d3d9
