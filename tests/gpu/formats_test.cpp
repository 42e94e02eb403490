/*
 * Checks number formats, tiled texture layouts and block decoders against values that can be
 * worked out by hand. Some cases pin single results, others run through ranges and compare with a
 * formula or with a second function of the library. The layout and the description of a texture
 * meet this way: one texture goes in both as a shape and as fetch constant words, and its levels
 * must come out in the same places.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <set>

#include "zub/graphics/number_formats.h"
#include "zub/graphics/texture_conversion.h"
#include "zub/graphics/texture_description.h"

namespace zub::graphics {
namespace {

using namespace xenos;
using namespace texture_layout;
using enum TextureFormat;
using testing::_;
using testing::ElementsAre;
using testing::FieldsAre;

TextureFetchConstant Fetch(const std::array<uint32_t, 6>& words) {
  return std::bit_cast<TextureFetchConstant>(words);
}

TEST(NumberFormatTest, GammaFollowsItsFourPieces) {
  // The pieces meet at codes 64, 96 and 192, and the divisions drop the remainder, so the encoder
  // has to land on whole codes: 512 gives 128 + 64 = 192 and 1023 gives 128 + 127 = 255.
  for (uint32_t linear = 0; linear < 1024; ++linear) {
    const uint32_t gamma = linear < 64    ? linear
                           : linear < 128 ? 32 + linear / 2
                           : linear < 512 ? 64 + linear / 4
                                          : 128 + linear / 8;
    ASSERT_NEAR(EncodePwlGamma(linear / 1023.0f) * 255, gamma, 1e-3) << linear;
  }
  // Input outside the range is clamped and NaN counts as 0. Near the top, decoding is not the
  // plain inverse of the pieces above: 191 gives 509 where (191 - 64) * 4 is 508, and 192 gives
  // 516 where (192 - 128) * 8 is 512.
  const std::pair<float, float> kCodes[] = {{-1, 0},    {NAN, 0},     {63, 63},
                                            {95, 126},  {127.5, 254}, {191, 509},
                                            {192, 516}, {255, 1023},  {300, 1023}};
  for (const auto& [gamma, linear] : kCodes) {
    EXPECT_NEAR(DecodePwlGamma(gamma / 255) * 1023, linear, 1e-3);
  }
}

TEST(NumberFormatTest, SmallFloats) {
  // Three bits of exponent over seven of mantissa: 0x3FF is 2^4 * (1 + 127 / 128) = 31.875.
  // Exponent 0 has no implied one, so code 1 is 2^-2 / 128 = 2^-9. Bits above the tenth are
  // ignored.
  const std::pair<uint32_t, float> kColors[] = {
      {0x3FF, 31.875}, {0x080, 0.25}, {1, 0x1p-9}, {0x400, 0}};
  for (const auto& [code, value] : kColors) EXPECT_EQ(Decode7e3(code), value);

  EXPECT_EQ(Decode20e4(0x1000001), 0x1p-34f);
  EXPECT_EQ(Decode20e4(0xF00000), 1);
  // The step is odd, so odd and even codes take turns and ties are seen going both ways: halfway
  // above 4099 rounds up to 4100, halfway above 8198 stays there. Without rounding the half is cut
  // off.
  for (uint32_t code = 0; code < 0xFFFFFF; code += 4099) {
    const float value = Decode20e4(code);
    const float halfway = (value + Decode20e4(code + 1)) / 2;
    ASSERT_EQ(Encode20e4(value, false), code);
    ASSERT_EQ(Encode20e4(halfway, false), code);
    ASSERT_EQ(Encode20e4(halfway, true), code + code % 2);
  }
  const std::pair<float, uint32_t> kOutside[] = {
      {2, 0xFFFFFF}, {INFINITY, 0xFFFFFF}, {-1, 0}, {NAN, 0}, {1e-30, 0}};
  for (const auto& [value, code] : kOutside) EXPECT_EQ(Encode20e4(value, true), code);
}

TEST(TextureLayoutTest, TilingGivesEveryBlockAPlaceOfItsOwnInsideTheExtent) {
  EXPECT_THAT((std::array{TiledOffset2D(1, 0, 32, 2), TiledOffset2D(0, 1, 32, 2),
                          TiledOffset2D(0, 2, 32, 2), TiledOffset2D(8, 0, 32, 2),
                          TiledOffset2D(32, 0, 64, 2)}),
              ElementsAre(4, 16, 256, 64, 4096));
  constexpr uint32_t kWidth = 70, kHeight = 40, kDepth = 6;
  for (uint32_t size_log2 = 0; size_log2 <= 4; ++size_log2) {
    std::set<uint32_t> flat;
    std::set<uint32_t> volume;
    for (uint32_t i = 0; i < kWidth * kHeight * kDepth; ++i) {
      const uint32_t x = i % kWidth, y = i / kWidth % kHeight, z = i / kWidth / kHeight;
      // The shift makes block numbers of byte offsets, so two positions that share a place
      // collapse into one entry and the set comes out too small. The flat offsets repeat for each
      // z, which the set absorbs.
      flat.insert(TiledOffset2D(x, y, kWidth, size_log2) >> size_log2);
      volume.insert(TiledOffset3D(x, y, z, kWidth, kHeight, size_log2) >> size_log2);
    }
    EXPECT_EQ(flat.size(), kWidth * kHeight);
    EXPECT_EQ(volume.size(), kWidth * kHeight * kDepth);
    EXPECT_LT(*flat.rbegin() << size_log2, TiledExtent2D(kWidth, kHeight, kWidth, size_log2));
    EXPECT_LT(*volume.rbegin() << size_log2,
              TiledExtent3D(kWidth, kHeight, kDepth, kWidth, kHeight, size_log2));
  }
}

TEST(TextureLayoutTest, SmallLevelsShareATile) {
  const auto wide = [](uint32_t level) {
    return ComputePackedMipOffset3D(256, 64, 1, k_8_8_8_8, level);
  };
  // Level 1 is 128 x 32 and has storage of its own. Level 2 is 64 x 16, and with its shorter side
  // down to 16 it moves into the shared tile.
  EXPECT_EQ(wide(1), std::nullopt);
  EXPECT_EQ(wide(2), (PackedMipOffset{0, 16, 0}));
  EXPECT_EQ(wide(5), (PackedMipOffset{32, 0, 0}));
  EXPECT_EQ(ComputePackedMipOffset3D(16, 16, 1, k_DXT1, 1), (PackedMipOffset{2, 0, 0}));
  EXPECT_EQ(ComputePackedMipOffset3D(16, 16, 256, k_8, 5), (PackedMipOffset{0, 2, 12}));
  EXPECT_EQ(ComputePackedMipOffset2D(8, 16, GetTextureFormatTraits(k_8), 3),
            (PackedMipOffset{0, 8, 0}));
  EXPECT_EQ(ComputePackedMipOffset2D(17, 17, GetTextureFormatTraits(k_8), 0), std::nullopt);
}

TEST(TextureLayoutTest, LaysLevelsOutOneAfterTheOther) {
  GuestTextureShape shape{DataDimension::kCube, 4, 100, 100, 1, true, k_8_8_8_8, true, true, 15};
  GuestTextureLayout layout = ComputeGuestTextureLayout(shape);
  EXPECT_THAT(layout.base, FieldsAre(512, 128, 0x10000, 100, 100, 1, 0x10000, 0x60000));
  EXPECT_THAT(layout.mips[3], FieldsAre(128, 32, 0x1000, 28, 12, 1, 0x1000, 0x6000));
  EXPECT_THAT(layout, FieldsAre(_, _, _, 0x24000, 6, 3, 6));
  // Levels 1 and 2 lie before it, their sides of 50 and 25 rounded up to 64 and 32: 6 faces *
  // 0x4000 + 6 * 0x1000 = 0x1E000. The shared tail adds 0x6000, which gives the total of 0x24000
  // above.
  EXPECT_EQ(layout.mip_offsets[3], 0x1E000u);

  shape = {DataDimension::k2D, 1, 16, 16, 1, false, k_8, true, true, 4};
  layout = ComputeGuestTextureLayout(shape);
  EXPECT_THAT(layout.base, FieldsAre(32, 32, 0x1000, 32, 16, 1, 512, 512));
  EXPECT_EQ(layout.mips[0].row_pitch, 256u);

  // Its first mip has more rows in memory than it uses, and its slices lie apart accordingly.
  layout = ComputeGuestTextureLayout(
      {DataDimension::k3D, 1, 32, 130, 32, true, k_8_8_8_8, false, false, 1});
  EXPECT_GT(layout.mips[1].layer_extent,
            static_cast<uint32_t>(TiledOffset3D(15, 64, 15, 32, 128, 2)));

  EXPECT_EQ(
      ComputeGuestTextureLayout({DataDimension::k1D, 1, 1 << 20, 0, 0, false, k_8, false, true, 15})
          .max_level,
      13u);
  EXPECT_EQ(ComputeGuestTextureLayout({DataDimension::k2D, 1, 4, 4, 0}).layer_count, 0u);
}

TEST(TextureLayoutTest, ReadsFetchConstants) {
  constexpr uint32_t kSize = 2u << 26 | 63 << 13 | 255;
  constexpr uint32_t k2D = 1 << 9;
  const auto size = [](uint32_t base, uint32_t first, uint32_t last, uint32_t word_5) {
    return GetTextureSizeFromFetchConstant(
        Fetch({0, base, kSize, 0, last << 6 | first << 2, word_5}));
  };
  // The fields are width, height and slices less one, the pages of base and mips, then the first
  // and last level. The last level asked for is 15, but 256 texels end at level 8.
  EXPECT_THAT(size(0xE0001000, 0, 15, 0x2000 | k2D), FieldsAre(255, 63, 0, 1, 2, 0, 8));
  EXPECT_THAT(size(0x1400, 0, 0, 0x2000 | k2D), FieldsAre(255, 63, 2, 1, 0, 0, 0));
  EXPECT_THAT(size(0x1000, 2, 1, 0x2000 | k2D), FieldsAre(255, 63, 0, 0, 2, 2, 2));
  // Without a base address the range starts at level 1; in the next case, without a mip address,
  // it shrinks to level 0.
  EXPECT_THAT(size(0, 0, 3, 0x2000 | k2D), FieldsAre(255, 63, 0, 0, 2, 1, 3));
  EXPECT_THAT(size(0x1000, 1, 3, 3 << 9), FieldsAre(255, 63, 5, 1, 0, 0, 0));

  EXPECT_THAT(
      GetNormalizedClampModes(Fetch({1 << 10 | 6 << 13 | 1 << 16, 0, 0, 0, 0, k2D})),
      ElementsAre(ClampMode::kMirroredRepeat, ClampMode::kClampToBorder, ClampMode::kClampToEdge));

  // The lowest octal digit is for x; 0 to 3 pick a component, 4 and 5 a constant. Constants take
  // the sign that the picked components share, as in the first row. In the second these differ, 11
  // and 01, so the constants get 00. With constants alone, the four signs must agree.
  const uint32_t kSigns[][3] = {{0b11'00'01'01, 05410, 0b01'01'01'01},
                                {0b11'00'01'01, 05403, 0b00'00'01'11},
                                {0b01'01'01'01, 05544, 0b01'01'01'01},
                                {0b00'01'01'01, 05544, 0}};
  for (const auto& [signs, swizzle, expected] : kSigns) {
    EXPECT_EQ(ComputeSwizzledSigns(Fetch({signs << 2, 0, 0, swizzle << 1})), expected);
  }
}

TEST(TextureLayoutTest, ADescriptionFindsTheLevelsWhereTheLayoutHasThem) {
  const TextureFetchConstant fetch = Fetch(
      {0x80000000 | 4 << 22, 0x10000 | 18, 127 << 13 | 127, 0, 7 << 6, 0x20000 | 1 << 11 | 1 << 9});
  const auto description = GuestTextureDescription::FromFetchConstant(fetch);
  const GuestTextureLayout layout =
      ComputeGuestTextureLayout({DataDimension::k2D, 4, 128, 128, 1, true, k_DXT1, true, true, 7});
  EXPECT_EQ(description.GetMipLevelCount(), 8u);
  EXPECT_EQ(description.base_size, layout.base.layer_stride);
  for (uint32_t level = 1; level < 8; ++level) {
    const auto [address, offset] = description.GetMipLocation(level, true);
    const auto in_tail =
        ComputePackedMipOffset3D(128, 128, 1, k_DXT1, level).value_or(PackedMipOffset{});
    // Levels from packed_level on share one address and differ only in their block offset. For the
    // levels before it, the expected offset is zero.
    EXPECT_EQ(address, 0x20000 + layout.mip_offsets[std::min(level, layout.packed_level)]);
    EXPECT_THAT(offset, FieldsAre(in_tail.x_blocks, in_tail.y_blocks, 0));
  }

  const auto copy = GuestTextureDescription::ForCopy(0x1000, k_8, Endian::kNone, 40, 33, 5, 1);
  EXPECT_EQ(copy.base_size, 64u * 32);
  EXPECT_NE(GuestTextureDescriptionHash(copy), GuestTextureDescriptionHash(description));
  EXPECT_THAT(CalculateTextureExtent(GetTextureFormatTraits(k_8), 33, 0, 1, false, true),
              FieldsAre(256, 32, 33, 1, 256, 32, 1));
}

TEST(TextureConversionTest, UntilesAndDecodesBlocks) {
  std::vector<uint32_t> tiled(64 * 32);
  for (uint32_t i = 0; i < tiled.size(); ++i) {
    tiled[TiledOffset2D(i % 64, i / 64, 64, 2) / 4] = ByteSwap(i);
  }
  std::array<uint32_t, 6> linear{};
  const TextureFormatTraits* const traits = &GetTextureFormatTraits(k_8_8_8_8);
  // The region of 2 x 2 starts at 31, 1 and so crosses into the next tile: 64 * 1 + 31 = 95, then
  // 96. The output pitch of 3 leaves a third column that must stay 0.
  UntileCopy(
      linear.data(), tiled.data(),
      {31, 1, 2, 2, 64, 3, traits, traits, std::bind_front(CopyWithEndianSwap, Endian::k8in32)});
  EXPECT_THAT(linear, ElementsAre(95, 96, 0, 159, 160, 0));

  const uint8_t block[8] = {0, 100, 200, 0, 0, 0b11'10'01'00, 0, 0};
  std::array<uint8_t, 32> texels;
  // The index byte 0b11'10'01'00 gives the first four texels colours 0 to 3. The ends are (0, 100)
  // and (200, 0); the others lie at thirds between them, rounded down: 200 / 3 = 66, 400 / 3 =
  // 133.
  ConvertCtx1BlockToR8G8(Endian::k8in16, texels.data(), block, 8);
  EXPECT_THAT(std::vector(texels.begin(), texels.begin() + 10),
              ElementsAre(0, 100, 200, 0, 66, 66, 133, 33, 0, 100));
  ConvertDxt3aBlockToDxt3(Endian::k16in32, texels.data(), block);
  EXPECT_THAT(std::vector(texels.begin(), texels.begin() + 10),
              ElementsAre(200, 0, 0, 100, 0, 0, 0, 0b11'10'01'00, 0, 0));
}

}  // namespace
}  // namespace zub::graphics
