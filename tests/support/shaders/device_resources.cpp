/*
 * Builds in Direct3D 12 what the shader executor's Resources hold, so that a program can read the
 * same data on the device. The constructor goes through the program's declarations and gives each
 * one, samplers aside, a descriptor range and a view at the same place in the table. Textures and
 * typed buffers go through CreateView, which rearranges texels where the device wants another
 * order. The root signature comes last, when the ranges are complete, and `contents` keeps the
 * resources alive, which views do not.
 */
#include "device_resources.h"

#include <algorithm>

namespace {

using namespace test_device;
using platform::shader::RegisterClass;
using platform::shader::ResourceDeclaration;
using platform::shader::ViewDimension;
using shader_executor::Vector;

// The default stands for textures and read-only buffers; the constructor skips samplers before it
// asks.
constexpr D3D12_DESCRIPTOR_RANGE_TYPE RangeTypeOf(RegisterClass registers) {
  switch (registers) {
    case RegisterClass::kConstantBuffer:
      return D3D12_DESCRIPTOR_RANGE_TYPE_CBV;
    case RegisterClass::kUnorderedAccess:
      return D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
    default:
      return D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
  }
}

D3D12_SHADER_RESOURCE_VIEW_DESC BufferView(DXGI_FORMAT format, size_t count,
                                           D3D12_BUFFER_SRV_FLAGS flags) {
  // The view starts at element 0. `count` is in elements of `format`, which for a raw view are
  // 32-bit words.
  return {
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = {.NumElements = static_cast<UINT>(count), .Flags = flags},
  };
}

// The executor has a texture's levels one after the other, the device its layers.
std::vector<Vector> LayerByLayer(const shader_executor::Texture& texture) {
  std::vector<Vector> texels;
  // With two layers of 4 by 4 texels and two levels, the source has 16 + 16 texels and then 4 + 4.
  // Layer 1 is gathered from offsets 16 and 32 + 4 = 36.
  for (uint32_t layer = 0; layer < texture.layers; ++layer) {
    size_t level_start = 0;
    for (uint32_t level = 0; level < texture.levels; ++level) {
      // A side stops at 1 while the other still shrinks: 4 by 1, 2 by 1, 1 by 1.
      const size_t size =
          std::max(texture.width >> level, 1u) * std::max(texture.height >> level, 1u);
      const auto first = texture.texels.begin() + level_start + layer * size;
      texels.insert(texels.end(), first, first + size);
      // Steps over this level in all layers.
      level_start += texture.layers * size;
    }
  }
  return texels;
}

}  // namespace

ComPtr<ID3D12Resource> CreateView(TestDevice& gpu, const shader_executor::Texture& texture,
                                  ViewDimension dimension,
                                  D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  if (dimension == ViewDimension::kBuffer) {
    // A buffer has neither levels nor layers, so its texels are uploaded in the order they have.
    const auto buffer = gpu.CreateUpload(Bytes(texture.texels));
    const auto desc = BufferView(DXGI_FORMAT_R32G32B32A32_UINT, texture.texels.size(),
                                 D3D12_BUFFER_SRV_FLAG_NONE);
    gpu->CreateShaderResourceView(buffer.Get(), &desc, destination);
    return buffer;
  }
  D3D12_RESOURCE_DESC desc =
      TextureDesc(DXGI_FORMAT_R32G32B32A32_FLOAT, texture.width, texture.height);
  // The same field is the depth of a 3D texture and the layer count of the others, six for a cube.
  desc.DepthOrArraySize = static_cast<UINT16>(texture.layers);
  desc.MipLevels = static_cast<UINT16>(texture.levels);
  if (dimension == ViewDimension::k3D) desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  const auto resource = gpu.CreateTexture(desc, Bytes(LayerByLayer(texture)));
  const D3D12_SHADER_RESOURCE_VIEW_DESC cube{
      .Format = desc.Format,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .TextureCube = {.MipLevels = desc.MipLevels},
  };
  const D3D12_SHADER_RESOURCE_VIEW_DESC array{
      .Format = desc.Format,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2DArray = {.MipLevels = desc.MipLevels, .ArraySize = texture.layers},
  };
  // Without a description the device derives the view from the resource. That cannot tell a cube
  // from six layers, nor a one-layer array from a plain texture, so these two are spelled out.
  const auto* view = dimension == ViewDimension::kCube      ? &cube
                     : dimension == ViewDimension::k2DArray ? &array
                                                            : nullptr;
  gpu->CreateShaderResourceView(resource.Get(), view, destination);
  return resource;
}

// The heap has room for 16 views, which limits how many registers a program can declare besides
// samplers.
DeviceResources::DeviceResources(TestDevice& gpu, const platform::shader::Program& program,
                                 const shader_executor::Resources& resources)
    : views(gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 16)) {
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
  for (const ResourceDeclaration& declaration : program.resources) {
    // Samplers cannot share a table with other views; the root signature has a static one instead.
    if (declaration.registers == RegisterClass::kSampler) continue;
    const uint32_t number = declaration.first_register;
    // The range's offset is read from `views.used` before Next hands out that slot, so these two
    // steps keep their order.
    ranges.push_back({RangeTypeOf(declaration.registers), 1, number, 0, views.used});
    const D3D12_CPU_DESCRIPTOR_HANDLE view = views.Next().cpu;
    if (declaration.registers == RegisterClass::kConstantBuffer) {
      // Throws when the test has given nothing for a declared register, as do the other lookups by
      // number.
      const std::vector<Vector>& rows = resources.constants.at(number);
      contents.push_back(gpu.CreateUpload(Bytes(rows)));
      // Direct3D 12 takes constant buffer views only in multiples of 256 bytes, and the rows are
      // passed on without padding.
      const D3D12_CONSTANT_BUFFER_VIEW_DESC desc{contents.back()->GetGPUVirtualAddress(),
                                                 static_cast<UINT>(Bytes(rows).size())};
      gpu->CreateConstantBufferView(&desc, view);
    } else if (declaration.registers == RegisterClass::kUnorderedAccess) {
      // Only the size of the executor's output is used; its words are not copied to the device.
      const size_t words = resources.raw_outputs.at(number).size();
      raw_output = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, words * sizeof(uint32_t),
                                    D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
      // Added here as well, so that `contents` keeps the order of the declarations.
      contents.push_back(raw_output);
      const D3D12_UNORDERED_ACCESS_VIEW_DESC desc{
          .Format = DXGI_FORMAT_R32_TYPELESS,
          .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
          .Buffer = {.NumElements = static_cast<UINT>(words), .Flags = D3D12_BUFFER_UAV_FLAG_RAW},
      };
      gpu->CreateUnorderedAccessView(raw_output.Get(), nullptr, &desc, view);
    } else if (declaration.raw) {
      const std::vector<uint32_t>& words = resources.raw_views.at(number);
      contents.push_back(gpu.CreateUpload(Bytes(words)));
      const auto desc =
          BufferView(DXGI_FORMAT_R32_TYPELESS, words.size(), D3D12_BUFFER_SRV_FLAG_RAW);
      gpu->CreateShaderResourceView(contents.back().Get(), &desc, view);
    } else {
      contents.push_back(
          CreateView(gpu, resources.textures.at(number), declaration.dimension, view));
    }
  }
  // Points into `ranges`, which therefore may not grow any more and has to live until the root
  // signature is made.
  const D3D12_ROOT_PARAMETER table{
      .ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
      .DescriptorTable = {static_cast<UINT>(ranges.size()), ranges.data()}};
  // Serves sampler register 0, the default. MaxLOD has to be set, since 0 would hold all sampling
  // at the largest level.
  const D3D12_STATIC_SAMPLER_DESC sampler{
      .Filter = D3D12_FILTER_MIN_MAG_MIP_POINT,
      .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .MaxLOD = 16,
  };
  // A table without ranges is not valid, so a program without resources gets no parameter at all.
  root_signature = gpu.CreateRootSignature({&table, ranges.empty() ? 0u : 1u}, {&sampler, 1});
}
