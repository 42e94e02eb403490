// Places in shader-visible descriptor heaps.
#pragma once

#include <cstdint>

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

// One descriptor: where it is written, and how command lists name it.
struct DescriptorHandles {
  D3D12_CPU_DESCRIPTOR_HANDLE cpu;
  D3D12_GPU_DESCRIPTOR_HANDLE gpu;
};

// The first descriptors of the bindless view heap, which never change. Typed views come in threes,
// for elements of 4, 8 and 16 bytes.
enum class SystemView : uint32_t {
  // Two tables of an SRV and a UAV: a buffer cannot be bound as both at once.
  kSharedMemoryRawSrv = 0,
  kNullRawUav = 1,
  kNullRawSrv = 2,
  kSharedMemoryRawUav = 3,

  kSharedMemoryTypedSrv = 4,
  kSharedMemoryTypedUav = 7,
  kEdramRawSrv = 10,
  kEdramTypedSrv = 11,
  kEdramRawUav = 14,
  kEdramTypedUav = 15,
  kGammaRampTableSrv = 18,
  kGammaRampPwlSrv = 19,

  // Shaders count their textures from here.
  kFirstTexture = 20,
  kNullTexture2DArray = kFirstTexture,
  kNullTexture3D = 21,
  kNullTextureCube = 22,

  kCount = 23,
};

constexpr SystemView TypedSystemView(SystemView first, uint32_t element_size_log2) {
  const uint32_t step = element_size_log2 == 3 ? 1 : element_size_log2 == 4 ? 2 : 0;
  return static_cast<SystemView>(static_cast<uint32_t>(first) + step);
}

inline constexpr uint32_t kNoBindlessIndex = UINT32_MAX;

}  // namespace zub::graphics::d3d12
