/*
 * Asks a Vulkan physical device what it can do and condenses the answers into one Abilities value.
 * AbilitiesOf gathers them: small helpers each put one question to the driver, and the extension
 * list is fetched once and searched by name. Corrections for old software drivers follow, then the
 * restriction that RestrictAbilities has stored, which therefore sees the finished value. It has
 * to be stored before AbilitiesOf runs for a device, because results that were handed out earlier
 * do not change.
 */
#include "abilities.h"

#include <algorithm>
#include <bit>

namespace platform::graphics {
namespace {

// Stands in for the driver's figure when that is no use, and caps it otherwise. 40 bits are 1 TiB.
constexpr uint32_t kMostAddressBits = 40;

// One pointer for the whole process, read without a lock, so it must not change while another
// thread is in AbilitiesOf.
void (*test_restriction)(Abilities&) = nullptr;

// Hangs one feature structure behind the general query, so that the driver fills in both. The type
// has to match Struct, because the driver goes by it alone. The other members start as zero and
// stay so if the driver does not know the structure, which reads as lacking the feature.
template <class Struct>
Struct FeaturesOf(VkPhysicalDevice device, VkStructureType type) {
  Struct features{.sType = type};
  VkPhysicalDeviceFeatures2 all{VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2, &features};
  vkGetPhysicalDeviceFeatures2(device, &all);
  return features;
}

// Works like FeaturesOf. A driver without custom border colours leaves their structure at zero,
// and so offers none.
template <class Struct>
Struct PropertiesOf(VkPhysicalDevice device, VkStructureType type) {
  Struct properties{.sType = type};
  VkPhysicalDeviceProperties2 all{VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2, &properties};
  vkGetPhysicalDeviceProperties2(device, &all);
  return properties;
}

// Whoever has these takes 500,000 descriptors in a stage, which is more than the arrays have.
bool HasDescriptorArrays(VkPhysicalDevice device, const VkPhysicalDeviceFeatures& core) {
  const auto features = FeaturesOf<VkPhysicalDeviceVulkan12Features>(
      device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES);
  return core.shaderSampledImageArrayDynamicIndexing && features.descriptorIndexing;
}

bool HasOrderedViews(VkPhysicalDevice device) {
  return FeaturesOf<VkPhysicalDeviceFragmentShaderInterlockFeaturesEXT>(
             device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FRAGMENT_SHADER_INTERLOCK_FEATURES_EXT)
      .fragmentShaderPixelInterlock;
}

bool SwizzlesBorders(VkPhysicalDevice device) {
  const auto features = FeaturesOf<VkPhysicalDeviceBorderColorSwizzleFeaturesEXT>(
      device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_BORDER_COLOR_SWIZZLE_FEATURES_EXT);
  // The second feature lets the driver take the swizzle from the image view. Without it each
  // sampler would have to state the swizzle when it is made.
  return features.borderColorSwizzle && features.borderColorSwizzleFromImage;
}

bool HasDepth24(VkPhysicalDevice device) {
  VkFormatProperties properties;
  vkGetPhysicalDeviceFormatProperties(device, VK_FORMAT_D24_UNORM_S8_UINT, &properties);
  // Vulkan does not promise this format: a driver may have 32-bit depth with stencil instead.
  return properties.optimalTilingFeatures & VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT;
}

}  // namespace

Abilities AbilitiesOf(VkPhysicalDevice device) {
  VkPhysicalDeviceFeatures core;
  vkGetPhysicalDeviceFeatures(device, &core);
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  const auto extensions = ExtensionsOf(device);
  const auto driver = PropertiesOf<VkPhysicalDeviceVulkan12Properties>(
      device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_PROPERTIES);
  const auto borders = PropertiesOf<VkPhysicalDeviceCustomBorderColorPropertiesEXT>(
      device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_CUSTOM_BORDER_COLOR_PROPERTIES_EXT);
  const auto robustness = FeaturesOf<VkPhysicalDeviceRobustness2FeaturesEXT>(
      device, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_ROBUSTNESS_2_FEATURES_EXT);

  // Mesa's software driver states far less sparse space than it has. In 25.0 it reads wrong data
  // through the texel views of sparse buffers; 26.1 is the first that was seen to do it right.
  const bool is_software = driver.driverID == VK_DRIVER_ID_MESA_LLVMPIPE;
  // Mesa packs its version like this macro, the major number in the higher bits, so comparing
  // plain numbers orders releases: 25.0 is below 26.1 and counts as old.
  const bool is_old_software =
      is_software && properties.driverVersion < VK_MAKE_API_VERSION(0, 26, 1, 0);
  // The base-2 logarithm, rounded down. A size of 2^40 is halved to 2^39, which is 40 bits wide;
  // with one byte less the result is 39.
  const uint32_t sparse_bits = std::bit_width(properties.limits.sparseAddressSpaceSize >> 1);

  // The member for memory is not named here and stays zero until the driver fills it in below.
  Abilities abilities{
      .limits = properties.limits,
      .most_custom_borders = borders.maxCustomBorderColorSamplers,
      .address_bits = is_software || !core.sparseBinding ? kMostAddressBits
                                                         : std::min(sparse_bits, kMostAddressBits),
      .draws_on_processor = properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU,
      .depth24 = HasDepth24(device),
      .stencil_export = HasExtension(extensions, VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME),
      .reads_any_storage = core.shaderStorageImageReadWithoutFormat != 0,
      .descriptor_arrays = HasDescriptorArrays(device, core),
      .reserved_buffers = core.sparseBinding && core.sparseResidencyBuffer &&
                          core.sparseResidencyAliased && !is_old_software,
      .ordered_views = HasExtension(extensions, VK_EXT_FRAGMENT_SHADER_INTERLOCK_EXTENSION_NAME) &&
                       HasOrderedViews(device),
      .unaligned_blocks = true,
      .compiles_constants = is_old_software,
      .checks_buffer_bounds = robustness.robustBufferAccess2 != 0,
      .checks_image_bounds = robustness.robustImageAccess2 != 0,
      .keeps_special_floats = driver.shaderSignedZeroInfNanPreserveFloat32 != 0,
      .swizzles_borders = HasExtension(extensions, VK_EXT_BORDER_COLOR_SWIZZLE_EXTENSION_NAME) &&
                          SwizzlesBorders(device),
  };
  // In 22.3 its anisotropic filter visits every texel of a pixel's footprint: seconds for a frame.
  if (is_old_software) abilities.limits.maxSamplerAnisotropy = 1;
  vkGetPhysicalDeviceMemoryProperties(device, &abilities.memory);
  if (test_restriction) test_restriction(abilities);
  return abilities;
}

// Null lifts the restriction.
void RestrictAbilities(void (*restriction)(Abilities&)) { test_restriction = restriction; }

VkPhysicalDeviceType TypeOf(VkPhysicalDevice device) {
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  return properties.deviceType;
}

// Asks twice, as Vulkan's enumerations require: without an array for the count, then for the
// entries.
std::vector<VkExtensionProperties> ExtensionsOf(VkPhysicalDevice device) {
  uint32_t count = 0;
  vkEnumerateDeviceExtensionProperties(device, nullptr, &count, nullptr);
  std::vector<VkExtensionProperties> extensions(count);
  vkEnumerateDeviceExtensionProperties(device, nullptr, &count, extensions.data());
  return extensions;
}

bool HasExtension(const std::vector<VkExtensionProperties>& extensions, std::string_view name) {
  // The character array becomes a string view up to its terminating zero, so whole names are
  // compared, not beginnings.
  return std::any_of(extensions.begin(), extensions.end(),
                     [&](const auto& extension) { return extension.extensionName == name; });
}

}  // namespace platform::graphics
