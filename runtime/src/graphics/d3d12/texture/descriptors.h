// Where the views of textures are kept: in the bindless heap, from which shaders take them by their
// index, or else in pages of our own, from which they are copied into each draw's table.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/d3d12.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

class TextureDescriptors {
 public:
  TextureDescriptors(D3D12CommandProcessor& command_processor, bool is_bindless)
      : command_processor_(command_processor), is_bindless_(is_bindless) {}

  bool CreateNullViews();
  D3D12_CPU_DESCRIPTOR_HANDLE GetNullView(xenos::DataDimension dimension) const;
  static uint32_t GetBindlessNullIndex(xenos::DataDimension dimension);

  std::optional<uint32_t> AllocateDescriptor();
  void ReleaseDescriptor(uint32_t index);
  D3D12_CPU_DESCRIPTOR_HANDLE GetDescriptorCpuHandle(uint32_t index) const;
  // Called when all descriptors have been released.
  void ReleasePages();

 private:
  struct Page {
    platform::ComPtr<ID3D12DescriptorHeap> heap;  // null on failure
    D3D12_CPU_DESCRIPTOR_HANDLE start;
  };

  Page CreatePage(uint32_t size) const;

  D3D12CommandProcessor& command_processor_;
  const bool is_bindless_;
  Page null_views_{};
  std::vector<Page> pages_;
  uint32_t next_index_ = 0;
  std::vector<uint32_t> free_indices_;
};

}  // namespace zub::graphics::d3d12
