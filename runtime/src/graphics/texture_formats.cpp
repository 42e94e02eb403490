/*
 * Holds what the layout code has to know about a guest texture format: its name, its kind, its
 * block size in texels and its bits per texel. The data is one constant table indexed by the
 * format's enum value, and a single accessor hands out references into it. Pitches, extents and
 * tail offsets are derived from these rows, so a wrong number moves the addresses of the levels
 * that follow.
 */
#include "zub/graphics/texture_formats.h"

namespace zub::graphics {
namespace {

using enum xenos::TextureFormat;
using enum TextureFormatKind;

// Rows must stand in the order of the enum's values, as the lookup goes by position and does not
// compare the first column. A row missing at the end would be filled with zeros, and its block
// width of 0 would then be a divisor in the extent code. The last three columns are block width,
// block height and bits per texel: k_DXT1 has 4 * 4 * 4 = 64 bits, or 8 bytes, in a block, and
// k_Cr_Y1_Cb_Y0_REP has 2 * 1 * 16 = 32 bits, or 4 bytes.
constexpr TextureFormatTraits kTraits[xenos::kTextureFormatCount] = {
    {k_1_REVERSE, "k_1_REVERSE", kSpecial, 1, 1, 1},
    {k_1, "k_1", kSpecial, 1, 1, 1},
    {k_8, "k_8", kPlain, 1, 1, 8},
    {k_1_5_5_5, "k_1_5_5_5", kPlain, 1, 1, 16},
    {k_5_6_5, "k_5_6_5", kPlain, 1, 1, 16},
    {k_6_5_5, "k_6_5_5", kPlain, 1, 1, 16},
    {k_8_8_8_8, "k_8_8_8_8", kPlain, 1, 1, 32},
    {k_2_10_10_10, "k_2_10_10_10", kPlain, 1, 1, 32},
    {k_8_A, "k_8_A", kPlain, 1, 1, 8},
    {k_8_B, "k_8_B", kPlain, 1, 1, 8},
    {k_8_8, "k_8_8", kPlain, 1, 1, 16},
    {k_Cr_Y1_Cb_Y0_REP, "k_Cr_Y1_Cb_Y0_REP", kBlockPacked, 2, 1, 16},
    {k_Y1_Cr_Y0_Cb_REP, "k_Y1_Cr_Y0_Cb_REP", kBlockPacked, 2, 1, 16},
    {k_16_16_EDRAM, "k_16_16_EDRAM", kSpecial, 1, 1, 32},
    {k_8_8_8_8_A, "k_8_8_8_8_A", kPlain, 1, 1, 32},
    {k_4_4_4_4, "k_4_4_4_4", kPlain, 1, 1, 16},
    {k_10_11_11, "k_10_11_11", kPlain, 1, 1, 32},
    {k_11_11_10, "k_11_11_10", kPlain, 1, 1, 32},
    {k_DXT1, "k_DXT1", kBlockPacked, 4, 4, 4},
    {k_DXT2_3, "k_DXT2_3", kBlockPacked, 4, 4, 8},
    {k_DXT4_5, "k_DXT4_5", kBlockPacked, 4, 4, 8},
    {k_16_16_16_16_EDRAM, "k_16_16_16_16_EDRAM", kSpecial, 1, 1, 64},
    {k_24_8, "k_24_8", kSpecial, 1, 1, 32},
    {k_24_8_FLOAT, "k_24_8_FLOAT", kSpecial, 1, 1, 32},
    {k_16, "k_16", kPlain, 1, 1, 16},
    {k_16_16, "k_16_16", kPlain, 1, 1, 32},
    {k_16_16_16_16, "k_16_16_16_16", kPlain, 1, 1, 64},
    {k_16_EXPAND, "k_16_EXPAND", kSpecial, 1, 1, 16},
    {k_16_16_EXPAND, "k_16_16_EXPAND", kSpecial, 1, 1, 32},
    {k_16_16_16_16_EXPAND, "k_16_16_16_16_EXPAND", kSpecial, 1, 1, 64},
    {k_16_FLOAT, "k_16_FLOAT", kPlain, 1, 1, 16},
    {k_16_16_FLOAT, "k_16_16_FLOAT", kPlain, 1, 1, 32},
    {k_16_16_16_16_FLOAT, "k_16_16_16_16_FLOAT", kPlain, 1, 1, 64},
    {k_32, "k_32", kSpecial, 1, 1, 32},
    {k_32_32, "k_32_32", kSpecial, 1, 1, 64},
    {k_32_32_32_32, "k_32_32_32_32", kSpecial, 1, 1, 128},
    {k_32_FLOAT, "k_32_FLOAT", kPlain, 1, 1, 32},
    {k_32_32_FLOAT, "k_32_32_FLOAT", kPlain, 1, 1, 64},
    {k_32_32_32_32_FLOAT, "k_32_32_32_32_FLOAT", kPlain, 1, 1, 128},
    {k_32_AS_8, "k_32_AS_8", kBlockPacked, 4, 1, 8},
    {k_32_AS_8_8, "k_32_AS_8_8", kBlockPacked, 2, 1, 16},
    {k_16_MPEG, "k_16_MPEG", kSpecial, 1, 1, 16},
    {k_16_16_MPEG, "k_16_16_MPEG", kSpecial, 1, 1, 32},
    {k_8_INTERLACED, "k_8_INTERLACED", kSpecial, 1, 1, 8},
    {k_32_AS_8_INTERLACED, "k_32_AS_8_INTERLACED", kBlockPacked, 4, 1, 8},
    {k_32_AS_8_8_INTERLACED, "k_32_AS_8_8_INTERLACED", kBlockPacked, 1, 1, 16},
    {k_16_INTERLACED, "k_16_INTERLACED", kSpecial, 1, 1, 16},
    {k_16_MPEG_INTERLACED, "k_16_MPEG_INTERLACED", kSpecial, 1, 1, 16},
    {k_16_16_MPEG_INTERLACED, "k_16_16_MPEG_INTERLACED", kSpecial, 1, 1, 32},
    {k_DXN, "k_DXN", kBlockPacked, 4, 4, 8},
    {k_8_8_8_8_AS_16_16_16_16, "k_8_8_8_8_AS_16_16_16_16", kPlain, 1, 1, 32},
    {k_DXT1_AS_16_16_16_16, "k_DXT1_AS_16_16_16_16", kBlockPacked, 4, 4, 4},
    {k_DXT2_3_AS_16_16_16_16, "k_DXT2_3_AS_16_16_16_16", kBlockPacked, 4, 4, 8},
    {k_DXT4_5_AS_16_16_16_16, "k_DXT4_5_AS_16_16_16_16", kBlockPacked, 4, 4, 8},
    {k_2_10_10_10_AS_16_16_16_16, "k_2_10_10_10_AS_16_16_16_16", kPlain, 1, 1, 32},
    {k_10_11_11_AS_16_16_16_16, "k_10_11_11_AS_16_16_16_16", kPlain, 1, 1, 32},
    {k_11_11_10_AS_16_16_16_16, "k_11_11_10_AS_16_16_16_16", kPlain, 1, 1, 32},
    {k_32_32_32_FLOAT, "k_32_32_32_FLOAT", kSpecial, 1, 1, 96},
    {k_DXT3A, "k_DXT3A", kBlockPacked, 4, 4, 4},
    {k_DXT5A, "k_DXT5A", kBlockPacked, 4, 4, 4},
    {k_CTX1, "k_CTX1", kBlockPacked, 4, 4, 4},
    {k_DXT3A_AS_1_1_1_1, "k_DXT3A_AS_1_1_1_1", kBlockPacked, 4, 4, 4},
    {k_8_8_8_8_GAMMA_EDRAM, "k_8_8_8_8_GAMMA_EDRAM", kSpecial, 1, 1, 32},
    {k_2_10_10_10_FLOAT_EDRAM, "k_2_10_10_10_FLOAT_EDRAM", kSpecial, 1, 1, 32},
};

}  // namespace

// The format must be below kTextureFormatCount, since the index is not checked. The reference
// points to static data, so it can be kept for as long as needed, as LevelMeasurer does.
const TextureFormatTraits& GetTextureFormatTraits(xenos::TextureFormat format) {
  return kTraits[static_cast<uint32_t>(format)];
}

}  // namespace zub::graphics
