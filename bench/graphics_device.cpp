// The graphics device beside the same work written for the driver itself.
#include <benchmark/benchmark.h>
#include <vulkan/vulkan.h>

#include <array>
#include <cstring>

#include "allocator.h"
#include "model3_assembler/model3_assembler.h"
#include "platform/d3d9.h"
#include "shader/translator.h"
#include "shader_assembler.h"
#include "shaders/operations_ps.h"
#include "shaders/small_quad_vs.h"
#include "shaders/textured_ps.h"
#include "test_device.h"

namespace {

using namespace test_device;
using platform::graphics::Allocation;
using platform::graphics::MemoryKind;
using platform::graphics::VulkanDevice;
using platform::graphics::VulkanInstance;

constexpr UINT kWidth = 1280;
constexpr UINT kHeight = 720;
constexpr UINT kDraws = 2000;
constexpr UINT kTextures = 16;
constexpr UINT kTextureSize = 64;
constexpr UINT kConstantsSize = 256;
constexpr UINT64 kCopySize = 1 << 20;
constexpr UINT kCopies = 16;

// Small quads all over the target.
std::vector<uint8_t> MakePlaces() {
  std::vector<uint8_t> bytes(kDraws * kConstantsSize);
  for (UINT i = 0; i < kDraws; ++i) {
    const float place[] = {-1 + i % 50 * 0.04f, 1 - i / 50 * 0.05f, 0.02f, -0.03f};
    std::memcpy(&bytes[i * kConstantsSize], place, sizeof place);
  }
  return bytes;
}

// The full-screen pass: one quad, and what its operations compute with.
std::vector<uint8_t> MakeOperands() {
  const float values[] = {-1,   1,    2,   -2,  .7f, .6f, .5f, .4f, .01f, .02f,
                          .03f, .04f, .9f, .8f, .9f, .8f, 3,   4,   5,    6};
  std::vector<uint8_t> bytes(2 * kConstantsSize);
  std::memcpy(bytes.data(), values, 16);
  std::memcpy(&bytes[kConstantsSize], values + 4, 64);
  return bytes;
}

// What the guest's shaders come as: blocks, and jumps from each to the next.
std::vector<uint8_t> MakeOperations() {
  std::string text =
      "dcl_constantbuffer cb0[4]\ndcl_input_ps v0.xy linear\ndcl_output o0.xyzw\ndcl_temps 3\n"
      "mov r0, v0.xyxy\nmov r1, cb0[0]\nmov r2.x, l(0)\nloop\nswitch r2.x\ncase l(0)\n";
  for (int i = 0; i < 60; ++i) {
    if (i == 20 || i == 40) {
      const std::string label = "l(" + std::to_string(i) + ")\n";
      text += "mov r2.x, " + label + "continue\nbreak\ncase " + label;
    }
    text +=
        "mad r0, r0, r1, cb0[1]\nmax r1, r1, r0.yzwx\nadd r0, r0, r1\nmul r1, r1, cb0[2]\n"
        "min r0, r0, cb0[3]\n";
  }
  text += "mov r2.x, l(-1)\ncontinue\nbreak\nendswitch\nbreak\nendloop\n";
  return shader_assembler::Assemble("ps", text + "add o0, r0, r1\nret\n");
}

class Device {
 public:
  static Device& Get() {
    static Device& device = *new Device;
    return device;
  }

  void Begin() {
    ID3D12GraphicsCommandList& list = *gpu.list;
    const D3D12_VIEWPORT viewport{0, 0, kWidth, kHeight, 0, 1};
    const D3D12_RECT scissor{0, 0, kWidth, kHeight};
    const D3D12_CPU_DESCRIPTOR_HANDLE view = targets.At(0).cpu;
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  }

  TestDevice gpu;
  ComPtr<ID3D12Resource> target;
  std::vector<ComPtr<ID3D12Resource>> textures;
  Descriptors targets;
  Descriptors views;
  ComPtr<ID3D12RootSignature> root_signature;
  ComPtr<ID3D12PipelineState> quads;
  ComPtr<ID3D12PipelineState> operations;
  ComPtr<ID3D12Resource> places;
  ComPtr<ID3D12Resource> operands;

 private:
  Device() {
    target = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kWidth, kHeight,
                                           D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    gpu->CreateRenderTargetView(target.Get(), nullptr, targets.At(0).cpu);
    views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kTextures);
    for (UINT i = 0; i < kTextures; ++i) {
      const std::vector<uint32_t> texels(kTextureSize * kTextureSize, 0xFF000000 | i * 0x0F0804);
      textures.push_back(gpu.CreateTexture(
          TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kTextureSize, kTextureSize), Bytes(texels)));
      gpu->CreateShaderResourceView(textures.back().Get(), nullptr, views.At(i).cpu);
    }
    const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0};
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_VERTEX},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_PIXEL},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {1, &range}},
    };
    const D3D12_STATIC_SAMPLER_DESC sampler{
        .Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
        .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
        .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
        .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
    };
    root_signature = gpu.CreateRootSignature(parameters, {&sampler, 1});
    quads = gpu.CreatePipeline(
        PlainPipeline(root_signature.Get(), Code(small_quad_vs), Code(textured_ps)));
    operations = gpu.CreatePipeline(
        PlainPipeline(root_signature.Get(), Code(small_quad_vs), Code(MakeOperations())));
    places = gpu.CreateUpload(MakePlaces());
    operands = gpu.CreateUpload(MakeOperands());
  }
};

// The same through Direct3D 9.
class Device9 {
 public:
  static Device9& Get() {
    static Device9& device = *new Device9;
    return device;
  }

  void Finish() {
    end_->Issue(D3DISSUE_END);
    end_->GetData(nullptr, 0, D3DGETDATA_FLUSH);
  }

  ComPtr<IDirect3DDevice9Ex> gpu;
  std::array<ComPtr<IDirect3DTexture9>, kTextures> textures;
  ComPtr<IDirect3DPixelShader9> textured;
  ComPtr<IDirect3DPixelShader9> operations;

 private:
  Device9() {
    ComPtr<IDirect3D9Ex> direct3d;
    Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf());
    D3DPRESENT_PARAMETERS parameters{.BackBufferWidth = kWidth,
                                     .BackBufferHeight = kHeight,
                                     .BackBufferFormat = D3DFMT_A8R8G8B8,
                                     .SwapEffect = D3DSWAPEFFECT_DISCARD,
                                     .Windowed = TRUE,
                                     .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE};
    direct3d->CreateDeviceEx(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, nullptr, 0, &parameters, nullptr,
                             gpu.ReleaseAndGetAddressOf());
    gpu->CreateQuery(D3DQUERYTYPE_OCCLUSION, end_.ReleaseAndGetAddressOf());
    for (ComPtr<IDirect3DTexture9>& texture : textures) {
      gpu->CreateTexture(kTextureSize, kTextureSize, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                         texture.ReleaseAndGetAddressOf(), nullptr);
    }
    gpu->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    gpu->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    for (const auto filter : {D3DSAMP_MAGFILTER, D3DSAMP_MINFILTER, D3DSAMP_MIPFILTER}) {
      gpu->SetSamplerState(0, filter, D3DTEXF_LINEAR);
    }
    BindQuad();
    CreateShaders();
    gpu->BeginScene();
  }

  void BindQuad() {
    constexpr float kCorners[] = {0, 0, 1, 0, 0, 1, 1, 1};
    constexpr D3DVERTEXELEMENT9 kElements[] = {{0, 0, D3DDECLTYPE_FLOAT2}, D3DDECL_END()};
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    gpu->CreateVertexDeclaration(kElements, declaration.ReleaseAndGetAddressOf());
    gpu->SetVertexDeclaration(declaration.Get());
    ComPtr<IDirect3DVertexBuffer9> buffer;
    gpu->CreateVertexBuffer(sizeof kCorners, 0, 0, D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(),
                            nullptr);
    void* data;
    buffer->Lock(0, 0, &data, 0);
    std::memcpy(data, kCorners, sizeof kCorners);
    buffer->Unlock();
    gpu->SetStreamSource(0, buffer.Get(), 0, 2 * sizeof(float));
  }

  void CreateShaders() {
    const auto quad = model3::Assemble(
        "vs_3_0\ndcl_position v0\ndcl_position o0\ndcl_texcoord o1.xy\n"
        "mov o0.zw, v0\nmad o0.xy, v0, c0.zw, c0\nmov o1.xy, v0");
    ComPtr<IDirect3DVertexShader9> vertex_shader;
    gpu->CreateVertexShader(quad.data(), vertex_shader.ReleaseAndGetAddressOf());
    gpu->SetVertexShader(vertex_shader.Get());

    const auto lookup = model3::Assemble(
        "ps_3_0\ndcl_texcoord v0.xy\ndcl_2d s0\nmov r0.xy, v0\ntexldl oC0, r0, s0");
    gpu->CreatePixelShader(lookup.data(), textured.ReleaseAndGetAddressOf());
    std::string text = "ps_3_0\ndcl_texcoord v0.xy\nmov r0, v0.xyxy\nmov r1, c0\n";
    for (int i = 0; i < 60; ++i) {
      text +=
          "mad r0, r0, r1, c1\nmax r1, r1, r0.yzwx\nadd r0, r0, r1\nmul r1, r1, c2\nmin r0, r0, "
          "c3\n";
    }
    gpu->CreatePixelShader(model3::Assemble(text + "add oC0, r0, r1").data(),
                           operations.ReleaseAndGetAddressOf());
  }

  ComPtr<IDirect3DQuery9> end_;
};

void Check(VkResult result) {
  if (result != VK_SUCCESS) std::abort();
}

// The same with the driver's own calls, as one would write it for it.
class Driver {
 public:
  static Driver& Get() {
    static Driver& driver = *new Driver;
    return driver;
  }

  struct Buffer {
    VkBuffer handle;
    uint8_t* data;
  };
  union Descriptor {
    VkDescriptorBufferInfo buffer;
    VkDescriptorImageInfo image;
  };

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

  void Begin() {
    Check(vkResetCommandPool(*vulkan, pool_, 0));
    sets_used_ = 0;
    BeginCommands();
  }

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

  void Bind(VkDeviceSize vertex_constants, VkBuffer buffer, UINT texture,
            VkDeviceSize pixel_constants) {
    const VkDescriptorSet set = sets_[sets_used_++];
    std::array<Descriptor, 4> data;
    data[0].buffer = {buffer, vertex_constants, kConstantsSize};
    data[1].image = {VK_NULL_HANDLE, textures_[texture], VK_IMAGE_LAYOUT_GENERAL};
    data[2].image = {sampler_, VK_NULL_HANDLE, VK_IMAGE_LAYOUT_UNDEFINED};
    data[3].buffer = {buffer, pixel_constants, kConstantsSize};
    vkUpdateDescriptorSetWithTemplate(*vulkan, set, set_template_, data.data());
    vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, layout_, 0, 1, &set, 0,
                            nullptr);
  }

  void Run() {
    Check(vkEndCommandBuffer(commands));
    Check(vulkan->Submit(commands, VK_NULL_HANDLE, VK_NULL_HANDLE, fence_));
    Check(vkWaitForFences(*vulkan, 1, &fence_, true, ~uint64_t{0}));
    Check(vkResetFences(*vulkan, 1, &fence_));
  }

  std::unique_ptr<VulkanDevice> vulkan = VulkanDevice::Create(VulkanInstance::Get().devices()[0]);
  VkCommandBuffer commands;
  VkPipeline quads;
  VkPipeline operations;
  Buffer places;
  Buffer operands;

 private:
  Driver() {
    const VkCommandPoolCreateInfo pool_info{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO};
    Check(vkCreateCommandPool(*vulkan, &pool_info, nullptr, &pool_));
    const VkCommandBufferAllocateInfo commands_info{
        .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
        .commandPool = pool_,
        .commandBufferCount = 1,
    };
    Check(vkAllocateCommandBuffers(*vulkan, &commands_info, &commands));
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

    BeginCommands();
    target_view_ = CreateImage(kWidth, kHeight, VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
    for (UINT i = 0; i < kTextures; ++i) {
      textures_.push_back(CreateImage(kTextureSize, kTextureSize, VK_IMAGE_USAGE_SAMPLED_BIT));
    }
    Run();
    CreateLayouts();
    quads = CreatePipeline(Code(textured_ps));
    operations = CreatePipeline(Code(operations_ps));
    places = CreateBuffer(kDraws * kConstantsSize);
    std::memcpy(places.data, MakePlaces().data(), kDraws * kConstantsSize);
    operands = CreateBuffer(2 * kConstantsSize);
    std::memcpy(operands.data, MakeOperands().data(), 2 * kConstantsSize);
  }

  void BeginCommands() {
    const VkCommandBufferBeginInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
    Check(vkBeginCommandBuffer(commands, &info));
  }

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

  void CreateLayouts() {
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
      entries.push_back({i, 0, 1, kTypes[i], i * sizeof(Descriptor), 0});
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

  VkPipelineShaderStageCreateInfo CreateStage(VkShaderStageFlagBits stage,
                                              D3D12_SHADER_BYTECODE code, uint32_t first_binding) {
    const auto shader = platform::shader::Translate(
        {static_cast<const uint8_t*>(code.pShaderBytecode), code.BytecodeLength},
        {.first_binding = first_binding});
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
    const bool is_textured = pixel.pShaderBytecode == textured_ps;
    const VkPipelineShaderStageCreateInfo stages[] = {
        CreateStage(VK_SHADER_STAGE_VERTEX_BIT, Code(small_quad_vs), 0),
        CreateStage(VK_SHADER_STAGE_FRAGMENT_BIT, pixel, is_textured ? 1 : 3),
    };
    const VkPipelineVertexInputStateCreateInfo vertex_input{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
    const VkPipelineInputAssemblyStateCreateInfo assembly{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
        .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP,
    };
    const VkViewport viewport{0, kHeight, kWidth, -static_cast<float>(kHeight), 0, 1};
    const VkRect2D scissor{{0, 0}, {kWidth, kHeight}};
    const VkPipelineViewportStateCreateInfo view{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
        .viewportCount = 1,
        .pViewports = &viewport,
        .scissorCount = 1,
        .pScissors = &scissor,
    };
    const VkPipelineRasterizationStateCreateInfo raster{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
        .lineWidth = 1,
    };
    const VkPipelineMultisampleStateCreateInfo multisample{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
        .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT,
    };
    const VkPipelineColorBlendAttachmentState attachment{.colorWriteMask = 0xF};
    const VkPipelineColorBlendStateCreateInfo blend{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
        .attachmentCount = 1,
        .pAttachments = &attachment,
    };
    const VkFormat format = VK_FORMAT_R8G8B8A8_UNORM;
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
  size_t sets_used_ = 0;
};

void SmallDrawsOfTheDevice(benchmark::State& state) {
  Device& device = Device::Get();
  ID3D12GraphicsCommandList& list = *device.gpu.list;
  for (auto _ : state) {
    device.Begin();
    list.SetPipelineState(device.quads.Get());
    for (UINT i = 0; i < kDraws; ++i) {
      list.SetGraphicsRootConstantBufferView(
          0, device.places->GetGPUVirtualAddress() + i * kConstantsSize);
      list.SetGraphicsRootDescriptorTable(2, device.views.At(i % kTextures).gpu);
      list.DrawInstanced(4, 1, 0, 0);
    }
    device.gpu.Execute();
  }
}
BENCHMARK(SmallDrawsOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

// As the runtime's translated shaders take their texture and sampler: from tables that each draw
// sets, or by indices in constants that each draw sets.
void TranslatedSmallDraws(benchmark::State& state, bool is_bindless) {
  Device& device = Device::Get();
  TestDevice& gpu = device.gpu;
  if (is_bindless && gpu.Options().ResourceBindingTier < D3D12_RESOURCE_BINDING_TIER_2) {
    return state.SkipWithError("the driver has no arrays of descriptors");
  }
  const UINT count = is_bindless ? 0xFFFFFFFF : 1;
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, count},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, count}};
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV, .Descriptor = {4}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {1, ranges}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
       .DescriptorTable = {1, ranges + 1}},
  };
  const auto root_signature = gpu.CreateRootSignature(parameters);
  const std::string text =
      std::string("dcl_input_ps v0.xy linear\ndcl_output o0.xyzw\ndcl_temps 1\n") +
      (is_bindless
           ? "dcl_constantbuffer cb4[1]\ndcl_resource t0[0:*] 2d float\ndcl_sampler s0[0:*]\n"
             "mov r0, cb4[0]\nsample_l o0, v0.xyxy, t0[r0.x], s0[r0.y], l(0.0)\nret"
           : "dcl_resource t0 2d float\ndcl_sampler s0\n"
             "sample_l o0, v0.xyxy, t0, s0, l(0.0)\nret");
  const auto pipeline = gpu.CreatePipeline(PlainPipeline(
      root_signature.Get(), Code(small_quad_vs), Code(shader_assembler::Assemble("ps", text))));
  const Descriptors samplers = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 1);
  std::vector<uint8_t> bytes(kTextures * kConstantsSize);
  for (UINT i = 0; i < kTextures; ++i) bytes[i * kConstantsSize] = static_cast<uint8_t>(i);
  const auto indices = gpu.CreateUpload(bytes);

  ID3D12GraphicsCommandList& list = *gpu.list;
  const auto draw_all = [&] {
    device.Begin();
    ID3D12DescriptorHeap* const heaps[] = {device.views.heap.Get(), samplers.heap.Get()};
    list.SetDescriptorHeaps(2, heaps);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.SetPipelineState(pipeline.Get());
    list.SetGraphicsRootDescriptorTable(2, device.views.At(0).gpu);
    list.SetGraphicsRootDescriptorTable(3, samplers.At(0).gpu);
    for (UINT i = 0; i < kDraws; ++i) {
      list.SetGraphicsRootConstantBufferView(
          0, device.places->GetGPUVirtualAddress() + i * kConstantsSize);
      if (is_bindless) {
        list.SetGraphicsRootConstantBufferView(
            1, indices->GetGPUVirtualAddress() + i % kTextures * kConstantsSize);
      } else {
        list.SetGraphicsRootDescriptorTable(2, device.views.At(i % kTextures).gpu);
      }
      list.DrawInstanced(4, 1, 0, 0);
    }
    gpu.Execute();
  };
  draw_all();  // the software driver compiles now
  for (auto _ : state) draw_all();
}
BENCHMARK_CAPTURE(TranslatedSmallDraws, Bound, false)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(TranslatedSmallDraws, Bindless, true)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Its processor time is that of the calls.
void SmallDrawsOfDirect3D9(benchmark::State& state) {
  Device9& device = Device9::Get();
  const std::vector<uint8_t> places = MakePlaces();
  device.gpu->SetPixelShader(device.textured.Get());
  for (auto _ : state) {
    for (UINT i = 0; i < kDraws; ++i) {
      device.gpu->SetVertexShaderConstantF(
          0, reinterpret_cast<const float*>(&places[i * kConstantsSize]), 1);
      device.gpu->SetTexture(0, device.textures[i % kTextures].Get());
      device.gpu->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    }
    device.Finish();
  }
}
BENCHMARK(SmallDrawsOfDirect3D9)->Unit(benchmark::kMillisecond)->UseRealTime();

void SmallDrawsOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  for (auto _ : state) {
    driver.Begin();
    driver.BeginRendering(driver.quads);
    for (UINT i = 0; i < kDraws; ++i) {
      driver.Bind(i * kConstantsSize, driver.places.handle, i % kTextures, 0);
      vkCmdDraw(driver.commands, 4, 1, 0, 0);
    }
    vkCmdEndRendering(driver.commands);
    driver.Run();
  }
}
BENCHMARK(SmallDrawsOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfTheDevice(benchmark::State& state) {
  Device& device = Device::Get();
  ID3D12GraphicsCommandList& list = *device.gpu.list;
  const UINT64 operands = device.operands->GetGPUVirtualAddress();
  for (auto _ : state) {
    device.Begin();
    list.SetPipelineState(device.operations.Get());
    list.SetGraphicsRootConstantBufferView(0, operands);
    list.SetGraphicsRootConstantBufferView(1, operands + kConstantsSize);
    list.DrawInstanced(4, 1, 0, 0);
    device.gpu.Execute();
  }
}
BENCHMARK(FullScreenPassOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfDirect3D9(benchmark::State& state) {
  Device9& device = Device9::Get();
  const std::vector<uint8_t> operands = MakeOperands();
  device.gpu->SetVertexShaderConstantF(0, reinterpret_cast<const float*>(operands.data()), 1);
  device.gpu->SetPixelShaderConstantF(0, reinterpret_cast<const float*>(&operands[kConstantsSize]),
                                      4);
  device.gpu->SetPixelShader(device.operations.Get());
  for (auto _ : state) {
    device.gpu->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    device.Finish();
  }
}
BENCHMARK(FullScreenPassOfDirect3D9)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  for (auto _ : state) {
    driver.Begin();
    driver.BeginRendering(driver.operations);
    driver.Bind(0, driver.operands.handle, 0, kConstantsSize);
    vkCmdDraw(driver.commands, 4, 1, 0, 0);
    vkCmdEndRendering(driver.commands);
    driver.Run();
  }
}
BENCHMARK(FullScreenPassOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

void CopiesOfTheDevice(benchmark::State& state) {
  TestDevice& gpu = Device::Get().gpu;
  const auto from = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kCopySize);
  const auto to = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kCopySize * kCopies);
  for (auto _ : state) {
    for (UINT i = 0; i < kCopies; ++i) {
      gpu.list->CopyBufferRegion(to.Get(), i * kCopySize, from.Get(), 0, kCopySize);
    }
    gpu.Execute();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kCopies * kCopySize));
}
BENCHMARK(CopiesOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

void CopiesOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  static const Driver::Buffer from = driver.CreateBuffer(kCopySize);
  static const Driver::Buffer to = driver.CreateBuffer(kCopySize * kCopies);
  for (auto _ : state) {
    driver.Begin();
    for (UINT i = 0; i < kCopies; ++i) {
      const VkBufferCopy region{0, i * kCopySize, kCopySize};
      vkCmdCopyBuffer(driver.commands, from.handle, to.handle, 1, &region);
    }
    driver.Run();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kCopies * kCopySize));
}
BENCHMARK(CopiesOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
