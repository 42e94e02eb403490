#include "samplers.h"

#include <algorithm>
#include <bit>

#include "diagnostics.h"

namespace platform::graphics {
namespace {

constexpr VkBorderColor kCustomBorder = VK_BORDER_COLOR_FLOAT_CUSTOM_EXT;

VkSamplerAddressMode AddressModeOf(D3D12_TEXTURE_ADDRESS_MODE mode) {
  switch (mode) {
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR:
      return VK_SAMPLER_ADDRESS_MODE_MIRRORED_REPEAT;
    case D3D12_TEXTURE_ADDRESS_MODE_CLAMP:
      return VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE;
    case D3D12_TEXTURE_ADDRESS_MODE_BORDER:
      return VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_BORDER;
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE:
      return VK_SAMPLER_ADDRESS_MODE_MIRROR_CLAMP_TO_EDGE;
    default:
      return VK_SAMPLER_ADDRESS_MODE_REPEAT;
  }
}

// The two colours that every driver has are the same through any component mapping.
VkBorderColor BorderColorOf(const D3D12_SAMPLER_DESC& desc) {
  constexpr D3D12_TEXTURE_ADDRESS_MODE kBorder = D3D12_TEXTURE_ADDRESS_MODE_BORDER;
  const bool is_seen =
      desc.AddressU == kBorder || desc.AddressV == kBorder || desc.AddressW == kBorder;
  const auto is_all = [&](float value) { return std::ranges::count(desc.BorderColor, value) == 4; };
  if (!is_seen || is_all(0)) return VK_BORDER_COLOR_FLOAT_TRANSPARENT_BLACK;
  return is_all(1) ? VK_BORDER_COLOR_FLOAT_OPAQUE_WHITE : kCustomBorder;
}

VkSampler MakeSampler(const VulkanDevice& vulkan, const D3D12_SAMPLER_DESC& desc) {
  const VkBorderColor border_color = BorderColorOf(desc);
  VkSamplerCustomBorderColorCreateInfoEXT border{
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CUSTOM_BORDER_COLOR_CREATE_INFO_EXT};
  std::copy_n(desc.BorderColor, 4, border.customBorderColor.float32);
  const VkSamplerCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .pNext = border_color == kCustomBorder ? &border : nullptr,
      .magFilter = desc.Filter & kLinearMagnified ? VK_FILTER_LINEAR : VK_FILTER_NEAREST,
      .minFilter = desc.Filter & kLinearMinified ? VK_FILTER_LINEAR : VK_FILTER_NEAREST,
      .mipmapMode = desc.Filter & kLinearMips ? VK_SAMPLER_MIPMAP_MODE_LINEAR
                                              : VK_SAMPLER_MIPMAP_MODE_NEAREST,
      .addressModeU = AddressModeOf(desc.AddressU),
      .addressModeV = AddressModeOf(desc.AddressV),
      .addressModeW = AddressModeOf(desc.AddressW),
      .mipLodBias = std::clamp(desc.MipLODBias, -vulkan.limits().maxSamplerLodBias,
                               vulkan.limits().maxSamplerLodBias),
      .anisotropyEnable = (desc.Filter & kAnisotropic) != 0,
      .maxAnisotropy = std::clamp(static_cast<float>(desc.MaxAnisotropy), 1.0f,
                                  vulkan.limits().maxSamplerAnisotropy),
      .minLod = desc.MinLOD,
      .maxLod = std::max(desc.MinLOD, desc.MaxLOD),
      .borderColor = border_color,
  };
  VkSampler sampler = VK_NULL_HANDLE;
  vkCreateSampler(vulkan, &info, nullptr, &sampler);
  return sampler;
}

}  // namespace

Samplers::~Samplers() {
  for (const auto& [key, sampler] : samplers_) vkDestroySampler(vulkan_, sampler.handle, nullptr);
}

Sampler* Samplers::Use(const D3D12_SAMPLER_DESC& desc) {
  const auto key = std::bit_cast<Key>(desc);
  const std::lock_guard lock(mutex_);
  if (!samplers_.contains(key)) {
    const bool has_custom_border = BorderColorOf(desc) == kCustomBorder;
    if (!HasRoom(has_custom_border)) DestroyUnused();
    const VkSampler handle = HasRoom(has_custom_border) ? MakeSampler(vulkan_, desc) : VkSampler{};
    if (!handle) {
      Explain("the driver has no more samplers");
      return nullptr;
    }
    samplers_[key].handle = handle;
    samplers_[key].has_custom_border = has_custom_border;
    custom_borders_ += has_custom_border;
  }
  Sampler& sampler = samplers_[key];
  ++sampler.uses;
  return &sampler;
}

bool Samplers::HasRoom(bool for_custom_border) const {
  return samplers_.size() < vulkan_.limits().maxSamplerAllocationCount &&
         (!for_custom_border || custom_borders_ < vulkan_.abilities().most_custom_borders);
}

// Callers overwrite no descriptor that is still to be read, so no command needs these.
void Samplers::DestroyUnused() {
  std::erase_if(samplers_, [this](const auto& entry) {
    const Sampler& sampler = entry.second;
    if (sampler.uses) return false;
    vkDestroySampler(vulkan_, sampler.handle, nullptr);
    custom_borders_ -= sampler.has_custom_border;
    return true;
  });
}

}  // namespace platform::graphics
