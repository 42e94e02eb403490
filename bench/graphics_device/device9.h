// The work, set up for the Direct3D 9 device.
#pragma once

#include <array>
#include <string>

#include "model3_assembler/model3_assembler.h"
#include "platform/d3d9.h"
#include "work.h"

namespace bench {

// Sets up a Direct3D 9 device whose back buffer is the render target, and keeps the textures and
// pixel shaders that the benchmarks choose between. The constructor binds the quad, the vertex
// shader and the sampler state once, and they stay in force, since the device holds its state
// between draws. Callers therefore set only a pixel shader, constants and a texture, then draw and
// call Finish.
class Device9 {
 public:
  static Device9& Get() {
    static Device9& device = *new Device9;
    return device;
  }

  // Ends the query behind the draws and asks for its state with the flush flag, which sends the
  // queued commands on. No buffer is passed, so no count is read.
  void Finish() {
    end_->Issue(D3DISSUE_END);
    end_->GetData(nullptr, 0, D3DGETDATA_FLUSH);
  }

  ComPtr<IDirect3DDevice9Ex> gpu;
  std::array<ComPtr<IDirect3DTexture9>, kTextures> textures;
  ComPtr<IDirect3DPixelShader9> textured;
  ComPtr<IDirect3DPixelShader9> operations;

 private:
  Device9() {
    ComPtr<IDirect3D9Ex> direct3d;
    Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf());
    D3DPRESENT_PARAMETERS parameters{.BackBufferWidth = kWidth,
                                     .BackBufferHeight = kHeight,
                                     .BackBufferFormat = D3DFMT_A8R8G8B8,
                                     .SwapEffect = D3DSWAPEFFECT_DISCARD,
                                     .Windowed = TRUE,
                                     .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE};
    direct3d->CreateDeviceEx(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, nullptr, 0, &parameters, nullptr,
                             gpu.ReleaseAndGetAddressOf());
    gpu->CreateQuery(D3DQUERYTYPE_OCCLUSION, end_.ReleaseAndGetAddressOf());
    for (ComPtr<IDirect3DTexture9>& texture : textures) {
      gpu->CreateTexture(kTextureSize, kTextureSize, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                         texture.ReleaseAndGetAddressOf(), nullptr);
    }
    // Sampler state belongs to the device here, not to a shader or a table. Direct3D 9 starts with
    // wrapping and point filtering, so clamping and linear filtering must be asked for.
    gpu->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    gpu->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    for (const auto filter : {D3DSAMP_MAGFILTER, D3DSAMP_MINFILTER, D3DSAMP_MIPFILTER}) {
      gpu->SetSamplerState(0, filter, D3DTEXF_LINEAR);
    }
    BindQuad();
    CreateShaders();
    // Direct3D 9 draws only within a scene. This one stays open, so the benchmarks need not begin
    // their own.
    gpu->BeginScene();
  }

  void BindQuad() {
    // In strip order these corners give the triangles 0, 1, 2 and 1, 2, 3, which cover the unit
    // square.
    constexpr float kCorners[] = {0, 0, 1, 0, 0, 1, 1, 1};
    // The fields left out are zero, which means position 0, and so match dcl_position v0 in the
    // vertex shader.
    constexpr D3DVERTEXELEMENT9 kElements[] = {{0, 0, D3DDECLTYPE_FLOAT2}, D3DDECL_END()};
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    gpu->CreateVertexDeclaration(kElements, declaration.ReleaseAndGetAddressOf());
    gpu->SetVertexDeclaration(declaration.Get());
    ComPtr<IDirect3DVertexBuffer9> buffer;
    gpu->CreateVertexBuffer(sizeof kCorners, 0, 0, D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(),
                            nullptr);
    void* data;
    buffer->Lock(0, 0, &data, 0);
    std::memcpy(data, kCorners, sizeof kCorners);
    buffer->Unlock();
    gpu->SetStreamSource(0, buffer.Get(), 0, 2 * sizeof(float));
  }

  void CreateShaders() {
    // Two floats arrive as (x, y, 0, 1), so z and w are taken from v0. c0 has the offset in xy and
    // the scale in zw: with (-1, 1, 2, -2), corner (1, 1) lands at (1, -1). The corner is also the
    // texture coordinate.
    const auto quad = model3::Assemble(
        "vs_3_0\ndcl_position v0\ndcl_position o0\ndcl_texcoord o1.xy\n"
        "mov o0.zw, v0\nmad o0.xy, v0, c0.zw, c0\nmov o1.xy, v0");
    ComPtr<IDirect3DVertexShader9> vertex_shader;
    gpu->CreateVertexShader(quad.data(), vertex_shader.ReleaseAndGetAddressOf());
    gpu->SetVertexShader(vertex_shader.Get());

    const auto lookup = model3::Assemble(
        "ps_3_0\ndcl_texcoord v0.xy\ndcl_2d s0\nmov r0.xy, v0\ntexldl oC0, r0, s0");
    gpu->CreatePixelShader(lookup.data(), textured.ReleaseAndGetAddressOf());
    // The same arithmetic as in MakeOperations, but in a straight line. A change to one has to be
    // made to the other, or the passes no longer compare.
    std::string text = "ps_3_0\ndcl_texcoord v0.xy\nmov r0, v0.xyxy\nmov r1, c0\n";
    // 60 groups of five make 300 instructions, within the 512 that ps_3_0 guarantees.
    for (int i = 0; i < 60; ++i) {
      text +=
          "mad r0, r0, r1, c1\nmax r1, r1, r0.yzwx\nadd r0, r0, r1\nmul r1, r1, c2\nmin r0, r0, "
          "c3\n";
    }
    gpu->CreatePixelShader(model3::Assemble(text + "add oC0, r0, r1").data(),
                           operations.ReleaseAndGetAddressOf());
  }

  ComPtr<IDirect3DQuery9> end_;
};

}  // namespace bench
