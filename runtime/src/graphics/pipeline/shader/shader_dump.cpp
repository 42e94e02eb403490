// Shaders and their translations as files, for whoever debugs them.

#include <fmt/format.h>

#include <cstdio>
#include <utility>

#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {
namespace {

using std::filesystem::path;

const char* Extension(xenos::ShaderType type) {
  return type == xenos::ShaderType::kVertex ? "vert" : "frag";
}

// Every shader asks again for a folder that cannot be had.
constexpr size_t kMostReportedFolders = 16;

// Throws where the folder cannot be had.
path PrepareFolder(const path& folder) {
  // With an empty folder the base stays empty, so base / name is the bare file name and the dump
  // lands in the current directory.
  if (folder.empty()) return folder;
  const path absolute = std::filesystem::absolute(folder);
  // A folder that already exists is no error here; a failure throws filesystem_error, which both
  // Dump methods catch.
  std::filesystem::create_directories(absolute);
  return absolute;
}

// A dump that cannot be written is no reason to complain.
template <class Contents>
void WriteFile(const path& name, const Contents& contents) {
  // Binary mode, for the text dumps too, keeps newlines as they are on every host.
  FILE* file = filesystem::OpenStdioFile(name, "wb");
  if (!file) return;
  // The element size comes from the container, so strings and arrays of words share this code.
  // Empty contents skip the write, as data() may then be null, but still leave an empty file
  // behind.
  if (!contents.empty()) std::fwrite(contents.data(), sizeof contents[0], contents.size(), file);
  std::fclose(file);
}

// Microcode does not say what an attribute is for: this guesses it from its place and format.
class UsageGuesser {
 public:
  struct Usage {
    const char* name;
    uint32_t index = 0;
  };

  // The answer depends on the calls before it, so call this exactly once per attribute, in fetch
  // order. Formats k_32_32_32_FLOAT, k_2_10_10_10, k_8_8_8_8 and k_16_16_FLOAT in turn give
  // Position, Normal, Color 0 and TexCoord 0.
  Usage Next(xenos::TextureFormat format) {
    using enum xenos::TextureFormat;
    constexpr const char* kVectors[] = {"Normal", "Tangent", "Binormal"};
    // Reads the flag and clears it in one step: the first attribute is the position whatever its
    // format.
    if (std::exchange(is_first_, false)) return {"Position"};
    if (format == k_8_8_8_8) return {"Color", colors_++};
    const bool is_vector = format == k_2_10_10_10 || format == k_10_11_11 || format == k_11_11_10;
    // Each vector name is given out once, with index 0. A fourth packed vector finds the list used
    // up and falls through to TexCoord.
    if (is_vector && vectors_ < std::size(kVectors)) return {kVectors[vectors_++]};
    return {"TexCoord", coordinates_++};
  }

 private:
  bool is_first_ = true;
  uint32_t colors_ = 0;
  uint32_t vectors_ = 0;
  uint32_t coordinates_ = 0;
};

std::string DescribeVertexFetches(const Shader& shader) {
  std::string text = fmt::format(
      "# QX4 Quorvyn raw vertex fetch metadata v1\n"
      "shader_hash {:016X}\n"
      "# vfetch address usage usage_index fetch_constant binding_index offset_words stride_words "
      "format used_mask result_register signed integer rounded mini\n",
      shader.ucode_data_hash());
  // One guesser serves all bindings, so usage indices count across the whole shader and do not
  // restart with each vertex buffer.
  UsageGuesser usages;
  for (const Shader::VertexBinding& binding : shader.vertex_bindings()) {
    for (const auto& [address, fetch] : binding.attributes) {
      const UsageGuesser::Usage usage = usages.Next(fetch.format);
      // The arguments follow the order of the "# vfetch" heading above; change both together. A
      // bool under {:d} prints as 0 or 1.
      text += fmt::format("vfetch {} {} {} {} {} {} {} {} {} {} {:d} {:d} {:d} {:d}\n", address,
                          usage.name, usage.index, binding.fetch_constant, binding.binding_index,
                          fetch.offset_words, binding.stride_words, fetch.format,
                          fetch.result.GetUsedResultChannels(), fetch.result.storage_index,
                          fetch.is_signed, fetch.is_integer, fetch.is_index_rounded,
                          fetch.is_mini_fetch);
    }
  }
  return text;
}

}  // namespace

// Returns empty paths if the folder cannot be had. Otherwise the paths are those tried, since
// WriteFile does not report a failure.
Shader::DumpPaths Shader::DumpUcode(const path& folder) const {
  path base;
  try {
    base = PrepareFolder(folder);
  } catch (const std::filesystem::filesystem_error& error) {
    // Static, so that all shaders share one record and a bad folder is logged once instead of once
    // per shader.
    static OncePerKey reported(kMostReportedFolders);
    if (reported.Take(hash_value(folder))) {
      ZUB_ERROR(Gpu, "dump_shaders path '{}' is unusable ({}); skipping shader dump",
                filesystem::PathToUtf8(folder), error.what());
    }
    return {};
  }

  // Hash 0x1A2B of a vertex shader gives shader_0000000000001A2B.ucode.bin.vert for the microcode
  // and shader_0000000000001A2B.ucode.vert for the text.
  const std::string stem = fmt::format("shader_{:016X}.ucode", ucode_data_hash_);
  const path binary = base / fmt::format("{}.bin.{}", stem, Extension(type_));
  WriteFile(binary, ucode_data_);
  // The vertex bindings and the disassembly need the analysis, so before it only the raw microcode
  // can be written.
  if (!is_ucode_analyzed()) return {binary, {}};

  if (type_ == xenos::ShaderType::kVertex) {
    // concat changes the path it is called on, hence the copy: binary is still returned below.
    // Unlike the / operator it adds no separator, so the name ends in .bin.vert.qx4_vfetch.
    WriteFile(path(binary).concat(".qx4_vfetch"), DescribeVertexFetches(*this));
  }
  const path disassembly = base / fmt::format("{}.{}", stem, Extension(type_));
  WriteFile(disassembly, ucode_disassembly_);
  return {binary, disassembly};
}

Shader::DumpPaths Shader::Translation::Dump(const path& folder, std::string_view prefix) const {
  if (!is_valid_) return {};
  path base;
  try {
    base = PrepareFolder(folder);
  } catch (const std::filesystem::filesystem_error& error) {
    static OncePerKey reported(kMostReportedFolders);
    if (reported.Take(hash_value(folder))) {
      ZUB_ERROR(Gpu, "dump path '{}' is unusable ({}); skipping shader translation dump",
                filesystem::PathToUtf8(folder), error.what());
    }
    return {};
  }

  // The modification is part of the name so that translations of one shader do not overwrite each
  // other. Hash 1, modification 2 and prefix "p" give shader_0000000000000001_0000000000000002.p.
  const std::string stem =
      fmt::format("shader_{:016X}_{:016X}.{}", shader_.ucode_data_hash(), modification_, prefix);
  const path binary = base / fmt::format("{}.bin.{}", stem, Extension(shader_.type()));
  WriteFile(binary, translated_binary_);
  // An empty second path tells the caller that there is no host disassembly.
  if (host_disassembly_.empty()) return {binary, {}};

  const path disassembly = base / fmt::format("{}.{}", stem, Extension(shader_.type()));
  WriteFile(disassembly, host_disassembly_);
  return {binary, disassembly};
}

}  // namespace zub::graphics
