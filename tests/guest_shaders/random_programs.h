// Vertex shaders that nobody would write, in which everything is defined all the same.
#pragma once

#include <random>
#include <string>

namespace guest_shaders {

// Control flow and arithmetic on r1 to r7, with the bool constants 0 to 7 and the loop constants 0
// to 3. It leaves out what hosts compute only approximately. aL has to stay in 0 to 40.
std::string RandomProgramBody(std::mt19937& random);

}  // namespace guest_shaders
