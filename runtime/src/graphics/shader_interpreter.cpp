/*
 * Runs a guest shader on the CPU. Execute makes an Invocation, whose Run steps through the
 * control-flow instructions; the exec kinds pass a clause to ExecuteClause, which sends each of
 * its instructions to ExecuteFetch or ExecuteAlu. Fetches turn guest memory into register values,
 * and ALU instructions combine registers and constants into registers or exports. The predicate,
 * a0 and ps in alu_ and the innermost loop's index are the state that links one instruction to
 * later ones. Registers belong to the interpreter, not to the run, so they hold what was there
 * before it and keep what it leaves.
 */
#include "zub/graphics/shader_interpreter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "clamp.h"
#include "shader_arithmetic.h"
#include "zub/graphics/trace_writer.h"
#include "zub/memory/memory.h"

namespace zub::graphics {
namespace {

using Vector = ShaderInterpreter::Vector;

constexpr uint32_t kStackDepth = 4;  // of loops, and of calls
// A jump can go back, and a draw runs its shader many thousand times.
constexpr uint32_t kMostControlFlowSteps = 4096;
constexpr uint32_t kAllComponents = 0b1111;

// What a fetch writes to a component, after the four of its result.
enum FetchSwizzle : uint32_t { kFetchZero = 4, kFetchOne = 5, kFetchKeep = 7 };

// Three bits for each component, X lowest. X, Y, Z, W in their own places is 0 | 1 << 3 | 2 << 6 |
// 3 << 9 = 0x688.
uint32_t FetchSwizzleOf(uint32_t swizzle, uint32_t component) {
  return swizzle >> 3 * component & 7;
}

// The sign survives: a tiny negative value becomes -0.
float FlushDenormal(float value) {
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}

// The guest's half float has neither denormals nor infinities.
float DecodeHalf(uint32_t half) {
  // The sign moves from bit 15 to bit 31.
  const uint32_t sign = (half & 0x8000) << 16;
  const uint32_t magnitude = half & 0x7FFF;
  // The exponent's bias goes from 15 to 127, hence the 112. 0x3C00 becomes 0x07800000 + 0x38000000
  // = 0x3F800000, which is 1.0. An exponent of 0 gives a signed zero, and 0x7C00, infinity in an
  // IEEE half, gives 65536.
  return std::bit_cast<float>(magnitude < 0x400 ? sign : sign | ((magnitude << 13) + (112 << 23)));
}

// `bits` must hold nothing above `width`, and `width` must be 1 to 32, since a shift by 32 is
// undefined. DecodeElement stops at a width of 0.
float DecodeFixedPoint(uint32_t bits, uint32_t width, const UcodeVertexFetchInstruction& fetch) {
  const auto largest = static_cast<float>(UINT32_MAX >> (32 - width));
  if (!fetch.is_signed) return fetch.is_integer ? bits : bits / largest;
  // Extends the sign: the field is moved up to bit 31 and shifted back arithmetically. 0x80 in 8
  // bits becomes -128.
  const auto value = static_cast<float>(static_cast<int32_t>(bits << (32 - width)) >> (32 - width));
  if (fetch.is_integer) return value;
  if (fetch.signed_conversion_mode == SignedConversionMode::kFullRange) {
    // Both ends are reached exactly, but zero is not: in 8 bits -128 gives -255 / 255 = -1, 127
    // gives 1, and 0 gives 1 / 255.
    return (2 * value + 1) / largest;
  }
  // Zero is exact here, and the lowest value needs the clamp: -128 / 127 would lie below -1.
  return std::max(value / static_cast<float>(INT32_MAX >> (32 - width)), -1.0f);
}

Vector DecodeElement(const std::array<uint32_t, 4>& words,
                     const UcodeVertexFetchInstruction& fetch) {
  Vector element{};
  const VertexFormatInfo* const format = FindVertexFormat(fetch.format);
  // An unknown format gives four zeros. The first width of 0 ends the element, and the components
  // after it stay zero.
  for (uint32_t i = 0; format && i < element.size() && format->widths[i]; ++i) {
    const uint32_t width = format->widths[i];
    const uint32_t bits = words[format->word(i)] >> format->shift(i) & UINT32_MAX >> (32 - width);
    if (format->numbers == VertexNumbers::kFixedPoint) {
      element[i] = DecodeFixedPoint(bits, width, fetch);
    } else {
      // A float that does not fill a word is taken as a half.
      element[i] = width == 32 ? std::bit_cast<float>(bits) : DecodeHalf(bits);
    }
    // Scales by a power of two whatever the format: an exp_adjust of -1 halves the value.
    element[i] = std::ldexp(element[i], fetch.exp_adjust);
  }
  return element;
}

// One of an ALU instruction's three.
struct Source {
  // For a register, its index together with flags, which Load takes apart; for a constant, the
  // index before any relative offset.
  uint32_t number;
  bool is_register;
  uint32_t swizzle;
  bool negate;
  bool constant_is_relative;
};

// An instruction has two relative flags for three sources. The first flag belongs to the first
// source that is a constant, the second to those after it. With a register in source1 and
// constants in the others, source2 takes the first flag and source3 the second. Load ignores the
// flag of a register.
std::array<Source, 3> SourcesOf(const UcodeAluInstruction& alu) {
  const auto source = [&alu](uint32_t number, bool is_register, uint32_t swizzle, bool negate,
                             bool is_first_constant) {
    return Source{number, is_register, swizzle, negate,
                  is_first_constant ? alu.first_constant_is_relative != 0
                                    : alu.second_constant_is_relative != 0};
  };
  return {
      source(alu.source1, alu.source1_is_register, alu.source1_swizzle, alu.source1_negate, true),
      source(alu.source2, alu.source2_is_register, alu.source2_swizzle, alu.source2_negate,
             alu.source1_is_register),
      source(alu.source3, alu.source3_is_register, alu.source3_swizzle, alu.source3_negate,
             alu.source1_is_register && alu.source2_is_register)};
}

}  // namespace

// One run.
class ShaderInterpreter::Invocation {
 public:
  explicit Invocation(ShaderInterpreter& interpreter)
      : interpreter_(interpreter),
        regs_(interpreter.register_file_),
        microcode_(interpreter.microcode_) {}

  // True only if an ending clause was executed. Running past the microcode, using up the steps and
  // a clause out of bounds all give false.
  bool Run() {
    // Three words hold two control-flow instructions. The division comes first, so an incomplete
    // group at the end does not count: 13 words give 8.
    const size_t instruction_count = microcode_.size() / 3 * 2;
    for (uint32_t step = 0; step < kMostControlFlowSteps && next_ < instruction_count && !ended_;
         ++step) {
      // next_ moves on before the instruction runs, so that a jump can overwrite it and a call can
      // save it as the return address.
      if (!ExecuteControlFlow(ReadControlFlowInstruction(microcode_, next_++))) return false;
    }
    return ended_;
  }

 private:
  struct Loop {
    xenos::LoopConstant constant;
    // Completed rounds. The value stays in its slot after the loop ends, for a start with
    // is_repeat.
    uint32_t iteration;
  };

  bool ExecuteControlFlow(UcodeControlFlowInstruction instruction);
  bool ExecuteClause(UcodeExec exec);
  void StartLoop(UcodeLoop start);
  void EndLoop(UcodeLoop end);
  bool IsTaken(UcodeBranch branch) const;

  void ExecuteFetch(UcodeInstruction instruction);
  void LocateVertex(const UcodeVertexFetchInstruction& fetch);
  Vector FetchElement(const UcodeVertexFetchInstruction& fetch);

  void ExecuteAlu(const UcodeAluInstruction& alu);
  Vector Load(const Source& source, const UcodeAluInstruction& alu);
  std::array<float, 2> LoadScalarOperands(Source source, const UcodeAluInstruction& alu);
  void Export(const UcodeAluInstruction& alu, const Vector& vector, float scalar);

  int32_t LoopIndex() const;
  Vector& Register(uint32_t index, bool is_relative);
  Vector Constant(int32_t index) const;

  ShaderInterpreter& interpreter_;
  const RegisterFile& regs_;
  const std::span<const uint32_t> microcode_;

  // Counts control-flow instructions, not words.
  uint32_t next_ = 0;
  bool ended_ = false;
  std::array<uint32_t, kStackDepth> returns_{};
  uint32_t call_depth_ = 0;
  // Entries below loop_depth_ are running; the one at loop_depth_ may still hold the iteration of
  // a loop that has ended.
  std::array<Loop, kStackDepth> loops_{};
  uint32_t loop_depth_ = 0;

  AluState alu_;
  uint32_t vertex_fetch_constant_ = 0;  // of the last full fetch
  // Signed and wide, so that an index far outside the buffer, or a negative one, does not wrap
  // round into it.
  int64_t vertex_address_words_ = 0;
};

bool ShaderInterpreter::Execute() { return Invocation(*this).Run(); }

// Control flow.

bool ShaderInterpreter::Invocation::ExecuteControlFlow(UcodeControlFlowInstruction instruction) {
  using enum ControlFlowOpcode;
  const auto exec = instruction.As<UcodeExec>();
  switch (instruction.opcode()) {
    case kExec:
    case kExecEnd:
      return ExecuteClause(exec);
    case kCondExec:
    case kCondExecEnd:
    case kCondExecPredClean:
    case kCondExecPredCleanEnd:
      // All four test a bool constant, not p0, whatever their names say. A clause that is skipped
      // counts as success and does not end the run, even if its opcode is an ending one.
      return regs_.GetBoolConstant(instruction.As<UcodeCondExec>().bool_constant) !=
                 exec.condition ||
             ExecuteClause(exec);
    case kCondExecPred:
    case kCondExecPredEnd:
      return alu_.predicate != exec.condition || ExecuteClause(exec);
    case kLoopStart:
      StartLoop(instruction.As<UcodeLoop>());
      break;
    case kLoopEnd:
      EndLoop(instruction.As<UcodeLoop>());
      break;
    case kCall:
      // At full depth a call is passed over like one that is not taken, which keeps returns_
      // within bounds.
      if (call_depth_ < kStackDepth && IsTaken(instruction.As<UcodeBranch>())) {
        returns_[call_depth_++] = std::exchange(next_, instruction.target());
      }
      break;
    case kReturn:
      // Without a call to return from, execution goes on with the next instruction.
      if (call_depth_) next_ = returns_[--call_depth_];
      break;
    case kJump:
      if (IsTaken(instruction.As<UcodeBranch>())) next_ = instruction.target();
      break;
    case kAlloc:
      if (ExportSink* const sink = interpreter_.export_sink_) {
        const auto alloc = instruction.As<UcodeAlloc>();
        sink->AllocateExport(alloc.type, alloc.size);
      }
      break;
    default:
      break;
  }
  return true;
}

// False when the clause lies outside the microcode.
bool ShaderInterpreter::Invocation::ExecuteClause(UcodeExec exec) {
  using enum ControlFlowOpcode;
  for (uint32_t i = 0; i < exec.count; ++i) {
    // Addresses count instructions of three words, from the start of the microcode.
    if (exec.address + i >= microcode_.size() / 3) return false;
    const UcodeInstruction instruction = ReadInstruction(microcode_, exec.address + i);
    // Two bits for each instruction, of which the lower chooses a fetch. With a sequence of 0b0100
    // the first instruction is an ALU one and the second a fetch.
    if (exec.sequence >> 2 * i & 1) {
      ExecuteFetch(instruction);
    } else {
      ExecuteAlu(instruction.As<UcodeAluInstruction>());
    }
  }
  ended_ = exec.opcode == kExecEnd || exec.opcode == kCondExecEnd ||
           exec.opcode == kCondExecPredEnd || exec.opcode == kCondExecPredCleanEnd;
  return true;
}

void ShaderInterpreter::Invocation::StartLoop(UcodeLoop start) {
  if (loop_depth_ < kStackDepth) {
    Loop& loop = loops_[loop_depth_];
    loop.constant = regs_.GetLoopConstant(start.loop_constant);
    // A repeating start goes on from the iteration that the last loop at this depth left in the
    // slot.
    if (!start.is_repeat) loop.iteration = 0;
    if (loop.iteration < loop.constant.count) {
      ++loop_depth_;
      return;
    }
  }
  // A count that is used up, or zero, skips the body, and so does a full stack.
  next_ = start.target;
}

void ShaderInterpreter::Invocation::EndLoop(UcodeLoop end) {
  // An end that no running loop belongs to does nothing.
  if (!loop_depth_) return;
  Loop& loop = loops_[loop_depth_ - 1];
  const bool breaks = end.is_predicated_break && alu_.predicate == end.condition;
  // The increment comes first and happens on a break too. With a count of 3 it gives 1 and 2,
  // which go back, then 3, which leaves. The target has to lie after the loop's start: running
  // that again would push another level.
  if (++loop.iteration < loop.constant.count && !breaks) {
    next_ = end.target;
  } else {
    --loop_depth_;
  }
}

bool ShaderInterpreter::Invocation::IsTaken(UcodeBranch branch) const {
  if (branch.is_unconditional) return true;
  const bool value =
      branch.is_predicated ? alu_.predicate : regs_.GetBoolConstant(branch.bool_constant);
  return value == branch.condition;
}

// Fetches.

// All kinds have their predicate and their destination in the same bits.
void ShaderInterpreter::Invocation::ExecuteFetch(UcodeInstruction instruction) {
  const auto fetch = instruction.As<UcodeVertexFetchInstruction>();
  if (fetch.is_predicated && alu_.predicate != fetch.predicate_condition) return;
  Vector result{};
  if (instruction.is_vertex_fetch()) {
    // A mini fetch reads from the vertex that the last full fetch located, usually at another
    // offset.
    if (!fetch.is_mini_fetch) LocateVertex(fetch);
    result = FetchElement(fetch);
  }
  // The destination is taken only now, after LocateVertex has read the source, so both may be the
  // same register.
  Vector& destination = Register(fetch.dest, fetch.dest_is_relative);
  for (uint32_t i = 0; i < destination.size(); ++i) {
    const uint32_t source = FetchSwizzleOf(fetch.dest_swizzle, i);
    if (source < kFetchZero) {
      destination[i] = result[source];
    } else if (source != kFetchKeep) {
      destination[i] = source == kFetchOne;
    }
  }
}

void ShaderInterpreter::Invocation::LocateVertex(const UcodeVertexFetchInstruction& fetch) {
  // Converting a float that int64_t cannot hold is undefined, so the index is limited first.
  constexpr float kFarOutside = 0x1p32f;
  float index = Register(fetch.source, fetch.source_is_relative)[fetch.source_component];
  // With the floor below this rounds to the nearest: 2.7 becomes 3.2 and then 3, where it would
  // otherwise be 2.
  if (fetch.is_index_rounded) index += 0.5f;
  vertex_fetch_constant_ = fetch.fetch_constant();
  vertex_address_words_ =
      regs_.GetVertexFetchConstant(vertex_fetch_constant_).address_words +
      fetch.stride_words *
          static_cast<int64_t>(std::floor(Clamp(index, -kFarOutside, kFarOutside)));
}

// What lies outside the buffer reads as zero.
Vector ShaderInterpreter::Invocation::FetchElement(const UcodeVertexFetchInstruction& fetch) {
  const xenos::VertexFetchConstant buffer = regs_.GetVertexFetchConstant(vertex_fetch_constant_);
  uint32_t components = 0;
  // Collects which components of the result the swizzle uses. X, X, one, keep sets bits 0, 5 and
  // 7; the mask below leaves bit 0, so only words that hold X are read.
  for (uint32_t i = 0; i < 4; ++i) components |= 1u << FetchSwizzleOf(fetch.dest_swizzle, i);
  const uint32_t used_words =
      GetVertexFormatUsedWordMask(fetch.format, components & kAllComponents);

  std::array<uint32_t, 4> words{};
  for (uint32_t i = 0; i < words.size(); ++i) {
    const int64_t word = vertex_address_words_ + fetch.offset_words + i;
    const int64_t offset = word - buffer.address_words;
    // Each word is checked alone: an element across the buffer's end keeps the words that lie
    // inside.
    if (!(used_words >> i & 1) || offset < 0 || offset >= buffer.size_words) continue;
    const auto address = static_cast<uint32_t>(word * sizeof(uint32_t));
    std::memcpy(&words[i], interpreter_.memory_reader_.Read(address, sizeof(uint32_t)),
                sizeof(uint32_t));
    // The swap has to come before decoding, since the format's shifts apply to the swapped word.
    words[i] = xenos::SwapWord(words[i], buffer.endian);
  }
  return DecodeElement(words, fetch);
}

// ALU instructions.

void ShaderInterpreter::Invocation::ExecuteAlu(const UcodeAluInstruction& alu) {
  if (alu.is_predicated && alu_.predicate != alu.predicate_condition) return;
  const std::array<Source, 3> sources = SourcesOf(alu);

  Vector vector{};
  // An opcode that changes state has to run even if it writes no component.
  if (alu.vector_write_mask || GetAluOpcodeInfo(alu.vector_opcode).changed_state) {
    vector = ComputeVector(alu.vector_opcode, Load(sources[0], alu), Load(sources[1], alu),
                           Load(sources[2], alu), alu_);
  }
  if (alu.vector_saturate) std::ranges::transform(vector, vector.begin(), Saturate);

  // Both halves read their registers before either writes one, so the scalar half never sees the
  // vector half's result.
  const auto [a, b] = LoadScalarOperands(sources[2], alu);
  // ps keeps the value from before saturation; only what is written or exported is saturated.
  alu_.previous_scalar = ComputeScalar(alu.scalar_opcode, a, b, alu_);
  const float scalar = alu.scalar_saturate ? Saturate(alu_.previous_scalar) : alu_.previous_scalar;

  if (alu.is_export) {
    Export(alu, vector, scalar);
    return;
  }
  Vector& vector_dest = Register(alu.vector_dest, alu.vector_dest_is_relative);
  Vector& scalar_dest = Register(alu.scalar_dest, alu.scalar_dest_is_relative);
  // Both destinations may be the same register. Where both masks name a component, the scalar is
  // written last and wins.
  for (uint32_t i = 0; i < vector.size(); ++i) {
    if (alu.vector_write_mask >> i & 1) vector_dest[i] = vector[i];
    if (alu.scalar_write_mask >> i & 1) scalar_dest[i] = scalar;
  }
}

Vector ShaderInterpreter::Invocation::Load(const Source& source, const UcodeAluInstruction& alu) {
  const auto named = std::bit_cast<UcodeSourceRegister>(static_cast<uint8_t>(source.number));
  const int32_t constant_offset = !source.constant_is_relative       ? 0
                                  : alu.constants_are_relative_to_a0 ? alu_.address
                                                                     : LoopIndex();
  const Vector value = source.is_register ? Register(named.index, named.is_relative)
                                          : Constant(source.number + constant_offset);
  // Registers have a flag each, while one flag serves all constants of the instruction.
  const bool absolute = source.is_register ? named.is_absolute : alu.constants_are_absolute;
  Vector operand;
  for (uint32_t i = 0; i < operand.size(); ++i) {
    // Each two bits are an offset from the component's own place, so a swizzle of 0 is XYZW and
    // 0x6C is XXXX: for Y, (1 + 27) % 4 = 0. Higher bits left by the shift are multiples of 4 and
    // vanish in the remainder.
    operand[i] = FlushDenormal(value[(i + (source.swizzle >> 2 * i)) % 4]);
    if (absolute) operand[i] = std::abs(operand[i]);
    // After the absolute value, so that both flags together give -|x|.
    if (source.negate) operand[i] = -operand[i];
  }
  return operand;
}

// The first operand is the source's W and the second its X, after the swizzle.
std::array<float, 2> ShaderInterpreter::Invocation::LoadScalarOperands(
    Source source, const UcodeAluInstruction& alu) {
  if (GetAluOpcodeInfo(alu.scalar_opcode).operands != AluScalarOperands::kConstantAndRegister) {
    const Vector operand = Load(source, alu);
    return {operand[3], operand[0]};
  }
  // The register's number is made of the bits that such an instruction has to spare.
  Source temporary = source;
  // Only the swizzles of W (bits 6 and 7) and X (bits 0 and 1) are needed, which frees bits 2 to 5
  // for the number. Swizzle bits 0b010100 with is_register set and an odd opcode make 20 + 2 + 1 =
  // 23.
  temporary.number = (source.swizzle & 0b111100) | source.is_register << 1 |
                     (static_cast<uint32_t>(alu.scalar_opcode) & 1);
  temporary.is_register = true;
  // is_register served as a bit of the number above; the source itself is a constant here.
  source.is_register = false;
  return {Load(source, alu)[3], Load(temporary, alu)[0]};
}

// Both results go to one register. A component in both masks becomes 1.
void ShaderInterpreter::Invocation::Export(const UcodeAluInstruction& alu, const Vector& vector,
                                           float scalar) {
  ExportSink* const sink = interpreter_.export_sink_;
  if (!sink) return;
  Vector value{};
  for (uint32_t i = 0; i < value.size(); ++i) {
    const bool of_scalar = alu.scalar_write_mask >> i & 1;
    if (alu.vector_write_mask >> i & 1) {
      value[i] = of_scalar ? 1 : vector[i];
    } else if (of_scalar) {
      value[i] = scalar;
    }
  }
  // An export has no scalar destination, so its relative flag says instead that components in
  // neither mask are exported as zeros.
  const bool zeroes_rest = alu.scalar_dest_is_relative;
  sink->Export(alu.vector_dest, value,
               zeroes_rest ? kAllComponents : alu.vector_write_mask | alu.scalar_write_mask);
}

// Registers and constants.

int32_t ShaderInterpreter::Invocation::LoopIndex() const {
  // Outside loops relative registers and constants use their plain index. Inside, only the
  // innermost loop counts: start 2, step 3 and iteration 4 give 14.
  if (!loop_depth_) return 0;
  const auto& [constant, iteration] = loops_[loop_depth_ - 1];
  return std::clamp<int32_t>(constant.start + constant.step * static_cast<int32_t>(iteration), -256,
                             256);
}

// The remainder keeps the access inside the register array whatever the loop index adds.
Vector& ShaderInterpreter::Invocation::Register(uint32_t index, bool is_relative) {
  return interpreter_
      .registers_[(index + (is_relative ? LoopIndex() : 0)) % kUcodeTempRegisterCount];
}

Vector ShaderInterpreter::Invocation::Constant(int32_t index) const {
  const reg::ConstantRange range = regs_.GetConstantRange(interpreter_.shader_type_);
  const uint32_t absolute = range.base + index;
  // The shader type's own range is checked too, so an index past it reads zeros and not a constant
  // of the other type.
  if (index < 0 || index > range.last_index || absolute >= xenos::kFloatConstantCount) return {};
  return regs_.GetFloatConstant(absolute);
}

}  // namespace zub::graphics
