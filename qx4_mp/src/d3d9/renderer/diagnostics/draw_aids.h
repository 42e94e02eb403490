// Ways to find the material behind a surface that looks wrong, and to try out what is wrong with
// it.
//
// A material is a pixel shader object of the guest's. Flags select one by its address, and are read
// for every draw. It all belongs to the executing thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "diagnostics/frame_profiler.h"
#include "execution/state_mapping.h"
#include "override_support.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

class DrawAids {
 public:
  DrawAids(IDirect3DDevice9Ex& device, FrameProfiler& profiler)
      : device_(device), profiler_(profiler) {}

  void BeginFrame(bool is_picked);

  // Materials (material_aids.cpp).
  IDirect3DPixelShader9* PixelShaderOf(const DrawStateSnapshot& draw);
  D3DFILLMODE FillModeOf(const DrawStateSnapshot& draw) const;
  bool Hides(const DrawStateSnapshot& draw);
  void OverrideBlend(const DrawStateSnapshot& draw, D3DBLEND& source, D3DBLEND& destination) const;
  // Called once the device has the draw's states.
  bool IsolateHides(const DrawStateSnapshot& draw, uint32_t sampler_usage);

  // Textures (texture_aids.cpp).
  void LogFetchSequence(const DrawStateSnapshot& draw);
  void BeginTextures(const DrawStateSnapshot& draw);
  void InspectFetch(const DrawStateSnapshot& draw, uint32_t sampler, const TextureFetchDesc& fetch);
  void OverrideTexture(const DrawStateSnapshot& draw, uint32_t sampler,
                       const TextureFetchDesc& fetch, IDirect3DBaseTexture9*& texture);
  void OverrideSampler(const DrawStateSnapshot& draw, uint32_t sampler,
                       SamplerStates& states) const;
  void EndTextures();

 private:
  static bool Selects(uint32_t material, const DrawStateSnapshot& draw) {
    return material && material == draw.ps_object();
  }

  void LogBlendConfiguration(const DrawStateSnapshot& draw);
  bool MatchesIsolate(const DrawStateSnapshot& draw);
  std::optional<uint32_t> DiscoveryIndexOf(const DrawStateSnapshot& draw);
  void VerifyBlend(const DrawStateSnapshot& draw, uint32_t sampler_usage);
  void LogDeviceBlend(const DrawStateSnapshot& draw);
  void CompareWithGpu(const DrawStateSnapshot& draw, uint32_t sampler,
                      const TextureFetchDesc& ours);

  IDirect3DDevice9Ex& device_;
  FrameProfiler& profiler_;
  uint64_t frame_ = 0;
  D3DFILLMODE highlight_fill_mode_ = D3DFILL_SOLID;
  platform::ComPtr<IDirect3DPixelShader9> highlight_shader_;
  Once hide_is_reported_;

  std::vector<std::array<uint32_t, 2>> blend_configurations_;
  std::vector<uint32_t> isolated_materials_;  // in the order of their discovery
  std::optional<std::array<int64_t, 6>> verified_selection_;
  uint32_t verified_address_ = 0;

  uint64_t logged_fetches_ = 0;
  OncePerKey reported_mismatches_{32};
  std::pair<uint32_t, uint32_t> kill_selection_;  // material and samplers
  uint32_t reported_kills_ = 0;                   // a bit for each sampler
};

}  // namespace qx4::d3d9
