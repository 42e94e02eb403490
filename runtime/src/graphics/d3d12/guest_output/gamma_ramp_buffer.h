// The guest's two gamma ramps on the GPU. One is uploaded when a swap needs it and it has changed.
#pragma once

#include <array>
#include <cstdint>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/tracked_resource.h"
#include "zub/graphics/gamma_ramps.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

enum class GammaRampKind : uint32_t { kTable, kPwl };

class GammaRampBuffer {
 public:
  explicit GammaRampBuffer(D3D12CommandProcessor& processor) : processor_(processor) {}

  bool Initialize();

  void Invalidate(GammaRampKind kind) { up_to_date_[static_cast<size_t>(kind)] = false; }
  bool IsUpToDate(GammaRampKind kind) const { return up_to_date_[static_cast<size_t>(kind)]; }
  // Called at most once in a frame.
  void Upload(GammaRampKind kind, const GammaRamps& ramps);

  void WriteView(GammaRampKind kind, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void QueueTransition(D3D12_RESOURCE_STATES state);

 private:
  D3D12CommandProcessor& processor_;
  TrackedResource buffer_;                          // one GammaRamps
  platform::ComPtr<ID3D12Resource> upload_buffer_;  // one for each frame in flight
  uint8_t* upload_mapping_ = nullptr;
  std::array<bool, 2> up_to_date_{};
};

}  // namespace zub::graphics::d3d12
