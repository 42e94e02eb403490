/*
 * Runs guest shaders that export to memory and compares the words they leave with an encoder
 * written out here bit by bit. SetStream puts the stream constant in c0 and the index in c1.x and
 * fills the memory with a marker, so it comes before each run whose result is read. A run then
 * changes the memory in the shared draw state, where Written finds the words that no longer hold
 * the marker, while Expected builds the complete memory for comparison. The exported values, c10
 * and up, are set by the tests themselves. Some cases are drawn on the device as well, which
 * starts from the same state.
 */
#include <cmath>

#include "shader_test.h"

namespace guest_shaders {
namespace {

using enum xenos::TextureFormat;
using Stream = xenos::MemExportStreamConstant;

// The stream starts some words into the memory, so a write in front of it shows up too.
constexpr uint32_t kStreamWord = 8;
constexpr uint32_t kUntouched = 0xCDCDCDCD;

// Five elements, from the index in c1.x on.
constexpr const char* kExportFive = R"(
  alloc export = 5
  exece
    max r0, c1, c1
    mad eA, r0.x, c2, c0
    max eM0, c10, c10
    max eM1, c11, c11
    max eM2, c12, c12
    max eM3, c13, c13
    max eM4, c14, c14)";

// Formats that share one layout. The widths go from the lowest bit up, so k_1_5_5_5 has its single
// bit last. No widths means that nothing may be written.
struct Format {
  std::vector<xenos::TextureFormat> names;
  std::vector<uint32_t> widths;
  bool is_float = false;
};

const Format kFormats[] = {
    {{k_8, k_8_A, k_8_B}, {8}},
    {{k_1_5_5_5}, {5, 5, 5, 1}},
    {{k_5_6_5}, {5, 6, 5}},
    {{k_6_5_5}, {5, 5, 6}},
    {{k_8_8_8_8, k_8_8_8_8_A, k_8_8_8_8_AS_16_16_16_16}, {8, 8, 8, 8}},
    {{k_2_10_10_10, k_2_10_10_10_AS_16_16_16_16}, {10, 10, 10, 2}},
    {{k_8_8}, {8, 8}},
    {{k_4_4_4_4}, {4, 4, 4, 4}},
    {{k_10_11_11, k_10_11_11_AS_16_16_16_16}, {11, 11, 10}},
    {{k_11_11_10, k_11_11_10_AS_16_16_16_16}, {10, 11, 11}},
    {{k_16}, {16}},
    {{k_16_16}, {16, 16}},
    {{k_16_16_16_16}, {16, 16, 16, 16}},
    {{k_16_FLOAT}, {16}, true},
    {{k_16_16_FLOAT}, {16, 16}, true},
    {{k_16_16_16_16_FLOAT}, {16, 16, 16, 16}, true},
    {{k_32_FLOAT}, {32}, true},
    {{k_32_32_FLOAT}, {32, 32}, true},
    {{k_32_32_32_32_FLOAT}, {32, 32, 32, 32}, true},
    {{k_32_32_32_32, k_DXT1}, {}},
};

// The result may have bits above the field, which Expected leaves out. For example, -0.25 as a
// signed normalised number of 8 bits is -0.25 * 127 = -31.75, rounded to -32, whose low byte is
// 0xE0.
uint32_t Encode(float value, uint32_t width, bool is_float, const Stream& stream) {
  if (is_float) {
    return width == 32 ? std::bit_cast<uint32_t>(value) : std::bit_cast<uint16_t>(_Float16(value));
  }
  if (std::isnan(value)) return 0;
  // Signed fields lose a bit to the sign: 8 bits reach 127 instead of 255. A signed field of one
  // bit would reach 0, so normalised values are scaled by at least 1 below.
  const float largest = (1 << (width - stream.is_signed)) - 1;
  const float number =
      stream.is_integer
          ? std::clamp(value, stream.is_signed ? -largest - 1 : 0, largest)
          : std::clamp(value, stream.is_signed ? -1.0f : 0, 1.0f) * std::max(largest, 1.0f);
  return std::lround(number);
}

class MemoryExport : public DeviceTest {
 protected:
  MemoryExport() {
    state_.system.yv_flags |= kSysFlagSharedMemoryIsUav;
    // The shaders compute eA as index * c2 + c0, so this adds the index to the second component of
    // the stream constant and leaves the others as they are.
    state_.floats[2] = {0, 1, 0, 0};
  }

  void SetStream(Stream stream, float index) {
    stream.base_words = kStreamWord;
    stream.address_mark = Stream::kAddressMark;
    stream.index_mark = stream.count_mark = Stream::kIntegerMark;
    stream.format_mark = Stream::kFormatMark;
    state_.floats[0] = std::bit_cast<Float4>(stream);
    state_.floats[1][0] = index;
    state_.memory.assign(64, kUntouched);
  }

  // Bit by bit, and then the bytes of the whole stream in their order.
  std::vector<uint32_t> Expected(const Format& format, const Stream& stream, uint32_t index) {
    // Indexed by the byte order and applied to a byte's position by exclusive or: 3 sends byte 0
    // to 3 and byte 5 to 6, which reverses each group of four.
    constexpr uint32_t kFlips[] = {0, 1, 3, 2, 7, 15};
    std::vector<uint32_t> memory(64, kUntouched);
    auto* bytes = reinterpret_cast<uint8_t*>(&memory[kStreamWord]);
    // Elements are packed without gaps: index 3 with 16 bits an element starts at bit 48, which is
    // byte 6.
    uint32_t bit = index * std::reduce(format.widths.begin(), format.widths.end());
    // Elements from the count on are dropped one by one: with a count of 6 and index 3, the first
    // three of the five are written.
    for (uint32_t i = 0; i < 5 && index + i < stream.element_count; ++i) {
      Float4 value = state_.floats[10 + i];
      if (stream.swap_red_blue) std::swap(value[0], value[2]);
      for (size_t c = 0; c < format.widths.size(); ++c) {
        const uint32_t field = Encode(value[c], format.widths[c], format.is_float, stream);
        for (uint32_t b = 0; b < format.widths[c]; ++b, ++bit) {
          uint8_t& byte = bytes[bit / 8 ^ kFlips[static_cast<uint32_t>(stream.endian)]];
          byte = (byte & ~(1 << bit % 8)) | (field >> b & 1) << bit % 8;
        }
      }
    }
    return memory;
  }

  // Positions are relative to the start of the stream. A word that happens to be given the
  // marker's value would be missed.
  std::vector<uint32_t> Written() {
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < state_.memory.size(); ++i) {
      if (state_.memory[i] != kUntouched) words.push_back(i - kStreamWord);
    }
    return words;
  }
};

TEST_F(MemoryExport, EveryFormatInEveryByteOrder) {
  const GuestShader shader = GuestShader::Vertex(kExportFive);
  const GuestShader pixel = GuestShader::Pixel("exece");
  state_.floats[10] = {1, 0.5f, 0, -0.25f};
  state_.floats[11] = {-1, 0.25f, 2.5f, 0.75f};
  state_.floats[12] = {-2.5f, 40000, -40000, 1};
  state_.floats[13] = {0.125f, -0.5f, 17, -7};
  uint32_t count = 0;
  for (const Format& format : kFormats) {
    // NaN goes to the fixed-point formats alone, where it has one defined result, 0.
    state_.floats[14] = {format.is_float ? 3 : kNan, -kInfinity, kInfinity, 0.375f};
    // The 24 variants are six byte orders times signed or not times integer or not; the remaining
    // fields vary with other periods.
    for (uint32_t variant = 0; variant < 24; ++variant) {
      const Stream stream{.endian = xenos::Endian128{variant / 4},
                          .format = format.names[variant % format.names.size()],
                          .is_signed = variant & 1,
                          .is_integer = variant >> 1 & 1,
                          .swap_red_blue = variant % 5 == 4,
                          .element_count = variant % 7 ? 100u : 6};
      SCOPED_TRACE(testing::Message()
                   << "format " << int(stream.format) << ", variant " << variant);
      SetStream(stream, 3);
      const std::vector<uint32_t> expected = Expected(format, stream, 3);
      // Ten of the 480 cases are drawn as well. That has to happen before RunVertex, which writes
      // to the memory that the draw starts from.
      if (++count % 47 == 0) {
        ASSERT_EQ(DeviceDraw(gpu_, {shader, pixel, 1, 1}, state_).Run().ReadMemory(), expected);
      }
      shader.RunVertex(state_);
      ASSERT_EQ(state_.memory, expected);
    }
  }
}

TEST_F(MemoryExport, NothingIsWrittenWithoutAValidAddress) {
  const GuestShader shader = GuestShader::Vertex(kExportFive);
  const Stream stream{.format = k_32_FLOAT, .element_count = 3};
  // The first index decides for the whole export: with -1, the second element would fall on index
  // 0, yet nothing may be written. Index 3 is the first one past the count.
  for (const float index : {3.0f, -1.0f, 1e7f, kNan}) {
    SetStream(stream, index);
    shader.RunVertex(state_);
    EXPECT_THAT(Written(), testing::IsEmpty()) << index;
  }
  SetStream(stream, 2);
  // Index 2 is in range, but the first component no longer carries the address mark.
  state_.floats[0][0] = 1;
  shader.RunVertex(state_);
  EXPECT_THAT(Written(), testing::IsEmpty());

  SetStream(stream, 2);
  state_.system.yv_flags &= ~kSysFlagSharedMemoryIsUav;
  shader.RunVertex(state_);
  EXPECT_THAT(Written(), testing::IsEmpty());
}

TEST_F(MemoryExport, EachAllocWritesWhatThePathTakenHasExported) {
  const GuestShader shader = GuestShader::Vertex(R"(
    alloc export = 3
    exec
      mad eA, r0.x, c2, c0
      max eM0, c10, c10
      kills_eq r0._, r0.x
    cexec b0
      max eM1, c10, c10
    cexec b1
      max eM2, c10, c10
    alloc export = 2
    exece
      max r0, c1, c1
      mad eA, r0.x, c2, c0
      max eM1, c10, c10)");
  // b0 is false and b1 true, so eM1 is skipped and eM2 exported. The first alloc thus writes words
  // 0 and 2 even though the vertex is killed, and the second, at index 10, writes only eM1, to
  // word 11.
  state_.flow.bools[0] = 0b10;
  state_.floats[10] = {1, 1, 1, 1};
  SetStream(Stream{.format = k_8_8_8_8, .element_count = 100}, 10);
  shader.RunVertex(state_);
  EXPECT_THAT(Written(), testing::ElementsAre(0, 2, 11));
  EXPECT_EQ(state_.memory[kStreamWord], 0xFFFFFFFF);
}

TEST_F(MemoryExport, AGuestPixelExportsOnceEvenIfItIsKilled) {
  // The index is r0.x.
  const char* text = R"(
    alloc export = 2
    exece
      mad eA, r0.x, c2, c0
      max eM0, c10, c10
      kills_gt r0._, r0.y
      max eM1, c10, c10)";
  const auto run = [&](ShaderModificationBits key, const Configuration& configuration, bool kills) {
    const GuestShader shader = GuestShader::Pixel(text, key, configuration);
    SetStream(Stream{.format = k_32_FLOAT, .element_count = 100}, 0);
    std::array<Lane, 4> quad = MakeQuad(shader, 2, 4);
    // Each lane has its own index, 0, 10, 20 or 30, and its own sample number. The lowest sample
    // covered is 2.
    for (uint32_t i = 0; i < 4; ++i) {
      quad[i].inputs[0][0] = Words({10.0f * i, kills ? 1.0f : 0});
      quad[i].inputs[0][2][1] = i;  // the sample
      quad[i].specials[OperandType::kInputCoverage][0] = 0b1100;
    }
    shader.Run(state_, quad);
    return Written();
  };
  ShaderModificationBits key = GuestShader::PixelKey(1);
  // eM0 is exported before the kill and eM1 after it, so each pixel writes its first word only.
  EXPECT_THAT(run(key, {}, true), testing::ElementsAre(0, 10, 20, 30));
  // One host pixel exports for each guest pixel. At a scale of 2 by 3, the quad at (2, 4) lies in
  // guest pixel (1, 1), whose middle is host pixel (3, 4), the second lane.
  EXPECT_THAT(run(key, {.scale = {2, 3}}, false), testing::ElementsAre(10, 11));
  // This mode runs the shader for each sample, so only the lane with the lowest covered sample, 2,
  // may export.
  key.pixel.depth_stencil_mode = DepthStencilMode::kFloat24Rounding;
  EXPECT_THAT(run(key, {}, false), testing::ElementsAre(20, 21));

  // On the device: two pixels with the indices 0 and 10, of which the second is killed.
  SetStream(Stream{.format = k_32_FLOAT, .element_count = 100}, 0);
  // With pixel centres at 0.25 and 0.75 of the width, -5 + 20x gives the indices 0 and 10, and -1
  // + 2x gives -0.5 and 0.5, of which the second kills.
  state_.floats[252] = {-5, -1};
  state_.floats[253] = {20, 2};
  const GuestShader vertex = FullScreenVertexShader();
  const GuestShader pixel = GuestShader::Pixel(text, GuestShader::PixelKey(1));
  state_.memory = DeviceDraw(gpu_, {vertex, pixel, 2, 1}, state_).Run().ReadMemory();
  EXPECT_THAT(Written(), testing::ElementsAre(0, 1, 10));
}

}  // namespace
}  // namespace guest_shaders
