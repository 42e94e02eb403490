// The configuration file: a commented TOML file with every flag in it.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace zub::cvar {

// Answers with what keeps the file from being read, and where: then nothing is set.
std::optional<std::string> LoadConfig(const std::filesystem::path& path);
// False when the settings are not in the file.
bool SaveConfig(const std::filesystem::path& path);

// Sets a flag by name to a value that is not the user's. The file keeps his.
bool SetFlagForThisRun(std::string_view name, std::string_view value);

std::string GenerateConfigText();
std::string DumpNonDefaultFlags();
std::string DumpCategoryFlags(std::string_view category);

}  // namespace zub::cvar
