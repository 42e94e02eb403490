// Microcode instructions as their consumers want them: parsed, with the encoding's economies
// undone.
//
// Parsing cannot fail and allocates nothing. Every record can write itself as assembly text.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "zub/graphics/pipeline/shader/ucode.h"

namespace zub {
class TextBuffer;
}

namespace zub::graphics {

enum class InstructionStorageTarget : uint32_t {
  kNone,
  kRegister,
  kInterpolator,
  kPosition,
  kPointSizeEdgeFlagKillVertex,
  kExportAddress,
  kExportData,
  kColor,
  kDepth,
};

enum class InstructionStorageSource : uint32_t {
  kRegister,
  kFloatConstant,
  kVertexFetchConstant,
  kTextureFetchConstant,
};

enum class InstructionStorageAddressingMode : uint32_t {
  kAbsolute,
  kAddressRegisterRelative,  // a0
  kLoopRelative,             // aL
};

// Component selectors: 0 to 3 are the channels x to w. Results also know two constants.
constexpr uint32_t kSelectZero = 4;
constexpr uint32_t kSelectOne = 5;
using ComponentSelectors = std::array<uint32_t, 4>;
constexpr ComponentSelectors kSelectXyzw{0, 1, 2, 3};

struct UcodeResult {
  InstructionStorageTarget storage_target = InstructionStorageTarget::kNone;
  uint32_t storage_index = 0;
  InstructionStorageAddressingMode storage_addressing_mode =
      InstructionStorageAddressingMode::kAbsolute;
  bool is_clamped = false;
  uint32_t encoded_write_mask = 0;
  ComponentSelectors components = kSelectXyzw;

  // The write mask, without the components that the target does not have.
  uint32_t GetUsedWriteMask() const;
  // The channels of the operation's value that reach the target.
  uint32_t GetUsedResultChannels() const;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeOperand {
  InstructionStorageSource storage_source = InstructionStorageSource::kRegister;
  uint32_t storage_index = 0;
  InstructionStorageAddressingMode storage_addressing_mode =
      InstructionStorageAddressingMode::kAbsolute;
  bool is_negated = false;
  bool is_absolute_value = false;
  uint32_t component_count = 4;
  ComponentSelectors components = kSelectXyzw;

  bool operator==(const UcodeOperand&) const = default;

  // The last component is repeated in the places behind it.
  uint32_t GetComponent(uint32_t place) const {
    return components[place < component_count ? place : component_count - 1];
  }
  // The mask of places in which both operands are sure to have the same value.
  uint32_t CompareComponents(const UcodeOperand& other) const;

  void Disassemble(TextBuffer& out) const;
};

// What an exec, a call or a jump depends on.
enum class UcodeConditionType : uint32_t { kUnconditional, kBoolConstant, kPredicate };

struct UcodeCondition {
  UcodeConditionType type = UcodeConditionType::kUnconditional;
  uint32_t bool_constant_index = 0;
  bool condition = false;  // the value that the constant or the predicate has to have

  bool operator==(const UcodeCondition&) const = default;
};

// In all control-flow records `index` is the instruction's own.
struct UcodeExecInfo : UcodeCondition {
  uint32_t index = 0;
  ControlFlowOpcode opcode = ControlFlowOpcode::kExec;
  const char* opcode_name = "";
  uint32_t instruction_address = 0;
  uint32_t instruction_count = 0;
  bool is_end = false;
  bool is_predicate_clean = true;
  bool is_yield = false;
  uint32_t sequence = 0;

  // What the exec says of its i-th instruction.
  bool is_fetch(uint32_t i) const { return sequence >> 2 * i & 1; }
  bool is_serialized(uint32_t i) const { return sequence >> 2 * i & 2; }

  void Disassemble(TextBuffer& out) const;
};

struct UcodeLoopStartInfo {
  uint32_t index = 0;
  uint32_t loop_constant_index = 0;
  bool is_repeat = false;          // aL stays that of the enclosing loop
  uint32_t loop_body_address = 0;  // of what follows the body

  void Disassemble(TextBuffer& out) const;
};

struct UcodeLoopEndInfo {
  uint32_t index = 0;
  bool is_predicated_break = false;
  bool condition = false;
  uint32_t loop_constant_index = 0;
  uint32_t loop_body_address = 0;  // of the body's start

  void Disassemble(TextBuffer& out) const;
};

struct UcodeCallInfo : UcodeCondition {
  uint32_t index = 0;
  uint32_t target_address = 0;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeReturnInfo {
  uint32_t index = 0;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeJumpInfo : UcodeCondition {
  uint32_t index = 0;
  uint32_t target_address = 0;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeAllocInfo {
  uint32_t index = 0;
  AllocType alloc_type = AllocType::kNone;
  uint32_t size = 0;
  bool is_vertex_shader = false;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeVertexFetchInfo {
  FetchOpcode opcode = FetchOpcode::kVertexFetch;
  const char* opcode_name = "";
  bool is_mini_fetch = false;
  bool is_predicated = false;
  bool predicate_condition = false;
  UcodeResult result;
  size_t operand_count = 0;
  std::array<UcodeOperand, 2> operands;  // the index, the fetch constant
  xenos::TextureFormat format{};
  int32_t offset_words = 0;
  uint32_t stride_words = 0;
  int32_t exp_adjust = 0;
  uint32_t prefetch_count = 0;  // minus one
  SignedConversionMode signed_conversion_mode = SignedConversionMode::kClampToMinusOne;
  bool is_index_rounded = false;
  bool is_signed = false;
  bool is_integer = false;

  uint32_t fetch_constant() const { return operands[1].storage_index; }

  void Disassemble(TextBuffer& out) const;
};

struct UcodeTextureFetchInfo {
  FetchOpcode opcode{};
  const char* opcode_name = "unknown";
  xenos::DataDimension dimension = xenos::DataDimension::k1D;
  bool is_predicated = false;
  bool predicate_condition = false;
  UcodeResult result;
  size_t operand_count = 0;
  std::array<UcodeOperand, 2> operands;  // the coordinates or a value to set, the fetch constant
  bool fetch_valid_only = true;
  bool unnormalized_coordinates = false;
  xenos::TextureFilter mag_filter = xenos::TextureFilter::kUseFetchConstant;
  xenos::TextureFilter min_filter = xenos::TextureFilter::kUseFetchConstant;
  xenos::TextureFilter mip_filter = xenos::TextureFilter::kUseFetchConstant;
  xenos::AnisoFilter aniso_filter = xenos::AnisoFilter::kUseFetchConstant;
  xenos::TextureFilter vol_mag_filter = xenos::TextureFilter::kUseFetchConstant;
  xenos::TextureFilter vol_min_filter = xenos::TextureFilter::kUseFetchConstant;
  bool use_computed_lod = true;
  bool use_register_lod = false;
  bool use_register_gradients = false;
  float lod_bias = 0;
  float offset_x = 0;
  float offset_y = 0;
  float offset_z = 0;

  // An opcode that does not exist leaves the whole record as it is above.
  bool is_known() const { return operand_count != 0; }
  // All but the instructions that set the level of detail and the gradients.
  bool has_fetch_constant() const { return operand_count == 2; }
  uint32_t fetch_constant() const { return operands[1].storage_index; }

  // The channels that reach the result and can be other than zero.
  uint32_t GetNonZeroResultComponents() const;

  void Disassemble(TextBuffer& out) const;
};

struct UcodeAluInfo {
  AluVectorOpcode vector_opcode = AluVectorOpcode::kAdd;
  AluScalarOpcode scalar_opcode = AluScalarOpcode::kAdds;
  const char* vector_opcode_name = "";
  const char* scalar_opcode_name = "";
  bool is_predicated = false;
  bool predicate_condition = false;
  UcodeResult vector_and_constant_result;  // an export's components that are 0 or 1 are here
  UcodeResult scalar_result;
  uint32_t vector_operand_count = 0;
  std::array<UcodeOperand, 3> vector_operands;
  uint32_t scalar_operand_count = 0;
  std::array<UcodeOperand, 2> scalar_operands;

  // The half is encoded as an assembler encodes one that the text leaves out.
  bool IsVectorOpDefaultNop() const;
  bool IsScalarOpDefaultNop() const;
  // Whether the instruction has no effect, however it is encoded.
  bool IsNop() const;
  // What both halves change, as AluChangedState bits.
  uint32_t GetChangedState() const;
  // The float constant that describes the stream, if this is the one instruction with which guests
  // compute an export address: mad eA, index, (0, 1, 0, 0), constant.
  std::optional<uint32_t> GetMemExportStreamConstant() const;

  void Disassemble(TextBuffer& out) const;
};

UcodeExecInfo ParseControlFlowExec(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeExecInfo ParseControlFlowCondExec(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeExecInfo ParseControlFlowCondExecPred(UcodeControlFlowInstruction instruction, uint32_t index);
// Parses whichever of those three kinds of exec the opcode names.
UcodeExecInfo ParseControlFlowAnyExec(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeLoopStartInfo ParseControlFlowLoopStart(UcodeControlFlowInstruction instruction,
                                             uint32_t index);
UcodeLoopEndInfo ParseControlFlowLoopEnd(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeCallInfo ParseControlFlowCall(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeReturnInfo ParseControlFlowReturn(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeJumpInfo ParseControlFlowJump(UcodeControlFlowInstruction instruction, uint32_t index);
UcodeAllocInfo ParseControlFlowAlloc(UcodeControlFlowInstruction instruction, uint32_t index,
                                     bool is_vertex_shader);

// A mini fetch takes its index, constant and stride from `previous_full_fetch`, which the caller
// replaces by every instruction that turns out to be a full fetch.
UcodeVertexFetchInfo ParseVertexFetchInstruction(const UcodeInstruction& instruction,
                                                 const UcodeInstruction& previous_full_fetch);
UcodeTextureFetchInfo ParseTextureFetchInstruction(const UcodeInstruction& instruction);
UcodeResult ParseFetchInstructionResult(uint32_t dest, uint32_t dest_swizzle, bool is_relative);

UcodeAluInfo ParseAluInstruction(const UcodeInstruction& instruction, xenos::ShaderType type);
// `source` is 1 to 3, `component_count` 1, 2 or 4.
UcodeOperand ParseAluInstructionOperand(const UcodeInstruction& instruction, uint32_t source,
                                        uint32_t component_count);

}  // namespace zub::graphics
