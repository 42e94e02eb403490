// What kind of instruction or declaration an opcode is, as a shader's statistics count them.
#pragma once

#include <cstdint>

#include "zub/graphics/dxbc/tokens.h"

namespace zub::graphics::dxbc {

using Counter = uint32_t DxbcStatistics::*;

// Null for what has no counter of its own, and for moves, where it depends on the operands.
constexpr Counter CounterOf(Opcode opcode) {
  // An opcode has one counter at most. The two integer groups also decide in ReadsIntegers how
  // literals are negated, so moving an opcode into or out of them changes the emitted code as well
  // as the statistics.
  switch (opcode) {
    // Comparisons, rounding and derivatives count as float arithmetic too.
    case Opcode::kAdd:
    case Opcode::kMul:
    case Opcode::kMad:
    case Opcode::kDiv:
    case Opcode::kMin:
    case Opcode::kMax:
    case Opcode::kDp2:
    case Opcode::kDp4:
    case Opcode::kEq:
    case Opcode::kNe:
    case Opcode::kLt:
    case Opcode::kGe:
    case Opcode::kFrc:
    case Opcode::kRoundNe:
    case Opcode::kRoundNi:
    case Opcode::kRoundZ:
    case Opcode::kExp:
    case Opcode::kLog:
    case Opcode::kRcp:
    case Opcode::kRsq:
    case Opcode::kSqrt:
    case Opcode::kSinCos:
    case Opcode::kDerivRtxCoarse:
    case Opcode::kDerivRtyCoarse:
    case Opcode::kDerivRtxFine:
      return &DxbcStatistics::float_instructions;
    case Opcode::kIAdd:
    case Opcode::kIMad:
    case Opcode::kIMin:
    case Opcode::kIMax:
    case Opcode::kIEq:
    case Opcode::kINe:
    case Opcode::kILt:
    case Opcode::kIShl:
    case Opcode::kIBfe:
      return &DxbcStatistics::int_instructions;
    // Bitwise operations and bit searches have no sign and count as unsigned.
    case Opcode::kUMul:
    case Opcode::kUMad:
    case Opcode::kUDiv:
    case Opcode::kUMin:
    case Opcode::kUMax:
    case Opcode::kULt:
    case Opcode::kUGe:
    case Opcode::kUShr:
    case Opcode::kAnd:
    case Opcode::kOr:
    case Opcode::kXor:
    case Opcode::kNot:
    case Opcode::kUBfe:
    case Opcode::kBfi:
    case Opcode::kBfRev:
    case Opcode::kFirstBitHi:
    case Opcode::kFirstBitLo:
      return &DxbcStatistics::uint_instructions;
    // These read different types, so ReadsIntegers has to name the ones with integer sources one
    // by one.
    case Opcode::kFtoI:
    case Opcode::kFtoU:
    case Opcode::kItoF:
    case Opcode::kUtoF:
    case Opcode::kF32toF16:
    case Opcode::kF16toF32:
      return &DxbcStatistics::conversions;
    case Opcode::kRet:
    case Opcode::kCase:
    case Opcode::kDefault:
      return &DxbcStatistics::static_flow_control;
    case Opcode::kIf:
    case Opcode::kLoop:
    case Opcode::kSwitch:
    case Opcode::kRetc:
      return &DxbcStatistics::dynamic_flow_control;
    // Only the conditional move has a counter here. DxbcCodeWriter::EmitUnaryOp counts the plain
    // one.
    case Opcode::kMovc:
      return &DxbcStatistics::conditional_moves;
    case Opcode::kSampleL:
      return &DxbcStatistics::texture_samples;
    case Opcode::kSampleD:
      return &DxbcStatistics::texture_gradient_samples;
    case Opcode::kLod:
      return &DxbcStatistics::lod_queries;
    // Loads from raw buffers and unordered access views share the counter of texture loads.
    case Opcode::kLd:
    case Opcode::kLdMs:
    case Opcode::kLdRaw:
    case Opcode::kLdUavTyped:
      return &DxbcStatistics::texture_loads;
    case Opcode::kStoreRaw:
    case Opcode::kStoreUavTyped:
      return &DxbcStatistics::texture_stores;
    case Opcode::kAtomicAnd:
    case Opcode::kAtomicOr:
      return &DxbcStatistics::atomics;
    case Opcode::kEmitStream:
      return &DxbcStatistics::emits;
    case Opcode::kCutStream:
      return &DxbcStatistics::cuts;
    // Only input and output registers count as declarations. Those of resources, samplers and
    // temporaries reach the default.
    case Opcode::kDclInput:
    case Opcode::kDclInputSgv:
    case Opcode::kDclInputSiv:
    case Opcode::kDclInputPs:
    case Opcode::kDclInputPsSgv:
    case Opcode::kDclInputPsSiv:
    case Opcode::kDclOutput:
    case Opcode::kDclOutputSiv:
      return &DxbcStatistics::declarations;
    default:
      // Callers must test for null before they apply the pointer to the statistics.
      return nullptr;
  }
}

// Decides how a modifier changes a literal: as an integer 1 is negated to 0xFFFFFFFF, while the
// float 1.0, 0x3F800000, becomes 0xBF800000. The half float of kF16toF32 sits in the low bits of
// an integer, so flipping bit 31 would not negate it.
constexpr bool ReadsIntegers(Opcode opcode) {
  return CounterOf(opcode) == &DxbcStatistics::int_instructions ||
         CounterOf(opcode) == &DxbcStatistics::uint_instructions || opcode == Opcode::kItoF ||
         opcode == Opcode::kUtoF || opcode == Opcode::kF16toF32;
}

}  // namespace zub::graphics::dxbc
