// Questions to parsed instructions.

#include "zub/graphics/pipeline/shader/ucode_info.h"

namespace zub::graphics {
namespace {

using Addressing = InstructionStorageAddressingMode;
using Target = InstructionStorageTarget;

// An assembler leaves the destination and the modifiers of an absent half at zero.
bool IsDefaultResult(const UcodeResult& result) {
  // A set mask bit or a clamp already makes the half more than absent, whatever its target is.
  if (result.encoded_write_mask || result.is_clamped) return false;
  // Both halves of an export carry the same target, so its number says nothing about whether this
  // half is absent. Only a register has to be number 0, addressed absolutely.
  return result.storage_target != Target::kRegister ||
         (result.storage_index == 0 && result.storage_addressing_mode == Addressing::kAbsolute);
}

}  // namespace

// Drops mask bits for which the target has no component: an encoded mask of 0b1111 leaves 0b0001
// for depth.
uint32_t UcodeResult::GetUsedWriteMask() const {
  switch (storage_target) {
    case Target::kNone:
      return 0;
    case Target::kDepth:
      return encoded_write_mask & 0b0001;
    case Target::kPointSizeEdgeFlagKillVertex:
      return encoded_write_mask & 0b0111;
    default:
      return encoded_write_mask;
  }
}

// Follows the written components back to the channels that the operation must compute. With mask
// 0b0011 and both x and y taken from channel 2, the answer is 0b0100.
uint32_t UcodeResult::GetUsedResultChannels() const {
  const uint32_t written = GetUsedWriteMask();
  uint32_t channels = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    // Selectors from kSelectZero up are constants and need no channel.
    if (written >> i & 1 && components[i] < kSelectZero) channels |= 1u << components[i];
  }
  return channels;
}

// Gives a mask of the places where both operands read the same value, so xyzw against xyzz is
// 0b0111. A difference in register, addressing or modifier makes it 0.
uint32_t UcodeOperand::CompareComponents(const UcodeOperand& other) const {
  if (storage_source != other.storage_source || storage_index != other.storage_index ||
      storage_addressing_mode != other.storage_addressing_mode || is_negated != other.is_negated ||
      is_absolute_value != other.is_absolute_value) {
    return 0;
  }
  uint32_t same = 0;
  for (uint32_t i = 0; i < 4; ++i) same |= (GetComponent(i) == other.GetComponent(i)) << i;
  return same;
}

uint32_t UcodeTextureFetchInfo::GetNonZeroResultComponents() const {
  // A weight for each axis along which texels are filtered, and in w one between levels.
  constexpr uint32_t kWeights[] = {0b1001, 0b1011, 0b1111, 0b1011};
  const uint32_t used = result.GetUsedResultChannels();
  switch (opcode) {
    case FetchOpcode::kTextureFetch:
    case FetchOpcode::kGetTextureGradients:
      return used;
    case FetchOpcode::kGetTextureBorderColorFraction:
    case FetchOpcode::kGetTextureComputedLod:
      return used & 0b0001;
    case FetchOpcode::kGetTextureWeights: {
      const bool one_level = mip_filter == xenos::TextureFilter::kPoint ||
                             mip_filter == xenos::TextureFilter::kBaseMap;
      // Sampling a single level leaves the weight between levels at zero, so w goes. For a 2D
      // texture with point mips, 0b1111 & 0b1011 & 0b0111 is 0b0011.
      return used & kWeights[static_cast<uint32_t>(dimension)] & (one_level ? 0b0111 : 0b1111);
    }
    default:
      return 0;
  }
}

bool UcodeAluInfo::IsVectorOpDefaultNop() const {
  if (vector_opcode != AluVectorOpcode::kMax || !IsDefaultResult(vector_and_constant_result) ||
      vector_operands[0] != UcodeOperand{} || vector_operands[1] != UcodeOperand{}) {
    return false;
  }
  // One of the halves has to name the register of an export.
  return vector_and_constant_result.storage_target == Target::kRegister || !IsScalarOpDefaultNop();
}

bool UcodeAluInfo::IsScalarOpDefaultNop() const {
  return scalar_opcode == AluScalarOpcode::kRetainPrev && IsDefaultResult(scalar_result);
}

// Looser than the two tests above: registers, operands and the vector opcode may be anything if no
// used component is written and no state changes.
bool UcodeAluInfo::IsNop() const {
  return scalar_opcode == AluScalarOpcode::kRetainPrev && !scalar_result.GetUsedWriteMask() &&
         !vector_and_constant_result.GetUsedWriteMask() && !GetChangedState();
}

uint32_t UcodeAluInfo::GetChangedState() const {
  return GetAluOpcodeInfo(vector_opcode).changed_state |
         GetAluOpcodeInfo(scalar_opcode).changed_state;
}

std::optional<uint32_t> UcodeAluInfo::GetMemExportStreamConstant() const {
  const UcodeResult& result = vector_and_constant_result;
  // All four channels have to reach the export, so a component replaced by 0 or 1 rules the
  // constant out.
  if (result.storage_target != Target::kExportAddress || vector_opcode != AluVectorOpcode::kMad ||
      result.GetUsedResultChannels() != 0b1111 || result.is_clamped) {
    return std::nullopt;
  }
  const uint32_t constant = vector_operands[2].storage_index;
  // Comparing with an operand made of source and index alone rejects relative addressing,
  // modifiers and swizzles in one step. A relative index would not be known before the shader
  // runs.
  const UcodeOperand plain{InstructionStorageSource::kFloatConstant, constant};
  return vector_operands[2] == plain ? std::optional(constant) : std::nullopt;
}

}  // namespace zub::graphics
