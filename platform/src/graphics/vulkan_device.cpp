#include "vulkan_device.h"

#include <malloc.h>

#include <algorithm>
#include <cstring>

#include "diagnostics.h"

namespace platform::graphics {
namespace {

bool HasExtension(const std::vector<VkExtensionProperties>& extensions, const char* name) {
  return std::any_of(extensions.begin(), extensions.end(), [&](const auto& extension) {
    return !std::strcmp(extension.extensionName, name);
  });
}

// Every way to a window that the driver knows; the window layer chooses one of them.
constexpr const char* kSurfaceExtensions[] = {
    "VK_KHR_surface",
    "VK_KHR_xlib_surface",
    "VK_KHR_xcb_surface",
    "VK_KHR_wayland_surface",
};

constexpr const char* kDeviceExtensions[] = {
    VK_EXT_ROBUSTNESS_2_EXTENSION_NAME,
    VK_EXT_CUSTOM_BORDER_COLOR_EXTENSION_NAME,
    VK_EXT_DEPTH_CLIP_ENABLE_EXTENSION_NAME,
};

// The features that every device has to have, in the chain that asks for them.
struct Features {
  VkPhysicalDeviceDepthClipEnableFeaturesEXT depth_clip{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_DEPTH_CLIP_ENABLE_FEATURES_EXT,
      .depthClipEnable = true,
  };
  VkPhysicalDeviceCustomBorderColorFeaturesEXT border{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_CUSTOM_BORDER_COLOR_FEATURES_EXT,
      .pNext = &depth_clip,
      .customBorderColors = true,
      .customBorderColorWithoutFormat = true,
  };
  VkPhysicalDeviceRobustness2FeaturesEXT robustness{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_ROBUSTNESS_2_FEATURES_EXT,
      .pNext = &border,
      .nullDescriptor = true,
  };
  VkPhysicalDeviceVulkan13Features vulkan13{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
      .pNext = &robustness,
      .shaderDemoteToHelperInvocation = true,
      .synchronization2 = true,
      .dynamicRendering = true,
      .maintenance4 = true,
  };
  VkPhysicalDeviceVulkan12Features vulkan12{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES,
      .pNext = &vulkan13,
      .samplerMirrorClampToEdge = true,
      .bufferDeviceAddress = true,
  };
  VkPhysicalDeviceVulkan11Features vulkan11{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_1_FEATURES,
      .pNext = &vulkan12,
      .shaderDrawParameters = true,
  };
  VkPhysicalDeviceFeatures2 core{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
      .pNext = &vulkan11,
      .features =
          {
              .robustBufferAccess = true,
              .fullDrawIndexUint32 = true,
              .independentBlend = true,
              .geometryShader = true,
              .tessellationShader = true,
              .sampleRateShading = true,
              .depthClamp = true,
              .depthBiasClamp = true,
              .fillModeNonSolid = true,
              .samplerAnisotropy = true,
              .textureCompressionBC = true,
              .occlusionQueryPrecise = true,
              .vertexPipelineStoresAndAtomics = true,
              .fragmentStoresAndAtomics = true,
              .shaderStorageImageExtendedFormats = true,
              .shaderStorageImageWriteWithoutFormat = true,
              .shaderClipDistance = true,
              .shaderCullDistance = true,
              .shaderInt64 = true,
          },
  };
};

// Whether each feature that `wanted` names is in `offered`; both begin with the same header.
template <class Struct>
bool Covers(const Struct& offered, const Struct& wanted, size_t header) {
  const auto* have =
      reinterpret_cast<const VkBool32*>(reinterpret_cast<const char*>(&offered) + header);
  const auto* want =
      reinterpret_cast<const VkBool32*>(reinterpret_cast<const char*>(&wanted) + header);
  for (size_t i = 0; i < (sizeof(Struct) - header) / sizeof(VkBool32); ++i) {
    if (want[i] && !have[i]) return false;
  }
  return true;
}

constexpr VkQueueFlags kAllKinds = VK_QUEUE_GRAPHICS_BIT | VK_QUEUE_COMPUTE_BIT;

constexpr size_t kChainHeader = sizeof(VkBaseOutStructure);

std::vector<VkExtensionProperties> ExtensionsOf(VkPhysicalDevice device) {
  uint32_t count = 0;
  vkEnumerateDeviceExtensionProperties(device, nullptr, &count, nullptr);
  std::vector<VkExtensionProperties> extensions(count);
  vkEnumerateDeviceExtensionProperties(device, nullptr, &count, extensions.data());
  return extensions;
}

bool IsUsable(VkPhysicalDevice device) {
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  if (properties.apiVersion < VK_API_VERSION_1_3) return false;
  const auto extensions = ExtensionsOf(device);
  for (const char* name : kDeviceExtensions) {
    if (!HasExtension(extensions, name)) return false;
  }
  const Features wanted;
  Features offered;
  vkGetPhysicalDeviceFeatures2(device, &offered.core);
  return Covers(offered.core.features, wanted.core.features, 0) &&
         Covers(offered.vulkan11, wanted.vulkan11, kChainHeader) &&
         Covers(offered.vulkan12, wanted.vulkan12, kChainHeader) &&
         Covers(offered.vulkan13, wanted.vulkan13, kChainHeader) &&
         Covers(offered.robustness, wanted.robustness, kChainHeader) &&
         Covers(offered.border, wanted.border, kChainHeader) &&
         Covers(offered.depth_clip, wanted.depth_clip, kChainHeader);
}

int RankOf(VkPhysicalDevice device) {
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  constexpr VkPhysicalDeviceType kFastestFirst[] = {
      VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU,
      VK_PHYSICAL_DEVICE_TYPE_VIRTUAL_GPU,  VK_PHYSICAL_DEVICE_TYPE_OTHER,
      VK_PHYSICAL_DEVICE_TYPE_CPU,
  };
  return std::find(std::begin(kFastestFirst), std::end(kFastestFirst), properties.deviceType) -
         std::begin(kFastestFirst);
}

// The software driver allocates for every change of state. With the usual settings much of that
// goes to the system each time, which makes such draws three times as slow.
void KeepFreedMemory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 0x7FFFFFFF);
  mallopt(M_TOP_PAD, 64 << 20);
}

}  // namespace

VulkanInstance& VulkanInstance::Get() {
  static VulkanInstance& instance = *new VulkanInstance;  // used until the process ends
  return instance;
}

VulkanInstance::VulkanInstance() {
  KeepFreedMemory();
  uint32_t count = 0;
  vkEnumerateInstanceExtensionProperties(nullptr, &count, nullptr);
  std::vector<VkExtensionProperties> offered(count);
  vkEnumerateInstanceExtensionProperties(nullptr, &count, offered.data());
  std::vector<const char*> extensions;
  for (const char* name : kSurfaceExtensions) {
    if (HasExtension(offered, name)) extensions.push_back(name);
  }
  can_present_ = extensions.size() > 1;

  const Validation validation = WantedValidation();
  extensions.insert(extensions.end(), validation.extensions.begin(), validation.extensions.end());
  const VkApplicationInfo application{
      .sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
      .apiVersion = VK_API_VERSION_1_3,
  };
  const VkInstanceCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
      .pNext = validation.features,
      .pApplicationInfo = &application,
      .enabledLayerCount = static_cast<uint32_t>(validation.layers.size()),
      .ppEnabledLayerNames = validation.layers.data(),
      .enabledExtensionCount = static_cast<uint32_t>(extensions.size()),
      .ppEnabledExtensionNames = extensions.data(),
  };
  if (vkCreateInstance(&info, nullptr, &handle_) != VK_SUCCESS) {
    handle_ = VK_NULL_HANDLE;
    return;
  }
  BeginValidation(handle_);

  vkEnumeratePhysicalDevices(handle_, &count, nullptr);
  devices_.resize(count);
  vkEnumeratePhysicalDevices(handle_, &count, devices_.data());
  std::erase_if(devices_, [](VkPhysicalDevice device) { return !IsUsable(device); });
  std::stable_sort(devices_.begin(), devices_.end(),
                   [](VkPhysicalDevice a, VkPhysicalDevice b) { return RankOf(a) < RankOf(b); });
}

std::unique_ptr<VulkanDevice> VulkanDevice::Create(VkPhysicalDevice physical) {
  uint32_t count = 0;
  vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, nullptr);
  std::vector<VkQueueFamilyProperties> families(count);
  vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, families.data());
  const auto family = std::find_if(families.begin(), families.end(), [](const auto& each) {
    return (each.queueFlags & kAllKinds) == kAllKinds;
  });
  if (family == families.end()) return nullptr;

  std::unique_ptr<VulkanDevice> device(new VulkanDevice);
  device->physical_ = physical;
  device->queue_family_ = static_cast<uint32_t>(family - families.begin());

  const auto offered = ExtensionsOf(physical);
  std::vector<const char*> extensions(std::begin(kDeviceExtensions), std::end(kDeviceExtensions));
  device->has_stencil_export_ = HasExtension(offered, VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME);
  if (device->has_stencil_export_) {
    extensions.push_back(VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME);
  }
  if (VulkanInstance::Get().can_present() &&
      HasExtension(offered, VK_KHR_SWAPCHAIN_EXTENSION_NAME)) {
    extensions.push_back(VK_KHR_SWAPCHAIN_EXTENSION_NAME);
  }

  VkPhysicalDeviceFeatures optional;
  vkGetPhysicalDeviceFeatures(physical, &optional);
  device->reads_any_storage_ = optional.shaderStorageImageReadWithoutFormat;
  Features features;
  features.core.features.shaderStorageImageReadWithoutFormat = device->reads_any_storage_;
  const float priority = 1;
  const VkDeviceQueueCreateInfo queue{
      .sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
      .queueFamilyIndex = device->queue_family_,
      .queueCount = 1,
      .pQueuePriorities = &priority,
  };
  const VkDeviceCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
      .pNext = &features.core,
      .queueCreateInfoCount = 1,
      .pQueueCreateInfos = &queue,
      .enabledExtensionCount = static_cast<uint32_t>(extensions.size()),
      .ppEnabledExtensionNames = extensions.data(),
  };
  if (vkCreateDevice(physical, &info, nullptr, &device->handle_) != VK_SUCCESS) return nullptr;
  vkGetDeviceQueue(device->handle_, device->queue_family_, 0, &device->queue_);
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(physical, &properties);
  device->limits_ = properties.limits;
  vkGetPhysicalDeviceMemoryProperties(physical, &device->memory_);
  if (!(device->FeaturesOf(device->depth24_format_) &
        VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT)) {
    device->depth24_format_ = VK_FORMAT_D32_SFLOAT_S8_UINT;
  }
  return device;
}

VulkanDevice::~VulkanDevice() {
  if (!handle_) return;
  vkDeviceWaitIdle(handle_);
  vkDestroyDevice(handle_, nullptr);
}

VkFormatFeatureFlags VulkanDevice::FeaturesOf(VkFormat format) const {
  VkFormatProperties properties;
  vkGetPhysicalDeviceFormatProperties(physical_, format, &properties);
  return properties.optimalTilingFeatures;
}

std::optional<uint32_t> VulkanDevice::FindMemoryType(uint32_t types, VkMemoryPropertyFlags wanted,
                                                     VkMemoryPropertyFlags preferred) const {
  for (const VkMemoryPropertyFlags flags : {wanted | preferred, wanted}) {
    for (uint32_t i = 0; i < memory_.memoryTypeCount; ++i) {
      if (types >> i & 1 && (memory_.memoryTypes[i].propertyFlags & flags) == flags) return i;
    }
  }
  return std::nullopt;
}

VkDeviceMemory VulkanDevice::Allocate(const VkMemoryRequirements& needs,
                                      VkMemoryPropertyFlags wanted,
                                      VkMemoryPropertyFlags preferred) const {
  const auto type = FindMemoryType(needs.memoryTypeBits, wanted, preferred);
  if (!type || needs.size > memory_.memoryHeaps[memory_.memoryTypes[*type].heapIndex].size) {
    return VK_NULL_HANDLE;
  }
  const VkMemoryAllocateFlagsInfo flags{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_FLAGS_INFO,
      .flags = VK_MEMORY_ALLOCATE_DEVICE_ADDRESS_BIT,
  };
  const VkMemoryAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO,
      .pNext = &flags,
      .allocationSize = needs.size,
      .memoryTypeIndex = *type,
  };
  VkDeviceMemory memory = VK_NULL_HANDLE;
  return vkAllocateMemory(handle_, &info, nullptr, &memory) == VK_SUCCESS ? memory : VK_NULL_HANDLE;
}

VkResult VulkanDevice::Submit(VkCommandBuffer commands, VkSemaphore wait, VkSemaphore signal,
                              VkFence fence) {
  const VkPipelineStageFlags all = VK_PIPELINE_STAGE_ALL_COMMANDS_BIT;
  const VkSubmitInfo submit{
      .sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
      .waitSemaphoreCount = wait ? 1u : 0u,
      .pWaitSemaphores = &wait,
      .pWaitDstStageMask = &all,
      .commandBufferCount = 1,
      .pCommandBuffers = &commands,
      .signalSemaphoreCount = signal ? 1u : 0u,
      .pSignalSemaphores = &signal,
  };
  const std::lock_guard lock(queue_lock_);
  return vkQueueSubmit(queue_, 1, &submit, fence);
}

void VulkanDevice::WaitIdle() {
  const std::lock_guard lock(queue_lock_);
  vkDeviceWaitIdle(handle_);
}

VkResult VulkanDevice::Present(VkSwapchainKHR swap_chain, uint32_t image, VkSemaphore wait) {
  const VkPresentInfoKHR present{
      .sType = VK_STRUCTURE_TYPE_PRESENT_INFO_KHR,
      .waitSemaphoreCount = 1,
      .pWaitSemaphores = &wait,
      .swapchainCount = 1,
      .pSwapchains = &swap_chain,
      .pImageIndices = &image,
  };
  const std::lock_guard lock(queue_lock_);
  return vkQueuePresentKHR(queue_, &present);
}

}  // namespace platform::graphics
