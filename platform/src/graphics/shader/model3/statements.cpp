/*
 * Turns a program's routines into SPIR-V functions, instruction by instruction. Emit sends calls,
 * branches, loops and kills to methods that build structured control flow, and hands the remaining
 * opcodes to Arithmetic, whose result goes to Registers::Write. Open choices and loops sit on two
 * stacks, so an end, an else or a break refers to the innermost one and needs a matching begin
 * before it. Emission is strictly sequential: whatever is emitted next lands in the block begun
 * last.
 */
#include "shader/model3/statements.h"

#include <map>
#include <utility>

#include "shader/model3/arithmetic.h"

namespace platform::shader::model3 {
namespace {

using spv::Op;

class Statements {
 public:
  Statements(SpirvBuilder& b, const Program& program, Registers& registers)
      : b_(b), program_(program), registers_(registers) {}

  Id EmitRoutines();

 private:
  struct Choice {
    Id otherwise;  // 0 once it has begun
    Id after;
  };
  struct Loop {
    Id header;
    Id next_round;
    Id after;
    Id round;          // a variable
    Id outer_counter;  // the loop counter's value before; 0 for `rep`, which leaves it alone
    int32_t step;
  };

  void Emit(const Instruction& instruction);
  Id Condition(const Instruction& instruction, uint32_t source);
  void Call(const Instruction& instruction);
  void Kill(const Instruction& instruction);
  void BeginChoice(Id condition);
  void BeginOtherwise();
  void EndChoice();
  void BeginLoop(const LoopConstant& constant, bool counts);
  void EndLoop();
  void Break(Id condition);
  void Add(Id variable, int32_t amount);

  SpirvBuilder& b_;
  const Program& program_;
  Registers& registers_;
  std::map<uint32_t, Id> subroutines_;  // by label
  std::vector<Choice> choices_;
  std::vector<Loop> loops_;
};

// From the last to the first, since calls lead forwards.
Id Statements::EmitRoutines() {
  Id function = 0;
  for (auto routine = program_.routines.rbegin(); routine != program_.routines.rend(); ++routine) {
    function = b_.NewId();
    b_.BeginFunction(function);
    for (const Instruction& instruction : routine->instructions) Emit(instruction);
    b_.EndFunction();
    // Recorded once the body is complete, so a call finds just the routines that come later in the
    // program. For a call to itself or to an earlier routine, `at` in Call would throw.
    subroutines_[routine->label] = function;
  }
  // The walk ended at the program's first routine, so this is the function to start the shader
  // with; it is 0 if there are no routines.
  return function;
}

void Statements::Emit(const Instruction& instruction) {
  switch (instruction.opcode) {
    case Opcode::kNop:
      return;
    case Opcode::kCall:
      return Call(instruction);
    case Opcode::kCallnz:
      // Source 0 is the label that Call looks up, and source 1 the condition.
      return b_.When(Condition(instruction, 1), [&] { Call(instruction); });
    case Opcode::kIf:
    case Opcode::kIfc:
      return BeginChoice(Condition(instruction, 0));
    case Opcode::kElse:
      return BeginOtherwise();
    case Opcode::kEndif:
      return EndChoice();
    case Opcode::kLoop:
      // `loop` names its integer constant in the second source and `rep` in the first. The flag
      // tells whether the loop counter register takes part.
      return BeginLoop(program_.integers[instruction.sources[1].token.number], true);
    case Opcode::kRep:
      return BeginLoop(program_.integers[instruction.sources[0].token.number], false);
    case Opcode::kEndloop:
    case Opcode::kEndrep:
      return EndLoop();
    case Opcode::kBreak:
      // Goes the way of a conditional break, with a constant condition, so instructions that
      // follow it still have a block to go into.
      return Break(b_.ConstantBool(true));
    case Opcode::kBreakc:
    case Opcode::kBreakp:
      return Break(Condition(instruction, 0));
    case Opcode::kTexkill:
      return Kill(instruction);
    default:
      return registers_.Write(instruction, Arithmetic(b_, registers_, instruction).Result());
  }
}

// A nonzero `control` asks for a comparison of the instruction's operands; otherwise the given
// source is itself a condition. Either way there are four booleans, and the flow follows the
// first. For a predicate read as .y, the swizzle has already moved y there.
Id Statements::Condition(const Instruction& instruction, uint32_t source) {
  const Id all = instruction.control ? Arithmetic(b_, registers_, instruction).Compare()
                                     : registers_.ReadCondition(instruction.sources[source]);
  return b_.Extract(b_.Bool(), all, 4, 0);
}

void Statements::Call(const Instruction& instruction) {
  b_.Emit(Op::OpFunctionCall, b_.Void(), {subroutines_.at(instruction.sources[0].token.number)});
}

// The pixel goes on for its neighbours' gradients.
void Statements::Kill(const Instruction& instruction) {
  Operand tested = instruction.destination;
  // The tested register is encoded as a destination, whose `use` holds a write mask. Read would
  // take it for a swizzle, so the copy gets the neutral one, and the mask is taken from the
  // original below.
  tested.token.use = tokens::kNoSwizzle;
  const Id zeros = b_.Constant(0.0f, 4);
  // Components outside the mask become 0, which is not below 0 and so cannot kill. With mask xy,
  // (0.5, 1, -2, 1) is tested as (0.5, 1, 0, 0) and the pixel stays. A NaN does not kill either,
  // as the comparison is ordered.
  const Id value =
      Merge(b_, b_.Float(4), registers_.Read(tested), instruction.destination.token.mask(), zeros);
  Id is_negative = b_.Emit(Op::OpFOrdLessThan, b_.Bool(4), {value, zeros});
  if (instruction.is_predicated) {
    is_negative = b_.Emit(Op::OpLogicalAnd, b_.Bool(4),
                          {is_negative, registers_.ReadCondition(instruction.predicate)});
  }
  b_.Capability(spv::Capability::DemoteToHelperInvocation);
  b_.When(b_.Emit(Op::OpAny, b_.Bool(), {is_negative}),
          [&] { b_.EmitVoid(Op::OpDemoteToHelperInvocation, {}); });
}

void Statements::BeginChoice(Id condition) {
  const Id inside = b_.NewId();
  const Choice& choice = choices_.emplace_back(Choice{b_.NewId(), b_.NewId()});
  // The merge instruction has to stand directly before the branch. The false side always gets a
  // block of its own, as it is not yet known whether an else will follow.
  b_.EmitVoid(Op::OpSelectionMerge, {choice.after, 0});
  b_.EmitVoid(Op::OpBranchConditional, {condition, inside, choice.otherwise});
  b_.BeginBlock(inside);
}

void Statements::BeginOtherwise() {
  b_.Branch(choices_.back().after);
  // Setting the label to 0 tells EndChoice that this block exists already.
  b_.BeginBlock(std::exchange(choices_.back().otherwise, 0));
}

void Statements::EndChoice() {
  // Without an else, the promised block is still missing; it is emitted here with nothing but a
  // branch to the end.
  if (choices_.back().otherwise) BeginOtherwise();
  b_.Branch(choices_.back().after);
  b_.BeginBlock(choices_.back().after);
  choices_.pop_back();
}

// The test stands ahead of the body, so a count of 0 skips it. With count 3, start 4 and step 2,
// the body runs three times and sees the loop counter at 4, 6 and 8.
void Statements::BeginLoop(const LoopConstant& constant, bool counts) {
  Loop loop{b_.NewId(), b_.NewId(), b_.NewId(), b_.Local(b_.Int()), 0, constant.step};
  b_.EmitVoid(Op::OpStore, {loop.round, b_.Constant(0)});
  if (counts) {
    // Kept so that an inner loop can hand the counter back to the loop around it. The nonzero id
    // also marks the loop as one that counts.
    loop.outer_counter = b_.Emit(Op::OpLoad, b_.Int(), {registers_.loop_counter()});
    b_.EmitVoid(Op::OpStore, {registers_.loop_counter(), b_.Constant(constant.start)});
  }
  // The header needs a block of its own, since EndLoop branches back to it and the stores above
  // must not be repeated.
  b_.Branch(loop.header);

  b_.BeginBlock(loop.header);
  const Id round = b_.Emit(Op::OpLoad, b_.Int(), {loop.round});
  const Id goes_on = b_.Emit(Op::OpSLessThan, b_.Bool(), {round, b_.Constant(constant.count)});
  const Id body = b_.NewId();
  b_.EmitVoid(Op::OpLoopMerge, {loop.after, loop.next_round, 0});
  b_.EmitVoid(Op::OpBranchConditional, {goes_on, body, loop.after});
  b_.BeginBlock(body);
  loops_.push_back(loop);
}

void Statements::EndLoop() {
  const Loop loop = loops_.back();
  loops_.pop_back();
  b_.Branch(loop.next_round);
  // The continue target named in the loop's merge instruction; the jump back to the header has to
  // come from here.
  b_.BeginBlock(loop.next_round);
  Add(loop.round, 1);
  if (loop.outer_counter) Add(registers_.loop_counter(), loop.step);
  b_.Branch(loop.header);

  b_.BeginBlock(loop.after);
  // Running out of rounds and breaking both arrive in this block, so the counter is restored in
  // either case.
  if (loop.outer_counter) b_.EmitVoid(Op::OpStore, {registers_.loop_counter(), loop.outer_counter});
}

void Statements::Break(Id condition) {
  // Leaves the innermost loop, even from inside choices: SPIR-V lets nested selections branch
  // straight to the merge block of the loop around them.
  b_.When(condition, [&] { b_.Branch(loops_.back().after); });
}

void Statements::Add(Id variable, int32_t amount) {
  const Id value = b_.Emit(Op::OpLoad, b_.Int(), {variable});
  b_.EmitVoid(Op::OpStore, {variable, b_.Emit(Op::OpIAdd, b_.Int(), {value, b_.Constant(amount)})});
}

}  // namespace

Id EmitRoutines(SpirvBuilder& b, const Program& program, Registers& registers) {
  return Statements(b, program, registers).EmitRoutines();
}

}  // namespace platform::shader::model3
