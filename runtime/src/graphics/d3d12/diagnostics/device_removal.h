// What Direct3D 12 knows about a lost device.
#pragma once

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

void LogDeviceRemovalDiagnostics(ID3D12Device* device, HRESULT reason);

}  // namespace zub::graphics::d3d12
