/*
 * Assembles a small pixel shader into a container and examines it from two sides. The device's own
 * reader must accept it, and a walk along the stored offsets must arrive at the chunks, names and
 * bindings that were described. The checksum and the packing of clip and cull distances are tested
 * apart from it.
 */
#include "zub/graphics/dxbc/container.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "shader/container.h"
#include "shader/program.h"
#include "zub/graphics/dxbc/code_writer.h"

namespace zub::graphics {
namespace {

using namespace dxbc;
using testing::ElementsAre;
using testing::FieldsAre;

// A place in a container.
struct Bytes {
  // Offsets are in bytes, as the container stores them, and must be multiples of 4 here and in
  // From.
  uint32_t Word(uint32_t offset) const { return words[offset / 4]; }
  std::string Text(uint32_t offset) const { return reinterpret_cast<const char*>(words) + offset; }
  Bytes From(uint32_t offset) const { return {words + offset / 4}; }

  // Not owned: the vector must outlive the places that point into it.
  const uint32_t* words;
};

std::vector<uint32_t> TexturedPixelShader() {
  DxbcShaderParts shader;
  shader.resources.types = {{"dword", ComponentType::kUint, 1},
                            {"float4", ComponentType::kFloat, 4, 6}};
  shader.resources.constant_buffers = {{"planes_buffer", 3, 96, {{"planes", 0, 96, 1}}},
                                       {"flags_buffer", 0, 16, {{"flags", 4, 4, 0, false}}}};
  shader.resources.bindings = {{"images", BindingType::kTexture, Range::Unbounded(0, 2),
                                ResourceDimension::kTexture3D, ReturnType::kFloat, 4}};
  shader.outputs = {{.semantic = "SV_Target", .register_number = 0}};
  shader.feature_flags = 0;
  // Declarations and instructions go to separate vectors, but both writers count into the same
  // statistics.
  DxbcCodeWriter declare(shader.declarations, shader.statistics);
  declare.EmitDclConstantBuffer(Range::Single(0, 3), 6);
  declare.EmitDclOutput(Output(0));
  DxbcCodeWriter a(shader.instructions, shader.statistics);
  a.EmitMov(Output(0), Constant(0, 3, 5));
  a.EmitRet();
  // The vector arrives too long and full of ones. The later comparison of its size with the end of
  // the last chunk shows that the old contents do not linger behind the container.
  std::vector<uint32_t> container(1000, 1);
  AssembleDxbcContainer(shader, container);
  return container;
}

TEST(DxbcContainer, TheDeviceReadsIt) {
  const std::vector<uint32_t> words = TexturedPixelShader();
  platform::shader::Container container;
  // Both readers return the reason of a refusal, so an empty string is success.
  ASSERT_EQ(
      ReadContainer({reinterpret_cast<const uint8_t*>(words.data()), words.size() * 4}, container),
      "");
  platform::shader::Program program;
  ASSERT_EQ(ReadProgram(container.code, program), "");
  // `mov` and `ret`; the declarations are not among them.
  EXPECT_EQ(program.instructions.size(), 2);
  EXPECT_EQ(container.outputs.size(), 1);
}

TEST(DxbcContainer, OffsetsLeadToWhatWasDescribed) {
  const std::vector<uint32_t> words = TexturedPixelShader();
  const Bytes container{words.data()};
  std::vector<std::string> chunks;
  // The header has 32 bytes, and its last word counts the chunks. One offset per chunk follows, so
  // with six the first chunk starts at 56. A chunk is a tag, a size and its data, and must begin
  // where the one before ended.
  uint32_t end = 32 + 4 * container.Word(28);
  for (uint32_t i = 0; i < container.Word(28); ++i) {
    ASSERT_EQ(container.Word(32 + 4 * i), end);
    chunks.push_back(container.Text(end).substr(0, 4));
    end += 8 + container.Word(end + 4);
  }
  // SFI0 is present although the feature flags are 0.
  EXPECT_THAT(chunks, ElementsAre("RDEF", "ISGN", "OSGN", "SHEX", "SFI0", "STAT"));
  EXPECT_EQ(end, words.size() * 4);

  // Offsets inside the chunk count from its data, which lies behind the 8 bytes of tag and size.
  const Bytes rdef = container.From(container.Word(32) + 8);
  EXPECT_EQ(rdef.Word(16), 0xFFFF0501);
  // With its closing zero this text takes 7 bytes, so the next one begins at the following
  // multiple of 4, which is 68.
  EXPECT_EQ(rdef.Text(60), "Yarvik");
  EXPECT_EQ(rdef.Text(68), "dword");
  const Bytes buffer = rdef.From(rdef.Word(4));
  EXPECT_EQ(rdef.Text(buffer.Word(0)), "planes_buffer");
  const Bytes variable = rdef.From(buffer.Word(8));
  EXPECT_EQ(rdef.Text(variable.Word(0)), "planes");
  EXPECT_EQ(rdef.Text(rdef.From(variable.Word(16)).Word(32)), "float4");
  // The texture and the two constant buffers, with the texture first.
  ASSERT_EQ(rdef.Word(8), 3);
  const Bytes binding = rdef.From(rdef.Word(12));
  EXPECT_EQ(rdef.Text(binding.Word(0)), "images");
  // These words follow the name. The unbounded range is written as a count of 0, between the first
  // register 0 and the flags 12, and the 2 behind them is its space.
  EXPECT_THAT(std::span(binding.words + 1, 9), ElementsAre(2, 5, 8, UINT32_MAX, 0, 0, 12, 2, 0));
}

TEST(DxbcContainer, ChecksumsOfOneAndOfTwoLastBlocks) {
  uint32_t container[20] = {0x43425844, 1, 2, 3, 4, 1, 32};
  uint32_t checksum[4];
  // The checksum leaves out the first 20 bytes. Of 32 bytes 12 remain, and the length fits into
  // the same block of 64. Of 80 bytes 60 remain, which leaves too little room and needs a second
  // block.
  CalculateDxbcChecksum(container, 32, checksum);
  EXPECT_THAT(checksum, ElementsAre(0x4C0786FE, 0xE9C22F40, 0xA34F0F0E, 0xC05B06BF));
  container[6] = 80;
  CalculateDxbcChecksum(container, 80, checksum);
  EXPECT_THAT(checksum, ElementsAre(0xC5154619, 0xDB72F140, 0x73910FB4, 0x364B1D22));
}

TEST(DxbcContainer, CullDistancesFollowClipDistancesInTheSameRegister) {
  const auto element = [](SystemValue value, uint32_t index, uint32_t number, uint32_t mask) {
    return FieldsAre(testing::_, index, value, ComponentType::kFloat, number, mask, mask);
  };
  // Six clip distances from register 3 on fill it and take xy of register 4. The cull distance
  // goes on at z, mask 4, while its index starts again at 0.
  EXPECT_THAT(DistanceElements(3, 6, 1),
              ElementsAre(element(SystemValue::kClipDistance, 0, 3, 0xF),
                          element(SystemValue::kClipDistance, 1, 4, 0x3),
                          element(SystemValue::kCullDistance, 0, 4, 0x4)));
}

}  // namespace
}  // namespace zub::graphics
