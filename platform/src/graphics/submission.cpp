/*
 * Records work into one command buffer and keeps what that work needs until the driver has
 * finished it. A round goes Begin, recording, Submit, then Finish, which waits on the fence and
 * rewinds everything for the next round. Upload buffers for constants outlive a round: only the
 * count of used slices goes back to zero.
 */
#include "submission.h"

#include <utility>

#include "device.h"
#include "root_signature.h"

namespace platform::graphics {
namespace {

constexpr VkDeviceSize kSliceSize = kMaximumRootSize * sizeof(uint32_t);
constexpr size_t kSlicesInBuffer = 4096;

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
  const VkSemaphoreCreateInfo semaphore_info{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
  if (vkCreateCommandPool(vulkan, &pool_info, nullptr, &submission->pool_) != VK_SUCCESS ||
      vkCreateFence(vulkan, &fence_info, nullptr, &submission->fence_) != VK_SUCCESS ||
      vkCreateSemaphore(vulkan, &semaphore_info, nullptr, &submission->start_) != VK_SUCCESS) {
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
  // Rendering is made from the command buffer, which exists only now, so the member is optional
  // and filled last.
  submission->rendering_.emplace(submission->commands_);
  return submission;
}

Submission::Submission(Device& device) : device_(device), sets_(device.vulkan()) {}

Submission::~Submission() {
  const VulkanDevice& vulkan = device_.vulkan();
  vkDestroySemaphore(vulkan, start_, nullptr);
  vkDestroyFence(vulkan, fence_, nullptr);
  // This frees the command buffer too. Handles that Create didn't get to are null, which the
  // destroy calls ignore.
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
  // Has to come before vkEndCommandBuffer, after which nothing more can be recorded.
  rendering_->Finish();
  const VkResult result = vkEndCommandBuffer(commands_);
  return result == VK_SUCCESS ? device_.vulkan().Submit(commands_, wait, signal, fence_) : result;
}

VkResult Submission::Finish() {
  const VulkanDevice& vulkan = device_.vulkan();
  // There is no time limit, so a Submit must have succeeded before: nothing else signals the
  // fence.
  VkResult result = vkWaitForFences(vulkan, 1, &fence_, true, ~uint64_t{0});
  // Runs after a failed wait too. The member is emptied before the call, so the callback can set a
  // new one with Then.
  if (next_) std::exchange(next_, nullptr)();
  // After a failed wait nothing is reset or released.
  if (result != VK_SUCCESS) return result;
  vkResetFences(vulkan, 1, &fence_);
  result = vkResetCommandPool(vulkan, pool_, 0);
  sets_.Reset();
  constants_used_ = 0;
  kept_.clear();
  return result;
}

Submission::Constants Submission::AllocateConstants() {
  // Slices are numbered across all buffers: number 4097 is slice 1 of buffer 1. The number grows
  // by one at a time, so at most one buffer is lacking.
  const size_t index = constants_used_ / kSlicesInBuffer;
  if (index == constants_.size()) {
    std::shared_ptr<Buffer> buffer =
        Buffer::Create(device_.memory(), MemoryKind::kUpload, kSlicesInBuffer * kSliceSize);
    // The count is unchanged here, so a later call tries the same slice again.
    if (!buffer) return {};
    constants_.push_back(std::move(buffer));
  }
  const Buffer& buffer = *constants_[index];
  const VkDeviceSize offset = constants_used_++ % kSlicesInBuffer * kSliceSize;
  return {buffer.handle(), offset, buffer.data() + offset};
}

}  // namespace platform::graphics
