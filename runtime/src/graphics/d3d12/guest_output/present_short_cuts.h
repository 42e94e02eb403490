// The title's short cuts to the presenter: copies that leave the gamma ramp out, and a small heap
// of descriptors that the swap has for itself.
#pragma once

#include <cstdint>
#include <optional>

#include "command_processor/compute_pass.h"
#include "command_processor/descriptor_heaps.h"
#include "guest_output/gamma_ramp_buffer.h"
#include "zub/core/flag_memo.h"
#include "zub/core/log_limits.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
struct Swap;

class PresentShortCuts {
 public:
  enum class Mode { kOff, kAuto, kDirectCopy, kShaderCopy };

  explicit PresentShortCuts(D3D12CommandProcessor& processor);

  bool Initialize();
  void OnSubmissionCompleted();
  // Called while the GPU is idle.
  void ClearCache() { descriptor_pages_.ReleaseAllPages(); }

  // Tries the short cuts. True when `output` is filled and the frame has ended.
  bool TryPresent(const Swap& swap, ID3D12Resource* output, GammaRampKind gamma, bool use_fxaa);
  // Allocates the three descriptors of a gamma pass without FXAA, in a heap that is then bound.
  std::optional<DescriptorRun> TryAllocateGammaDescriptors(const Swap& swap, GammaRampKind gamma);

 private:
  using Counter = LogCounter<16, 300>;

  void LogGammaPass(const Swap& swap, Mode mode, GammaRampKind gamma, bool use_fxaa);
  bool TryCopy(const Swap& swap, ID3D12Resource* output, Mode mode, bool use_fxaa);
  std::optional<DescriptorRun> AllocateDescriptors(uint32_t count);
  void CopyDirectly(const Swap& swap, ID3D12Resource* output);
  void CopyWithShader(const Swap& swap, ID3D12Resource* output, DescriptorRun descriptors);

  D3D12CommandProcessor& processor_;
  DescriptorPages descriptor_pages_;
  ComputePass copy_;
  cvar::FlagMemo<Mode> mode_;

  Counter direct_copies_;
  Counter shader_copies_;
  Counter fallbacks_;
  Counter gamma_passes_;
  Counter gamma_descriptors_;
};

}  // namespace zub::graphics::d3d12
