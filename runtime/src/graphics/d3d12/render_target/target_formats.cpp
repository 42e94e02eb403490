/*
 * Maps each guest sample format to the host formats of its texture and views, and answers two
 * questions about that mapping. TargetFormatsOf is the one table, and the other functions derive
 * their answers by comparing its entries, so a changed entry changes them too.
 */
#include "render_target/target_formats.h"

namespace zub::graphics::d3d12 {
namespace {

// The resource is typed, so one format serves for everything. The stencil format is left out and
// stays DXGI_FORMAT_UNKNOWN.
constexpr TargetFormats Always(DXGI_FORMAT format) { return {format, format, format}; }

}  // namespace

TargetFormats TargetFormatsOf(SampleFormat format, const RenderTargetSettings& settings) {
  if (format.is_depth && format.depth() == xenos::DepthRenderTargetFormat::kD24S8) {
    // Depth and stencil of one texture are read through two views, so the resource is typeless.
    return {DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT,
            DXGI_FORMAT_R24_UNORM_X8_TYPELESS, DXGI_FORMAT_X24_TYPELESS_G8_UINT};
  }
  if (format.is_depth) {
    return {DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
            DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS, DXGI_FORMAT_X32_TYPELESS_G8X24_UINT};
  }
  using enum xenos::ColorTargetFormat;
  switch (format.color()) {
    case k_8_8_8_8:
      return Always(DXGI_FORMAT_R8G8B8A8_UNORM);
    case k_8_8_8_8_GAMMA:
      return Always(settings.gamma_as_unorm16 ? DXGI_FORMAT_R16G16B16A16_UNORM
                                              : DXGI_FORMAT_R8G8B8A8_UNORM);
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
      return Always(DXGI_FORMAT_R10G10B10A2_UNORM);
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      // The host's 16-bit floats take the place of the guest's 10-bit ones, so the texel's bits
      // differ from the guest's.
      return Always(DXGI_FORMAT_R16G16B16A16_FLOAT);
    case k_16_16:
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_SNORM, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_SNORM,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_FLOAT, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_FLOAT,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_32_FLOAT:
      return {DXGI_FORMAT_R32_TYPELESS, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_UINT};
    case k_32_32_FLOAT:
      return {DXGI_FORMAT_R32G32_TYPELESS, DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32G32_UINT};
  }
  return {};
}

// Default settings will do: the only setting used changes a format whose views are equal either
// way. Depth is excluded because its views differ without being integers.
bool HasIntegerView(SampleFormat format) {
  const TargetFormats formats = TargetFormatsOf(format, {});
  return !format.is_depth && formats.exact != formats.draw;
}

// The formats compared with are the typed ones of widened samples. The guest's own 16_16_16_16
// formats have a typeless resource and so pass.
bool HasGuestWords(SampleFormat format, const RenderTargetSettings& settings) {
  const DXGI_FORMAT resource = TargetFormatsOf(format, settings).resource;
  return !format.is_depth && resource != DXGI_FORMAT_R16G16B16A16_UNORM &&
         resource != DXGI_FORMAT_R16G16B16A16_FLOAT;
}

}  // namespace zub::graphics::d3d12
