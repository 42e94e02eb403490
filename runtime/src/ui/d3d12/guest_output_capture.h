// Reads one of the guest's frames back from the GPU.
#pragma once

#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/presenter.h"

namespace zub::ui::d3d12 {

// Any thread may call this: it records and waits with objects of its own.
bool ReadGuestOutput(const D3D12Provider& provider, ID3D12Resource* frame, CapturedImage& image);

}  // namespace zub::ui::d3d12
