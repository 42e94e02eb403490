/*
 * Turns shader assembly into the forms the tests compare: the assembled container for the device,
 * the translator's result, and the decoded program for the executor. The SPIR-V is validated on
 * the way. Failures are recorded without stopping, so the caller gets a result even then.
 */
#include "translated.h"

#include <gtest/gtest.h>

#include <spirv-tools/libspirv.hpp>

#include "shader/container.h"
#include "shader_assembler.h"

Translated TranslateText(std::string_view profile, std::string_view text) {
  std::vector<uint8_t> bytes = shader_assembler::Assemble(profile, text);
  Translated result{.shader = platform::shader::Translate(bytes)};
  EXPECT_EQ(result.shader.error, "") << text;

  platform::shader::Container container;
  EXPECT_EQ(ReadContainer(bytes, container), "");
  EXPECT_EQ(ReadProgram(container.code, result.program), "");
  // The bytes are given away only after translation and decoding have read them.
  result.container = std::move(bytes);

  std::string complaint;
  spvtools::SpirvTools tools(SPV_ENV_VULKAN_1_3);
  tools.SetMessageConsumer(
      [&](spv_message_level_t, const char*, const spv_position_t& position, const char* message) {
        complaint += std::to_string(position.index) + ": " + message + "\n";
      });
  if (!tools.Validate(result.shader.spirv)) {
    std::string listing;
    tools.Disassemble(result.shader.spirv, &listing);
    ADD_FAILURE() << complaint << text << "\n" << listing;
  }
  return result;
}
