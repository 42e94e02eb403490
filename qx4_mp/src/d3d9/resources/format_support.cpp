/*
 * Finds out from Direct3D whether the adapter can use a format for textures in a given way.
 * Sampleable depth is settled once in the constructor, automatic mips when a format is first asked
 * about. Both go through CheckTextureFormat, whose failures read as not supported.
 */
#include "d3d9/resources/format_support.h"

#include <cstdint>

#include "zub/core/log.h"

namespace qx4::d3d9 {

// The check already uses device_, so device_ must stay declared before has_intz_ in the class.
FormatSupport::FormatSupport(IDirect3DDevice9Ex& device)
    : device_(device),
      has_intz_(SUCCEEDED(CheckTextureFormat(D3DUSAGE_DEPTHSTENCIL, D3DFMT_INTZ))) {
  ZUB_INFO(Gpu, "qx4_d3d9: INTZ sampleable depth {}", has_intz_ ? "supported" : "UNAVAILABLE");
}

bool FormatSupport::SupportsAutoMips(D3DFORMAT format) {
  if (const auto known = auto_mips_.find(format); known != auto_mips_.end()) return known->second;
  const HRESULT result = CheckTextureFormat(D3DUSAGE_AUTOGENMIPMAP, format);
  const bool supported = result == D3D_OK;  // D3DOK_NOAUTOGEN is a success too
  ZUB_INFO(Gpu, "qx4_d3d9: auto mip generation for host format 0x{:08X}: {} (hr {:#010x})",
           uint32_t{format}, supported ? "supported" : "NOT supported (single level)",
           static_cast<uint32_t>(result));
  // A refusal is remembered too, even one from a failed query, so each format is asked about and
  // logged once.
  return auto_mips_[format] = supported;
}

HRESULT FormatSupport::CheckTextureFormat(DWORD usage, D3DFORMAT format) const {
  platform::ComPtr<IDirect3D9> direct3d;
  D3DDEVICE_CREATION_PARAMETERS creation;
  D3DDISPLAYMODE mode;
  HRESULT result;
  // Each step needs the results of those before it, so the first failure ends the chain.
  if (FAILED(result = device_.GetDirect3D(direct3d.ReleaseAndGetAddressOf())) ||
      FAILED(result = device_.GetCreationParameters(&creation)) ||
      FAILED(result = direct3d->GetAdapterDisplayMode(creation.AdapterOrdinal, &mode))) {
    return result;
  }
  return direct3d->CheckDeviceFormat(creation.AdapterOrdinal, creation.DeviceType, mode.Format,
                                     usage, D3DRTYPE_TEXTURE, format);
}

}  // namespace qx4::d3d9
