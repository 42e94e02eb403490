// The aids that hide, mark and isolate materials.

#include <algorithm>

#include "d3d9/renderer/flags.h"
#include "d3d9/resources/flags.h"
#include "diagnostics/draw_aids.h"
#include "shaders/magenta_ps.h"
#include "shaders/shader_record.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint64_t kFramesPerBlink = 12;
constexpr size_t kMaxBlendConfigurations = 32;
constexpr size_t kMaxIsolatedMaterials = 512;

}  // namespace

// The highlight blinks between wires and surface. During a pick it stays a surface, since the
// pick's small box would fall between the wires.
void DrawAids::BeginFrame(bool is_picked) {
  // The division comes before the remainder: a count of 12 to 23 gives 1 and so wires, 24 to 35
  // gives 2 and so the surface.
  const bool is_wired = ++frame_ / kFramesPerBlink % 2 && !is_picked;
  highlight_fill_mode_ = is_wired ? D3DFILL_WIREFRAME : D3DFILL_SOLID;
}

IDirect3DPixelShader9* DrawAids::PixelShaderOf(const DrawStateSnapshot& draw) {
  if (Selects(FLAGS(qx4_d3d9_dbg_highlight_ps), draw)) {
    // The marker shader is made for the first selected draw and kept. If creation fails, the draw
    // falls back to its own shader, and the next selected draw tries again.
    if (!highlight_shader_) {
      device_.CreatePixelShader(magenta_ps, highlight_shader_.ReleaseAndGetAddressOf());
    }
    if (highlight_shader_) return highlight_shader_.Get();
  }
  return draw.shaders[kPixelStage].record->pixel_shader.Get();
}

D3DFILLMODE DrawAids::FillModeOf(const DrawStateSnapshot& draw) const {
  return Selects(FLAGS(qx4_d3d9_dbg_highlight_ps), draw) ? highlight_fill_mode_ : D3DFILL_SOLID;
}

bool DrawAids::Hides(const DrawStateSnapshot& draw) {
  // A solo value of 0 is off. Otherwise draws it does not select are hidden at once, and those it
  // does select must still get past the hide flag below.
  if (const uint32_t solo = FLAGS(qx4_d3d9_dbg_solo_ps); solo && !Selects(solo, draw)) return true;
  if (!FLAGS(qx4_d3d9_dbg_hide_matched) || !Selects(FLAGS(qx4_d3d9_dbg_blend_ps), draw)) {
    return false;
  }
  if (hide_is_reported_.Take()) {
    ZUB_INFO(Gpu,
             "qx4_d3d9: HIDEMATCH hiding ps={:08X} -- if the surface you aimed at just "
             "disappeared, this is its material",
             draw.ps_object());
  }
  return true;
}

void DrawAids::OverrideBlend(const DrawStateSnapshot& draw, D3DBLEND& source,
                             D3DBLEND& destination) const {
  // Opaque wins if both flags select the draw. One and zero let the source replace the target's
  // colour under an add operation; a zero source leaves the destination factor as the caller set
  // it.
  if (Selects(FLAGS(qx4_d3d9_dbg_opaque_ps), draw)) {
    source = D3DBLEND_ONE;
    destination = D3DBLEND_ZERO;
  } else if (Selects(FLAGS(qx4_d3d9_dbg_force_zero_src_ps), draw)) {
    source = D3DBLEND_ZERO;
  }
}

// The isolate: draws selected by their blend factors

bool DrawAids::IsolateHides(const DrawStateSnapshot& draw, uint32_t sampler_usage) {
  // A negative factor flag means any factor, so the isolate runs once either flag is 0 or more.
  const bool isolates = FLAGS(qx4_d3d9_dbg_blend_src) >= 0 || FLAGS(qx4_d3d9_dbg_blend_dst) >= 0;
  if (isolates || FLAGS(qx4_d3d9_dbg_blend_log)) LogBlendConfiguration(draw);
  if (!isolates || !MatchesIsolate(draw)) return false;
  ++profiler_.executed.isolated_draws;
  // In verify mode a matching draw is counted and its state logged, but it stays visible.
  if (!FLAGS(qx4_d3d9_dbg_blend_verify)) return true;
  VerifyBlend(draw, sampler_usage);
  return false;
}

void DrawAids::LogBlendConfiguration(const DrawStateSnapshot& draw) {
  reg::BlendControl blend = draw.blend;
  // Differences in these bits would make equal blend states look like new ones and use up places
  // in the list.
  blend.unused_13 = blend.unused_29 = 0;
  const std::array configuration = {reg::ToWord(blend), draw.color_mask};
  if (blend_configurations_.size() == kMaxBlendConfigurations ||
      std::ranges::count(blend_configurations_, configuration)) {
    return;
  }
  ZUB_INFO(
      Gpu,
      "qx4_d3d9: BLENDCFG #{} enabled={} colour {}->{} op={} alpha {}->{} op={} writemask={:#x}",
      blend_configurations_.size(), draw.blend_enabled(), draw.blend.color_source,
      draw.blend.color_dest, draw.blend.color_op, draw.blend.alpha_source, draw.blend.alpha_dest,
      draw.blend.alpha_op, draw.color_mask);
  blend_configurations_.push_back(configuration);
}

bool DrawAids::MatchesIsolate(const DrawStateSnapshot& draw) {
  const auto allows = [](int32_t wanted, xenos::BlendFactor factor) {
    return wanted < 0 || wanted == static_cast<int32_t>(factor);
  };
  if (!allows(FLAGS(qx4_d3d9_dbg_blend_src), draw.blend.color_source) ||
      !allows(FLAGS(qx4_d3d9_dbg_blend_dst), draw.blend.color_dest)) {
    return false;
  }
  // Looked up before the material filters, since the lookup also numbers and logs new materials:
  // while there is room, one that passes the factor test gets an index even if a filter below
  // rejects it.
  const std::optional<uint32_t> index = DiscoveryIndexOf(draw);

  const uint32_t material = draw.ps_object();
  const uint32_t only = FLAGS(qx4_d3d9_dbg_blend_ps);
  const uint32_t highest = FLAGS(qx4_d3d9_dbg_blend_ps_hi);
  if (material < FLAGS(qx4_d3d9_dbg_blend_ps_lo) || (highest && material > highest) ||
      (only && material != only)) {
    return false;
  }
  const uint32_t index_end = FLAGS(qx4_d3d9_dbg_blend_idx_hi);
  // The upper end is excluded: 4 and 8 select the indices 4 to 7. An end of 0 turns the index
  // filter off; with it on, a material without an index does not match.
  return !index_end || (index && *index >= FLAGS(qx4_d3d9_dbg_blend_idx_lo) && *index < index_end);
}

std::optional<uint32_t> DrawAids::DiscoveryIndexOf(const DrawStateSnapshot& draw) {
  std::vector<uint32_t>& materials = isolated_materials_;
  // An unknown material is found at the list's end, so the result is the list's size, which is
  // also the index it gets if stored: with three known, 3.
  const uint32_t index = std::ranges::find(materials, draw.ps_object()) - materials.begin();
  if (index < materials.size()) return index;
  if (index == kMaxIsolatedMaterials) return std::nullopt;

  materials.push_back(draw.ps_object());
  ZUB_INFO(
      Gpu,
      "qx4_d3d9: BLENDPS #{} ps={:08X} vs={:08X} -- set qx4_d3d9_dbg_blend_ps to this ps value "
      "to isolate this material by itself",
      index, draw.ps_object(), draw.vs_object());
  if (materials.size() == kMaxIsolatedMaterials) {
    ZUB_INFO(
        Gpu,
        "qx4_d3d9: BLENDPS list FULL at {} -- more materials exist but are not listed; an "
        "INDEX search cannot reach them (they get no index) and a search over this list is NOT "
        "exhaustive",
        kMaxIsolatedMaterials);
  }
  return index;
}

// Logs the blend state when the selection has changed, or the tracked sampler's texture has moved.
void DrawAids::VerifyBlend(const DrawStateSnapshot& draw, uint32_t sampler_usage) {
  const int32_t tracked = FLAGS(qx4_d3d9_dbg_blend_track_sampler);
  // The remainder binds first, then the shift, then the mask, so the shift stays below
  // kSamplerCount and the result is that sampler's usage bit.
  const bool tracks = tracked >= 0 && sampler_usage >> tracked % kSamplerCount & 1;
  const TextureFetchDesc texture =
      tracks ? draw.texture(tracked % kSamplerCount) : TextureFetchDesc{};
  const uint32_t only = FLAGS(qx4_d3d9_dbg_blend_ps);
  const uint32_t lowest = FLAGS(qx4_d3d9_dbg_blend_ps_lo);
  const uint32_t highest = FLAGS(qx4_d3d9_dbg_blend_ps_hi);
  // 64 bits hold both a negative tracked sampler and a full unsigned object value without mixing
  // them up.
  const std::array<int64_t, 6> selection = {static_cast<int64_t>(draw.blend.color_source),
                                            static_cast<int64_t>(draw.blend.color_dest),
                                            tracked,
                                            only,
                                            lowest,
                                            highest};
  const bool has_moved = texture.base_address && texture.base_address != verified_address_;
  // With the selection unchanged, an invalid fetch is passed over without storing its address, so
  // the move is still noticed once the fetch is valid.
  if (selection == verified_selection_ && !(has_moved && texture.valid)) return;

  // Without a material filter a new address may just belong to another material, so a move is
  // reported only after the draws have been narrowed down.
  if (has_moved && verified_address_ && (only || lowest || highest)) {
    ZUB_INFO(Gpu,
             "qx4_d3d9: BLENDVERIFY sampler{} MOVED {:08X} -> {:08X} -- this MATERIAL's texels are "
             "at a new guest address; the old one is now someone else's data",
             tracked, verified_address_, texture.base_address);
  }
  verified_selection_ = selection;
  verified_address_ = texture.base_address;
  LogDeviceBlend(draw);

  ForEachSampler(sampler_usage, [&](int32_t sampler) {
    const TextureFetchDesc fetch = draw.texture(sampler);
    if (!fetch.valid || !fetch.base_address) return;
    if (sampler == tracked) {
      FLAGS(qx4_d3d9_dbg_track_addr) = fetch.base_address;
      ZUB_INFO(Gpu, "qx4_d3d9: BLENDVERIFY   >>> tracking sampler{} tex={:08X} <<<", sampler,
               fetch.base_address);
    }
    ZUB_INFO(Gpu,
             "qx4_d3d9: BLENDVERIFY   sampler{} tex={:08X} {}x{} fmt={} swizzle={:#05X} gamma={} "
             "miplevels={}..{}",
             sampler, fetch.base_address, fetch.width, fetch.height, fetch.format, fetch.swizzle,
             fetch.gamma, fetch.mip_min_level, fetch.mip_max_level);
  });
}

void DrawAids::LogDeviceBlend(const DrawStateSnapshot& draw) {
  const auto state = [&](D3DRENDERSTATETYPE type) {
    // Stays 0 in the log if the device does not answer.
    DWORD value = 0;
    device_.GetRenderState(type, &value);
    return value;
  };
  // The intended factors are mapped to the device's numbering so that both halves can be compared.
  // They come from the draw itself, so what OverrideBlend changes is not in them.
  ZUB_INFO(Gpu,
           "qx4_d3d9: BLENDVERIFY ps={:08X} vs={:08X} device says blendenable={} src={} dst={} "
           "separate={} colourwrite={:#x} alphatest={} || we intended enable={:d} src={} dst={} "
           "mask={:#x}",
           draw.ps_object(), draw.vs_object(), state(D3DRS_ALPHABLENDENABLE), state(D3DRS_SRCBLEND),
           state(D3DRS_DESTBLEND), state(D3DRS_SEPARATEALPHABLENDENABLE),
           state(D3DRS_COLORWRITEENABLE), state(D3DRS_ALPHATESTENABLE), draw.blend_enabled(),
           DWORD{MapBlendFactor(draw.blend.color_source)},
           DWORD{MapBlendFactor(draw.blend.color_dest)}, draw.color_mask);
}

}  // namespace qx4::d3d9
