/*
 * Records copies of texels from plain memory into images, from an image into a render target, and
 * from a render target back to plain memory. Each function finishes its checks and allocations
 * before it records a command, so a refused call records nothing. Update and Stretch return with
 * their work merely recorded, while ReadBack flushes and waits because its result must be in
 * memory on return.
 */
#include "d3d9/transfers.h"

#include <cstring>

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

// Serves as source and as destination, so the copies here name no other layout and record no
// transitions themselves.
constexpr VkImageLayout kLayout = VK_IMAGE_LAYOUT_GENERAL;

constexpr bool AreEqual(VkExtent3D a, VkExtent3D b) {
  return a.width == b.width && a.height == b.height && a.depth == b.depth;
}

VkImageSubresourceLayers LayersOf(const Surface& surface) {
  return {VK_IMAGE_ASPECT_COLOR_BIT, surface.level(), 0, 1};
}

// Keeps two corners, not a corner and a size, because blits take them in this form.
struct Area {
  Area(const Surface& surface, const RECT* part) {
    const auto width = static_cast<int32_t>(surface.extent().width);
    const auto height = static_cast<int32_t>(surface.extent().height);
    const auto [left, top, right, bottom] = part ? *part : RECT{0, 0, width, height};
    start = {left, top, 0};
    end = {right, bottom, 1};
    // The strict comparisons also refuse empty and reversed rectangles. Only when this is true
    // does extent() make sense, since a negative difference would wrap to a huge unsigned size.
    is_inside =
        left >= 0 && top >= 0 && left < right && top < bottom && right <= width && bottom <= height;
  }

  VkExtent3D extent() const {
    return {static_cast<uint32_t>(end.x - start.x), static_cast<uint32_t>(end.y - start.y), 1};
  }

  VkOffset3D start;
  VkOffset3D end;
  bool is_inside;
};

}  // namespace

// The source may begin with larger levels.
HRESULT Update(Recorder& recorder, const Texture& source, Texture& target) {
  // Finds the source level that is as large as the target's first: for a 256x256 source and a
  // 64x64 target it is level 2. Without a match it ends at source.levels(), which leaves 0 levels
  // and is refused below.
  uint32_t first = 0;
  while (first < source.levels() && !AreEqual(source.layout(first).extent, target.shape().extent)) {
    ++first;
  }
  if (!source.is_in_memory() || target.is_in_memory() ||
      source.shape().type != target.shape().type || &source.format() != &target.format() ||
      source.levels() - first < target.levels()) {
    return Refuse("a texture is updated from one in system memory that has all its levels");
  }

  // The size stops at the last level that callers see. Automatic levels of the target have no
  // counterpart in the source.
  const LevelLayout& last = target.layout(target.levels() - 1);
  const size_t size = last.offset + last.face_bytes() * target.faces();
  const Upload upload = recorder.Allocate(size);
  if (!upload.buffer) return E_OUTOFMEMORY;
  // One copy is enough for all levels: type, format and extents match from here on, so both
  // textures have the same distances between levels.
  std::memcpy(upload.data, source.data(first), size);
  std::vector<VkBufferImageCopy> regions;
  for (uint32_t level = 0; level < target.levels(); ++level) {
    // The row length and image height are left at 0, which tells Vulkan that rows are packed
    // without gaps, as the layouts have them.
    regions.push_back({
        .bufferOffset = upload.offset + target.layout(level).offset,
        .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, level, 0, target.faces()},
        .imageExtent = target.layout(level).extent,
    });
  }
  vkCmdCopyBufferToImage(recorder.Transfer(), upload.buffer, target.Use().handle(), kLayout,
                         target.levels(), regions.data());
  target.MakeAutomaticLevels();
  return D3D_OK;
}

HRESULT Stretch(Recorder& recorder, const Surface& source, const RECT* source_rectangle,
                const Surface& target, const RECT* target_rectangle, D3DTEXTUREFILTERTYPE filter) {
  // Usages must be equal to the render target flag, not merely contain it. The filter may be none,
  // point or linear, whose values rise in this order.
  if (&source == &target || source.texture().is_in_memory() ||
      target.usage() != D3DUSAGE_RENDERTARGET ||
      &source.texture().format() != &target.texture().format() || filter > D3DTEXF_LINEAR) {
    return Refuse("a rectangle is stretched into another render target of the same format");
  }
  const Area from(source, source_rectangle);
  const Area to(target, target_rectangle);
  if (!from.is_inside || !to.is_inside) return Refuse("a stretched rectangle leaves its surface");

  const VkImage from_image = source.texture().Use().handle();
  const VkImage to_image = target.texture().Use().handle();
  // Equal sizes need no filter, so the texels are copied as they are. Other sizes are scaled by a
  // blit, where no filter counts as point.
  if (AreEqual(from.extent(), to.extent())) {
    const VkImageCopy region{LayersOf(source), from.start, LayersOf(target), to.start, to.extent()};
    vkCmdCopyImage(recorder.Transfer(), from_image, kLayout, to_image, kLayout, 1, &region);
  } else {
    const VkImageBlit region{
        LayersOf(source), {from.start, from.end}, LayersOf(target), {to.start, to.end}};
    vkCmdBlitImage(recorder.Transfer(), from_image, kLayout, to_image, kLayout, 1, &region,
                   filter == D3DTEXF_LINEAR ? VK_FILTER_LINEAR : VK_FILTER_NEAREST);
  }
  return D3D_OK;
}

HRESULT ReadBack(Recorder& recorder, const Surface& source, const Surface& target) {
  if (source.usage() != D3DUSAGE_RENDERTARGET || !target.texture().is_in_memory() ||
      &source.texture().format() != &target.texture().format() ||
      !AreEqual(source.extent(), target.extent())) {
    return Refuse("a render target is read into system memory of its size and format");
  }
  // Extents and formats are equal, so the target's size also fits the packed rows that the source
  // is copied to.
  const size_t size = target.texture().layout(target.level()).face_bytes();
  Used<graphics::Buffer> buffer{
      graphics::Buffer::Create(recorder.device().memory(), graphics::MemoryKind::kReadback, size)};
  if (!buffer.object) return E_OUTOFMEMORY;
  const VkBufferImageCopy region{.imageSubresource = LayersOf(source),
                                 .imageExtent = source.extent()};
  vkCmdCopyImageToBuffer(recorder.Transfer(), source.texture().Use().handle(), kLayout,
                         recorder.Use(buffer).handle(), 1, &region);
  // The buffer holds the texels only once the card has finished, so the copy to the target has to
  // come after the wait.
  if (!recorder.FlushAndWait()) return D3DERR_DEVICEREMOVED;
  std::memcpy(target.texture().data(target.level()), buffer->data(), size);
  return D3D_OK;
}

}  // namespace platform::d3d9
