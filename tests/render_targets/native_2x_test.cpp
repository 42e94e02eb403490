// No software driver has two samples, so the executor shows which one the shaders take for which:
// the host's second is the upper one.

#include <gmock/gmock.h>

#include "generated_program.h"
#include "render_target/generated_shaders.h"
#include "shader_executor.h"

namespace zub::graphics::d3d12 {
namespace {

using enum xenos::MsaaSamples;

// Runs the transfer and the dump shader, generated for two native samples, over a texture whose
// texels hold their own sample, row and column. The value that comes out therefore tells which
// texel was read, and one lane per sample or row shows both halves of a pixel.
constexpr RenderTargetSettings kNative{.msaa_2x_native = true};
constexpr auto kWords = static_cast<uint32_t>(xenos::ColorTargetFormat::k_32_FLOAT);

// Each sample holds its index, its row and its column as hexadecimal digits.
shader_executor::Texture Numbered(uint32_t samples) {
  shader_executor::Texture texture{.width = 16, .height = 16, .layers = samples};
  // Texels go layer by layer, 256 to each, so 0x332 is sample 3, row 3, column 2.
  for (uint32_t i = 0; i < 16 * 16 * samples; ++i) texture.texels.push_back({i});
  return texture;
}

TEST(Native2x, ATransferFindsTheUpperAndTheLowerSample) {
  const TransferPipelineKey key{.destination_msaa = k2X,
                                .destination_format = kWords,
                                .source_msaa = k4X,
                                .source_format = kWords,
                                .mode = TransferMode::kColorCopy};
  shader_executor::Resources resources{
      .constants = {{0, {{std::bit_cast<uint32_t>(TransferAddress{1, 1})}}}},
      .textures = {{0, Numbered(4)}}};
  std::array<shader_executor::Lane, 2> samples;
  for (uint32_t i = 0; i < samples.size(); ++i) {
    samples[i].inputs[0][0] = {std::bit_cast<uint32_t>(5.5f), std::bit_cast<uint32_t>(3.5f)};
    samples[i].inputs[0][1] = {i};
  }
  shader_executor::Run(ProgramOf(GenerateTransferShader(key, kNative)), resources, samples);
  // Column 5 is the right half of column 2 in the 4X source. Of the samples there, 3 is the lower
  // and 1 the upper, so the host's first sample gets 3.
  EXPECT_EQ(samples[0].outputs[0][0], 0x332);
  EXPECT_EQ(samples[1].outputs[0][0], 0x132);
}

TEST(Native2x, ADumpPutsThemIntoTheirRows) {
  shader_executor::Resources resources{
      .constants = {{0, {{0}}}, {1, {{std::bit_cast<uint32_t>(DumpPitches{1, 1})}}}},
      .textures = {{0, Numbered(2)}},
      .typed_outputs = {{0, {.width = 320, .texels = std::vector<shader_executor::Vector>(320)}}}};
  std::array<shader_executor::Lane, 2> rows;
  for (uint32_t i = 0; i < rows.size(); ++i) {
    rows[i].specials[shader_executor::OperandType::kThreadId] = {1, 6 + i};
  }
  const DumpPipelineKey key{.msaa = k2X, .format = kWords};
  shader_executor::Run(ProgramOf(GenerateDumpShader(key, kNative)), resources, rows);
  // A row of 80 words is 20 texels of four, and word 5 is component 1 of texel 1. Sample row 6 is
  // the upper one of pixel row 3, the host's sample 1; row 7 is the lower, sample 0.
  EXPECT_EQ(resources.typed_outputs[0].texels[6 * 20 + 1][1], 0x135);
  EXPECT_EQ(resources.typed_outputs[0].texels[7 * 20 + 1][1], 0x035);
}

}  // namespace
}  // namespace zub::graphics::d3d12
