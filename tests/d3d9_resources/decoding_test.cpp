// What a shader reads from the tracker's textures, against the model that the Direct3D 12 back
// end's loads are held to. Memory is filled with noise.
#include <cmath>

#include "d3d9/resources/textures/decode_plan.h"
#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kXyzw = MakeSwizzle(0, 1, 2, 3);
constexpr uint32_t kZyxw = MakeSwizzle(2, 1, 0, 3);

// Where the model has the components x, y, z and w of a texel.
struct Field {
  // Bits are counted from the lowest one of the texel, once it is loaded as a little-endian
  // number.
  uint32_t first_bit;
  uint32_t width;
};
using Fields = std::vector<Field>;
const Fields kOneByte = {{0, 8}};
const Fields kTwoBytes = {{0, 8}, {8, 8}};
const Fields kFourBytes = {{0, 8}, {8, 8}, {16, 8}, {24, 8}};

// Most formats reach the device as they are, and so agree only under the swizzle that the guest's
// library gives them.
struct Format {
  xenos::TextureFormat format;
  // Three bits for each channel, x lowest. 0 to 3 select an entry of the fields, 4 is the constant
  // 0 and 5 the constant 1.
  uint32_t swizzle;
  Fields fields;
  bool is_decoded_by_cpu = false;
  // The format that the model is given instead, for formats whose blocks are to read just like
  // another's.
  std::optional<xenos::TextureFormat> same_as;
};

// A format may stand here more than once. The block formats come back with swizzles under which
// they are decoded by the CPU, and that changes both the shapes tried and the tolerance.
const Format kFormats[] = {
    {k_8, MakeSwizzle(0, 0, 0, 5), kOneByte},
    {k_8_A, MakeSwizzle(0, 0, 0, 5), kOneByte},
    {k_8_8, MakeSwizzle(0, 0, 0, 1), kTwoBytes},
    {k_1_5_5_5, kZyxw, {{10, 5}, {5, 5}, {0, 5}, {15, 1}}},
    {k_5_6_5, MakeSwizzle(2, 1, 0, 5), {{11, 5}, {5, 6}, {0, 5}}},
    {k_4_4_4_4, kZyxw, {{8, 4}, {4, 4}, {0, 4}, {12, 4}}},
    {k_8_8_8_8, kXyzw, kFourBytes},
    {k_8_8_8_8_A, kZyxw, kFourBytes},
    {k_8_8_8_8_AS_16_16_16_16, MakeSwizzle(3, 4, 1, 5), kFourBytes},
    {k_16_FLOAT, MakeSwizzle(0, 5, 5, 5), {{0, 16}}},
    {k_16_16_FLOAT, MakeSwizzle(0, 1, 5, 5), {{0, 16}, {16, 16}}},
    {k_16_16_16_16_FLOAT, kXyzw, {{0, 16}, {16, 16}, {32, 16}, {48, 16}}},
    {k_DXT1, kXyzw, kFourBytes},
    {k_DXT2_3, kXyzw, kFourBytes},
    {k_DXT4_5, kXyzw, kFourBytes},
    {k_DXT1_AS_16_16_16_16, kXyzw, kFourBytes, false, k_DXT1},
    {k_DXT2_3_AS_16_16_16_16, kXyzw, kFourBytes, false, k_DXT2_3},
    {k_DXT4_5_AS_16_16_16_16, kXyzw, kFourBytes, false, k_DXT4_5},
    {k_DXT1, MakeSwizzle(1, 1, 1, 3), kFourBytes, true},
    {k_DXT2_3, MakeSwizzle(3, 3, 3, 0), kFourBytes, true},
    {k_DXT4_5, MakeSwizzle(3, 3, 3, 5), kFourBytes, true},
    {k_DXT3A, MakeSwizzle(0, 0, 0, 0), kOneByte, true},
    {k_DXT5A, MakeSwizzle(0, 0, 0, 0), kOneByte, true},
    {k_DXN, MakeSwizzle(0, 1, 1, 1), kTwoBytes, true},
};

float HalfToFloat(uint32_t half) {
  // A zero exponent has no implied leading bit and scales as exponent 1 does. 0x3C00 has exponent
  // 15 and mantissa 0, so 1024 * 2^-10 = 1, while 0x0001 is 1 * 2^-24.
  const int32_t exponent = half >> 10 & 31;
  const uint32_t mantissa = half & 1023;
  const float size = exponent == 31
                         ? (mantissa ? NAN : INFINITY)
                         : std::ldexp(mantissa + (exponent ? 1024 : 0), std::max(exponent, 1) - 25);
  return half >> 15 ? -size : size;
}

// Turns the model's bytes into what a shader should read. The texel's size is the sum of its
// fields' widths, so the fields have to cover all its bits, alpha too: 10 + 5 + 1 are the 16 of
// k_1_5_5_5.
std::vector<Color> ColorsOf(const Bytes& bytes, const Format& format) {
  uint32_t bits = 0;
  for (const Field field : format.fields) bits += field.width;
  std::vector<Color> colors;
  for (size_t i = 0; i < bytes.size(); i += bits / 8) {
    uint64_t texel = 0;
    std::memcpy(&texel, &bytes[i], bits / 8);
    Color& color = colors.emplace_back();
    for (uint32_t c = 0; c < 4; ++c) {
      const uint32_t selector = format.swizzle >> 3 * c & 7;
      if (selector >= 4) {
        // Selector 5 gives 1 and selector 4 gives 0. Neither may index the fields, which can be as
        // few as one.
        color[c] = selector == 5;
        continue;
      }
      const auto [first_bit, width] = format.fields[selector];
      const uint32_t largest = (1 << width) - 1;
      const uint32_t value = texel >> first_bit & largest;
      // Fields of 16 bits are taken as half floats and narrower ones as fractions of their largest
      // value: 31 of 31 is 1.
      color[c] = width == 16 ? HalfToFloat(value) : static_cast<float>(value) / largest;
    }
  }
  return colors;
}

// Goes by the length of the actual colours, so the expected ones may run on past them but must not
// be fewer.
testing::AssertionResult AreClose(std::span<const Color> actual, std::span<const Color> expected,
                                  float tolerance) {
  for (size_t i = 0; i < actual.size(); ++i) {
    for (size_t c = 0; c < 4; ++c) {
      const float a = actual[i][c];
      const float b = expected[i][c];
      // Equality is tested first because the difference of two equal infinities is NaN, which is
      // within no tolerance. Noise read as half floats does contain infinities and NaNs.
      if (a == b || std::abs(a - b) <= tolerance || (std::isnan(a) && std::isnan(b))) continue;
      return testing::AssertionFailure()
             << "texel " << i << ", channel " << c << ": " << a << " instead of " << b;
    }
  }
  return testing::AssertionSuccess();
}

// The driver's decoders of blocks round as they like, and it may read small fields as bytes. Ours
// differ from the model only in how they widen the ends of a block's colours.
float ToleranceOf(const Format& format) {
  const bool is_blocks = zub::graphics::GetTextureFormatTraits(format.format).block_width > 1;
  if (is_blocks && !format.is_decoded_by_cpu) return 3.0f / 255;
  // Among the blocks decoded by the CPU, those with four fields have colours and get one level of
  // 255. k_DXT5A, with one field, has to match almost exactly. Other formats get that level only
  // if their first field is narrower than a byte, as in k_5_6_5.
  const bool is_widened = is_blocks ? format.fields.size() == 4 : format.fields[0].width < 8;
  return is_widened / 255.0f + 1e-6f;
}

struct Shape {
  const char* name;
  Texture texture;
};

// Format, width, height, depth, dimension, tiled, packed mips, levels. Linear rows are as long as
// the guest pads them for every format.
const Shape kShapes[] = {
    {"TiledOverSeveralTiles", {{}, 134, 35, 1, k2D, true, false, 1}},
    {"TiledWithMips", {{}, 37, 22, 1, k2D, true, false, 3}},
    {"TallWithATail", {{}, 36, 70, 1, k2D, true, true, 4}},
    {"WideWithATail", {{}, 72, 20, 1, k2D, true, true, 3}},
    {"AllTail", {{}, 16, 10, 1, k2D, true, true, 2}},
    {"LinearWithATail", {{}, 1020, 33, 1, k2D, false, true, 4}},
    {"Line", {{}, 250, 1, 1, k1D, false, false, 1}},
    {"Cube", {{}, 18, 18, 1, kCube, true, false, 1}},
    {"TiledVolume", {{}, 34, 18, 6, k3D, true, false, 1}},
    {"LinearVolume", {{}, 250, 3, 3, k3D, false, false, 1}},
};

// GoogleTest finds this by its name and prints the shape with it in place of the raw bytes.
void PrintTo(const Shape& shape, std::ostream* out) { *out << shape.name; }

class DecodingTest : public TrackerTest, public testing::WithParamInterface<Shape> {
 protected:
  // Takes the texture by value, since format and swizzle are changed here. The tracker is asked
  // first, with the real format; the model then gets the format that it is to be read as.
  void Expect(const Format& format, Texture texture) {
    if (format.is_decoded_by_cpu && texture.dimension > k2D) return;  // only flat textures are
    texture.format = format.format;
    texture.swizzle = format.swizzle;
    IDirect3DBaseTexture9* const decoded = tracker.GetTexture(DescOf(texture), 0);
    ASSERT_TRUE(decoded);

    texture.format = format.same_as.value_or(format.format);
    // The model reads the same bytes that the test wrote to guest memory at the texture's base and
    // mips.
    const zub::test::TextureModel model{texture, base, mips, {}, true};
    const bool is_cube = texture.dimension == kCube;
    for (uint32_t level = 0; level < texture.levels; ++level) {
      for (uint32_t layer = 0; layer < (is_cube ? 6 : texture.depth); ++layer) {
        const std::vector<Color> actual = Sample(decoded, texture, {level, layer});
        const std::vector<Color> expected =
            ColorsOf(model.Level(level, is_cube ? layer : 0), format);
        // The model gives one face of a cube at a time, but all slices of a volume in one run.
        // Slice 2 of the 34 x 18 volume therefore starts at texel 2 * 612 = 1224.
        const size_t first = is_cube ? 0 : layer * actual.size();
        ASSERT_TRUE(AreClose(actual, std::span(expected).subspan(first), ToleranceOf(format)))
            << "level " << level << ", layer " << layer;
      }
    }
  }

  const Bytes base = Noise(1 << 20, 1);
  const Bytes mips = Noise(1 << 20, 2);
};

// One test for each shape. It writes the memory once and then asks for it in every format, so the
// descriptions differ while the address stays the same.
TEST_P(DecodingTest, EveryFormatReadsAsThroughTheBackEnd) {
  FLAGS(qx4_d3d9_guest_mips) = true;
  FLAGS(qx4_d3d9_packed_mip_offset) = true;
  Texture texture = GetParam().texture;
  Write(texture.base, base);
  Write(texture.mips, mips);
  // Each format meets every byte order in one of the shapes.
  uint32_t turn = std::ranges::find(kShapes, GetParam().name, &Shape::name) - kShapes;
  for (const Format& format : kFormats) {
    // The turn starts at the shape's index and goes up with each format. For the second shape it
    // starts at 1, so the third format gets 3 and the fourth wraps to 0.
    texture.endian = xenos::Endian{turn++ % 4};
    SCOPED_TRACE(fmt::format("{}, swizzle {:o}, endian {}",
                             zub::graphics::GetTextureFormatTraits(format.format).name,
                             format.swizzle, texture.endian));
    Expect(format, texture);
  }
}

// The names become part of the tests' names, so they must be unique and made of letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(, DecodingTest, testing::ValuesIn(kShapes),
                         [](const auto& shape) { return shape.param.name; });

// Keeps the table and the tracker's formats in step both ways: support for a new format needs a
// row above, and a row needs support. Repeated rows are why the count is compared with 0.
TEST(HostTextureFormatTest, TheFormatsAboveAreAllThatAreHandled) {
  for (uint32_t number = 0; number < 64; ++number) {
    const xenos::TextureFormat format{number};
    EXPECT_EQ(GetHostTextureFormat(format).supported(),
              std::ranges::count(kFormats, format, &Format::format) != 0)
        << number;
  }
}

// Sizes, pitches and origins that no guest would choose, too.
TEST(GuestLevelTest, BothUntilersAgreeAndStayInsideTheMeasuredSize) {
  const Bytes memory = Noise(1 << 20, 3);
  for (const xenos::TextureFormat format : {k_8, k_8_8, k_8_8_8_8, k_DXT1, k_DXT4_5}) {
    // 32 and 96 are less than the width of 139, so the texels of one row run past the pitch.
    for (const uint32_t pitch : {32, 96, 160}) {
      for (const uint32_t origin : {0, 1, 16}) {
        GuestLevel level = MeasureLevel({.format = format, .tiled = true}, 139, 70, pitch);
        level.origin = {origin, origin};
        Bytes rows[2];
        // The flag's value is also the index of the rows, so rows[0] comes from the plain untiler
        // and rows[1] from the fast one.
        for (const bool fast : {false, true}) {
          FLAGS(qx4_d3d9_fast_detile) = fast;
          rows[fast].resize(level.row_size() * level.blocks_y);
          CopyTextureRows({rows[fast].data(), level.row_size()}, memory.data(), level);
        }
        EXPECT_EQ(rows[0], rows[1]);
        // The highest offset that any block starts at must lie within the size, with the origin
        // already moved. At origin 16 this fails if size() leaves the origin out.
        uint32_t last = 0;
        for (uint32_t y = 0; y < level.blocks_y; ++y) {
          for (uint32_t x = 0; x < level.blocks_x; ++x) last = std::max(last, level.OffsetOf(x, y));
        }
        EXPECT_LT(last, level.size());
      }
    }
  }
}

TEST(GuestLevelTest, TiledVolumesStayInsideTheMeasuredSize) {
  for (const xenos::TextureFormat format : {k_8, k_8_8, k_8_8_8_8, k_DXT4_5}) {
    for (const uint32_t pitch : {32, 64, 96, 288}) {
      // 4 and 5 lie on either side of a step of four slices, and 9 starts a third group.
      for (const uint32_t depth : {1, 4, 5, 9}) {
        // 280 is wider than the first three pitches and a little narrower than 288.
        for (const uint32_t width : {pitch, 280u}) {
          const GuestLevel level =
              MeasureLevel({.format = format, .tiled = true}, width, 30, pitch);
          uint32_t last = 0;
          // Walks the blocks row by row, the remainder being x and the quotient y. Only the
          // volume's last slice is measured.
          for (uint32_t i = 0; i < level.blocks_x * level.blocks_y; ++i) {
            last = std::max<uint32_t>(last, texture_layout::TiledOffset3D(
                                                i % level.blocks_x, i / level.blocks_x, depth - 1,
                                                level.pitch, level.rows, level.block_size_log2()));
          }
          EXPECT_LT(last, VolumeSize(level, depth))
              << fmt::format("format {}, {} of {}, depth {}", format, width, pitch, depth);
        }
      }
    }
  }
}

}  // namespace
}  // namespace qx4::d3d9
