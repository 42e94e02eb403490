// Programs with jumps.
//
// They come as a loop around a switch over the number of the next block, and a jump sets the number
// and goes on with the loop. Drivers turn such a switch into code that runs through all blocks in
// every round, and nearly every program has at least the jump to its end. So the blocks are put one
// after the other, each behind the question whether it is the next, and only those between a jump
// back and its target stand in a loop.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "shader/program.h"

namespace platform::shader {

struct JumpBlock {
  std::vector<uint32_t> labels;
  size_t loop_end = 0;  // behind the last block that jumps back to this one
};

// Of the loop whose content begins at `first`. None when it is an ordinary loop.
std::vector<JumpBlock> FindJumpBlocks(const std::vector<Instruction>& code, size_t first);

}  // namespace platform::shader
