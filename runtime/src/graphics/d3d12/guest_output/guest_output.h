// Makes the presenter's image of the guest's front buffer: through the gamma ramp and, if wanted,
// FXAA.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "command_processor/compute_pass.h"
#include "guest_output/gamma_ramp_buffer.h"
#include "guest_output/present_short_cuts.h"
#include "guest_output/swap.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/command_processor.h"

namespace zub::graphics::d3d12 {

class GuestOutput {
 public:
  using SwapPostEffect = CommandProcessor::SwapPostEffect;

  struct Result {
    bool is_filled = false;
    bool is_8bpc = false;  // it holds no more than 8 bits of a channel
  };

  explicit GuestOutput(D3D12CommandProcessor& processor)
      : processor_(processor), gamma_ramp_(processor), present_short_cuts_(processor) {}

  bool Initialize();
  void OnSubmissionCompleted() { present_short_cuts_.OnSubmissionCompleted(); }
  // While the GPU is idle.
  void ClearCache() { present_short_cuts_.ClearCache(); }

  GammaRampBuffer& gamma_ramp() { return gamma_ramp_; }

  // Warns, once in a process, that the front buffer does not have the scale at which the game is
  // drawn.
  void WarnOfUnscaledSource(const Swap& swap);

  // Fills `output` with the frame. When it succeeds, it also ends the frame.
  Result Refresh(const Swap& swap, ID3D12Resource* output, const GammaRamps& ramps,
                 SwapPostEffect effect);

 private:
  struct Descriptors {
    DescriptorHandles gamma_destination;
    DescriptorHandles gamma_source;
    DescriptorHandles gamma_ramp;
    DescriptorHandles fxaa_destination;
    DescriptorHandles fxaa_source;
  };

  bool InitializeGammaPasses();
  bool InitializeFxaaPasses();
  bool EnsureFxaaTexture(ui::PixelSize size);
  std::optional<Descriptors> AllocateDescriptors(const Swap& swap, GammaRampKind gamma,
                                                 bool use_fxaa);
  void ApplyGamma(const Swap& swap, ID3D12Resource* output, GammaRampKind gamma, bool use_fxaa,
                  const Descriptors& descriptors);
  void ApplyFxaa(const Swap& swap, ID3D12Resource* output, SwapPostEffect effect,
                 const Descriptors& descriptors);
  void EndFrame(const Swap& swap, ID3D12Resource* output);

  D3D12CommandProcessor& processor_;
  GammaRampBuffer gamma_ramp_;
  PresentShortCuts present_short_cuts_;

  std::array<std::array<ComputePass, 2>, 2> gamma_passes_;  // by ramp; the second gives luma
  ComputePass fxaa_;
  ComputePass fxaa_extreme_;
  platform::ComPtr<ID3D12Resource> fxaa_texture_;  // between the two passes
  ui::PixelSize fxaa_texture_size_;
  Once unscaled_source_warning_;
};

}  // namespace zub::graphics::d3d12
