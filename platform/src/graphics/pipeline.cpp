/*
 * Turns Direct3D 12 pipeline descriptions into Vulkan pipelines. Creation translates the shaders
 * one after another, and each takes the descriptor bindings and push constants that follow those
 * of the stages before it, while the shape of the layout grows along. Once all stages are in, the
 * shape is exchanged for a layout shared across the device. A graphics pipeline then keeps its
 * shader modules and fixed state, from which For builds one variant for each set of target formats
 * under a mutex. A compute pipeline has a single variant, made at creation.
 */
#include "pipeline.h"

#include <strings.h>

#include <algorithm>
#include <bit>

#include "device.h"
#include "diagnostics.h"
#include "formats.h"
#include "platform/rounding.h"
#include "shader/constants_in_storage.h"

namespace platform::graphics {
namespace {

using shader::BindingType;
using shader::SignatureElement;
using shader::Stage;

// AddBinding raises smaller sizes to this, so a binding of 4 bytes is noted with 16.
constexpr uint32_t kSmallestBuffer = 16;

constexpr VkShaderStageFlagBits StageBit(Stage stage) {
  // Indexed by the value of the stage, so the order must be that of shader::Stage.
  constexpr VkShaderStageFlagBits kBits[] = {
      VK_SHADER_STAGE_FRAGMENT_BIT,
      VK_SHADER_STAGE_VERTEX_BIT,
      VK_SHADER_STAGE_GEOMETRY_BIT,
      VK_SHADER_STAGE_TESSELLATION_CONTROL_BIT,
      VK_SHADER_STAGE_TESSELLATION_EVALUATION_BIT,
      VK_SHADER_STAGE_COMPUTE_BIT,
  };
  return kBits[static_cast<size_t>(stage)];
}

constexpr VkDescriptorType DescriptorTypeOf(BindingType type) {
  switch (type) {
    case BindingType::kSampledImage:
      return VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE;
    case BindingType::kUniformTexelBuffer:
      return VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER;
    case BindingType::kStorageTexelBuffer:
      return VK_DESCRIPTOR_TYPE_STORAGE_TEXEL_BUFFER;
    case BindingType::kStorageImage:
      return VK_DESCRIPTOR_TYPE_STORAGE_IMAGE;
    case BindingType::kSampler:
      return VK_DESCRIPTOR_TYPE_SAMPLER;
    default:
      // Uniform buffers end up here. AddBinding changes the result to a storage buffer when the
      // constants are kept in storage.
      return VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER;
  }
}

// Descriptors without a heap have no format, so only constants and raw buffers can do without one.
constexpr bool CanFill(Source::Kind source, BindingType type) {
  switch (source) {
    case Source::Kind::kAddress:
      return type == BindingType::kRawBuffer || type == BindingType::kUniformBuffer;
    case Source::Kind::kStaticSampler:
      return type == BindingType::kSampler;
    default:
      return true;
  }
}

// Says what is wrong with a description; null when it is sound.
const char* Check(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc,
                  const VkPhysicalDeviceLimits& limits) {
  if (!desc.pRootSignature) return "a pipeline has no root signature";
  if (!desc.VS.pShaderBytecode) return "a pipeline has no vertex shader";
  // Each negation turns a pointer into whether it is missing, so the two differ when exactly one
  // of the shaders is there.
  if (!desc.HS.pShaderBytecode != !desc.DS.pShaderBytecode) {
    return "a hull shader and a domain shader need each other";
  }
  if (!desc.HS.pShaderBytecode !=
      (desc.PrimitiveTopologyType != D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH)) {
    return "patches need a hull shader, and nothing else has one";
  }
  // AssemblyOf indexes a table with this type and has no check of its own, so values outside of it
  // must be stopped here.
  if (desc.PrimitiveTopologyType == D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED ||
      desc.PrimitiveTopologyType > D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH) {
    return "a pipeline's topology type is not defined";
  }
  if (desc.NumRenderTargets > D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT) {
    return "a pipeline has too many render targets";
  }
  // Vulkan's sample count flags have the value of the count itself, so 4 samples are tested with
  // bit 4. A count of 0 has no bit set and is refused, as is 3, which has two.
  if (!std::has_single_bit(desc.SampleDesc.Count) ||
      !(limits.framebufferColorSampleCounts & limits.framebufferDepthSampleCounts &
        desc.SampleDesc.Count)) {
    return "a pipeline's sample count is not supported";
  }
  // Zero means that nothing is forced. Otherwise the count is held against the limit for rendering
  // without attachments, which is why colour and depth targets rule it out.
  if (const UINT forced = desc.RasterizerState.ForcedSampleCount) {
    if (desc.NumRenderTargets || desc.DSVFormat != DXGI_FORMAT_UNKNOWN ||
        !std::has_single_bit(forced) || !(limits.framebufferNoAttachmentsSampleCounts & forced)) {
      return "a forced sample count is not supported, or comes with targets";
    }
  }
  if (desc.StreamOutput.NumEntries) return "stream output is not supported";
  return nullptr;
}

// Semantic names are compared without regard to case, so "TexCoord" with index 1 matches
// "TEXCOORD" with index 1 but not with index 0.
bool HaveSameName(const SignatureElement& a, const SignatureElement& b) {
  return a.semantic_index == b.semantic_index &&
         !strcasecmp(a.semantic.c_str(), b.semantic.c_str());
}

// Whether an input has to come from the stage before: the hardware's own values do not.
bool IsLinked(const SignatureElement& element) {
  // An input that the shader declares but does not read has an empty used mask and needs no
  // producer.
  return element.used_mask && element.system_value == shader::SystemValue::kNone &&
         strncasecmp(element.semantic.c_str(), "SV_", 3) != 0;
}

// The output must sit in the same register and cover the components that are really read. With an
// output mask of 0b0011, an input that uses 0b0001 is provided, while one that uses 0b0111 is not.
// Components that are written but not read do no harm.
bool Provides(const std::vector<SignatureElement>& outputs, const SignatureElement& input) {
  return std::any_of(outputs.begin(), outputs.end(), [&](const SignatureElement& output) {
    return HaveSameName(output, input) && output.register_index == input.register_index &&
           (output.mask & input.used_mask & input.mask) == (input.used_mask & input.mask);
  });
}

// Of each element in its vertex buffer. False when there is one that cannot be.
bool FindOffsets(std::span<const D3D12_INPUT_ELEMENT_DESC> elements,
                 std::vector<uint32_t>& offsets) {
  std::array<uint32_t, 32> ends{};  // by slot: where an appended element begins
  for (const D3D12_INPUT_ELEMENT_DESC& element : elements) {
    const Format* format = FindFormat(element.Format);
    // Vulkan's plain instance rate advances by one element for each instance, so other step rates,
    // 0 included, are refused.
    const bool steps_by_one =
        element.InputSlotClass == D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA ||
        element.InstanceDataStepRate == 1;
    if (!format || element.InputSlot >= ends.size() || !steps_by_one) return false;
    const uint32_t alignment = std::min<uint32_t>(format->block_bytes, 4);
    uint32_t& end = ends[element.InputSlot];
    // An appended element follows the last one listed for its slot, aligned to its size but to no
    // more than 4 bytes. After a 2-byte element at 0 the end is 2, so a 4-byte element goes to 4
    // and the end becomes 8. An explicit offset moves the end as well.
    const uint32_t offset = element.AlignedByteOffset == D3D12_APPEND_ALIGNED_ELEMENT
                                ? static_cast<uint32_t>(RoundUp(end, alignment))
                                : element.AlignedByteOffset;
    end = offset + format->block_bytes;
    // One offset is added for each element, in the same order, so that ReadInputLayout can use an
    // element's index to find it.
    offsets.push_back(offset);
  }
  return true;
}

// The topology itself belongs to each draw.
VkPipelineInputAssemblyStateCreateInfo AssemblyOf(D3D12_PRIMITIVE_TOPOLOGY_TYPE type) {
  // Indexed by the Direct3D type from 1 for points to 4 for patches. The entry for 0, the
  // undefined type, only fills the place, since Check refuses it.
  constexpr VkPrimitiveTopology kTopologies[] = {
      VK_PRIMITIVE_TOPOLOGY_POINT_LIST, VK_PRIMITIVE_TOPOLOGY_POINT_LIST,
      VK_PRIMITIVE_TOPOLOGY_LINE_LIST,  VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST,
      VK_PRIMITIVE_TOPOLOGY_PATCH_LIST,
  };
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
      .topology = kTopologies[type],
  };
}

// The result points into the colours of the given targets, so these must outlive its use. Empty
// slots at the end are cut off, but those in between stay, because a slot's position is the
// shader's output number: a format in slots 0 and 2 alone gives a count of 3.
VkPipelineRenderingCreateInfo RenderingTo(const TargetFormats& targets) {
  uint32_t color_count = targets.colors.size();
  while (color_count && targets.colors[color_count - 1] == VK_FORMAT_UNDEFINED) --color_count;
  const bool has_stencil = targets.depth_stencil == VK_FORMAT_D24_UNORM_S8_UINT ||
                           targets.depth_stencil == VK_FORMAT_D32_SFLOAT_S8_UINT;
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
      .colorAttachmentCount = color_count,
      .pColorAttachmentFormats = targets.colors.data(),
      .depthAttachmentFormat = targets.depth_stencil,
      .stencilAttachmentFormat = has_stencil ? targets.depth_stencil : VK_FORMAT_UNDEFINED,
  };
}

std::vector<VkDynamicState> DynamicStates(bool has_vertex_buffers) {
  std::vector<VkDynamicState> states{
      VK_DYNAMIC_STATE_VIEWPORT,           VK_DYNAMIC_STATE_SCISSOR,
      VK_DYNAMIC_STATE_BLEND_CONSTANTS,    VK_DYNAMIC_STATE_STENCIL_REFERENCE,
      VK_DYNAMIC_STATE_PRIMITIVE_TOPOLOGY, VK_DYNAMIC_STATE_PRIMITIVE_RESTART_ENABLE,
  };
  // The recorded vertex bindings carry no stride, so it has to be set along with the buffers.
  // Without vertex buffers there is none to set.
  if (has_vertex_buffers) {
    states.push_back(VK_DYNAMIC_STATE_VERTEX_INPUT_BINDING_STRIDE);
  }
  return states;
}

}  // namespace

Pipeline::Pipeline(Device& device) : device_(&device) {}

// Also runs when creation gives up early, and then destroys just the modules that were made so
// far. Modules are held this long because For may need them for a new variant at a later time. The
// layout is left alone, as it belongs to the device.
Pipeline::~Pipeline() {
  const VulkanDevice& vulkan = device_->vulkan();
  for (const auto& [targets, variant] : variants_) vkDestroyPipeline(vulkan, variant, nullptr);
  for (const StageCode& stage : stages_) vkDestroyShaderModule(vulkan, stage.module, nullptr);
}

HRESULT Pipeline::CreateGraphics(Device& device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc,
                                 ComPtr<Pipeline>* result) {
  ComPtr<Pipeline> pipeline = Make<Pipeline>(device);
  pipeline->root_signature_ = static_cast<RootSignature*>(desc.pRootSignature);
  // The order is that in which data flows, and other steps rely on it: ReadInputLayout takes the
  // vertex shader from stages_[0], Link compares neighbours, and AddStage places each shader's
  // bindings behind those of the earlier ones.
  const std::pair<Stage, const D3D12_SHADER_BYTECODE*> stages[] = {
      {Stage::kVertex, &desc.VS},   {Stage::kHull, &desc.HS},  {Stage::kDomain, &desc.DS},
      {Stage::kGeometry, &desc.GS}, {Stage::kPixel, &desc.PS},
  };
  if (const char* problem = Check(desc, device.vulkan().limits())) {
    Explain(problem);
    return E_INVALIDARG;
  }

  for (const auto& [stage, code] : stages) {
    if (!code->pShaderBytecode) continue;
    const HRESULT status = pipeline->AddStage(stage, *code);
    if (FAILED(status)) return status;
  }
  HRESULT status = pipeline->Link();
  if (SUCCEEDED(status)) status = pipeline->ReadInputLayout(desc.InputLayout);
  // The shape is complete only after the last AddStage, so the layout cannot be looked up sooner.
  if (SUCCEEDED(status)) status = pipeline->FindLayout();
  if (FAILED(status)) return status;

  for (UINT i = 0; i < desc.NumRenderTargets; ++i) {
    // An unknown format leaves its slot undefined without moving the others, so the targets keep
    // their numbers.
    if (desc.RTVFormats[i] == DXGI_FORMAT_UNKNOWN) continue;
    const Format* format = FindFormat(desc.RTVFormats[i]);
    if (!format || format->is_typeless() ||
        !(device.vulkan().FeaturesOf(format->vulkan) & VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BIT)) {
      Explain("a render target's format cannot be drawn to");
      return E_INVALIDARG;
    }
    pipeline->targets_.colors[i] = format->vulkan;
  }
  if (desc.DSVFormat != DXGI_FORMAT_UNKNOWN) {
    const VkFormat format = DepthFormatOf(desc.DSVFormat);
    if (format == VK_FORMAT_UNDEFINED) return E_INVALIDARG;
    pipeline->targets_.depth_stencil = device.vulkan().Offered(format);
  }
  pipeline->topology_type_ = desc.PrimitiveTopologyType;
  pipeline->cuts_strips_ = desc.IBStripCutValue != D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED;
  pipeline->fixed_functions_ = FixedFunctionsOf(desc);
  // CreateVariant reads the topology, the fixed functions and the layout, so all of these must be
  // set by now. Building the variant for the declared formats here reports a failure at creation,
  // and later calls with the same formats find it ready.
  if (!pipeline->For(pipeline->targets_)) return E_OUTOFMEMORY;
  *result = std::move(pipeline);
  return S_OK;
}

HRESULT Pipeline::CreateCompute(Device& device, const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc,
                                ComPtr<Pipeline>* result) {
  if (!desc.pRootSignature || !desc.CS.pShaderBytecode) {
    Explain("a compute pipeline has no root signature or no shader");
    return E_INVALIDARG;
  }
  ComPtr<Pipeline> pipeline = Make<Pipeline>(device);
  // Must be set before AddStage, which asks KeepsConstantsInStorage how to treat the shader's
  // constants.
  pipeline->is_compute_ = true;
  pipeline->root_signature_ = static_cast<RootSignature*>(desc.pRootSignature);
  HRESULT status = pipeline->AddStage(Stage::kCompute, desc.CS);
  if (SUCCEEDED(status)) status = pipeline->FindLayout();
  if (FAILED(status)) return status;

  const VkComputePipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
      .stage =
          {
              .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
              .stage = VK_SHADER_STAGE_COMPUTE_BIT,
              .module = pipeline->stages_[0].module,
              .pName = "main",
          },
      .layout = pipeline->layout_->handle(),
  };
  VkPipeline compute = VK_NULL_HANDLE;
  if (vkCreateComputePipelines(device.vulkan(), VK_NULL_HANDLE, 1, &info, nullptr, &compute) !=
      VK_SUCCESS) {
    return E_OUTOFMEMORY;
  }
  // The formats are a mere filler: For returns this variant for a compute pipeline whatever
  // targets it is given.
  pipeline->variants_.emplace_back(TargetFormats{}, compute);
  *result = std::move(pipeline);
  return S_OK;
}

// AddStage asks this before it rewrites the shader, and AddBinding before it picks the descriptor
// type. Both must get the same answer, or the shader and its set layout would disagree about the
// kind of buffer.
bool Pipeline::KeepsConstantsInStorage() const {
  return is_compute_ && device_->vulkan().abilities().compiles_constants;
}

// Translates a shader for the places that are left by the stages before it.
HRESULT Pipeline::AddStage(Stage stage, const D3D12_SHADER_BYTECODE& code) {
  const Abilities& abilities = device_->vulkan().abilities();
  // The shader's bindings start after those already taken: with 3 descriptors from the vertex
  // shader, the next stage begins at binding 3. Its push constants start at the end of the earlier
  // ones, rounded up to the alignment of a BufferRange.
  const shader::Options options{
      .first_binding = static_cast<uint32_t>(descriptors_.size()),
      .push_offset = static_cast<uint32_t>(RoundUp(shape_.push_size, alignof(shader::BufferRange))),
      .keeps_special_floats = abilities.keeps_special_floats,
  };
  shader::Shader translated = shader::Translate(
      {static_cast<const uint8_t*>(code.pShaderBytecode), code.BytecodeLength}, options);
  if (translated.error.empty() && translated.stage != stage) {
    translated.error = "the shader is made for another stage";
  }
  if (translated.is_ordered && !abilities.ordered_views) {
    translated.error = "rasterizer-ordered views are not supported";
  }
  if (!translated.error.empty()) {
    Explain("a shader cannot be used: " + translated.error);
    return E_INVALIDARG;
  }
  // Has to come before the module is created, since the driver takes the code as it is then.
  if (KeepsConstantsInStorage()) shader::MoveConstantsToStorage(translated.spirv);
  for (const shader::Binding& binding : translated.bindings) {
    const HRESULT status = AddBinding(stage, binding);
    if (FAILED(status)) return status;
  }
  const VkShaderModuleCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
      .codeSize = translated.spirv.size() * sizeof(uint32_t),
      .pCode = translated.spirv.data(),
  };
  VkShaderModule module = VK_NULL_HANDLE;
  if (vkCreateShaderModule(device_->vulkan(), &info, nullptr, &module) != VK_SUCCESS) {
    return E_OUTOFMEMORY;
  }
  // The module no longer needs the words, so their memory is given up. The rest of the shader
  // stays: Link and ReadInputLayout read its signatures, and CreateVariant its stage, control
  // points and sample rate.
  translated.spirv = {};
  stages_.push_back({std::move(translated), module});
  return S_OK;
}

// Finds the root signature's source for one register of a shader and files it either as pushed
// data or as a descriptor of the first set. Both ways extend the shape from which FindLayout gets
// the layout. A register without a fitting source fails the whole pipeline.
HRESULT Pipeline::AddBinding(Stage stage, const shader::Binding& binding) {
  const auto source =
      root_signature_->Find(stage, binding.registers, binding.space, binding.register_index);
  if (!source || !CanFill(source->kind, binding.type)) {
    Explain("the root signature does not have register " + std::to_string(binding.register_index) +
            " of space " + std::to_string(binding.space) + ", which a shader uses");
    return E_INVALIDARG;
  }
  if (IsArray(binding.type) && !device_->vulkan().abilities().descriptor_arrays) {
    Explain("arrays of descriptors need resource binding tier 2");
    return E_INVALIDARG;
  }
  const BoundRegister bound{
      .registers = binding.registers,
      .place = binding.place,
      .type = binding.type,
      .dimension = binding.dimension,
      .is_float = binding.components == shader::ComponentType::kFloat,
      .size = std::max(binding.size, kSmallestBuffer),
      .source = *source,
  };
  // A size of 0 means that the binding is not pushed and needs a descriptor.
  if (const uint32_t size = PushedSize(binding.type)) {
    pushed_.push_back(bound);
    shape_.has_arrays |= IsArray(binding.type);
    shape_.push_stages |= StageBit(stage);
    // The range grows to the furthest end seen so far, so a binding of 8 bytes at place 16 makes
    // it at least 24. All stages share this one range, which starts at 0.
    shape_.push_size = std::max(shape_.push_size, binding.place + size);
  } else {
    descriptors_.push_back(bound);
    VkDescriptorType type = DescriptorTypeOf(binding.type);
    if (type == VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER && KeepsConstantsInStorage()) {
      type = VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;
    }
    // Layout::Create uses the position in this list as the binding number. The list grows in step
    // with descriptors_, whose size gives the next stage its first binding.
    shape_.bindings.push_back({type, StageBit(stage)});
  }
  return S_OK;
}

// Each stage must get what it reads from the one before.
HRESULT Pipeline::Link() {
  // Starts at the second stage, since the inputs of the vertex shader come from the input layout.
  // Stages that the pipeline lacks are not in the list, so a pixel shader may be compared directly
  // with a vertex shader.
  for (size_t i = 1; i < stages_.size(); ++i) {
    const shader::Shader& producer = stages_[i - 1].shader;
    const shader::Shader& consumer = stages_[i].shader;
    for (const SignatureElement& input : consumer.inputs) {
      if (!IsLinked(input) || Provides(producer.outputs, input)) continue;
      Explain("the stage before does not write " + input.semantic +
              std::to_string(input.semantic_index) + " where a shader reads it");
      return E_INVALIDARG;
    }
  }
  return S_OK;
}

HRESULT Pipeline::ReadInputLayout(const D3D12_INPUT_LAYOUT_DESC& layout) {
  const std::span elements(layout.pInputElementDescs, layout.NumElements);
  std::vector<uint32_t> offsets;
  // Runs over all elements, even those that the shader does not read, because they still take up
  // room before appended ones. It also makes sure that each format is known, so the lookup further
  // down cannot give null.
  if (!FindOffsets(elements, offsets)) {
    Explain("an input element's format, slot or step rate is not supported");
    return E_INVALIDARG;
  }
  for (const SignatureElement& input : stages_[0].shader.inputs) {
    if (!IsLinked(input)) continue;
    const auto found = std::find_if(elements.begin(), elements.end(), [&](const auto& each) {
      return each.SemanticIndex == input.semantic_index &&
             !strcasecmp(each.SemanticName, input.semantic.c_str());
    });
    if (found == elements.end()) {
      Explain("the input layout lacks " + input.semantic + std::to_string(input.semantic_index));
      return E_INVALIDARG;
    }
    const D3D12_INPUT_ELEMENT_DESC& element = *found;
    // The shader's register serves as the attribute's location, and the index of the found element
    // picks its offset.
    vertex_elements_.push_back({input.register_index, element.InputSlot,
                                FindFormat(element.Format)->vulkan,
                                offsets[found - elements.begin()]});
    // Vulkan wants each binding described once, while several elements may share a slot. The first
    // one that the shader reads decides the slot's input rate.
    const bool is_known =
        std::any_of(vertex_buffers_.begin(), vertex_buffers_.end(),
                    [&](const auto& each) { return each.binding == element.InputSlot; });
    if (is_known) continue;
    vertex_buffers_.push_back({
        .binding = element.InputSlot,
        .inputRate = element.InputSlotClass == D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA
                         ? VK_VERTEX_INPUT_RATE_INSTANCE
                         : VK_VERTEX_INPUT_RATE_VERTEX,
    });
  }
  return S_OK;
}

HRESULT Pipeline::FindLayout() {
  // The smaller of the device's limit and our own applies, and a size equal to it still passes.
  if (shape_.push_size > std::min(device_->vulkan().limits().maxPushConstantsSize, kLargestPush)) {
    Explain("a pipeline's shaders use too many raw buffers and indexed ranges");
    return E_INVALIDARG;
  }
  layout_ = device_->layouts().Find(shape_);
  return layout_ ? S_OK : E_OUTOFMEMORY;
}

// The lock is held while a variant is built, so two threads that ask for the same formats do not
// both build it; other callers wait meanwhile. A failure gives null and is not stored, so the next
// call tries again.
VkPipeline Pipeline::For(const TargetFormats& targets) {
  const std::lock_guard lock(variants_mutex_);
  for (const auto& [formats, variant] : variants_) {
    if (is_compute_ || formats == targets) return variant;
  }
  const VkPipeline variant = CreateVariant(targets);
  if (variant) variants_.emplace_back(targets, variant);
  return variant;
}

// Puts a pipeline together from the stored state and the given formats. It changes no member, and
// the local structures need to live only until the create call at the end. The result is null on
// failure, which For passes on.
VkPipeline Pipeline::CreateVariant(const TargetFormats& targets) const {
  const VulkanDevice& vulkan = device_->vulkan();
  std::vector<VkPipelineShaderStageCreateInfo> stages;
  uint32_t control_points = 0;
  bool runs_per_sample = false;
  for (const StageCode& stage : stages_) {
    stages.push_back({
        .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
        .stage = StageBit(stage.shader.stage),
        .module = stage.module,
        .pName = "main",
    });
    if (stage.shader.stage == Stage::kHull) control_points = stage.shader.input_control_points;
    // One stage that runs per sample is enough to turn on sample shading for the pipeline.
    runs_per_sample |= stage.shader.runs_per_sample;
  }

  const VkPipelineVertexInputStateCreateInfo vertex_input{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
      .vertexBindingDescriptionCount = static_cast<uint32_t>(vertex_buffers_.size()),
      .pVertexBindingDescriptions = vertex_buffers_.data(),
      .vertexAttributeDescriptionCount = static_cast<uint32_t>(vertex_elements_.size()),
      .pVertexAttributeDescriptions = vertex_elements_.data(),
  };
  const VkPipelineInputAssemblyStateCreateInfo assembly = AssemblyOf(topology_type_);
  const VkPipelineTessellationStateCreateInfo tessellation{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_TESSELLATION_STATE_CREATE_INFO,
      .patchControlPoints = control_points,
  };
  // Only the counts are fixed here; the viewport and the scissor themselves are dynamic states.
  const VkPipelineViewportStateCreateInfo viewport{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
      .viewportCount = 1,
      .scissorCount = 1,
  };
  const VkPipelineRasterizationDepthClipStateCreateInfoEXT depth_clip{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_DEPTH_CLIP_STATE_CREATE_INFO_EXT,
      .depthClipEnable = fixed_functions_.clips_depth,
  };
  // A copy, because the chained depth clip state is a local whose address must not remain in
  // fixed_functions_.
  VkPipelineRasterizationStateCreateInfo rasterization = fixed_functions_.rasterization;
  rasterization.pNext = &depth_clip;
  const VkPipelineMultisampleStateCreateInfo multisample{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
      .rasterizationSamples = fixed_functions_.samples,
      .sampleShadingEnable = runs_per_sample,
      .minSampleShading = 1,
      .pSampleMask = &fixed_functions_.sample_mask,
      .alphaToCoverageEnable = fixed_functions_.alpha_to_coverage,
  };

  const VkPipelineRenderingCreateInfo rendering = RenderingTo(targets);
  // Blending is adjusted in a copy, since it depends on this variant's formats. Vulkan forbids
  // blending on a format without that feature, so such a target, often one of integers, is written
  // without it. Empty slots are passed over.
  auto blending = fixed_functions_.blending;
  for (uint32_t i = 0; i < rendering.colorAttachmentCount; ++i) {
    if (targets.colors[i] == VK_FORMAT_UNDEFINED) continue;
    if (!(vulkan.FeaturesOf(targets.colors[i]) & VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BLEND_BIT)) {
      blending[i].blendEnable = false;
    }
  }
  const VkPipelineColorBlendStateCreateInfo blend{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
      .attachmentCount = rendering.colorAttachmentCount,
      .pAttachments = blending.data(),
  };

  const std::vector<VkDynamicState> dynamic_states = DynamicStates(!vertex_buffers_.empty());
  const VkPipelineDynamicStateCreateInfo dynamic{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
      .dynamicStateCount = static_cast<uint32_t>(dynamic_states.size()),
      .pDynamicStates = dynamic_states.data(),
  };
  const VkGraphicsPipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
      .pNext = &rendering,
      .stageCount = static_cast<uint32_t>(stages.size()),
      .pStages = stages.data(),
      .pVertexInputState = &vertex_input,
      .pInputAssemblyState = &assembly,
      .pTessellationState = control_points ? &tessellation : nullptr,
      .pViewportState = &viewport,
      .pRasterizationState = &rasterization,
      .pMultisampleState = &multisample,
      .pDepthStencilState = &fixed_functions_.depth_stencil,
      .pColorBlendState = &blend,
      .pDynamicState = &dynamic,
      .layout = layout_->handle(),
  };
  VkPipeline pipeline = VK_NULL_HANDLE;
  // The status is not needed: on failure Vulkan leaves a null handle, and that is what For tests.
  vkCreateGraphicsPipelines(vulkan, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline);
  return pipeline;
}

}  // namespace platform::graphics
