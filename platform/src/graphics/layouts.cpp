/*
 * Builds the Vulkan layouts that pipelines use and shares one between equal shapes. Find looks a
 * shape up under the mutex and, when it is new, places a Layout in the map and runs its Create,
 * which makes the set layout, then the update template that refers to it, then the pipeline
 * layout. A Layout owns these handles, and its destructor also cleans up after a Create that
 * stopped halfway.
 */
#include "layouts.h"

namespace platform::graphics {

Layout::~Layout() {
  vkDestroyPipelineLayout(vulkan_, handle_, nullptr);
  if (set_template_) vkDestroyDescriptorUpdateTemplate(vulkan_, set_template_, nullptr);
  vkDestroyDescriptorSetLayout(vulkan_, set_layout_, nullptr);
}

bool Layout::Create(const DescriptorArrays& arrays) {
  std::vector<VkDescriptorSetLayoutBinding> bindings;
  std::vector<VkDescriptorUpdateTemplateEntry> entries;
  for (uint32_t place = 0; place < shape_.bindings.size(); ++place) {
    const auto [type, stage] = shape_.bindings[place];
    bindings.push_back({place, type, 1, stage, nullptr});
    // The template reads binding n at n * sizeof(DescriptorData), so a set is written from an
    // array of these unions in binding order.
    entries.push_back({place, 0, 1, type, place * sizeof(DescriptorData), sizeof(DescriptorData)});
  }
  const VkDescriptorSetLayoutCreateInfo set_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .bindingCount = static_cast<uint32_t>(bindings.size()),
      .pBindings = bindings.data(),
  };
  if (vkCreateDescriptorSetLayout(vulkan_, &set_info, nullptr, &set_layout_) != VK_SUCCESS) {
    return false;
  }
  const VkDescriptorUpdateTemplateCreateInfo template_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_UPDATE_TEMPLATE_CREATE_INFO,
      .descriptorUpdateEntryCount = static_cast<uint32_t>(entries.size()),
      .pDescriptorUpdateEntries = entries.data(),
      .templateType = VK_DESCRIPTOR_UPDATE_TEMPLATE_TYPE_DESCRIPTOR_SET,
      .descriptorSetLayout = set_layout_,
  };
  // Vulkan allows no template without entries, so a shape without bindings keeps a null one.
  if (!entries.empty() && vkCreateDescriptorUpdateTemplate(vulkan_, &template_info, nullptr,
                                                           &set_template_) != VK_SUCCESS) {
    return false;
  }
  const VkDescriptorSetLayout sets[] = {set_layout_, arrays.layout(shader::ArrayKind::kTextures),
                                        arrays.layout(shader::ArrayKind::kSamplers)};
  const VkPushConstantRange push{shape_.push_stages, 0, shape_.push_size};
  const VkPipelineLayoutCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
      .setLayoutCount = shape_.has_arrays ? static_cast<uint32_t>(std::size(sets)) : 1,
      .pSetLayouts = sets,
      .pushConstantRangeCount = shape_.push_size ? 1u : 0u,
      .pPushConstantRanges = &push,
  };
  return vkCreatePipelineLayout(vulkan_, &info, nullptr, &handle_) == VK_SUCCESS;
}

const Layout* Layouts::Find(const LayoutShape& shape) {
  const std::lock_guard lock(mutex_);
  // The size is taken before the insertion, so the first layout is number 0, and a failed one that
  // is erased gives its number back. Map nodes stay in place, so pointers returned earlier survive
  // later insertions.
  const auto [entry, is_new] = layouts_.try_emplace(shape, vulkan_, shape, layouts_.size());
  if (!is_new || entry->second.Create(arrays_)) return &entry->second;
  layouts_.erase(entry);
  return nullptr;
}

}  // namespace platform::graphics
