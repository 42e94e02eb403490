/*
 * Gathers the descriptors of one set in added_ and binds them as set 0, unless the same bytes are
 * already bound at that bind point with the same layout. Bind takes a set from the stock of the
 * layout's number, writes it through the layout's update template and keeps the bytes for the next
 * comparison. Stocks and pools grow until destruction. Reset makes the stocked sets available
 * again, so it has to wait until the device has finished with them.
 */
#include "descriptor_sets.h"

#include <cstring>

namespace platform::graphics {
namespace {

constexpr uint32_t kSetsInPool = 1024;
constexpr uint32_t kDescriptorsInPool = 8 * kSetsInPool;

VkDescriptorPool CreatePool(VkDevice device) {
  constexpr VkDescriptorPoolSize kSizes[] = {
      {VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_STORAGE_IMAGE, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_STORAGE_TEXEL_BUFFER, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_SAMPLER, kDescriptorsInPool},
      {VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER, kDescriptorsInPool},
  };
  const VkDescriptorPoolCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .maxSets = kSetsInPool,
      .poolSizeCount = std::size(kSizes),
      .pPoolSizes = kSizes,
  };
  VkDescriptorPool pool = VK_NULL_HANDLE;
  vkCreateDescriptorPool(device, &info, nullptr, &pool);
  return pool;
}

}  // namespace

DescriptorSets::~DescriptorSets() {
  for (VkDescriptorPool pool : pools_) vkDestroyDescriptorPool(vulkan_, pool, nullptr);
}

// Sets are compared by their bytes, so the padding counts too.
DescriptorData& DescriptorSets::Add() {
  DescriptorData& data = added_.emplace_back();
  std::memset(&data, 0, sizeof data);
  return data;
}

bool DescriptorSets::Bind(VkCommandBuffer commands, VkPipelineBindPoint point,
                          const Layout& layout) {
  Bound& bound = point == VK_PIPELINE_BIND_POINT_COMPUTE ? compute_ : graphics_;
  if (added_.empty()) {
    bound.layout = nullptr;  // the layout's other sets may take its place
    return true;
  }
  // The layout is compared first: the same layout means the same number of descriptors, so the
  // byte comparison stays within both vectors.
  if (bound.layout == &layout &&
      !std::memcmp(added_.data(), bound.descriptors.data(), added_.size() * sizeof(added_[0]))) {
    return true;
  }
  const VkDescriptorSet set = Take(layout);
  if (!set) return false;
  vkUpdateDescriptorSetWithTemplate(vulkan_, set, layout.set_template(), added_.data());
  vkCmdBindDescriptorSets(commands, point, layout.handle(), 0, 1, &set, 0, nullptr);
  bound.layout = &layout;
  // The swap spares a copy and keeps both allocations, but leaves the previous descriptors in
  // added_, so Begin has to come before the next Add.
  bound.descriptors.swap(added_);
  return true;
}

void DescriptorSets::Reset() {
  for (Stock& stock : stocks_) stock.used = 0;
  // What was bound is forgotten too. Otherwise a Bind with equal bytes would bind nothing,
  // although its set can now be taken and rewritten.
  graphics_.layout = nullptr;
  compute_.layout = nullptr;
}

VkDescriptorSet DescriptorSets::Take(const Layout& layout) {
  // Growing may move the stocks, so the reference is taken afterwards.
  if (layout.number() >= stocks_.size()) stocks_.resize(layout.number() + 1);
  Stock& stock = stocks_[layout.number()];
  if (stock.used == stock.sets.size()) {
    const VkDescriptorSet set = Allocate(layout.set_layout());
    if (!set) return VK_NULL_HANDLE;
    stock.sets.push_back(set);
  }
  return stock.sets[stock.used++];
}

VkDescriptorSet DescriptorSets::Allocate(VkDescriptorSetLayout layout) {
  VkDescriptorSetAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorSetCount = 1,
      .pSetLayouts = &layout,
  };
  VkDescriptorSet set = VK_NULL_HANDLE;
  // Only the newest pool is tried, since an older one has already failed an allocation. Sets are
  // not freed singly, so room does not come back.
  if (!pools_.empty()) {
    info.descriptorPool = pools_.back();
    if (vkAllocateDescriptorSets(vulkan_, &info, &set) == VK_SUCCESS) return set;
  }
  info.descriptorPool = CreatePool(vulkan_);
  if (!info.descriptorPool) return VK_NULL_HANDLE;
  pools_.push_back(info.descriptorPool);
  return vkAllocateDescriptorSets(vulkan_, &info, &set) == VK_SUCCESS ? set : VK_NULL_HANDLE;
}

}  // namespace platform::graphics
