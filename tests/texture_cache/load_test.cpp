// Loads on the device, byte for byte against the model, of memory that is filled with noise.
#include <cmath>

#include "device_test.h"
#include "texture_model.h"
#include "zub/graphics/pipeline/texture/flags.h"

namespace zub::test {
namespace {

using namespace graphics;
using platform::graphics::Abilities;
using enum xenos::TextureFormat;
using enum xenos::DataDimension;

// In guest bytes, for the base and again for the mips. A shape has to fit into it in the widest
// format.
constexpr uint32_t kNoiseSize = 1 << 20;

// Those that a resolve can have written.
constexpr xenos::TextureFormat kTexelFormats[] = {k_8,
                                                  k_8_A,
                                                  k_8_8,
                                                  k_1_5_5_5,
                                                  k_5_6_5,
                                                  k_6_5_5,
                                                  k_4_4_4_4,
                                                  k_8_8_8_8,
                                                  k_2_10_10_10,
                                                  k_10_11_11,
                                                  k_11_11_10,
                                                  k_24_8,
                                                  k_24_8_FLOAT,
                                                  k_16,
                                                  k_16_16,
                                                  k_16_16_16_16,
                                                  k_16_FLOAT,
                                                  k_16_16_FLOAT,
                                                  k_16_16_16_16_FLOAT,
                                                  k_32_FLOAT,
                                                  k_32_32_FLOAT,
                                                  k_32_32_32_32_FLOAT};
// The order matters: the test of decompression takes the first five.
constexpr xenos::TextureFormat kBlockFormats[] = {k_DXT1,
                                                  k_DXT2_3,
                                                  k_DXT4_5,
                                                  k_DXN,
                                                  k_DXT5A,
                                                  k_DXT3A,
                                                  k_CTX1,
                                                  k_DXT3A_AS_1_1_1_1,
                                                  k_Cr_Y1_Cb_Y0_REP,
                                                  k_Y1_Cr_Y0_Cb_REP};

struct Shape {
  const char* name;
  GuestTexture texture;
};

// Found by GoogleTest when it prints the parameter, which would otherwise appear as raw bytes.
void PrintTo(const Shape& shape, std::ostream* out) { *out << shape.name; }

// Format, width, height, depth or layers, dimension, tiled, packed mips, levels.
const Shape kShapes[] = {
    {"TiledOverSeveralTiles", {{}, 134, 35, 1, k2D, true, false, 1}},
    {"TiledWithMips", {{}, 37, 22, 1, k2D, true, false, 6}},
    {"TallWithATail", {{}, 36, 70, 1, k2D, true, true, 7}},
    {"WideWithATail", {{}, 72, 20, 1, k2D, true, true, 7}},
    {"AllTail", {{}, 14, 10, 1, k2D, true, true, 4}},
    {"LinearWithATail", {{}, 45, 34, 1, k2D, false, true, 6}},
    {"Line", {{}, 150, 1, 1, k1D, false, false, 3}},
    {"Layers", {{}, 21, 18, 3, k2D, true, false, 3}},
    {"Cube", {{}, 18, 18, 1, kCube, true, true, 5}},
    {"TiledVolume", {{}, 34, 18, 6, k3D, true, false, 3}},
    {"VolumeWithATail", {{}, 18, 18, 5, k3D, true, true, 5}},
    {"LinearVolume", {{}, 11, 9, 5, k3D, false, false, 3}},
};

class LoadTest : public TextureDeviceTest, public testing::WithParamInterface<Shape> {
 protected:
  void WriteNoise() {
    // Different seeds make the base differ from the mips, so a load that confuses the two does not
    // match. Both are kept for the model, which works from the same bytes.
    base = Noise(kNoiseSize, 1);
    mips = Noise(kNoiseSize, 2);
    gpu->Write(GetParam().texture.base, base);
    gpu->Write(GetParam().texture.mips, mips);
  }

  // The texture is taken by value, as its format, byte order and signs are overwritten for each
  // format in turn. A failed ASSERT in the helpers ends the check of that format, and the loop
  // goes on with the next.
  void ExpectAll(std::span<const xenos::TextureFormat> formats, GuestTexture texture) {
    for (const xenos::TextureFormat format : formats) {
      texture.format = format;
      // Each shader meets every byte order in one of the shapes.
      texture.endian = xenos::Endian{(static_cast<uint32_t>(format) + shape_number()) % 4};
      // Makes one component signed and leaves the others unsigned, so that both the unsigned and
      // the signed form are wanted. Formats that need a separate signed texture get it in the same
      // request.
      texture.signs = 0x01;
      SCOPED_TRACE(
          fmt::format("{}, endian {}", GetTextureFormatTraits(format).name, texture.endian));
      Request(texture.Fetch());
      Expect({texture, base, mips, cache().draw_resolution_scale()});
    }
  }

  Bytes base;
  Bytes mips;

 private:
  uint32_t shape_number() const {
    // Compares pointers, not text. That works because the parameter is a copy of an entry of
    // kShapes and carries the same pointer.
    return std::ranges::find(kShapes, GetParam().name, &Shape::name) - kShapes;
  }

  void Expect(TextureModel model) {
    const GuestTexture& texture = model.texture;
    const TextureFormatTraits& traits = GetTextureFormatTraits(texture.format);
    // Looks at the size of the base alone. For blocks of 4 x 4, a texture of 134 x 35 is
    // unaligned, as 35 % 4 is 3, while one of 72 x 20 is aligned.
    const bool is_unaligned =
        texture.width % traits.block_width || texture.height % traits.block_height;
    if (traits.block_width == 2 && !is_unaligned) return ExpectSampled(model);
    // Aligned textures stay compressed even on a host that refuses unaligned ones, so the model
    // has to decompress just where both conditions hold.
    model.decompresses =
        is_unaligned && !processor().provider().AreUnalignedBlockTexturesSupported();
    ExpectCopied(model);
    // These two formats have their signed form in a texture of its own, which is compared in a
    // second pass with the same model.
    model.is_signed_copy = texture.format == k_10_11_11 || texture.format == k_11_11_10;
    if (model.is_signed_copy) ExpectCopied(model);
  }

  void ExpectCopied(const TextureModel& model) {
    const std::vector<Bytes> actual = ReadHostTexture(model.is_signed_copy);
    const GuestTexture& texture = model.texture;
    // A cube has six faces although its depth is 1, and a volume has one subresource per level,
    // with all its slices inside.
    const uint32_t layers = texture.dimension == kCube ? 6
                            : texture.dimension == k3D ? 1
                                                       : texture.depth;
    ASSERT_EQ(actual.size(), layers * texture.levels);
    for (uint32_t i = 0; i < actual.size(); ++i) {
      // Levels vary fastest: for the cube with 5 levels, subresource 17 is level 2 of face 3.
      const Bytes expected = model.Level(i % texture.levels, i / texture.levels);
      // With equal sizes, a mismatch iterator at the end of the first range means that the second
      // is used up too.
      ASSERT_EQ(actual[i].size(), expected.size());
      const auto difference = std::ranges::mismatch(actual[i], expected).in1;
      ASSERT_TRUE(difference == actual[i].end())
          << "subresource " << i << ", byte " << difference - actual[i].begin();
    }
  }

  // Pairs of texels cannot be copied out of their texture. This looks at the first slice.
  void ExpectSampled(const TextureModel& model) {
    const GuestTexture& texture = model.texture;
    // The probe's grid would be taken as directions into the cube, not as texel centres of a face.
    if (texture.dimension == kCube) return;
    for (uint32_t level = 0; level < texture.levels; ++level) {
      // One sample per texel, and at least one in each direction: 72 x 20 at level 5 is 2 x 1,
      // since 20 >> 5 is 0.
      const std::vector<Texel> actual = Sample({.dimension = texture.dimension,
                                                .width = std::max(texture.width >> level, 1u),
                                                .height = std::max(texture.height >> level, 1u),
                                                .level = static_cast<float>(level)});
      const Bytes expected = model.Level(level, 0);
      for (size_t i = 0; i < actual.size() * 4; ++i) {
        // The model gives four bytes per texel, and the sampled floats are scaled back to them:
        // 0.2 becomes 51. For a volume, the loop ends with the first slice.
        ASSERT_EQ(std::lround(actual[i / 4][i % 4] * 255), expected[i]) << level << " " << i;
      }
    }
  }
};

TEST_P(LoadTest, EveryFormatIsAsTheModelSays) {
  Start();
  WriteNoise();
  ExpectAll(kTexelFormats, GetParam().texture);
  ExpectAll(kBlockFormats, GetParam().texture);
}

TEST_P(LoadTest, BlocksAreDecompressedWhereTheHostTakesOnlyWholeOnes) {
  Start([](Abilities& driver) { driver.unaligned_blocks = false; });
  WriteNoise();
  // The shapes whose size is a multiple of the block go through here as well, and are expected to
  // stay compressed.
  ExpectAll(std::span(kBlockFormats).first(5), GetParam().texture);
}

class ScaledLoadTest : public LoadTest {
 protected:
  void ExpectAllAt(ResolutionScale scale) {
    if (!RenderingPath{.scale = scale.y}.IsOffered()) GTEST_SKIP() << "the device does not scale";
    // The flags have to be set before Start, since the scale is settled when the GPU is made.
    FLAGS(draw_resolution_scale_x) = scale.x;
    FLAGS(draw_resolution_scale_y) = scale.y;
    Start();
    // At 3 x 3 these lie across the second GiB's end, and at the end of all.
    GuestTexture texture = GetParam().texture;
    // Times 9 this is 45056 bytes short of 2 GiB, so the 9 MiB of noise cross that boundary.
    texture.base = 0x0E38D000;
    texture.mips = 0x20000000 - kNoiseSize;
    // Goes to scaled memory and not to guest memory, so a load that reads the unscaled bytes does
    // not match the model.
    base = Noise(kNoiseSize * scale.area(), 1);
    mips = Noise(kNoiseSize * scale.area(), 2);
    WriteScaledMemory(texture.base, base);
    WriteScaledMemory(texture.mips, mips);
    ExpectAll(kTexelFormats, texture);
  }
};

TEST_P(ScaledLoadTest, At2x2) { ExpectAllAt({2, 2}); }
TEST_P(ScaledLoadTest, At3x3) { ExpectAllAt({3, 3}); }
// The one scale whose factors differ, which shows whether x and y have been exchanged.
TEST_P(ScaledLoadTest, At1x2) { ExpectAllAt({1, 2}); }

INSTANTIATE_TEST_SUITE_P(, LoadTest, testing::ValuesIn(kShapes));
// Picked by position, so inserting a shape before these changes the choice. They are
// TiledWithMips, WideWithATail, Layers and VolumeWithATail.
INSTANTIATE_TEST_SUITE_P(, ScaledLoadTest,
                         testing::Values(kShapes[1], kShapes[3], kShapes[7], kShapes[10]));

}  // namespace
}  // namespace zub::test
