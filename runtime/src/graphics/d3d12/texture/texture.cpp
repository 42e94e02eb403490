/*
 * Moves a host texture between resource states, looks up the views made for it and describes new
 * ones. Each view is kept as a key with the index of its descriptor. The destructor hands those
 * indices back, so the descriptors object has to outlive the textures that refer to it.
 */
#include "texture.h"

#include "descriptors.h"

namespace zub::graphics::d3d12 {

D3D12Texture::~D3D12Texture() {
  for (const auto& [key, index] : views_) descriptors_.ReleaseDescriptor(index);
}

void D3D12Texture::UseAs(D3D12_RESOURCE_STATES state, CommandRecorder& recorder) {
  MarkAsUsed();
  resource_.UseAs(state, recorder);
}

std::optional<uint32_t> D3D12Texture::FindDescriptor(const DescriptorKey& wanted) const {
  for (const auto& [key, index] : views_) {
    if (key == wanted) return index;
  }
  return std::nullopt;
}

D3D12_SHADER_RESOURCE_VIEW_DESC TextureViewDesc(DXGI_FORMAT format, xenos::DataDimension dimension,
                                                uint32_t host_swizzle, uint32_t levels,
                                                uint32_t layers) {
  D3D12_SHADER_RESOURCE_VIEW_DESC desc{.Format = format,
                                       .Shader4ComponentMapping = ComponentMappingOf(host_swizzle)};
  switch (dimension) {
    case xenos::DataDimension::k3D:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
      // 3D and cube views have no layer count, so `layers` matters only to the arrays below. The
      // members left at zero make the view start at the first level.
      desc.Texture3D = {.MipLevels = levels};
      break;
    case xenos::DataDimension::kCube:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
      desc.TextureCube = {.MipLevels = levels};
      break;
    default:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
      desc.Texture2DArray = {.MipLevels = levels, .ArraySize = layers};
      break;
  }
  return desc;
}

}  // namespace zub::graphics::d3d12
