// What the device's adapter can do with formats.
#pragma once

#include <unordered_map>

#include "platform/d3d9.h"

namespace qx4::d3d9 {

class FormatSupport {
 public:
  explicit FormatSupport(IDirect3DDevice9Ex& device);

  // Whether the device has a depth format that can be sampled. Without it, depth cannot be
  // resolved.
  bool has_intz() const { return has_intz_; }
  bool SupportsAutoMips(D3DFORMAT format);

 private:
  HRESULT CheckTextureFormat(DWORD usage, D3DFORMAT format) const;

  IDirect3DDevice9Ex& device_;
  const bool has_intz_;
  std::unordered_map<D3DFORMAT, bool> auto_mips_;
};

}  // namespace qx4::d3d9
