// What drivers differ in. The device offers its callers what these allow, and nothing more.
#pragma once

#include <vulkan/vulkan.h>

#include <string_view>
#include <vector>

namespace platform::graphics {

struct Abilities {
  VkPhysicalDeviceLimits limits;
  VkPhysicalDeviceMemoryProperties memory;
  uint32_t most_custom_borders;  // samplers with a border colour of their own
  uint32_t address_bits;         // of all reserved buffers together

  bool draws_on_processor;
  bool depth24;
  bool stencil_export;
  // Whether shaders can read unordered access views of more than the formats of one 32-bit value.
  bool reads_any_storage;
  bool descriptor_arrays;
  bool reserved_buffers;
  bool ordered_views;
  bool unaligned_blocks;  // every driver has them; tests deny it to see callers decompress
  // Whether a compute shader whose branches depend on constants is compiled anew for each dispatch,
  // and every program kept for good. Constants in storage buffers are left alone.
  bool compiles_constants;

  // Without these the driver decides what callers see, and the hardware mostly does as documented.
  bool checks_buffer_bounds;
  bool checks_image_bounds;
  bool keeps_special_floats;  // infinities, NaN and the sign of zero
  bool swizzles_borders;
};

Abilities AbilitiesOf(VkPhysicalDevice device);

// Lets tests take away from the devices that are made afterwards what this driver has and others
// lack.
void RestrictAbilities(void (*restriction)(Abilities& abilities));

VkPhysicalDeviceType TypeOf(VkPhysicalDevice device);
std::vector<VkExtensionProperties> ExtensionsOf(VkPhysicalDevice device);
bool HasExtension(const std::vector<VkExtensionProperties>& extensions, std::string_view name);

}  // namespace platform::graphics
