// Heaps whose descriptors shaders choose by index.
//
// Such ranges hold only textures or only samplers. So a heap that is used in this way gets one
// array of the driver's, with an element for each record: what is of another kind reads as nothing.
// Records that are written later follow before the next draw that could use them.
#pragma once

#include <array>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "descriptors.h"
#include "platform/ranked_mutex.h"

namespace platform::graphics {

class DescriptorArrays {
 public:
  explicit DescriptorArrays(MemoryContext& memory) : vulkan_(memory.vulkan), lives_(memory.lives) {}
  ~DescriptorArrays();

  // Before all else. False without memory.
  bool CreateLayouts(VkSampler default_sampler);
  VkDescriptorSetLayout layout(shader::ArrayKind kind) const {
    return layouts_[static_cast<size_t>(kind)];
  }

  // All records of all heaps are written through here.
  void Write(Descriptor* destination, std::span<const Descriptor> records);
  // Up to date with the heap's records. Null without memory.
  VkDescriptorSet SetOf(const DescriptorHeap& heap, shader::ArrayKind kind);
  void Forget(const DescriptorHeap& heap);

 private:
  struct Array {
    shader::ArrayKind kind;
    std::span<const Descriptor> records;
    VkDescriptorPool pool = VK_NULL_HANDLE;
    VkDescriptorSet set = VK_NULL_HANDLE;
    std::vector<uint32_t> changed;
    std::vector<bool> has_changed;
  };

  bool Allocate(Array& array) const;
  VkDescriptorImageInfo ElementOf(const Array& array, uint32_t index) const;
  void Update(const Array& array, uint32_t first,
              std::span<const VkDescriptorImageInfo> elements) const;

  const VulkanDevice& vulkan_;
  Lives& lives_;
  std::array<VkDescriptorSetLayout, shader::kArrayKinds> layouts_{};
  VkSampler default_sampler_ = VK_NULL_HANDLE;

  RankedMutex<std::mutex> mutex_{85, "the descriptor arrays'"};
  std::map<const DescriptorHeap*, Array> arrays_;
};

}  // namespace platform::graphics
