// One buffer on the GPU for everyone's temporary data. It only grows.
#pragma once

#include <cstdint>

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

class ScratchBuffer {
 public:
  explicit ScratchBuffer(D3D12CommandProcessor& processor) : processor_(processor) {}

  // Null while the last user has not returned the buffer.
  ID3D12Resource* Request(uint32_t size, D3D12_RESOURCE_STATES state);
  void Return(ID3D12Resource* buffer, D3D12_RESOURCE_STATES state);
  // Called while the GPU is idle.
  void Release();

 private:
  D3D12CommandProcessor& processor_;
  platform::ComPtr<ID3D12Resource> buffer_;
  uint64_t size_ = 0;
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_COMMON;
  bool in_use_ = false;
};

}  // namespace zub::graphics::d3d12
