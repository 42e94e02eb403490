// The device's calls that set and read its state.

#include <cstring>

#include "d3d9/device.h"
#include "d3d9/results.h"

namespace platform::d3d9 {

HRESULT Device::SetRenderTarget(DWORD index, IDirect3DSurface9* target) {
  auto* surface = static_cast<Surface*>(target);
  // Target 0 has to be there, while a later one may be null, which detaches it: null is refused at
  // index 0 and passes at index 1.
  if (index >= kTargets || (surface ? surface->usage() != D3DUSAGE_RENDERTARGET : index == 0)) {
    return Refuse("a surface cannot be that render target");
  }
  // Draws read state_ with the recorder locked, so each setter here takes the same lock before it
  // writes.
  const auto lock = recorder_->Lock();
  state_.targets[index] = surface;
  // A new target 0 resets viewport and scissor to its full size, so a caller's own have to be set
  // after it. A surface of 1280 by 720 gives the viewport {0, 0, 1280, 720, 0, 1}. Later targets
  // leave both alone.
  if (index == 0) {
    const VkExtent3D extent = surface->extent();
    state_.viewport = {0, 0, extent.width, extent.height, 0, 1};
    state_.scissor = {0, 0, static_cast<LONG>(extent.width), static_cast<LONG>(extent.height)};
  }
  return D3D_OK;
}

HRESULT Device::GetRenderTarget(DWORD index, IDirect3DSurface9** surface) {
  *surface = nullptr;
  if (index >= kTargets) return Refuse("there is no such render target");
  const auto lock = recorder_->Lock();
  return HandOut(state_.targets[index], surface);
}

HRESULT Device::SetDepthStencilSurface(IDirect3DSurface9* depth_stencil) {
  auto* surface = static_cast<Surface*>(depth_stencil);
  if (surface && surface->usage() != D3DUSAGE_DEPTHSTENCIL) {
    return Refuse("a surface is not made for depth");
  }
  const auto lock = recorder_->Lock();
  state_.depth_stencil = surface;
  return D3D_OK;
}

HRESULT Device::GetDepthStencilSurface(IDirect3DSurface9** surface) {
  const auto lock = recorder_->Lock();
  return HandOut(state_.depth_stencil, surface);
}

// It may reach beyond the target.
HRESULT Device::SetViewport(const D3DVIEWPORT9* viewport) {
  const VkPhysicalDeviceLimits& limits = recorder_->vulkan().limits();
  // The sums are made in 64 bits. With X at 0xFFFFFFFF and Width at 2, a 32-bit sum would wrap to
  // 1 and pass.
  if (uint64_t{viewport->X} + viewport->Width > limits.maxViewportDimensions[0] ||
      uint64_t{viewport->Y} + viewport->Height > limits.maxViewportDimensions[1]) {
    return Refuse("a viewport is too large for the driver");
  }
  const auto lock = recorder_->Lock();
  state_.viewport = *viewport;
  // The two depths replace those just copied, so GetViewport gives back the held values and not
  // the caller's.
  state_.viewport.MinZ = HeldToDepth(viewport->MinZ);
  state_.viewport.MaxZ = HeldToDepth(viewport->MaxZ);
  return D3D_OK;
}

HRESULT Device::GetViewport(D3DVIEWPORT9* viewport) {
  const auto lock = recorder_->Lock();
  *viewport = state_.viewport;
  return D3D_OK;
}

HRESULT Device::SetScissorRect(const RECT* rectangle) {
  const auto lock = recorder_->Lock();
  // Stored as it comes, with no check against the target. Drawing clips to the targets' extent
  // when it sets the driver's scissor.
  state_.scissor = *rectangle;
  return D3D_OK;
}

HRESULT Device::SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
  const auto lock = recorder_->Lock();
  return state_.render.Set(state, value);
}

HRESULT Device::GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) {
  const auto lock = recorder_->Lock();
  return state_.render.Get(state, *value);
}

TextureUnit* Device::FindUnit(DWORD sampler) {
  if (sampler < model3::kPixelSamplers) return &state_.pixel.units[sampler];
  // The subtraction is unsigned, so a number between the two ranges wraps to a large one and fails
  // the next test: 256 becomes 0xFFFFFFFF.
  const DWORD number = sampler - D3DVERTEXTEXTURESAMPLER0;
  return number < model3::kVertexSamplers ? &state_.vertex.units[number] : nullptr;
}

HRESULT Device::SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) {
  // FindUnit works out an address and reads no state, so it can run before the lock.
  TextureUnit* unit = FindUnit(sampler);
  if (!unit) return Refuse("there is no such sampler");
  const auto lock = recorder_->Lock();
  return unit->Set(state, value);
}

HRESULT Device::SetTexture(DWORD sampler, IDirect3DBaseTexture9* texture) {
  TextureUnit* unit = FindUnit(sampler);
  if (!unit) return Refuse("there is no such sampler");
  const auto lock = recorder_->Lock();
  unit->SetTexture(texture);
  return D3D_OK;
}

HRESULT Device::SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) {
  const auto lock = recorder_->Lock();
  state_.declaration = static_cast<Declaration*>(declaration);
  // This leaves the transformed mode even if the declaration is null. Record then refuses draws
  // until there is one.
  state_.is_transformed = false;
  return D3D_OK;
}

HRESULT Device::SetFVF(DWORD fvf) {
  if (fvf != (D3DFVF_XYZRHW | D3DFVF_TEX1)) {
    return Refuse("a flexible vertex format is not offered");
  }
  const auto lock = recorder_->Lock();
  // The two modes exclude each other. While is_transformed is set, Drawing uses a declaration and
  // a vertex shader of its own. state_.vertex_shader stays untouched and counts again after the
  // next SetVertexDeclaration.
  state_.declaration.Reset();
  state_.is_transformed = true;
  return D3D_OK;
}

HRESULT Device::SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset,
                                UINT stride) {
  if (stream >= kStreams || stride > kLargestStride) {
    return Refuse("there is no such stream or stride");
  }
  const auto lock = recorder_->Lock();
  // The offset is not checked here: BindStreams binds nothing for one at or behind the buffer's
  // end. BindPipeline narrows the stride to 16 bits and relies on the limit above.
  state_.streams[stream] = {static_cast<VertexBuffer*>(buffer), offset, stride};
  return D3D_OK;
}

HRESULT Device::SetIndices(IDirect3DIndexBuffer9* buffer) {
  const auto lock = recorder_->Lock();
  state_.indices = static_cast<IndexBuffer*>(buffer);
  return D3D_OK;
}

HRESULT Device::SetVertexShader(IDirect3DVertexShader9* shader) {
  const auto lock = recorder_->Lock();
  state_.vertex_shader = static_cast<VertexShader*>(shader);
  return D3D_OK;
}

HRESULT Device::SetPixelShader(IDirect3DPixelShader9* shader) {
  const auto lock = recorder_->Lock();
  state_.pixel_shader = static_cast<PixelShader*>(shader);
  return D3D_OK;
}

HRESULT Device::SetVertexShaderConstantF(UINT first, const float* values, UINT count) {
  return SetConstants(state_.vertex, model3::kVertexConstants, first, values, count);
}

HRESULT Device::SetPixelShaderConstantF(UINT first, const float* values, UINT count) {
  return SetConstants(state_.pixel, model3::kPixelConstants, first, values, count);
}

// Callers often set what is there already, and new constants are the dearest part of a small draw.
HRESULT Device::SetConstants(Stage& stage, UINT limit, UINT first, const float* values,
                             UINT count) {
  // Written as a subtraction because first + count can wrap. With a limit of 256, first 4 and
  // count 0xFFFFFFFE would add up to 2, but the count is more than the 252 left and is refused.
  if (first > limit || count > limit - first) return Refuse("there are no such constants");
  const auto lock = recorder_->Lock();
  model3::Vector* place = stage.constants.data() + first;
  const size_t size = count * sizeof(model3::Vector);
  // A count of 0 ends before values is read. The comparison is by bytes, so 0 and -0 count as
  // different.
  if (!count || !std::memcmp(place, values, size)) return D3D_OK;
  std::memcpy(place, values, size);
  // UploadConstants compares this number to tell whether its last upload still holds. A write to
  // the constants without it would leave draws reading the old ones.
  ++stage.constants_version;
  return D3D_OK;
}

}  // namespace platform::d3d9
