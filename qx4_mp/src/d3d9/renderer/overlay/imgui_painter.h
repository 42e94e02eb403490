// Draws what Dear ImGui has made of a frame into the device's back buffer.
#pragma once

#include <memory>
#include <unordered_map>

#include "platform/d3d9.h"

struct ImDrawData;
struct ImDrawList;
struct ImTextureData;

namespace qx4::d3d9 {

class ImGuiPainter {
 public:
  // Null when the device refuses.
  static std::unique_ptr<ImGuiPainter> Create(IDirect3DDevice9Ex& device);

  // Called outside of a scene. Restores the targets, the viewport and the states that draws do not
  // set for themselves, and leaves all other states changed.
  void Paint(const ImDrawData& data);

 private:
  explicit ImGuiPainter(IDirect3DDevice9Ex& device) : device_(device) {}

  void UpdateTexture(ImTextureData& data);
  void SetStates(const ImDrawData& data, const D3DSURFACE_DESC& target);
  void PaintList(const ImDrawList& list, float x_scale, float y_scale);

  IDirect3DDevice9Ex& device_;
  platform::ComPtr<IDirect3DVertexDeclaration9> declaration_;
  platform::ComPtr<IDirect3DVertexShader9> vertex_shader_;
  platform::ComPtr<IDirect3DPixelShader9> pixel_shader_;
  std::unordered_map<const ImTextureData*, platform::ComPtr<IDirect3DTexture9>> textures_;
};

}  // namespace qx4::d3d9
