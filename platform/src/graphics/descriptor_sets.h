// The first descriptor sets of a submission's draws and dispatches. None is written that would be
// the same as the one that is bound.
#pragma once

#include <vector>

#include "layouts.h"

namespace platform::graphics {

class DescriptorSets {
 public:
  explicit DescriptorSets(const VulkanDevice& vulkan) : vulkan_(vulkan) {}
  ~DescriptorSets();

  // A set is begun, gets a descriptor for each of its layout's bindings, and is bound. Descriptors
  // are all zeros at first, which is nothing.
  void Begin() { added_.clear(); }
  DescriptorData& Add();
  // False when the driver has no more memory.
  bool Bind(VkCommandBuffer commands, VkPipelineBindPoint point, const Layout& layout);

  // To be called when the submission is done.
  void Reset();

 private:
  // Sets are kept: on some drivers a new one costs fifteen times as much as writing an old one.
  struct Stock {
    std::vector<VkDescriptorSet> sets;
    size_t used = 0;
  };
  struct Bound {
    const Layout* layout = nullptr;
    std::vector<DescriptorData> descriptors;
  };

  VkDescriptorSet Take(const Layout& layout);
  VkDescriptorSet Allocate(VkDescriptorSetLayout layout);

  const VulkanDevice& vulkan_;
  std::vector<VkDescriptorPool> pools_;
  std::vector<Stock> stocks_;  // by the layout's number
  std::vector<DescriptorData> added_;
  Bound graphics_;
  Bound compute_;
};

}  // namespace platform::graphics
