// Textures and surfaces, as callers hold them. Every surface is a level of a texture, even where
// callers never see that.
#pragma once

#include <deque>

#include "d3d9/texture.h"
#include "graphics/com_object.h"

namespace platform::d3d9 {

// Joins the reference-counted interface and the texels in one object, so that one can be reached
// from the other. What differs between kinds of texture, mainly locking, is left to the derived
// classes.
template <class Interface>
class TextureObject : public graphics::ComObject<Interface, IDirect3DBaseTexture9>, public Texture {
 public:
  using Texture::Texture;

  // TextureOf casts by this value, so the shape given to Create must name the type of the class it
  // is called on.
  D3DRESOURCETYPE GetType() override { return shape().type; }
  HRESULT SetAutoGenFilterType(D3DTEXTUREFILTERTYPE filter) override {
    return SetAutomaticFilter(filter);
  }
  void GenerateMipSubLevels() override { RenewAutomaticLevels(); }
};

class FlatTexture;

// Lives inside its texture and has no count of its own: a reference to a surface keeps the whole
// texture alive, with all its other surfaces.
class Surface final : public IDirect3DSurface9 {
 public:
  Surface(FlatTexture& texture, uint32_t level) : texture_(texture), level_(level) {}

  HRESULT QueryInterface(REFIID id, void** object) override;
  ULONG AddRef() override;
  ULONG Release() override;
  HRESULT GetDesc(D3DSURFACE_DESC* desc) override;
  HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rectangle, DWORD flags) override;
  // A lock hands out the texture's own memory, so there is nothing to write back.
  HRESULT UnlockRect() override { return D3D_OK; }

  Texture& texture() const;
  uint32_t level() const { return level_; }
  VkExtent3D extent() const { return texture().layout(level_).extent; }
  DWORD usage() const { return texture().shape().usage; }

 private:
  FlatTexture& texture_;
  const uint32_t level_;
};

class FlatTexture final : public TextureObject<IDirect3DTexture9> {
 public:
  using TextureObject::TextureObject;

  // Hides Texture::Create, which is not virtual. Calling that one through the base would leave the
  // texture without surfaces.
  HRESULT Create(const TextureShape& shape);

  HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) override;
  HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) override;
  HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rectangle, DWORD flags) override;
  HRESULT UnlockRect(UINT) override { return D3D_OK; }

 private:
  // A deque does not move its elements when it grows at the end, so pointers to surfaces stay
  // valid.
  std::deque<Surface> surfaces_;
};

// Defined only here because the conversion to Texture needs the complete FlatTexture.
inline Texture& Surface::texture() const { return texture_; }

class VolumeTexture final : public TextureObject<IDirect3DVolumeTexture9> {
 public:
  using TextureObject::TextureObject;

  // A box other than null is refused by Lock, and a volume has just face 0.
  HRESULT LockBox(UINT level, D3DLOCKED_BOX* locked, const D3DBOX* box, DWORD) override {
    return Lock(0, level, box, *locked);
  }
  HRESULT UnlockBox(UINT) override { return D3D_OK; }
};

class CubeTexture final : public TextureObject<IDirect3DCubeTexture9> {
 public:
  using TextureObject::TextureObject;

  HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rectangle,
                   DWORD flags) override;
  HRESULT UnlockRect(D3DCUBEMAP_FACES, UINT) override { return D3D_OK; }
};

// The object must be one of the three classes above, as the cast is not checked.
Texture& TextureOf(IDirect3DBaseTexture9& object);

}  // namespace platform::d3d9
