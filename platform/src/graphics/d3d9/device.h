// The Direct3D 9 device: checks what it is told, keeps it in its state, and passes the work on.
#pragma once

#include <memory>

#include "d3d9/drawing.h"
#include "graphics/window_images.h"

namespace platform::d3d9 {

// Calls that record or draw hold the recorder's lock throughout, which also guards the state
// below. Buffers, textures and queries get the recorder itself when they are made, so they do
// their own locking and recording without the device.
class Device final : public graphics::ComObject<IDirect3DDevice9Ex> {
 public:
  Device(IDirect3D9& direct3d, graphics::Device& shared,
         const D3DDEVICE_CREATION_PARAMETERS& creation);

  // Call this once, right after construction and before the device is handed out. The constructor
  // only stores its arguments, so until this succeeds there may be no back buffer, depth buffer or
  // window.
  HRESULT CreateFrame(const D3DPRESENT_PARAMETERS& parameters);

  HRESULT GetDirect3D(IDirect3D9** direct3d) override;
  HRESULT GetCreationParameters(D3DDEVICE_CREATION_PARAMETERS* parameters) override;
  HRESULT GetDeviceCaps(D3DCAPS9* caps) override;
  UINT GetAvailableTextureMem() override;
  HRESULT GetBackBuffer(UINT swap_chain, UINT index, D3DBACKBUFFER_TYPE type,
                        IDirect3DSurface9** surface) override;

  HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                        D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) override;
  HRESULT CreateVolumeTexture(UINT width, UINT height, UINT depth, UINT levels, DWORD usage,
                              D3DFORMAT format, D3DPOOL pool, IDirect3DVolumeTexture9** texture,
                              HANDLE* shared) override;
  HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                            IDirect3DCubeTexture9** texture, HANDLE* shared) override;
  // The quality and discard arguments are ignored, and any multisampling is refused.
  HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                    D3DMULTISAMPLE_TYPE samples, DWORD quality, BOOL discard,
                                    IDirect3DSurface9** surface, HANDLE* shared) override;
  HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DSurface9** surface, HANDLE* shared) override;
  // The vertex format is ignored, as the buffer keeps only bytes.
  HRESULT CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool,
                             IDirect3DVertexBuffer9** buffer, HANDLE* shared) override;
  HRESULT CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                            IDirect3DIndexBuffer9** buffer, HANDLE* shared) override;
  HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                  IDirect3DVertexDeclaration9** declaration) override;
  HRESULT CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) override;
  HRESULT CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) override;
  HRESULT CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) override;

  HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* surface) override;
  HRESULT GetRenderTarget(DWORD index, IDirect3DSurface9** surface) override;
  HRESULT SetDepthStencilSurface(IDirect3DSurface9* surface) override;
  HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) override;
  HRESULT SetViewport(const D3DVIEWPORT9* viewport) override;
  HRESULT GetViewport(D3DVIEWPORT9* viewport) override;
  HRESULT SetScissorRect(const RECT* rectangle) override;

  HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
  HRESULT GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) override;
  HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override;
  HRESULT SetTexture(DWORD sampler, IDirect3DBaseTexture9* texture) override;
  HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override;
  HRESULT SetFVF(DWORD fvf) override;
  HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset,
                          UINT stride) override;
  HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override;
  HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override;
  HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override;
  HRESULT SetVertexShaderConstantF(UINT first, const float* values, UINT count) override;
  HRESULT SetPixelShaderConstantF(UINT first, const float* values, UINT count) override;

  HRESULT BeginScene() override;
  HRESULT EndScene() override;
  HRESULT Clear(DWORD count, const D3DRECT* rectangles, DWORD flags, D3DCOLOR color, float depth,
                DWORD stencil) override;
  HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT first_vertex, UINT primitives) override;
  // The index range that the caller promises, min_index and vertex_count, is ignored here. Only
  // the buffer's size limits the draw.
  HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT base_vertex, UINT min_index,
                               UINT vertex_count, UINT first_index, UINT primitives) override;
  HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices,
                          UINT stride) override;
  // Here the range does matter, because it tells how many vertices to copy from the caller's
  // memory. Both calls with the caller's own vertices leave stream 0 empty after drawing, and this
  // one also unsets the indices.
  HRESULT DrawIndexedPrimitiveUP(D3DPRIMITIVETYPE type, UINT min_index, UINT vertex_count,
                                 UINT primitives, const void* indices, D3DFORMAT index_format,
                                 const void* vertices, UINT stride) override;

  HRESULT UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) override;
  HRESULT StretchRect(IDirect3DSurface9* source, const RECT* source_rectangle,
                      IDirect3DSurface9* target, const RECT* target_rectangle,
                      D3DTEXTUREFILTERTYPE filter) override;
  HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* target) override;
  // Only a whole frame for the device's own window is accepted: all pointers and the override must
  // be null, and the flags 0.
  HRESULT PresentEx(const RECT* source_rectangle, const RECT* target_rectangle,
                    HWND window_override, const RGNDATA* dirty_region, DWORD flags) override;

 private:
  // Private, since the device ends with its last COM reference and must not be deleted or put on
  // the stack.
  ~Device() override;

  template <class Object, class Interface>
  HRESULT CreateTextureObject(const TextureShape& shape, Interface** texture, HANDLE* shared);
  // Serves the back buffer, depth buffers and plain surfaces, which differ only in usage, format
  // and pool.
  HRESULT CreateSurface(UINT width, UINT height, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                        IDirect3DSurface9** surface, HANDLE* shared);
  // The caller holds the recorder's lock.
  void ShowBackBuffer();
  // Called by the window, not the application, so it takes the lock itself.
  void RepeatLastFrame();
  TextureUnit* FindUnit(DWORD sampler);
  HRESULT SetConstants(Stage& stage, UINT limit, UINT first, const float* values, UINT count);
  // Opens the recorder, and counts the draw's vertices or indices.
  HRESULT BeginDraw(D3DPRIMITIVETYPE type, UINT primitives, Draw& draw);
  // Needs a draw that BeginDraw has filled in. The count is of vertices to copy, which for an
  // indexed draw differs from the count in the draw, and has 64 bits so that the sum of two UINTs
  // fits.
  HRESULT DrawOwnVertices(Draw& draw, const void* vertices, uint64_t count, UINT stride);

  const ComPtr<IDirect3D9> direct3d_;
  const D3DDEVICE_CREATION_PARAMETERS creation_;
  // Shared with the objects made from it, which may outlive the device. It must stay declared
  // before drawing_, whose initializer dereferences it.
  const std::shared_ptr<Recorder> recorder_;
  // Presenting shows this surface, whatever render target is set at the time.
  ComPtr<IDirect3DSurface9> back_buffer_;
  // Null if the device was made without a window. The destructor needs it to remove the repeater.
  HWND window_ = nullptr;
  std::unique_ptr<graphics::WindowImages> window_images_;

  // Under the recorder's lock.
  State state_;
  // Holds references to the recorder and the state, so both must be declared above it.
  Drawing drawing_{*recorder_, state_};
  // Draws are refused while this is false, but clears and copies are not.
  bool is_in_scene_ = false;
  // Compared with the recorder's current batch to tell whether the last frame can still be
  // repeated.
  uint64_t batch_after_frame_ = 0;
};

}  // namespace platform::d3d9
