// Packs the twins into the source file of a cache of precompiled shaders.
//
//   pack_precompiled_shaders <source file> <folder of the shaders>

#include <fmt/format.h>
#include <xxhash.h>
#include <zstd.h>

#include <map>

#include "microcode_assembler/microcode_assembler.h"
#include "precompiled_shaders/twin.h"
#include "writer/files.h"
#include "writer/shader_text.h"

namespace sample::precompiled {
namespace {

using writer::Bytes;

// This goes through fmt, so doubled braces come out single. The three places take, in order, the
// compressed bytes, the index rows and the size before compression.
constexpr char kSource[] = R"(// Written by pack_precompiled_shaders.
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"

namespace {{
constexpr uint8_t kCompressed[] = {{{}}};
constexpr zub::graphics::d3d12::NativeDxilIndexEntry kIndex[] = {{
{}}};
const zub::graphics::d3d12::PrecompiledShaderCacheRegistrar registrar({{kCompressed, {}, kIndex}});
}}  // namespace
)";

// The frame starts at zstd's worst-case size and is cut to what was written. Errors come back in
// the same number as the size, so the check must precede the resize.
Bytes Compress(const Bytes& bytes) {
  Bytes frame(ZSTD_compressBound(bytes.size()));
  const size_t size =
      ZSTD_compress(frame.data(), frame.size(), bytes.data(), bytes.size(), ZSTD_CLEVEL_DEFAULT);
  if (ZSTD_isError(size)) throw std::runtime_error(ZSTD_getErrorName(size));
  frame.resize(size);
  return frame;
}

std::string Pack(const std::filesystem::path& shaders) {
  // Ordered by hash, so the index rows ascend whatever order the twins come in. Shaders with
  // identical code share a key, and the later twin replaces the earlier.
  std::map<uint64_t, std::vector<uint32_t>> containers;
  for (const TwinOfFile& twin : WriteTwins()) {
    const Bytes code =
        microcode::GuestBytes(writer::ShaderText::Assemble(shaders / twin.file).words);
    containers[XXH3_64bits(code.data(), code.size())] = twin.container;
  }
  Bytes all;
  std::string index;
  // Offsets count in the joined, uncompressed bytes: containers of 400 and 600 bytes get offsets 0
  // and 400, and the total is 1000. The row must therefore be written before its bytes are added.
  for (const auto& [hash, words] : containers) {
    const size_t size = words.size() * sizeof(uint32_t);
    const auto* const first = reinterpret_cast<const uint8_t*>(words.data());
    index += fmt::format("    {{{:#018x}, {}, {}}},\n", hash, all.size(), size);
    all.insert(all.end(), first, first + size);
  }
  return fmt::format(kSource, fmt::join(Compress(all), ","), index, all.size());
}

}  // namespace
}  // namespace sample::precompiled

int main(int argc, char** argv) {
  if (argc != 3) {
    fmt::print(stderr, "usage: {} <source file> <folder of the shaders>\n", argv[0]);
    return 2;
  }
  // The source file is written only once packing has succeeded, so a failure in Pack leaves it
  // untouched.
  try {
    const std::string source = sample::precompiled::Pack(argv[2]);
    sample::writer::WriteFile(argv[1], sample::writer::Bytes(source.begin(), source.end()));
  } catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
  }
}
