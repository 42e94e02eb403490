// The driver's samplers: one for each description. It has only some thousand, so those that no
// descriptor names any more make room when all are taken.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <mutex>

#include "platform/d3d12.h"
#include "vulkan_device.h"

namespace platform::graphics {

// The bits of a filter.
inline constexpr D3D12_FILTER kLinearMips = 0x1;
inline constexpr D3D12_FILTER kLinearMagnified = 0x4;
inline constexpr D3D12_FILTER kLinearMinified = 0x10;
inline constexpr D3D12_FILTER kAnisotropic = 0x40;

struct Sampler {
  VkSampler handle = VK_NULL_HANDLE;
  bool has_custom_border = false;
  std::atomic<uint32_t> uses = 0;
};

class Samplers {
 public:
  explicit Samplers(const VulkanDevice& vulkan) : vulkan_(vulkan) {}
  ~Samplers();

  // With one more use. Null when the driver has no more.
  Sampler* Use(const D3D12_SAMPLER_DESC& desc);

 private:
  using Key = std::array<uint32_t, sizeof(D3D12_SAMPLER_DESC) / sizeof(uint32_t)>;

  bool HasRoom(bool for_custom_border) const;
  void DestroyUnused();

  const VulkanDevice& vulkan_;
  std::mutex mutex_;
  std::map<Key, Sampler> samplers_;
  uint32_t custom_borders_ = 0;
};

}  // namespace platform::graphics
