// A shader of model 3, read from its tokens. What is read without a complaint can be translated.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/shader_tokens.h"

namespace platform::shader::model3 {

using tokens::Opcode;
using tokens::RegisterType;
using Vector = std::array<float, 4>;

inline constexpr uint32_t kTemporaries = 32;
inline constexpr uint32_t kVertexInputs = 16;
inline constexpr uint32_t kVertexOutputs = 12;
inline constexpr uint32_t kPixelInputs = 10;
inline constexpr uint32_t kColorOutputs = 4;
inline constexpr uint32_t kVertexConstants = 256;
inline constexpr uint32_t kPixelConstants = 224;
inline constexpr uint32_t kVertexSamplers = 4;
inline constexpr uint32_t kPixelSamplers = 16;
inline constexpr uint32_t kFlowConstants = 16;  // of integers, and of booleans

// What links a register to a vertex element or to the other stage.
struct Semantic {
  uint8_t usage;  // a D3DDECLUSAGE
  uint8_t index;

  friend bool operator==(const Semantic&, const Semantic&) = default;
};

// Several of them may share a register.
struct Varying {
  Semantic semantic;
  uint32_t number;
  uint32_t mask;
};

struct Sampler {
  uint32_t number;
  tokens::TextureType type;
};

struct Operand {
  tokens::OperandToken token;
  tokens::OperandToken address;  // of a relative one
};

struct Instruction {
  Opcode opcode;
  uint32_t control;
  bool is_predicated;
  Operand destination;
  Operand predicate;
  std::array<Operand, 4> sources;
};

struct Routine {
  uint32_t label;  // none for the first
  std::vector<Instruction> instructions;
};

struct LoopConstant {
  int32_t count;
  int32_t start;
  int32_t step;
};

struct Program {
  bool is_pixel_shader = false;
  std::vector<Varying> inputs;
  std::vector<Varying> outputs;  // of a vertex shader
  std::vector<Sampler> samplers;

  // The device cannot set integers and booleans: those that are not defined are 0.
  std::map<uint32_t, Vector> defined;
  std::array<LoopConstant, kFlowConstants> integers{};
  std::array<bool, kFlowConstants> booleans{};

  std::vector<Routine> routines;  // the shader itself, then its subroutines

  uint32_t constant_count = 0;  // the device's registers that it reads, from 0 on
  // Then it finds its defined constants among the device's, where they have to be put.
  bool indexes_constants = false;
  uint32_t written_colors = 0;  // a bit for each
  bool writes_depth = false;
  bool reads_position = false;
  bool reads_face = false;
};

// How many registers from the second source's on a matrix instruction reads; 0 for all others.
constexpr uint32_t RowsOf(Opcode opcode) {
  switch (opcode) {
    case Opcode::kM3x2:
      return 2;
    case Opcode::kM3x3:
    case Opcode::kM4x3:
      return 3;
    case Opcode::kM3x4:
    case Opcode::kM4x4:
      return 4;
    default:
      return 0;
  }
}

// Reads no further than the end token. Says what is wrong, or nothing. Of ps_2_0 it takes what
// ps_3_0 has too; its texture coordinates become inputs.
std::string ReadProgram(const uint32_t* words, Program& program);

}  // namespace platform::shader::model3
