/*
 * Lays out the scratch buffer for a load in two passes. AddLevel first walks the wanted levels,
 * joins those that the guest stores together into one picture, and lets that picture's footprint
 * grow around their boxes. Place then gives each picture its pitch, offset and layer size, one
 * behind the other. It has to wait for the first pass, since a later level of the tail can still
 * enlarge the picture.
 */
#include "load_plan.h"

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::graphics::d3d12 {
namespace {

using Part = TextureCache::Part;

// Where a level lies, in the host's texels, inside the picture with which the guest stores it.
D3D12_BOX BoxOf(const D3D12Texture& texture, uint32_t level, ResolutionScale scale) {
  const TextureKey& key = texture.key();
  const TextureFormatTraits& traits = GetTextureFormatTraits(key.format);
  texture_layout::PackedMipOffset offset;
  if (level >= texture.guest_layout().packed_level) {
    offset = *texture_layout::ComputePackedMipOffset3D(key.width(), key.height(), key.depth(),
                                                       key.format, level);
  }
  // A level never shrinks below one texel, and kept blocks are copied whole: a width of 20 at
  // level 3 is 2 texels, which becomes 4 with blocks of 4.
  const auto size_of = [&](uint32_t whole, uint32_t block) {
    const uint32_t size = std::max(whole >> level, 1u);
    return texture.format().keeps_blocks ? DivideRoundingUp(size, block) * block : size;
  };
  const uint32_t left = offset.x_blocks * traits.block_width * scale.x;
  const uint32_t top = offset.y_blocks * traits.block_height * scale.y;
  return {left,
          top,
          offset.z,
          left + size_of(key.width() * scale.x, traits.block_width),
          top + size_of(key.height() * scale.y, traits.block_height),
          offset.z + size_of(key.depth(), 1)};
}

}  // namespace

LoadPlan::LoadPlan(const D3D12Texture& texture, TextureCache::Parts parts,
                   const LoadShaderInfo& shader, ResolutionScale scale) {
  // The base alone gives levels 0 to 0, the mips alone 1 to mip_max_level. With neither part the
  // range is empty.
  const uint32_t first = parts.Has(Part::kBase) ? 0 : 1;
  const uint32_t last = parts.Has(Part::kMips) ? texture.key().mip_max_level : 0;
  for (uint32_t level = first; level <= last; ++level) AddLevel(texture, level, scale);
  for (uint32_t i = 0; i < stored_count_; ++i) Place(stored_[i], texture, shader);
}

// A texture that is all tail has two of them: the base lies in one, the mips in the other.
void LoadPlan::AddLevel(const D3D12Texture& texture, uint32_t number, ResolutionScale scale) {
  const texture_layout::GuestTextureLayout& layout = texture.guest_layout();
  const uint32_t record = std::min(number, layout.packed_level);
  const StoredLevel wanted =
      number == 0 ? StoredLevel{Part::kBase, &layout.base, 0}
                  : StoredLevel{Part::kMips, &layout.mips[record], layout.mip_offsets[record]};
  // Levels arrive in ascending order, so comparing with the last picture is enough. Assigning the
  // new one also zeroes its footprint, from which the maxima below start.
  if (!stored_count_ || stored_[stored_count_ - 1].guest != wanted.guest) {
    stored_[stored_count_++] = wanted;
  }
  const D3D12_BOX box = BoxOf(texture, number, scale);
  levels_[level_count_++] = {number, stored_count_ - 1, box};

  D3D12_SUBRESOURCE_FOOTPRINT& footprint = stored_[stored_count_ - 1].footprint.Footprint;
  footprint.Width = std::max(footprint.Width, box.right);
  footprint.Height = std::max(footprint.Height, box.bottom);
  footprint.Depth = std::max(footprint.Depth, box.back);
}

void LoadPlan::Place(StoredLevel& stored, const D3D12Texture& texture,
                     const LoadShaderInfo& shader) {
  const TextureFormatTraits& traits = GetTextureFormatTraits(texture.key().format);
  D3D12_SUBRESOURCE_FOOTPRINT& footprint = stored.footprint.Footprint;
  stored.columns = DivideRoundingUp(footprint.Width, traits.block_width);
  stored.rows = DivideRoundingUp(footprint.Height, traits.block_height);

  // A thread writes all its blocks, also those behind the row's end.
  const uint64_t row_size =
      RoundUp(stored.columns, shader.blocks_per_thread()) * shader.host_block_size;
  // Kept blocks take one host row per row of blocks, unpacked ones a row per texel row. For 10x8
  // texels of DXT1 unpacked to RGBA8, 3 columns round up to the 4 blocks of a thread, at 16 bytes
  // each: 64 bytes, a pitch of 256, and 8 rows make 2048 bytes.
  const uint64_t host_rows = texture.format().keeps_blocks ? stored.rows : footprint.Height;
  footprint.Format = texture.format().resource;
  footprint.RowPitch = static_cast<UINT>(RoundUp(row_size, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT));
  stored.footprint.Offset = size_;
  // The rounding keeps size_, and so the offset of each picture and layer, at the alignment that
  // D3D12 demands of placed footprints. host_rows is 64 bits wide so that the product is too.
  stored.layer_size = RoundUp(footprint.RowPitch * host_rows * footprint.Depth,
                              D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
  size_ += stored.layer_size * texture.guest_layout().layer_count;
}

}  // namespace zub::graphics::d3d12
