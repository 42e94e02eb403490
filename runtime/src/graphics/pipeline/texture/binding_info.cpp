// What a fetch constant says of its texture.

#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/pipeline/texture/cache.h"

namespace zub::graphics {
namespace {

using xenos::TextureFetchConstant;
using xenos::TextureFormat;

// Compared with the real width, not the stored width minus one, so 8192 itself still passes.
constexpr uint32_t kLargest1DWidth = 8192;

// Several formats differ from another only in how exactly the guest filters them.
constexpr TextureFormat BaseFormatOf(TextureFormat format) {
  using enum TextureFormat;
  // The key is made from the base format, so fetch constants that differ only in such a variant
  // share one texture.
  switch (format) {
    case k_16_EXPAND:
      return k_16_FLOAT;
    case k_16_16_EXPAND:
      return k_16_16_FLOAT;
    case k_16_16_16_16_EXPAND:
      return k_16_16_16_16_FLOAT;
    case k_8_8_8_8_AS_16_16_16_16:
    case k_8_8_8_8_GAMMA_EDRAM:
      return k_8_8_8_8;
    case k_DXT1_AS_16_16_16_16:
      return k_DXT1;
    case k_DXT2_3_AS_16_16_16_16:
      return k_DXT2_3;
    case k_DXT4_5_AS_16_16_16_16:
      return k_DXT4_5;
    case k_2_10_10_10_AS_16_16_16_16:
      return k_2_10_10_10;
    case k_10_11_11_AS_16_16_16_16:
      return k_10_11_11;
    case k_11_11_10_AS_16_16_16_16:
      return k_11_11_10;
    default:
      return format;
  }
}

// The flag excuses only the type kInvalidTexture. A constant of any other wrong type is refused
// whatever the flag says.
bool CheckType(const TextureFetchConstant& fetch) {
  if (fetch.type == xenos::FetchConstantType::kTexture) return true;
  const auto words = fetch.words();
  if (fetch.type != xenos::FetchConstantType::kInvalidTexture) {
    ZUB_WARN(Gpu, "Texture fetch constant ({:08X}) is completely invalid!", fmt::join(words, " "));
    return false;
  }
  if (FLAGS(gpu_allow_invalid_fetch_constants)) return true;
  ZUB_WARN(Gpu,
           "Texture fetch constant ({:08X}) has \"invalid\" type! This is incorrect behavior, but "
           "you can try bypassing this by launching Yarvik with "
           "--gpu_allow_invalid_fetch_constants=true.",
           fmt::join(words, " "));
  return false;
}

// Each condition logs on its own before the common result, so one call can report all three. Any
// of them makes the caller return an empty binding.
bool Check1D(const TextureFetchConstant& fetch, uint32_t width) {
  if (width > kLargest1DWidth) {
    ZUB_ERROR(Gpu, "1D texture is too wide ({}) - ignoring! Report the game to Yarvik developers",
              width);
  }
  if (fetch.tiled) {
    ZUB_ERROR(Gpu,
              "1D texture has tiling enabled in the fetch constant, but this appears to be "
              "completely wrong - ignoring! Report the game to Yarvik developers");
  }
  if (fetch.packed_mips) {
    ZUB_ERROR(Gpu,
              "1D texture has packed mips enabled in the fetch constant, but this appears to be "
              "completely wrong - ignoring! Report the game to Yarvik developers");
  }
  return width <= kLargest1DWidth && !fetch.tiled && !fetch.packed_mips;
}

// The first textures of the process, for comparing a run with another.
void Report(const TextureKey& key) {
  static OncePerKey once(300);
  const auto format = static_cast<uint32_t>(key.format);
  const uint64_t pages = uint64_t{key.mip_page} << 20 | uint64_t{key.base_page} << 40;
  // Format, width and both pages are packed into one number. The height is not part of it, so
  // textures that differ only there are reported once. Fields that overlap can cost no more than a
  // log line.
  const uint64_t signature = format | (uint64_t{key.width_minus_1} << 8 ^ pages);
  if (!once.Take(signature)) return;
  ZUB_INFO(Gpu, "REFTEX base={:08X} mip={:08X} {}x{} fmt={} tiled={} packed={} mip_max={}",
           key.base_address(), key.mip_address(), key.width(), key.height(), format,
           uint32_t{key.tiled}, uint32_t{key.packed_mips}, uint32_t{key.mip_max_level});
}

}  // namespace

TextureCache::BindingInfo TextureCache::BindingInfoFromFetchConstant(
    const TextureFetchConstant& fetch) {
  if (!CheckType(fetch)) return {};
  const texture_layout::TextureSize size = texture_layout::GetTextureSizeFromFetchConstant(fetch);
  // One address is enough, as a texture may have only its base or only its mips. With neither
  // there is nothing to load.
  if (!size.base_page && !size.mip_page) return {};
  // Sizes are kept minus one, so 8191 here is checked as 8192.
  if (fetch.dimension == xenos::DataDimension::k1D && !Check1D(fetch, size.width_minus_1 + 1)) {
    return {};
  }
  // Sizes and pages come from the computed size and not straight from the constant. Whether the
  // texture is scaled or the signed one of a pair is not known yet; the cache sets those fields
  // later.
  const TextureKey key{
      .base_page = size.base_page,
      .dimension = fetch.dimension,
      .width_minus_1 = size.width_minus_1,
      .height_minus_1 = size.height_minus_1,
      .tiled = fetch.tiled,
      .packed_mips = fetch.packed_mips,
      .mip_page = size.mip_page,
      .depth_or_layers_minus_1 = size.depth_minus_1,
      .pitch_div_32 = fetch.pitch_div_32,
      .mip_max_level = size.mip_max_level,
      .format = BaseFormatOf(fetch.format),
      .endian = fetch.endian,
      .is_valid = true,
  };
  Report(key);
  // The signs travel beside the key and not in it. A change of sign alone thus keeps the key, and
  // UpdateBinding has to compare the signs itself.
  return {key, {texture_layout::ComputeSwizzledSigns(fetch)}};
}

}  // namespace zub::graphics
