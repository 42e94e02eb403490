/*
 * Records the Vulkan transfer commands for three kinds of copy: a range of a buffer, a box of one
 * texture subresource, and a whole resource. Each overload first names the part of the destination
 * it will overwrite to Rendering::LeaveToCopy, then records into the same command buffer, since
 * Vulkan takes no copy commands inside a render pass. Images are copied in
 * VK_IMAGE_LAYOUT_GENERAL, so no layout changes are recorded here and images must already be in
 * that layout.
 */
#include "copies.h"

#include "resource.h"

namespace platform::graphics {

void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyBuffer& copy) {
  rendering.LeaveToCopy({copy.destination, copy.destination_offset, copy.size});
  const VkBufferCopy region{copy.source_offset, copy.destination_offset, copy.size};
  vkCmdCopyBuffer(commands, copy.source->buffer()->handle(), copy.destination->buffer()->handle(),
                  1, &region);
}

void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyTexture& copy) {
  const auto* from = static_cast<const Resource*>(copy.source.pResource);
  const auto* to = static_cast<const Resource*>(copy.destination.pResource);
  // The box's right, bottom and back edges are exclusive, so left 4 and right 12 give a width of
  // 8.
  const VkExtent3D extent{copy.box.right - copy.box.left, copy.box.bottom - copy.box.top,
                          copy.box.back - copy.box.front};
  const VkOffset3D from_offset{static_cast<int32_t>(copy.box.left),
                               static_cast<int32_t>(copy.box.top),
                               static_cast<int32_t>(copy.box.front)};
  // The flat subresource index is split into plane, level and layer, and one layer is copied at a
  // time.
  const auto layers = [](const Resource& texture, const D3D12_TEXTURE_COPY_LOCATION& location) {
    const Subresource place = SubresourceAt(texture.shape(), location.SubresourceIndex);
    return VkImageSubresourceLayers{texture.AspectOf(place.plane), place.level, place.layer, 1};
  };
  if (to->image()) rendering.LeaveToCopy({to, copy.destination.SubresourceIndex, 1});
  if (from->image() && to->image()) {
    const VkImageCopy region{layers(*from, copy.source), from_offset, layers(*to, copy.destination),
                             copy.destination_offset, extent};
    vkCmdCopyImage(commands, from->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                   to->image()->handle(), VK_IMAGE_LAYOUT_GENERAL, 1, &region);
    return;
  }

  // One side is a buffer, whose rows and slices are as far apart as its footprint says.
  const bool is_upload = to->image() != nullptr;
  const Resource& texture = is_upload ? *to : *from;
  const Resource& buffer = is_upload ? *from : *to;
  const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& placed =
      (is_upload ? copy.source : copy.destination).PlacedFootprint;
  const VkOffset3D in_buffer = is_upload ? from_offset : copy.destination_offset;
  // The format must be one that FindFormat knows, because its result is dereferenced at once.
  const Format& format = *FindFormat(placed.Footprint.Format);
  const uint64_t rows = format.RowsFor(placed.Footprint.Height);
  // Rows are counted in blocks, not texels. With blocks 4 high and 16 rows to a slice, z 1 and y 8
  // start at row 1 * 16 + 8 / 4 = 18.
  const uint64_t row = in_buffer.z * rows + in_buffer.y / format.block_height();
  // A readback announces the whole footprint from its offset on, even if the box fills only a part
  // of it.
  if (!is_upload) {
    rendering.LeaveToCopy(
        {to, placed.Offset, rows * placed.Footprint.Depth * placed.Footprint.RowPitch});
  }
  // Vulkan wants the row length and image height in texels. A pitch of 256 bytes with blocks of 8
  // bytes and 4 texels gives 256 / 8 * 4 = 128.
  const VkBufferImageCopy region{
      .bufferOffset =
          placed.Offset + row * placed.Footprint.RowPitch +
          uint64_t{static_cast<uint32_t>(in_buffer.x)} / format.block_width * format.block_bytes,
      .bufferRowLength = placed.Footprint.RowPitch / format.block_bytes * format.block_width,
      .bufferImageHeight = static_cast<uint32_t>(rows * format.block_height()),
      .imageSubresource = layers(texture, is_upload ? copy.destination : copy.source),
      .imageOffset = is_upload ? copy.destination_offset : from_offset,
      .imageExtent = extent,
  };
  if (is_upload) {
    vkCmdCopyBufferToImage(commands, buffer.buffer()->handle(), texture.image()->handle(),
                           VK_IMAGE_LAYOUT_GENERAL, 1, &region);
  } else {
    vkCmdCopyImageToBuffer(commands, texture.image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                           buffer.buffer()->handle(), 1, &region);
  }
}

void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyResource& copy) {
  // Offset 0 with the largest size stands for all of a buffer, and for all subresources of a
  // texture.
  rendering.LeaveToCopy({copy.destination, 0, ~uint64_t{0}});
  if (copy.source->buffer()) {
    const VkBufferCopy region{0, 0, copy.source->buffer()->size()};
    vkCmdCopyBuffer(commands, copy.source->buffer()->handle(), copy.destination->buffer()->handle(),
                    1, &region);
    return;
  }
  // The source's shape describes both sides, so the destination needs the same levels, layers and
  // aspects.
  const ResourceShape& shape = copy.source->shape();
  std::vector<VkImageCopy> regions;
  for (uint32_t level = 0; level < shape.desc.MipLevels; ++level) {
    const VkImageSubresourceLayers layers{copy.source->aspects(), level, 0, shape.layers()};
    regions.push_back({layers, {}, layers, {}, shape.Extent(level)});
  }
  vkCmdCopyImage(commands, copy.source->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                 copy.destination->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                 static_cast<uint32_t>(regions.size()), regions.data());
}

}  // namespace platform::graphics
