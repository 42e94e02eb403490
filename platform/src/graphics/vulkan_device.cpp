/*
 * Chooses the physical devices that can run this layer, creates logical devices on them and passes
 * work to their queues. The instance is made once; it drops devices that lack a required extension
 * or feature and sorts the rest, fastest kind first. VulkanDevice::Create then enables the
 * required features along with the optional ones that the device's abilities name. Submitting,
 * binding, presenting and waiting for idle share one mutex, because Vulkan leaves it to the caller
 * to keep threads apart on a queue.
 */
#include "vulkan_device.h"

#include <malloc.h>

#include <algorithm>
#include <utility>

#include "diagnostics.h"

namespace platform::graphics {
namespace {

// Every way to a window that the driver knows; the window layer chooses one of them.
constexpr const char* kSurfaceExtensions[] = {
    "VK_KHR_surface",
    "VK_KHR_xlib_surface",
    "VK_KHR_xcb_surface",
    "VK_KHR_wayland_surface",
};

// IsUsable refuses a device that lacks one of these, so EnabledFeatures can ask for them without
// another check.
constexpr const char* kDeviceExtensions[] = {
    VK_EXT_ROBUSTNESS_2_EXTENSION_NAME,
    VK_EXT_CUSTOM_BORDER_COLOR_EXTENSION_NAME,
    VK_EXT_DEPTH_CLIP_ENABLE_EXTENSION_NAME,
};

// The features that every device has to have, in the chain that asks for them.
struct Features {
  // The chain is declared from its end to its head, as each struct points to the one before it.
  // Those pointers lead into this very object: a copy would still point into the original, so it
  // must not be copied or moved.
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
      .robustImageAccess = true,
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
  // Head of the chain, given both to the feature query and to device creation. A feature set to
  // true here or above becomes a requirement: devices without it are no longer listed.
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

// Those, and what one device has besides.
struct EnabledFeatures : Features {
  // Takes the abilities as they are at this moment, so Create has to settle them first. A feature
  // may be asked for only where the device has it, or vkCreateDevice fails.
  explicit EnabledFeatures(const Abilities& abilities) {
    core.features.shaderStorageImageReadWithoutFormat = abilities.reads_any_storage;
    // Vulkan wants robustBufferAccess enabled along with this one; the base set already does that.
    robustness.robustBufferAccess2 = abilities.checks_buffer_bounds;
    robustness.robustImageAccess2 = abilities.checks_image_bounds;
    if (abilities.stencil_export) extensions.push_back(VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME);
    if (abilities.descriptor_arrays) {
      core.features.shaderSampledImageArrayDynamicIndexing = true;
      vulkan12.descriptorBindingSampledImageUpdateAfterBind = true;
      vulkan12.descriptorBindingUpdateUnusedWhilePending = true;
      vulkan12.descriptorBindingPartiallyBound = true;
      vulkan12.runtimeDescriptorArray = true;
    }
    // These need a queue that can bind sparse memory. Create clears the ability where there is
    // none.
    if (abilities.reserved_buffers) {
      core.features.sparseBinding = true;
      core.features.sparseResidencyBuffer = true;
      core.features.sparseResidencyAliased = true;
    }
    if (abilities.ordered_views) Add(VK_EXT_FRAGMENT_SHADER_INTERLOCK_EXTENSION_NAME, interlock);
    if (abilities.swizzles_borders) Add(VK_EXT_BORDER_COLOR_SWIZZLE_EXTENSION_NAME, swizzle);
  }

  // Puts the struct right behind the head. After interlock and then swizzle the chain runs core,
  // swizzle, interlock, vulkan11. The struct has to be a member, since the chain is read after the
  // constructor has returned.
  void Add(const char* extension, auto& features) {
    extensions.push_back(extension);
    features.pNext = std::exchange(core.pNext, &features);
  }

  std::vector<const char*> extensions{std::begin(kDeviceExtensions), std::end(kDeviceExtensions)};
  VkPhysicalDeviceFragmentShaderInterlockFeaturesEXT interlock{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FRAGMENT_SHADER_INTERLOCK_FEATURES_EXT,
      .fragmentShaderPixelInterlock = true,
  };
  VkPhysicalDeviceBorderColorSwizzleFeaturesEXT swizzle{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_BORDER_COLOR_SWIZZLE_FEATURES_EXT,
      .borderColorSwizzle = true,
      .borderColorSwizzleFromImage = true,
  };
};

// Whether each feature that `wanted` names is in `offered`; both begin with the same header.
template <class Struct>
bool Covers(const Struct& offered, const Struct& wanted, size_t header) {
  // Reads what follows the header as a row of VkBool32, so Struct may have no members of another
  // type there. The header is 0 for the plain VkPhysicalDeviceFeatures, which has no type and next
  // pointer in front.
  const auto* have =
      reinterpret_cast<const VkBool32*>(reinterpret_cast<const char*>(&offered) + header);
  const auto* want =
      reinterpret_cast<const VkBool32*>(reinterpret_cast<const char*>(&wanted) + header);
  for (size_t i = 0; i < (sizeof(Struct) - header) / sizeof(VkBool32); ++i) {
    // Features that are offered but not wanted don't matter.
    if (want[i] && !have[i]) return false;
  }
  return true;
}

// One family has to do both, because all command buffers go to a single queue.
constexpr VkQueueFlags kAllKinds = VK_QUEUE_GRAPHICS_BIT | VK_QUEUE_COMPUTE_BIT;

// The structure type and the next pointer that begin each chained struct, with the padding between
// them.
constexpr size_t kChainHeader = sizeof(VkBaseOutStructure);

bool IsUsable(VkPhysicalDevice device) {
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  // Comes before the feature query, whose chain holds structs that only a device of version 1.3
  // has to know.
  if (properties.apiVersion < VK_API_VERSION_1_3) return false;
  const auto extensions = ExtensionsOf(device);
  for (const char* name : kDeviceExtensions) {
    // Also before the query: the chain contains structs of these extensions, which may be passed
    // only where the extension is supported.
    if (!HasExtension(extensions, name)) return false;
  }
  const Features wanted;
  // Starts with the wanted values and serves as an already linked chain. The query overwrites the
  // features in each struct and leaves the types and pointers as they are.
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

// Lower is better: 0 for a discrete GPU, 4 for a processor. A type that isn't in the list gets 5
// and comes last.
int RankOf(VkPhysicalDevice device) {
  constexpr VkPhysicalDeviceType kFastestFirst[] = {
      VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU,
      VK_PHYSICAL_DEVICE_TYPE_VIRTUAL_GPU,  VK_PHYSICAL_DEVICE_TYPE_OTHER,
      VK_PHYSICAL_DEVICE_TYPE_CPU,
  };
  return std::find(std::begin(kFastestFirst), std::end(kFastestFirst), TypeOf(device)) -
         std::begin(kFastestFirst);
}

// The software driver allocates for every change of state. With the usual settings much of that
// goes to the system each time, which makes such draws three times as slow.
void KeepFreedMemory() {
  // Blocks below 32 MiB now come from the heap instead of their own mappings, and the next line
  // keeps the heap's free end from going back to the system. Both settings hold for the whole
  // process.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 0x7FFFFFFF);
}

}  // namespace

VulkanInstance& VulkanInstance::Get() {
  static VulkanInstance& instance = *new VulkanInstance;  // used until the process ends
  return instance;
}

VulkanInstance::VulkanInstance() {
  uint32_t count = 0;
  vkEnumerateInstanceExtensionProperties(nullptr, &count, nullptr);
  std::vector<VkExtensionProperties> offered(count);
  // The usual pair of calls: the first asks for the number, the second fills an array of that
  // size.
  vkEnumerateInstanceExtensionProperties(nullptr, &count, offered.data());
  std::vector<const char*> extensions;
  for (const char* name : kSurfaceExtensions) {
    if (HasExtension(offered, name)) extensions.push_back(name);
  }
  // VK_KHR_surface alone reaches no window, so at least one window system has to be there besides
  // it. This has to be counted before the validation extensions join the list.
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
  // Without an instance the list of devices stays empty.
  if (vkCreateInstance(&info, nullptr, &handle_) != VK_SUCCESS) {
    handle_ = VK_NULL_HANDLE;
    return;
  }
  BeginValidation(handle_);

  vkEnumeratePhysicalDevices(handle_, &count, nullptr);
  devices_.resize(count);
  vkEnumeratePhysicalDevices(handle_, &count, devices_.data());
  // Filtered before sorting, so that the comparison sees only usable devices.
  std::erase_if(devices_, [](VkPhysicalDevice device) { return !IsUsable(device); });
  // Devices of the same kind keep the driver's order, and the preferred one ends up first.
  std::stable_sort(devices_.begin(), devices_.end(),
                   [](VkPhysicalDevice a, VkPhysicalDevice b) { return RankOf(a) < RankOf(b); });
}

// Returns null if no queue family does both graphics and compute, or if the driver refuses the
// device.
std::unique_ptr<VulkanDevice> VulkanDevice::Create(VkPhysicalDevice physical) {
  uint32_t count = 0;
  vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, nullptr);
  std::vector<VkQueueFamilyProperties> families(count);
  vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, families.data());
  // Finds the first family that has all the given kinds, or the end if there is none.
  const auto find_family = [&](VkQueueFlags kinds) {
    return std::find_if(families.begin(), families.end(),
                        [&](const auto& each) { return (each.queueFlags & kinds) == kinds; });
  };
  const auto family = find_family(kAllKinds);
  if (family == families.end()) return nullptr;

  std::unique_ptr<VulkanDevice> device(new VulkanDevice);
  device->physical_ = physical;
  device->queue_family_ = static_cast<uint32_t>(family - families.begin());

  Abilities& abilities = device->abilities_ = AbilitiesOf(physical);
  // Changes the allocator for the whole process, so it is done only for a driver that draws on the
  // processor.
  if (abilities.draws_on_processor) KeepFreedMemory();

  // Some drivers bind sparse memory only on a queue that does nothing else.
  const auto binding_family = family->queueFlags & VK_QUEUE_SPARSE_BINDING_BIT
                                  ? family
                                  : find_family(VK_QUEUE_SPARSE_BINDING_BIT);
  // Has to come before EnabledFeatures is built, which would otherwise ask for sparse features
  // that no queue can serve.
  if (binding_family == families.end()) abilities.reserved_buffers = false;
  // The queue infos, including the copied one, hold a pointer to this, so it has to live until
  // vkCreateDevice.
  const float priority = 1;
  std::vector<VkDeviceQueueCreateInfo> queues{{
      .sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
      .queueFamilyIndex = device->queue_family_,
      .queueCount = 1,
      .pQueuePriorities = &priority,
  }};
  // A second entry is added only for a different family, as Vulkan doesn't allow the same family
  // twice here. With family 0 for drawing and 2 for binding, the entries name 0 and 2.
  if (abilities.reserved_buffers && binding_family != family) {
    queues.push_back(queues.front());
    queues.back().queueFamilyIndex = static_cast<uint32_t>(binding_family - families.begin());
  }

  EnabledFeatures features(abilities);
  // The device extension relies on the instance's surface extensions, so both are asked. Without
  // them the device is still created, but it can't present to a window.
  if (VulkanInstance::Get().can_present() &&
      HasExtension(ExtensionsOf(physical), VK_KHR_SWAPCHAIN_EXTENSION_NAME)) {
    features.extensions.push_back(VK_KHR_SWAPCHAIN_EXTENSION_NAME);
  }
  // pEnabledFeatures stays null, as Vulkan demands when the core features come through the chain.
  const VkDeviceCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
      .pNext = &features.core,
      .queueCreateInfoCount = static_cast<uint32_t>(queues.size()),
      .pQueueCreateInfos = queues.data(),
      .enabledExtensionCount = static_cast<uint32_t>(features.extensions.size()),
      .ppEnabledExtensionNames = features.extensions.data(),
  };
  if (vkCreateDevice(physical, &info, nullptr, &device->handle_) != VK_SUCCESS) return nullptr;
  vkGetDeviceQueue(device->handle_, queues.front().queueFamilyIndex, 0, &device->queue_);
  // With one entry, back and front are the same, and both members get the same queue.
  vkGetDeviceQueue(device->handle_, queues.back().queueFamilyIndex, 0, &device->binding_queue_);
  return device;
}

VulkanDevice::~VulkanDevice() {
  // Create may drop the object before it has a device.
  if (!handle_) return;
  // A device may be destroyed only when none of its work is still running.
  vkDeviceWaitIdle(handle_);
  vkDestroyDevice(handle_, nullptr);
}

VkFormatFeatureFlags VulkanDevice::FeaturesOf(VkFormat format) const {
  VkFormatProperties properties;
  vkGetPhysicalDeviceFormatProperties(physical_, format, &properties);
  // Covers images with optimal tiling only, not linear images or buffers.
  return properties.optimalTilingFeatures;
}

VkResult VulkanDevice::Submit(VkCommandBuffer commands, VkSemaphore wait, VkSemaphore signal,
                              VkFence fence) {
  // With a wait semaphore, no stage of the commands starts before it is signalled.
  const VkPipelineStageFlags all = VK_PIPELINE_STAGE_ALL_COMMANDS_BIT;
  // Either semaphore may be null. Its count is then 0 and the driver doesn't read the array.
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
  const std::lock_guard lock(queue_mutex_);
  // The fence is signalled once the commands are complete; Submission::Finish waits for that.
  return vkQueueSubmit(queue_, 1, &submit, fence);
}

// The driver keeps no order between binding and other work, not even on one queue.
VkResult VulkanDevice::BindSparse(VkBuffer buffer, std::span<const VkSparseMemoryBind> binds) {
  const VkSparseBufferMemoryBindInfo of_buffer{buffer, static_cast<uint32_t>(binds.size()),
                                               binds.data()};
  const VkBindSparseInfo info{
      .sType = VK_STRUCTURE_TYPE_BIND_SPARSE_INFO,
      .bufferBindCount = 1,
      .pBufferBinds = &of_buffer,
  };
  // Held over all three steps, so that no other thread submits between them. Submitting and
  // presenting therefore block until the binding is done.
  const std::lock_guard lock(queue_mutex_);
  // Earlier work may still use the old mapping, so it has to finish before the tiles change.
  VkResult result = vkQueueWaitIdle(queue_);
  if (result == VK_SUCCESS) result = vkQueueBindSparse(binding_queue_, 1, &info, VK_NULL_HANDLE);
  // Waits again, so that work submitted after this call finds the new mapping. The first error
  // ends the sequence and is returned.
  return result == VK_SUCCESS ? vkQueueWaitIdle(binding_queue_) : result;
}

void VulkanDevice::WaitIdle() {
  // Waiting for the device counts as using all its queues, so it needs the same lock as
  // submitting.
  const std::lock_guard lock(queue_mutex_);
  vkDeviceWaitIdle(handle_);
}

// Unlike in Submit, the semaphore is required here: its count is fixed at 1.
VkResult VulkanDevice::Present(VkSwapchainKHR swap_chain, uint32_t image, VkSemaphore wait) {
  const VkPresentInfoKHR present{
      .sType = VK_STRUCTURE_TYPE_PRESENT_INFO_KHR,
      .waitSemaphoreCount = 1,
      .pWaitSemaphores = &wait,
      .swapchainCount = 1,
      .pSwapchains = &swap_chain,
      .pImageIndices = &image,
  };
  const std::lock_guard lock(queue_mutex_);
  // The result goes back unchanged, so the caller also sees codes such as an outdated or
  // suboptimal swap chain.
  return vkQueuePresentKHR(queue_, &present);
}

}  // namespace platform::graphics
