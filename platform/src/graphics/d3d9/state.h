// All that callers have set on a device.
#pragma once

#include <algorithm>
#include <array>

#include "d3d9/buffers.h"
#include "d3d9/shaders.h"
#include "d3d9/texture_objects.h"

namespace platform::d3d9 {

inline constexpr uint32_t kTargets = model3::kColorOutputs;

// With their values at the start.
struct RenderStates {
  DWORD depth_test = D3DZB_FALSE;
  DWORD depth_write = TRUE;
  DWORD depth_function = D3DCMP_LESSEQUAL;
  DWORD fill_mode = D3DFILL_SOLID;
  DWORD cull_mode = D3DCULL_CCW;
  DWORD scissor_test = FALSE;
  DWORD alpha_test = FALSE;
  DWORD stencil_test = FALSE;
  DWORD color_mask = 0xF;
  DWORD srgb_write = FALSE;
  DWORD blends = FALSE;
  DWORD source_factor = D3DBLEND_ONE;
  DWORD target_factor = D3DBLEND_ZERO;
  DWORD operation = D3DBLENDOP_ADD;
  DWORD blends_alpha_apart = FALSE;
  DWORD alpha_source_factor = D3DBLEND_ONE;
  DWORD alpha_target_factor = D3DBLEND_ZERO;
  DWORD alpha_operation = D3DBLENDOP_ADD;

  HRESULT Set(D3DRENDERSTATETYPE state, DWORD value);
  HRESULT Get(D3DRENDERSTATETYPE state, DWORD& value) const;
};

struct SamplerStates {
  uint8_t address_u = D3DTADDRESS_WRAP;
  uint8_t address_v = D3DTADDRESS_WRAP;
  uint8_t address_w = D3DTADDRESS_WRAP;
  uint8_t magnification = D3DTEXF_POINT;
  uint8_t minification = D3DTEXF_POINT;
  uint8_t mip_filter = D3DTEXF_NONE;
  uint8_t largest_level = 0;
  uint8_t anisotropy = 1;

  D3D12_SAMPLER_DESC Describe() const;
};

struct TextureUnit {
  ComPtr<IDirect3DBaseTexture9> object;
  Texture* texture = nullptr;  // the object's; null too while that is in system memory
  SamplerStates states;
  bool is_srgb = false;
  VkSampler sampler = VK_NULL_HANDLE;  // for the states, once a draw has looked it up

  void SetTexture(IDirect3DBaseTexture9* texture);
  HRESULT Set(D3DSAMPLERSTATETYPE state, DWORD value);
};

// Of the vertex or the pixel shader.
struct Stage {
  std::array<model3::Vector, model3::kVertexConstants> constants{};
  uint64_t constants_version = 0;
  std::array<TextureUnit, model3::kPixelSamplers> units;
};

struct Stream {
  ComPtr<VertexBuffer> buffer;
  UINT offset = 0;
  UINT stride = 0;
};

struct State {
  std::array<ComPtr<Surface>, kTargets> targets;
  ComPtr<Surface> depth_stencil;
  D3DVIEWPORT9 viewport{};
  RECT scissor{};
  RenderStates render;

  ComPtr<Declaration> declaration;
  bool is_transformed = false;  // by SetFVF, in the declaration's stead
  std::array<Stream, kStreams> streams;
  ComPtr<IndexBuffer> indices;

  ComPtr<VertexShader> vertex_shader;
  ComPtr<PixelShader> pixel_shader;
  Stage vertex;
  Stage pixel;

  // The pixels that draws and clears can reach, as far as the targets do.
  RECT Reach() const;
};

RECT Intersect(const RECT& a, const RECT& b);

// Between 0 and 1, also for what is no number.
constexpr float HeldToDepth(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

}  // namespace platform::d3d9
