// Stands before the device, and passes on only what it has not been told already.
//
// The device holds a reference to whatever is bound, so no other object can get its address.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>

#include "execution/state_mapping.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

// Each setter but SetRenderTarget compares with the shadow and calls the device on a difference.
// This holds only while every change of the shadowed states goes through here or is followed by
// one of the Invalidate calls.
class DeviceState {
 public:
  explicit DeviceState(IDirect3DDevice9Ex& device) : device_(device) {}

  // Called after somebody has used the device directly.
  void Invalidate() { shadow_ = {}; }
  // Forgets the declaration, the stream sources and the index buffer, and keeps the rest, so a
  // draw from user memory does not cost a full reset.
  void InvalidateStreamBindings() { shadow_.streams = {}; }

  void SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
    if (Changes(shadow_.render_states[state], value)) device_.SetRenderState(state, value);
  }
  // Setting the first target also sets the viewport, to all of the target.
  void SetRenderTarget(uint32_t index, IDirect3DSurface9* surface) {
    // Targets have no shadow, so each call reaches the device. The viewport is forgotten for any
    // index, which costs at most one needless SetViewport.
    device_.SetRenderTarget(index, surface);
    shadow_.viewport.reset();
  }
  void SetViewport(const D3DVIEWPORT9& viewport) {
    // D3DVIEWPORT9 has no comparison of its own, so its bytes are compared.
    if (Changes(shadow_.viewport, std::bit_cast<ViewportBytes>(viewport))) {
      device_.SetViewport(&viewport);
    }
  }
  void SetVertexShader(IDirect3DVertexShader9* shader) {
    if (Changes(shadow_.vertex_shader, shader)) device_.SetVertexShader(shader);
  }
  void SetPixelShader(IDirect3DPixelShader9* shader) {
    if (Changes(shadow_.pixel_shader, shader)) device_.SetPixelShader(shader);
  }
  void SetIndices(IDirect3DIndexBuffer9* buffer) {
    if (Changes(shadow_.streams.indices, buffer)) device_.SetIndices(buffer);
  }
  void SetTexture(uint32_t sampler, IDirect3DBaseTexture9* texture) {
    if (Changes(shadow_.textures[sampler], texture)) device_.SetTexture(sampler, texture);
  }

  // These two answer whether the device had to be told.
  bool SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) {
    if (!Changes(shadow_.streams.declaration, declaration)) return false;
    device_.SetVertexDeclaration(declaration);
    return true;
  }
  bool SetStreamSource(uint32_t stream, IDirect3DVertexBuffer9* buffer, uint32_t stride) {
    // Buffer and stride are compared as a pair, so the same buffer with another stride is set
    // again. The offset is 0 in each call and needs no place in the shadow.
    if (!Changes(shadow_.streams.sources[stream], {buffer, stride})) return false;
    device_.SetStreamSource(stream, buffer, 0, stride);
    return true;
  }

  void SetSampler(uint32_t sampler, const SamplerStates& states) {
    const auto set = [&](D3DSAMPLERSTATETYPE state, DWORD value) {
      // Each state is compared alone: if two textures differ just in their mip filter, one call is
      // made.
      if (Changes(shadow_.sampler_states[sampler][state], value)) {
        device_.SetSamplerState(sampler, state, value);
      }
    };
    set(D3DSAMP_ADDRESSU, states.address_u);
    set(D3DSAMP_ADDRESSV, states.address_v);
    set(D3DSAMP_ADDRESSW, states.address_w);
    set(D3DSAMP_MAGFILTER, states.mag_filter);
    set(D3DSAMP_MINFILTER, states.min_filter);
    set(D3DSAMP_MIPFILTER, states.mip_filter);
    set(D3DSAMP_MAXANISOTROPY, states.max_anisotropy);
    set(D3DSAMP_SRGBTEXTURE, states.srgb);
    set(D3DSAMP_MAXMIPLEVEL, states.max_mip_level);
  }

 private:
  // Empty means unknown, which is not the same as a known null or 0. The first SetTexture with
  // null after Invalidate reaches the device, the second does not.
  template <class T>
  using Known = std::optional<T>;

  using ViewportBytes = std::array<uint8_t, sizeof(D3DVIEWPORT9)>;

  // Kept apart from the other states so that InvalidateStreamBindings can drop them in one
  // assignment.
  struct Streams {
    Known<IDirect3DVertexDeclaration9*> declaration;
    std::array<Known<std::pair<IDirect3DVertexBuffer9*, uint32_t>>, kStreamCount> sources;
    Known<IDirect3DIndexBuffer9*> indices;
  };
  struct Shadow {
    // Indexed by the state's own number; the highest that Direct3D 9 defines is 209.
    std::array<Known<DWORD>, 256> render_states;
    Known<ViewportBytes> viewport;
    Known<IDirect3DVertexShader9*> vertex_shader;
    Known<IDirect3DPixelShader9*> pixel_shader;
    Streams streams;
    std::array<Known<IDirect3DBaseTexture9*>, kSamplerCount> textures;
    // D3DSAMP_SRGBTEXTURE is the highest number that SetSampler uses. A state above it would need
    // a larger array.
    std::array<std::array<Known<DWORD>, D3DSAMP_SRGBTEXTURE + 1>, kSamplerCount> sampler_states;
  };

  // The value's type takes no part in deduction, so T comes from the shadow's entry alone. That
  // lets callers pass a braced pair.
  template <class T>
  static bool Changes(Known<T>& known, std::type_identity_t<T> value) {
    if (known == value) return false;
    known = value;
    return true;
  }

  IDirect3DDevice9Ex& device_;
  Shadow shadow_;
};

}  // namespace qx4::d3d9
