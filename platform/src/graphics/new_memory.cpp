/*
 * Records the commands that bring new buffers and images into a defined state before their first
 * use. Buffers are filled with zeros at once, while images are collected so that one barrier
 * command moves them all to the general layout. Only then are those marked as zeroed cleared,
 * because the clears and copies name that layout. Whatever the commands use is handed to the
 * submission, since they run after this code has returned.
 */
#include "new_memory.h"

#include <algorithm>
#include <cstring>

#include "device.h"
#include "submission.h"

namespace platform::graphics {
namespace {

constexpr VkImageSubresourceRange Whole(VkImageAspectFlags aspects) {
  return {aspects, 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS};
}

constexpr bool IsCompressed(VkFormat format) {
  // VkFormat numbers the BC formats in one unbroken run, so two comparisons cover BC1 to BC7.
  return format >= VK_FORMAT_BC1_RGB_UNORM_BLOCK && format <= VK_FORMAT_BC7_SRGB_BLOCK;
}

// The driver clears no compressed textures, so they are copied from a buffer of zeros.
bool ClearCompressed(Device& device, Submission& submission, const Image& image) {
  constexpr uint32_t kBlockSize = 4;
  constexpr uint32_t kLargestBlock = 16;
  const VkImageCreateInfo& info = image.info();
  const auto blocks = [](uint32_t texels) { return (texels + kBlockSize - 1) / kBlockSize; };
  // Room for the largest level at 16 bytes a block, the most that a BC format takes. For 10 by 6
  // texels and a depth of 1 that is 3 * 2 blocks, or 96 bytes; formats with blocks of 8 bytes use
  // only half.
  const VkDeviceSize size = VkDeviceSize{blocks(info.extent.width)} * blocks(info.extent.height) *
                            info.extent.depth * kLargestBlock;
  std::shared_ptr<Buffer> zeros = Buffer::Create(device.memory(), MemoryKind::kUpload, size);
  if (!zeros) return false;
  std::memset(zeros->data(), 0, size);
  std::vector<VkBufferImageCopy> regions;
  for (uint32_t level = 0; level < info.mipLevels; ++level) {
    for (uint32_t layer = 0; layer < info.arrayLayers; ++layer) {
      // Each region leaves its buffer offset at 0, so all levels and layers read the same zeros
      // and the buffer need only fit level 0. A width of 10 gives 10, 5, 2, 1 and then stays at 1.
      regions.push_back({
          .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, level, layer, 1},
          .imageExtent = {std::max(info.extent.width >> level, 1u),
                          std::max(info.extent.height >> level, 1u),
                          std::max(info.extent.depth >> level, 1u)},
      });
    }
  }
  vkCmdCopyBufferToImage(submission.commands(), zeros->handle(), image.handle(),
                         VK_IMAGE_LAYOUT_GENERAL, static_cast<uint32_t>(regions.size()),
                         regions.data());
  submission.Keep(std::move(zeros));
  return true;
}

bool Clear(Device& device, Submission& submission, const Image& image, VkImageAspectFlags aspects) {
  if (IsCompressed(image.info().format)) return ClearCompressed(device, submission, image);
  const VkImageSubresourceRange range = Whole(aspects);
  if (aspects & VK_IMAGE_ASPECT_COLOR_BIT) {
    const VkClearColorValue zero{};
    vkCmdClearColorImage(submission.commands(), image.handle(), VK_IMAGE_LAYOUT_GENERAL, &zero, 1,
                         &range);
  } else {
    const VkClearDepthStencilValue zero{};
    vkCmdClearDepthStencilImage(submission.commands(), image.handle(), VK_IMAGE_LAYOUT_GENERAL,
                                &zero, 1, &range);
  }
  return true;
}

}  // namespace

bool InitializeNewMemory(Device& device, Submission& submission, std::span<const NewMemory> made) {
  struct NewImage {
    std::shared_ptr<Image> image;
    VkImageAspectFlags aspects;
    bool zeroed;
  };
  std::vector<NewImage> images;
  std::vector<VkImageMemoryBarrier2> barriers;
  for (const NewMemory& memory : made) {
    // The references are weak: a resource that was released in the meantime is skipped.
    if (std::shared_ptr<Buffer> buffer = memory.buffer.lock()) {
      vkCmdFillBuffer(submission.commands(), buffer->handle(), 0, VK_WHOLE_SIZE, 0);
      submission.Keep(std::move(buffer));
    }
    std::shared_ptr<Image> image = memory.image.lock();
    if (!image) continue;
    barriers.push_back({
        .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
        .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
        .dstAccessMask = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT,
        .oldLayout = VK_IMAGE_LAYOUT_UNDEFINED,
        .newLayout = VK_IMAGE_LAYOUT_GENERAL,
        .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .image = image->handle(),
        .subresourceRange = Whole(memory.aspects),
    });
    // The image is moved from here, so the barrier above has to take its handle first.
    images.push_back({std::move(image), memory.aspects, memory.zeroed});
  }
  if (images.empty()) return true;
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .imageMemoryBarrierCount = static_cast<uint32_t>(barriers.size()),
      .pImageMemoryBarriers = barriers.data(),
  };
  vkCmdPipelineBarrier2(submission.commands(), &dependency);
  bool succeeded = true;
  for (NewImage& each : images) {
    // A failed clear does not end the loop, so the remaining images are still cleared and kept.
    if (each.zeroed) succeeded &= Clear(device, submission, *each.image, each.aspects);
    submission.Keep(std::move(each.image));
  }
  return succeeded;
}

}  // namespace platform::graphics
