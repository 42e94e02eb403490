// The work with the driver's own calls, as one would write it for it.
#pragma once

#include <vulkan/vulkan.h>

#include <array>

#include "allocator.h"
#include "shader/translator.h"
#include "shaders/operations_ps.h"
#include "work.h"

namespace bench {

using platform::graphics::Allocation;
using platform::graphics::MemoryKind;
using platform::graphics::VulkanDevice;
using platform::graphics::VulkanInstance;

// Does the draws and copies with Vulkan calls, on one command buffer, one fence and a fixed stock
// of descriptor sets. A round goes through Begin, then BeginRendering, a Bind before each draw and
// vkCmdEndRendering, and ends with Run; copies leave out the rendering steps. Run waits for the
// fence, and that wait is what lets the next Begin reuse the commands and sets. A Vulkan call that
// fails under Check aborts the program, so no caller handles errors.
inline void Check(VkResult result) {
  if (result != VK_SUCCESS) std::abort();
}

// One object for the whole program, never deleted, so its Vulkan handles are not destroyed either.
class Driver {
 public:
  static Driver& Get() {
    static Driver& driver = *new Driver;
    return driver;
  }

  // The memory has no owner here: data points into the allocation behind the handle, and the
  // constructor fills its buffers through it.
  struct Buffer {
    VkBuffer handle;
    uint8_t* data;
  };
  // One element type for both kinds of descriptor gives the array in Bind an even stride, from
  // which CreateLayouts works out the template's offsets.
  union Descriptor {
    VkDescriptorBufferInfo buffer;
    VkDescriptorImageInfo image;
  };

  // The usage covers constants as well as both ends of a copy, so the same call serves the draws
  // and the copy benchmark.
  Buffer CreateBuffer(VkDeviceSize size) {
    const VkBufferCreateInfo info{.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
                                  .size = size,
                                  .usage = VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT |
                                           VK_BUFFER_USAGE_TRANSFER_SRC_BIT |
                                           VK_BUFFER_USAGE_TRANSFER_DST_BIT};
    Buffer buffer;
    Check(vkCreateBuffer(*vulkan, &info, nullptr, &buffer.handle));
    VkMemoryRequirements needs;
    vkGetBufferMemoryRequirements(*vulkan, buffer.handle, &needs);
    const Allocation place = allocator_.Allocate(needs, MemoryKind::kUpload);
    Check(vkBindBufferMemory(*vulkan, buffer.handle, place.memory, place.offset));
    buffer.data = place.data;
    return buffer;
  }

  // Must come after Run, since a pool may not be reset while its commands are still executing.
  // Setting the count back to zero hands out the same descriptor sets again, which is allowed for
  // the same reason.
  void Begin() {
    Check(vkResetCommandPool(*vulkan, pool_, 0));
    sets_used_ = 0;
    BeginCommands();
  }

  // The target is loaded rather than cleared, so a round draws over what the last one left. The
  // caller ends the rendering before Run.
  void BeginRendering(VkPipeline pipeline) {
    const VkRenderingAttachmentInfo attachment{
        .sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
        .imageView = target_view_,
        .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
        .loadOp = VK_ATTACHMENT_LOAD_OP_LOAD,
        .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
    };
    const VkRenderingInfo info{
        .sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
        .renderArea = {{0, 0}, {kWidth, kHeight}},
        .layerCount = 1,
        .colorAttachmentCount = 1,
        .pColorAttachments = &attachment,
    };
    vkCmdBeginRendering(commands, &info);
    vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline);
  }

  // Takes the next unused set, writes all four bindings and binds it. A set that is already bound
  // in these commands may not be rewritten, so each draw needs another. There are kDraws sets and
  // no check, so no more calls than that may come between two calls of Begin.
  void Bind(VkDeviceSize vertex_constants, VkBuffer buffer, UINT texture,
            VkDeviceSize pixel_constants) {
    const VkDescriptorSet set = sets_[sets_used_++];
    std::array<Descriptor, 4> data;
    // The elements follow the order of kTypes in CreateLayouts. Offsets into the buffer must be
    // multiples of the device's minimum alignment for uniform buffers.
    data[0].buffer = {buffer, vertex_constants, kConstantsSize};
    data[1].image = {VK_NULL_HANDLE, textures_[texture], VK_IMAGE_LAYOUT_GENERAL};
    data[2].image = {sampler_, VK_NULL_HANDLE, VK_IMAGE_LAYOUT_UNDEFINED};
    data[3].buffer = {buffer, pixel_constants, kConstantsSize};
    vkUpdateDescriptorSetWithTemplate(*vulkan, set, set_template_, data.data());
    vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, layout_, 0, 1, &set, 0,
                            nullptr);
  }

  // Submits the commands and waits until the device has finished them.
  void Run() {
    Check(vkEndCommandBuffer(commands));
    Check(vulkan->Submit(commands, VK_NULL_HANDLE, VK_NULL_HANDLE, fence_));
    // A timeout of all ones waits without limit. The fence is then reset, as otherwise the next
    // wait would return at once.
    Check(vkWaitForFences(*vulkan, 1, &fence_, true, ~uint64_t{0}));
    Check(vkResetFences(*vulkan, 1, &fence_));
  }

  // Must be declared before allocator_, which is built from it: members are initialised in order
  // of declaration.
  std::unique_ptr<VulkanDevice> vulkan = VulkanDevice::Create(VulkanInstance::Get().devices()[0]);
  VkCommandBuffer commands;
  VkPipeline quads;
  VkPipeline operations;
  Buffer places;
  Buffer operands;

 private:
  Driver() {
    // Without flags the buffers of this pool cannot be reset one by one, so Begin resets the whole
    // pool.
    const VkCommandPoolCreateInfo pool_info{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO};
    Check(vkCreateCommandPool(*vulkan, &pool_info, nullptr, &pool_));
    const VkCommandBufferAllocateInfo commands_info{
        .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
        .commandPool = pool_,
        .commandBufferCount = 1,
    };
    Check(vkAllocateCommandBuffers(*vulkan, &commands_info, &commands));
    // The fence starts unsignalled, so the first Run really waits for its submission.
    const VkFenceCreateInfo fence_info{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
    Check(vkCreateFence(*vulkan, &fence_info, nullptr, &fence_));
    const VkSamplerCreateInfo sampler_info{
        .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
        .magFilter = VK_FILTER_LINEAR,
        .minFilter = VK_FILTER_LINEAR,
        .mipmapMode = VK_SAMPLER_MIPMAP_MODE_LINEAR,
        .addressModeU = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
        .addressModeV = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
        .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
    };
    Check(vkCreateSampler(*vulkan, &sampler_info, nullptr, &sampler_));

    // CreateImage records a barrier for its image, so the commands must be open before it. Run
    // then carries out these barriers before any draw uses the images. The pool is new, so there
    // is nothing for Begin to reset yet.
    BeginCommands();
    target_view_ = CreateImage(kWidth, kHeight, VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
    for (UINT i = 0; i < kTextures; ++i) {
      textures_.push_back(CreateImage(kTextureSize, kTextureSize, VK_IMAGE_USAGE_SAMPLED_BIT));
    }
    Run();
    // The pipelines are created with layout_, so this has to come first.
    CreateLayouts();
    quads = CreatePipeline(Code(textured_ps));
    operations = CreatePipeline(Code(operations_ps));
    places = CreateBuffer(kDraws * kConstantsSize);
    // The temporary vector lives until the end of the statement, long enough for the copy. It must
    // hold at least kDraws slots.
    std::memcpy(places.data, MakePlaces().data(), kDraws * kConstantsSize);
    operands = CreateBuffer(2 * kConstantsSize);
    std::memcpy(operands.data, MakeOperands().data(), 2 * kConstantsSize);
  }

  void BeginCommands() {
    const VkCommandBufferBeginInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
    Check(vkBeginCommandBuffer(commands, &info));
  }

  // Creates an image with its memory and returns only the view. The image is ready for use once
  // the commands recorded here have run, so the caller must have begun them and must submit them.
  VkImageView CreateImage(UINT width, UINT height, VkImageUsageFlags usage) {
    const VkImageCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
        .imageType = VK_IMAGE_TYPE_2D,
        .format = VK_FORMAT_R8G8B8A8_UNORM,
        .extent = {width, height, 1},
        .mipLevels = 1,
        .arrayLayers = 1,
        .samples = VK_SAMPLE_COUNT_1_BIT,
        .usage = usage,
    };
    VkImage image;
    Check(vkCreateImage(*vulkan, &info, nullptr, &image));
    VkMemoryRequirements needs;
    vkGetImageMemoryRequirements(*vulkan, image, &needs);
    const Allocation place = allocator_.Allocate(needs, MemoryKind::kImage);
    Check(vkBindImageMemory(*vulkan, image, place.memory, place.offset));
    const VkImageSubresourceRange range{VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
    // Starting from the undefined layout discards the contents. The general layout suits both
    // rendering and sampling, so no later change of layout is needed, and BeginRendering and Bind
    // name the same one.
    const VkImageMemoryBarrier barrier{
        .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER,
        .oldLayout = VK_IMAGE_LAYOUT_UNDEFINED,
        .newLayout = VK_IMAGE_LAYOUT_GENERAL,
        .image = image,
        .subresourceRange = range,
    };
    vkCmdPipelineBarrier(commands, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT,
                         VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, 0, 0, nullptr, 0, nullptr, 1,
                         &barrier);
    const VkImageViewCreateInfo view_info{
        .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
        .image = image,
        .viewType = VK_IMAGE_VIEW_TYPE_2D,
        .format = VK_FORMAT_R8G8B8A8_UNORM,
        .subresourceRange = range,
    };
    VkImageView view;
    Check(vkCreateImageView(*vulkan, &view_info, nullptr, &view));
    return view;
  }

  // Describes one set that fits both pipelines, with the template that fills it, and allocates
  // kDraws such sets ahead of the timed rounds.
  void CreateLayouts() {
    // The index is the binding: 0 for vertex constants, 1 for the texture, 2 for the sampler and 3
    // for pixel constants. kStages runs in parallel, and Bind and the numbers in CreatePipeline
    // depend on this order.
    constexpr VkDescriptorType kTypes[] = {
        VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER,
        VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE,
        VK_DESCRIPTOR_TYPE_SAMPLER,
        VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER,
    };
    constexpr VkShaderStageFlags kStages[] = {
        VK_SHADER_STAGE_VERTEX_BIT,
        VK_SHADER_STAGE_FRAGMENT_BIT,
        VK_SHADER_STAGE_FRAGMENT_BIT,
        VK_SHADER_STAGE_FRAGMENT_BIT,
    };
    std::vector<VkDescriptorSetLayoutBinding> bindings;
    std::vector<VkDescriptorUpdateTemplateEntry> entries;
    std::vector<VkDescriptorPoolSize> sizes;
    for (uint32_t i = 0; i < std::size(kTypes); ++i) {
      bindings.push_back({i, kTypes[i], 1, kStages[i], nullptr});
      // The offset finds the element in Bind's array: binding 3 is read from 3 *
      // sizeof(Descriptor). The stride may be zero because each binding has a single descriptor.
      entries.push_back({i, 0, 1, kTypes[i], i * sizeof(Descriptor), 0});
      // Each set has two uniform buffers, so kDraws sets take 2 * kDraws of them. Images and
      // samplers need only half that number.
      sizes.push_back({kTypes[i], 2 * kDraws});
    }
    const VkDescriptorSetLayoutCreateInfo set_info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
        .bindingCount = static_cast<uint32_t>(bindings.size()),
        .pBindings = bindings.data(),
    };
    Check(vkCreateDescriptorSetLayout(*vulkan, &set_info, nullptr, &set_layout_));
    const VkDescriptorUpdateTemplateCreateInfo template_info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_UPDATE_TEMPLATE_CREATE_INFO,
        .descriptorUpdateEntryCount = static_cast<uint32_t>(entries.size()),
        .pDescriptorUpdateEntries = entries.data(),
        .descriptorSetLayout = set_layout_,
    };
    Check(vkCreateDescriptorUpdateTemplate(*vulkan, &template_info, nullptr, &set_template_));
    const VkPipelineLayoutCreateInfo layout_info{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
        .setLayoutCount = 1,
        .pSetLayouts = &set_layout_,
    };
    Check(vkCreatePipelineLayout(*vulkan, &layout_info, nullptr, &layout_));
    const VkDescriptorPoolCreateInfo pool_info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
        .maxSets = kDraws,
        .poolSizeCount = static_cast<uint32_t>(sizes.size()),
        .pPoolSizes = sizes.data(),
    };
    VkDescriptorPool pool;
    Check(vkCreateDescriptorPool(*vulkan, &pool_info, nullptr, &pool));
    // The allocation expects a layout for every set, so the same one is repeated kDraws times.
    const std::vector<VkDescriptorSetLayout> layouts(kDraws, set_layout_);
    const VkDescriptorSetAllocateInfo info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
        .descriptorPool = pool,
        .descriptorSetCount = kDraws,
        .pSetLayouts = layouts.data(),
    };
    sets_.resize(kDraws);
    Check(vkAllocateDescriptorSets(*vulkan, &info, sets_.data()));
  }

  // Translates Direct3D bytecode to SPIR-V and wraps it in a module. first_binding has to agree
  // with the place of the shader's resources in kTypes.
  VkPipelineShaderStageCreateInfo CreateStage(VkShaderStageFlagBits stage,
                                              D3D12_SHADER_BYTECODE code, uint32_t first_binding) {
    const auto shader = platform::shader::Translate(
        {static_cast<const uint8_t*>(code.pShaderBytecode), code.BytecodeLength},
        {.first_binding = first_binding});
    // The size is in bytes while the vector counts words of four bytes, so 100 words give 400.
    // Vulkan copies the code, so the vector may go when the function returns.
    const VkShaderModuleCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
        .codeSize = shader.spirv.size() * sizeof(uint32_t),
        .pCode = shader.spirv.data(),
    };
    VkPipelineShaderStageCreateInfo result{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
        .stage = stage,
        .pName = "main",
    };
    Check(vkCreateShaderModule(*vulkan, &info, nullptr, &result.module));
    return result;
  }

  VkPipeline CreatePipeline(D3D12_SHADER_BYTECODE pixel) {
    // Compares the address, not the contents, so a copy of the same bytecode would be taken for
    // the other shader.
    const bool is_textured = pixel.pShaderBytecode == textured_ps;
    const VkPipelineShaderStageCreateInfo stages[] = {
        CreateStage(VK_SHADER_STAGE_VERTEX_BIT, Code(small_quad_vs), 0),
        CreateStage(VK_SHADER_STAGE_FRAGMENT_BIT, pixel, is_textured ? 1 : 3),
    };
    // Left empty because no vertex buffer is bound, so the vertex shader has to make the corners
    // without one.
    const VkPipelineVertexInputStateCreateInfo vertex_input{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
    const VkPipelineInputAssemblyStateCreateInfo assembly{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
        .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP,
    };
    // Vulkan's y axis points down where Direct3D's points up. Starting at kHeight with a negative
    // height turns it over: y = 1 in clip space lands on row 0, the top, as Direct3D would have
    // it.
    const VkViewport viewport{0, kHeight, kWidth, -static_cast<float>(kHeight), 0, 1};
    const VkRect2D scissor{{0, 0}, {kWidth, kHeight}};
    const VkPipelineViewportStateCreateInfo view{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
        .viewportCount = 1,
        .pViewports = &viewport,
        .scissorCount = 1,
        .pScissors = &scissor,
    };
    // The zeros left here mean filled triangles and no culling. The line width must be 1 unless
    // the device enables wide lines.
    const VkPipelineRasterizationStateCreateInfo raster{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
        .lineWidth = 1,
    };
    const VkPipelineMultisampleStateCreateInfo multisample{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
        .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT,
    };
    // Blending stays off, but the mask must be given, since zero would write no channel.
    const VkPipelineColorBlendAttachmentState attachment{.colorWriteMask = 0xF};
    const VkPipelineColorBlendStateCreateInfo blend{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
        .attachmentCount = 1,
        .pAttachments = &attachment,
    };
    const VkFormat format = VK_FORMAT_R8G8B8A8_UNORM;
    // Stands in for a render pass, to go with vkCmdBeginRendering. The format has to match that of
    // the target's view.
    const VkPipelineRenderingCreateInfo rendering{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
        .colorAttachmentCount = 1,
        .pColorAttachmentFormats = &format,
    };
    const VkGraphicsPipelineCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
        .pNext = &rendering,
        .stageCount = 2,
        .pStages = stages,
        .pVertexInputState = &vertex_input,
        .pInputAssemblyState = &assembly,
        .pViewportState = &view,
        .pRasterizationState = &raster,
        .pMultisampleState = &multisample,
        .pColorBlendState = &blend,
        .layout = layout_,
    };
    VkPipeline pipeline;
    Check(vkCreateGraphicsPipelines(*vulkan, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline));
    return pipeline;
  }

  platform::graphics::Allocator allocator_{*vulkan};
  VkCommandPool pool_;
  VkFence fence_;
  VkSampler sampler_;
  VkImageView target_view_;
  std::vector<VkImageView> textures_;
  VkDescriptorSetLayout set_layout_;
  VkDescriptorUpdateTemplate set_template_;
  VkPipelineLayout layout_;
  std::vector<VkDescriptorSet> sets_;  // written again in each run
  // The index of the next free set, raised by Bind and put back to zero by Begin.
  size_t sets_used_ = 0;
};

}  // namespace bench
