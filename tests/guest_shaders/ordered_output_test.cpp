// The output merger in the pixel shader, against one in plain C++.

#include <cmath>

#include "shader_test.h"
#include "zub/graphics/number_formats.h"

namespace guest_shaders {
namespace {

using enum xenos::ColorTargetFormat;
using xenos::ColorTargetFormat;
using Packed = std::array<uint32_t, 2>;

// A tile is 80 by 16 samples of 32 bits.
constexpr uint32_t kTileWords = 1280;
// In both halves the source factor is 1, the destination factor 0 and the operation a sum, so the
// source passes through Blend unchanged.
constexpr uint32_t kNoBlending = 0x00010001;
constexpr const char* kColor = "exece\n max oC0, c0, c0";

// How the bits of a field stand for a number, apart from how many bits it has.
enum class Numbers { kUnorm, kGamma, k7e3, kFixed, kHalf, kFloat };

// The widths go from the lowest bit up. The range holds the lower limits of colour and alpha and
// then the upper ones, hence the index component / 3, which is 1 for alpha alone.
struct Format {
  ColorTargetFormat name;
  Numbers numbers;
  std::vector<uint32_t> widths;
  Float4 range;

  // Gamma and the small floats apply to the colours only; alpha beside them is a plain fraction.
  Numbers NumbersOf(uint32_t component) const {
    const bool has_plain_alpha = numbers == Numbers::kGamma || numbers == Numbers::k7e3;
    return component == 3 && has_plain_alpha ? Numbers::kUnorm : numbers;
  }
  float Clamp(float value, uint32_t component) const {
    // fmin and fmax return the other operand when one is NaN. A range of NaN therefore sets no
    // limit, and a NaN value becomes the lower limit.
    return std::fmin(std::fmax(value, range[component / 3]), range[2 + component / 3]);
  }
  // Blending limits its inputs and products for fixed-point targets only. Floating-point ones stay
  // unlimited until Encode packs the result.
  float ClampIfFixed(float value, uint32_t component) const {
    const Numbers kind = NumbersOf(component);
    const bool is_fixed =
        kind == Numbers::kUnorm || kind == Numbers::kGamma || kind == Numbers::kFixed;
    return is_fixed ? Clamp(value, component) : value;
  }
};

const Format kFormats[] = {
    {k_8_8_8_8, Numbers::kUnorm, {8, 8, 8, 8}, {0, 0, 1, 1}},
    {k_8_8_8_8_GAMMA, Numbers::kGamma, {8, 8, 8, 8}, {0, 0, 1, 1}},
    {k_2_10_10_10, Numbers::kUnorm, {10, 10, 10, 2}, {0, 0, 1, 1}},
    {k_2_10_10_10_AS_10_10_10_10, Numbers::kUnorm, {10, 10, 10, 2}, {0, 0, 1, 1}},
    {k_2_10_10_10_FLOAT, Numbers::k7e3, {10, 10, 10, 2}, {0, 0, 31.875f, 1}},
    {k_2_10_10_10_FLOAT_AS_16_16_16_16, Numbers::k7e3, {10, 10, 10, 2}, {0, 0, 31.875f, 1}},
    {k_16_16, Numbers::kFixed, {16, 16}, {-32, -32, 32, 32}},
    {k_16_16_16_16, Numbers::kFixed, {16, 16, 16, 16}, {-32, -32, 32, 32}},
    {k_16_16_FLOAT, Numbers::kHalf, {16, 16}, {-65504, -65504, 65504, 65504}},
    {k_16_16_16_16_FLOAT, Numbers::kHalf, {16, 16, 16, 16}, {-65504, -65504, 65504, 65504}},
    {k_32_FLOAT, Numbers::kFloat, {32}, {kNan, kNan, kNan, kNan}},
    {k_32_32_FLOAT, Numbers::kFloat, {32, 32}, {kNan, kNan, kNan, kNan}},
};

// Expects a value that is already within the format's range, as Encode passes it.
uint32_t EncodeField(Numbers numbers, uint32_t width, float value) {
  switch (numbers) {
    case Numbers::kGamma:
      value = xenos::EncodePwlGamma(value);
      [[fallthrough]];
    case Numbers::kUnorm:
      // Halves round away from zero: 0.5 in 8 bits is 127.5 and becomes 128.
      return std::lround(value * ((1 << width) - 1));
    // Searches for the largest code that does not exceed the value, and then goes one further if
    // the value is nearer to the next code, or halfway and the code is odd. Ties thus end on an
    // even code, and 1023 is never passed.
    case Numbers::k7e3: {
      uint32_t code = 0;
      while (code < 1023 && xenos::Decode7e3(code + 1) <= value) ++code;
      const float middle = (xenos::Decode7e3(code) + xenos::Decode7e3(code + 1)) / 2;
      return code + (code < 1023 && (value > middle || (value == middle && code % 2)));
    }
    case Numbers::kFixed:
      // The cast keeps a negative number in two's complement: -32 becomes -32767, stored as
      // 0x8001.
      return static_cast<uint16_t>(std::lround(value * (32767.0f / 32)));
    case Numbers::kHalf:
      return std::bit_cast<uint16_t>(_Float16(value));
    default:
      return std::bit_cast<uint32_t>(value);
  }
}

float DecodeField(Numbers numbers, uint32_t width, uint32_t field) {
  switch (numbers) {
    case Numbers::kGamma:
      return xenos::DecodePwlGamma(field * (1.0f / 255));
    case Numbers::kUnorm:
      return field * (1.0f / ((1 << width) - 1));
    case Numbers::k7e3:
      return xenos::Decode7e3(field);
    case Numbers::kFixed:
      // The cast to a signed type brings back the sign that the packed field carries in its top
      // bit.
      return static_cast<int16_t>(field) * (32.0f / 32767);
    case Numbers::kHalf:
      return std::bit_cast<_Float16>(static_cast<uint16_t>(field));
    default:
      return std::bit_cast<float>(field);
  }
}

Packed Encode(const Format& format, const Float4& color) {
  uint64_t bits = 0;
  // Goes from the last component to the first, so that the first ends up in the lowest bits. A
  // format of 32 bits leaves the second word zero.
  for (uint32_t i = format.widths.size(); i-- > 0;) {
    bits = bits << format.widths[i] |
           EncodeField(format.NumbersOf(i), format.widths[i], format.Clamp(color[i], i));
  }
  return std::bit_cast<Packed>(bits);
}

Float4 Decode(const Format& format, Packed packed) {
  // Components that the format lacks read as 0, and alpha as 1, which matters for blend factors
  // that use the destination's alpha.
  Float4 color{0, 0, 0, 1};
  auto bits = std::bit_cast<uint64_t>(packed);
  for (uint32_t i = 0; i < format.widths.size(); bits >>= format.widths[i++]) {
    color[i] =
        DecodeField(format.NumbersOf(i), format.widths[i], bits & ((1ull << format.widths[i]) - 1));
  }
  return color;
}

// The low half of the control word is for the colours and the high half for alpha. In each, bits 0
// to 4 are the source factor, 5 to 7 the operation and 8 to 12 the destination factor.
Float4 Blend(const Format& format, uint32_t control, Float4 source, const Float4& dest,
             const Float4& constant) {
  for (uint32_t i = 0; i < 4; ++i) source[i] = format.ClampIfFixed(source[i], i);
  Float4 result;
  for (uint32_t i = 0; i < 4; ++i) {
    const auto term = [&](float value, uint32_t code) {
      // Code 1 gives 1, and codes that match none of the cases below stay 0.
      float factor = code == 1;
      // The saturating factor: the source's alpha, limited to the room left above the
      // destination's. For alpha itself it is 1.
      if (code == 16) factor = i == 3 ? 1 : std::min(source[3], 1 - dest[3]);
      if (code >= 4 && code < 16) {
        // Codes 4 to 15 come in fours for source, destination and constant. Bit 1 selects alpha
        // instead of the same component, and bit 0 takes the difference from 1: 7 is one minus the
        // source's alpha, 8 the destination's colour.
        factor = (code < 8 ? source : code < 12 ? dest : constant)[code & 2 ? 3 : i];
        if (code & 1) factor = 1 - factor;
      }
      return format.ClampIfFixed(value * format.ClampIfFixed(factor, i), i);
    };
    const uint32_t half = control >> i / 3 * 16;
    const float s = term(source[i], half & 31);
    const float d = term(dest[i], half >> 8 & 31);
    // The minimum and maximum ignore the factors. There are five operations, so the field must
    // stay below 5.
    const float by_operation[] = {s + d, s - d, std::min(source[i], dest[i]),
                                  std::max(source[i], dest[i]), d - s};
    result[i] = by_operation[half >> 5 & 7];
  }
  return result;
}

// Runs pixel shaders in the executor on an EDRAM of plain words. By default, it has one tile of
// colour followed by one of depth. Tests set up the format and the depth test, shade one pixel,
// and look at which words have changed.
class OrderedOutput : public testing::Test {
 protected:
  OrderedOutput() {
    state_.edram.assign(2 * kTileWords, 0);
    state_.system.yv_edram_32bpp_tile_pitch_dwords_scaled = kTileWords;
    state_.system.yv_edram_depth_base_dwords_scaled = kTileWords;
    SetFormat(kFormats[0]);
  }

  static GuestShader Translate(const char* text, Configuration configuration = {}) {
    configuration.rov_edram = true;
    return GuestShader::Pixel(text, GuestShader::PixelKey(), configuration);
  }

  // Also turns blending off, so a test that blends has to set its factors after this call.
  void SetFormat(const Format& format, uint32_t target = 0) {
    state_.system.yv_edram_rt_format_flags[target] = GetEdramFormatFlags(format.name);
    state_.system.yv_edram_rt_clamp[target] = format.range;
    state_.system.yv_edram_rt_blend_factors_ops[target] = kNoBlending;
  }

  // Starts again from the plain flags, so whatever was set in them before, other than through this
  // call's arguments, is lost.
  void SetDepthTest(xenos::CompareFunction function, uint32_t flags = kSysFlagRovDepthWrite) {
    state_.system.yv_flags = PlainSystemConstants().yv_flags | kSysFlagRovDepthStencil | flags |
                             static_cast<uint32_t>(function) << kSysFlagRovDepthFunctionShift;
  }

  struct Pixel {
    uint32_t x = 0, y = 0;
    uint32_t coverage = 1;  // of the host's samples
    float depth = 0, slope_x = 0, slope_y = 0;
    bool front = true;
  };

  // The rest of its quad is not covered.
  std::array<Lane, 4> Place(const GuestShader& shader, const Pixel& pixel) {
    std::array<Lane, 4> quad = MakeQuad(shader, pixel.x, pixel.y);
    for (uint32_t i = 0; i < 4; ++i) {
      // The lanes lie side by side and then below, so the slopes reach the shader as differences
      // within the quad, even though only the first lane is covered.
      quad[i].inputs[0][0][2] =
          std::bit_cast<uint32_t>(pixel.depth + i % 2 * pixel.slope_x + i / 2 * pixel.slope_y);
      quad[i].inputs[0][1][0] = pixel.front ? UINT32_MAX : 0;
      quad[i].specials[OperandType::kInputCoverage][0] = i ? 0 : pixel.coverage;
    }
    return quad;
  }

  void Shade(const GuestShader& shader, const Pixel& pixel) {
    std::array<Lane, 4> quad = Place(shader, pixel);
    shader.Run(state_, quad);
  }

  // Of pixel (0, 0).
  uint32_t& DepthWord() { return state_.edram[kTileWords + 40]; }

  // Clears what it finds, so that each call reports the writes since the last one. A zero that was
  // written goes unnoticed, which is why the tests write other values.
  std::map<uint32_t, uint32_t> TakeWritten() {
    std::map<uint32_t, uint32_t> written;
    for (uint32_t i = 0; i < state_.edram.size(); ++i) {
      if (state_.edram[i]) written[i] = std::exchange(state_.edram[i], 0);
    }
    return written;
  }

  DrawState state_;
};

// Compares complete sets of addresses, so a stray write fails as surely as a missing one. The
// tiles are shared out without overlap: 32-bit colour in 0 to 3, depth in 4 to 7, and 64-bit
// colour from 8 on.
TEST_F(OrderedOutput, SamplesLieInTiles) {
  constexpr uint32_t kPitchTiles = 2;
  SetDepthTest(xenos::CompareFunction::kAlways);
  SetFormat(kFormats[7], 2);
  state_.floats[0] = {1, 1, 1, 1};
  const Packed wide = Encode(kFormats[7], state_.floats[0]);

  for (const uint32_t scale : {1, 2}) {
    const Configuration configuration{.scale = {scale, scale}};
    const GuestShader colors =
        Translate("exece\n max oC0, c0, c0\n max oC2, c0, c0", configuration);
    const GuestShader no_colors = Translate("exece", configuration);
    const uint32_t width = 80 * scale, height = 16 * scale, tile = width * height;
    state_.edram.assign(17 * tile, 0);
    state_.system.yv_edram_32bpp_tile_pitch_dwords_scaled = kPitchTiles * tile;
    // The bases are past the end, which wraps.
    state_.system.yv_edram_depth_base_dwords_scaled = (2048 + 4) * tile;
    state_.system.yv_edram_rt_base_dwords_scaled = {2048 * tile, 0, 8 * tile};

    // Pairs each of the host's samples with the guest's: with two samples, the lower one is the
    // host's last, and with four, the second is to the right and the third below.
    const struct {
      std::array<uint32_t, 2> log2;
      uint32_t host_coverage;
      uint32_t right, down;  // the guest's sample
    } kSamples[] = {{{0, 0}, 1, 0, 0},
                    {{0, 1}, 0b1000, 0, 1},
                    {{1, 1}, 0b0010, 1, 0},
                    {{1, 1}, 0b0100, 0, 1},
                    {{1, 1}, 0b1000, 1, 1}};
    for (const auto& [log2, coverage, right, down] : kSamples) {
      for (const auto& [pixel_x, pixel_y] : {std::pair{3u, 2u}, {27u, 9u}, {75u, 15u}}) {
        const uint32_t x = (pixel_x * scale << log2[0]) + right;
        const uint32_t y = (pixel_y * scale << log2[1]) + down;
        const auto address = [&](uint32_t base, uint32_t word_x, uint32_t pitch) {
          return (base + y / height * pitch + word_x / width) * tile + y % height * width +
                 word_x % width;
        };
        // Depth has the left and right halves of each tile exchanged: x = 55 goes to (55 + 40) %
        // 80 = 15.
        const uint32_t depth = address(4, x / width * width + (x + width / 2) % width, kPitchTiles);
        // Samples of 64 bits take two words side by side and twice as many tiles in a row.
        const uint32_t low = address(8, 2 * x, 2 * kPitchTiles);
        state_.system.yv_sample_count_log2 = log2;
        const Pixel pixel{pixel_x * scale, pixel_y * scale, coverage, 1};
        using Words = std::map<uint32_t, uint32_t>;
        Shade(colors, pixel);
        // Depth 1 fills the upper 24 bits, and the stencil below stays 0.
        ASSERT_EQ(TakeWritten(), (Words{{address(0, x, kPitchTiles), 0xFFFFFFFF},
                                        {depth, 0xFFFFFF00},
                                        {low, wide[0]},
                                        {low + 1, wide[1]}}));
        Shade(no_colors, pixel);
        ASSERT_EQ(TakeWritten(), (Words{{depth, 0xFFFFFF00}}));
      }
    }
  }
}

TEST_F(OrderedOutput, ColoursArePackedBlendedAndMasked) {
  const GuestShader shader = Translate(kColor);
  std::mt19937 random = MakeRandom();
  const auto color = [&] {
    Float4 value;
    for (float& component : value) {
      // Half of the values lie in 0 to 1, in steps of 1/256, and the others in -40 to 40, in
      // quarters, beyond the range of several formats.
      component = random() % 2 ? random() % 257 / 256.0f : random() % 321 / 4.0f - 40;
    }
    return value;
  };
  const auto factor = [&] { return static_cast<uint32_t>(random() % 18); };
  state_.edram.resize(2);
  // The bias halves what the shader exports; its constants are doubled below to make up for that.
  state_.system.yv_color_exp_bias[0] = 0.5f;

  for (const Format& format : kFormats) {
    SetFormat(format);
    const uint32_t words = Is64Bpp(format.name) ? 2 : 1;
    for (int i = 0; i < 60; ++i) {
      uint32_t control = 0;
      for (const uint32_t half : {0, 16}) {
        control |= (factor() | random() % 5 << 5 | factor() << 8) << half;
      }
      if (i % 4 == 0) control = kNoBlending;
      // Every third draw keeps the low half of the first word and, in 64 bits, the high half of
      // the second, without regard to where the fields end.
      const Packed keep = i % 3 ? Packed{} : Packed{0x0000FFFF, words == 2 ? 0xFFFF0000 : 0};
      const Packed stored = Encode(format, color());
      const Float4 source = color();

      for (uint32_t c = 0; c < 4; ++c) state_.floats[0][c] = 2 * source[c];
      state_.system.yv_edram_blend_constant = color();
      state_.system.yv_edram_rt_blend_factors_ops[0] = control;
      state_.system.yv_edram_rt_keep_mask[0] = keep;
      state_.edram = {stored[0], stored[1]};
      Shade(shader, {});

      Packed expected = Encode(format, control == kNoBlending
                                           ? source
                                           : Blend(format, control, source, Decode(format, stored),
                                                   state_.system.yv_edram_blend_constant));
      // Kept bits come from the old contents, after blending and packing.
      for (const int w : {0, 1}) expected[w] = (expected[w] & ~keep[w]) | (stored[w] & keep[w]);
      // As numbers, because a zero may have either sign.
      ASSERT_EQ(Decode(format, {state_.edram[0], state_.edram[1]}), Decode(format, expected))
          << "format " << int(format.name) << ", control " << std::hex << control;
      // A target of 32 bits must not touch the word beside it.
      ASSERT_TRUE(words == 2 || state_.edram[1] == 0);
    }
  }
}

// 40 is above the largest value, 31.875, and -3 below the smallest, 0. Both have to stop at the
// limit, whether they arrive directly or through the minimum or maximum with a stored 2.
TEST_F(OrderedOutput, SmallFloatsDoNotWrapAround) {
  constexpr uint32_t kMin = 0x00410041, kMax = 0x00610061;
  const Format& format = kFormats[4];
  const GuestShader shader = Translate(kColor);
  SetFormat(format);
  state_.floats[0] = {40, -3, -0.0f, 1};
  const std::pair<uint32_t, Float4> kCases[] = {
      {kNoBlending, {31.875f, 0, 0, 1}}, {kMin, {2, 0, 0, 1}}, {kMax, {31.875f, 2, 2, 1}}};
  for (const auto& [control, color] : kCases) {
    state_.system.yv_edram_rt_blend_factors_ops[0] = control;
    state_.edram[0] = Encode(format, {2, 2, 2, 1})[0];
    Shade(shader, {});
    EXPECT_EQ(Decode(format, {state_.edram[0]}), color) << control;
  }
}

// Recomputes the test in plain steps for random settings and demands the same depth, stencil and
// colour. The three shaders take turns and must agree, wherever in the shader the test is made.
TEST_F(OrderedOutput, DepthAndStencil) {
  // Early, late, and late with the shader's own depth.
  const GuestShader shaders[] = {Translate(kColor),
                                 Translate("exece\n max oC0, c0, c0\n max eM0, c0, c0"),
                                 Translate("exece\n max oC0, c0, c0\n max oDepth.x, c1, c1")};
  std::mt19937 random = MakeRandom();
  const auto pick = [&](auto... values) {
    return std::array{values...}[random() % sizeof...(values)];
  };
  const auto passes = [](uint32_t function, uint32_t a, uint32_t b) {
    // The function is a set of accepted outcomes: bit 0 for less, bit 1 for equal, bit 2 for
    // greater. 3, for instance, is less or equal, and 0 never passes.
    return function >> (a < b ? 0 : a == b ? 1 : 2) & 1;
  };
  state_.floats[0] = {1, 1, 1, 1};

  for (int i = 0; i < 600; ++i) {
    // Few distinct depths and stencil values are picked below, so that equality comes up often.
    const uint32_t function = random() % 8;
    const uint32_t flags = random() & (kSysFlagRovDepthWrite | kSysFlagRovStencilTest |
                                       kSysFlagRovDepthStencilEarlyWrite | kSysFlagDepthFloat24);
    SetDepthTest(xenos::CompareFunction{function}, flags);
    for (SystemConstants::Stencil& stencil : state_.system.yv_edram_stencil) {
      stencil = {pick(0u, 5u, 255u), pick(0xFFu, 0x03u), pick(0xFFu, 0xF0u),
                 uint32_t(random() % 4096)};
    }
    // Compares depths as they are stored, because values that differ before rounding may be equal
    // after it.
    const auto to_stored = [&](float depth) -> uint32_t {
      return flags & kSysFlagDepthFloat24 ? xenos::Encode20e4(depth, true)
                                          : std::nearbyint(depth * 0xFFFFFF);
    };
    const Pixel pixel{.depth = pick(1e-6f, 0.3f, 1.0f), .front = pick(true, false)};
    const uint32_t old_depth = to_stored(pick(1e-6f, 0.3f, 1.0f));
    const uint32_t old = pick(0u, 5u, 255u);

    const auto [reference, read_mask, write_mask, operations] =
        state_.system.yv_edram_stencil[!pixel.front];
    const bool has_stencil = flags & kSysFlagRovStencilTest;
    const bool depth_passes = passes(function, to_stored(pixel.depth), old_depth);
    const bool stencil_passes =
        !has_stencil || passes(operations & 7, reference & read_mask, old & read_mask);
    // The wrapping operations may leave eight bits here, such as 255 + 1 or 0 - 1; the write mask
    // brings them back to 0 and 255.
    const uint32_t by_operation[] = {
        old, 0, reference, std::min(old + 1, 255u), old ? old - 1 : 0, ~old, old + 1, old - 1};
    // The operations hold three bits each: the comparison, then what to do when the stencil fails,
    // when both pass, and when only the depth fails. Without a stencil test, 0 keeps the old
    // value.
    const uint32_t operation = has_stencil ? operations >> (!stencil_passes ? 3
                                                            : depth_passes  ? 6
                                                                            : 9) &
                                                 7
                                           : 0;
    const bool survives = depth_passes && stencil_passes;
    const uint32_t depth =
        survives && flags & kSysFlagRovDepthWrite ? to_stored(pixel.depth) : old_depth;

    // The third shader exports this as its own depth, so the same expectation fits all three.
    state_.floats[1][0] = pixel.depth;
    state_.edram[0] = 0;
    DepthWord() = old_depth << 8 | old;
    Shade(shaders[i % 3], pixel);
    ASSERT_EQ(DepthWord(),
              depth << 8 | (by_operation[operation] & write_mask) | (old & ~write_mask))
        << i;
    // The colour is written only if both tests pass, although the stencil may change when they
    // fail.
    ASSERT_EQ(state_.edram[0], survives ? 0xFFFFFFFF : 0) << i;
  }
}

TEST_F(OrderedOutput, EachSampleHasItsOwnDepthWithThePolygonOffset) {
  SetDepthTest(xenos::CompareFunction::kAlways);
  // The front face gets an offset by slope, the back face a constant one. In 256ths, half of the
  // steeper slope, 32, adds 16 to the centre's 128, which gives the 144 of the first case; the
  // back face gets -32 and so 96.
  state_.system.yv_edram_poly_offset_front = {0.5f, 0};
  state_.system.yv_edram_poly_offset_back = {0, -0.125f};
  const GuestShader early = Translate("exece");
  platform::shader::Container container;
  platform::shader::Program depth_only;
  // Kept until the end of the test together with the container read from it. This is the shader
  // for draws without one of their own, and it has to give the same depths as a guest shader that
  // does nothing.
  const std::vector<uint8_t> binary =
      DxbcShaderTranslator({.rov_edram = true}).BuildEmptyPixelShader();
  ASSERT_EQ(ReadContainer(binary, container), "");
  ASSERT_EQ(ReadProgram(container.code, depth_only), "");

  const auto depths = [&] {
    std::vector<float> values;
    for (const auto& [address, word] : TakeWritten()) {
      // Removes the stencil and turns 24 bits of depth into 256ths.
      values.push_back(std::round((word >> 8) / 65536.0f));
    }
    return values;
  };
  // In 256ths: 128 in the centre, 8 more a pixel to the right, 32 less a pixel down.
  const struct {
    std::array<uint32_t, 2> samples_log2;
    uint32_t coverage;
    bool front;
    std::vector<float> depths;  // row by row
  } kCases[] = {{{0, 0}, 0b0001, true, {144}},
                {{0, 1}, 0b1001, false, {107, 85}},
                {{1, 1}, 0b1111, true, {155, 151, 137, 133}}};
  for (const auto& [samples_log2, coverage, front, expected] : kCases) {
    state_.system.yv_sample_count_log2 = samples_log2;
    const Pixel pixel{0, 0, coverage, 0.5f, 1.0f / 32, -1.0f / 8, front};
    Shade(early, pixel);
    EXPECT_EQ(depths(), expected);
    std::array<Lane, 4> quad = Place(early, pixel);
    RunProgram(depth_only, state_, quad);
    EXPECT_EQ(depths(), expected);
  }
}

// An early depth write must still wait for whatever can discard the pixel later on.
TEST_F(OrderedOutput, WhatDiesAfterAnEarlyTestLeavesNoTrace) {
  const auto written = [&](const char* text, uint32_t coverage = 1) {
    Shade(Translate(text), {.coverage = coverage, .depth = 1});
    std::vector<uint32_t> addresses;
    for (const auto& [address, word] : TakeWritten()) addresses.push_back(address);
    return addresses;
  };
  using testing::ElementsAre;
  constexpr uint32_t kDepth = kTileWords + 40;
  state_.floats[0] = {1, 1, 1, 0.5f};

  SetDepthTest(xenos::CompareFunction::kAlways,
               kSysFlagRovDepthWrite | kSysFlagRovDepthStencilEarlyWrite);
  // c0.x is 1, so comparing it with 0 for equality kills nothing, while the next case, greater
  // than 0, kills the pixel and its depth with it.
  EXPECT_THAT(written("exece\n max oC0, c0, c0\n kills_eq r0._, c0.x"), ElementsAre(0, kDepth));
  EXPECT_THAT(written("exece\n max oC0, c0, c0\n kills_gt r0._, c0.x"), ElementsAre());
  // The path that exports the colour is not taken. The colour stays as it was, but the pixel is
  // alive and writes its depth.
  EXPECT_THAT(written("cexece b0\n max oC0, c0, c0"), ElementsAre(kDepth));

  SetDepthTest(xenos::CompareFunction::kAlways);
  state_.system.yv_sample_count_log2 = {1, 1};
  state_.system.yv_alpha_to_mask = 0x100;
  // An alpha of 0.5 leaves two of the four samples, the one to the right, a word further on, and
  // the one below, 80 words on. Depth follows the same choice.
  EXPECT_THAT(written(kColor, 0b1111), ElementsAre(1, 80, kDepth + 1, kDepth + 80));
  state_.system.yv_edram_rt_keep_mask[0] = {UINT32_MAX, UINT32_MAX};
  // With every bit of the colour kept nothing is written to it, yet its alpha still decides which
  // samples write depth.
  EXPECT_THAT(written(kColor, 0b1111), ElementsAre(kDepth + 1, kDepth + 80));
  // A comparison function of 0 accepts no alpha, so depth goes unwritten as well.
  state_.system.yv_flags &= ~(7u << kSysFlagAlphaTestFunctionShift);
  EXPECT_THAT(written(kColor, 0b1111), ElementsAre());
}

// Draws on the device and runs the same quads in the executor, both from the same random contents,
// and expects identical words over the whole EDRAM.
TEST_F(OrderedOutput, TheDeviceDoesAsTheExecutor) {
  test_device::TestDevice gpu;
  if (!gpu.Options().ROVsSupported) GTEST_SKIP() << "the driver has no interlock of pixels";
  constexpr uint32_t kWidth = 48, kHeight = 4;
  const GuestShader vertex = FullScreenVertexShader();
  const GuestShader shader = Translate(kColor);
  std::mt19937 random = MakeRandom();
  SetDepthTest(xenos::CompareFunction::kLess, kSysFlagRovDepthWrite | kSysFlagRovStencilTest);
  // In octal each digit is one field of the operations, from the right: pass if the reference is
  // greater, on stencil failure count up to the limit, on success invert, and on depth failure
  // count up and wrap.
  state_.system.yv_edram_stencil.fill({0x80, 0xFF, 0xFF, 06534});
  // The format with 64 bits needs two tiles for its colour, so depth moves to the third.
  state_.system.yv_edram_depth_base_dwords_scaled = 2 * kTileWords;
  state_.system.yv_edram_poly_offset_front = state_.system.yv_edram_poly_offset_back = {0, 0.5f};
  state_.floats[0] = {0.25f, 0.5f, 1, 0.25f};

  for (const Format& format : {kFormats[0], kFormats[4], kFormats[7]}) {
    SetFormat(format);
    // The colours are source times its alpha plus destination, and alpha is a plain sum, so the
    // result depends on what was stored.
    state_.system.yv_edram_rt_blend_factors_ops[0] = 0x01010106;
    state_.edram.resize(3 * kTileWords);
    for (uint32_t& word : state_.edram) word = random();
    // The draw comes first, since the executor changes the contents that it starts from.
    const std::vector<uint32_t> drawn =
        DeviceDraw(gpu, {vertex, shader, kWidth, kHeight, 3, false, DXGI_FORMAT_UNKNOWN}, state_)
            .Run()
            .ReadEdram();
    for (uint32_t i = 0; i < kWidth * kHeight / 4; ++i) {
      // Walks the quads row by row: with 24 quads in a row, number 24 is at (0, 2).
      std::array<Lane, 4> quad = MakeQuad(shader, i * 2 % kWidth, i * 2 / kWidth * 2);
      shader.Run(state_, quad);
    }
    // Compares as a boolean, so that a difference names the format and does not print 3840 words.
    EXPECT_TRUE(drawn == state_.edram) << int(format.name);
  }
}

}  // namespace
}  // namespace guest_shaders
