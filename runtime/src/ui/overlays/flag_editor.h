// The widget that fits a flag's type.
#pragma once

#include <optional>
#include <string>

#include "zub/core/flags.h"

namespace zub::ui {

// Answers the text of the value that the user has given it in this frame. A command's button runs
// the command itself.
std::optional<std::string> DrawFlagEditor(const cvar::FlagEntry& flag);

}  // namespace zub::ui
