/*
 * Fills textures of paired formats from buffers in two steps, since the texture holds whole texels
 * while the buffer holds one 4-byte pair for two of them. A compute shader expands the pairs into
 * a temporary buffer, 8 bytes each, and an ordinary copy brings that into the image. The pipeline
 * is made at the first copy, and the submission keeps the temporary buffer until its work is done.
 */
#include "texel_pairs.h"

#include "resource.h"
#include "texel_pairs_shader.h"

namespace platform::graphics {
namespace {

// Has to equal the shader's group width, because Copy divides the columns by it to get the number
// of groups.
constexpr uint32_t kGroupWidth = 64;
constexpr uint32_t kPairSize = 4;
constexpr uint32_t kExpandedPairSize = 8;

// The shader's constants.
struct Expansion {
  // Pushed as raw bytes, so order and sizes must match the shader's block: two addresses and four
  // words, 32 bytes together.
  VkDeviceAddress source;
  VkDeviceAddress destination;
  // This and the slice pitch count pairs, not bytes: a row pitch of 256 bytes is 64 here.
  uint32_t row_pitch;
  uint32_t slice_pitch;
  uint32_t columns;
  uint32_t green_is_first;
};

}  // namespace

TexelPairs::~TexelPairs() {
  vkDestroyPipeline(memory_.vulkan, pipeline_, nullptr);
  vkDestroyPipelineLayout(memory_.vulkan, layout_, nullptr);
}

bool TexelPairs::AreExpandedBy(const command::CopyTexture& copy) {
  return copy.source.Type == D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT &&
         FindFormat(copy.source.PlacedFootprint.Footprint.Format)->is_paired();
}

bool TexelPairs::Copy(Submission& submission, Rendering& rendering,
                      const command::CopyTexture& copy) {
  const auto& from = *static_cast<const Resource*>(copy.source.pResource);
  const auto& to = *static_cast<const Resource*>(copy.destination.pResource);
  const auto& [offset, footprint] = copy.source.PlacedFootprint;
  const D3D12_BOX& box = copy.box;
  const VkExtent3D extent{box.right - box.left, box.bottom - box.top, box.back - box.front};
  const uint32_t columns = to.shape().format->ColumnsFor(extent.width);

  // Runs once even if it fails. The pipeline then stays null and every later copy returns false.
  std::call_once(is_created_, [this] { CreatePipeline(); });
  std::shared_ptr<Buffer> texels =
      Buffer::Create(memory_, MemoryKind::kDevice,
                     VkDeviceSize{kExpandedPairSize} * columns * extent.height * extent.depth);
  // Nothing has been recorded yet, so the command buffer is unchanged when this fails.
  if (!pipeline_ || !texels) return false;

  // Rows are counted through all slices: front 1, a footprint height of 8 and top 2 give row 10.
  // With a pitch of 256 bytes and left 6, the source then starts 2560 + 6 / 2 * 4 = 2572 bytes
  // after the footprint's offset.
  const VkDeviceSize first_row = VkDeviceSize{box.front} * footprint.Height + box.top;
  const Expansion expansion{
      .source = from.buffer()->address() + offset + first_row * footprint.RowPitch +
                box.left / 2 * kPairSize,
      .destination = texels->address(),
      .row_pitch = footprint.RowPitch / kPairSize,
      .slice_pitch = footprint.RowPitch / kPairSize * footprint.Height,
      .columns = columns,
      .green_is_first = to.shape().desc.Format == DXGI_FORMAT_G8R8_G8B8_UNORM,
  };
  const VkCommandBuffer commands = submission.commands();
  // Vulkan allows no dispatch inside a render pass.
  rendering.Leave();
  vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline_);
  vkCmdPushConstants(commands, layout_, VK_SHADER_STAGE_COMPUTE_BIT, 0, sizeof expansion,
                     &expansion);
  // Rounded up, so that 65 columns take two groups and 64 take one. Each row and each slice has
  // its own groups.
  vkCmdDispatch(commands, (columns + kGroupWidth - 1) / kGroupWidth, extent.height, extent.depth);

  // The copy below reads what the shader has just written.
  rendering.Barrier();
  rendering.LeaveToCopy({&to, copy.destination.SubresourceIndex, 1});
  const Subresource place = SubresourceAt(to.shape(), copy.destination.SubresourceIndex);
  // The row length counts texels, two for each column: 3 columns make rows of 6 texels.
  const VkBufferImageCopy region{
      .bufferRowLength = 2 * columns,
      .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, place.level, place.layer, 1},
      .imageOffset = copy.destination_offset,
      .imageExtent = extent,
  };
  vkCmdCopyBufferToImage(commands, texels->handle(), to.image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                         1, &region);
  // The commands run after this function returns, so the buffer has to live until
  // Submission::Finish.
  submission.Keep(std::move(texels));
  return true;
}

void TexelPairs::CreatePipeline() {
  const VulkanDevice& vulkan = memory_.vulkan;
  const VkPushConstantRange constants{VK_SHADER_STAGE_COMPUTE_BIT, 0, sizeof(Expansion)};
  const VkPipelineLayoutCreateInfo layout_info{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
      .pushConstantRangeCount = 1,
      .pPushConstantRanges = &constants,
  };
  const VkShaderModuleCreateInfo module_info{
      .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
      .codeSize = sizeof kTexelPairsShader,
      .pCode = kTexelPairsShader,
  };
  VkShaderModule module = VK_NULL_HANDLE;
  if (vkCreatePipelineLayout(vulkan, &layout_info, nullptr, &layout_) != VK_SUCCESS ||
      vkCreateShaderModule(vulkan, &module_info, nullptr, &module) != VK_SUCCESS) {
    // Leaves pipeline_ null, which Copy checks. A layout that was made is destroyed with the
    // object.
    return;
  }
  const VkComputePipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
      .stage =
          {
              .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
              .stage = VK_SHADER_STAGE_COMPUTE_BIT,
              .module = module,
              .pName = "main",
          },
      .layout = layout_,
  };
  vkCreateComputePipelines(vulkan, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline_);
  // The module is needed only while the pipeline is created.
  vkDestroyShaderModule(vulkan, module, nullptr);
}

}  // namespace platform::graphics
