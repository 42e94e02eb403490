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

#include "platform/shader_opcodes.h"
#include "shader/translator.h"

namespace platform::shader {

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
