// Packs the twins into the source file of the Direct3D 9 renderer's shader cache.
//
//   pack_model3_shaders <source file> <folder of the shaders> <folder of the twins>
//
// A twin has the name of its shader. Those of the clear have none: the renderer clears by itself.

#include <fmt/format.h>

#include <sstream>

#include "microcode_assembler/microcode_assembler.h"
#include "shader_cache_packer/shader_cache_packer.h"
#include "writer/files.h"
#include "writer/shader_text.h"

namespace {

namespace fs = std::filesystem;
using namespace sample::writer;

// A line "#include <name>" stands for the file of that name beside it.
std::string ReadTwin(const fs::path& path) {
  constexpr std::string_view kInclude = "#include ";
  const Bytes bytes = ReadFile(path);
  std::istringstream lines(std::string(bytes.begin(), bytes.end()));
  std::string text;
  for (std::string line; std::getline(lines, line);) {
    text += line.starts_with(kInclude) ? ReadTwin(path.parent_path() / line.substr(kInclude.size()))
                                       : line + "\n";
  }
  return text;
}

std::string Pack(const fs::path& shaders, const fs::path& twins) {
  std::vector<shader_cache_packer::Twin> all;
  for (const fs::directory_entry& shader : fs::directory_iterator(shaders)) {
    const fs::path twin = twins / shader.path().filename();
    all.push_back({twin.string(), microcode::GuestBytes(ShaderText::Assemble(shader).words),
                   fs::exists(twin) ? ReadTwin(twin) : ""});
  }
  return shader_cache_packer::Pack(all).Source();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    fmt::print(stderr, "usage: {} <source file> <folder of the shaders> <folder of the twins>\n",
               argv[0]);
    return 2;
  }
  try {
    const std::string source = Pack(argv[2], argv[3]);
    WriteFile(argv[1], Bytes(source.begin(), source.end()));
  } catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
  }
}
