/*
 * Builds Vulkan graphics pipelines for Direct3D 9 draws and caches them by key. On a miss, Create
 * matches the vertex shader's inputs to the declaration, translates the shaders against that
 * match, derives the layout from the descriptors they take, and fills in the fixed state from the
 * key. A hit does not look at the parts, so they must be the very objects whose serials are in the
 * key. Nothing here locks the map, so callers must not run Find concurrently.
 */
#include "d3d9/pipelines.h"

#include <algorithm>
#include <string_view>

#include "graphics/diagnostics.h"
#include "shader/model3/translator.h"

namespace platform::d3d9 {
namespace {

// Red, green, blue and alpha are 1, 2, 4 and 8 in Direct3D and in Vulkan alike, so the key's
// color_mask needs no conversion.
constexpr VkColorComponentFlags kAllChannels = 0xF;

// These are not in the key, so one pipeline serves all their values, and each must be set on the
// command buffer before a draw. State that is neither listed here nor fixed in Create has to be
// part of the key, or draws would share a pipeline that does not fit them.
constexpr VkDynamicState kDynamicStates[] = {
    VK_DYNAMIC_STATE_VIEWPORT,           VK_DYNAMIC_STATE_SCISSOR,
    VK_DYNAMIC_STATE_CULL_MODE,          VK_DYNAMIC_STATE_DEPTH_TEST_ENABLE,
    VK_DYNAMIC_STATE_DEPTH_WRITE_ENABLE, VK_DYNAMIC_STATE_DEPTH_COMPARE_OP,
};

// Takes D3DBLEND_ZERO to D3DBLEND_SRCALPHASAT and the two blend factors. 0, or the 12 and 13 that
// RenderStates::Set refuses, would index outside the table.
constexpr VkBlendFactor FactorOf(uint8_t factor) {
  constexpr VkBlendFactor kFromZeroOn[] = {
      VK_BLEND_FACTOR_ZERO,
      VK_BLEND_FACTOR_ONE,
      VK_BLEND_FACTOR_SRC_COLOR,
      VK_BLEND_FACTOR_ONE_MINUS_SRC_COLOR,
      VK_BLEND_FACTOR_SRC_ALPHA,
      VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
      VK_BLEND_FACTOR_DST_ALPHA,
      VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA,
      VK_BLEND_FACTOR_DST_COLOR,
      VK_BLEND_FACTOR_ONE_MINUS_DST_COLOR,
      VK_BLEND_FACTOR_SRC_ALPHA_SATURATE,
  };
  // Nobody sets the blend factor, which starts as white.
  if (factor == D3DBLEND_BLENDFACTOR) return VK_BLEND_FACTOR_ONE;
  // The inverse of white is 1 - 1 = 0.
  if (factor == D3DBLEND_INVBLENDFACTOR) return VK_BLEND_FACTOR_ZERO;
  // D3DBLEND_ZERO is 1, so D3DBLEND_SRCALPHA, 5, finds entry 4.
  return kFromZeroOn[factor - D3DBLEND_ZERO];
}

// The blend operations are in the same order in Direct3D and in Vulkan.
constexpr VkBlendOp OperationOf(uint8_t operation) {
  // D3DBLENDOP_ADD is 1 and VK_BLEND_OP_ADD is 0: D3DBLENDOP_MAX, 5, becomes 4, VK_BLEND_OP_MAX.
  return static_cast<VkBlendOp>(VK_BLEND_OP_ADD + (operation - D3DBLENDOP_ADD));
}

VkPipelineColorBlendAttachmentState BlendingOf(const PipelineKey& key) {
  // Direct3D's operations start at 1, so 0 can mean no blending. Leaving here also keeps the zero
  // factors of such a key away from FactorOf. Once color has an operation, alpha must be filled in
  // as well.
  if (!key.color.operation) return {};
  return {
      .blendEnable = true,
      .srcColorBlendFactor = FactorOf(key.color.source_factor),
      .dstColorBlendFactor = FactorOf(key.color.target_factor),
      .colorBlendOp = OperationOf(key.color.operation),
      .srcAlphaBlendFactor = FactorOf(key.alpha.source_factor),
      .dstAlphaBlendFactor = FactorOf(key.alpha.target_factor),
      .alphaBlendOp = OperationOf(key.alpha.operation),
  };
}

// A state for each target up to the last. One that the shader gives no colour stays as it is.
std::vector<VkPipelineColorBlendAttachmentState> TargetsOf(const graphics::VulkanDevice& vulkan,
                                                           const PipelineKey& key,
                                                           const Shader* pixel_shader) {
  std::vector<VkPipelineColorBlendAttachmentState> targets;
  for (size_t i = 0; i < key.color_formats.size(); ++i) {
    if (!key.color_formats[i]) continue;
    // Slots skipped on the way get zeroed states. With formats in slots 0 and 2 there are three
    // states, and the one for slot 1 writes nothing.
    targets.resize(i + 1);
    // The write mask stays 0 here; otherwise undefined values would reach the target.
    if (!pixel_shader || !(pixel_shader->program.written_colors >> i & 1)) continue;
    // Vulkan forbids blending on formats without this feature, so such targets are simply
    // overwritten.
    if (vulkan.FeaturesOf(key.color_formats[i]) & VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BLEND_BIT) {
      targets[i] = BlendingOf(key);
    }
    // The key's mask applies to the first target alone.
    targets[i].colorWriteMask = i == 0 ? key.color_mask : kAllChannels;
  }
  return targets;
}

struct VertexInput {
  // Finds an element for each shader input by its semantic. An input without one gets no attribute
  // and stays kNone, which the translator of the vertex shader is told through components.
  VertexInput(const PipelineKey& key, const PipelineParts& parts) {
    for (const model3::Varying& input : parts.vertex_shader.program.inputs) {
      const Declaration::Element* element = parts.declaration.Find(input.semantic);
      // Inputs may share a number, but Vulkan takes one attribute for a location, so the first
      // that finds an element wins.
      if (!element || components[input.number] != shader::ComponentType::kNone) continue;
      components[input.number] = element->format->components;
      elements.push_back({input.number, element->stream, element->format->vulkan, element->offset});
    }
    // Every stream of the declaration is bound, even if the shader reads nothing from it, so the
    // binding of each attribute above exists.
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
      if (!(parts.declaration.streams() >> stream & 1)) continue;
      streams.push_back({stream, key.strides[stream], VK_VERTEX_INPUT_RATE_VERTEX});
    }
  }

  // By input number. The check for kNone above relies on this starting value.
  model3::VertexInputs components{};
  std::vector<VkVertexInputAttributeDescription> elements;
  std::vector<VkVertexInputBindingDescription> streams;
};

// The translated shaders, and the descriptors that they take.
class Stages {
 public:
  Stages(const graphics::VulkanDevice& vulkan, const PipelineParts& parts,
         const model3::VertexInputs& inputs)
      : vulkan_(vulkan) {
    // Stays empty without a pixel shader, as in a draw that only writes depth.
    std::span<const model3::Varying> pixel_inputs;
    if (parts.pixel_shader) pixel_inputs = parts.pixel_shader->program.inputs;
    const model3::Program& vertex = parts.vertex_shader.program;
    Add(VK_SHADER_STAGE_VERTEX_BIT, vertex,
        model3::TranslateVertexShader(vertex, inputs, pixel_inputs));
    if (!parts.pixel_shader) return;
    const model3::Program& pixel = parts.pixel_shader->program;
    // The pixel shader's bindings are numbered after those of the vertex shader, so the vertex
    // stage has to be added first. If that has constants and no samplers it takes 0, and a pixel
    // shader with constants and two samplers takes 1, 2 and 3.
    Add(VK_SHADER_STAGE_FRAGMENT_BIT, pixel,
        model3::TranslatePixelShader(pixel, shape_.bindings.size()));
  }
  // Vulkan needs the modules only while the pipeline is being created, so this object must outlive
  // that call.
  ~Stages() {
    for (const auto& stage : infos_) vkDestroyShaderModule(vulkan_, stage.module, nullptr);
  }

  bool succeeded() const { return succeeded_; }
  const graphics::LayoutShape& shape() const { return shape_; }
  const std::vector<VkPipelineShaderStageCreateInfo>& infos() const { return infos_; }

 private:
  void Add(VkShaderStageFlagBits stage, const model3::Program& program,
           const std::vector<uint32_t>& spirv) {
    // The order of these calls decides the binding numbers: constants first, if there are any,
    // then one for each sampler. The translated code must count in the same way.
    const auto bind = [&](VkDescriptorType type) { shape_.bindings.push_back({type, stage}); };
    if (program.constant_count) bind(VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER);
    for (size_t i = 0; i < program.samplers.size(); ++i) {
      bind(VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER);
    }
    const VkShaderModuleCreateInfo code{
        .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
        .codeSize = spirv.size() * sizeof(uint32_t),
        .pCode = spirv.data(),
    };
    VkPipelineShaderStageCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
        .stage = stage,
        .pName = "main",
    };
    succeeded_ &= vkCreateShaderModule(vulkan_, &code, nullptr, &info.module) == VK_SUCCESS;
    if (succeeded_) infos_.push_back(info);
  }

  const graphics::VulkanDevice& vulkan_;
  graphics::LayoutShape shape_;
  std::vector<VkPipelineShaderStageCreateInfo> infos_;
  bool succeeded_ = true;
};

}  // namespace

// Hashes the raw bytes, which agrees with == only because the key has no padding; the assertion
// beside PipelineKey guards that.
size_t Pipelines::Hash::operator()(const PipelineKey& key) const {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof key});
}

// The driver must have finished with the pipelines by now. Null handles of failed ones are ignored
// by Vulkan, and the layouts belong to the device.
Pipelines::~Pipelines() {
  for (const auto& [key, pipeline] : pipelines_) {
    vkDestroyPipeline(device_.vulkan(), pipeline.handle, nullptr);
  }
}

Pipeline Pipelines::Find(const PipelineKey& key, const PipelineParts& parts) {
  // A failure is kept like a success, so it is explained once and not tried again with each draw.
  const auto [entry, is_new] = pipelines_.try_emplace(key);
  if (!is_new) return entry->second;
  entry->second = Create(key, parts);
  if (!entry->second.handle) graphics::Explain("the driver makes no pipeline for a draw");
  return entry->second;
}

Pipeline Pipelines::Create(const PipelineKey& key, const PipelineParts& parts) const {
  const graphics::VulkanDevice& vulkan = device_.vulkan();
  const VertexInput input(key, parts);
  const Stages stages(vulkan, parts, input.components);
  Pipeline pipeline{.layout = device_.layouts().Find(stages.shape())};
  if (!stages.succeeded() || !pipeline.layout) return {};

  const VkPipelineVertexInputStateCreateInfo vertex_input{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
      .vertexBindingDescriptionCount = static_cast<uint32_t>(input.streams.size()),
      .pVertexBindingDescriptions = input.streams.data(),
      .vertexAttributeDescriptionCount = static_cast<uint32_t>(input.elements.size()),
      .pVertexAttributeDescriptions = input.elements.data(),
  };
  const VkPipelineInputAssemblyStateCreateInfo assembly{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
      .topology = key.topology,
  };
  // Only the counts matter, since the rectangles are dynamic.
  const VkPipelineViewportStateCreateInfo viewport{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
      .viewportCount = 1,
      .scissorCount = 1,
  };
  // The culling mode is dynamic, but clockwise is fixed as the front, so draws have to express
  // culling relative to that.
  const VkPipelineRasterizationStateCreateInfo rasterization{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .polygonMode = key.is_wireframe ? VK_POLYGON_MODE_LINE : VK_POLYGON_MODE_FILL,
      .frontFace = VK_FRONT_FACE_CLOCKWISE,
      .lineWidth = 1,
  };
  const VkPipelineMultisampleStateCreateInfo multisample{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
      .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT,
  };
  // The depth test is dynamic, and zeros leave the stencil test off.
  const VkPipelineDepthStencilStateCreateInfo depth_stencil{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO};
  const auto targets = TargetsOf(vulkan, key, parts.pixel_shader);
  const VkPipelineColorBlendStateCreateInfo blend{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
      .attachmentCount = static_cast<uint32_t>(targets.size()),
      .pAttachments = targets.data(),
  };
  // The formats must match those of the rendering in which the pipeline is used. A gap holds 0,
  // VK_FORMAT_UNDEFINED, which stands for no attachment.
  const VkPipelineRenderingCreateInfo rendering{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
      .colorAttachmentCount = blend.attachmentCount,
      .pColorAttachmentFormats = key.color_formats.data(),
      .depthAttachmentFormat = key.depth_format,
      .stencilAttachmentFormat = key.depth_format,
  };
  const VkPipelineDynamicStateCreateInfo dynamic{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
      .dynamicStateCount = std::size(kDynamicStates),
      .pDynamicStates = kDynamicStates,
  };
  const VkGraphicsPipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
      .pNext = &rendering,
      .stageCount = static_cast<uint32_t>(stages.infos().size()),
      .pStages = stages.infos().data(),
      .pVertexInputState = &vertex_input,
      .pInputAssemblyState = &assembly,
      .pViewportState = &viewport,
      .pRasterizationState = &rasterization,
      .pMultisampleState = &multisample,
      .pDepthStencilState = &depth_stencil,
      .pColorBlendState = &blend,
      .pDynamicState = &dynamic,
      .layout = pipeline.layout->handle(),
  };
  // On failure Vulkan sets the handle to null, which Find checks. The layout is still set then, so
  // callers have to go by the handle.
  vkCreateGraphicsPipelines(vulkan, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline.handle);
  return pipeline;
}

}  // namespace platform::d3d9
