/*
 * Keeps a copy of a guest shader's microcode and one translation for each modification, made when
 * it is first asked for. The interpolator mask rests on the register use that AnalyzeUcode
 * gathers, so the analysis has to come first. Translations stay owned by the shader, and callers
 * get plain pointers to them.
 */
#include "zub/graphics/pipeline/shader/shader.h"

#include <algorithm>

#include "zub/core/swap_copy.h"
#include "zub/graphics/registers.h"

namespace zub::graphics {

std::optional<uint32_t> ConstantRegisterMap::GetPackedFloatIndex(uint32_t constant) const {
  if (constant >= kUcodeFloatConstantCount) return std::nullopt;
  const uint64_t word = float_bitmap[constant / 64];
  const uint64_t bit = uint64_t{1} << constant % 64;
  if (!(word & bit)) return std::nullopt;

  // The index is the number of used constants below this one. With 3, 64 and 70 used, 70 has one
  // before it in its own word and one in the word before, so it gets 2.
  uint32_t index = std::popcount(word & (bit - 1));
  for (uint32_t i = 0; i < constant / 64; ++i) index += std::popcount(float_bitmap[i]);
  return index;
}

Shader::Shader(xenos::ShaderType type, uint64_t ucode_data_hash, const uint32_t* ucode_words,
               size_t word_count, bool swap)
    : type_(type),
      ucode_data_(ucode_words, ucode_words + word_count),
      ucode_data_hash_(ucode_data_hash) {
  if (swap) SwapCopy32Unaligned(ucode_data_.data(), ucode_data_.data(), word_count);
}

uint32_t Shader::CountPresentInstructions(const UcodeExecInfo& exec) const {
  const size_t end = ucode_data_.size() / 3;
  // Keeps the subtraction below from wrapping. With 10 instructions present, an exec of 6 that
  // starts at 8 gets 2.
  if (exec.instruction_address >= end) return 0;
  return std::min<size_t>(exec.instruction_count, end - exec.instruction_address);
}

uint32_t Shader::ComputeInterpolatorMask(reg::ProgramControl program_control,
                                         reg::ContextMisc context_misc,
                                         uint32_t& param_gen_interpolator) const {
  uint32_t count = register_static_address_bound_;
  // A relative address may reach any register up to the program's last, so the static bound is not
  // enough.
  if (uses_register_dynamic_addressing_) {
    count = std::max<uint32_t>(count, program_control.pixel_last_register + 1);
  }
  count = std::min(count, kUcodeInterpolatorCount);

  const uint32_t mask = (1u << count) - 1;
  if (!program_control.param_gen || context_misc.param_gen_interpolator >= count) {
    param_gen_interpolator = kNoParamGenInterpolator;
    return mask;
  }
  param_gen_interpolator = context_misc.param_gen_interpolator;
  // With a count of 4 and the generated parameter in 2, 0b1111 becomes 0b1011.
  return mask & ~(1u << param_gen_interpolator);
}

Shader::Translation* Shader::FindOrAddTranslation(uint64_t modification, bool* is_new) {
  const auto [entry, added] = translations_.try_emplace(modification);
  if (added) entry->second = CreateTranslation(modification);
  if (is_new) *is_new = added;
  return entry->second.get();
}

std::unique_ptr<Shader::Translation> Shader::CreateTranslation(uint64_t modification) {
  return std::make_unique<Translation>(*this, modification);
}

}  // namespace zub::graphics
