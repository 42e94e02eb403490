// Flag values from the command line and the environment.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zub::cvar {

// Applies the options to the flags. The first argument is the program's path. Returns the
// arguments that no flag took; nothing when they ask for help, which has been printed then.
std::optional<std::vector<std::string>> Init(int argc, char** argv);

// Reads ZUB_<NAME> for every flag.
void ApplyEnvironment();

// Whether the command line or the environment has given the flag a value.
bool IsSetAtStart(std::string_view name);

}  // namespace zub::cvar
