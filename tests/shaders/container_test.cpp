/*
 * Checks how the shader translator meets containers that are damaged or hold wrong programs. The
 * checksum is compared with known values first, since the translator refuses a container whose
 * checksum does not fit. The damage tests then start from a sound container and seal it again
 * after each change, so that the damage gets past the checksum. Wrong programs are assembled from
 * text and have to come back with an error message.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "platform/shader_container.h"
#include "shader/translator.h"
#include "shader_assembler.h"

namespace {

using platform::shader::Translate;

// The size has to be at least 32, as eight words are copied in. The rest stays zero.
std::vector<uint8_t> HeaderOf(uint32_t size) {
  std::vector<uint8_t> container(size);
  const uint32_t header[] = {0x43425844, 0, 0, 0, 0, 1, size, 0};
  std::memcpy(container.data(), header, sizeof header);
  return container;
}

TEST(ShaderContainer, ChecksumTakesOneOrTwoBlocksForItsEnd) {
  // The first 20 bytes are not hashed, so 12 and 60 bytes remain. Behind 12 a block of 64 has room
  // for the padding and the length; behind 60 it has not.
  EXPECT_EQ(platform::ShaderContainerChecksum(HeaderOf(32)),
            (std::array<uint32_t, 4>{0x4C0786FE, 0xE9C22F40, 0xA34F0F0E, 0xC05B06BF}));
  EXPECT_EQ(platform::ShaderContainerChecksum(HeaderOf(80)),
            (std::array<uint32_t, 4>{0xC5154619, 0xDB72F140, 0x73910FB4, 0x364B1D22}));
}

TEST(ShaderContainer, DamageIsRefused) {
  const std::vector<uint8_t> sound = shader_assembler::Assemble(
      "ps", "dcl_output o0.xyzw\ndcl_temps 1\nmov r0, l(1, 2, 3, 4)\nmov o0, r0\nret\n");
  ASSERT_EQ(Translate(sound).error, "");

  std::vector<uint8_t> unsealed = sound;
  unsealed.back() ^= 1;
  EXPECT_EQ(Translate(unsealed).error, "the container's checksum is wrong");
  EXPECT_NE(Translate(std::span(sound).first(30)).error, "");
  EXPECT_NE(Translate(std::span(sound).first(sound.size() - 4)).error, "");
  EXPECT_NE(Translate({}).error, "");

  // Whatever a word becomes, there is an answer.
  for (size_t word = 6; word < sound.size() / 4; ++word) {
    for (uint32_t value : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu, 0x80000000u}) {
      std::vector<uint8_t> damaged = sound;
      std::memcpy(damaged.data() + 4 * word, &value, sizeof value);
      shader_assembler::Seal(damaged);
      Translate(damaged);
    }
  }
}

TEST(ShaderContainer, WrongProgramsAreRefused) {
  constexpr const char* kPrograms[] = {
      "mov r0, l(0)\nret",                              // no such temporary
      "dcl_temps 1\nmov r0, cb0[0]\nret",               // no such buffer
      "dcl_temps 1\nif_nz r0.x\nret",                   // never closed
      "dcl_temps 1\nendif\nret",                        // never opened
      "dcl_temps 1\nloop\nif_nz r0.x\nendloop\nendif",  // crossed
      "dcl_temps 1\ncontinue\nret",
      "dcl_temps 1\nswitch r0.x\nmov r0.x, l(1)\nendswitch\nret",  // code before the first label
      "dcl_temps 1\nswitch l(1)\ncase r0.x\nbreak\nendswitch\nret",
      "dcl_temps 1\nswitch r0.x\ncase l(1)\nbreak\ncase l(1)\nbreak\nendswitch\nret",
      "dcl_output o0.xyzw\nret",  // to no stage
      "dcl_temps 5000\nret",
      "dcl_temps 9\nmov r8, l(0)\ndcl_temps 1\nret",
      "mov v0, l(0)\nret",
      "dcl_uav_typed u0 buffer uint ordered\nret",  // only pixels have an order
      "dcl_uav_typed u0[0:*] 2d float\nret",
      "dcl_resource_raw t0[0:3]\nret",
  };
  for (const char* program : kPrograms) {
    EXPECT_NE(Translate(shader_assembler::Assemble("cs", program)).error, "") << program;
  }
  EXPECT_NE(
      Translate(shader_assembler::Assemble("ps", "dcl_input_sgv v0.x uint vertex_id\nret")).error,
      "");
  std::string deep = "dcl_temps 1\n";
  // Ten thousand open conditions must end in an error and not exhaust the stack.
  for (int i = 0; i < 10'000; ++i) deep += "if_nz r0.x\n";
  EXPECT_NE(Translate(shader_assembler::Assemble("cs", deep)).error, "");
}

}  // namespace
