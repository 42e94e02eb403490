// The configuration file: a commented TOML file with every flag in it.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace zub::cvar {

// False when there is no file, or a mistake in it: then nothing is set.
bool LoadConfig(const std::filesystem::path& path);
void SaveConfig(const std::filesystem::path& path);

// Sets a flag by name to a value that is not the user's. The file keeps his.
bool SetFlagForThisRun(std::string_view name, std::string_view value);

std::string GenerateConfigText();
std::string DumpNonDefaultFlags();
std::string DumpCategoryFlags(std::string_view category);

}  // namespace zub::cvar
