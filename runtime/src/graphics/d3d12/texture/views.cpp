// The views through which a draw's shaders read its textures.
//
// A view is unsigned or signed as a whole, where the guest chooses for each component: shaders read
// both and pick. A texture's views are made once, and then only copied or named by their index.

#include <algorithm>
#include <bit>

#include "descriptors.h"
#include "texture.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/pipeline/texture/flags.h"
#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

using xenos::DataDimension;

constexpr bool IsFlat(DataDimension dimension) {
  return dimension == DataDimension::k1D || dimension == DataDimension::k2D;
}

}  // namespace

// Null when no component is read from such a view.
D3D12Texture* D3D12TextureCache::TextureFor(const TextureBinding& binding, bool is_signed) const {
  if (!(is_signed ? binding.signs.any_signed() : binding.signs.any_not_signed())) return nullptr;
  const bool is_separate = is_signed && HasSeparateSignedFormat(binding.key);
  return static_cast<D3D12Texture*>(is_separate ? binding.texture_signed : binding.texture);
}

void D3D12TextureCache::OnBindingsChanged(uint32_t changed_mask) {
  for (uint32_t left = changed_mask; left; left &= left - 1) {
    const uint32_t fetch_constant = std::countr_zero(left);
    const TextureBinding& changed = binding(fetch_constant);
    const auto find = [&](bool is_signed) {
      return FindOrCreateTextureDescriptor(changed, changed.key.dimension, is_signed);
    };
    d3d12_bindings_[fetch_constant] = {find(false), find(true)};
  }
}

std::optional<uint32_t> D3D12TextureCache::FindOrCreateTextureDescriptor(
    const TextureBinding& binding, DataDimension dimension, bool is_signed) {
  D3D12Texture* texture = TextureFor(binding, is_signed);
  if (!texture) return std::nullopt;
  const D3D12Texture::DescriptorKey key{is_signed, binding.host_swizzle, dimension};
  if (const std::optional<uint32_t> known = texture->FindDescriptor(key)) return known;

  const DXGI_FORMAT format =
      is_signed ? texture->format().signed_view : texture->format().unsigned_view;
  if (format == DXGI_FORMAT_UNKNOWN) {
    MarkUnsupported(texture->key(), is_signed ? kSignedView : kUnsignedView);
    return std::nullopt;
  }
  const D3D12Texture* viewed =
      IsFlat(dimension) && texture->key().is_3d() ? GetOrCreate3DAs2DWrapper(*texture) : texture;
  if (!viewed) return std::nullopt;
  const std::optional<uint32_t> index = descriptors_->AllocateDescriptor();
  if (!index) return std::nullopt;
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc =
      TextureViewDesc(format, dimension, binding.host_swizzle, viewed->key().mip_max_level + 1,
                      viewed->key().depth_or_layers());
  provider_.GetDevice()->CreateShaderResourceView(viewed->resource(), &desc,
                                                  descriptors_->GetDescriptorCpuHandle(*index));
  texture->AddDescriptor(key, *index);
  return index;
}

std::optional<uint32_t> D3D12TextureCache::FindDescriptor(
    const DxbcShader::TextureBinding& shader_binding) {
  const TextureBinding& bound = binding(shader_binding.fetch_constant);
  const DataDimension wanted = shader_binding.dimension;
  if (IsFlat(wanted) && bound.key.is_3d()) {
    // The wrapper is kept up to date only while this flag is set.
    if (!FLAGS(gpu_3d_to_2d_texture)) return std::nullopt;
    return FindOrCreateTextureDescriptor(bound, DataDimension::k2D, shader_binding.is_signed);
  }
  if (IsFlat(wanted) ? !IsFlat(bound.key.dimension) : wanted != bound.key.dimension) {
    return std::nullopt;
  }
  const D3D12TextureBinding& views = d3d12_bindings_[shader_binding.fetch_constant];
  return shader_binding.is_signed ? views.signed_index : views.unsigned_index;
}

void D3D12TextureCache::WriteTextureSrvDescriptor(const DxbcShader::TextureBinding& shader_binding,
                                                  D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  const std::optional<uint32_t> index = FindDescriptor(shader_binding);
  util::CopyView(provider_.GetDevice(), handle,
                 index ? descriptors_->GetDescriptorCpuHandle(*index)
                       : descriptors_->GetNullView(shader_binding.dimension));
}

uint32_t D3D12TextureCache::GetBindingBindlessSrvIndex(
    const DxbcShader::TextureBinding& shader_binding) {
  return FindDescriptor(shader_binding)
      .value_or(TextureDescriptors::GetBindlessNullIndex(shader_binding.dimension));
}

// What a fetch constant's descriptor depends on. The texture's key is a part of it: a resolve can
// turn the same fetch constant into another texture, the scaled one.
D3D12TextureCache::TextureSrvKey D3D12TextureCache::SrvKeyOf(uint32_t fetch_constant) const {
  const TextureBinding& bound = binding(fetch_constant);
  TextureSrvKey key{bound.key, bound.host_swizzle, bound.signs};
  key.key.scaled_resolve = bound.is_resolution_scaled();
  return key;
}

bool D3D12TextureCache::TextureSrvKeysMatch(
    std::span<const DxbcShader::TextureBinding> shader_bindings, const TextureSrvKey* keys) const {
  return std::ranges::all_of(shader_bindings, [&](const DxbcShader::TextureBinding& each) {
    return SrvKeyOf(each.fetch_constant) == *keys++;
  });
}

void D3D12TextureCache::StoreTextureSrvKeys(
    std::span<const DxbcShader::TextureBinding> shader_bindings, TextureSrvKey* keys) const {
  for (const DxbcShader::TextureBinding& each : shader_bindings) {
    *keys++ = SrvKeyOf(each.fetch_constant);
  }
}

}  // namespace zub::graphics::d3d12
