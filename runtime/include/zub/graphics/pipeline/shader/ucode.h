// Guest shader microcode, bit by bit.
//
// A program is a list of control-flow instructions, two in three words, followed by the ALU and
// fetch instructions that they run, three words each. Both are addressed in units of three words
// from the start, so the control flow ends where the first of the others lies. All words are in
// host byte order here.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "zub/graphics/xenos.h"

namespace zub::graphics {

constexpr uint32_t kUcodeTempRegisterCount = 64;
constexpr uint32_t kUcodeFloatConstantCount = 256;
constexpr uint32_t kUcodeInterpolatorCount = 16;
constexpr uint32_t kUcodeMemExportDataCount = 5;

// Control flow.

enum class ControlFlowOpcode : uint32_t {
  kNop,
  kExec,
  kExecEnd,
  kCondExec,
  kCondExecEnd,
  kCondExecPred,
  kCondExecPredEnd,
  kLoopStart,
  kLoopEnd,
  kCall,
  kReturn,
  kJump,
  kAlloc,
  kCondExecPredClean,
  kCondExecPredCleanEnd,
  kIgnored,
};

enum class AllocType : uint32_t { kNone, kPosition, kInterpolatorsOrColors, kMemory };

// An exec that is unconditional or depends on the predicate.
struct UcodeExec {
  uint32_t address : 12;
  uint32_t count : 3;
  uint32_t is_yield : 1;
  uint32_t sequence : 12;  // for each instruction: is a fetch, is serialized
  uint32_t : 4;
  uint32_t : 9;
  uint32_t is_predicate_clean : 1;
  uint32_t condition : 1;
  uint32_t : 1;
  ControlFlowOpcode opcode : 4;
};

// An exec that depends on a bool constant.
struct UcodeCondExec {
  uint32_t address : 12;
  uint32_t count : 3;
  uint32_t is_yield : 1;
  uint32_t sequence : 12;
  uint32_t : 4;
  uint32_t : 2;
  uint32_t bool_constant : 8;
  uint32_t condition : 1;
  uint32_t : 1;
  ControlFlowOpcode opcode : 4;
};

// The start of a loop names what follows the loop, its end names the body.
struct UcodeLoop {
  uint32_t target : 13;
  uint32_t is_repeat : 1;  // start
  uint32_t : 2;
  uint32_t loop_constant : 5;
  uint32_t is_predicated_break : 1;  // end
  uint32_t : 10;
  uint32_t : 10;
  uint32_t condition : 1;  // end
  uint32_t : 1;
  ControlFlowOpcode opcode : 4;
};

// A call or a jump.
struct UcodeBranch {
  uint32_t target : 13;
  uint32_t is_unconditional : 1;
  uint32_t is_predicated : 1;
  uint32_t : 17;
  uint32_t : 2;
  uint32_t bool_constant : 8;
  uint32_t condition : 1;
  uint32_t : 1;
  ControlFlowOpcode opcode : 4;
};

struct UcodeAlloc {
  uint32_t size : 3;
  uint32_t : 29;
  uint32_t : 9;
  AllocType type : 2;
  uint32_t : 1;
  ControlFlowOpcode opcode : 4;
};

// The 48 bits of a control-flow instruction, in one of the forms above.
struct UcodeControlFlowInstruction {
  uint32_t dword_0 = 0;
  uint32_t dword_1 = 0;

  template <class Form>
  Form As() const {
    return std::bit_cast<Form>(*this);
  }

  ControlFlowOpcode opcode() const { return As<UcodeExec>().opcode; }
  bool is_exec() const;
  // Loop starts and ends, calls and jumps name another control-flow instruction.
  bool has_target() const;
  uint32_t target() const { return As<UcodeBranch>().target; }
};

// `ucode` has to hold the pair that the instruction is part of.
UcodeControlFlowInstruction ReadControlFlowInstruction(std::span<const uint32_t> ucode,
                                                       uint32_t index);

// ALU instructions: a vector and a scalar operation, issued together.

enum class AluVectorOpcode : uint32_t {
  kAdd,
  kMul,
  kMax,
  kMin,
  kSeq,
  kSgt,
  kSge,
  kSne,
  kFrc,
  kTrunc,
  kFloor,
  kMad,
  kCndEq,
  kCndGe,
  kCndGt,
  kDp4,
  kDp3,
  kDp2Add,
  kCube,
  kMax4,
  kSetpEqPush,
  kSetpNePush,
  kSetpGtPush,
  kSetpGePush,
  kKillEq,
  kKillGt,
  kKillGe,
  kKillNe,
  kDst,
  kMaxA,
};

enum class AluScalarOpcode : uint32_t {
  kAdds,
  kAddsPrev,
  kMuls,
  kMulsPrev,
  kMulsPrev2,
  kMaxs,
  kMins,
  kSeqs,
  kSgts,
  kSges,
  kSnes,
  kFrcs,
  kTruncs,
  kFloors,
  kExp,
  kLogc,
  kLog,
  kRcpc,
  kRcpf,
  kRcp,
  kRsqc,
  kRsqf,
  kRsq,
  kMaxAs,
  kMaxAsf,
  kSubs,
  kSubsPrev,
  kSetpEq,
  kSetpNe,
  kSetpGt,
  kSetpGe,
  kSetpInv,
  kSetpPop,
  kSetpClr,
  kSetpRstr,
  kKillsEq,
  kKillsGt,
  kKillsGe,
  kKillsNe,
  kKillsOne,
  kSqrt,
  // These come in pairs: the opcode's lowest bit is that of a register's number.
  kMulsc0 = 42,
  kMulsc1,
  kAddsc0,
  kAddsc1,
  kSubsc0,
  kSubsc1,
  kSin,
  kCos,
  kRetainPrev,
};

// What an operation changes besides its result.
enum AluChangedState : uint32_t {
  kAluChangesAddress = 1,
  kAluChangesPredicate = 2,
  kAluKills = 4,
};

enum class AluScalarOperands : uint32_t { kNone, kSource3, kConstantAndRegister };

struct AluVectorOpcodeInfo {
  const char* name;
  std::array<uint32_t, 3> source_masks;  // the components that it reads of each source
  uint32_t changed_state = 0;
};

struct AluScalarOpcodeInfo {
  const char* name;
  AluScalarOperands operands;
  uint32_t component_count;  // of each operand
  uint32_t changed_state = 0;
};

const AluVectorOpcodeInfo& GetAluOpcodeInfo(AluVectorOpcode opcode);
const AluScalarOpcodeInfo& GetAluOpcodeInfo(AluScalarOpcode opcode);

// The numbers of the export registers. Interpolators and colours count from 0.
enum UcodeExport : uint32_t {
  kUcodeExportAddress = 32,
  kUcodeExportData0 = 33,
  kUcodeExportDepth = 61,
  kUcodeExportPosition = 62,
  kUcodeExportPointSizeEdgeFlagKill = 63,
};

struct UcodeAluInstruction {
  uint32_t vector_dest : 6;  // or the export register of both results
  uint32_t vector_dest_is_relative : 1;
  uint32_t constants_are_absolute : 1;
  uint32_t scalar_dest : 6;
  uint32_t scalar_dest_is_relative : 1;  // exports: what neither result writes becomes 0
  uint32_t is_export : 1;
  uint32_t vector_write_mask : 4;
  uint32_t scalar_write_mask : 4;
  uint32_t vector_saturate : 1;
  uint32_t scalar_saturate : 1;
  AluScalarOpcode scalar_opcode : 6;

  // A swizzle has two bits for each component, which count on from the component's own place.
  uint32_t source3_swizzle : 8;
  uint32_t source2_swizzle : 8;
  uint32_t source1_swizzle : 8;
  uint32_t source3_negate : 1;
  uint32_t source2_negate : 1;
  uint32_t source1_negate : 1;
  uint32_t predicate_condition : 1;
  uint32_t is_predicated : 1;
  uint32_t constants_are_relative_to_a0 : 1;  // else to aL
  uint32_t second_constant_is_relative : 1;
  uint32_t first_constant_is_relative : 1;

  // A constant's number, or a UcodeSourceRegister.
  uint32_t source3 : 8;
  uint32_t source2 : 8;
  uint32_t source1 : 8;
  AluVectorOpcode vector_opcode : 5;
  uint32_t source3_is_register : 1;
  uint32_t source2_is_register : 1;
  uint32_t source1_is_register : 1;
};

struct UcodeSourceRegister {
  uint8_t index : 6;
  uint8_t is_relative : 1;
  uint8_t is_absolute : 1;
};

// Fetch instructions.

enum class FetchOpcode : uint32_t {
  kVertexFetch = 0,
  kTextureFetch = 1,
  kGetTextureBorderColorFraction = 16,
  kGetTextureComputedLod = 17,
  kGetTextureGradients = 18,
  kGetTextureWeights = 19,
  kSetTextureLod = 24,
  kSetTextureGradientsH = 25,
  kSetTextureGradientsV = 26,
};

// How signed fixed-point numbers of n bits are normalised.
enum class SignedConversionMode : uint32_t {
  kClampToMinusOne,  // v / (2^(n-1) - 1)
  kFullRange,        // (2v + 1) / (2^n - 1), which has no zero
};

struct UcodeVertexFetchInstruction {
  FetchOpcode opcode : 5;
  uint32_t source : 6;
  uint32_t source_is_relative : 1;
  uint32_t dest : 6;
  uint32_t dest_is_relative : 1;
  uint32_t : 1;
  uint32_t constant_index : 5;
  uint32_t constant_select : 2;
  uint32_t prefetch_count : 3;  // minus one
  uint32_t source_component : 2;

  uint32_t dest_swizzle : 12;
  uint32_t is_signed : 1;
  uint32_t is_integer : 1;
  SignedConversionMode signed_conversion_mode : 1;
  uint32_t is_index_rounded : 1;
  xenos::TextureFormat format : 6;
  uint32_t : 2;
  int32_t exp_adjust : 6;
  uint32_t is_mini_fetch : 1;  // goes on in the vertex of the last full fetch
  uint32_t is_predicated : 1;

  uint32_t stride_words : 8;
  int32_t offset_words : 23;
  uint32_t predicate_condition : 1;

  // Three vertex fetch constants take the place of one texture fetch constant.
  uint32_t fetch_constant() const { return constant_index * 3 + constant_select; }
};

struct UcodeTextureFetchInstruction {
  FetchOpcode opcode : 5;
  uint32_t source : 6;
  uint32_t source_is_relative : 1;
  uint32_t dest : 6;
  uint32_t dest_is_relative : 1;
  uint32_t fetch_valid_only : 1;
  uint32_t fetch_constant : 5;
  uint32_t unnormalized_coordinates : 1;
  uint32_t source_swizzle : 6;

  uint32_t dest_swizzle : 12;
  xenos::TextureFilter mag_filter : 2;
  xenos::TextureFilter min_filter : 2;
  xenos::TextureFilter mip_filter : 2;
  xenos::AnisoFilter aniso_filter : 3;
  uint32_t : 3;
  xenos::TextureFilter vol_mag_filter : 2;
  xenos::TextureFilter vol_min_filter : 2;
  uint32_t use_computed_lod : 1;
  uint32_t use_register_lod : 1;
  uint32_t : 1;
  uint32_t is_predicated : 1;

  uint32_t use_register_gradients : 1;
  uint32_t : 1;
  int32_t lod_bias : 7;  // in sixteenths
  uint32_t : 5;
  xenos::DataDimension dimension : 2;
  int32_t offset_x : 5;  // in halves of texels
  int32_t offset_y : 5;
  int32_t offset_z : 5;
  uint32_t predicate_condition : 1;
};

// An ALU or a fetch instruction: only the exec that runs it knows which.
struct UcodeInstruction {
  std::array<uint32_t, 3> words{};

  template <class Form>
  Form As() const {
    return std::bit_cast<Form>(*this);
  }

  // For a fetch.
  bool is_vertex_fetch() const {
    return As<UcodeVertexFetchInstruction>().opcode == FetchOpcode::kVertexFetch;
  }
};

// `ucode` has to hold the instruction.
inline UcodeInstruction ReadInstruction(std::span<const uint32_t> ucode, uint32_t address) {
  return {{ucode[3 * address], ucode[3 * address + 1], ucode[3 * address + 2]}};
}

// Vertex formats.

enum class VertexNumbers : uint32_t { kFixedPoint, kFloat };

struct VertexFormatInfo {
  const char* name;
  VertexNumbers numbers;
  // The components lie one above the other, from the lowest bit of the first word on.
  std::array<uint32_t, 4> widths;

  uint32_t component_mask() const;
  uint32_t word(uint32_t component) const { return FirstBit(component) / 32; }
  uint32_t shift(uint32_t component) const { return FirstBit(component) % 32; }

 private:
  uint32_t FirstBit(uint32_t component) const;
};

// Null for a format that vertices cannot have.
const VertexFormatInfo* FindVertexFormat(xenos::TextureFormat format);

// The words of an element that hold the components of a mask.
uint32_t GetVertexFormatUsedWordMask(xenos::TextureFormat format, uint32_t components);

}  // namespace zub::graphics
