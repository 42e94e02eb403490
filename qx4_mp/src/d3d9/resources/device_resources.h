// The parts of the resource tracker that come and go with the device.
#pragma once

#include "d3d9/resources/format_support.h"
#include "d3d9/resources/geometry/index_buffers.h"
#include "d3d9/resources/geometry/vertex_buffers.h"
#include "d3d9/resources/geometry/vertex_layouts.h"
#include "d3d9/resources/memory_mirror.h"
#include "d3d9/resources/targets/resolves.h"
#include "d3d9/resources/targets/surfaces.h"
#include "d3d9/resources/targets/writeback.h"
#include "d3d9/resources/textures/largest_textures.h"
#include "d3d9/resources/textures/texture_cache.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

// `DeviceResources` calls this from a member initialiser, at a point where only `device`, `state`
// and `format_support` are set up.
platform::ComPtr<IDirect3DTexture9> CreateWhiteTexture(IDirect3DDevice9Ex& device);

// Members are built in the order they are declared and destroyed in reverse, so each initialiser
// may use only what stands above it. `textures` takes the mirror, the format support and the white
// texture, and `resolves` takes `textures`; moving a user above its source would hand it an object
// that is not built yet.
struct DeviceResources {
  IDirect3DDevice9Ex& device;
  TrackerState& state;

  FormatSupport format_support{device};
  platform::ComPtr<IDirect3DTexture9> white_texture = CreateWhiteTexture(device);
  MemoryMirror mirror;

  VertexLayouts layouts{device};
  VertexLayouts user_layouts{device};  // used by the recording thread
  VertexBuffers vertex_buffers{device, state};
  IndexBuffers index_buffers{device, state};

  // Passed as a bare pointer: the reference is held by `white_texture`, which is declared earlier
  // and so outlives both users.
  TextureCache textures{device, state, mirror, format_support, white_texture.Get()};
  LargestTextures largest_textures{state, white_texture.Get()};

  Surfaces surfaces{device, format_support.has_intz()};
  Resolves resolves{device, state, mirror, textures};
  Writeback writeback{device};
};

}  // namespace qx4::d3d9
