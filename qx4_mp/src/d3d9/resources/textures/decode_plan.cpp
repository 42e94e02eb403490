/*
 * Turns a guest texture's fetch constant into a DecodePlan: the host format, the geometry of the
 * levels and the source of the mips. The caller first gets a host format from
 * ChooseHostTextureFormat and hands it to PlanDecode, or to PlanCubeDecode for cubes. PlanDecode
 * measures the base level, then collects the guest's own mips, and only then chooses a mip source,
 * because that choice depends on whether the chain has stayed empty. Nothing here touches texels;
 * the plan is carried out by the code that fills levels.
 */
#include "d3d9/resources/textures/decode_plan.h"

#include <algorithm>
#include <bit>

#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/block_codecs.h"
#include "d3d9/resources/textures/texel_swizzle.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

using enum xenos::TextureFormat;

// Used only for the statistics: a base level whose shorter side is at most this counts as a small
// decode.
constexpr uint32_t kLargestPackedSide = 16;

// Counts down to the first level whose shorter side fits into a block.
uint32_t CountCpuBuiltLevels(const GuestLevel& base) {
  // The base is level one of the count. For 64x32 the shorter side goes 32, 16, 8, 4 and stops,
  // which gives 4 levels, the last of them 8x4.
  uint32_t levels = 1;
  for (uint32_t side = std::min(base.width, base.height); side > kBlockSide; side /= 2) ++levels;
  return levels;
}

// A zero origin means that the level starts at the beginning of its storage. That is the answer
// without packed mips, and also when the layout code has no offset for the level.
texture_layout::PackedMipOffset OriginInTail(const TextureFetchDesc& fetch, uint32_t level) {
  if (!fetch.packed_mips) return {};
  return texture_layout::ComputePackedMipOffset3D(fetch.width, HeightOf(fetch), 1, fetch.format,
                                                  level)
      .value_or(texture_layout::PackedMipOffset{});
}

// Plans to take over the guest's own levels, as far as they are at least a block on both sides.
void PlanGuestChain(const TextureFetchDesc& fetch, DecodePlan& plan) {
  const texture_layout::GuestTextureLayout layout =
      texture_layout::ComputeGuestTextureLayout({.dimension = xenos::DataDimension::k2D,
                                                 .width = plan.base.width,
                                                 .height = plan.base.height,
                                                 .depth_or_layers = 1,
                                                 .tiled = fetch.tiled,
                                                 .format = fetch.format,
                                                 .packed_mips = fetch.packed_mips,
                                                 .max_level = fetch.mip_max_level});
  // Level 0 is the base and is not part of the chain. The first level with a side below four
  // texels ends it: 64x16 gives 32x8 and 16x4, but not 8x2. A base with a side below 8 leaves the
  // chain empty.
  for (uint32_t i = 1; i <= layout.max_level; ++i) {
    const uint32_t width = plan.base.width >> i;
    const uint32_t height = plan.base.height >> i;
    if (width < kBlockSide || height < kBlockSide) break;
    // Levels from packed_level on share one storage, the tail. With packed_level 3, level 5 takes
    // its pitch, rows and offset from entry 3, and only its origin tells it from its neighbours.
    const uint32_t stored = std::min(i, layout.packed_level);
    GuestLevel level = MeasureLevel(fetch, width, height, width);
    // The layout gives the pitch in bytes, while GuestLevel counts in blocks. MeasureLevel's pitch
    // and rows are replaced because the stored padding belongs to the whole storage.
    level.pitch = layout.mips[stored].row_pitch / level.bytes_per_block;
    level.rows = layout.mips[stored].rows_per_slice;
    level.offset = layout.mip_offsets[stored];
    level.origin = OriginInTail(fetch, i);
    // size() reads pitch, rows and origin, so they must be set by now. The furthest end is kept
    // and not a sum, since levels in the tail overlap in their padded extents.
    plan.chain_bytes = std::max(plan.chain_bytes, level.offset + level.size());
    plan.chain.push_back(level);
  }
}

// Returns the statistics' counter for what was chosen, and why.
uint64_t& ChooseMipSource(const TextureFetchDesc& fetch, bool auto_mips, DecodePlan& plan,
                          ResourceStats& stats) {
  // The guest's own mips win over generated ones. The added level is the base, which the chain
  // leaves out.
  if (!plan.chain.empty()) {
    plan.mip_source = MipSource::kGuestChain;
    plan.levels = plan.chain.size() + 1;
    return stats.mip_guest;
  }
  // `levels` stays 1, as the CPU fills only the base; device_levels() then returns 0 and usage()
  // asks for automatic mips.
  if (FLAGS(qx4_d3d9_mips) && auto_mips) {
    plan.mip_source = MipSource::kDriver;
    return stats.mip_auto;
  }
  if (FLAGS(qx4_d3d9_mips) && IsBlockCompressed(plan.host.format)) {
    if (!FLAGS(qx4_d3d9_bc_mips)) return stats.mip_auto;
    plan.mip_source = MipSource::kCpuBuilt;
    plan.levels = CountCpuBuiltLevels(plan.base);
    return stats.mip_built;
  }
  // From here on the texture keeps its single level, and only the counter differs.
  if (fetch.mip_filter == xenos::TextureFilter::kBaseMap) return stats.mip_basemap;
  return fetch.mip_max_level ? stats.mip_skipped_fmt : stats.mip_skipped_no_chain;
}

}  // namespace

HostTextureFormat GetHostTextureFormat(xenos::TextureFormat format) {
  switch (format) {
    case k_8:
    case k_8_A:
      return {D3DFMT_L8};
    case k_1_5_5_5:
      return {D3DFMT_A1R5G5B5};
    case k_5_6_5:
      return {D3DFMT_R5G6B5};
    case k_8_8_8_8:
    case k_8_8_8_8_A:
    case k_8_8_8_8_AS_16_16_16_16:
      // The swizzle is applied to the copied texels later, by ReorderComponents.
      return {.format = D3DFMT_A8R8G8B8, .reorder = true};
    case k_8_8:
      return {D3DFMT_A8L8};
    case k_4_4_4_4:
      return {D3DFMT_A4R4G4B4};
    case k_DXT1:
    case k_DXT1_AS_16_16_16_16:
      return {D3DFMT_DXT1};
    case k_DXT2_3:
    case k_DXT2_3_AS_16_16_16_16:
      return {D3DFMT_DXT3};
    case k_DXT4_5:
    case k_DXT4_5_AS_16_16_16_16:
      return {D3DFMT_DXT5};
    case k_16_FLOAT:
      return {D3DFMT_R16F};
    case k_16_16_FLOAT:
      return {D3DFMT_G16R16F};
    case k_16_16_16_16_FLOAT:
      return {D3DFMT_A16B16G16R16F};
    case k_DXT3A:
      // The host gets plain A8R8G8B8 for this and the next two formats, so the decoder is what
      // still tells their block layouts apart.
      return {.format = D3DFMT_A8R8G8B8, .cpu_decoder = CpuDecoder::k4BitChannel};
    case k_DXT5A:
      return {.format = D3DFMT_A8R8G8B8, .cpu_decoder = CpuDecoder::k8BitChannel};
    case k_DXN:
      return {.format = D3DFMT_A8R8G8B8, .cpu_decoder = CpuDecoder::kTwoChannels};
    default:
      // The default format is D3DFMT_UNKNOWN, for which supported() is false.
      return {};
  }
}

HostTextureFormat ChooseHostTextureFormat(const TextureFetchDesc& fetch) {
  const HostTextureFormat host = GetHostTextureFormat(fetch.format);
  if (!IsBlockCompressed(host.format) || fetch.swizzle == kIdentitySwizzle) return host;
  const auto [x, y, z, w] = SelectorsOf(fetch.swizzle);
  // The fourth selector is not tested, so grey with any alpha takes this path. The blocks' own
  // format moves to block_format, because `format` now names the decoded texels.
  if (x == y && y == z && x < kFirstConstantSelector) {
    return {.format = D3DFMT_A8R8G8B8,
            .cpu_decoder = CpuDecoder::kSwizzledColor,
            .block_format = host.format};
  }
  static OncePerKey once(24);
  // The swizzle alone is the key, so textures that share one are not told apart here.
  if (once.Take(fetch.swizzle)) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: BC texture with unhandled swizzle 0x{:03X} (x={} y={} z={} w={}) fmt {} "
             "{}x{} addr {:08X} -- sampled as raw RGBA",
             fetch.swizzle, x, y, z, w, fetch.format, fetch.width, fetch.height,
             fetch.base_address);
  }
  return host;
}

// True means only that the chain is worth measuring; it can still turn out empty, and then another
// mip source is chosen.
bool UsesGuestChain(const TextureFetchDesc& fetch) {
  return FLAGS(qx4_d3d9_guest_mips) && FLAGS(qx4_d3d9_mips) && fetch.mip_address &&
         fetch.mip_filter != xenos::TextureFilter::kBaseMap;
}

DecodePlan PlanDecode(const TextureFetchDesc& fetch, const HostTextureFormat& host, bool auto_mips,
                      ResourceStats& stats) {
  DecodePlan plan{host, fetch.format, fetch.swizzle, MeasureBaseLevel(fetch)};
  // With packed mips even a small base can lie inside the tail. The offset must be set before the
  // statistics below compare it with zero.
  if (FLAGS(qx4_d3d9_packed_mip_offset)) plan.base.origin = OriginInTail(fetch, 0);
  stats.small_decodes += std::min(plan.base.width, plan.base.height) <= kLargestPackedSide;
  stats.packed_decodes += fetch.packed_mips;
  stats.offsets_applied += plan.base.origin != texture_layout::PackedMipOffset{};

  if (UsesGuestChain(fetch)) PlanGuestChain(fetch, plan);
  // The returned reference makes each plan count in exactly one of the mip counters.
  ++ChooseMipSource(fetch, auto_mips, plan, stats);
  return plan;
}

// Cubes get neither the guest's chain nor an origin in the tail, and they leave the statistics
// alone. Formats that are not block-compressed keep one level unless the driver makes the mips.
DecodePlan PlanCubeDecode(const TextureFetchDesc& fetch, const HostTextureFormat& host,
                          bool auto_mips) {
  DecodePlan plan{host, fetch.format, fetch.swizzle, MeasureBaseLevel(fetch)};
  if (!FLAGS(qx4_d3d9_mips)) return plan;
  if (auto_mips) {
    plan.mip_source = MipSource::kDriver;
  } else if (IsBlockCompressed(host.format)) {
    plan.mip_source = MipSource::kCpuBuilt;
    plan.levels = CountCpuBuiltLevels(plan.base);
  }
  return plan;
}

}  // namespace qx4::d3d9
