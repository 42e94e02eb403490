// Registers hold bits: a register is a vector of four unsigned integers, and instructions cast what
// they read and write. Guest integers and denormal patterns travel through registers that look like
// floats, and a float move must not touch them.
//
// Input and output registers are variables of the module. The entry point fills them from the
// interface, calls the body and hands them on, so that the body can return from anywhere.

#include "shader/translator.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <utility>

#include "shader/container.h"
#include "shader/program.h"
#include "shader/registers.h"
#include "shader/resources.h"
#include "shader/spirv_module.h"
#include "shader/stage_interface.h"

namespace platform::shader {
namespace {

using spv::Decoration;
using spv::Op;
using spv::StorageClass;

constexpr uint32_t kAllOnes = 0xFFFFFFFF;

// How an instruction sees the bits of its operands.
enum class Kind : uint8_t { kBits, kFloat, kInt, kUint, kBool };

// Instructions that are one operation of SPIR-V or of its GLSL set, component by component.
struct SimpleInstruction {
  Opcode opcode;
  Kind source;
  Kind result;
  Op op;  // OpExtInst: `glsl`
  uint32_t glsl = 0;
};

constexpr SimpleInstruction kSimpleInstructions[] = {
    {Opcode::kMov, Kind::kBits, Kind::kBits, Op::OpCopyObject},
    {Opcode::kAdd, Kind::kFloat, Kind::kFloat, Op::OpFAdd},
    {Opcode::kMul, Kind::kFloat, Kind::kFloat, Op::OpFMul},
    {Opcode::kDiv, Kind::kFloat, Kind::kFloat, Op::OpFDiv},
    {Opcode::kMin, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450NMin},
    {Opcode::kMax, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450NMax},
    {Opcode::kFrc, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Fract},
    {Opcode::kRoundNe, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450RoundEven},
    {Opcode::kRoundNi, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Floor},
    {Opcode::kRoundZ, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Trunc},
    {Opcode::kExp, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Exp2},
    {Opcode::kLog, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Log2},
    {Opcode::kRsq, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450InverseSqrt},
    {Opcode::kSqrt, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Sqrt},
    {Opcode::kEq, Kind::kFloat, Kind::kBool, Op::OpFOrdEqual},
    {Opcode::kNe, Kind::kFloat, Kind::kBool, Op::OpFUnordNotEqual},
    {Opcode::kLt, Kind::kFloat, Kind::kBool, Op::OpFOrdLessThan},
    {Opcode::kGe, Kind::kFloat, Kind::kBool, Op::OpFOrdGreaterThanEqual},
    {Opcode::kIAdd, Kind::kUint, Kind::kUint, Op::OpIAdd},
    {Opcode::kIEq, Kind::kUint, Kind::kBool, Op::OpIEqual},
    {Opcode::kINe, Kind::kUint, Kind::kBool, Op::OpINotEqual},
    {Opcode::kILt, Kind::kInt, Kind::kBool, Op::OpSLessThan},
    {Opcode::kIMax, Kind::kInt, Kind::kInt, Op::OpExtInst, GLSLstd450SMax},
    {Opcode::kIMin, Kind::kInt, Kind::kInt, Op::OpExtInst, GLSLstd450SMin},
    {Opcode::kULt, Kind::kUint, Kind::kBool, Op::OpULessThan},
    {Opcode::kUGe, Kind::kUint, Kind::kBool, Op::OpUGreaterThanEqual},
    {Opcode::kUMax, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450UMax},
    {Opcode::kUMin, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450UMin},
    {Opcode::kAnd, Kind::kUint, Kind::kUint, Op::OpBitwiseAnd},
    {Opcode::kOr, Kind::kUint, Kind::kUint, Op::OpBitwiseOr},
    {Opcode::kXor, Kind::kUint, Kind::kUint, Op::OpBitwiseXor},
    {Opcode::kNot, Kind::kUint, Kind::kUint, Op::OpNot},
    {Opcode::kBfRev, Kind::kUint, Kind::kUint, Op::OpBitReverse},
    {Opcode::kFirstBitLo, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450FindILsb},
    {Opcode::kItoF, Kind::kInt, Kind::kFloat, Op::OpConvertSToF},
    {Opcode::kUtoF, Kind::kUint, Kind::kFloat, Op::OpConvertUToF},
    {Opcode::kDerivRtxCoarse, Kind::kFloat, Kind::kFloat, Op::OpDPdxCoarse},
    {Opcode::kDerivRtxFine, Kind::kFloat, Kind::kFloat, Op::OpDPdxFine},
    {Opcode::kDerivRtyCoarse, Kind::kFloat, Kind::kFloat, Op::OpDPdyCoarse},
};

const SimpleInstruction* FindSimple(Opcode opcode) {
  static const auto index = [] {
    std::array<const SimpleInstruction*, 256> found{};
    for (const auto& simple : kSimpleInstructions) {
      found[static_cast<size_t>(simple.opcode)] = &simple;
    }
    return found;
  }();
  return index[static_cast<size_t>(opcode)];
}

constexpr bool IsDerivative(Opcode opcode) {
  return opcode == Opcode::kDerivRtxCoarse || opcode == Opcode::kDerivRtxFine ||
         opcode == Opcode::kDerivRtyCoarse;
}

constexpr uint32_t CoordinateCount(ViewDimension dimension) {
  switch (dimension) {
    case ViewDimension::kBuffer:
      return 1;
    case ViewDimension::k2D:
    case ViewDimension::k2DMultisampled:
      return 2;
    default:
      return 3;
  }
}

constexpr spv::ExecutionModel kModels[] = {
    spv::ExecutionModel::Fragment,
    spv::ExecutionModel::Vertex,
    spv::ExecutionModel::Geometry,
    spv::ExecutionModel::TessellationControl,
    spv::ExecutionModel::TessellationEvaluation,
    spv::ExecutionModel::GLCompute,
};

class Translator {
 public:
  Translator(const Container& container, const Program& program, const Options& options,
             Shader& shader)
      : program_(program),
        shader_(shader),
        resources_(b_, program, options, shader.bindings),
        interface_(b_, container, program) {}

  void Run() {
    DeclareStage();
    for (uint32_t i = 0; i < program_.temps; ++i) {
      temps_.push_back(b_.Global(StorageClass::Private, b_.Uint(4)));
    }
    for (const IndexableTemp& temp : program_.indexable_temps) {
      indexable_temps_.push_back(
          b_.Global(StorageClass::Private, b_.Array(b_.Uint(4), temp.registers)));
    }

    const Id body = b_.NewId();
    b_.BeginFunction(body);
    EmitStatements();
    if (is_open_) b_.EmitVoid(Op::OpReturn, {});
    b_.EndFunction();

    const Id main = b_.NewId();
    b_.BeginFunction(main);
    interface_.LoadInputs();
    b_.Emit(Op::OpFunctionCall, b_.Void(), {body});
    if (program_.stage != Stage::kGeometry) interface_.StoreOutputs();
    b_.EmitVoid(Op::OpReturn, {});
    b_.EndFunction();

    shader_.input_control_points = program_.input_control_points;
    shader_.runs_per_sample = interface_.runs_per_sample();
    if (shader_.runs_per_sample) b_.Capability(spv::Capability::SampleRateShading);
    shader_.spirv = b_.Assemble(kModels[static_cast<size_t>(program_.stage)], main);
  }

 private:
  void DeclareStage() {
    using Mode = spv::ExecutionMode;
    b_.Capability(spv::Capability::Shader);
    switch (program_.stage) {
      case Stage::kPixel:
        b_.ExecutionMode(Mode::OriginUpperLeft);
        if (program_.global_flags & kForceEarlyDepthStencil) {
          b_.ExecutionMode(Mode::EarlyFragmentTests);
        }
        break;
      case Stage::kGeometry:
        b_.Capability(spv::Capability::Geometry);
        b_.ExecutionMode(Mode::Invocations, {1});
        switch (program_.input_primitive) {
          case InputPrimitive::kPoint:
            b_.ExecutionMode(Mode::InputPoints);
            break;
          case InputPrimitive::kLine:
            b_.ExecutionMode(Mode::InputLines);
            break;
          case InputPrimitive::kTriangle:
            b_.ExecutionMode(Mode::Triangles);
            break;
          case InputPrimitive::kLineAdjacent:
            b_.ExecutionMode(Mode::InputLinesAdjacency);
            break;
        }
        switch (program_.output_topology) {
          case OutputTopology::kPointList:
            b_.ExecutionMode(Mode::OutputPoints);
            break;
          case OutputTopology::kLineStrip:
            b_.ExecutionMode(Mode::OutputLineStrip);
            break;
          case OutputTopology::kTriangleStrip:
            b_.ExecutionMode(Mode::OutputTriangleStrip);
            break;
        }
        b_.ExecutionMode(Mode::OutputVertices, {program_.max_output_vertices});
        break;
      case Stage::kDomain:
        b_.Capability(spv::Capability::Tessellation);
        b_.ExecutionMode(program_.domain == TessellatorDomain::kQuad ? Mode::Quads
                                                                     : Mode::Triangles);
        break;
      case Stage::kCompute: {
        const auto [x, y, z] = program_.thread_group;
        b_.ExecutionMode(Mode::LocalSize, {x, y, z});
        break;
      }
      default:
        break;
    }
  }

  // Statements
  //
  // `next_` is the instruction to come, `is_open_` tells whether the current block still goes on:
  // what follows a jump in the same structure is never reached, and is skipped.

  // Up to the end of the structure around them.
  void EmitStatements() {
    while (next_ < program_.instructions.size()) {
      const Instruction& instruction = program_.instructions[next_];
      if (IsEnd(instruction.opcode)) return;
      if (!is_open_) {
        SkipStatement();
        continue;
      }
      ++next_;
      EmitStatement(instruction);
    }
  }

  static constexpr bool IsLabel(Opcode opcode) {
    return opcode == Opcode::kCase || opcode == Opcode::kDefault;
  }

  static constexpr bool IsEnd(Opcode opcode) {
    return opcode == Opcode::kElse || opcode == Opcode::kEndIf || opcode == Opcode::kEndLoop ||
           opcode == Opcode::kEndSwitch || IsLabel(opcode);
  }

  static constexpr int DepthChange(Opcode opcode) {
    switch (opcode) {
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        return 1;
      case Opcode::kEndIf:
      case Opcode::kEndLoop:
      case Opcode::kEndSwitch:
        return -1;
      default:
        return 0;
    }
  }

  void SkipStatement() {
    int depth = 0;
    do {
      depth += DepthChange(program_.instructions[next_++].opcode);
    } while (depth > 0);
  }

  void Begin(Id block) {
    b_.Label(block);
    is_open_ = true;
  }

  void Branch(Id block) {
    if (is_open_) b_.EmitVoid(Op::OpBranch, {block});
    is_open_ = false;
  }

  void Return() {
    b_.EmitVoid(Op::OpReturn, {});
    is_open_ = false;
  }

  void EmitStatement(const Instruction& instruction) {
    switch (instruction.opcode) {
      case Opcode::kIf:
        return EmitIf(instruction);
      case Opcode::kLoop:
        return EmitLoop();
      case Opcode::kSwitch:
        return EmitSwitch(instruction);
      case Opcode::kBreak:
        return Branch(targets_.after);
      case Opcode::kContinue:
        return EmitContinue();
      case Opcode::kRet:
        return Return();
      case Opcode::kRetc:
        return EmitWhen(Condition(instruction), [&] { Return(); });
      case Opcode::kDiscard:
        if (program_.stage != Stage::kPixel) return;
        // The pixel goes on as a helper, because its neighbours' derivatives need it.
        b_.Capability(spv::Capability::DemoteToHelperInvocation);
        return EmitWhen(Condition(instruction),
                        [&] { b_.EmitVoid(Op::OpDemoteToHelperInvocation, {}); });
      default:
        return EmitInstruction(instruction);
    }
  }

  Id Condition(const Instruction& instruction) {
    const Id value = Read(instruction.operands[0], 1, Kind::kUint);
    return b_.Emit(instruction.when_nonzero ? Op::OpINotEqual : Op::OpIEqual, b_.Bool(),
                   {value, b_.Constant(0u)});
  }

  template <class Body>
  void EmitWhen(Id condition, Body&& body) {
    const Id inside = b_.NewId();
    const Id after = b_.NewId();
    b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
    b_.EmitVoid(Op::OpBranchConditional, {condition, inside, after});
    Begin(inside);
    body();
    Branch(after);
    Begin(after);
  }

  void EmitIf(const Instruction& instruction) {
    const Id when_true = b_.NewId();
    const Id when_false = b_.NewId();
    const Id after = b_.NewId();
    const Id condition = Condition(instruction);
    b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
    b_.EmitVoid(Op::OpBranchConditional, {condition, when_true, when_false});
    Begin(when_true);
    EmitStatements();
    bool is_reached = is_open_;
    Branch(after);
    Begin(when_false);
    if (program_.instructions[next_].opcode == Opcode::kElse) {
      ++next_;
      EmitStatements();
    }
    is_reached |= is_open_;
    Branch(after);
    ++next_;
    Begin(after);
    if (!is_reached) {
      b_.EmitVoid(Op::OpUnreachable, {});
      is_open_ = false;
    }
  }

  void EmitLoop() {
    if (std::vector<Block> blocks = FindBlocks(); !blocks.empty()) return EmitDispatch(blocks);
    const Id header = b_.NewId();
    const Id body = b_.NewId();
    const Targets targets{.after = b_.NewId(), .next_round = b_.NewId()};
    const Targets outer = std::exchange(targets_, targets);
    Branch(header);
    Begin(header);
    b_.EmitVoid(Op::OpLoopMerge, {targets.after, targets.next_round, 0});
    Branch(body);
    Begin(body);
    EmitStatements();
    ++next_;
    Branch(targets.next_round);
    Begin(targets.next_round);
    Branch(header);
    Begin(targets.after);
    targets_ = outer;
  }

  void EmitContinue() {
    if (!targets_.is_jumping) return Branch(targets_.next_round);
    b_.EmitVoid(Op::OpStore, {targets_.is_jumping, b_.ConstantBool(true)});
    Branch(targets_.after);
  }

  // Programs with jumps
  //
  // They come as a loop around a switch over the number of the next block, and a jump sets the
  // number and goes on with the loop. Drivers turn such a switch into code that runs through all
  // blocks in every round, and nearly every program has at least the jump to its end. So the blocks
  // are put one after the other, each behind the question whether it is the next, and only those
  // between a jump back and its target stand in a loop.

  struct Block {
    std::vector<uint32_t> labels;
    size_t loop_end = 0;  // behind the last block that jumps back to this one
  };

  // Of the loop that begins with the next instruction. None when it is an ordinary loop.
  std::vector<Block> FindBlocks() const {
    const std::vector<Instruction>& code = program_.instructions;
    const Operand& number = code[next_].operands[0];
    if (code[next_].opcode != Opcode::kSwitch || number.type != OperandType::kTemp ||
        number.negate || number.absolute) {
      return {};
    }
    std::vector<Block> blocks;
    std::vector<std::pair<size_t, uint32_t>> jumps;  // from a block, to a label
    std::vector<Opcode> open{Opcode::kSwitch};
    size_t i = next_ + 1;
    for (; !open.empty(); ++i) {
      const Instruction& instruction = code[i];
      if (IsLabel(instruction.opcode) && open.size() == 1) {
        if (instruction.opcode == Opcode::kDefault) return {};
        if (code[i - 1].opcode != Opcode::kCase) blocks.emplace_back();
        blocks.back().labels.push_back(instruction.operands[0].immediate[0]);
      }
      const bool is_jump = instruction.opcode == Opcode::kContinue &&
                           std::find(open.begin(), open.end(), Opcode::kLoop) == open.end();
      if (is_jump) {
        const bool is_in_switch = std::count(open.begin(), open.end(), Opcode::kSwitch) > 1;
        if (is_in_switch || !SetsNumber(code[i - 1], number)) return {};
        const Operand& label = code[i - 1].operands[1];
        jumps.emplace_back(blocks.size() - 1, label.immediate[label.swizzle[number.swizzle[0]]]);
      }
      if (DepthChange(instruction.opcode) > 0) open.push_back(instruction.opcode);
      if (DepthChange(instruction.opcode) < 0) open.pop_back();
    }
    if (code[i].opcode != Opcode::kBreak || code[i + 1].opcode != Opcode::kEndLoop) return {};
    return FindLoops(blocks, jumps) ? blocks : std::vector<Block>();
  }

  static bool SetsNumber(const Instruction& move, const Operand& number) {
    const Operand& value = move.operands[1];
    return move.opcode == Opcode::kMov && !move.saturate &&
           move.operands[0].type == OperandType::kTemp &&
           move.operands[0].indices[0].value == number.indices[0].value &&
           move.operands[0].mask == 1 << number.swizzle[0] &&
           value.type == OperandType::kImmediate && !value.negate && !value.absolute;
  }

  // False when the loops are too many to stand inside each other.
  static bool FindLoops(std::vector<Block>& blocks,
                        const std::vector<std::pair<size_t, uint32_t>>& jumps) {
    std::map<uint32_t, size_t> places;
    for (size_t i = 0; i < blocks.size(); ++i) {
      for (const uint32_t label : blocks[i].labels) places[label] = i;
    }
    for (const auto& [from, label] : jumps) {
      const auto target = places.find(label);
      if (target == places.end() || target->second > from) continue;
      Block& block = blocks[target->second];
      block.loop_end = std::max(block.loop_end, from + 1);
    }
    // Loops that overlap become one inside the other.
    uint32_t loops = 0;
    for (size_t i = blocks.size(); i-- > 0;) {
      if (blocks[i].loop_end == 0) continue;
      for (size_t k = i + 1; k < blocks[i].loop_end; ++k) {
        blocks[i].loop_end = std::max(blocks[i].loop_end, blocks[k].loop_end);
      }
      ++loops;
    }
    return loops <= kDeepestNesting;
  }

  void EmitDispatch(const std::vector<Block>& blocks) {
    const Operand& number = program_.instructions[next_++].operands[0];
    const Id is_jumping = b_.Local(b_.Bool());
    b_.EmitVoid(Op::OpStore, {is_jumping, b_.ConstantBool(true)});
    const Targets outer = std::exchange(targets_, {.is_jumping = is_jumping});
    EmitBlocks(blocks, 0, blocks.size(), number);
    next_ += 3;  // the ends of the switch and the loop
    targets_ = outer;
  }

  void EmitBlocks(const std::vector<Block>& blocks, size_t first, size_t end,
                  const Operand& number) {
    for (size_t i = first; i < end;) {
      const Block& block = blocks[i];
      if (block.loop_end == 0) {
        EmitBlock(block, number);
        ++i;
        continue;
      }
      const Id header = b_.NewId();
      const Id body = b_.NewId();
      const Id next_round = b_.NewId();
      const Id after = b_.NewId();
      Branch(header);
      Begin(header);
      b_.EmitVoid(Op::OpLoopMerge, {after, next_round, 0});
      Branch(body);
      Begin(body);
      EmitBlock(block, number);
      EmitBlocks(blocks, i + 1, block.loop_end, number);
      b_.EmitVoid(Op::OpBranchConditional, {IsNext(block, number), next_round, after});
      Begin(next_round);
      Branch(header);
      Begin(after);
      i = block.loop_end;
    }
  }

  Id IsNext(const Block& block, const Operand& number) {
    const Id value = Read(number, 1, Kind::kUint);
    Id is_named = 0;
    for (const uint32_t label : block.labels) {
      const Id matches = b_.Emit(Op::OpIEqual, b_.Bool(), {value, b_.Constant(label)});
      is_named = is_named ? b_.Emit(Op::OpLogicalOr, b_.Bool(), {is_named, matches}) : matches;
    }
    const Id is_jumping = b_.Emit(Op::OpLoad, b_.Bool(), {targets_.is_jumping});
    return b_.Emit(Op::OpLogicalAnd, b_.Bool(), {is_jumping, is_named});
  }

  void EmitBlock(const Block& block, const Operand& number) {
    // A switch, because the block may be left from inside of its conditions.
    const Id selector =
        b_.Emit(Op::OpSelect, b_.Uint(), {IsNext(block, number), b_.Constant(1u), b_.Constant(0u)});
    const Id body = b_.NewId();
    const Id after = b_.NewId();
    b_.EmitVoid(Op::OpSelectionMerge, {after, 0});
    b_.EmitVoid(Op::OpSwitch, {selector, after, 1, body});
    Begin(body);
    b_.EmitVoid(Op::OpStore, {targets_.is_jumping, b_.ConstantBool(false)});
    targets_.after = after;
    next_ += block.labels.size();
    EmitStatements();
    Branch(after);
    Begin(after);
  }

  void EmitSwitch(const Instruction& instruction) {
    const Id after = b_.NewId();
    Words operands{Read(instruction.operands[0], 1, Kind::kUint), after};
    std::vector<Id> blocks;
    int depth = 1;
    for (size_t i = next_; depth > 0; ++i) {
      const Instruction& label = program_.instructions[i];
      if (depth == 1 && IsLabel(label.opcode)) {
        if (i == next_ || !IsLabel(program_.instructions[i - 1].opcode)) {
          blocks.push_back(b_.NewId());
        }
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
    is_open_ = false;
    const Targets outer =
        std::exchange(targets_, {.after = after, .next_round = targets_.next_round});
    for (const Id block : blocks) {
      while (IsLabel(program_.instructions[next_].opcode)) ++next_;
      Begin(block);
      EmitStatements();
      Branch(after);
    }
    ++next_;
    targets_ = outer;
    Begin(after);
  }

  // Operands

  Id TypeOf(Kind kind, uint32_t components) {
    switch (kind) {
      case Kind::kFloat:
        return b_.Float(components);
      case Kind::kInt:
        return b_.Int(components);
      case Kind::kBool:
        return b_.Bool(components);
      default:
        return b_.Uint(components);
    }
  }

  Id Cast(Id value, Kind from, Kind to, uint32_t components) {
    const Id type = TypeOf(to, components);
    return type == TypeOf(from, components) ? value : b_.Emit(Op::OpBitcast, type, {value});
  }

  Id IndexValue(const Index& index) {
    const Id constant = b_.Constant(index.value);
    if (index.temp < 0) return constant;
    const Id temp = b_.Emit(Op::OpLoad, b_.Uint(4), {temps_[index.temp]});
    const Id part = b_.Emit(Op::OpCompositeExtract, b_.Uint(), {temp, index.component});
    return b_.Emit(Op::OpIAdd, b_.Uint(), {part, constant});
  }

  Id ArrayElement(Id array, const Index& index, uint32_t length) {
    const Id safe_index =
        b_.Glsl(GLSLstd450UMin, b_.Uint(), {IndexValue(index), b_.Constant(length - 1)});
    return b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Private, b_.Uint(4)),
                   {array, safe_index});
  }

  // The variable behind a register.
  Id Variable(const Operand& operand) {
    switch (operand.type) {
      case OperandType::kTemp:
        return temps_[operand.indices[0].value];
      case OperandType::kIndexableTemp: {
        const auto& temps = program_.indexable_temps;
        const auto temp = std::find_if(temps.begin(), temps.end(), [&](const IndexableTemp& t) {
          return t.id == operand.indices[0].value;
        });
        return ArrayElement(indexable_temps_[temp - temps.begin()], operand.indices[1],
                            temp->registers);
      }
      case OperandType::kInput:
        if (program_.HasInputVertices()) {
          return ArrayElement(interface_.Register(operand.type, operand.indices[1].value),
                              operand.indices[0], program_.InputVertexCount());
        }
        [[fallthrough]];
      case OperandType::kOutput:
        return interface_.Register(operand.type, operand.indices[0].value);
      default:
        return interface_.Register(operand.type, 0);
    }
  }

  // The components that `mask` names, as `kind`, with the operand's modifiers.
  Id Read(const Operand& operand, uint8_t mask, Kind kind) {
    const uint32_t count = std::popcount(mask);
    Id value;
    if (operand.type == OperandType::kImmediate) {
      Words values;
      for (uint32_t i = 0; i < 4; ++i) {
        if (mask >> i & 1) values.push_back(operand.immediate[operand.swizzle[i]]);
      }
      value = b_.ConstantVector(values);
    } else if (operand.type == OperandType::kConstantBuffer) {
      value = SelectComponents(b_, resources_.LoadConstant(operand, IndexValue(operand.indices[2])),
                               mask, operand.swizzle);
    } else {
      value = SelectComponents(b_, b_.Emit(Op::OpLoad, b_.Uint(4), {Variable(operand)}), mask,
                               operand.swizzle);
    }
    return Modify(operand, Cast(value, Kind::kUint, kind, count), kind, count);
  }

  Id Modify(const Operand& operand, Id value, Kind kind, uint32_t count) {
    const Id type = TypeOf(kind, count);
    if (kind == Kind::kBits) {
      // A move changes the sign bit and nothing else.
      constexpr uint32_t kSign = 0x80000000;
      if (operand.absolute) {
        value = b_.Emit(Op::OpBitwiseAnd, type, {value, b_.Constant(~kSign, count)});
      }
      if (operand.negate) {
        value = b_.Emit(Op::OpBitwiseXor, type, {value, b_.Constant(kSign, count)});
      }
      return value;
    }
    const bool is_float = kind == Kind::kFloat;
    if (operand.absolute) {
      value = b_.Glsl(is_float ? GLSLstd450FAbs : GLSLstd450SAbs, type, {value});
    }
    if (operand.negate) value = b_.Emit(is_float ? Op::OpFNegate : Op::OpSNegate, type, {value});
    return value;
  }

  // `value` has a component for each that the destination writes.
  void Write(const Operand& destination, Id value, Kind kind, bool saturate = false) {
    const uint32_t count = std::popcount(destination.mask);
    if (kind == Kind::kBool) {
      value = b_.Emit(Op::OpSelect, b_.Uint(count),
                      {value, b_.Constant(kAllOnes, count), b_.Constant(0u, count)});
      kind = Kind::kUint;
    }
    if (saturate) {
      value = b_.Glsl(GLSLstd450NClamp, b_.Float(count),
                      {Cast(value, kind, Kind::kFloat, count), b_.Constant(0.0f, count),
                       b_.Constant(1.0f, count)});
      kind = Kind::kFloat;
    }
    WriteComponents(b_, Variable(destination), destination.mask,
                    Cast(value, kind, Kind::kUint, count));
  }

  // Instructions

  // The guest's results depend on a product being rounded before it is added.
  Id Exact(Id value) {
    b_.Decorate(value, Decoration::NoContraction);
    return value;
  }

  // Builds a vector from what `component` gives for each component's number.
  template <class Component>
  Id ForEach(uint32_t count, Id vector_type, Component&& component) {
    if (count == 1) return component(0);
    Words parts;
    for (uint32_t i = 0; i < count; ++i) parts.push_back(component(i));
    return b_.Emit(Op::OpCompositeConstruct, vector_type, parts);
  }

  Id Extract(Id vector, uint32_t count, uint32_t component, Id type) {
    return count == 1 ? vector : b_.Emit(Op::OpCompositeExtract, type, {vector, component});
  }

  void EmitSimple(const SimpleInstruction& simple, const Instruction& instruction) {
    const Operand& destination = instruction.operands[0];
    const uint32_t count = std::popcount(destination.mask);
    if (IsDerivative(instruction.opcode)) {
      if (program_.stage != Stage::kPixel) {
        return Write(destination, b_.Constant(0u, count), Kind::kUint);
      }
      b_.Capability(spv::Capability::DerivativeControl);
    }
    Words operands;
    if (simple.op == Op::OpExtInst) operands = {b_.glsl(), simple.glsl};
    for (uint32_t i = 1; i < instruction.operand_count; ++i) {
      operands.push_back(Read(instruction.operands[i], destination.mask, simple.source));
    }
    const Id value = b_.Emit(simple.op, TypeOf(simple.result, count), operands);
    if (simple.op == Op::OpFAdd || simple.op == Op::OpFMul) Exact(value);
    Write(destination, value, simple.result, instruction.saturate);
  }

  void EmitInstruction(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const Operand& destination = operands[0];
    const uint8_t mask = destination.mask;
    const uint32_t count = std::popcount(mask);
    const Id uints = b_.Uint(std::max(count, 1u));
    const Id floats = b_.Float(std::max(count, 1u));
    const auto read = [&](size_t operand, Kind kind) {
      return Read(operands[operand], mask, kind);
    };
    const auto write = [&](Id value, Kind kind) {
      Write(destination, value, kind, instruction.saturate);
    };

    switch (instruction.opcode) {
      case Opcode::kSinCos:
      case Opcode::kUDiv:
      case Opcode::kUMul:
        return EmitTwoResults(instruction);
      case Opcode::kLdRaw:
        return EmitLoadRaw(instruction);
      case Opcode::kStoreRaw:
        return EmitStoreRaw(instruction);
      case Opcode::kAtomicAnd:
        return EmitAtomic(Op::OpAtomicAnd, instruction);
      case Opcode::kAtomicOr:
        return EmitAtomic(Op::OpAtomicOr, instruction);
      case Opcode::kStoreUavTyped:
        return EmitStoreTyped(instruction);
      case Opcode::kEmitStream:
        interface_.StoreOutputs();
        return b_.EmitVoid(Op::OpEmitVertex, {});
      case Opcode::kCutStream:
        return b_.EmitVoid(Op::OpEndPrimitive, {});
      default:
        break;
    }
    // What is left has results alone.
    if (mask == 0) return;
    if (const SimpleInstruction* simple = FindSimple(instruction.opcode)) {
      return EmitSimple(*simple, instruction);
    }

    switch (instruction.opcode) {
      case Opcode::kMovc: {
        const Id chosen = b_.Emit(Op::OpINotEqual, b_.Bool(count),
                                  {read(1, Kind::kUint), b_.Constant(0u, count)});
        return write(
            b_.Emit(Op::OpSelect, uints, {chosen, read(2, Kind::kBits), read(3, Kind::kBits)}),
            Kind::kBits);
      }
      case Opcode::kMad: {
        const Id product =
            Exact(b_.Emit(Op::OpFMul, floats, {read(1, Kind::kFloat), read(2, Kind::kFloat)}));
        return write(Exact(b_.Emit(Op::OpFAdd, floats, {product, read(3, Kind::kFloat)})),
                     Kind::kFloat);
      }
      case Opcode::kIMad:
      case Opcode::kUMad: {
        const Id product = b_.Emit(Op::OpIMul, uints, {read(1, Kind::kUint), read(2, Kind::kUint)});
        return write(b_.Emit(Op::OpIAdd, uints, {product, read(3, Kind::kUint)}), Kind::kUint);
      }
      case Opcode::kDp2:
      case Opcode::kDp4: {
        const uint8_t read_mask = instruction.opcode == Opcode::kDp2 ? 0x3 : 0xF;
        const Id dot = Exact(b_.Emit(Op::OpDot, b_.Float(),
                                     {Read(operands[1], read_mask, Kind::kFloat),
                                      Read(operands[2], read_mask, Kind::kFloat)}));
        return write(ForEach(count, floats, [&](uint32_t) { return dot; }), Kind::kFloat);
      }
      case Opcode::kRcp:
        return write(b_.Emit(Op::OpFDiv, floats, {b_.Constant(1.0f, count), read(1, Kind::kFloat)}),
                     Kind::kFloat);
      case Opcode::kFtoI:
        return write(ToInteger(read(1, Kind::kFloat), count, true), Kind::kUint);
      case Opcode::kFtoU:
        return write(ToInteger(read(1, Kind::kFloat), count, false), Kind::kUint);
      case Opcode::kIShl:
        return write(
            Shift(Op::OpShiftLeftLogical, read(1, Kind::kUint), read(2, Kind::kUint), count),
            Kind::kUint);
      case Opcode::kIShr:
        return write(
            Shift(Op::OpShiftRightArithmetic, read(1, Kind::kUint), read(2, Kind::kUint), count),
            Kind::kUint);
      case Opcode::kUShr:
        return write(
            Shift(Op::OpShiftRightLogical, read(1, Kind::kUint), read(2, Kind::kUint), count),
            Kind::kUint);
      case Opcode::kFirstBitHi: {
        const Id source = read(1, Kind::kUint);
        const Id from_below = b_.Glsl(GLSLstd450FindUMsb, uints, {source});
        const Id from_top = b_.Emit(Op::OpISub, uints, {b_.Constant(31u, count), from_below});
        const Id is_zero = b_.Emit(Op::OpIEqual, b_.Bool(count), {source, b_.Constant(0u, count)});
        return write(
            b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(kAllOnes, count), from_top}),
            Kind::kUint);
      }
      case Opcode::kUBfe: {
        const Id shifted =
            Shift(Op::OpShiftRightLogical, read(3, Kind::kUint), read(2, Kind::kUint), count);
        return write(
            b_.Emit(Op::OpBitwiseAnd, uints, {shifted, LowBits(read(1, Kind::kUint), count)}),
            Kind::kUint);
      }
      case Opcode::kIBfe:
        return write(ExtractSigned(instruction, count), Kind::kUint);
      case Opcode::kBfi: {
        const Id offset = read(2, Kind::kUint);
        const Id field =
            Shift(Op::OpShiftLeftLogical, LowBits(read(1, Kind::kUint), count), offset, count);
        const Id inserted = Shift(Op::OpShiftLeftLogical, read(3, Kind::kUint), offset, count);
        const Id kept = b_.Emit(Op::OpBitwiseAnd, uints,
                                {read(4, Kind::kUint), b_.Emit(Op::OpNot, uints, {field})});
        return write(b_.Emit(Op::OpBitwiseOr, uints,
                             {kept, b_.Emit(Op::OpBitwiseAnd, uints, {inserted, field})}),
                     Kind::kUint);
      }
      case Opcode::kF32toF16: {
        const Id source = read(1, Kind::kFloat);
        return write(ForEach(count, uints,
                             [&](uint32_t i) {
                               const Id value = Extract(source, count, i, b_.Float());
                               const Id pair = b_.Emit(Op::OpCompositeConstruct, b_.Float(2),
                                                       {value, b_.Constant(0.0f)});
                               return b_.Glsl(GLSLstd450PackHalf2x16, b_.Uint(), {pair});
                             }),
                     Kind::kUint);
      }
      case Opcode::kF16toF32: {
        const Id source = read(1, Kind::kUint);
        return write(ForEach(count, floats,
                             [&](uint32_t i) {
                               const Id value = Extract(source, count, i, b_.Uint());
                               const Id pair =
                                   b_.Glsl(GLSLstd450UnpackHalf2x16, b_.Float(2), {value});
                               return b_.Emit(Op::OpCompositeExtract, b_.Float(), {pair, 0});
                             }),
                     Kind::kFloat);
      }
      case Opcode::kSampleL:
      case Opcode::kSampleD:
        return EmitSample(instruction);
      case Opcode::kLod:
        return EmitQueryLod(instruction);
      case Opcode::kLd:
      case Opcode::kLdMs:
      case Opcode::kLdUavTyped:
        return EmitLoadTexel(instruction);
      default:
        break;
    }
  }

  // Shift counts and field positions have five bits.
  Id Shift(Op op, Id value, Id amount, uint32_t count) {
    const Id type = b_.Uint(count);
    return b_.Emit(op, type,
                   {value, b_.Emit(Op::OpBitwiseAnd, type, {amount, b_.Constant(31u, count)})});
  }

  // `width` ones.
  Id LowBits(Id width, uint32_t count) {
    const Id one = b_.Constant(1u, count);
    return b_.Emit(Op::OpISub, b_.Uint(count),
                   {Shift(Op::OpShiftLeftLogical, one, width, count), one});
  }

  // Moves the field to the top, where the sign is, and back.
  Id ExtractSigned(const Instruction& instruction, uint32_t count) {
    const uint8_t mask = instruction.operands[0].mask;
    const Id uints = b_.Uint(count);
    const Id width =
        b_.Emit(Op::OpBitwiseAnd, uints,
                {Read(instruction.operands[1], mask, Kind::kUint), b_.Constant(31u, count)});
    const Id shifted =
        Shift(Op::OpShiftRightArithmetic, Read(instruction.operands[3], mask, Kind::kUint),
              Read(instruction.operands[2], mask, Kind::kUint), count);
    const Id room = b_.Emit(Op::OpISub, uints, {b_.Constant(32u, count), width});
    const Id field = Shift(Op::OpShiftRightArithmetic,
                           Shift(Op::OpShiftLeftLogical, shifted, room, count), room, count);
    const Id is_empty = b_.Emit(Op::OpIEqual, b_.Bool(count), {width, b_.Constant(0u, count)});
    return b_.Emit(Op::OpSelect, uints, {is_empty, b_.Constant(0u, count), field});
  }

  // Truncates, clamps to the type's range and turns NaN into 0.
  Id ToInteger(Id value, uint32_t count, bool is_signed) {
    const float lowest = is_signed ? -2147483648.0f : 0.0f;
    const float end = is_signed ? 2147483648.0f : 4294967296.0f;
    const uint32_t highest = is_signed ? 0x7FFFFFFF : kAllOnes;
    const Id uints = b_.Uint(count);
    const Id bools = b_.Bool(count);
    const Id clamped =
        b_.Glsl(GLSLstd450NClamp, b_.Float(count),
                {value, b_.Constant(lowest, count), b_.Constant(std::nextafter(end, 0.0f), count)});
    const Id converted =
        Cast(b_.Emit(is_signed ? Op::OpConvertFToS : Op::OpConvertFToU,
                     TypeOf(is_signed ? Kind::kInt : Kind::kUint, count), {clamped}),
             is_signed ? Kind::kInt : Kind::kUint, Kind::kUint, count);
    const Id is_above =
        b_.Emit(Op::OpFOrdGreaterThanEqual, bools, {value, b_.Constant(end, count)});
    const Id in_range =
        b_.Emit(Op::OpSelect, uints, {is_above, b_.Constant(highest, count), converted});
    const Id is_nan = b_.Emit(Op::OpFUnordNotEqual, bools, {value, value});
    return b_.Emit(Op::OpSelect, uints, {is_nan, b_.Constant(0u, count), in_range});
  }

  // Either result may be dropped, and each has a mask of its own.
  void EmitTwoResults(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    std::array<Id, 2> values{};
    std::array<Kind, 2> kinds{Kind::kUint, Kind::kUint};
    // Both are computed first: a destination may be a source, too.
    for (size_t i = 0; i < 2; ++i) {
      const uint8_t mask = operands[i].mask;
      if (mask == 0) continue;
      const uint32_t count = std::popcount(mask);
      const Id uints = b_.Uint(count);
      if (instruction.opcode == Opcode::kSinCos) {
        values[i] = b_.Glsl(i == 0 ? GLSLstd450Sin : GLSLstd450Cos, b_.Float(count),
                            {Read(operands[2], mask, Kind::kFloat)});
        kinds[i] = Kind::kFloat;
        continue;
      }
      const Id left = Read(operands[2], mask, Kind::kUint);
      const Id right = Read(operands[3], mask, Kind::kUint);
      if (instruction.opcode == Opcode::kUMul) {
        values[i] =
            i == 0 ? HighProduct(left, right, count) : b_.Emit(Op::OpIMul, uints, {left, right});
      } else {
        const Id is_zero = b_.Emit(Op::OpIEqual, b_.Bool(count), {right, b_.Constant(0u, count)});
        const Id divisor = b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(1u, count), right});
        const Id result = b_.Emit(i == 0 ? Op::OpUDiv : Op::OpUMod, uints, {left, divisor});
        values[i] = b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(kAllOnes, count), result});
      }
    }
    for (size_t i = 0; i < 2; ++i) {
      if (values[i]) Write(operands[i], values[i], kinds[i], instruction.saturate);
    }
  }

  Id HighProduct(Id left, Id right, uint32_t count) {
    const Id uints = b_.Uint(count);
    const Id both =
        b_.Emit(Op::OpUMulExtended, b_.Type(Op::OpTypeStruct, {uints, uints}), {left, right});
    return b_.Emit(Op::OpCompositeExtract, uints, {both, 1});
  }

  // Textures and buffers

  // Picks the components that the destination wants of what a texture gave.
  void WriteTexel(const Instruction& instruction, const Operand& resource, Id texel, Kind kind) {
    const Operand& destination = instruction.operands[0];
    Write(
        destination,
        SelectComponents(b_, Cast(texel, kind, Kind::kUint, 4), destination.mask, resource.swizzle),
        Kind::kBits, instruction.saturate);
  }

  static Kind KindOf(ComponentType components) {
    switch (components) {
      case ComponentType::kFloat:
        return Kind::kFloat;
      case ComponentType::kSint:
        return Kind::kInt;
      default:
        return Kind::kUint;
    }
  }

  static constexpr uint8_t FirstComponents(uint32_t count) { return (1 << count) - 1; }

  Id SampledImage(const Texture& texture, const Operand& sampler) {
    return b_.Emit(Op::OpSampledImage, b_.Type(Op::OpTypeSampledImage, {texture.image_type}),
                   {texture.image, resources_.LoadSampler(sampler)});
  }

  void EmitSample(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const Texture texture = resources_.LoadTexture(operands[2]);
    const ViewDimension dimension = texture.declaration->dimension;
    const uint32_t coordinates = CoordinateCount(dimension);
    // The layer of an array has no gradient and no offset.
    const uint32_t directions = dimension == ViewDimension::k2DArray ? 2 : coordinates;
    Words arguments{SampledImage(texture, operands[3]),
                    Read(operands[1], FirstComponents(coordinates), Kind::kFloat)};
    constexpr size_t kFlags = 2;
    uint32_t flags = 0;
    arguments.push_back(flags);
    if (instruction.opcode == Opcode::kSampleL) {
      flags = static_cast<uint32_t>(spv::ImageOperandsMask::Lod);
      arguments.push_back(Read(operands[4], 1, Kind::kFloat));
    } else {
      flags = static_cast<uint32_t>(spv::ImageOperandsMask::Grad);
      arguments.push_back(Read(operands[4], FirstComponents(directions), Kind::kFloat));
      arguments.push_back(Read(operands[5], FirstComponents(directions), Kind::kFloat));
    }
    if (HasOffset(instruction) && dimension != ViewDimension::kCube) {
      flags |= static_cast<uint32_t>(spv::ImageOperandsMask::ConstOffset);
      arguments.push_back(TexelOffset(instruction, directions));
    }
    arguments[kFlags] = flags;
    const Kind kind = KindOf(texture.declaration->components);
    WriteTexel(instruction, operands[2],
               b_.Emit(Op::OpImageSampleExplicitLod, TypeOf(kind, 4), arguments), kind);
  }

  static bool HasOffset(const Instruction& instruction) {
    return instruction.texel_offset != std::array<int8_t, 3>{};
  }

  Id TexelOffset(const Instruction& instruction, uint32_t count) {
    Words parts;
    for (uint32_t i = 0; i < count; ++i) {
      parts.push_back(b_.Constant(int32_t{instruction.texel_offset[i]}));
    }
    return b_.ConstantComposite(b_.Int(count), parts);
  }

  // x: the level that would be read, y: the same before it is clamped.
  void EmitQueryLod(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    if (program_.stage != Stage::kPixel) {
      const uint32_t count = std::popcount(operands[0].mask);
      return Write(operands[0], b_.Constant(0u, count), Kind::kUint);
    }
    b_.Capability(spv::Capability::ImageQuery);
    const Texture texture = resources_.LoadTexture(operands[2]);
    const uint32_t directions = texture.declaration->dimension == ViewDimension::k2DArray
                                    ? 2
                                    : CoordinateCount(texture.declaration->dimension);
    const Id levels = b_.Emit(Op::OpImageQueryLod, b_.Float(2),
                              {SampledImage(texture, operands[3]),
                               Read(operands[1], FirstComponents(directions), Kind::kFloat)});
    const Id zero = b_.Constant(0.0f);
    const Id texel = b_.Emit(Op::OpCompositeConstruct, b_.Float(4), {levels, zero, zero});
    WriteTexel(instruction, operands[2], texel, Kind::kFloat);
  }

  void EmitLoadTexel(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const Texture texture = resources_.LoadTexture(operands[2]);
    const ViewDimension dimension = texture.declaration->dimension;
    const uint32_t count = CoordinateCount(dimension);
    Id coordinates = Read(operands[1], FirstComponents(count), Kind::kInt);
    if (HasOffset(instruction)) {
      coordinates =
          b_.Emit(Op::OpIAdd, b_.Int(count), {coordinates, TexelOffset(instruction, count)});
    }
    Words arguments{texture.image, coordinates};
    Op op = Op::OpImageFetch;
    if (instruction.opcode == Opcode::kLdUavTyped) {
      op = Op::OpImageRead;
      b_.Capability(spv::Capability::StorageImageReadWithoutFormat);
    } else if (dimension == ViewDimension::k2DMultisampled) {
      arguments.push_back(static_cast<uint32_t>(spv::ImageOperandsMask::Sample));
      arguments.push_back(Read(operands[3], 1, Kind::kInt));
    } else if (dimension != ViewDimension::kBuffer) {
      constexpr uint8_t kLevel = 0x8;
      arguments.push_back(static_cast<uint32_t>(spv::ImageOperandsMask::Lod));
      arguments.push_back(Read(operands[1], kLevel, Kind::kInt));
    }
    const Kind kind = KindOf(texture.declaration->components);
    WriteTexel(instruction, operands[2], b_.Emit(op, TypeOf(kind, 4), arguments), kind);
  }

  void EmitStoreTyped(const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const Texture texture = resources_.LoadTexture(operands[0]);
    const uint32_t count = CoordinateCount(texture.declaration->dimension);
    const Kind kind = KindOf(texture.declaration->components);
    b_.EmitVoid(Op::OpImageWrite,
                {texture.image, Read(operands[1], FirstComponents(count), Kind::kInt),
                 Read(operands[2], kAllComponents, kind)});
  }

  // A raw buffer's byte address as the number of a word.
  Id WordIndex(const Operand& address) {
    return b_.Emit(Op::OpShiftRightLogical, b_.Uint(),
                   {Read(address, 1, Kind::kUint), b_.Constant(2u)});
  }

  Resources::Word RawWord(const Operand& buffer, Id first, uint32_t number) {
    return resources_.RawWord(buffer, b_.Emit(Op::OpIAdd, b_.Uint(), {first, b_.Constant(number)}));
  }

  void EmitLoadRaw(const Instruction& instruction) {
    const Operand& destination = instruction.operands[0];
    const Operand& buffer = instruction.operands[2];
    if (destination.mask == 0) return;
    const Id first = WordIndex(instruction.operands[1]);
    Words parts;
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(destination.mask >> i & 1)) continue;
      const Resources::Word word = RawWord(buffer, first, buffer.swizzle[i]);
      const Id value = b_.Emit(Op::OpLoad, b_.Uint(), {word.address, kAligned, kWordSize});
      parts.push_back(b_.Emit(Op::OpSelect, b_.Uint(), {word.in_range, value, b_.Constant(0u)}));
    }
    Write(destination,
          ForEach(parts.size(), b_.Uint(parts.size()), [&](uint32_t i) { return parts[i]; }),
          Kind::kUint);
  }

  void EmitStoreRaw(const Instruction& instruction) {
    const Operand& buffer = instruction.operands[0];
    const uint32_t count = std::popcount(buffer.mask);
    if (count == 0) return;
    const Id first = WordIndex(instruction.operands[1]);
    const Id values = Read(instruction.operands[2], buffer.mask, Kind::kUint);
    for (uint32_t i = 0; i < count; ++i) {
      const Id value = Extract(values, count, i, b_.Uint());
      const Resources::Word word = RawWord(buffer, first, i);
      EmitWhen(word.in_range, [&] {
        b_.EmitVoid(Op::OpStore, {word.address, value, kAligned, kWordSize});
      });
    }
  }

  void EmitAtomic(Op op, const Instruction& instruction) {
    const Resources::Word word =
        resources_.RawWord(instruction.operands[0], WordIndex(instruction.operands[1]));
    const Id value = Read(instruction.operands[2], 1, Kind::kUint);
    const Id device = b_.Constant(static_cast<uint32_t>(spv::Scope::Device));
    const Id relaxed = b_.Constant(0u);
    EmitWhen(word.in_range, [&] {
      b_.Emit(op, b_.Uint(), {word.address, device, relaxed, value});
    });
  }

  static constexpr uint32_t kWordSize = 4;
  static constexpr auto kAligned = static_cast<uint32_t>(spv::MemoryAccessMask::Aligned);

  // Where a break and a continue go. In a program with jumps a continue is one: it is noted in
  // `is_jumping`, and leaves the block.
  struct Targets {
    Id after = 0;
    Id next_round = 0;
    Id is_jumping = 0;
  };

  const Program& program_;
  Shader& shader_;
  SpirvBuilder b_;
  Resources resources_;
  StageInterface interface_;
  std::vector<Id> temps_;
  std::vector<Id> indexable_temps_;
  size_t next_ = 0;
  bool is_open_ = true;
  Targets targets_;
};

}  // namespace

Shader Translate(std::span<const uint8_t> code, const Options& options) {
  if (IsSpirv(code)) return AdoptSpirv(code, options);
  Shader shader{};
  Container container;
  Program program;
  shader.error = ReadContainer(code, container);
  if (shader.error.empty()) shader.error = ReadProgram(container.code, program);
  if (shader.error.empty()) shader.error = CheckInterface(container, program);
  if (!shader.error.empty()) return shader;

  shader.stage = program.stage;
  Translator(container, program, options, shader).Run();
  shader.inputs = std::move(container.inputs);
  shader.outputs = std::move(container.outputs);
  shader.patch_constants = std::move(container.patch_constants);
  return shader;
}

}  // namespace platform::shader
