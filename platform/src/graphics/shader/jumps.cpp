/*
 * Recognizes a loop around a switch that serves as a jump table, and splits the switch into
 * blocks. One pass over the instructions gathers the blocks with their labels and the jumps
 * between them, and gives up with an empty result at the first thing that does not fit the
 * pattern. The jumps that lead backwards then decide which ranges of blocks have to stand in a
 * loop, and overlapping ranges are widened until they nest.
 */
#include "shader/jumps.h"

#include <algorithm>
#include <map>
#include <utility>

namespace platform::shader {
namespace {

struct Jump {
  size_t from;  // a block
  uint32_t label;
};

// Whether `move` writes a constant into the number of the next block.
bool SetsNumber(const Instruction& move, const Operand& number) {
  const Operand& value = move.operands[1];
  return move.opcode == Opcode::kMov && !move.saturate &&
         move.operands[0].type == OperandType::kTemp &&
         move.operands[0].indices[0].value == number.indices[0].value &&
         move.operands[0].mask == 1 << number.swizzle[0] && value.type == OperandType::kImmediate &&
         !value.negate && !value.absolute;
}

// False when the loops are too many to stand inside each other.
bool FindLoops(std::vector<JumpBlock>& blocks, const std::vector<Jump>& jumps) {
  std::map<uint32_t, size_t> places;
  for (size_t i = 0; i < blocks.size(); ++i) {
    for (const uint32_t label : blocks[i].labels) places[label] = i;
  }
  for (const Jump& jump : jumps) {
    const auto target = places.find(jump.label);
    // A jump forward needs no loop, since its target comes later anyway. A block that jumps to
    // itself does need one.
    if (target == places.end() || target->second > jump.from) continue;
    JumpBlock& block = blocks[target->second];
    block.loop_end = std::max(block.loop_end, jump.from + 1);
  }
  // Loops that overlap become one inside the other.
  uint32_t loops = 0;
  // From the back, so that the loops inside are already widened. With jumps from block 2 to 0 and
  // from 3 to 1, block 1 ends at 4 first, and block 0 then grows from 3 to 4. The inner bound is
  // read anew each round, so it follows that growth.
  for (size_t i = blocks.size(); i-- > 0;) {
    if (blocks[i].loop_end == 0) continue;
    for (size_t k = i + 1; k < blocks[i].loop_end; ++k) {
      blocks[i].loop_end = std::max(blocks[i].loop_end, blocks[k].loop_end);
    }
    // Counts as if all loops were nested, which is the worst case.
    ++loops;
  }
  return loops <= kDeepestNesting;
}

}  // namespace

std::vector<JumpBlock> FindJumpBlocks(const std::vector<Instruction>& code, size_t first) {
  const Operand& number = code[first].operands[0];
  if (code[first].opcode != Opcode::kSwitch || number.type != OperandType::kTemp || number.negate ||
      number.absolute) {
    return {};
  }
  std::vector<JumpBlock> blocks;
  std::vector<Jump> jumps;
  // The constructs still open. A size of one means directly inside the outer switch, whose end
  // empties the list and stops the scan.
  std::vector<Opcode> open{Opcode::kSwitch};
  size_t i = first + 1;
  for (; !open.empty(); ++i) {
    const Instruction& instruction = code[i];
    if (IsLabel(instruction.opcode) && open.size() == 1) {
      if (instruction.opcode == Opcode::kDefault) return {};
      // Cases in a row share one block.
      if (code[i - 1].opcode != Opcode::kCase) blocks.emplace_back();
      blocks.back().labels.push_back(instruction.operands[0].immediate[0]);
    }
    // Inside an inner loop, a continue belongs to that loop and is no jump.
    const bool is_jump = instruction.opcode == Opcode::kContinue &&
                         std::find(open.begin(), open.end(), Opcode::kLoop) == open.end();
    if (is_jump) {
      const bool is_in_switch = std::count(open.begin(), open.end(), Opcode::kSwitch) > 1;
      if (is_in_switch || !SetsNumber(code[i - 1], number)) return {};
      const Operand& label = code[i - 1].operands[1];
      // number.swizzle[0] is the component written, and the label's own swizzle says which
      // immediate goes there.
      jumps.push_back({blocks.size() - 1, label.immediate[label.swizzle[number.swizzle[0]]]});
    }
    if (DepthChange(instruction.opcode) > 0) open.push_back(instruction.opcode);
    if (DepthChange(instruction.opcode) < 0) open.pop_back();
  }
  // i now stands behind the switch. The loop may hold nothing more than a break, so leaving the
  // switch also leaves the loop.
  if (code[i].opcode != Opcode::kBreak || code[i + 1].opcode != Opcode::kEndLoop) return {};
  return FindLoops(blocks, jumps) ? blocks : std::vector<JumpBlock>();
}

}  // namespace platform::shader
