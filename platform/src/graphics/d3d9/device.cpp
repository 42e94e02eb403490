// The device's life, its frames, and what it makes.

#include "d3d9/device.h"

#include <algorithm>

#include "d3d9/query.h"
#include "d3d9/results.h"
#include "d3d9/transfers.h"

namespace platform::d3d9 {
namespace {

using graphics::Make;

// Hands a new object out if it can be set up with the arguments.
template <class Object, class Interface, class... Arguments>
HRESULT Create(ComPtr<Object> object, Interface** result, const Arguments&... arguments) {
  // On success Detach passes the object's one reference to the caller. On failure the ComPtr still
  // holds it and frees the half-made object on return.
  const HRESULT status = object->Create(arguments...);
  *result = FAILED(status) ? nullptr : object.Detach();
  return status;
}

// Clears the out pointer before refusing, so the caller is not left with a stale one.
template <class Interface>
HRESULT RefuseToCreate(Interface** result, const char* reason) {
  *result = nullptr;
  return Refuse(reason);
}

constexpr const char* kNotShared = "resources are not shared";

// The cast is unchecked, so a surface passed in must be one of this implementation's own.
const Surface& SurfaceOf(IDirect3DSurface9* surface) { return *static_cast<Surface*>(surface); }

}  // namespace

Device::Device(IDirect3D9& direct3d, graphics::Device& shared,
               const D3DDEVICE_CREATION_PARAMETERS& creation)
    : direct3d_(&direct3d), creation_(creation), recorder_(std::make_shared<Recorder>(shared)) {}

Device::~Device() {
  // The repeater captures this device, so it is removed before anything is torn down. Flushing
  // then hands over what is still recorded, and draining the queue waits for it, before the
  // members that this work may use are destroyed.
  if (window_) window_->SetFrameRepeater(nullptr);
  const auto lock = recorder_->Lock();
  recorder_->Flush();
  recorder_->queue().Drain();
}

// Makes the back buffer first, then the optional depth buffer, and the window's images last. A
// failure returns at once, so the window gets no repeater for a device whose surfaces could not be
// made.
HRESULT Device::CreateFrame(const D3DPRESENT_PARAMETERS& parameters) {
  if (!parameters.Windowed || parameters.BackBufferFormat != D3DFMT_A8R8G8B8 ||
      parameters.BackBufferCount > 1 || parameters.MultiSampleType != D3DMULTISAMPLE_NONE ||
      parameters.SwapEffect != D3DSWAPEFFECT_DISCARD ||
      parameters.PresentationInterval != D3DPRESENT_INTERVAL_IMMEDIATE) {
    return Refuse("a device presents one plain A8R8G8B8 buffer to a window, without waiting");
  }
  const UINT width = parameters.BackBufferWidth;
  const UINT height = parameters.BackBufferHeight;
  HRESULT status = CreateSurface(width, height, D3DUSAGE_RENDERTARGET, parameters.BackBufferFormat,
                                 D3DPOOL_DEFAULT, back_buffer_.ReleaseAndGetAddressOf(), nullptr);
  if (FAILED(status)) return status;
  SetRenderTarget(0, back_buffer_.Get());

  if (parameters.EnableAutoDepthStencil) {
    ComPtr<IDirect3DSurface9> depth;
    status = CreateSurface(width, height, D3DUSAGE_DEPTHSTENCIL, parameters.AutoDepthStencilFormat,
                           D3DPOOL_DEFAULT, depth.ReleaseAndGetAddressOf(), nullptr);
    if (FAILED(status)) return status;
    SetDepthStencilSurface(depth.Get());
    // Direct3D 9 documents the depth test as on from the start when the device makes its own depth
    // buffer.
    SetRenderState(D3DRS_ZENABLE, D3DZB_TRUE);
  }
  // Without a device window the focus window is used. If there is neither, the device still draws,
  // but presenting shows nothing.
  window_ = parameters.hDeviceWindow ? parameters.hDeviceWindow : creation_.hFocusWindow;
  if (window_) {
    window_images_ =
        graphics::WindowImages::Create(recorder_->queue(), *window_, DXGI_SCALING_STRETCH);
    // This comes after the images and the back buffer exist, because the window may ask for a
    // repeat from now on.
    window_->SetFrameRepeater([this] { RepeatLastFrame(); });
  }
  return D3D_OK;
}

HRESULT Device::GetDirect3D(IDirect3D9** direct3d) { return HandOut(direct3d_, direct3d); }

HRESULT Device::GetCreationParameters(D3DDEVICE_CREATION_PARAMETERS* parameters) {
  *parameters = creation_;
  return D3D_OK;
}

// Fields that are not named here become zero, so the caller sees anisotropic minification and its
// limit and no other abilities.
HRESULT Device::GetDeviceCaps(D3DCAPS9* caps) {
  *caps = {
      .TextureFilterCaps = D3DPTFILTERCAPS_MINFANISOTROPIC,
      .MaxAnisotropy = static_cast<DWORD>(recorder_->vulkan().limits().maxSamplerAnisotropy),
  };
  return D3D_OK;
}

// An estimate in whole MiB, as documented.
UINT Device::GetAvailableTextureMem() {
  // This is 4095 MiB, the most whole MiB that fit in 32 bits. It serves both as the upper limit
  // and as the mask that drops a partial MiB.
  constexpr UINT kWholeMiB = 0xFFF00000;
  const VkPhysicalDeviceMemoryProperties& memory = recorder_->vulkan().abilities().memory;
  uint64_t all = 0;
  for (const VkMemoryHeap& heap : std::span(memory.memoryHeaps, memory.memoryHeapCount)) {
    // Takes the largest device-local heap, not the sum of them.
    if (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT) all = std::max(all, heap.size);
  }
  all = std::min<uint64_t>(all, kWholeMiB);
  // The inner minimum keeps the difference from going below zero when textures take more than the
  // limit. With 4095 MiB in all and 100.5 MiB of textures, 3994.5 remain, which the mask rounds
  // down to 3994.
  return static_cast<UINT>(all - std::min<uint64_t>(all, recorder_->texture_bytes())) & kWholeMiB;
}

HRESULT Device::GetBackBuffer(UINT swap_chain, UINT index, D3DBACKBUFFER_TYPE,
                              IDirect3DSurface9** surface) {
  if (swap_chain || index) return RefuseToCreate(surface, "there is one back buffer");
  return HandOut(back_buffer_, surface);
}

// Resources

template <class Object, class Interface>
HRESULT Device::CreateTextureObject(const TextureShape& shape, Interface** texture,
                                    HANDLE* shared) {
  // The 2D, volume and cube calls all end here. They differ in the object's class and in the
  // shape, where a flat texture has depth 1 and a cube uses its edge as both width and height.
  if (shared) return RefuseToCreate(texture, kNotShared);
  return Create(Make<Object>(recorder_), texture, shape);
}

HRESULT Device::CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                              D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) {
  return CreateTextureObject<FlatTexture>(
      {D3DRTYPE_TEXTURE, {width, height, 1}, levels, usage, format, pool}, texture, shared);
}

HRESULT Device::CreateVolumeTexture(UINT width, UINT height, UINT depth, UINT levels, DWORD usage,
                                    D3DFORMAT format, D3DPOOL pool,
                                    IDirect3DVolumeTexture9** texture, HANDLE* shared) {
  return CreateTextureObject<VolumeTexture>(
      {D3DRTYPE_VOLUMETEXTURE, {width, height, depth}, levels, usage, format, pool}, texture,
      shared);
}

HRESULT Device::CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format,
                                  D3DPOOL pool, IDirect3DCubeTexture9** texture, HANDLE* shared) {
  return CreateTextureObject<CubeTexture>(
      {D3DRTYPE_CUBETEXTURE, {edge, edge, 1}, levels, usage, format, pool}, texture, shared);
}

// A surface is level 0 of a texture made with one level, so surfaces pass the same checks as
// textures. The local reference to the texture ends on return, while later code still reaches the
// texture through the surface.
HRESULT Device::CreateSurface(UINT width, UINT height, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DSurface9** surface, HANDLE* shared) {
  *surface = nullptr;
  ComPtr<IDirect3DTexture9> texture;
  const HRESULT status = CreateTexture(width, height, 1, usage, format, pool,
                                       texture.ReleaseAndGetAddressOf(), shared);
  return FAILED(status) ? status : texture->GetSurfaceLevel(0, surface);
}

HRESULT Device::CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                          D3DMULTISAMPLE_TYPE samples, DWORD, BOOL,
                                          IDirect3DSurface9** surface, HANDLE* shared) {
  if (samples != D3DMULTISAMPLE_NONE) return RefuseToCreate(surface, "there is no multisampling");
  return CreateSurface(width, height, D3DUSAGE_DEPTHSTENCIL, format, D3DPOOL_DEFAULT, surface,
                       shared);
}

HRESULT Device::CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                            IDirect3DSurface9** surface, HANDLE* shared) {
  return CreateSurface(width, height, 0, format, pool, surface, shared);
}

HRESULT Device::CreateVertexBuffer(UINT size, DWORD usage, DWORD, D3DPOOL pool,
                                   IDirect3DVertexBuffer9** buffer, HANDLE* shared) {
  if (shared) return RefuseToCreate(buffer, kNotShared);
  return Create(Make<VertexBuffer>(recorder_), buffer, size, usage, pool);
}

HRESULT Device::CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DIndexBuffer9** buffer, HANDLE* shared) {
  if (shared) return RefuseToCreate(buffer, kNotShared);
  // IndexSize is 0 for other formats. Refusing them here is what lets an indexed draw divide the
  // buffer's size by it.
  if (!IndexSize(format)) return RefuseToCreate(buffer, "indices have 16 or 32 bits");
  return Create(Make<IndexBuffer>(recorder_, format), buffer, size, usage, pool);
}

HRESULT Device::CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                        IDirect3DVertexDeclaration9** declaration) {
  return Create(Make<Declaration>(), declaration, elements);
}

HRESULT Device::CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) {
  // The last argument tells the shared setup which kind of shader to expect: false for vertex
  // shaders, true for pixel shaders.
  return Create(Make<VertexShader>(), shader, tokens, false);
}

HRESULT Device::CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) {
  return Create(Make<PixelShader>(), shader, tokens, true);
}

HRESULT Device::CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) {
  *query = nullptr;
  // Other query types get the plain code that Direct3D 9 has for an unsupported query, not a
  // refusal.
  if (type != D3DQUERYTYPE_OCCLUSION) return D3DERR_NOTAVAILABLE;
  return HandOut(Make<Query>(recorder_), query);
}

// Copies and frames

HRESULT Device::UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) {
  if (!source || !target) return Refuse("an update needs two textures");
  const auto lock = recorder_->Lock();
  // The copies are recorded into the open batch, so the recorder must be open first, and the lock
  // is held until recording ends. StretchRect and GetRenderTargetData follow the same order.
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  return Update(*recorder_, TextureOf(*source), TextureOf(*target));
}

HRESULT Device::StretchRect(IDirect3DSurface9* source, const RECT* source_rectangle,
                            IDirect3DSurface9* target, const RECT* target_rectangle,
                            D3DTEXTUREFILTERTYPE filter) {
  if (!source || !target) return Refuse("a copy needs two surfaces");
  const auto lock = recorder_->Lock();
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  return Stretch(*recorder_, SurfaceOf(source), source_rectangle, SurfaceOf(target),
                 target_rectangle, filter);
}

HRESULT Device::GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* target) {
  if (!source || !target) return Refuse("a copy needs two surfaces");
  const auto lock = recorder_->Lock();
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  return ReadBack(*recorder_, SurfaceOf(source), SurfaceOf(target));
}

// The queue copies the back buffer between this frame's batch and the next one.
HRESULT Device::PresentEx(const RECT* source_rectangle, const RECT* target_rectangle,
                          HWND window_override, const RGNDATA* dirty_region, DWORD flags) {
  // Parts of a frame, other windows and flags are refused before the lock is taken, so such a call
  // leaves the current batch as it was.
  if (source_rectangle || target_rectangle || window_override || dirty_region || flags) {
    return Refuse("a whole frame is presented to the whole window");
  }
  const auto lock = recorder_->Lock();
  // Even an empty batch keeps the caller from running ahead of the window.
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  // Flushing comes before showing, so that the frame's draws reach the queue ahead of the copy of
  // the back buffer.
  recorder_->Flush();
  // Read after the flush, this is the number of the batch that the next frame records into. If the
  // frame was batch 41, it is 42.
  batch_after_frame_ = recorder_->batch();
  ShowBackBuffer();
  return D3D_OK;
}

// Once a part of the next frame has gone to the queue, the last one is no longer there to repeat.
void Device::RepeatLastFrame() {
  const auto lock = recorder_->Lock();
  // As long as the number is the same, nothing of the next frame was flushed and the back buffer
  // still holds the last one. The lock keeps another thread from flushing between the check and
  // the present.
  if (recorder_->batch() == batch_after_frame_) ShowBackBuffer();
}

void Device::ShowBackBuffer() {
  // A device without a window has no images to present to, and its frames are flushed all the
  // same.
  if (!window_images_) return;
  recorder_->queue().Present(*window_images_, SurfaceOf(back_buffer_.Get()).texture().image(),
                             graphics::FrameChange::kNewestAtBlank);
}

}  // namespace platform::d3d9
