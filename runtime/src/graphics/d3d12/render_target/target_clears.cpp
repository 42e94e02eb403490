/*
 * Fills a rectangle of a host render target with one packed guest sample. Clear picks one of three
 * ways: a depth and stencil clear, a colour clear with the value unpacked to floats, or a drawn
 * triangle when floats would alter the bits. Only the two formats with 32-bit components can need
 * the triangle, so Initialize makes pipelines for just these, one for each sample count. It has to
 * succeed before the first Clear, since drawing takes its root signature and pipeline without
 * checking them.
 */
#include "render_target/target_clears.h"

#include <array>
#include <optional>

#include "render_target/target_formats.h"
#include "shaders/float_clear_ps.h"
#include "shaders/float_clear_vs.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/number_formats.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

using xenos::ColorTargetFormat;

// Enough for a 64-bit sample, the low word first.
constexpr uint32_t kValueWords = 2;

// `depth` is the 24-bit number alone, already shifted down from above the stencil. As an integer,
// 0xFFFFFF gives exactly 1, and as a float, a guest depth of 1 gives 0.5.
float HostDepth(xenos::DepthRenderTargetFormat format, uint32_t depth) {
  // The host's depth ends at 1, and the guest's floats just below 2.
  if (format == xenos::DepthRenderTargetFormat::kD24FS8) return xenos::Decode20e4(depth) * 0.5f;
  return static_cast<float>(depth) / float{0xFFFFFF};
}

// The clear colour for the target's exact view. Nothing when floats cannot carry it.
std::optional<std::array<float, 4>> HostColor(ColorTargetFormat format, uint64_t value) {
  // The mask is made in 64 bits because `count` may be 32, and a 32-bit 1 cannot be shifted that
  // far.
  const auto field = [&](uint32_t first, uint32_t count) {
    return static_cast<uint32_t>(value >> first & ((uint64_t{1} << count) - 1));
  };
  const auto integer = [&](uint32_t first, uint32_t count) {
    return static_cast<float>(field(first, count));
  };
  // The largest number of the field becomes 1: ten bits are divided by 1023, two bits by 3.
  const auto unorm = [&](uint32_t first, uint32_t count) {
    return integer(first, count) / static_cast<float>((1 << count) - 1);
  };
  const auto gamma = [&](uint32_t first) { return xenos::DecodePwlGamma(unorm(first, 8)); };
  const auto small_float = [&](uint32_t first) { return xenos::Decode7e3(field(first, 10)); };
  // A float has 24 significant bits. 16777217 becomes 16777216 and is not exact, while 0x3F800000
  // survives as it has few significant bits. The comparison is made in double, which holds both
  // sides without rounding.
  const auto is_exact = [&](uint32_t first) {
    return double{integer(first, 32)} == field(first, 32);
  };

  switch (format) {
    case ColorTargetFormat::k_8_8_8_8:
      return std::array{unorm(0, 8), unorm(8, 8), unorm(16, 8), unorm(24, 8)};
    case ColorTargetFormat::k_8_8_8_8_GAMMA:
      return std::array{gamma(0), gamma(8), gamma(16), unorm(24, 8)};
    case ColorTargetFormat::k_2_10_10_10:
    case ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10:
      return std::array{unorm(0, 10), unorm(10, 10), unorm(20, 10), unorm(30, 2)};
    case ColorTargetFormat::k_2_10_10_10_FLOAT:
    case ColorTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return std::array{small_float(0), small_float(10), small_float(20), unorm(30, 2)};
    case ColorTargetFormat::k_16_16:
    case ColorTargetFormat::k_16_16_FLOAT:
      // The exact view of these formats has integers, so the raw bits are given as numbers, also
      // for the floating-point format. 16 bits always fit: 0xFFFF is 65535.0.
      return std::array{integer(0, 16), integer(16, 16), 0.0f, 0.0f};
    case ColorTargetFormat::k_16_16_16_16:
    case ColorTargetFormat::k_16_16_16_16_FLOAT:
      return std::array{integer(0, 16), integer(16, 16), integer(32, 16), integer(48, 16)};
    case ColorTargetFormat::k_32_FLOAT:
      if (!is_exact(0)) return std::nullopt;
      return std::array{integer(0, 32), 0.0f, 0.0f, 0.0f};
    case ColorTargetFormat::k_32_32_FLOAT:
      // One word that is not exact is enough to have the whole sample drawn.
      if (!is_exact(0) || !is_exact(32)) return std::nullopt;
      return std::array{integer(0, 32), integer(32, 32), 0.0f, 0.0f};
  }
  // Reached only with a number that is none of the formats.
  return std::array<float, 4>{};
}

}  // namespace

// False leaves the object unusable for drawn clears. The pixel shader gets the value as root
// constants, so no buffer is needed.
bool RenderTargetClears::Initialize() {
  root_signature_ = context_.MakeRootSignature({RootParameter::Constants(0, kValueWords)},
                                               {D3D12_SHADER_VISIBILITY_PIXEL});
  if (!root_signature_) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to create the k_32_FLOAT / k_32_32_FLOAT render "
              "target clearing root signature");
    return false;
  }
  using enum xenos::MsaaSamples;
  for (ColorTargetFormat color :
       {ColorTargetFormat::k_32_FLOAT, ColorTargetFormat::k_32_32_FLOAT}) {
    const SampleFormat format{false, static_cast<uint32_t>(color)};
    for (xenos::MsaaSamples msaa : {k1X, k2X, k4X}) {
      auto desc =
          context_.DescribePipeline(root_signature_.Get(), float_clear_vs, float_clear_ps, msaa);
      desc.NumRenderTargets = 1;
      // The format has to be that of the view that is drawn to, which is the integer one, so that
      // no conversion touches the bits.
      desc.RTVFormats[0] = TargetFormatsOf(format, context_.settings).exact;
      auto& pipeline = pipelines_[format.is_64bpp()][static_cast<uint32_t>(msaa)];
      pipeline = util::MakeGraphicsPipelineState(context_.device(), desc);
      if (!pipeline) {
        ZUB_ERROR(Gpu,
                  "D3D12RenderTargetCache: Failed to create the {} {}-sample render target "
                  "clearing pipeline",
                  format.name(), SampleCount(msaa));
        return false;
      }
      SetObjectName(*pipeline,
                    fmt::format("Resolve Clear {} {}xMSAA", format.name(), SampleCount(msaa)));
    }
  }
  return true;
}

// `rect` is in guest pixels and is converted to the host's, which may be scaled. Barriers are
// flushed here once for all three ways, as each of them writes to the target.
void RenderTargetClears::Clear(D3D12RenderTarget& target, const PixelRect& rect, uint64_t value) {
  const SampleFormat format = target.key().sample_format();
  const D3D12_RECT host_rect = context_.HostRect(rect);
  target.SetWritable();
  context_.recorder().FlushQueuedBarriers();
  if (format.is_depth) {
    // The low word has the depth in its upper 24 bits and the stencil in its lower 8. 0xFFFFFF01
    // in an integer format clears depth to 1 and stencil to 1.
    context_.list().ClearDepthStencilView(target.draw_view(),
                                          D3D12_CLEAR_FLAG_DEPTH | D3D12_CLEAR_FLAG_STENCIL,
                                          HostDepth(format.depth(), LowHalf(value) >> 8),
                                          static_cast<uint8_t>(value), {&host_rect, 1});
  } else if (const auto color = HostColor(format.color(), value)) {
    // The transfer view is cleared and not the one for drawing, because HostColor made its numbers
    // for the exact format.
    context_.list().ClearRenderTargetView(target.transfer_view(), *color, {&host_rect, 1});
  } else {
    ClearByDrawing(target, host_rect, value);
  }
}

// Expects the target to be writable and the barriers flushed, which Clear has done.
void RenderTargetClears::ClearByDrawing(const D3D12RenderTarget& target, const D3D12_RECT& rect,
                                        uint64_t value) {
  const RenderTargetKey key = target.key();
  const uint32_t words[kValueWords] = {LowHalf(value), HighHalf(value)};
  CommandRecorder& recorder = context_.recorder();
  targets_.BindForTransfer(target);
  recorder.ApplyViewport({static_cast<float>(rect.left), static_cast<float>(rect.top),
                          static_cast<float>(rect.right - rect.left),
                          static_cast<float>(rect.bottom - rect.top), 0, 1});
  // The scissor keeps the triangle within the rectangle, whatever it covers beyond it.
  recorder.ApplyScissorRect(rect);
  recorder.BindInternalGraphicsRootSignature(root_signature_.Get());
  // Root constants belong to the bound root signature, so they can be set only after it.
  context_.list().SetGraphicsRoot32BitConstants(0, kValueWords, words, 0);
  recorder.BindInternalPipeline(pipelines_[key.is_64bpp()][static_cast<uint32_t>(key.msaa)].Get());
  context_.DrawTriangles(3);
}

}  // namespace zub::graphics::d3d12
