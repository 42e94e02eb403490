/*
 * Carries out a DecodePlan by writing texels or blocks into the levels of a staged texture.
 * FillLevel converts one guest level, and FillGuestChain calls it for each of the guest's own
 * mips. BuildMipChain instead starts from the finished base level, halves it again and again and
 * encodes each result. In both loops a level that fails to lock is reported and skipped, and the
 * others are still filled.
 */
#include "d3d9/resources/textures/level_filling.h"

#include <algorithm>

#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/block_codecs.h"
#include "d3d9/resources/textures/texel_swizzle.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// The values of qx4_d3d9_dbg_mipfill.
constexpr uint32_t kFillLevelsFlat = 1;
constexpr uint32_t kFillFromGradient = 2;

// Level 1 takes the first colour; after eight levels the colours repeat, so level 9 is red again.
constexpr Rgba kLevelColors[] = {{255, 0, 0, 255},   {0, 255, 0, 255},    {0, 0, 255, 255},
                                 {255, 255, 0, 255}, {255, 0, 255, 255},  {0, 255, 255, 255},
                                 {255, 128, 0, 255}, {255, 255, 255, 255}};

void PaintGradient(RgbaImage& image) {
  for (uint32_t y = 0; y < image.height; ++y) {
    for (uint32_t x = 0; x < image.width; ++x) {
      // x stays below the width, so the quotient stays below 255 and fits into a byte: at a width
      // of 256 the last column gets 254.
      image.at(x, y) = {static_cast<uint8_t>(x * 255 / image.width),
                        static_cast<uint8_t>(y * 255 / image.height), 0x80, 0xFF};
    }
  }
}

void ReportFailedLock(const char* kind, const DecodePlan& plan, uint32_t level, HRESULT result) {
  ZUB_ERROR(Gpu,
            "qx4_d3d9: {} level {} of {}x{} (fmt {}) failed to lock ({:#x}); that level holds "
            "uninitialised data",
            kind, level, plan.base.width >> level, plan.base.height >> level, plan.guest_format,
            static_cast<uint32_t>(result));
}

}  // namespace

void FillLevel(Rows destination, const uint8_t* source, const GuestLevel& level,
               const DecodePlan& plan, TrackerState& state) {
  const CpuDecoder decoder = plan.host.cpu_decoder;
  if (decoder == CpuDecoder::kNone) {
    CopyTextureRows(destination, source, level);
    return ReorderComponents(destination, level, plan);
  }
  // The decoders read whole blocks in host order, so the level is untiled into scratch memory
  // first. Its rows are packed without padding.
  const Rows blocks{state.DetileScratch(size_t{level.row_size()} * level.blocks_y),
                    level.row_size()};
  CopyTextureRows(blocks, source, level);
  const BlockImage image{blocks, level.width, level.height};
  if (decoder == CpuDecoder::kSwizzledColor) {
    DecodeBcSwizzled(destination, image, plan.host.block_format, plan.swizzle);
  } else if (decoder == CpuDecoder::kTwoChannels) {
    DecodeDxnBlocks(destination, image);
  } else {
    DecodeSingleChannelBlocks(destination, image, decoder == CpuDecoder::k8BitChannel);
  }
}

// Works in place on rows that already hold the copied texels, and does nothing for formats without
// `reorder`.
void ReorderComponents(Rows destination, const GuestLevel& level, const DecodePlan& plan) {
  if (!plan.host.reorder) return;
  const TexelSwizzle swizzle = UnpackFetchSwizzle(plan.swizzle);
  for (uint32_t y = 0; y < level.height; ++y) {
    ApplyTexelSwizzle(destination[y], level.width, swizzle);
  }
}

bool DecodedToNothing(ConstRows base, const DecodePlan& plan) {
  if (plan.host.cpu_decoder != CpuDecoder::kSwizzledColor) return false;
  for (uint32_t y = 0; y < plan.base.height; ++y) {
    const auto* const row = reinterpret_cast<const D3DCOLOR*>(base[y]);
    // The top byte of a D3DCOLOR is its alpha. One texel with nonzero alpha is enough to answer
    // false; colour without alpha still counts as nothing.
    if (std::any_of(row, row + plan.base.width, [](D3DCOLOR texel) { return texel >> 24; })) {
      return false;
    }
  }
  return true;
}

void BuildMipChain(StagedImage image, const DecodePlan& plan, ConstRows base,
                   const LevelObserver& observer) {
  // `base` must already hold blocks in the host's format, as they are decoded from there and not
  // from guest memory.
  RgbaImage texels = DecodeBcImage(plan.host.format, {base, plan.base.width, plan.base.height});
  if (FLAGS(qx4_d3d9_dbg_mipfill) == kFillFromGradient) PaintGradient(texels);
  for (uint32_t level = 1; level < plan.levels; ++level) {
    // Comes before the lock, so that a skipped level still halves the image and the next one has
    // the right size.
    texels = DownsampleRgba(texels);
    if (FLAGS(qx4_d3d9_dbg_mipfill) == kFillLevelsFlat) {
      std::ranges::fill(texels.texels, kLevelColors[(level - 1) % std::size(kLevelColors)]);
    }
    const LockedLevel locked(image, level);
    if (!locked) {
      ReportFailedLock("mip", plan, level, locked.result());
      continue;
    }
    EncodeBcImage(plan.host.format, texels, locked.rows());
    // The observer runs while `locked` is still in scope, so it can use the rows.
    if (observer) observer(level, locked.rows(), &texels);
  }
}

void FillGuestChain(StagedImage image, const DecodePlan& plan, const uint8_t* source,
                    TrackerState& state, const LevelObserver& observer) {
  for (uint32_t level = 1; level < plan.levels; ++level) {
    const LockedLevel locked(image, level);
    if (!locked) {
      ReportFailedLock("guest mip", plan, level, locked.result());
      continue;
    }
    // The chain begins with level 1, hence the index. Offsets count from the mip address, so
    // `source` must point there and not at the base level.
    const GuestLevel& guest = plan.chain[level - 1];
    FillLevel(locked.rows(), source + guest.offset, guest, plan, state);
    // No decoded RGBA image exists on this path, so the observer gets a null pointer and must
    // expect it.
    if (observer) observer(level, locked.rows(), nullptr);
  }
}

}  // namespace qx4::d3d9
