// The index buffers of Direct3D 12 draws that cannot use the guest's.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/d3d12.h"
#include "zub/graphics/primitive_processor.h"

namespace zub::ui::d3d12 {
class D3D12UploadBufferPool;
}

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

class D3D12PrimitiveProcessor final : public PrimitiveProcessor {
 public:
  D3D12PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                          const GuestMemoryReader& memory_reader, SharedMemory& shared_memory,
                          D3D12CommandProcessor& command_processor);
  ~D3D12PrimitiveProcessor() override;

  bool CreateResources();
  // Called while the GPU is idle.
  void ClearCache();

  void OnSubmissionBegin();
  void OnSubmissionCompleted();
  void OnFrameBegin();
  void OnFrameEnd();

  // Where the indices of a result's `host_index_buffer_handle` are.
  D3D12_GPU_VIRTUAL_ADDRESS GetBuiltinIndexBufferGpuAddress(uint64_t handle) const {
    return builtin_gpu_address_ + handle;
  }
  D3D12_GPU_VIRTUAL_ADDRESS GetConvertedIndexBufferGpuAddress(uint64_t handle) const {
    return frame_index_buffers_[handle];
  }

 private:
  bool InitializeBuiltinIndexBuffer(size_t size, const std::function<void(void*)>& fill) override;
  FrameIndexBuffer AllocateFrameIndexBuffer(xenos::IndexFormat format, uint32_t index_count,
                                            std::optional<uint32_t> match_address) override;

  D3D12CommandProcessor& command_processor_;

  platform::ComPtr<ID3D12Resource> builtin_buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS builtin_gpu_address_ = 0;
  platform::ComPtr<ID3D12Resource> builtin_upload_buffer_;  // until its copy has been executed
  std::optional<uint64_t> builtin_upload_submission_;       // once that has been recorded

  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> frame_index_buffer_pool_;
  std::vector<D3D12_GPU_VIRTUAL_ADDRESS> frame_index_buffers_;  // by handle
};

}  // namespace zub::graphics::d3d12
