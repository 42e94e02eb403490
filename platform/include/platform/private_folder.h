// The host's temporary folder is everybody's.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace platform {

// A folder in it that no other user can change, made when it is missing. None when somebody else
// has taken the name.
std::optional<std::filesystem::path> PrivateTemporaryFolder(std::string_view name);

}  // namespace platform
