/*
 * Uploads the renderer's own shader constants, which follow the guest's: the viewport correction
 * for the vertex stage, the alpha test and texel sizes for the pixel stage. For each stage it
 * remembers the shader record and the values last sent, and skips an upload that would repeat
 * them. A different record or Invalidate forgets the values, so they are sent anew.
 */
#include "execution/support_constants.h"

#include "shaders/shader_cache.h"

namespace qx4::d3d9 {

void SupportConstants::SetViewportConstants(const ShaderRecord& record,
                                            const std::array<Vector, 2>& correction) {
  if (vertex_.record != &record) vertex_ = {&record};
  if (record.NoRendererConstants() || vertex_.correction == correction) return;
  vertex_.correction = correction;
  Upload(record, record.ConstantCount(), correction[0]);
  Upload(record, record.ConstantCount() + 1, correction[1]);
}

void SupportConstants::SetPixelSupportConstants(const ShaderRecord& record,
                                                const DrawStateSnapshot& draw) {
  if (pixel_.record != &record) pixel_ = {&record};
  if (record.FirstTexelSize() > kHostConstantCounts[kPixelStage]) return;

  // A disabled test is sent as one that passes always, so the shader needs no separate switch.
  const xenos::CompareFunction function = draw.alpha_test.alpha_test_enable
                                              ? draw.alpha_test.alpha_function
                                              : xenos::CompareFunction::kAlways;
  const std::array alpha_test = {Vector{draw.alpha_reference},
                                 Vector{static_cast<float>(function)}};
  if (pixel_.alpha_test != alpha_test) {
    pixel_.alpha_test = alpha_test;
    Upload(record, record.ConstantCount(), alpha_test[0]);
    Upload(record, record.ConstantCount() + 1, alpha_test[1]);
  }
  if (record.reads_texel_sizes) SetTexelSizes(record, draw);
}

void SupportConstants::SetTexelSizes(const ShaderRecord& record, const DrawStateSnapshot& draw) {
  std::array<Vector, kSamplerCount> sizes{};
  ForEachSampler(record.declared.sampler_mask, [&](uint32_t sampler) {
    const TextureFetchDesc fetch = draw.texture(sampler);
    // A texture of 256x128 gives 1/256 and 1/128. Slots without a valid texture stay zero, which
    // avoids a division by their size.
    if (fetch.valid) sizes[sampler] = {1.0f / fetch.width, 1.0f / fetch.height};
  });
  if (pixel_.texel_sizes == sizes) return;
  pixel_.texel_sizes = sizes;
  ForEachSampler(record.declared.sampler_mask, [&](uint32_t sampler) {
    Upload(record, record.FirstTexelSize() + sampler, sizes[sampler]);
  });
}

void SupportConstants::Invalidate() {
  vertex_ = {};
  pixel_ = {};
}

void SupportConstants::Upload(const ShaderRecord& record, uint32_t constant, const Vector& value) {
  // Registers that the shader defines itself are left alone.
  if (!record.Defines(constant)) SetShaderConstants(device_, record.stage(), constant, {&value, 1});
}

}  // namespace qx4::d3d9
