/*
 * Walks a program's instruction list and writes its ifs, loops and switches as structured SPIR-V
 * blocks. The position next_ is shared state: Emit advances it to the instruction that ends or
 * divides the structure it is in, and leaves it there for the method that opened the structure.
 * Where a break or a continue leads is kept in targets_, which loops and switches exchange on
 * entry and restore at their end. A loop in which FindJumpBlocks finds blocks takes another path,
 * where a number and a flag choose what runs next.
 */
#include "shader/statements.h"

#include <utility>

namespace platform::shader {

using spv::Op;

Statements::Statements(SpirvBuilder& builder, const Program& program, Resources& resources,
                       StageInterface& interface)
    : b_(builder),
      program_(program),
      interface_(interface),
      operands_(builder, program, resources, interface),
      arithmetic_(builder, program, operands_),
      memory_access_(builder, program, operands_, resources) {}

// Recursion follows the nesting. An end is tested for before the open block is, so that dead code
// too stops at the end that the caller expects.
void Statements::Emit() {
  while (next_ < program_.instructions.size()) {
    const Instruction& instruction = program_.instructions[next_];
    if (IsEnd(instruction.opcode)) return;
    if (!b_.is_block_open()) {
      Skip();
      continue;
    }
    // Has to come before EmitOne, since EmitIf, EmitLoop and EmitSwitch expect next_ at the first
    // instruction inside their structure.
    ++next_;
    if (next_ < program_.instructions.size() &&
        arithmetic_.EmitEitherIsZero(instruction, program_.instructions[next_])) {
      ++next_;
    } else {
      EmitOne(instruction);
    }
  }
}

// What follows a jump in the same structure is never reached.
void Statements::Skip() {
  // A plain instruction leaves the depth at 0 and is skipped alone; one that opens a structure
  // raises it to 1, and its end brings it back to 0.
  int depth = 0;
  do {
    depth += DepthChange(program_.instructions[next_++].opcode);
  } while (depth > 0);
}

void Statements::EmitOne(const Instruction& instruction) {
  switch (instruction.opcode) {
    case Opcode::kIf:
      return EmitIf(instruction);
    case Opcode::kLoop:
      return EmitLoop();
    case Opcode::kSwitch:
      return EmitSwitch(instruction);
    case Opcode::kBreak:
      return b_.Branch(targets_.after);
    case Opcode::kContinue:
      return EmitContinue();
    case Opcode::kRet:
      return b_.Return();
    case Opcode::kRetc:
      return b_.When(Condition(instruction), [&] { b_.Return(); });
    case Opcode::kDiscard:
      if (program_.stage != Stage::kPixel) return;
      // The pixel goes on as a helper, because its neighbours' derivatives need it.
      b_.Capability(spv::Capability::DemoteToHelperInvocation);
      return b_.When(Condition(instruction),
                     [&] { b_.EmitVoid(Op::OpDemoteToHelperInvocation, {}); });
    case Opcode::kEmitStream:
      // Outputs belong to a single vertex here, so the registers are stored before each one is
      // emitted.
      interface_.StoreOutputs();
      return b_.EmitVoid(Op::OpEmitVertex, {});
    case Opcode::kCutStream:
      return b_.EmitVoid(Op::OpEndPrimitive, {});
    default:
      if (!memory_access_.Emit(instruction)) arithmetic_.Emit(instruction);
      return;
  }
}

Id Statements::Condition(const Instruction& instruction) {
  const Id value = operands_.Read(instruction.operands[0], 1, Kind::kUint);
  return b_.Emit(instruction.when_nonzero ? Op::OpINotEqual : Op::OpIEqual, b_.Bool(),
                 {value, b_.Constant(0u)});
}

void Statements::EmitIf(const Instruction& instruction) {
  const Id when_true = b_.NewId();
  const Id when_false = b_.NewId();
  const Id after = b_.NewId();
  const Id condition = Condition(instruction);
  b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
  b_.EmitVoid(Op::OpBranchConditional, {condition, when_true, when_false});
  b_.BeginBlock(when_true);
  Emit();
  // Read before the branch, which closes the block. If both arms end in a jump, nothing leads to
  // after; it must be terminated all the same, and closing it makes Emit skip what follows.
  bool is_reached = b_.is_block_open();
  b_.Branch(after);
  b_.BeginBlock(when_false);
  if (program_.instructions[next_].opcode == Opcode::kElse) {
    ++next_;
    Emit();
  }
  is_reached |= b_.is_block_open();
  b_.Branch(after);
  ++next_;
  b_.BeginBlock(after);
  if (!is_reached) b_.Unreachable();
}

void Statements::EmitLoop() {
  const std::vector<JumpBlock> blocks = FindJumpBlocks(program_.instructions, next_);
  if (!blocks.empty()) return EmitDispatch(blocks);
  const Id header = b_.NewId();
  const Id body = b_.NewId();
  const Targets targets{.after = b_.NewId(), .next_round = b_.NewId()};
  const Targets outer = std::exchange(targets_, targets);
  b_.Branch(header);
  b_.BeginBlock(header);
  b_.EmitVoid(Op::OpLoopMerge, {targets.after, targets.next_round, 0});
  b_.Branch(body);
  b_.BeginBlock(body);
  Emit();
  ++next_;
  b_.Branch(targets.next_round);
  b_.BeginBlock(targets.next_round);
  b_.Branch(header);
  b_.BeginBlock(targets.after);
  targets_ = outer;
}

void Statements::EmitContinue() {
  if (!targets_.is_jumping) return b_.Branch(targets_.next_round);
  // The number of the next block is in the program's register; the flag marks it as a pending jump
  // for the tests behind this block.
  b_.EmitVoid(Op::OpStore, {targets_.is_jumping, b_.ConstantBool(true)});
  b_.Branch(targets_.after);
}

void Statements::EmitSwitch(const Instruction& instruction) {
  const Id after = b_.NewId();
  Words operands{operands_.Read(instruction.operands[0], 1, Kind::kUint), after};
  std::vector<Id> blocks;
  int depth = 1;
  // Looks ahead for this switch's own labels, since OpSwitch names the blocks before they are
  // written. Adjacent labels share one: case 1, case 2, code, default gives blocks B1 and B2 and
  // the words value, B2, 1, B1, 2, B1. Without a default the second word stays after.
  for (size_t i = next_; depth > 0; ++i) {
    const Instruction& label = program_.instructions[i];
    if (depth == 1 && IsLabel(label.opcode)) {
      if (i == next_ || !IsLabel(program_.instructions[i - 1].opcode)) blocks.push_back(b_.NewId());
      if (label.opcode == Opcode::kDefault) {
        operands[1] = blocks.back();
      } else {
        operands.insert(operands.end(), {label.operands[0].immediate[0], blocks.back()});
      }
    }
    depth += DepthChange(label.opcode);
  }
  b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
  b_.EmitVoid(Op::OpSwitch, operands);
  const Targets outer =
      std::exchange(targets_, {.after = after, .next_round = targets_.next_round});
  for (const Id block : blocks) {
    while (IsLabel(program_.instructions[next_].opcode)) ++next_;
    b_.BeginBlock(block);
    Emit();
    b_.Branch(after);
  }
  ++next_;
  targets_ = outer;
  b_.BeginBlock(after);
}

// Programs with jumps

void Statements::EmitDispatch(const std::vector<JumpBlock>& blocks) {
  const Operand& number = program_.instructions[next_++].operands[0];
  const Id is_jumping = b_.Local(b_.Bool());
  // Set at the start, so that the number's first value counts as a jump.
  b_.EmitVoid(Op::OpStore, {is_jumping, b_.ConstantBool(true)});
  const Targets outer = std::exchange(targets_, {.is_jumping = is_jumping});
  EmitBlocks(blocks, 0, blocks.size(), number);
  next_ += 3;  // the ends of the switch and the loop, and the break between them
  targets_ = outer;
}

// A block's loop_end is the index in blocks just past its loop, or 0 if it heads none. With
// blocks[1].loop_end at 3, block 0 is written alone, 1 and 2 go into a loop, and writing resumes
// at 3. The recursion starts behind the head, which is already written.
void Statements::EmitBlocks(const std::vector<JumpBlock>& blocks, size_t first, size_t end,
                            const Operand& number) {
  for (size_t i = first; i < end;) {
    const JumpBlock& block = blocks[i];
    if (block.loop_end == 0) {
      EmitBlock(block, number);
      ++i;
      continue;
    }
    const Id header = b_.NewId();
    const Id body = b_.NewId();
    const Id next_round = b_.NewId();
    const Id after = b_.NewId();
    b_.Branch(header);
    b_.BeginBlock(header);
    b_.EmitVoid(Op::OpLoopMerge, {after, next_round, 0});
    b_.Branch(body);
    b_.BeginBlock(body);
    EmitBlock(block, number);
    EmitBlocks(blocks, i + 1, block.loop_end, number);
    // Goes round again only for a pending jump to the head. A jump past the loop leaves it with
    // the flag still set, for a later block's test to find.
    b_.EmitVoid(Op::OpBranchConditional, {IsNext(block, number), next_round, after});
    b_.BeginBlock(next_round);
    b_.Branch(header);
    b_.BeginBlock(after);
    i = block.loop_end;
  }
}

// The number outlasts its jump: when a block labelled 2 ends without a new one, the register may
// still hold 2, and without the flag the block would run again. At least one label is needed, or
// is_named is no id.
Id Statements::IsNext(const JumpBlock& block, const Operand& number) {
  const Id value = operands_.Read(number, 1, Kind::kUint);
  Id is_named = 0;
  for (const uint32_t label : block.labels) {
    const Id matches = b_.Emit(Op::OpIEqual, b_.Bool(), {value, b_.Constant(label)});
    is_named = is_named ? b_.Emit(Op::OpLogicalOr, b_.Bool(), {is_named, matches}) : matches;
  }
  const Id is_jumping = b_.Emit(Op::OpLoad, b_.Bool(), {targets_.is_jumping});
  return b_.Emit(Op::OpLogicalAnd, b_.Bool(), {is_jumping, is_named});
}

void Statements::EmitBlock(const JumpBlock& block, const Operand& number) {
  // A switch, because the block may be left from inside of its conditions.
  const Id selector =
      b_.Emit(Op::OpSelect, b_.Uint(), {IsNext(block, number), b_.Constant(1u), b_.Constant(0u)});
  const Id body = b_.NewId();
  const Id after = b_.NewId();
  b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
  b_.EmitVoid(Op::OpSwitch, {selector, after, 1, body});
  b_.BeginBlock(body);
  // The jump has arrived. If the block ends without another, the flag stays false, so the
  // remaining blocks are passed over and the loops around them end.
  b_.EmitVoid(Op::OpStore, {targets_.is_jumping, b_.ConstantBool(false)});
  targets_.after = after;
  next_ += block.labels.size();
  Emit();
  b_.Branch(after);
  b_.BeginBlock(after);
}

}  // namespace platform::shader
