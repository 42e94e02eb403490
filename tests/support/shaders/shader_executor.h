// Runs shaders on the CPU: the second opinion on their translation, and the judge of shaders that
// are written at run time.
//
// The lanes given to one run go through the code together, each as far as its conditions let it.
// Four of them are a quad, in the order top left, top right, bottom left, bottom right, and have
// derivatives.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "shader/program.h"

namespace shader_executor {

using platform::shader::OperandType;
using Vector = std::array<uint32_t, 4>;

// A texture, which is sampled at the nearest texel of the nearest level, clamped to its edges.
struct Texture {
  uint32_t width = 1;
  uint32_t height = 1;
  uint32_t layers = 1;  // slices, faces or samples
  uint32_t levels = 1;
  std::vector<Vector> texels;  // level after level, layer after layer, row after row
};

// What the shader can reach, by operand id.
struct Resources {
  std::map<uint32_t, std::vector<Vector>> constants;
  std::map<uint32_t, Texture> textures;  // and typed buffers
  std::map<uint32_t, std::vector<uint32_t>> raw_views;
  std::map<uint32_t, std::vector<uint32_t>> raw_outputs;
  std::map<uint32_t, Texture> typed_outputs;
  // Textures of register ranges, by space and register.
  std::map<std::pair<uint32_t, uint32_t>, Texture> indexed_textures;
};

struct Lane {
  // Inputs by register; by vertex first where the shader has several.
  std::vector<std::array<Vector, platform::shader::kMostSignatureRegisters>> inputs{1};
  std::array<Vector, platform::shader::kMostSignatureRegisters> outputs{};
  std::map<OperandType, Vector> specials;  // vThreadID, oDepth and the like
  bool discarded = false;
  std::vector<std::array<Vector, platform::shader::kMostSignatureRegisters>> emitted;
};

void Run(const platform::shader::Program& program, Resources& resources, std::span<Lane> lanes);

}  // namespace shader_executor
