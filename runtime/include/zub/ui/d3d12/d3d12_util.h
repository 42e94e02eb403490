// The descriptions that every user of Direct3D 12 fills in, and what is made from them.
//
// What makes an object answers null on failure and, unless told otherwise here, logs nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>
#include <string_view>
#include <vector>

#include "platform/d3d12.h"
#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/paint_flow.h"

namespace zub::ui::d3d12::util {

// Resources

constexpr D3D12_RESOURCE_DESC BufferDesc(uint64_t size,
                                         D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
          .Width = size,
          .Height = 1,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .SampleDesc = {1, 0},
          .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
          .Flags = flags};
}

constexpr D3D12_RESOURCE_DESC Texture2DDesc(DXGI_FORMAT format, uint32_t width, uint32_t height,
                                            D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
          .Width = width,
          .Height = height,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .Format = format,
          .SampleDesc = {1, 0},
          .Flags = flags};
}

ComPtr<ID3D12Resource> CreateCommittedResource(ID3D12Device* device, D3D12_HEAP_TYPE heap_type,
                                               D3D12_HEAP_FLAGS heap_flags,
                                               const D3D12_RESOURCE_DESC& desc,
                                               D3D12_RESOURCE_STATES initial_state,
                                               const D3D12_CLEAR_VALUE* clear_value = nullptr);
// A resource in the GPU's memory. What it holds at first is undefined.
ComPtr<ID3D12Resource> CreateGpuResource(const D3D12Provider& provider,
                                         const D3D12_RESOURCE_DESC& desc,
                                         D3D12_RESOURCE_STATES initial_state);
ComPtr<ID3D12Resource> CreateUploadBuffer(const D3D12Provider& provider, uint64_t size);
ComPtr<ID3D12Resource> CreateReadbackBuffer(const D3D12Provider& provider, uint64_t size);
// Map the whole of an upload buffer, and of a readback buffer. It may stay mapped until it is
// released.
uint8_t* MapForWriting(ID3D12Resource* buffer);
const uint8_t* MapForReading(ID3D12Resource* buffer);

// A buffer that shaders can write, with addresses and no memory; memory for it; and the step that
// joins them on the queue. Sizes and offsets are whole tiles.
ComPtr<ID3D12Resource> CreateReservedBuffer(const D3D12Provider& provider, uint64_t size,
                                            D3D12_RESOURCE_STATES initial_state);
ComPtr<ID3D12Heap> CreateTileHeap(const D3D12Provider& provider, uint64_t size);
void MapTileHeap(const D3D12Provider& provider, ID3D12Resource* buffer, uint64_t offset,
                 ID3D12Heap* heap, uint64_t size);

PixelSize SizeOf(ID3D12Resource& texture);

// How a buffer holds a texture's first subresource.
struct CopyLayout {
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint;
  UINT rows;
  UINT64 row_size;
  UINT64 size;
};
CopyLayout CopyLayoutOf(ID3D12Device* device, ID3D12Resource& texture, uint64_t offset = 0);

void SetObjectName(ID3D12Object& object, std::string_view name);

constexpr D3D12_RESOURCE_BARRIER TransitionBarrier(ID3D12Resource* resource,
                                                   D3D12_RESOURCE_STATES before,
                                                   D3D12_RESOURCE_STATES after) {
  return {.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
          .Transition = {resource, D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES, before, after}};
}

inline void Transition(ID3D12GraphicsCommandList& list, ID3D12Resource* resource,
                       D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
  const D3D12_RESOURCE_BARRIER barrier = TransitionBarrier(resource, before, after);
  list.ResourceBarrier(1, &barrier);
}

constexpr D3D12_TEXTURE_COPY_LOCATION SubresourceLocation(ID3D12Resource* texture,
                                                          uint32_t subresource) {
  return {.pResource = texture,
          .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
          .SubresourceIndex = subresource};
}

constexpr D3D12_TEXTURE_COPY_LOCATION FootprintLocation(
    ID3D12Resource* buffer, const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& footprint) {
  return {.pResource = buffer,
          .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
          .PlacedFootprint = footprint};
}

// Root signatures and pipelines

// The parameter refers to `range`, which has to last as long.
constexpr D3D12_ROOT_PARAMETER TableParameter(
    const D3D12_DESCRIPTOR_RANGE* range,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
          .DescriptorTable = {1, range},
          .ShaderVisibility = visibility};
}

constexpr D3D12_ROOT_PARAMETER ConstantsParameter(
    uint32_t shader_register, uint32_t value_count,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
          .Constants = {shader_register, 0, value_count},
          .ShaderVisibility = visibility};
}

// A root signature's parameter: root constants, or a table of one view.
struct RootParameter {
  static constexpr RootParameter Constants(uint32_t slot, uint32_t count) {
    return {D3D12_DESCRIPTOR_RANGE_TYPE_CBV, slot, count};
  }
  static constexpr RootParameter Srv(uint32_t slot) {
    return {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, slot, 1};
  }
  static constexpr RootParameter Uav(uint32_t slot) {
    return {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, slot, 1};
  }

  D3D12_DESCRIPTOR_RANGE_TYPE type;
  uint32_t slot;
  uint32_t count;
};

constexpr D3D12_STATIC_SAMPLER_DESC LinearClampSampler(D3D12_SHADER_VISIBILITY visibility) {
  return {.Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
          .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .MaxAnisotropy = 1,
          .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
          .BorderColor = D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK,
          .ShaderVisibility = visibility};
}

struct RootSignatureOptions {
  D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL;  // of every parameter
  D3D12_ROOT_SIGNATURE_FLAGS flags = D3D12_ROOT_SIGNATURE_FLAG_NONE;
  const D3D12_STATIC_SAMPLER_DESC* static_sampler = nullptr;
};

// These two log why a description cannot be serialised.
ComPtr<ID3D12RootSignature> MakeRootSignature(const D3D12Provider& provider,
                                              const std::vector<RootParameter>& parameters,
                                              const RootSignatureOptions& options = {});
ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& desc);

constexpr D3D12_SHADER_BYTECODE Bytecode(const auto& shader) {
  return {std::data(shader), std::span(shader).size_bytes()};
}

// Filled triangles, of one sample, without tests or blending. The caller adds the targets.
D3D12_GRAPHICS_PIPELINE_STATE_DESC PlainPipelineDesc(ID3D12RootSignature* root_signature,
                                                     std::span<const uint32_t> vertex_shader,
                                                     std::span<const uint32_t> pixel_shader);
ComPtr<ID3D12PipelineState> MakeGraphicsPipelineState(
    ID3D12Device* device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);
ComPtr<ID3D12PipelineState> MakeComputePipelineState(ID3D12Device* device, const void* shader,
                                                     size_t shader_size,
                                                     ID3D12RootSignature* root_signature);

// Descriptors

ComPtr<ID3D12DescriptorHeap> CreateDescriptorHeap(ID3D12Device* device,
                                                  D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t count,
                                                  D3D12_DESCRIPTOR_HEAP_FLAGS flags);

// Copies a view out of a heap that shaders do not see.
void CopyView(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE destination,
              D3D12_CPU_DESCRIPTOR_HANDLE view);

// Raw views have their sizes and offsets in bytes, in multiples of 4.
void WriteRawBufferSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* buffer, uint32_t size, uint64_t offset = 0);
void WriteRawBufferUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* buffer, uint32_t size, uint64_t offset = 0);

// The format of a typed view whose elements have 2^size_log2 bytes.
constexpr DXGI_FORMAT UintFormatOfSize(uint32_t size_log2) {
  constexpr DXGI_FORMAT kFormats[] = {DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R16_UINT,
                                      DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT,
                                      DXGI_FORMAT_R32G32B32A32_UINT};
  return size_log2 < std::size(kFormats) ? kFormats[size_log2] : DXGI_FORMAT_UNKNOWN;
}

void WriteTypedBufferSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                         ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                         uint64_t first_element = 0);
void WriteTypedBufferUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                         ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                         uint64_t first_element = 0);

// Views of a texture's first mip level. Without a texture, shaders read the values that the mapping
// forces, or 0.
void WriteTexture2DSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* texture, DXGI_FORMAT format,
                       uint32_t component_mapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING);
void WriteTexture2DUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* texture, DXGI_FORMAT format);

}  // namespace zub::ui::d3d12::util
