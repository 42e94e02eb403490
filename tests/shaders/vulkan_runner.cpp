/*
 * Runs SPIR-V on a Vulkan device for tests, as compute dispatches that leave their results in
 * mapped buffers or as draws whose colour and depth are read back. One runner serves the whole
 * process and holds one device, one queue and one command buffer. Dispatch and Render build a
 * layout, a descriptor set and a pipeline for each call, then record between Begin and Finish.
 * Finish waits until the queue is idle, so the same command buffer can be recorded again. A failed
 * call that is checked ends the process.
 */
#include "vulkan_runner.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

// What a runner makes lives as long as the process.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace vulkan_runner {
namespace {

// Anything but VK_SUCCESS aborts, and that includes positive codes such as VK_INCOMPLETE, which
// are not errors in Vulkan.
void Check(VkResult result, const char* call) {
  if (result == VK_SUCCESS) return;
  std::fprintf(stderr, "%s: VkResult %d\n", call, result);
  std::abort();
}

// The call is also turned into text, so the message shows it as it is written in the source.
#define CHECK_VK(call) Check(call, #call)

// Bindings, the push constant range and the push itself share these flags. Vulkan wants a push to
// name the stages of the range it touches, so they have to change together.
constexpr VkShaderStageFlags kAllStages = VK_SHADER_STAGE_ALL;
// The depth image, its view and the pipeline have to agree on this format. It takes four bytes a
// pixel, which Render relies on when it reads depth back.
constexpr VkFormat kDepthFormat = VK_FORMAT_D32_SFLOAT;

}  // namespace

// Made on the first call and never deleted, so no destructor runs at exit while something may
// still use the device.
Runner& Runner::Get() {
  static Runner& runner = *new Runner;
  return runner;
}

// Each step needs the one before it: instance, physical device, device, queue, pool and command
// buffer.
Runner::Runner() {
  const VkApplicationInfo application{.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                      .apiVersion = VK_API_VERSION_1_3};
  const char* layer = "VK_LAYER_KHRONOS_validation";
  const VkInstanceCreateInfo instance_info{
      .sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
      .pApplicationInfo = &application,
      .enabledLayerCount = std::getenv("VULKAN_RUNNER_VALIDATE") ? 1u : 0u,
      .ppEnabledLayerNames = &layer,
  };
  VkInstance instance;
  CHECK_VK(vkCreateInstance(&instance_info, nullptr, &instance));
  // Room for one device takes the first that is listed. If there are more, the call returns
  // VK_INCOMPLETE, which Check would treat as a failure.
  uint32_t count = 1;
  vkEnumeratePhysicalDevices(instance, &count, &physical_);

  // The three feature structs form a chain that the device info takes through pNext. Dynamic
  // rendering is what lets Render draw without a render pass object.
  VkPhysicalDeviceVulkan13Features features13{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
      .shaderDemoteToHelperInvocation = true,
      .synchronization2 = true,
      .dynamicRendering = true,
  };
  VkPhysicalDeviceVulkan12Features features12{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES,
      .pNext = &features13,
      .bufferDeviceAddress = true,
  };
  const VkPhysicalDeviceFeatures2 features{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
      .pNext = &features12,
      .features =
          {
              .robustBufferAccess = true,
              .geometryShader = true,
              .tessellationShader = true,
              .sampleRateShading = true,
              .vertexPipelineStoresAndAtomics = true,
              .fragmentStoresAndAtomics = true,
              .shaderStorageImageWriteWithoutFormat = true,
              .shaderClipDistance = true,
              .shaderCullDistance = true,
              .shaderInt64 = true,
          },
  };
  const float priority = 1;
  // The family index stays 0 here, in vkGetDeviceQueue and in the command pool. All three have to
  // match, and the family has to offer both graphics and compute.
  const VkDeviceQueueCreateInfo queue_info{
      .sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
      .queueCount = 1,
      .pQueuePriorities = &priority,
  };
  // A device without this extension makes vkCreateDevice fail, and so ends the process.
  const char* extensions[] = {VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME};
  const VkDeviceCreateInfo device_info{
      .sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
      .pNext = &features,
      .queueCreateInfoCount = 1,
      .pQueueCreateInfos = &queue_info,
      .enabledExtensionCount = std::size(extensions),
      .ppEnabledExtensionNames = extensions,
  };
  CHECK_VK(vkCreateDevice(physical_, &device_info, nullptr, &device_));
  vkGetDeviceQueue(device_, 0, 0, &queue_);

  const VkCommandPoolCreateInfo pool_info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
      .flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT,
  };
  CHECK_VK(vkCreateCommandPool(device_, &pool_info, nullptr, &pool_));
  const VkCommandBufferAllocateInfo commands_info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
      .commandPool = pool_,
      .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
      .commandBufferCount = 1,
  };
  CHECK_VK(vkAllocateCommandBuffers(device_, &commands_info, &commands_));
}

// The software driver has one type of memory, which is visible to the host.
VkDeviceMemory Runner::Allocate(const VkMemoryRequirements& needs) {
  // Memory behind a buffer whose address is taken has to be allocated with this flag. Images go
  // through here too and get the same one.
  const VkMemoryAllocateFlagsInfo flags{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_FLAGS_INFO,
      .flags = VK_MEMORY_ALLOCATE_DEVICE_ADDRESS_BIT,
  };
  // The memory type index stays 0. Each resource gets an allocation of its own and is bound at
  // offset 0, which meets any alignment.
  const VkMemoryAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO,
      .pNext = &flags,
      .allocationSize = needs.size,
  };
  VkDeviceMemory memory;
  CHECK_VK(vkAllocateMemory(device_, &info, nullptr, &memory));
  return memory;
}

// Makes a zeroed buffer that stays mapped, so a test can fill words before a run and read them
// afterwards. The size must not be 0, which Vulkan does not allow.
Buffer Runner::CreateBuffer(VkDeviceSize size) {
  // One set of usages covers every way a buffer is used here: by address, as a uniform block,
  // through a texel view and as either end of a copy.
  const VkBufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
      .size = size,
      .usage = VK_BUFFER_USAGE_SHADER_DEVICE_ADDRESS_BIT | VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT |
               VK_BUFFER_USAGE_UNIFORM_TEXEL_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_TEXEL_BUFFER_BIT |
               VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT,
  };
  Buffer buffer{.size = size};
  CHECK_VK(vkCreateBuffer(device_, &info, nullptr, &buffer.buffer));
  VkMemoryRequirements needs;
  vkGetBufferMemoryRequirements(device_, buffer.buffer, &needs);
  const VkDeviceMemory memory = Allocate(needs);
  CHECK_VK(vkBindBufferMemory(device_, buffer.buffer, memory, 0));
  void* data;
  CHECK_VK(vkMapMemory(device_, memory, 0, VK_WHOLE_SIZE, 0, &data));
  std::memset(data, 0, size);
  buffer.words = static_cast<uint32_t*>(data);
  const VkBufferDeviceAddressInfo address{
      .sType = VK_STRUCTURE_TYPE_BUFFER_DEVICE_ADDRESS_INFO,
      .buffer = buffer.buffer,
  };
  // The address can be asked for only once memory is bound to the buffer.
  buffer.address = vkGetBufferDeviceAddress(device_, &address);
  return buffer;
}

VkImage Runner::CreateImage(VkImageType type, VkFormat format, VkExtent3D extent, uint32_t layers,
                            uint32_t levels, VkSampleCountFlagBits samples,
                            VkImageUsageFlags usage) {
  const VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .flags = layers == 6 ? VkImageCreateFlags{VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT} : 0,
      .imageType = type,
      .format = format,
      .extent = extent,
      .mipLevels = levels,
      .arrayLayers = layers,
      .samples = samples,
      .usage = usage | VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT,
  };
  VkImage image;
  CHECK_VK(vkCreateImage(device_, &info, nullptr, &image));
  VkMemoryRequirements needs;
  vkGetImageMemoryRequirements(device_, image, &needs);
  CHECK_VK(vkBindImageMemory(device_, image, Allocate(needs), 0));
  return image;
}

// The view spans every level and layer of the image, so the type has to suit the whole of it: a
// plain 2D view needs an image with one layer.
VkImageView Runner::CreateView(VkImage image, VkImageViewType type, VkFormat format,
                               VkImageAspectFlags aspect) {
  const VkImageViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
      .image = image,
      .viewType = type,
      .format = format,
      .subresourceRange = {aspect, 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS},
  };
  VkImageView view;
  CHECK_VK(vkCreateImageView(device_, &info, nullptr, &view));
  return view;
}

// Expects the texels tightly packed, level after level, with all layers of a level together. It
// records commands of its own, so it must not be called between Begin and Finish.
Texture Runner::CreateTexture(VkImageViewType type, VkFormat format, VkExtent3D extent,
                              uint32_t layers, uint32_t levels, std::span<const uint32_t> texels) {
  // Arrays and cubes are 2D images with layers; only the view type tells them apart.
  const VkImageType image_type =
      type == VK_IMAGE_VIEW_TYPE_3D ? VK_IMAGE_TYPE_3D : VK_IMAGE_TYPE_2D;
  Texture texture;
  texture.image = CreateImage(image_type, format, extent, layers, levels, VK_SAMPLE_COUNT_1_BIT,
                              VK_IMAGE_USAGE_SAMPLED_BIT);
  texture.view = CreateView(texture.image, type, format, VK_IMAGE_ASPECT_COLOR_BIT);

  const Buffer staging = CreateBuffer(texels.size_bytes());
  std::memcpy(staging.words, texels.data(), texels.size_bytes());
  Begin();
  VkDeviceSize offset = 0;
  // Every other format is counted as four bytes a texel. One of a different size would put all
  // levels after the first at wrong offsets.
  const VkDeviceSize texel_size = format == VK_FORMAT_R32G32B32A32_SFLOAT ? 16 : 4;
  for (uint32_t level = 0; level < levels; ++level) {
    // A side that has shrunk to nothing still counts as 1: an 8 by 2 image has a level 2 of 2 by
    // 1.
    const VkExtent3D size{std::max(extent.width >> level, 1u), std::max(extent.height >> level, 1u),
                          std::max(extent.depth >> level, 1u)};
    // One region takes all layers of the level. Row length and image height stay 0, which means
    // rows without gaps.
    const VkBufferImageCopy copy{
        .bufferOffset = offset,
        .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, level, 0, layers},
        .imageExtent = size,
    };
    vkCmdCopyBufferToImage(commands_, staging.buffer, texture.image, VK_IMAGE_LAYOUT_GENERAL, 1,
                           &copy);
    // For 8 by 8 texels of 16 bytes in 3 layers, level 1 starts at 64 * 16 * 3 = 3072 and level 2
    // at 3072 + 16 * 16 * 3 = 3840.
    offset += texel_size * size.width * size.height * size.depth * layers;
  }
  Finish();
  return texture;
}

VkSampler Runner::CreateSampler(VkFilter filter) {
  const VkSamplerCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .magFilter = filter,
      .minFilter = filter,
      .mipmapMode = filter == VK_FILTER_LINEAR ? VK_SAMPLER_MIPMAP_MODE_LINEAR
                                               : VK_SAMPLER_MIPMAP_MODE_NEAREST,
      .addressModeU = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
      .addressModeV = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
      .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
      .maxLod = VK_LOD_CLAMP_NONE,
  };
  VkSampler sampler;
  CHECK_VK(vkCreateSampler(device_, &info, nullptr, &sampler));
  return sampler;
}

// The entry point has to be called main. Vulkan takes the code size in bytes although the code
// itself is a pointer to words.
VkPipelineShaderStageCreateInfo Runner::CreateStage(const Module& module) {
  const VkShaderModuleCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
      .codeSize = module.spirv.size_bytes(),
      .pCode = module.spirv.data(),
  };
  VkPipelineShaderStageCreateInfo stage{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
      .stage = module.stage,
      .pName = "main",
  };
  CHECK_VK(vkCreateShaderModule(device_, &info, nullptr, &stage.module));
  return stage;
}

// Returns the pipeline layout and hands out, through set, a descriptor set already filled from the
// resources. Each descriptor takes one slot at its binding, so no binding may appear twice.
VkPipelineLayout Runner::CreateLayout(const Resources& resources, VkDescriptorSet* set) {
  std::vector<VkDescriptorSetLayoutBinding> bindings;
  std::vector<VkDescriptorPoolSize> sizes;
  for (const Descriptor& descriptor : resources.descriptors) {
    bindings.push_back({descriptor.binding, descriptor.type, 1, kAllStages, nullptr});
    sizes.push_back({descriptor.type, 1});
  }
  // Without descriptors the pool still gets one size entry, so its list is never empty. The set
  // layout has no bindings then, and the slot stays unused.
  if (sizes.empty()) sizes.push_back({VK_DESCRIPTOR_TYPE_SAMPLER, 1});
  const VkDescriptorSetLayoutCreateInfo set_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .bindingCount = static_cast<uint32_t>(bindings.size()),
      .pBindings = bindings.data(),
  };
  VkDescriptorSetLayout set_layout;
  CHECK_VK(vkCreateDescriptorSetLayout(device_, &set_info, nullptr, &set_layout));
  const VkDescriptorPoolCreateInfo pool_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .maxSets = 1,
      .poolSizeCount = static_cast<uint32_t>(sizes.size()),
      .pPoolSizes = sizes.data(),
  };
  VkDescriptorPool pool;
  CHECK_VK(vkCreateDescriptorPool(device_, &pool_info, nullptr, &pool));
  const VkDescriptorSetAllocateInfo allocate_info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorPool = pool,
      .descriptorSetCount = 1,
      .pSetLayouts = &set_layout,
  };
  CHECK_VK(vkAllocateDescriptorSets(device_, &allocate_info, set));

  for (const Descriptor& descriptor : resources.descriptors) {
    // All three kinds of info are passed with every write, and Vulkan reads only the one that the
    // type calls for. Handles that a descriptor leaves unset in the others do not matter.
    const VkDescriptorBufferInfo buffer{descriptor.buffer.buffer, 0, VK_WHOLE_SIZE};
    const VkDescriptorImageInfo image{descriptor.sampler, descriptor.view, VK_IMAGE_LAYOUT_GENERAL};
    VkBufferView texels = VK_NULL_HANDLE;
    // Texel buffers are reached through a view that carries their format. For other types texels
    // stays null.
    if (descriptor.type == VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER ||
        descriptor.type == VK_DESCRIPTOR_TYPE_STORAGE_TEXEL_BUFFER) {
      const VkBufferViewCreateInfo info{
          .sType = VK_STRUCTURE_TYPE_BUFFER_VIEW_CREATE_INFO,
          .buffer = descriptor.buffer.buffer,
          .format = descriptor.format,
          .range = VK_WHOLE_SIZE,
      };
      CHECK_VK(vkCreateBufferView(device_, &info, nullptr, &texels));
    }
    const VkWriteDescriptorSet write{
        .sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
        .dstSet = *set,
        .dstBinding = descriptor.binding,
        .descriptorCount = 1,
        .descriptorType = descriptor.type,
        .pImageInfo = &image,
        .pBufferInfo = &buffer,
        .pTexelBufferView = &texels,
    };
    vkUpdateDescriptorSets(device_, 1, &write, 0, nullptr);
  }

  // The range is always declared, even if nothing is pushed. Constants have to fit into its 128
  // bytes.
  const VkPushConstantRange push{kAllStages, 0, 128};
  const VkPipelineLayoutCreateInfo layout_info{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
      .setLayoutCount = 1,
      .pSetLayouts = &set_layout,
      .pushConstantRangeCount = 1,
      .pPushConstantRanges = &push,
  };
  VkPipelineLayout layout;
  CHECK_VK(vkCreatePipelineLayout(device_, &layout_info, nullptr, &layout));
  return layout;
}

// Records into the open command buffer, so it belongs between Begin and Finish. The layout has to
// be the one the bound pipeline was made with.
void Runner::BindResources(const Resources& resources, VkPipelineBindPoint point,
                           VkPipelineLayout layout, VkDescriptorSet set) {
  vkCmdBindDescriptorSets(commands_, point, layout, 0, 1, &set, 0, nullptr);
  // A push of zero bytes is not valid.
  if (resources.push_constants.empty()) return;
  vkCmdPushConstants(commands_, layout, kAllStages, 0, resources.push_constants.size(),
                     resources.push_constants.data());
}

// Starting again discards the earlier recording. That is allowed only once the device is done with
// it, which the wait in Finish ensures.
void Runner::Begin() {
  const VkCommandBufferBeginInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
  CHECK_VK(vkBeginCommandBuffer(commands_, &info));
}

void Runner::Finish() {
  CHECK_VK(vkEndCommandBuffer(commands_));
  const VkSubmitInfo submit{
      .sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
      .commandBufferCount = 1,
      .pCommandBuffers = &commands_,
  };
  CHECK_VK(vkQueueSubmit(queue_, 1, &submit, VK_NULL_HANDLE));
  // Stands in for a fence: after it the device has finished the submitted work, and the caller may
  // go on to the results.
  CHECK_VK(vkQueueWaitIdle(queue_));
}

// Spreads groups along x only. There is no return value; what the shader wrote is found in the
// buffers and images of the resources.
void Runner::Dispatch(std::span<const uint32_t> spirv, const Resources& resources,
                      uint32_t groups) {
  VkDescriptorSet set;
  const VkPipelineLayout layout = CreateLayout(resources, &set);
  const VkComputePipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
      .stage = CreateStage({VK_SHADER_STAGE_COMPUTE_BIT, spirv}),
      .layout = layout,
  };
  VkPipeline pipeline;
  CHECK_VK(vkCreateComputePipelines(device_, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline));
  Begin();
  vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
  BindResources(resources, VK_PIPELINE_BIND_POINT_COMPUTE, layout, set);
  vkCmdDispatch(commands_, groups, 1, 1);
  Finish();
}

// Draws once into new colour and depth images and returns their contents as words and floats. A
// multisampled draw returns an empty picture.
Picture Runner::Render(const Draw& draw) {
  const VkExtent3D extent{draw.width, draw.height, 1};
  const VkImage color = CreateImage(VK_IMAGE_TYPE_2D, draw.format, extent, 1, 1, draw.samples,
                                    VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
  const VkImage depth = CreateImage(VK_IMAGE_TYPE_2D, kDepthFormat, extent, 1, 1, draw.samples,
                                    VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT);
  VkDescriptorSet set;
  const VkPipelineLayout layout = CreateLayout(draw.resources, &set);

  std::vector<VkPipelineShaderStageCreateInfo> stages;
  for (const Module& module : draw.modules) stages.push_back(CreateStage(module));
  // Without a render pass the pipeline learns the target formats from this struct, chained through
  // pNext. They have to equal those of the views used for rendering.
  const VkPipelineRenderingCreateInfo targets{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
      .colorAttachmentCount = 1,
      .pColorAttachmentFormats = &draw.format,
      .depthAttachmentFormat = kDepthFormat,
  };
  // There are no vertex buffers. Shaders have to build vertices from the vertex index or from
  // their resources.
  const VkPipelineVertexInputStateCreateInfo vertex_input{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
  const VkPipelineInputAssemblyStateCreateInfo assembly{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
      .topology = draw.topology,
  };
  const VkPipelineTessellationStateCreateInfo tessellation{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_TESSELLATION_STATE_CREATE_INFO,
      .patchControlPoints = draw.patch_points,
  };
  const float width = draw.width;
  const float height = draw.height;
  // Starting at the bottom with a negative height turns y upwards, as in Direct3D. With a height
  // of 4, y = 1 in clip space lands at 4 - 2 * 1 - 2 = 0, the top row's edge, and y = -1 lands at
  // 4.
  const VkViewport viewport{0, height, width, -height, 0, 1};
  const VkRect2D area{{0, 0}, {draw.width, draw.height}};
  const VkPipelineViewportStateCreateInfo viewports{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
      .viewportCount = 1,
      .pViewports = &viewport,
      .scissorCount = 1,
      .pScissors = &area,
  };
  const VkPipelineRasterizationStateCreateInfo raster{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .frontFace = VK_FRONT_FACE_CLOCKWISE,
      .lineWidth = 1,
  };
  const VkPipelineMultisampleStateCreateInfo multisample{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
      .rasterizationSamples = draw.samples,
      .sampleShadingEnable = draw.sample_shading,
      .minSampleShading = 1,
  };
  const VkPipelineDepthStencilStateCreateInfo depth_state{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO,
      .depthTestEnable = true,
      .depthWriteEnable = true,
      .depthCompareOp = VK_COMPARE_OP_ALWAYS,
  };
  // A mask left at 0 would keep all colour from the target.
  const VkPipelineColorBlendAttachmentState blend{.colorWriteMask = 0xF};
  const VkPipelineColorBlendStateCreateInfo blends{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
      .attachmentCount = 1,
      .pAttachments = &blend,
  };
  const VkGraphicsPipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
      .pNext = &targets,
      .stageCount = static_cast<uint32_t>(stages.size()),
      .pStages = stages.data(),
      .pVertexInputState = &vertex_input,
      .pInputAssemblyState = &assembly,
      .pTessellationState = draw.patch_points ? &tessellation : nullptr,
      .pViewportState = &viewports,
      .pRasterizationState = &raster,
      .pMultisampleState = &multisample,
      .pDepthStencilState = &depth_state,
      .pColorBlendState = &blends,
      .layout = layout,
  };
  VkPipeline pipeline;
  CHECK_VK(vkCreateGraphicsPipelines(device_, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline));

  // The clear value is left out and therefore zero, so pixels that are not covered read as 0.
  const VkRenderingAttachmentInfo color_target{
      .sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
      .imageView = CreateView(color, VK_IMAGE_VIEW_TYPE_2D, draw.format, VK_IMAGE_ASPECT_COLOR_BIT),
      .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
      .loadOp = VK_ATTACHMENT_LOAD_OP_CLEAR,
      .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
  };
  // Copies layout, load and store from the colour target; only the view and the clear value
  // differ. Depth starts at 1.
  VkRenderingAttachmentInfo depth_target = color_target;
  depth_target.imageView =
      CreateView(depth, VK_IMAGE_VIEW_TYPE_2D, kDepthFormat, VK_IMAGE_ASPECT_DEPTH_BIT);
  depth_target.clearValue.depthStencil.depth = 1;
  const VkRenderingInfo rendering{
      .sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
      .renderArea = area,
      .layerCount = 1,
      .colorAttachmentCount = 1,
      .pColorAttachments = &color_target,
      .pDepthAttachment = &depth_target,
  };
  Begin();
  vkCmdBeginRendering(commands_, &rendering);
  vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline);
  BindResources(draw.resources, VK_PIPELINE_BIND_POINT_GRAPHICS, layout, set);
  vkCmdDraw(commands_, draw.vertex_count, 1, 0, 0);
  vkCmdEndRendering(commands_);
  Finish();
  // Vulkan cannot copy a multisampled image to a buffer, so such a draw can be judged only by what
  // its shaders wrote to the resources.
  if (draw.samples != VK_SAMPLE_COUNT_1_BIT) return {};

  const uint32_t pixels = draw.width * draw.height;
  // Room for four words a pixel, the largest case. A format with one word a pixel fills only the
  // first quarter, and the rest stays at the zeros from CreateBuffer.
  const Buffer color_copy = CreateBuffer(16 * pixels);
  const Buffer depth_copy = CreateBuffer(4 * pixels);
  VkBufferImageCopy copy{.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1},
                         .imageExtent = extent};
  Begin();
  vkCmdCopyImageToBuffer(commands_, color, VK_IMAGE_LAYOUT_GENERAL, color_copy.buffer, 1, &copy);
  // A region names a single aspect, so depth goes in a copy of its own with the same extent.
  copy.imageSubresource.aspectMask = VK_IMAGE_ASPECT_DEPTH_BIT;
  vkCmdCopyImageToBuffer(commands_, depth, VK_IMAGE_LAYOUT_GENERAL, depth_copy.buffer, 1, &copy);
  Finish();

  const float* depths = reinterpret_cast<const float*>(depth_copy.words);
  // Colour is always handed back as four words a pixel, whatever the format: 64 words for a 4 by 4
  // target, along with 16 depths.
  return {{color_copy.words, color_copy.words + 4 * pixels}, {depths, depths + pixels}};
}

}  // namespace vulkan_runner
