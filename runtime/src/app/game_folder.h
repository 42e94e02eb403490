// Where the game is.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace zub {

// The guest path of a file in the game folder, relative to that folder.
std::filesystem::path PathInGameFolder(std::string guest_path);

bool IsHostFile(const std::filesystem::path& path);
bool IsHostFolder(const std::filesystem::path& path);

// The nearest folder with `marker` in it: from the current folder and from the program's, upwards,
// each with the folders in it.
std::optional<std::filesystem::path> FindGameFolder(const std::filesystem::path& marker);

}  // namespace zub
