// Guest texels for a host that has to be given them by the CPU.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "zub/graphics/texture_formats.h"

namespace zub::graphics::texture_layout {

// Writes four rows of four texels, of two bytes each.
void ConvertCtx1BlockToR8G8(xenos::Endian endian, void* destination, const void* block,
                            size_t destination_pitch);

// Makes a block of alphas into two: the alphas, and a block of black.
void ConvertDxt3aBlockToDxt3(xenos::Endian endian, void* destination, const void* block);

// Sizes and offsets are in blocks.
struct UntileCopyInfo {
  uint32_t offset_x;  // in the source
  uint32_t offset_y;
  uint32_t width;
  uint32_t height;
  uint32_t input_pitch;  // a multiple of 32
  uint32_t output_pitch;
  const TextureFormatTraits* input_traits;
  const TextureFormatTraits* output_traits;
  // Copies one block. `size` is that of the output's.
  std::function<void(void* destination, const void* source, size_t size)> copy_block;
};

void UntileCopy(void* destination, const void* source, const UntileCopyInfo& info);

}  // namespace zub::graphics::texture_layout
