/*
 * Feeds small hand-written SPIR-V modules to the translator and checks what it reports about them.
 * Adopt fills a semantic, a vector length and a struct member into a text module, assembles it and
 * passes the words on as bytes. The tests then read the inputs and bindings of the result, or see
 * how it answers a module that makes no sense.
 */
#include <gtest/gtest.h>

#include <spirv-tools/libspirv.hpp>

#include "shader/translator.h"

namespace {

using platform::shader::Shader;

// A vertex shader that reads one input and one constant buffer.
Shader Adopt(const std::string& semantic, const std::string& vector, const std::string& block) {
  const std::string text =
      "OpCapability Shader\nOpMemoryModel Logical GLSL450\n"
      "OpEntryPoint Vertex %main \"main\" %input %buffer\nOpDecorate %input Location 3\n"
      "OpDecorateString %input UserSemantic \"" +
      semantic +
      "\"\nOpDecorate %buffer Binding 2\nOpMemberDecorate %block 0 Offset 16\n"
      "%float = OpTypeFloat 32\n%vector = OpTypeVector %float " +
      vector + "\n%block = OpTypeStruct " + block +
      "\n%input_pointer = OpTypePointer Input %vector\n%input = OpVariable %input_pointer Input\n"
      "%buffer_pointer = OpTypePointer Uniform %block\n"
      "%buffer = OpVariable %buffer_pointer Uniform\n";
  std::vector<uint32_t> words;
  EXPECT_TRUE(spvtools::SpirvTools(SPV_ENV_VULKAN_1_3).Assemble(text, &words)) << text;
  return platform::shader::Translate(
      {reinterpret_cast<const uint8_t*>(words.data()), words.size() * sizeof words[0]});
}

TEST(SpirvModule, TellsWhatItExchanges) {
  const Shader shader = Adopt("TEXCOORD12", "3", "%vector");
  ASSERT_EQ(shader.error, "");
  ASSERT_EQ(shader.inputs.size(), 1u);
  EXPECT_EQ(shader.inputs[0].semantic, "TEXCOORD");
  EXPECT_EQ(shader.inputs[0].semantic_index, 12u);
  EXPECT_EQ(shader.inputs[0].register_index, 3u);
  EXPECT_EQ(shader.inputs[0].mask, 0x7);
  ASSERT_EQ(shader.bindings.size(), 1u);
  EXPECT_EQ(shader.bindings[0].register_index, 2u);
  // The only member starts at offset 16 and holds three floats, so the block ends at 16 + 3 * 4 =
  // 28 bytes.
  EXPECT_EQ(shader.bindings[0].size, 28u);
}

TEST(SpirvModule, DamageIsAnswered) {
  // The index is too large even for 64 bits, so it has to end in an error and not in a wrapped
  // number.
  EXPECT_NE(Adopt("TEXCOORD99999999999999999999", "3", "%vector").error, "");
  EXPECT_NE(Adopt("TEXCOORD", "40", "%vector").error, "");
  EXPECT_EQ(Adopt("TEXCOORD", "3", "%block").bindings.size(), 1u);  // a type inside itself
}

}  // namespace
