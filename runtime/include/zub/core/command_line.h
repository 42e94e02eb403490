// Flag values from the command line and the environment.
#pragma once

#include <string>
#include <vector>

namespace zub::cvar {

// Applies the options to the flags. The first argument is the program's path. Returns the
// arguments that no flag took.
std::vector<std::string> Init(int argc, char** argv);

// Reads ZUB_<NAME> for every flag.
void ApplyEnvironment();

}  // namespace zub::cvar
