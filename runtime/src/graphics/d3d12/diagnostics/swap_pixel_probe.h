// Looks at the pixels that go into a swap and at those that come out of it.
#pragma once

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
struct Swap;

// Waits for the GPU.
void EndFrameWithPixelProbe(D3D12CommandProcessor& processor, const Swap& swap,
                            ID3D12Resource* output);

}  // namespace zub::graphics::d3d12
