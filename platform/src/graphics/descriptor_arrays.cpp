/*
 * Mirrors descriptor heaps in Vulkan descriptor sets, each with one long array of textures or
 * samplers. Write stores records and merely notes which mirrored elements they touch; SetOf makes
 * a heap's mirror on first use and brings the noted elements up to date before it returns the set.
 * A mutex guards the mirrors and the records written here. CreateLayouts has to come before the
 * first SetOf, and Forget ends a mirror.
 */
#include "descriptor_arrays.h"

#include <algorithm>

namespace platform::graphics {
namespace {

using shader::ArrayKind;

constexpr VkDescriptorType TypeOf(ArrayKind kind) {
  return kind == ArrayKind::kSamplers ? VK_DESCRIPTOR_TYPE_SAMPLER
                                      : VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE;
}

}  // namespace

DescriptorArrays::~DescriptorArrays() {
  for (const VkDescriptorSetLayout layout : layouts_) {
    vkDestroyDescriptorSetLayout(vulkan_, layout, nullptr);
  }
}

bool DescriptorArrays::CreateLayouts(VkSampler default_sampler) {
  default_sampler_ = default_sampler;
  // A device without this ability is no failure: there are just no layouts.
  if (!vulkan_.abilities().descriptor_arrays) return true;
  // SetOf rewrites elements of a set that may already be bound or in use by pending commands,
  // which Vulkan permits only with these flags, and only for elements that those commands do not
  // use. Elements that shaders leave alone need not be valid.
  constexpr VkDescriptorBindingFlags kLikeAHeap =
      VK_DESCRIPTOR_BINDING_UPDATE_AFTER_BIND_BIT | VK_DESCRIPTOR_BINDING_PARTIALLY_BOUND_BIT |
      VK_DESCRIPTOR_BINDING_UPDATE_UNUSED_WHILE_PENDING_BIT;
  const VkDescriptorSetLayoutBindingFlagsCreateInfo flags{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_BINDING_FLAGS_CREATE_INFO,
      .bindingCount = 1,
      .pBindingFlags = &kLikeAHeap,
  };
  for (const ArrayKind kind : {ArrayKind::kTextures, ArrayKind::kSamplers}) {
    const VkDescriptorSetLayoutBinding binding{
        0, TypeOf(kind), shader::LengthOf(kind),
        VK_SHADER_STAGE_ALL_GRAPHICS | VK_SHADER_STAGE_COMPUTE_BIT};
    const VkDescriptorSetLayoutCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
        .pNext = &flags,
        .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_UPDATE_AFTER_BIND_POOL_BIT,
        .bindingCount = 1,
        .pBindings = &binding,
    };
    if (vkCreateDescriptorSetLayout(vulkan_, &info, nullptr,
                                    &layouts_[static_cast<size_t>(kind)]) != VK_SUCCESS) {
      return false;
    }
  }
  return true;
}

void DescriptorArrays::Write(Descriptor* destination, std::span<const Descriptor> records) {
  const std::lock_guard lock(mutex_);
  for (const Descriptor& record : records) {
    // The record is stored even if no mirror covers it, as a mirror made later reads the heap's
    // records afresh.
    Replace(*destination, record);
    for (auto& [heap, array] : arrays_) {
      const size_t index = heap->IndexOf(destination);
      // Skips records beyond the mirrored range and elements already noted. Three writes to one
      // element before the next SetOf thus cost a single update, with the last value.
      if (index >= array.records.size() || array.has_changed[index]) continue;
      array.has_changed[index] = true;
      array.changed.push_back(static_cast<uint32_t>(index));
    }
    ++destination;
  }
}

// The kind counts only on the first call for a heap, as the mirror keeps it from then on. Null
// means that no set could be allocated.
VkDescriptorSet DescriptorArrays::SetOf(const DescriptorHeap& heap, ArrayKind kind) {
  const std::lock_guard lock(mutex_);
  // A texture that no command uses may be released at any time, also one whose view is written
  // here.
  const auto hold = lives_.Hold();
  const auto [entry, is_new] = arrays_.try_emplace(&heap);
  Array& array = entry->second;
  if (is_new) {
    const uint32_t length = shader::LengthOf(kind);
    array.kind = kind;
    // A heap longer than the array is cut off. In a shorter one the rest of the array is filled
    // too: with 10 records, the elements from 10 on get what ElementOf gives for an empty
    // descriptor.
    array.records = heap.records().first(std::min<size_t>(heap.records().size(), length));
    array.has_changed.resize(array.records.size());
    // The entry stays in the map after a failure, so later calls end at the check for a set below
    // and do not allocate again.
    if (!Allocate(array)) return VK_NULL_HANDLE;
    std::vector<VkDescriptorImageInfo> elements(length);
    for (uint32_t i = 0; i < length; ++i) elements[i] = ElementOf(array, i);
    Update(array, 0, elements);
  }
  if (!array.set) return VK_NULL_HANDLE;
  // Elements are built from the records as they are now, not as they were when noted.
  for (const uint32_t index : array.changed) {
    const VkDescriptorImageInfo element = ElementOf(array, index);
    Update(array, index, {&element, 1});
    array.has_changed[index] = false;
  }
  array.changed.clear();
  return array.set;
}

// Has to be called before another heap can take the same address, or that heap would find the old
// mirror. Destroying the pool frees its set as well, so no pending command may still use it.
void DescriptorArrays::Forget(const DescriptorHeap& heap) {
  const std::lock_guard lock(mutex_);
  if (const auto entry = arrays_.extract(&heap)) {
    vkDestroyDescriptorPool(vulkan_, entry.mapped().pool, nullptr);
  }
}

// Each mirror has a pool for just its one set, so that Forget can release it alone. Pool and
// layout must both allow updates after binding.
bool DescriptorArrays::Allocate(Array& array) const {
  const VkDescriptorPoolSize size{TypeOf(array.kind), shader::LengthOf(array.kind)};
  const VkDescriptorPoolCreateInfo pool_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .flags = VK_DESCRIPTOR_POOL_CREATE_UPDATE_AFTER_BIND_BIT,
      .maxSets = 1,
      .poolSizeCount = 1,
      .pPoolSizes = &size,
  };
  if (vkCreateDescriptorPool(vulkan_, &pool_info, nullptr, &array.pool) != VK_SUCCESS) return false;
  const VkDescriptorSetLayout set_layout = layout(array.kind);
  const VkDescriptorSetAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorPool = array.pool,
      .descriptorSetCount = 1,
      .pSetLayouts = &set_layout,
  };
  return vkAllocateDescriptorSets(vulkan_, &info, &array.set) == VK_SUCCESS;
}

// Always gives something that can be written: a record of the wrong kind, or none at all, becomes
// the default sampler or a null view.
VkDescriptorImageInfo DescriptorArrays::ElementOf(const Array& array, uint32_t index) const {
  const Descriptor record = index < array.records.size() ? array.records[index] : Descriptor{};
  if (array.kind == ArrayKind::kSamplers) {
    const bool is_sampler = record.kind == Descriptor::Kind::kSampler;
    return {.sampler = is_sampler ? record.sampler->handle : default_sampler_};
  }
  // The view of a released texture must not reach Vulkan, so the record's image has to be alive.
  // SetOf holds the lives so that this stays true until the element is written.
  const bool is_texture =
      record.kind == Descriptor::Kind::kImage && !record.is_storage && record.is_alive();
  return {.imageView = is_texture ? record.image : VK_NULL_HANDLE,
          .imageLayout = VK_IMAGE_LAYOUT_GENERAL};
}

// Writes consecutive elements from first on, which serves both the initial fill and single
// changes. The set must have been allocated.
void DescriptorArrays::Update(const Array& array, uint32_t first,
                              std::span<const VkDescriptorImageInfo> elements) const {
  const VkWriteDescriptorSet write{
      .sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
      .dstSet = array.set,
      .dstArrayElement = first,
      .descriptorCount = static_cast<uint32_t>(elements.size()),
      .descriptorType = TypeOf(array.kind),
      .pImageInfo = elements.data(),
  };
  vkUpdateDescriptorSets(vulkan_, 1, &write, 0, nullptr);
}

}  // namespace platform::graphics
