// The numbers of Direct3D's tokenized shader format, as far as our shaders use them.
#pragma once

#include <cstdint>

namespace zub::graphics {
namespace dxbc {

enum class ProgramType : uint32_t {
  kPixel = 0,
  kVertex = 1,
  kGeometry = 2,
  kDomain = 4,
  kCompute = 5,
};

enum class Opcode : uint32_t {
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

enum class SystemValue : uint32_t {
  kNone = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kVertexId = 6,
  kIsFrontFace = 9,
  kSampleIndex = 10,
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

inline constexpr uint32_t kGlobalRefactoringAllowed = 0x800;
inline constexpr uint32_t kGlobalForceEarlyDepthStencil = 0x2000;
inline constexpr uint32_t kGlobalAllResourcesBound = 0x80000;
inline constexpr uint32_t kUavRasterizerOrdered = 0x20000;

// Registers of one kind that a shader declares together.
struct Range {
  static constexpr Range Single(uint32_t id, uint32_t slot) { return {id, slot, slot, 0}; }
  static constexpr Range Unbounded(uint32_t id, uint32_t space) {
    return {id, 0, UINT32_MAX, space};
  }

  uint32_t id;  // by which operands name it
  uint32_t first;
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
  uint32_t unused_28[2];
  uint32_t input_control_points;
  uint32_t hull_output_primitive;
  uint32_t hull_partitioning;
  uint32_t tessellator_domain;
  uint32_t barriers;
  uint32_t atomics;
  uint32_t texture_stores;
};
static_assert(sizeof(DxbcStatistics) == 148);

}  // namespace zub::graphics
