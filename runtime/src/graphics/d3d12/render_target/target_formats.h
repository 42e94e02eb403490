// The host's formats for the guest's render targets.
#pragma once

#include "platform/dxgi.h"
#include "zub/graphics/d3d12/render_target_settings.h"

namespace zub::graphics::d3d12 {

// The formats for one of the guest's, all DXGI_FORMAT_UNKNOWN for a number that is none.
struct TargetFormats {
  DXGI_FORMAT resource;
  DXGI_FORMAT draw;
  // The view for shaders, and for transfers into colour: it keeps every bit of the guest's.
  DXGI_FORMAT exact;
  DXGI_FORMAT stencil;
};

TargetFormats TargetFormatsOf(SampleFormat format, const RenderTargetSettings& settings);

// Whether the exact view has integers. A view of signed or floating-point numbers would not keep
// -32768 and NaN.
bool HasIntegerView(SampleFormat format);

// Whether a texel has the same bits as the guest's sample.
bool HasGuestWords(SampleFormat format, const RenderTargetSettings& settings);

}  // namespace zub::graphics::d3d12
