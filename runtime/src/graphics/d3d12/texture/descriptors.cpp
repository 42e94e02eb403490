/*
 * Hands out indices for texture views and turns them into CPU handles. With bindless, the command
 * processor's heap supplies both. Otherwise an index is split into a page and a place in that
 * page, a page is added when the existing ones are used up, and released indices are taken again
 * first. The null views have a small heap of their own in both modes, from which CreateNullViews
 * also fills their places in the bindless heap.
 */
#include "descriptors.h"

#include "texture.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

using xenos::DataDimension;

constexpr uint32_t kPageSize = 65536;

// In the order of the null views, here and in the bindless heap.
constexpr DataDimension kNullDimensions[] = {DataDimension::k2D, DataDimension::k3D,
                                             DataDimension::kCube};

// Has to match the order of kNullDimensions, since GetNullView and GetBindlessNullIndex both add
// this number to their first view. What is neither 3D nor cube gets the 2D view.
constexpr uint32_t NullViewNumber(DataDimension dimension) {
  return dimension == DataDimension::k3D ? 1 : dimension == DataDimension::kCube ? 2 : 0;
}

}  // namespace

bool TextureDescriptors::CreateNullViews() {
  null_views_ = CreatePage(std::size(kNullDimensions));
  if (!null_views_.heap) {
    ZUB_ERROR(Gpu, "D3D12TextureCache: Failed to create the descriptor heap for null SRVs");
    return false;
  }
  for (const DataDimension dimension : kNullDimensions) {
    const auto desc = TextureViewDesc(DXGI_FORMAT_R8G8B8A8_UNORM, dimension, kSwizzleOfZeros, 1, 1);
    ID3D12Device* const device = command_processor_.provider().GetDevice();
    // D3D12 accepts a null resource when a description is given, which then supplies the dimension
    // and format.
    device->CreateShaderResourceView(nullptr, &desc, GetNullView(dimension));
    if (!is_bindless_) continue;
    util::CopyView(device, GetDescriptorCpuHandle(GetBindlessNullIndex(dimension)),
                   GetNullView(dimension));
  }
  return true;
}

D3D12_CPU_DESCRIPTOR_HANDLE TextureDescriptors::GetNullView(DataDimension dimension) const {
  return command_processor_.provider().OffsetViewDescriptor(null_views_.start,
                                                            NullViewNumber(dimension));
}

uint32_t TextureDescriptors::GetBindlessNullIndex(DataDimension dimension) {
  return static_cast<uint32_t>(SystemView::kNullTexture2DArray) + NullViewNumber(dimension);
}

std::optional<uint32_t> TextureDescriptors::AllocateDescriptor() {
  if (is_bindless_) {
    const uint32_t index = command_processor_.AllocateViewBindlessIndex();
    if (index != kNoBindlessIndex) return index;
    ZUB_ERROR(Gpu, "Failed to create a texture descriptor - no free bindless view descriptors");
    return std::nullopt;
  }
  if (!free_indices_.empty()) {
    const uint32_t index = free_indices_.back();
    free_indices_.pop_back();
    return index;
  }
  // True once the next index lies just behind the last page: with one page, 65535 / 65536 is 0 and
  // fits, 65536 / 65536 is 1 and needs a second. If that fails, next_index_ is unchanged, so a
  // later call tries again.
  if (next_index_ / kPageSize == pages_.size()) {
    Page page = CreatePage(kPageSize);
    if (!page.heap) {
      ZUB_ERROR(Gpu,
                "D3D12TextureCache: Failed to create a texture descriptor - couldn't create a "
                "descriptor cache heap");
      return std::nullopt;
    }
    pages_.push_back(std::move(page));
  }
  return next_index_++;
}

void TextureDescriptors::ReleaseDescriptor(uint32_t index) {
  if (is_bindless_) return command_processor_.FreeViewBindlessIndex(index);
  free_indices_.push_back(index);
}

D3D12_CPU_DESCRIPTOR_HANDLE TextureDescriptors::GetDescriptorCpuHandle(uint32_t index) const {
  if (is_bindless_) return command_processor_.GetBindlessViewHandles(index).cpu;
  // Index 65537, for example, is descriptor 1 of page 1.
  return command_processor_.provider().OffsetViewDescriptor(pages_[index / kPageSize].start,
                                                            index % kPageSize);
}

void TextureDescriptors::ReleasePages() {
  free_indices_.clear();
  // Has to restart together with the pages: AllocateDescriptor tests for equality, so an index
  // left at 70000 with no pages (1 against 0) would never get one made.
  next_index_ = 0;
  pages_.clear();
}

TextureDescriptors::Page TextureDescriptors::CreatePage(uint32_t size) const {
  const auto heap = util::CreateDescriptorHeap(command_processor_.provider().GetDevice(),
                                               D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, size,
                                               D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
  return heap ? Page{heap, heap->GetCPUDescriptorHandleForHeapStart()} : Page{};
}

}  // namespace zub::graphics::d3d12
