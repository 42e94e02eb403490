// A shader's token stream, taken apart: its declarations by kind, its instructions in order.
//
// Whoever walks a Program can rely on what the reader checked: every instruction has the operands
// that its opcode asks for, every register was declared, structures are balanced and not deeper
// than kDeepestNesting, and a switch has each label once.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "shader/translator.h"

namespace platform::shader {

enum class Opcode : uint16_t {
  kAdd = 0x00,
  kAnd = 0x01,
  kBreak = 0x02,
  kCase = 0x06,
  kContinue = 0x07,
  kDefault = 0x0A,
  kDiscard = 0x0D,
  kDiv = 0x0E,
  kDp2 = 0x0F,
  kDp4 = 0x11,
  kElse = 0x12,
  kEndIf = 0x15,
  kEndLoop = 0x16,
  kEndSwitch = 0x17,
  kEq = 0x18,
  kExp = 0x19,
  kFrc = 0x1A,
  kFtoI = 0x1B,
  kFtoU = 0x1C,
  kGe = 0x1D,
  kIAdd = 0x1E,
  kIf = 0x1F,
  kIEq = 0x20,
  kILt = 0x22,
  kIMad = 0x23,
  kIMax = 0x24,
  kIMin = 0x25,
  kINe = 0x27,
  kIShl = 0x29,
  kIShr = 0x2A,
  kItoF = 0x2B,
  kLd = 0x2D,
  kLdMs = 0x2E,
  kLog = 0x2F,
  kLoop = 0x30,
  kLt = 0x31,
  kMad = 0x32,
  kMin = 0x33,
  kMax = 0x34,
  kCustomData = 0x35,
  kMov = 0x36,
  kMovc = 0x37,
  kMul = 0x38,
  kNe = 0x39,
  kNot = 0x3B,
  kOr = 0x3C,
  kRet = 0x3E,
  kRetc = 0x3F,
  kRoundNe = 0x40,
  kRoundNi = 0x41,
  kRoundZ = 0x43,
  kRsq = 0x44,
  kSampleL = 0x48,
  kSampleD = 0x49,
  kSqrt = 0x4B,
  kSwitch = 0x4C,
  kSinCos = 0x4D,
  kUDiv = 0x4E,
  kULt = 0x4F,
  kUGe = 0x50,
  kUMul = 0x51,
  kUMad = 0x52,
  kUMax = 0x53,
  kUMin = 0x54,
  kUShr = 0x55,
  kUtoF = 0x56,
  kXor = 0x57,
  kDclResource = 0x58,
  kDclConstantBuffer = 0x59,
  kDclSampler = 0x5A,
  kDclOutputTopology = 0x5C,
  kDclInputPrimitive = 0x5D,
  kDclMaxOutputVertexCount = 0x5E,
  kDclInput = 0x5F,
  kDclInputSgv = 0x60,
  kDclInputSiv = 0x61,
  kDclInputPs = 0x62,
  kDclInputPsSgv = 0x63,
  kDclInputPsSiv = 0x64,
  kDclOutput = 0x65,
  kDclOutputSiv = 0x67,
  kDclTemps = 0x68,
  kDclIndexableTemp = 0x69,
  kDclGlobalFlags = 0x6A,
  kLod = 0x6C,
  kEmitStream = 0x75,
  kCutStream = 0x76,
  kDerivRtxCoarse = 0x7A,
  kDerivRtxFine = 0x7B,
  kDerivRtyCoarse = 0x7C,
  kRcp = 0x81,
  kF32toF16 = 0x82,
  kF16toF32 = 0x83,
  kFirstBitHi = 0x87,
  kFirstBitLo = 0x88,
  kUBfe = 0x8A,
  kIBfe = 0x8B,
  kBfi = 0x8C,
  kBfRev = 0x8D,
  kDclStream = 0x8F,
  kDclInputControlPointCount = 0x93,
  kDclTessellatorDomain = 0x95,
  kDclThreadGroup = 0x9B,
  kDclUavTyped = 0x9C,
  kDclUavRaw = 0x9D,
  kDclResourceRaw = 0xA1,
  kLdUavTyped = 0xA3,
  kStoreUavTyped = 0xA4,
  kLdRaw = 0xA5,
  kStoreRaw = 0xA6,
  kAtomicAnd = 0xA9,
  kAtomicOr = 0xAA,
};

constexpr bool IsLabel(Opcode opcode) {
  return opcode == Opcode::kCase || opcode == Opcode::kDefault;
}

// How much deeper in structures the next instruction stands.
constexpr int DepthChange(Opcode opcode) {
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

// What comes after a structure's content.
constexpr bool IsEnd(Opcode opcode) {
  return opcode == Opcode::kElse || IsLabel(opcode) || DepthChange(opcode) < 0;
}

enum class OperandType : uint8_t {
  kTemp = 0,
  kInput = 1,
  kOutput = 2,
  kIndexableTemp = 3,
  kImmediate = 4,
  kSampler = 6,
  kResource = 7,
  kConstantBuffer = 8,
  kOutputDepth = 12,
  kNull = 13,
  kOutputCoverage = 15,
  kStream = 16,
  kInputControlPoint = 25,  // read as kInput: a domain shader has no other
  kDomainLocation = 28,
  kUnorderedAccess = 30,
  kThreadId = 32,
  kInputCoverage = 35,
  kOutputDepthLessEqual = 39,
  kOutputStencil = 41,
};

// `value`, plus a component of a temporary where there is one.
struct Index {
  uint32_t value = 0;
  int32_t temp = -1;
  uint8_t component = 0;
};

struct Operand {
  OperandType type = OperandType::kNull;
  uint8_t dimensions = 0;
  uint8_t mask = 0;                            // of a destination
  std::array<uint8_t, 4> swizzle{0, 1, 2, 3};  // of a source; a selected component four times
  bool absolute = false;
  bool negate = false;
  std::array<Index, 3> indices;
  std::array<uint32_t, 4> immediate{};
};

inline constexpr size_t kMostOperands = 6;

struct Instruction {
  Opcode opcode;
  bool saturate;
  bool when_nonzero;  // tests
  uint8_t operand_count;
  std::array<int8_t, 3> texel_offset;
  std::array<Operand, kMostOperands> operands;
};

struct ResourceDeclaration {
  RegisterClass registers;
  bool raw;
  bool is_ordered;
  ViewDimension dimension;
  ComponentType components;
  uint32_t id;  // by which operands name it
  uint32_t first_register;
  uint32_t last_register;
  uint32_t space;
  uint32_t vectors;  // of a constant buffer

  bool is_range() const { return first_register != last_register; }
};

enum class Interpolation : uint8_t {
  kUndefined = 0,
  kConstant = 1,
  kLinear = 2,
  kLinearCentroid = 3,
  kLinearNoPerspective = 4,
  kLinearNoPerspectiveCentroid = 5,
  kLinearSample = 6,
  kLinearNoPerspectiveSample = 7,
};

// The registers of a stage's inputs or outputs that the code may name.
inline constexpr uint32_t kMostSignatureRegisters = 32;

struct IndexableTemp {
  uint32_t id;
  uint32_t registers;
};

enum class InputPrimitive : uint8_t { kPoint = 1, kLine = 2, kTriangle = 3, kLineAdjacent = 6 };
enum class OutputTopology : uint8_t { kPointList = 1, kLineStrip = 3, kTriangleStrip = 5 };
enum class TessellatorDomain : uint8_t { kTriangle = 2, kQuad = 3 };

inline constexpr uint32_t kForceEarlyDepthStencil = 0x2000;
inline constexpr uint32_t kDeepestNesting = 200;

struct Program {
  Stage stage = Stage::kPixel;
  uint32_t global_flags = 0;
  uint32_t temps = 0;
  std::vector<IndexableTemp> indexable_temps;
  std::vector<ResourceDeclaration> resources;

  std::array<uint8_t, kMostSignatureRegisters> input_masks{};
  std::array<Interpolation, kMostSignatureRegisters> interpolation{};
  std::array<uint8_t, kMostSignatureRegisters> output_masks{};
  uint64_t special_operands = 0;  // a bit for each OperandType that was declared

  InputPrimitive input_primitive = InputPrimitive::kPoint;
  OutputTopology output_topology = OutputTopology::kTriangleStrip;
  uint32_t max_output_vertices = 0;
  uint32_t input_control_points = 0;
  TessellatorDomain domain = TessellatorDomain::kTriangle;
  std::array<uint32_t, 3> thread_group{1, 1, 1};

  std::vector<Instruction> instructions;

  // Inputs are numbered by vertex first: v[vertex][register].
  bool HasInputVertices() const { return stage == Stage::kGeometry || stage == Stage::kDomain; }
  uint32_t InputVertexCount() const;

  // The one that the operand names, or null.
  const ResourceDeclaration* FindResource(const Operand& operand) const;

  bool Declares(OperandType type) const {
    return special_operands >> static_cast<uint32_t>(type) & 1;
  }
};

// `code` is the token stream with its version and length. Says what is wrong with it, or nothing.
std::string ReadProgram(std::span<const uint8_t> code, Program& program);

}  // namespace platform::shader
