/*
 * Draws a depth texture into a colour surface as one textured quad, with a small pixel shader that
 * puts the depth in all four channels. EnsureDepthBlit has to succeed before Copy, which uses the
 * shader without a check of its own. Copy saves the bound targets, binds its own, sets the states,
 * clears if asked, draws, and puts the targets back. The two state tables replace settings of an
 * earlier draw that would filter, blend, cull or convert the values.
 */
#include "d3d9/resources/targets/depth_blit.h"

#include <string_view>
#include <utility>

#include "zub/core/log.h"
#include "zub/graphics/xenos.h"

namespace qx4::d3d9 {
namespace {

using zub::graphics::xenos::kColorTargetCount;

constexpr std::string_view kSource =
    "sampler2D depth : register(s0);\n"
    "float4 main(float2 uv : TEXCOORD0) : COLOR {\n"
    "  return tex2D(depth, uv).rrrr;\n"
    "}\n";

constexpr std::pair<D3DSAMPLERSTATETYPE, DWORD> kSamplerStates[] = {
    {D3DSAMP_MINFILTER, D3DTEXF_POINT},    {D3DSAMP_MAGFILTER, D3DTEXF_POINT},
    {D3DSAMP_MIPFILTER, D3DTEXF_NONE},     {D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP},
    {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP}, {D3DSAMP_SRGBTEXTURE, FALSE},
};

constexpr std::pair<D3DRENDERSTATETYPE, DWORD> kRenderStates[] = {
    {D3DRS_SRGBWRITEENABLE, FALSE},   {D3DRS_ZENABLE, D3DZB_FALSE},
    {D3DRS_ZWRITEENABLE, FALSE},      {D3DRS_STENCILENABLE, FALSE},
    {D3DRS_CULLMODE, D3DCULL_NONE},   {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_ALPHABLENDENABLE, FALSE},  {D3DRS_ALPHATESTENABLE, FALSE},
    {D3DRS_SCISSORTESTENABLE, FALSE}, {D3DRS_COLORWRITEENABLE, 0xF},
};

// The layout has to match the FVF in SetStates: four floats of transformed position, then two of
// texture coordinates, 24 bytes in all.
struct Vertex {
  float x, y, z, rhw;
  float u, v;
};

std::string_view TextOf(ID3DBlob* errors) {
  if (!errors) return "?";
  const std::string_view text(static_cast<const char*>(errors->GetBufferPointer()),
                              errors->GetBufferSize());
  // The blob's size can count the closing null, so the text ends at the first one. With none, find
  // gives npos and all of it is kept.
  return text.substr(0, text.find('\0'));
}

}  // namespace

bool DepthBlit::EnsureDepthBlit() {
  // A failure is remembered too: later calls return the null shader as false and don't compile
  // again.
  if (std::exchange(attempted_, true)) return shader_.Get();
  platform::ComPtr<ID3DBlob> code, errors;
  if (FAILED(D3DCompile(kSource.data(), kSource.size(), "depth_blit", nullptr, nullptr, "main",
                        "ps_2_0", 0, 0, code.ReleaseAndGetAddressOf(),
                        errors.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: depth-blit shader failed to compile: {}", TextOf(errors.Get()));
    return false;
  }
  return SUCCEEDED(device_.CreatePixelShader(static_cast<const DWORD*>(code->GetBufferPointer()),
                                             shader_.ReleaseAndGetAddressOf()));
}

void DepthBlit::Copy(IDirect3DTexture9& depth, IDirect3DSurface9& target,
                     const CopyRectangles& rectangles, bool clears_target) {
  platform::ComPtr<IDirect3DSurface9> saved_targets[kColorTargetCount], saved_depth;
  DWORD saved_srgb_write = FALSE;
  for (DWORD i = 0; i < kColorTargetCount; ++i) {
    device_.GetRenderTarget(i, saved_targets[i].ReleaseAndGetAddressOf());
  }
  device_.GetDepthStencilSurface(saved_depth.ReleaseAndGetAddressOf());
  device_.GetRenderState(D3DRS_SRGBWRITEENABLE, &saved_srgb_write);

  // With depth unbound first, its size can't conflict with the new target, and the sampled texture
  // can't be the bound depth surface at the same time.
  device_.SetDepthStencilSurface(nullptr);
  // The other targets are unbound: the clear would reach them too, and a smaller one would cut the
  // copy.
  for (DWORD i = 1; i < kColorTargetCount; ++i) device_.SetRenderTarget(i, nullptr);
  device_.SetRenderTarget(0, &target);  // sets the viewport too, to all of the target
  SetStates(depth);
  if (clears_target) device_.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1.0f, 0);
  DrawQuad(depth, rectangles);

  // Sampler 0 lets go of the texture before the saved depth surface returns, as that may be a
  // level of the same texture.
  device_.SetTexture(0, nullptr);
  device_.SetPixelShader(nullptr);
  device_.SetRenderState(D3DRS_SRGBWRITEENABLE, saved_srgb_write);
  for (DWORD i = 0; i < kColorTargetCount; ++i) device_.SetRenderTarget(i, saved_targets[i].Get());
  device_.SetDepthStencilSurface(saved_depth.Get());
}

void DepthBlit::SetStates(IDirect3DTexture9& depth) {
  device_.SetVertexShader(nullptr);
  device_.SetVertexDeclaration(nullptr);
  device_.SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1);
  device_.SetPixelShader(shader_.Get());
  device_.SetTexture(0, &depth);
  for (const auto& [state, value] : kSamplerStates) device_.SetSamplerState(0, state, value);
  for (const auto& [state, value] : kRenderStates) device_.SetRenderState(state, value);
}

void DepthBlit::DrawQuad(IDirect3DTexture9& depth, const CopyRectangles& rectangles) {
  D3DSURFACE_DESC source;
  depth.GetLevelDesc(0, &source);
  // Pixel centres lie at whole coordinates, texel centres between them.
  const auto corner = [&](LONG RECT::*x, LONG RECT::*y) {
    // Half a pixel off each corner lines the two grids up. For 1280 columns copied one to one, x
    // runs from -0.5 to 1279.5 and u from 0 to 1, so pixel 0 samples u = 0.5 / 1280, the centre of
    // texel 0.
    return Vertex{.x = rectangles.destination.*x - 0.5f,
                  .y = rectangles.destination.*y - 0.5f,
                  .z = 0,
                  .rhw = 1,
                  .u = static_cast<float>(rectangles.source.*x) / source.Width,
                  .v = static_cast<float>(rectangles.source.*y) / source.Height};
  };
  const Vertex quad[] = {corner(&RECT::left, &RECT::top), corner(&RECT::right, &RECT::top),
                         corner(&RECT::left, &RECT::bottom), corner(&RECT::right, &RECT::bottom)};
  device_.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, quad, sizeof(Vertex));
}

}  // namespace qx4::d3d9
