/*
 * Rewrites a SPIR-V module in place, instruction by instruction, moving pointer types and
 * variables from the Uniform storage class to StorageBuffer.
 */
#include "shader/constants_in_storage.h"

#include <spirv/unified1/spirv.hpp11>

namespace platform::shader {

void MoveConstantsToStorage(std::span<uint32_t> spirv) {
  constexpr size_t kHeaderWords = 5;
  for (size_t i = kHeaderWords; i < spirv.size(); i += spirv[i] >> spv::WordCountShift) {
    const auto op = static_cast<spv::Op>(spirv[i] & spv::OpCodeMask);
    if (op != spv::Op::OpTypePointer && op != spv::Op::OpVariable) continue;
    // The class stands behind the result id in OpTypePointer, but behind type and result id in
    // OpVariable. Both must change, or variable and pointer type disagree.
    uint32_t& storage = spirv[i + (op == spv::Op::OpTypePointer ? 2 : 3)];
    if (storage == static_cast<uint32_t>(spv::StorageClass::Uniform)) {
      storage = static_cast<uint32_t>(spv::StorageClass::StorageBuffer);
    }
  }
}

}  // namespace platform::shader
