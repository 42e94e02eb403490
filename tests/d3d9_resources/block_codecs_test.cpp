/*
 * Holds the block codecs to exact bytes and colours first, then to a Direct3D 9 device. The device
 * tests decode or encode on the CPU, sample the same blocks through the driver, and compare the
 * two texel by texel within a tolerance. The last one also has the tracker build mips from guest
 * memory and checks them against the CPU's own halving.
 */
#include "d3d9/resources/textures/block_codecs.h"

#include "d3d9/resources/textures/locked_level.h"
#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

using testing::ElementsAre;

constexpr D3DFORMAT kBlockFormats[] = {D3DFMT_DXT1, D3DFMT_DXT3, D3DFMT_DXT5};

Bytes Encode(D3DFORMAT format, const RgbaImage& image) {
  Bytes block(BcBlockSize(format));
  EncodeBcImage(format, image, {block.data(), block.size()});
  return block;
}

TEST(BlockCodecsTest, PalettesTruncate) {
  // The endpoints are little-endian 5:6:5, here 0xF800 and 0x001F. The first is the larger, which
  // gives four colours: 2 * 255 / 3 = 170 and 255 / 3 = 85.
  const uint8_t red_blue[8] = {0x00, 0xF8, 0x1F, 0x00};
  EXPECT_THAT(DecodeBc1Colors(red_blue, true),
              ElementsAre(Rgba{255, 0, 0, 255}, Rgba{0, 0, 255, 255}, Rgba{170, 0, 85, 255},
                          Rgba{85, 0, 170, 255}));
  const uint8_t blue_red[8] = {0x1F, 0x00, 0x00, 0xF8};
  // With the smaller endpoint first, the third colour is the middle, 255 / 2 cut to 127, and the
  // fourth is transparent black. Passing false keeps four colours whatever the order.
  EXPECT_EQ(DecodeBc1Colors(blue_red, true)[2], (Rgba{127, 0, 127, 255}));
  EXPECT_EQ(DecodeBc1Colors(blue_red, true)[3], Rgba{});
  EXPECT_EQ(DecodeBc1Colors(blue_red, false)[3], (Rgba{170, 0, 85, 255}));

  // The first texels have the indices 0 to 7.
  const uint8_t falling[8] = {255, 0, 0x88, 0xC6, 0xFA};
  const uint8_t rising[8] = {0, 255, 0x88, 0xC6, 0xFA};
  // A larger first endpoint gives six steps between the ends, so index 2 is 6 * 255 / 7 = 218.
  EXPECT_EQ(DecodeBc4Block(falling), (BlockOf<uint8_t>{255, 0, 218, 182, 145, 109, 72, 36, 255, 255,
                                                       255, 255, 255, 255, 255, 255}));
  // A smaller first endpoint gives four steps, 255 / 5 = 51 apart, and indices 6 and 7 mean 0 and
  // 255. The texels left out of the list have index 0, which is 0 here.
  EXPECT_EQ(DecodeBc4Block(rising), (BlockOf<uint8_t>{0, 255, 51, 102, 153, 204, 0, 255}));
}

TEST(BlockCodecsTest, EncodesByTheBoxAroundTheColors) {
  RgbaImage image(2, 1);  // its second texel fills the rest of each row
  image.texels = {{255, 0, 0, 255}, {255, 0, 0, 255}};
  EXPECT_EQ(Encode(D3DFMT_DXT1, image), (Bytes{0x00, 0xF8, 0x00, 0xF8, 0, 0, 0, 0}));
  image.texels[1] = {0, 0, 255, 255};  // both are nearest to a third of magenta, or to two
  // The box around red and blue runs from black to magenta, 0xF81F. Red and blue are equally far
  // from both inner colours, and the tie goes to index 2, so each byte of indices is 0xAA.
  EXPECT_EQ(Encode(D3DFMT_DXT1, image), (Bytes{0x1F, 0xF8, 0, 0, 0xAA, 0xAA, 0xAA, 0xAA}));
  image.texels[1] = {0, 0, 255, 127};
  // An alpha of 127 makes the texel transparent. It gets index 3 and no longer widens the box,
  // which leaves red alone: 0xFC is index 0 followed by three times index 3.
  EXPECT_EQ(Encode(D3DFMT_DXT1, image), (Bytes{0x00, 0xF8, 0x00, 0xF8, 0xFC, 0xFC, 0xFC, 0xFC}));
  image.texels[0][3] = 0;
  EXPECT_EQ(Encode(D3DFMT_DXT1, image), (Bytes{0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}));
  // Alpha has four bits, the first texel in the low ones: 0 stays 0 and 127 becomes 7. The colours
  // are boxed without regard to alpha, even where it is 0.
  EXPECT_THAT(Encode(D3DFMT_DXT3, image),
              ElementsAre(0x70, 0x77, 0x70, 0x77, 0x70, 0x77, 0x70, 0x77, 0x1F, 0xF8, 0, 0, 0xAA,
                          0xAA, 0xAA, 0xAA));
  // The alpha ends are 127 and 0. The first texel of each row has index 1 and the others 0, so a
  // row's twelve bits are 0x001 and two rows are the bytes 01 10 00.
  EXPECT_THAT(Encode(D3DFMT_DXT5, image), ElementsAre(127, 0, 0x01, 0x10, 0, 0x01, 0x10, 0, 0x1F,
                                                      0xF8, 0, 0, 0xAA, 0xAA, 0xAA, 0xAA));
}

TEST(BlockCodecsTest, HalvingRoundsAndLeavesOutAnOddEdge) {
  RgbaImage image(3, 3);
  std::ranges::fill(image.texels, Rgba{255, 255, 255, 255});
  image.at(0, 0) = {0, 1, 0, 9};
  image.at(1, 0) = {0, 1, 1, 9};
  image.at(0, 1) = image.at(1, 1) = {0, 0, 0, 9};
  // Only the upper left 2 x 2 texels count. Green is 2 / 4, rounded up to 1, and blue is 1 / 4,
  // rounded down to 0. The white edge would show if it were mixed in.
  EXPECT_THAT(DownsampleRgba(image).texels, ElementsAre(Rgba{0, 1, 0, 9}));
  // An image of one texel stays as it is when halved again.
  EXPECT_THAT(DownsampleRgba(DownsampleRgba(image)).texels, ElementsAre(Rgba{0, 1, 0, 9}));
}

// In levels of 255.
float LargestDifference(const std::vector<Color>& sampled, const RgbaImage& image) {
  float largest = 0;
  for (size_t i = 0; i < sampled.size(); ++i) {
    for (size_t c = 0; c < 4; ++c) {
      largest = std::max(largest, std::abs(sampled[i][c] * 255 - image.texels[i][c]));
    }
  }
  return largest;
}

using BlocksOnDeviceTest = TrackerTest;

TEST_F(BlocksOnDeviceTest, DecodersAgreeWithTheDriver) {
  // Neither side is a multiple of four, so the last column and row of blocks are cut: 32 x 16
  // blocks cover 126 x 61 texels.
  const Texture shape{.width = 126, .height = 61};
  for (const D3DFORMAT format : kBlockFormats) {
    ComPtr<IDirect3DTexture9> staging, texture;
    device->CreateTexture(shape.width, shape.height, 1, 0, format, D3DPOOL_SYSTEMMEM,
                          staging.ReleaseAndGetAddressOf(), nullptr);
    device->CreateTexture(shape.width, shape.height, 1, 0, format, D3DPOOL_DEFAULT,
                          texture.ReleaseAndGetAddressOf(), nullptr);
    // The level is locked only inside the lambda, so it is gone before UpdateTexture reads the
    // staging texture.
    const RgbaImage decoded = [&] {
      const LockedLevel level({staging.Get()}, 0);
      std::ranges::copy(Noise(level.rows().pitch * 16, format), level.rows().data);
      return DecodeBcImage(format, {level.rows(), shape.width, shape.height});
    }();
    device->UpdateTexture(staging.Get(), texture.Get());
    EXPECT_LE(LargestDifference(Sample(texture.Get(), shape, {}), decoded), 2.5f);
  }
}

TEST_F(BlocksOnDeviceTest, BuiltMipsShowTheImageSmaller) {
  for (const auto& [guest_format, format] :
       {std::pair{k_DXT1, D3DFMT_DXT1}, {k_DXT2_3, D3DFMT_DXT3}, {k_DXT4_5, D3DFMT_DXT5}}) {
    const Texture texture{.format = guest_format, .width = 128, .height = 36, .tiled = false};
    RgbaImage image(texture.width, texture.height);
    for (uint32_t i = 0; i < image.texels.size(); ++i) {
      // The ramp ends at 127 + 35 = 162, so neither ramp + 60 nor 250 - ramp leaves the range of a
      // byte.
      const uint8_t ramp = i % texture.width + i / texture.width;
      image.texels[i] = {ramp, static_cast<uint8_t>(ramp + 60), 200,
                         static_cast<uint8_t>(format == D3DFMT_DXT1 ? 255 : 250 - ramp)};
    }
    // The image fills 32 x 9 blocks, but the memory is laid out with 32 rows of them.
    Bytes blocks(32 * 32 * BcBlockSize(format));
    EncodeBcImage(format, image, {blocks.data(), 32 * BcBlockSize(format)});
    Write(texture.base, blocks);
    tracker.AdvanceFrame();

    IDirect3DBaseTexture9* const decoded = tracker.GetTexture(DescOf(texture), 0);
    // The image is halved along with the level, from 128 x 36 to 16 x 4 at level 3. Each level is
    // thus compared with a halving of the uncompressed image.
    for (uint32_t level = 0; level < 4; ++level, image = DownsampleRgba(image)) {
      EXPECT_LE(LargestDifference(Sample(decoded, texture, {level}), image), 20) << level;
    }
    D3DSURFACE_DESC desc;
    // Level 4 must not exist: the chain ends after 16 x 4.
    EXPECT_TRUE(FAILED(static_cast<IDirect3DTexture9*>(decoded)->GetLevelDesc(4, &desc)));
  }
}

}  // namespace
}  // namespace qx4::d3d9
