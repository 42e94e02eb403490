/*
 * Reads and writes parts of a four-component register. A single component travels as a scalar and
 * several as a vector, in both directions.
 */
#include "shader/registers.h"

#include <bit>

namespace platform::shader {

using spv::Op;

Id SelectComponents(SpirvBuilder& b, Id value, uint8_t mask, std::span<const uint8_t, 4> swizzle) {
  Words picked;
  for (uint32_t i = 0; i < 4; ++i) {
    if (mask >> i & 1) picked.push_back(swizzle[i]);
  }
  // SPIR-V has no vectors of one component.
  if (picked.size() == 1) return b.Emit(Op::OpCompositeExtract, b.Uint(), {value, picked[0]});
  if (picked == Words{0, 1, 2, 3}) return value;
  const Id type = b.Uint(picked.size());
  // A shuffle takes two vectors, so the value is given twice.
  picked.insert(picked.begin(), {value, value});
  return b.Emit(Op::OpVectorShuffle, type, picked);
}

void WriteComponents(SpirvBuilder& b, Id variable, uint8_t mask, Id value) {
  if (mask != kAllComponents) {
    const Id old = b.Emit(Op::OpLoad, b.Uint(4), {variable});
    if (std::has_single_bit(mask)) {
      const uint32_t component = std::countr_zero(mask);
      value = b.Emit(Op::OpCompositeInsert, b.Uint(4), {value, old, component});
    } else {
      Words merged{old, value};
      // Numbers from 4 up pick from `value`: mask 0b1010 gives 0, 4, 2, 5.
      for (uint32_t i = 0, next = 4; i < 4; ++i) merged.push_back(mask >> i & 1 ? next++ : i);
      value = b.Emit(Op::OpVectorShuffle, b.Uint(4), merged);
    }
  }
  b.EmitVoid(Op::OpStore, {variable, value});
}

}  // namespace platform::shader
