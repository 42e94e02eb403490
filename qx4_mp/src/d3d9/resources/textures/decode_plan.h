// What a guest texture becomes on the device, and where its mips come from.
#pragma once

#include <cstdint>
#include <vector>

#include "d3d9/resources/textures/guest_level.h"
#include "d3d9/resources/tracker_state.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

enum class CpuDecoder : uint32_t {
  kNone,
  k4BitChannel,
  k8BitChannel,
  kTwoChannels,
  kSwizzledColor
};

struct HostTextureFormat {
  bool operator==(const HostTextureFormat&) const = default;
  bool supported() const { return format != D3DFMT_UNKNOWN; }

  D3DFORMAT format = D3DFMT_UNKNOWN;
  bool reorder = false;  // the copied texels get the fetch's swizzle
  CpuDecoder cpu_decoder = CpuDecoder::kNone;
  D3DFORMAT block_format = D3DFMT_UNKNOWN;  // what kSwizzledColor reads
};

HostTextureFormat GetHostTextureFormat(xenos::TextureFormat format);
// The host's format for a fetch. Blocks whose swizzle makes grey of one component are decoded.
HostTextureFormat ChooseHostTextureFormat(const TextureFetchDesc& fetch);

enum class MipSource : uint8_t { kNone, kCpuBuilt, kDriver, kGuestChain };

struct DecodePlan {
  // What the device's texture is created with.
  UINT device_levels() const { return mip_source == MipSource::kDriver ? 0 : levels; }
  DWORD usage() const { return mip_source == MipSource::kDriver ? D3DUSAGE_AUTOGENMIPMAP : 0; }

  HostTextureFormat host;
  xenos::TextureFormat guest_format{};
  uint32_t swizzle = 0;
  GuestLevel base{};
  MipSource mip_source = MipSource::kNone;
  uint32_t levels = 1;            // how many the CPU fills
  std::vector<GuestLevel> chain;  // the guest's own levels, from level 1 on
  uint32_t chain_bytes = 0;
};

bool UsesGuestChain(const TextureFetchDesc& fetch);

// `auto_mips` says that the driver can make mips in the host format.
DecodePlan PlanDecode(const TextureFetchDesc& fetch, const HostTextureFormat& host, bool auto_mips,
                      ResourceStats& stats);
DecodePlan PlanCubeDecode(const TextureFetchDesc& fetch, const HostTextureFormat& host,
                          bool auto_mips);

}  // namespace qx4::d3d9
