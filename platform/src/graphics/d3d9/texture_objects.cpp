/*
 * Passes the calls that callers make on textures and surfaces to the shared Texture code, which
 * holds the texels and checks the locks. A surface adds only a level number and forwards the rest
 * to its texture. FlatTexture makes its surfaces once, in Create, and later only hands out
 * pointers to them.
 */
#include "d3d9/texture_objects.h"

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

// The slice pitch is dropped, as a rectangle has no depth. Texture::Lock clears the box even when
// it refuses, so the copy below never reads unset values.
HRESULT LockFace(const Texture& texture, uint32_t face, uint32_t level, const RECT* rectangle,
                 D3DLOCKED_RECT& locked) {
  D3DLOCKED_BOX box;
  const HRESULT status = texture.Lock(face, level, rectangle, box);
  locked = {box.RowPitch, box.pBits};
  return status;
}

}  // namespace

HRESULT Surface::QueryInterface(REFIID id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (id != kInterfaceId<IDirect3DSurface9> && id != kInterfaceId<IUnknown>) return E_NOINTERFACE;
  AddRef();
  *object = this;
  return S_OK;
}

ULONG Surface::AddRef() { return texture_.AddRef(); }
ULONG Surface::Release() { return texture_.Release(); }
HRESULT Surface::GetDesc(D3DSURFACE_DESC* desc) { return texture_.GetLevelDesc(level_, desc); }

HRESULT Surface::LockRect(D3DLOCKED_RECT* locked, const RECT* rectangle, DWORD flags) {
  return texture_.LockRect(level_, locked, rectangle, flags);
}

HRESULT FlatTexture::Create(const TextureShape& shape) {
  const HRESULT status = Texture::Create(shape);
  // A refused shape is not stored, so levels() is still 0 then and no surfaces are made.
  for (uint32_t level = 0; level < levels(); ++level) surfaces_.emplace_back(*this, level);
  return status;
}

HRESULT FlatTexture::GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) {
  if (level >= levels()) return Refuse("a texture has no such level");
  *desc = {
      .Format = shape().format,
      .Type = D3DRTYPE_SURFACE,
      .Usage = shape().usage,
      .Pool = shape().pool,
      .Width = layout(level).extent.width,
      .Height = layout(level).extent.height,
  };
  return D3D_OK;
}

HRESULT FlatTexture::GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) {
  *surface = nullptr;
  if (level >= levels()) return Refuse("a texture has no such level");
  return HandOut(ComPtr(&surfaces_[level]), surface);
}

HRESULT FlatTexture::LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rectangle, DWORD) {
  return LockFace(*this, 0, level, rectangle, *locked);
}

HRESULT CubeTexture::LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked,
                              const RECT* rectangle, DWORD) {
  return LockFace(*this, face, level, rectangle, *locked);
}

// The interface and Texture are separate bases of one object, so the cast has to go through the
// concrete class to find the right address. The type reported by GetType picks that class.
Texture& TextureOf(IDirect3DBaseTexture9& object) {
  switch (object.GetType()) {
    case D3DRTYPE_VOLUMETEXTURE:
      return static_cast<VolumeTexture&>(object);
    case D3DRTYPE_CUBETEXTURE:
      return static_cast<CubeTexture&>(object);
    default:
      return static_cast<FlatTexture&>(object);
  }
}

}  // namespace platform::d3d9
