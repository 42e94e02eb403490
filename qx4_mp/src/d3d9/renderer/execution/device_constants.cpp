/*
 * Brings a draw's constants into the device's registers and leaves out what they hold already.
 * UploadConstants has to come first for a stage: it notes the shader's record, which the other two
 * calls read without a null check, and forgets everything else when the shader changes. All values
 * but the shader's own literals pass a check that keeps them out of registers the shader defines.
 */
#include "execution/device_constants.h"

#include "d3d9/timing.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

// A constant that the shader defines itself never gets a value of the guest's.
void DeviceConstants::UploadConstants(const DrawStateSnapshot::Shader& shader) {
  const ShaderRecord& record = *shader.record;
  StageConstants& known = known_[record.stage()];
  const bool is_new_shader = known.record != &record;
  // Sets the record and resets the rest, so that everything is sent again. The reset number is 0,
  // so a draw's values need a number other than 0 or the next line takes them for known.
  if (is_new_shader) known = {&record};
  if (known.guest_values == shader.constants.number) return;
  known.guest_values = shader.constants.number;

  FrameProfiler::Executed& profile = profiler_.executed;
  Stopwatch stopwatch(profiler_.enabled());
  const std::span<const Vector> values = shader.constants.values;
  // Sends the values in runs between the defined constants. Of 8 values with constant 3 defined,
  // it sends 0 to 2, then 4 to 7. Two defined neighbours give an empty run, which is skipped.
  for (uint32_t first = 0, end; first < values.size(); first = end + 1) {
    for (end = first; end < values.size() && !record.Defines(end);) ++end;
    if (end > first) {
      SetShaderConstants(device_, record.stage(), first, values.subspan(first, end - first));
    }
  }
  stopwatch.Lap(profile.constants_ns);

  // The other uploads spare these registers, so the literals last until the shader changes or the
  // constants are forgotten.
  if (!is_new_shader) return;
  for (const auto& [constant, value] : record.declared.literals) {
    SetShaderConstants(device_, record.stage(), constant, {&value, 1});
  }
  stopwatch.Lap(profile.defs_ns);
  profile.defs += record.declared.literals.size();
}

void DeviceConstants::SetViewportConstants(const std::array<Vector, 2>& correction) {
  StageConstants& known = known_[kVertexStage];
  if (!known.record->NoRendererConstants()) SetPair(known, correction);
}

void DeviceConstants::SetPixelSupportConstants(const DrawStateSnapshot& draw) {
  StageConstants& known = known_[kPixelStage];
  if (known.record->FirstTexelSize() > kHostConstantCounts[kPixelStage]) return;
  // A disabled test becomes one that passes everything, so the shader needs no separate switch.
  const xenos::CompareFunction function = draw.alpha_test.alpha_test_enable
                                              ? draw.alpha_test.alpha_function
                                              : xenos::CompareFunction::kAlways;
  SetPair(known, {Vector{draw.alpha_reference}, Vector{static_cast<float>(function)}});
  if (known.record->reads_texel_sizes) SetTexelSizes(known, draw);
}

void DeviceConstants::SetPair(StageConstants& known, const std::array<Vector, 2>& pair) {
  // An empty optional equals no pair, so the first pair after a change of shader is sent.
  if (known.correction_or_alpha_test == pair) return;
  known.correction_or_alpha_test = pair;
  Set(*known.record, known.record->ConstantCount(), pair[0]);
  Set(*known.record, known.record->ConstantCount() + 1, pair[1]);
}

void DeviceConstants::SetTexelSizes(StageConstants& known, const DrawStateSnapshot& draw) {
  const ShaderRecord& record = *known.record;
  std::array<Vector, kSamplerCount> sizes{};
  ForEachSampler(record.declared.sampler_mask, [&](uint32_t sampler) {
    const TextureFetchDesc fetch = draw.texture(sampler);
    // A 256x128 texture gives 0.00390625 and 0.0078125. Samplers without a valid fetch keep zeros.
    if (fetch.valid) sizes[sampler] = {1.0f / fetch.width, 1.0f / fetch.height};
  });
  // Compared as a whole: when one size changes, those of all declared samplers are sent again.
  if (known.texel_sizes == sizes) return;
  known.texel_sizes = sizes;
  ForEachSampler(record.declared.sampler_mask, [&](uint32_t sampler) {
    Set(record, record.FirstTexelSize() + sampler, sizes[sampler]);
  });
}

void DeviceConstants::Set(const ShaderRecord& record, uint32_t constant, const Vector& value) {
  if (!record.Defines(constant)) SetShaderConstants(device_, record.stage(), constant, {&value, 1});
}

}  // namespace qx4::d3d9
