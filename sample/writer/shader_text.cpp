/*
 * Reads a shader's source, assembles it into microcode words, and takes the values of constant 255
 * from a comment in the same text.
 */
#include "writer/shader_text.h"

#include <cstdio>
#include <string>

#include "microcode_assembler/microcode_assembler.h"
#include "writer/files.h"

namespace sample::writer {

ShaderText ShaderText::Assemble(const std::filesystem::path& path) {
  const Bytes bytes = ReadFile(path);
  const std::string text(bytes.begin(), bytes.end());
  ShaderText shader;
  try {
    shader.words = microcode::Assemble(text);
  } catch (const microcode::Error& error) {
    throw std::runtime_error(path.string() + ", " + error.what());
  }
  // Only the first such comment counts. Without one, literal stays empty. Another constant's name
  // stops sscanf before its first number.
  if (const size_t at = text.find("// def "); at != text.npos) {
    float x, y, z, w;
    if (std::sscanf(&text[at], "// def c255 = %f, %f, %f, %f", &x, &y, &z, &w) != 4) {
      throw std::runtime_error(path.string() + ": only c255 can be defined, by four numbers");
    }
    shader.literal = {x, y, z, w};
  }
  return shader;
}

}  // namespace sample::writer
