// The numbers of Direct3D's tokenized shader format, as far as our shaders use them.
#pragma once

#include <cstdint>

#include "platform/shader_opcodes.h"

namespace zub::graphics {
namespace dxbc {

using platform::shader::Opcode;

// These are plain values for those who write shader tokens and chunks; nothing here encodes them.
// The enumerators carry the format's own numbers, so a gap, such as 3 among the program types, has
// to stay. Ranges and offsets describe single declarations and instructions, while the statistics
// add up a whole shader and are tied to a fixed size.
enum class ProgramType : uint32_t {
  kPixel = 0,
  kVertex = 1,
  kGeometry = 2,
  kDomain = 4,
  kCompute = 5,
};

enum class SystemValue : uint32_t {
  kNone = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kVertexId = 6,
  kIsFrontFace = 9,
  kSampleIndex = 10,
  // Tessellation factors are numbered as in signatures, where one value covers all edges of a
  // patch.
  kQuadEdgeFactor = 11,
  kQuadInsideFactor = 12,
  kTriangleEdgeFactor = 13,
  kTriangleInsideFactor = 14,
};

enum class Interpolation : uint32_t {
  kConstant = 1,
  kLinear = 2,
  kLinearCentroid = 3,
  kLinearNoPerspective = 4,
  kLinearNoPerspectiveSample = 7,
};

// Not the numbering of D3D_SRV_DIMENSION, where a 2D texture is 4, so the two can't be cast to
// each other.
enum class ResourceDimension : uint32_t {
  kBuffer = 1,
  kTexture2D = 3,
  kTexture2DMs = 4,
  kTexture3D = 5,
  kTextureCube = 6,
  kTexture2DArray = 8,
};

enum class ReturnType : uint32_t { kNone = 0, kUint = 4, kFloat = 5, kMixed = 6 };
enum class ConstantAccess : uint32_t { kImmediate = 0, kDynamic = 1 };
enum class InputPrimitive : uint32_t { kPoint = 1, kTriangle = 3, kLineWithAdjacency = 6 };
enum class OutputTopology : uint32_t { kTriangleStrip = 5 };
enum class TessellatorDomain : uint32_t { kTriangle = 2, kQuad = 3 };

// Flags share the token with the opcode, which takes the lowest 11 bits: 0x800 is the first bit
// above it.
inline constexpr uint32_t kGlobalRefactoringAllowed = 0x800;
inline constexpr uint32_t kGlobalForceEarlyDepthStencil = 0x2000;
inline constexpr uint32_t kGlobalAllResourcesBound = 0x80000;
inline constexpr uint32_t kUavRasterizerOrdered = 0x20000;

// Registers of one kind that a shader declares together.
struct Range {
  static constexpr Range Single(uint32_t id, uint32_t slot) { return {id, slot, slot, 0}; }
  // Takes every register of its space, so another range of the same kind needs a space of its own.
  static constexpr Range Unbounded(uint32_t id, uint32_t space) {
    return {id, 0, UINT32_MAX, space};
  }

  uint32_t id;  // by which operands name it
  uint32_t first;
  // Included in the range: Single(2, 5) has first and last 5, which is one register.
  uint32_t last;
  uint32_t space;
};

// In texels, -8 to 7.
struct TexelOffset {
  int32_t u = 0;
  int32_t v = 0;
  int32_t w = 0;
};

}  // namespace dxbc

// What a shader is made of, in the layout of the STAT chunk.
struct DxbcStatistics {
  // No field has a default, so counting has to start from a value-initialized struct.
  uint32_t instructions;
  uint32_t temps;
  uint32_t definitions;
  uint32_t declarations;
  uint32_t float_instructions;
  uint32_t int_instructions;
  uint32_t uint_instructions;
  uint32_t static_flow_control;
  uint32_t dynamic_flow_control;
  uint32_t macro_instructions;
  uint32_t temp_array_elements;
  uint32_t array_instructions;
  uint32_t cuts;
  uint32_t emits;
  uint32_t texture_samples;
  uint32_t texture_loads;
  uint32_t texture_comparisons;
  uint32_t texture_bias_samples;
  uint32_t texture_gradient_samples;
  uint32_t moves;
  uint32_t conditional_moves;
  uint32_t conversions;
  uint32_t unused_22;
  uint32_t input_primitive;
  uint32_t output_topology;
  uint32_t max_output_vertices;
  uint32_t unused_26;
  uint32_t lod_queries;
  // Holds words 28 and 29, which keeps input_control_points at word 30.
  uint32_t unused_28[2];
  uint32_t input_control_points;
  uint32_t hull_output_primitive;
  uint32_t hull_partitioning;
  uint32_t tessellator_domain;
  uint32_t barriers;
  uint32_t atomics;
  uint32_t texture_stores;
};
// 37 words of 4 bytes.
static_assert(sizeof(DxbcStatistics) == 148);

}  // namespace zub::graphics
