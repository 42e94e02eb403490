// Runs SPIR-V modules on the installed Vulkan driver: compute shaders, and pipelines of any stages
// that draw into one small target.
#pragma once

#include <vulkan/vulkan.h>

#include <cstdint>
#include <span>
#include <vector>

namespace vulkan_runner {

struct Buffer {
  VkBuffer buffer = VK_NULL_HANDLE;
  VkDeviceAddress address = 0;
  VkDeviceSize size = 0;
  uint32_t* words = nullptr;  // mapped for life
};

struct Texture {
  VkImage image;
  VkImageView view;
};

// A descriptor of set 0. What its type needs is filled in.
struct Descriptor {
  uint32_t binding;
  VkDescriptorType type;
  Buffer buffer = {};
  VkFormat format = VK_FORMAT_R32_UINT;  // of a texel buffer
  VkImageView view = VK_NULL_HANDLE;
  VkSampler sampler = VK_NULL_HANDLE;
};

struct Resources {
  std::vector<Descriptor> descriptors;
  std::vector<uint8_t> push_constants;
};

struct Module {
  VkShaderStageFlagBits stage;
  std::span<const uint32_t> spirv;
};

struct Draw {
  std::vector<Module> modules;
  Resources resources;
  VkPrimitiveTopology topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;
  uint32_t patch_points = 0;
  uint32_t vertex_count = 3;
  uint32_t width = 4;
  uint32_t height = 4;
  VkFormat format = VK_FORMAT_R32G32B32A32_SFLOAT;
  VkSampleCountFlagBits samples = VK_SAMPLE_COUNT_1_BIT;
  bool sample_shading = false;
};

struct Picture {
  std::vector<uint32_t> color;  // four words a pixel, 0 where nothing was drawn
  std::vector<float> depth;     // 1 where nothing was drawn
};

// The process's one runner. What it makes lives as long as the process.
class Runner {
 public:
  static Runner& Get();

  Buffer CreateBuffer(VkDeviceSize size);
  // `texels` holds all levels, each with its layers or slices one after the other.
  Texture CreateTexture(VkImageViewType type, VkFormat format, VkExtent3D extent, uint32_t layers,
                        uint32_t levels, std::span<const uint32_t> texels);
  VkSampler CreateSampler(VkFilter filter);

  void Dispatch(std::span<const uint32_t> spirv, const Resources& resources, uint32_t groups = 1);

  // The pictures come back empty when there are several samples.
  Picture Render(const Draw& draw);

 private:
  Runner();

  VkDeviceMemory Allocate(const VkMemoryRequirements& needs);
  VkImage CreateImage(VkImageType type, VkFormat format, VkExtent3D extent, uint32_t layers,
                      uint32_t levels, VkSampleCountFlagBits samples, VkImageUsageFlags usage);
  VkImageView CreateView(VkImage image, VkImageViewType type, VkFormat format,
                         VkImageAspectFlags aspect);
  VkPipelineShaderStageCreateInfo CreateStage(const Module& module);
  VkPipelineLayout CreateLayout(const Resources& resources, VkDescriptorSet* set);
  void BindResources(const Resources& resources, VkPipelineBindPoint point, VkPipelineLayout layout,
                     VkDescriptorSet set);
  void Begin();
  void Finish();

  VkPhysicalDevice physical_;
  VkDevice device_;
  VkQueue queue_;
  VkCommandPool pool_;
  VkCommandBuffer commands_;
};

}  // namespace vulkan_runner
