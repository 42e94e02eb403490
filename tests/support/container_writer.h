// Writes content packages for tests, and for whoever wants to see how one is laid out.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace zub::test {

struct PackedFile {
  std::string path;  // with backslashes; a folder ends in one, and comes before what it holds
  std::string contents;
};

struct StfsOptions {
  bool tables_twice = false;  // as in packages that the console writes to
  bool scattered = false;     // files as chains of blocks in reverse order
};

std::string MakeStfsContainer(std::u16string_view display_name,
                              const std::vector<PackedFile>& files, StfsOptions options = {});

// One file, or a header with its data files beside it when `fragmented`.
void WriteSvodContainer(const std::filesystem::path& path, const std::vector<PackedFile>& files,
                        bool fragmented);

}  // namespace zub::test
