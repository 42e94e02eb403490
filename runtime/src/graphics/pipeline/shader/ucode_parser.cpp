// From the words of an instruction to its record.

#include <algorithm>

#include "zub/core/log.h"
#include "zub/graphics/pipeline/shader/ucode_info.h"

namespace zub::graphics {
namespace {

using Addressing = InstructionStorageAddressingMode;
using Source = InstructionStorageSource;
using Target = InstructionStorageTarget;

// Registers can only be addressed relative to the loop index.
Addressing RegisterAddressing(bool is_relative) {
  return is_relative ? Addressing::kLoopRelative : Addressing::kAbsolute;
}

// Control flow.

UcodeExecInfo ParseExecRange(UcodeControlFlowInstruction instruction, uint32_t index, bool is_end) {
  // Fills what all exec forms share. The conditional parsers call this first and then add or
  // replace fields, so what they set must come after the call.
  const auto word = instruction.As<UcodeExec>();
  UcodeExecInfo exec;
  exec.index = index;
  exec.opcode = word.opcode;
  exec.opcode_name = is_end ? "exece" : "exec";
  exec.instruction_address = word.address;
  exec.instruction_count = word.count;
  exec.is_end = is_end;
  // This bit holds for plain and predicated execs. ParseControlFlowCondExec overwrites it, as
  // there the opcode tells.
  exec.is_predicate_clean = word.is_predicate_clean;
  exec.is_yield = word.is_yield;
  exec.sequence = word.sequence;
  return exec;
}

// The unconditional bit wins over the predicated one, and only when both are clear does the
// Boolean constant count. The index of a predicate condition is a mere filler 0.
UcodeCondition ParseBranchCondition(UcodeBranch branch) {
  if (branch.is_unconditional) return {};
  if (branch.is_predicated) return {UcodeConditionType::kPredicate, 0, branch.condition != 0};
  return {UcodeConditionType::kBoolConstant, branch.bool_constant, branch.condition != 0};
}

// Texture fetches.

struct TextureOpcodeInfo {
  FetchOpcode opcode;
  // Entries with a single name leave the other three null, so they may only be read at 0.
  std::array<const char*, 4> names;  // by dimension; one, if that does not matter
  uint32_t source_components;        // 0: by dimension
  // Without a result, the parser stops after the source: no destination, fetch constant or
  // sampling fields are read.
  bool has_result;
};

// A count of 0 makes ParseTextureFetchInstruction choose both the name and the number of
// coordinates by dimension. An entry with one name therefore needs a count other than 0, or the
// other dimensions would get a null name.
constexpr TextureOpcodeInfo kTextureOpcodes[] = {
    {FetchOpcode::kTextureFetch, {"tfetch1D", "tfetch2D", "tfetch3D", "tfetchCube"}, 0, true},
    {FetchOpcode::kGetTextureBorderColorFraction,
     {"getBCF1D", "getBCF2D", "getBCF3D", "getBCFCube"},
     0,
     true},
    {FetchOpcode::kGetTextureComputedLod,
     {"getCompTexLOD1D", "getCompTexLOD2D", "getCompTexLOD3D", "getCompTexLODCube"},
     0,
     true},
    {FetchOpcode::kGetTextureGradients, {"getGradients"}, 2, true},
    {FetchOpcode::kGetTextureWeights,
     {"getWeights1D", "getWeights2D", "getWeights3D", "getWeightsCube"},
     0,
     true},
    {FetchOpcode::kSetTextureLod, {"setTexLOD"}, 1, false},
    {FetchOpcode::kSetTextureGradientsH, {"setGradientH"}, 3, false},
    {FetchOpcode::kSetTextureGradientsV, {"setGradientV"}, 3, false},
};

// Has the order of the names above. A cube takes three coordinates, as a 3D texture does.
constexpr uint32_t kCoordinatesByDimension[] = {1, 2, 3, 3};

void ParseSampling(const UcodeTextureFetchInstruction& word, UcodeTextureFetchInfo& fetch) {
  fetch.fetch_valid_only = word.fetch_valid_only;
  fetch.unnormalized_coordinates = word.unnormalized_coordinates;
  fetch.mag_filter = word.mag_filter;
  fetch.min_filter = word.min_filter;
  fetch.mip_filter = word.mip_filter;
  fetch.aniso_filter = word.aniso_filter;
  fetch.vol_mag_filter = word.vol_mag_filter;
  fetch.vol_min_filter = word.vol_min_filter;
  fetch.use_computed_lod = word.use_computed_lod;
  fetch.use_register_lod = word.use_register_lod;
  fetch.use_register_gradients = word.use_register_gradients;
  // The bias is stored in sixteenths and the offsets in halves: a bias of 24 becomes 1.5, and so
  // does an offset of 3. The divisors are floats so that the fractions survive.
  fetch.lod_bias = word.lod_bias / 16.0f;
  fetch.offset_x = word.offset_x / 2.0f;
  fetch.offset_y = word.offset_y / 2.0f;
  fetch.offset_z = word.offset_z / 2.0f;
}

// ALU instructions.

UcodeResult ParseExportTarget(uint32_t number, xenos::ShaderType type) {
  // Memory export numbers mean the same in both shader types, so they are tested before the type
  // is looked at. The remaining numbers depend on it.
  if (number == kUcodeExportAddress) return {Target::kExportAddress};
  // The subtraction is unsigned: a number below kUcodeExportData0 wraps to a huge value, so one
  // comparison checks both ends of the range.
  if (number - kUcodeExportData0 < kUcodeMemExportDataCount) {
    return {Target::kExportData, number - kUcodeExportData0};
  }
  if (type == xenos::ShaderType::kPixel) {
    if (number < xenos::kColorTargetCount) return {Target::kColor, number};
    if (number == kUcodeExportDepth) return {Target::kDepth};
  } else {
    if (number < kUcodeInterpolatorCount) return {Target::kInterpolator, number};
    if (number == kUcodeExportPosition) return {Target::kPosition};
    if (number == kUcodeExportPointSizeEdgeFlagKill) return {Target::kPointSizeEdgeFlagKillVertex};
  }
  // The caller goes on with a default result and still fills in its masks, so an unknown number
  // costs the export but does not stop the parsing.
  ZUB_ERROR(Gpu, "ShaderTranslator::ParseAluInstruction: Unsupported write to export {}", number);
  return {};
}

// Both results go to one register. What both write becomes 1, and what neither writes can become 0.
void ParseExportResults(const UcodeAluInstruction& word, xenos::ShaderType type,
                        UcodeResult& vector, UcodeResult& scalar) {
  // An export is named by the vector destination alone; the scalar destination is not used.
  vector = scalar = ParseExportTarget(word.vector_dest, type);
  // With a vector mask of 0b0011, a scalar mask of 0b0110 and the relative bit set, y is written
  // by both and w by neither. The vector half ends with mask 0b1011, where y is 1 and w is 0, and
  // the scalar half keeps 0b0100.
  const uint32_t ones = word.vector_write_mask & word.scalar_write_mask;
  const uint32_t unwritten = ~(word.vector_write_mask | word.scalar_write_mask) & 0b1111;
  // An export has no relative destination, so this bit serves to ask for zeros instead.
  const uint32_t zeros = word.scalar_dest_is_relative ? unwritten : 0;
  vector.encoded_write_mask = word.vector_write_mask | zeros;
  // The constant ones belong to the vector half. Taking them from the scalar half keeps a
  // component from being written twice.
  scalar.encoded_write_mask = word.scalar_write_mask & ~ones;
  for (uint32_t i = 0; i < 4; ++i) {
    if (zeros >> i & 1) vector.components[i] = kSelectZero;
    if (ones >> i & 1) vector.components[i] = kSelectOne;
  }
}

// ALU swizzles are stored relative to their own place, so 0 means xyzw. Bits of 2 at place 3 give
// (2 + 3) & 3 = 1, which is y. Bits of higher places stay in the sum until the mask, where they do
// no harm.
uint32_t SwizzledComponent(uint32_t swizzle, uint32_t place) {
  return ((swizzle >> 2 * place) + place) & 3;
}

// The instruction has two bits for three sources: they belong to its first and its second constant.
Addressing ConstantAddressing(const UcodeAluInstruction& word, uint32_t source) {
  // A source uses the first bit if all sources before it are registers. With a register in source
  // 1 and constants in 2 and 3, source 2 takes the first bit and source 3 the second. With three
  // constants, sources 2 and 3 share the second.
  const bool is_first =
      (source < 2 || word.source1_is_register) && (source < 3 || word.source2_is_register);
  if (!(is_first ? word.first_constant_is_relative : word.second_constant_is_relative)) {
    return Addressing::kAbsolute;
  }
  // One bit chooses the base for the whole instruction, so two relative constants cannot use
  // different bases.
  return word.constants_are_relative_to_a0 ? Addressing::kAddressRegisterRelative
                                           : Addressing::kLoopRelative;
}

// Source 3 is the constant. The register's number is put together from bits that are free then.
std::array<UcodeOperand, 2> ParseConstantAndRegister(const UcodeAluInstruction& word) {
  UcodeOperand constant{.storage_source = Source::kFloatConstant,
                        .storage_index = word.source3,
                        .storage_addressing_mode = ConstantAddressing(word, 3),
                        .is_negated = word.source3_negate != 0,
                        .is_absolute_value = word.constants_are_absolute != 0,
                        .component_count = 1};
  // The constant is read at place w and the register, below, at place x. This leaves the swizzle
  // bits of y and z unused.
  constant.components[0] = SwizzledComponent(word.source3_swizzle, 3);

  // Copying the constant gives the register the same negation and absolute value, since the
  // instruction has one set of modifiers for both.
  UcodeOperand reg = constant;
  reg.storage_source = Source::kRegister;
  // Bits 2 to 5 are the swizzles of y and z, bit 1 is the register flag of source 3 and bit 0 the
  // lowest bit of the opcode. Swizzle 0b00010100 with the flag set and an odd opcode gives 20 + 2
  // + 1 = 23.
  reg.storage_index = (word.source3_swizzle & 0b111100) | word.source3_is_register << 1 |
                      (static_cast<uint32_t>(word.scalar_opcode) & 1);
  // Without this the register would keep the addressing copied from the constant, which may be
  // relative.
  reg.storage_addressing_mode = Addressing::kAbsolute;
  reg.components[0] = SwizzledComponent(word.source3_swizzle, 0);
  return {constant, reg};
}

}  // namespace

UcodeExecInfo ParseControlFlowExec(UcodeControlFlowInstruction instruction, uint32_t index) {
  return ParseExecRange(instruction, index, instruction.opcode() == ControlFlowOpcode::kExecEnd);
}

UcodeExecInfo ParseControlFlowCondExec(UcodeControlFlowInstruction instruction, uint32_t index) {
  using enum ControlFlowOpcode;
  const auto word = instruction.As<UcodeCondExec>();
  const bool is_end = word.opcode == kCondExecEnd || word.opcode == kCondExecPredCleanEnd;
  UcodeExecInfo exec = ParseExecRange(instruction, index, is_end);
  exec.opcode_name = is_end ? "cexece" : "cexec";
  exec.type = UcodeConditionType::kBoolConstant;
  exec.bool_constant_index = word.bool_constant;
  exec.condition = word.condition;
  // Two of the four opcodes state this, so the value that ParseExecRange read from the word is
  // replaced.
  exec.is_predicate_clean =
      word.opcode == kCondExecPredClean || word.opcode == kCondExecPredCleanEnd;
  return exec;
}

// The name stays "exec" or "exece"; that the block is predicated shows only in the type and the
// condition.
UcodeExecInfo ParseControlFlowCondExecPred(UcodeControlFlowInstruction instruction,
                                           uint32_t index) {
  const bool is_end = instruction.opcode() == ControlFlowOpcode::kCondExecPredEnd;
  UcodeExecInfo exec = ParseExecRange(instruction, index, is_end);
  exec.type = UcodeConditionType::kPredicate;
  exec.condition = instruction.As<UcodeExec>().condition;
  return exec;
}

// Whatever is not a plain or predicated exec is taken for a conditional one, so callers have to
// make sure first that the instruction is an exec at all.
UcodeExecInfo ParseControlFlowAnyExec(UcodeControlFlowInstruction instruction, uint32_t index) {
  switch (instruction.opcode()) {
    case ControlFlowOpcode::kExec:
    case ControlFlowOpcode::kExecEnd:
      return ParseControlFlowExec(instruction, index);
    case ControlFlowOpcode::kCondExecPred:
    case ControlFlowOpcode::kCondExecPredEnd:
      return ParseControlFlowCondExecPred(instruction, index);
    default:
      return ParseControlFlowCondExec(instruction, index);
  }
}

UcodeLoopStartInfo ParseControlFlowLoopStart(UcodeControlFlowInstruction instruction,
                                             uint32_t index) {
  const auto word = instruction.As<UcodeLoop>();
  return {.index = index,
          .loop_constant_index = word.loop_constant,
          .is_repeat = word.is_repeat != 0,
          .loop_body_address = word.target};
}

// Reads the same word layout as the start of a loop, but takes the predicated break and its
// condition from it where the start takes the repeat flag.
UcodeLoopEndInfo ParseControlFlowLoopEnd(UcodeControlFlowInstruction instruction, uint32_t index) {
  const auto word = instruction.As<UcodeLoop>();
  return {.index = index,
          .is_predicated_break = word.is_predicated_break != 0,
          .condition = word.condition != 0,
          .loop_constant_index = word.loop_constant,
          .loop_body_address = word.target};
}

UcodeCallInfo ParseControlFlowCall(UcodeControlFlowInstruction instruction, uint32_t index) {
  return {ParseBranchCondition(instruction.As<UcodeBranch>()), index, instruction.target()};
}

// A return is parsed without looking at its word: the index is all that is recorded.
UcodeReturnInfo ParseControlFlowReturn(UcodeControlFlowInstruction, uint32_t index) {
  return {index};
}

UcodeJumpInfo ParseControlFlowJump(UcodeControlFlowInstruction instruction, uint32_t index) {
  return {ParseBranchCondition(instruction.As<UcodeBranch>()), index, instruction.target()};
}

UcodeAllocInfo ParseControlFlowAlloc(UcodeControlFlowInstruction instruction, uint32_t index,
                                     bool is_vertex_shader) {
  // The word does not tell the shader type, so the caller has to pass it.
  const auto word = instruction.As<UcodeAlloc>();
  return {index, word.type, word.size, is_vertex_shader};
}

// Each component has a selector of three bits, the lowest for x. The swizzle 0xFC8 holds 0, 1, 7
// and 7, so x and y are written from their own channels and z and w keep what they had: the mask
// is 0b0011.
UcodeResult ParseFetchInstructionResult(uint32_t dest, uint32_t dest_swizzle, bool is_relative) {
  constexpr uint32_t kKeep = 7;
  UcodeResult result{Target::kRegister, dest, RegisterAddressing(is_relative)};
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t selector = dest_swizzle >> 3 * i & 7;
    // A selector above kSelectOne becomes zero, so that the component is always valid. For 7 this
    // is a filler, as its mask bit stays clear; another such selector does write zero.
    result.components[i] = selector <= kSelectOne ? selector : kSelectZero;
    result.encoded_write_mask |= (selector != kKeep) << i;
  }
  return result;
}

// The caller has to remember the last full fetch and pass it for each mini fetch after it. For a
// full fetch the second argument is not read.
UcodeVertexFetchInfo ParseVertexFetchInstruction(const UcodeInstruction& instruction,
                                                 const UcodeInstruction& previous_full_fetch) {
  const auto word = instruction.As<UcodeVertexFetchInstruction>();
  const auto full =
      word.is_mini_fetch ? previous_full_fetch.As<UcodeVertexFetchInstruction>() : word;

  UcodeVertexFetchInfo fetch;
  fetch.opcode_name = word.is_mini_fetch ? "vfetch_mini" : "vfetch_full";
  fetch.is_mini_fetch = word.is_mini_fetch;
  fetch.is_predicated = word.is_predicated;
  fetch.predicate_condition = word.predicate_condition;
  fetch.result = ParseFetchInstructionResult(word.dest, word.dest_swizzle, word.dest_is_relative);

  fetch.operand_count = 2;
  // Where the data comes from is taken from the full fetch: index register, fetch constant, stride
  // and rounding. Reading these from the word of a mini fetch would use fields that do not count
  // there.
  fetch.operands[0] = {Source::kRegister, full.source, RegisterAddressing(full.source_is_relative)};
  fetch.operands[0].component_count = 1;
  fetch.operands[0].components[0] = full.source_component;
  fetch.operands[1] = {Source::kVertexFetchConstant, full.fetch_constant()};
  fetch.stride_words = full.stride_words;
  fetch.is_index_rounded = full.is_index_rounded;

  // Format, offset and conversion belong to each fetch itself, as does the destination above. This
  // lets several mini fetches read different elements of one vertex.
  fetch.format = word.format;
  fetch.offset_words = word.offset_words;
  fetch.exp_adjust = word.exp_adjust;
  fetch.prefetch_count = word.prefetch_count;
  fetch.signed_conversion_mode = word.signed_conversion_mode;
  fetch.is_signed = word.is_signed;
  fetch.is_integer = word.is_integer;
  return fetch;
}

UcodeTextureFetchInfo ParseTextureFetchInstruction(const UcodeInstruction& instruction) {
  const auto word = instruction.As<UcodeTextureFetchInstruction>();
  const FetchOpcode opcode = word.opcode;
  const auto* info = std::ranges::find(kTextureOpcodes, opcode, &TextureOpcodeInfo::opcode);
  UcodeTextureFetchInfo fetch;
  // An opcode that is not in the table gives a default record, with no operand added. Nothing may
  // be read through info before this test.
  if (info == std::end(kTextureOpcodes)) return fetch;

  const auto dimension = static_cast<uint32_t>(word.dimension);
  const bool by_dimension = info->source_components == 0;
  fetch.opcode = opcode;
  fetch.opcode_name = info->names[by_dimension ? dimension : 0];
  fetch.dimension = word.dimension;
  fetch.is_predicated = word.is_predicated;
  fetch.predicate_condition = word.predicate_condition;

  // The count starts at zero and grows with each operand, so the register comes first and the
  // fetch constant, if there is one, second.
  UcodeOperand& source = fetch.operands[fetch.operand_count++];
  source = {Source::kRegister, word.source, RegisterAddressing(word.source_is_relative)};
  source.component_count =
      by_dimension ? kCoordinatesByDimension[dimension] : info->source_components;
  for (uint32_t i = 0; i < source.component_count; ++i) {
    // These selectors name the component directly, two bits each, and do not add their place as
    // those of ALU sources do.
    source.components[i] = word.source_swizzle >> 2 * i & 3;
  }
  // The opcodes that set a LOD or gradients end here, with the register as their only operand.
  if (!info->has_result) return fetch;

  fetch.result = ParseFetchInstructionResult(word.dest, word.dest_swizzle, word.dest_is_relative);
  fetch.operands[fetch.operand_count++] = {Source::kTextureFetchConstant, word.fetch_constant};
  ParseSampling(word, fetch);
  return fetch;
}

// Sources are counted from 1, as in the instruction, and a number other than 1 or 2 is read as
// source 3.
UcodeOperand ParseAluInstructionOperand(const UcodeInstruction& instruction, uint32_t source,
                                        uint32_t component_count) {
  const auto word = instruction.As<UcodeAluInstruction>();
  const auto pick = [source](uint32_t first, uint32_t second, uint32_t third) {
    return source == 1 ? first : source == 2 ? second : third;
  };
  const uint32_t number = pick(word.source1, word.source2, word.source3);
  const uint32_t swizzle = pick(word.source1_swizzle, word.source2_swizzle, word.source3_swizzle);

  UcodeOperand operand;
  operand.is_negated = pick(word.source1_negate, word.source2_negate, word.source3_negate);
  if (pick(word.source1_is_register, word.source2_is_register, word.source3_is_register)) {
    // The eight bits of a register source hold its own relative and absolute flags beside the
    // index. A constant needs all eight for its number, so its flags come from bits of the whole
    // instruction.
    const auto reg = std::bit_cast<UcodeSourceRegister>(static_cast<uint8_t>(number));
    operand.storage_index = reg.index;
    operand.storage_addressing_mode = RegisterAddressing(reg.is_relative);
    operand.is_absolute_value = reg.is_absolute;
  } else {
    operand.storage_source = Source::kFloatConstant;
    operand.storage_index = number;
    operand.storage_addressing_mode = ConstantAddressing(word, source);
    operand.is_absolute_value = word.constants_are_absolute;
  }

  // A scalar operation reads w, and then x.
  const uint32_t first_place = component_count == 4 ? 0 : 3;
  operand.component_count = component_count;
  for (uint32_t i = 0; i < component_count; ++i) {
    // The place counts as well as the swizzle, as the latter is relative to it. With two
    // components and swizzle 0 the places are 3 and (3 + 1) % 4 = 0, so w and x are read.
    operand.components[i] = SwizzledComponent(swizzle, (first_place + i) % 4);
  }
  return operand;
}

UcodeAluInfo ParseAluInstruction(const UcodeInstruction& instruction, xenos::ShaderType type) {
  const auto word = instruction.As<UcodeAluInstruction>();
  const AluVectorOpcodeInfo& vector_info = GetAluOpcodeInfo(word.vector_opcode);
  const AluScalarOpcodeInfo& scalar_info = GetAluOpcodeInfo(word.scalar_opcode);

  UcodeAluInfo alu;
  alu.vector_opcode = word.vector_opcode;
  alu.scalar_opcode = word.scalar_opcode;
  alu.vector_opcode_name = vector_info.name;
  alu.scalar_opcode_name = scalar_info.name;
  alu.is_predicated = word.is_predicated;
  alu.predicate_condition = word.predicate_condition;

  UcodeResult& vector = alu.vector_and_constant_result;
  UcodeResult& scalar = alu.scalar_result;
  // Exports get their masks from ParseExportResults, which splits the components between the
  // halves. For registers the masks are independent, and each half has its own destination.
  if (word.is_export) {
    ParseExportResults(word, type, vector, scalar);
  } else {
    vector = {Target::kRegister, word.vector_dest,
              RegisterAddressing(word.vector_dest_is_relative)};
    scalar = {Target::kRegister, word.scalar_dest,
              RegisterAddressing(word.scalar_dest_is_relative)};
    vector.encoded_write_mask = word.vector_write_mask;
    scalar.encoded_write_mask = word.scalar_write_mask;
  }
  // Both branches assign whole results, so the clamp flags must be set after them or they would be
  // lost.
  vector.is_clamped = word.vector_saturate;
  scalar.is_clamped = word.scalar_saturate;

  // The first source without a mask ends the list, so an opcode has to use its sources from the
  // first on without a gap. Source numbers start at 1, hence i + 1.
  for (uint32_t i = 0; i < 3 && vector_info.source_masks[i]; ++i) {
    alu.vector_operands[alu.vector_operand_count++] =
        ParseAluInstructionOperand(instruction, i + 1, 4);
  }
  // A scalar operation has no source field of its own and reads source 3, which a vector operation
  // with three operands reads too. Other operand kinds than the two handled here leave the count
  // as it is.
  if (scalar_info.operands == AluScalarOperands::kSource3) {
    alu.scalar_operand_count = 1;
    alu.scalar_operands[0] =
        ParseAluInstructionOperand(instruction, 3, scalar_info.component_count);
  } else if (scalar_info.operands == AluScalarOperands::kConstantAndRegister) {
    alu.scalar_operand_count = 2;
    alu.scalar_operands = ParseConstantAndRegister(word);
  }
  return alu;
}

}  // namespace zub::graphics
