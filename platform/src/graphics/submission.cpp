#include "submission.h"

#include "device.h"
#include "root_signature.h"

namespace platform::graphics {
namespace {

constexpr uint32_t kSetsInPool = 1024;
constexpr uint32_t kDescriptorsInPool = 8 * kSetsInPool;
constexpr VkDeviceSize kSliceSize = kMaximumRootSize * sizeof(uint32_t);
constexpr size_t kSlicesInBuffer = 4096;

VkDescriptorPool CreateSetPool(VkDevice device) {
  constexpr VkDescriptorPoolSize kSizes[] = {
      {VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER, kDescriptorsInPool},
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

std::unique_ptr<Submission> Submission::Create(Device& device) {
  const VulkanDevice& vulkan = device.vulkan();
  std::unique_ptr<Submission> submission(new Submission(device));
  const VkCommandPoolCreateInfo pool_info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
      .flags = VK_COMMAND_POOL_CREATE_TRANSIENT_BIT,
      .queueFamilyIndex = vulkan.queue_family(),
  };
  const VkFenceCreateInfo fence_info{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
  if (vkCreateCommandPool(vulkan, &pool_info, nullptr, &submission->pool_) != VK_SUCCESS ||
      vkCreateFence(vulkan, &fence_info, nullptr, &submission->fence_) != VK_SUCCESS) {
    return nullptr;
  }
  const VkCommandBufferAllocateInfo commands_info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
      .commandPool = submission->pool_,
      .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
      .commandBufferCount = 1,
  };
  if (vkAllocateCommandBuffers(vulkan, &commands_info, &submission->commands_) != VK_SUCCESS) {
    return nullptr;
  }
  return submission;
}

Submission::~Submission() {
  const VulkanDevice& vulkan = device_.vulkan();
  for (VkDescriptorPool pool : set_pools_) vkDestroyDescriptorPool(vulkan, pool, nullptr);
  vkDestroyFence(vulkan, fence_, nullptr);
  vkDestroyCommandPool(vulkan, pool_, nullptr);
}

VkResult Submission::Begin() {
  const VkCommandBufferBeginInfo info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
      .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT,
  };
  return vkBeginCommandBuffer(commands_, &info);
}

VkResult Submission::Submit(VkSemaphore wait, VkSemaphore signal) {
  const VkResult result = vkEndCommandBuffer(commands_);
  return result == VK_SUCCESS ? device_.vulkan().Submit(commands_, wait, signal, fence_) : result;
}

VkResult Submission::Finish() {
  const VulkanDevice& vulkan = device_.vulkan();
  VkResult result = vkWaitForFences(vulkan, 1, &fence_, true, ~uint64_t{0});
  if (result != VK_SUCCESS) return result;
  vkResetFences(vulkan, 1, &fence_);
  result = vkResetCommandPool(vulkan, pool_, 0);
  for (Sets& sets : sets_) sets.used = 0;
  constants_used_ = 0;
  kept_.clear();
  return result;
}

VkDescriptorSet Submission::TakeSet(const Layout& layout) {
  if (layout.number() >= sets_.size()) sets_.resize(layout.number() + 1);
  Sets& sets = sets_[layout.number()];
  if (sets.used == sets.all.size()) {
    const VkDescriptorSet set = AllocateSet(layout.set_layout());
    if (!set) return VK_NULL_HANDLE;
    sets.all.push_back(set);
  }
  return sets.all[sets.used++];
}

VkDescriptorSet Submission::AllocateSet(VkDescriptorSetLayout layout) {
  VkDescriptorSetAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorSetCount = 1,
      .pSetLayouts = &layout,
  };
  VkDescriptorSet set = VK_NULL_HANDLE;
  if (!set_pools_.empty()) {
    info.descriptorPool = set_pools_.back();
    if (vkAllocateDescriptorSets(device_.vulkan(), &info, &set) == VK_SUCCESS) return set;
  }
  info.descriptorPool = CreateSetPool(device_.vulkan());
  if (!info.descriptorPool) return VK_NULL_HANDLE;
  set_pools_.push_back(info.descriptorPool);
  return vkAllocateDescriptorSets(device_.vulkan(), &info, &set) == VK_SUCCESS ? set
                                                                               : VK_NULL_HANDLE;
}

Submission::Constants Submission::AllocateConstants() {
  const size_t index = constants_used_ / kSlicesInBuffer;
  if (index == constants_.size()) {
    std::shared_ptr<Buffer> buffer =
        Buffer::Create(device_.memory(), MemoryKind::kUpload, kSlicesInBuffer * kSliceSize);
    if (!buffer) return {};
    constants_.push_back(std::move(buffer));
  }
  const Buffer& buffer = *constants_[index];
  const VkDeviceSize offset = constants_used_++ % kSlicesInBuffer * kSliceSize;
  return {buffer.handle(), offset, buffer.data() + offset};
}

}  // namespace platform::graphics
