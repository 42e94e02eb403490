// What pipelines take from outside, in the driver's terms. Pipelines that take the same share a
// layout, which lives as long as the device: the descriptor sets made for it are used again.
#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "descriptor_arrays.h"

namespace platform::graphics {

// One descriptor in the form that a set is written from.
union DescriptorData {
  VkDescriptorImageInfo image;
  VkDescriptorBufferInfo buffer;
  VkBufferView texels;
};

struct LayoutShape {
  struct Binding {
    VkDescriptorType type;
    VkShaderStageFlags stage;
    friend auto operator<=>(const Binding&, const Binding&) = default;
  };

  std::vector<Binding> bindings;  // of the first set
  bool has_arrays = false;        // the sets behind it
  VkShaderStageFlags push_stages = 0;
  uint32_t push_size = 0;

  friend auto operator<=>(const LayoutShape&, const LayoutShape&) = default;
};

class Layout {
 public:
  Layout(const VulkanDevice& vulkan, const LayoutShape& shape, size_t number)
      : vulkan_(vulkan), shape_(shape), number_(number) {}
  ~Layout();

  bool Create(const DescriptorArrays& arrays);

  const LayoutShape& shape() const { return shape_; }
  size_t number() const { return number_; }  // among the device's, without gaps
  VkPipelineLayout handle() const { return handle_; }
  VkDescriptorSetLayout set_layout() const { return set_layout_; }
  // Writes the first set from a DescriptorData for each binding.
  VkDescriptorUpdateTemplate set_template() const { return set_template_; }

 private:
  const VulkanDevice& vulkan_;
  LayoutShape shape_;
  size_t number_;
  VkDescriptorSetLayout set_layout_ = VK_NULL_HANDLE;
  VkDescriptorUpdateTemplate set_template_ = VK_NULL_HANDLE;
  VkPipelineLayout handle_ = VK_NULL_HANDLE;
};

class Layouts {
 public:
  Layouts(const VulkanDevice& vulkan, const DescriptorArrays& arrays)
      : vulkan_(vulkan), arrays_(arrays) {}

  const Layout* Find(const LayoutShape& shape);  // null without memory

 private:
  const VulkanDevice& vulkan_;
  const DescriptorArrays& arrays_;
  std::mutex mutex_;
  std::map<LayoutShape, Layout> layouts_;
};

}  // namespace platform::graphics
