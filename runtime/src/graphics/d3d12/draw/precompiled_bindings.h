// The guest's state in the layout of the title's precompiled shaders, uploaded for every draw.
#pragma once

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

class ConstantBuffers;
class D3D12CommandProcessor;
class DescriptorHeaps;
struct Draw;

// Called after the draw's system constants were updated. False when something does not fit.
bool UpdateQx4NativeBindings(D3D12CommandProcessor& processor, DescriptorHeaps& heaps,
                             ConstantBuffers& constants, const Draw& draw,
                             ID3D12RootSignature* root_signature);

}  // namespace zub::graphics::d3d12
