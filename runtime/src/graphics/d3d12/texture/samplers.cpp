// Samplers. All that a fetch constant and a shader say of one fits into a word, by which the
// command processor finds those that it has made before.

#include <algorithm>
#include <array>
#include <bit>

#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/pipeline/texture/anisotropy.h"
#include "zub/graphics/register_file.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {
namespace {

using xenos::AnisoFilter;
using xenos::ClampMode;
using xenos::TextureFilter;

// The fields add up to exactly 32 bits, 22 used and 10 spare, as std::bit_cast to and from the key
// needs equal sizes. The spare bits are a named field so that the initializer zeroes them; as
// padding they could differ between equal samplers, which would then get different keys.
struct SamplerFields {
  ClampMode clamp_x : 3;
  ClampMode clamp_y : 3;
  ClampMode clamp_z : 3;
  xenos::BorderColor border_color : 2;
  uint32_t mag_linear : 1;
  uint32_t min_linear : 1;
  uint32_t mip_linear : 1;
  AnisoFilter anisotropy : 3;
  uint32_t mip_min_level : 4;
  uint32_t mip_base_map : 1;  // only the first level is read
  uint32_t unused : 10;
};

// The host has the four that remain, and clamping to the border.
constexpr ClampMode NormalizeClampMode(ClampMode mode) {
  switch (mode) {
    case ClampMode::kClampToHalfway:
      return ClampMode::kClampToEdge;
    case ClampMode::kMirrorClampToHalfway:
    case ClampMode::kMirrorClampToBorder:
      return ClampMode::kMirrorClampToEdge;
    default:
      return mode;
  }
}

// Normalizes once more, so that raw modes work as well; after that only kMirrorClampToEdge is left
// for the default case.
constexpr D3D12_TEXTURE_ADDRESS_MODE AddressModeOf(ClampMode mode) {
  switch (NormalizeClampMode(mode)) {
    case ClampMode::kRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_WRAP;
    case ClampMode::kMirroredRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR;
    case ClampMode::kClampToEdge:
      return D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
    case ClampMode::kClampToBorder:
      return D3D12_TEXTURE_ADDRESS_MODE_BORDER;
    default:
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE;
  }
}

constexpr D3D12_FILTER FilterOf(const SamplerFields& fields) {
  if (fields.anisotropy != AnisoFilter::kDisabled) return D3D12_FILTER_ANISOTROPIC;
  // D3D12_FILTER has the minification filter from bit 4, the magnification filter from bit 2 and
  // the mip filter from bit 0: linear min and mag with point mips give 0x10 | 0x04 = 0x14,
  // D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT.
  return fields.min_linear << 4 | fields.mag_linear << 2 | fields.mip_linear;
}

// By xenos::BorderColor.
constexpr float kBorderColors[][4] = {
    {0, 0, 0, 0}, {1, 1, 1, 1}, {0.5f, 0, 0.5f, 0}, {0, 0.5f, 0.5f, 0}};

template <class Filter>
Filter Choose(Filter of_shader, Filter of_fetch_constant) {
  return of_shader == Filter::kUseFetchConstant ? of_fetch_constant : of_shader;
}

}  // namespace

D3D12TextureCache::SamplerKey D3D12TextureCache::ComputeSamplerKey(
    const DxbcShader::SamplerBinding& shader_binding) const {
  const xenos::TextureFetchConstant fetch =
      registers().GetTextureFetchConstant(shader_binding.fetch_constant);
  const std::array<ClampMode, 3> clamps = texture_layout::GetNormalizedClampModes(fetch);
  const bool has_border = std::ranges::count(clamps, ClampMode::kClampToBorder) != 0;
  const texture_layout::TextureSize size = texture_layout::GetTextureSizeFromFetchConstant(fetch);

  // Each filter is decided by itself: what the shader leaves open comes from the fetch constant.
  // Levels 2 to 2 count as having no mips, levels 0 to 1 as having them.
  const GuestFiltering filtering = {
      .mag = Choose(shader_binding.mag_filter, fetch.mag_filter),
      .min = Choose(shader_binding.min_filter, fetch.min_filter),
      .mip = Choose(shader_binding.mip_filter, fetch.mip_filter),
      .anisotropy = Choose(shader_binding.aniso_filter, fetch.aniso_filter),
      .has_mips = size.mip_max_level > size.mip_min_level};
  const AnisoFilter anisotropy = ChooseAnisotropy(filtering);
  const bool is_anisotropic = anisotropy != AnisoFilter::kDisabled;

  // What cannot affect the result is brought to one value, so that samplers that act alike share a
  // key: the border color is dropped unless an axis clamps to the border, and anisotropy sets all
  // three linear bits, as FilterOf does not look at them then.
  return std::bit_cast<SamplerKey>(SamplerFields{
      .clamp_x = NormalizeClampMode(clamps[0]),
      .clamp_y = NormalizeClampMode(clamps[1]),
      .clamp_z = NormalizeClampMode(clamps[2]),
      .border_color = has_border ? fetch.border_color : xenos::BorderColor::kTransparentBlack,
      .mag_linear = is_anisotropic || filtering.mag == TextureFilter::kLinear,
      .min_linear = is_anisotropic || filtering.min == TextureFilter::kLinear,
      .mip_linear = is_anisotropic || filtering.mip == TextureFilter::kLinear,
      .anisotropy = std::min(anisotropy, AnisoFilter::kMax16To1),
      .mip_min_level = size.mip_min_level,
      .mip_base_map = filtering.mip == TextureFilter::kBaseMap,
  });
}

void D3D12TextureCache::WriteSamplerDescriptor(SamplerKey key,
                                               D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  const auto fields = std::bit_cast<SamplerFields>(key);
  // The field is a step number, not a ratio: 1 gives 1 << 0 = 1, 3 gives 4, and 5 gives 16, the
  // most that D3D12 takes. ComputeSamplerKey has already cut it off at kMax16To1.
  const auto anisotropy = static_cast<uint32_t>(fields.anisotropy);
  // MinLOD keeps sampling off the levels before the guest's first one. The range has no upper end
  // unless only the first level is read: with mip_min_level 2 it then ends at 2.25, or at 2 with
  // anisotropy.
  D3D12_SAMPLER_DESC desc{
      .Filter = FilterOf(fields),
      .AddressU = AddressModeOf(fields.clamp_x),
      .AddressV = AddressModeOf(fields.clamp_y),
      .AddressW = AddressModeOf(fields.clamp_z),
      .MaxAnisotropy = anisotropy ? 1u << (anisotropy - 1) : 1,
      .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
      .MinLOD = static_cast<float>(fields.mip_min_level),
      .MaxLOD = D3D12_FLOAT32_MAX,
  };
  // The level decides between the magnification and the minification filter: held at exactly 0, it
  // would always be the first.
  if (fields.mip_base_map) desc.MaxLOD = desc.MinLOD + (anisotropy ? 0 : 0.25f);
  std::ranges::copy(kBorderColors[static_cast<uint32_t>(fields.border_color)], desc.BorderColor);
  provider_.GetDevice()->CreateSampler(&desc, handle);
}

}  // namespace zub::graphics::d3d12
