// Fetch constants of textures, from what a test cares about.
#pragma once

#include <cstdint>

#include "zub/core/bits.h"
#include "zub/graphics/pipeline/texture/key.h"

namespace zub::test {

// The addresses in `base` and `mips` are in bytes and should be multiples of 4096, because Fetch
// keeps only their page numbers.
struct GuestTexture {
  graphics::xenos::TextureFormat format = graphics::xenos::TextureFormat::k_8_8_8_8;
  uint32_t width = 32;
  uint32_t height = 32;
  uint32_t depth = 1;  // or layers
  graphics::xenos::DataDimension dimension = graphics::xenos::DataDimension::k2D;
  bool tiled = true;
  bool packed_mips = false;
  uint32_t levels = 1;
  graphics::xenos::Endian endian = graphics::xenos::Endian::kNone;
  uint32_t base = 0x01000000;
  uint32_t mips = 0x02000000;
  uint8_t signs = 0;  // two bits for each component
  uint32_t swizzle = graphics::MakeSwizzle(0, 1, 2, 3);

  // Sizes and the level count are stored less one, so none of them may be 0, which would wrap
  // around.
  graphics::xenos::TextureFetchConstant Fetch() const {
    using namespace graphics::xenos;
    // Component 0 has the lowest two bits: signs of 0x24 give 0, 1, 2 and 0 for x, y, z and w.
    const auto sign = [this](int component) { return TextureSign{signs >> 2 * component & 3u}; };
    TextureFetchConstant fetch{};
    fetch.type = FetchConstantType::kTexture;
    fetch.sign_x = sign(0);
    fetch.sign_y = sign(1);
    fetch.sign_z = sign(2);
    fetch.sign_w = sign(3);
    // A width of 33 gives 2, a pitch of 64 texels.
    fetch.pitch_div_32 = DivideRoundingUp(width, 32);
    fetch.tiled = tiled;
    fetch.format = format;
    fetch.endian = endian;
    // Only 2D textures with several layers count as stacked; a volume's depth does not.
    fetch.stacked = dimension == DataDimension::k2D && depth > 1;
    fetch.base_page = base >> 12;
    if (dimension == DataDimension::k1D) {
      fetch.size_1d = {width - 1};
    } else if (dimension == DataDimension::k3D) {
      fetch.size_3d = {width - 1, height - 1, depth - 1};
    } else {
      // Dimensions other than 1D and 3D end here, with their layers in the third field.
      fetch.size_2d = {width - 1, height - 1, depth - 1};
    }
    fetch.swizzle = swizzle;
    fetch.mip_max_level = levels - 1;
    fetch.dimension = dimension;
    fetch.packed_mips = packed_mips;
    fetch.mip_page = mips >> 12;
    return fetch;
  }
};

}  // namespace zub::test
