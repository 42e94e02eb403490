// The configuration file: a commented TOML file with every flag in it.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace zub::cvar {

void LoadConfig(const std::filesystem::path& path);
void SaveConfig(const std::filesystem::path& path);

std::string GenerateConfigText();
std::string DumpNonDefaultFlags();
std::string DumpCategoryFlags(std::string_view category);

}  // namespace zub::cvar
