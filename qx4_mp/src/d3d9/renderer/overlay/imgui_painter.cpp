/*
 * Turns ImGui's draw data into Direct3D 9 draws. Paint brings the textures up to date, sets the
 * guest's targets aside, binds the back buffer, sets the shared states once and then draws the
 * lists in a scene of its own. A texture id is the address of an entry in textures_, which ties
 * UpdateTexture to PaintList. Create needs the ImGui context to be current, since it sets flags
 * there.
 */
#include "overlay/imgui_painter.h"

#include <imgui.h>

#include <array>
#include <cstring>
#include <utility>

#include "d3d9/guest_library.h"
#include "shaders/imgui_ps.h"
#include "shaders/imgui_vs.h"

namespace qx4::d3d9 {
namespace {

using platform::ComPtr;

static_assert(sizeof(ImDrawIdx) == 2);

// UBYTE4N hands over the colour's four bytes in memory order, scaled to 0 to 1; D3DCOLOR would
// swap the first and third.
constexpr D3DVERTEXELEMENT9 kElements[] = {
    {0, offsetof(ImDrawVert, pos), D3DDECLTYPE_FLOAT2, 0, D3DDECLUSAGE_POSITION, 0},
    {0, offsetof(ImDrawVert, uv), D3DDECLTYPE_FLOAT2, 0, D3DDECLUSAGE_TEXCOORD, 0},
    {0, offsetof(ImDrawVert, col), D3DDECLTYPE_UBYTE4N, 0, D3DDECLUSAGE_COLOR, 0},
    D3DDECL_END()};

constexpr std::pair<D3DRENDERSTATETYPE, DWORD> kRenderStates[] = {
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_CULLMODE, D3DCULL_NONE},
    {D3DRS_ZENABLE, D3DZB_FALSE},
    {D3DRS_ALPHABLENDENABLE, true},
    {D3DRS_SEPARATEALPHABLENDENABLE, false},
    {D3DRS_BLENDOP, D3DBLENDOP_ADD},
    {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
    {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA},
    {D3DRS_COLORWRITEENABLE,
     D3DCOLORWRITEENABLE_RED | D3DCOLORWRITEENABLE_GREEN | D3DCOLORWRITEENABLE_BLUE},
    {D3DRS_SRGBWRITEENABLE, false},
    {D3DRS_SCISSORTESTENABLE, true}};

constexpr std::pair<D3DSAMPLERSTATETYPE, DWORD> kSamplerStates[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
    {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR},   {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
    {D3DSAMP_MIPFILTER, D3DTEXF_NONE},     {D3DSAMP_MAXMIPLEVEL, 0},
    {D3DSAMP_SRGBTEXTURE, false}};

// Unbinds the guest's targets for as long as it lives.
class TargetsSetAside {
 public:
  explicit TargetsSetAside(IDirect3DDevice9Ex& device) : device_(device) {
    for (DWORD i = 0; i < colors_.size(); ++i) {
      device.GetRenderTarget(i, colors_[i].ReleaseAndGetAddressOf());
      // Direct3D 9 does not accept a null first target, so slot 0 stays bound until Paint replaces
      // it.
      if (i != 0) device.SetRenderTarget(i, nullptr);
    }
    device.GetDepthStencilSurface(depth_.ReleaseAndGetAddressOf());
    device.SetDepthStencilSurface(nullptr);
    device.GetViewport(&viewport_);
    device.GetRenderState(D3DRS_SRGBWRITEENABLE, &writes_srgb_);
  }
  // Setting target 0 resets the viewport to the whole surface, so the viewport has to come after
  // the targets.
  ~TargetsSetAside() {
    for (DWORD i = 0; i < colors_.size(); ++i) device_.SetRenderTarget(i, colors_[i].Get());
    device_.SetDepthStencilSurface(depth_.Get());
    device_.SetViewport(&viewport_);
    device_.SetRenderState(D3DRS_SRGBWRITEENABLE, writes_srgb_);
  }
  TargetsSetAside(const TargetsSetAside&) = delete;

 private:
  IDirect3DDevice9Ex& device_;
  std::array<ComPtr<IDirect3DSurface9>, xenos::kColorTargetCount> colors_;
  ComPtr<IDirect3DSurface9> depth_;
  D3DVIEWPORT9 viewport_{};
  DWORD writes_srgb_ = false;
};

// A texture in the default pool cannot be locked without dynamic usage, so the pixels go through a
// copy in system memory. Rows are copied one by one because the two pitches may differ.
ComPtr<IDirect3DTexture9> Upload(IDirect3DDevice9Ex& device, ImTextureData& data) {
  const auto create = [&](D3DPOOL pool) {
    ComPtr<IDirect3DTexture9> texture;
    device.CreateTexture(data.Width, data.Height, 1, 0, D3DFMT_A8R8G8B8, pool,
                         texture.ReleaseAndGetAddressOf(), nullptr);
    return texture;
  };
  const ComPtr<IDirect3DTexture9> staging = create(D3DPOOL_SYSTEMMEM);
  const ComPtr<IDirect3DTexture9> texture = create(D3DPOOL_DEFAULT);
  D3DLOCKED_RECT locked;
  if (!staging || !texture || FAILED(staging->LockRect(0, &locked, nullptr, 0))) return nullptr;
  for (int y = 0; y < data.Height; ++y) {
    std::memcpy(static_cast<uint8_t*>(locked.pBits) + y * locked.Pitch, data.GetPixelsAt(0, y),
                data.GetPitch());
  }
  staging->UnlockRect(0);
  device.UpdateTexture(staging.Get(), texture.Get());
  return texture;
}

}  // namespace

std::unique_ptr<ImGuiPainter> ImGuiPainter::Create(IDirect3DDevice9Ex& device) {
  std::unique_ptr<ImGuiPainter> painter(new ImGuiPainter(device));
  if (FAILED(device.CreateVertexDeclaration(kElements,
                                            painter->declaration_.ReleaseAndGetAddressOf())) ||
      FAILED(
          device.CreateVertexShader(imgui_vs, painter->vertex_shader_.ReleaseAndGetAddressOf())) ||
      FAILED(device.CreatePixelShader(imgui_ps, painter->pixel_shader_.ReleaseAndGetAddressOf()))) {
    return nullptr;
  }
  // The first flag has ImGui pass its texture requests along with the draw data. The second lets
  // one list hold more than 65536 vertices despite 16-bit indices, by giving commands a VtxOffset.
  ImGui::GetIO().BackendFlags |=
      ImGuiBackendFlags_RendererHasTextures | ImGuiBackendFlags_RendererHasVtxOffset;
  return painter;
}

void ImGuiPainter::Paint(const ImDrawData& data) {
  // Comes before the early return, so that ImGui's requests are answered even when nothing is
  // drawn, and before the draws, which use the ids set here.
  for (ImTextureData* const texture : *data.Textures) UpdateTexture(*texture);

  ComPtr<IDirect3DSurface9> back_buffer;
  D3DSURFACE_DESC target;
  if (data.DisplaySize.x <= 0 || data.DisplaySize.y <= 0 ||
      FAILED(device_.GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO,
                                   back_buffer.ReleaseAndGetAddressOf())) ||
      FAILED(back_buffer->GetDesc(&target))) {
    return;
  }
  // Must exist before target 0 changes, or it would save the back buffer as the guest's target.
  const TargetsSetAside guest_targets(device_);
  device_.SetRenderTarget(0, back_buffer.Get());
  SetStates(data, target);
  device_.BeginScene();
  for (const ImDrawList* const list : data.CmdLists) {
    PaintList(*list, target.Width / data.DisplaySize.x, target.Height / data.DisplaySize.y);
  }
  device_.EndScene();
  device_.SetRenderState(D3DRS_SCISSORTESTENABLE, false);
}

// ImGui's textures rarely change, so a change makes the whole texture anew.
void ImGuiPainter::UpdateTexture(ImTextureData& data) {
  if (data.Status == ImTextureStatus_WantCreate || data.Status == ImTextureStatus_WantUpdates) {
    textures_[&data] = Upload(device_, data);
    // An unordered_map does not move its values when it grows, so this address holds until the
    // entry is erased, and an update swaps the texture behind the same id.
    data.SetTexID(reinterpret_cast<uintptr_t>(&textures_[&data]));
    data.SetStatus(ImTextureStatus_OK);
  } else if (data.Status == ImTextureStatus_WantDestroy) {
    textures_.erase(&data);
    data.SetTexID(ImTextureID_Invalid);
    data.SetStatus(ImTextureStatus_Destroyed);
  }
}

// A pixel is 2 / width wide in clip space, so the 1 / width in the offset is half a pixel. With
// display and target both 1280 wide, x = 640 gives 640 * 2 / 1280 - 1 - 1 / 1280 = -1 / 1280. The
// y scale is negative because ImGui's y grows downwards.
void ImGuiPainter::SetStates(const ImDrawData& data, const D3DSURFACE_DESC& target) {
  // ImGui has a pixel's corner where the device has its centre.
  const Vector scale_and_offset[] = {{2 / data.DisplaySize.x, -2 / data.DisplaySize.y, 0, 0},
                                     {-1 - 1.0f / target.Width, 1 + 1.0f / target.Height, 0, 1}};
  device_.SetVertexDeclaration(declaration_.Get());
  device_.SetVertexShader(vertex_shader_.Get());
  device_.SetVertexShaderConstantF(0, scale_and_offset[0].data(), std::size(scale_and_offset));
  device_.SetPixelShader(pixel_shader_.Get());
  for (const auto& [state, value] : kRenderStates) device_.SetRenderState(state, value);
  for (const auto& [state, value] : kSamplerStates) device_.SetSamplerState(0, state, value);
}

// Clip rectangles are in display units and the scissor is in target pixels. With a display 1280
// wide and a target of 1920, x_scale is 1.5, and a left edge of 101 becomes 151.5, cut to 151.
void ImGuiPainter::PaintList(const ImDrawList& list, float x_scale, float y_scale) {
  for (const ImDrawCmd& command : list.CmdBuffer) {
    const ImVec4& clip = command.ClipRect;
    const RECT scissor = {LONG(clip.x * x_scale), LONG(clip.y * y_scale), LONG(clip.z * x_scale),
                          LONG(clip.w * y_scale)};
    if (!command.ElemCount || scissor.left >= scissor.right || scissor.top >= scissor.bottom) {
      continue;
    }
    device_.SetScissorRect(&scissor);
    device_.SetTexture(0, reinterpret_cast<ComPtr<IDirect3DTexture9>*>(command.GetTexID())->Get());
    // The vertex pointer already starts at VtxOffset, so the count is what remains: 70000 vertices
    // and an offset of 60000 leave 10000. The call reads both arrays before it returns, and
    // unbinds stream 0 and the index buffer.
    device_.DrawIndexedPrimitiveUP(D3DPT_TRIANGLELIST, 0, list.VtxBuffer.Size - command.VtxOffset,
                                   command.ElemCount / 3, &list.IdxBuffer[command.IdxOffset],
                                   D3DFMT_INDEX16, &list.VtxBuffer[command.VtxOffset],
                                   sizeof(ImDrawVert));
  }
}

}  // namespace qx4::d3d9
