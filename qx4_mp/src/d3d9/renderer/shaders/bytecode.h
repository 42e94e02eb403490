// Reading and changing the tokens of the cache's shaders.
//
// All of it takes tokens that have their end (platform::tokens::IsTerminated). A rewrite keeps the
// length, and changes nothing where it reports no change.
#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "d3d9/guest_library.h"

namespace qx4::d3d9 {

struct ShaderDeclarations {
  struct Literal {
    uint32_t constant;
    Vector value;
  };
  static constexpr size_t kMaxLiterals = 16;

  std::bitset<kConstantCount> def_mask;
  std::vector<Literal> literals;  // no more than the first few
  uint32_t sampler_mask = 0;
};

ShaderDeclarations CollectShaderLiterals(std::span<const uint32_t> tokens);
// Whether the shader reads a constant between `low` and `high` that it does not define itself.
bool ReadsConstantWindow(std::span<const uint32_t> tokens, uint32_t low, uint32_t high);

// Makes the texture coordinates of the mask read as (0, 0, 0, 1), or as all 0 for `param_gen`.
// Returns the number of reads.
uint32_t RewriteOrphanTexcoords(std::span<uint32_t> tokens, uint32_t mask, bool param_gen);

// Makes the shader show a temporary register in place of its colour.
bool RewriteColorOutputSource(std::span<uint32_t> tokens, uint32_t temporary);
// Makes every pixel magenta.
bool RewriteSolidColor(std::span<uint32_t> tokens);
// Makes a choice between two colours always take the first (side 1) or the second (side 2).
bool RewriteForceBranch(std::span<uint32_t> tokens, uint32_t side);

struct DisplayedRegister {
  bool operator==(const DisplayedRegister&) const = default;

  uint32_t number = 0;
  bool is_input = false;
  uint32_t broadcast = 0;  // 1 to 4: that component as grey
  bool negate = false;
};
// Ends the shader at its first instruction from token `at` on, and makes it show the register as it
// is there. Returns the place of that instruction.
std::optional<size_t> RewriteTruncate(std::span<uint32_t> tokens, size_t at,
                                      const DisplayedRegister& displayed);

}  // namespace qx4::d3d9
