/*
 * Copies level 0 of a render target into a system memory surface, locks that and hands its rows to
 * a callback. The staging surface is reused between calls, so one reader can't serve two reads at
 * once.
 */
#include "d3d9/resources/targets/target_reader.h"

#include "platform/guest_code.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

bool TargetReader::Read(IDirect3DTexture9& texture, const std::function<void(ConstRows)>& use) {
  platform::ComPtr<IDirect3DSurface9> level;
  D3DSURFACE_DESC desc;
  if (FAILED(texture.GetSurfaceLevel(0, level.ReleaseAndGetAddressOf())) ||
      FAILED(level->GetDesc(&desc))) {
    return false;
  }
  // GetRenderTargetData needs a staging surface of exactly the source's size and format. If the
  // creation fails, staging_ is null, so the next call tries again although the new size is
  // already noted.
  if (!staging_ || width_ != desc.Width || height_ != desc.Height) {
    width_ = desc.Width;
    height_ = desc.Height;
    if (FAILED(device_.CreateOffscreenPlainSurface(width_, height_, D3DFMT_A8R8G8B8,
                                                   D3DPOOL_SYSTEMMEM,
                                                   staging_.ReleaseAndGetAddressOf(), nullptr))) {
      ZUB_ERROR(Gpu, "qx4_d3d9: writeback staging ({}x{}) failed", width_, height_);
      return false;
    }
  }
  if (const HRESULT result = device_.GetRenderTargetData(level.Get(), staging_.Get());
      FAILED(result)) {
    // On a thread that is being ended the wait for the device fails, which is no error.
    if (platform::IsEnding()) return false;
    ZUB_ERROR(Gpu, "qx4_d3d9: writeback GetRenderTargetData({}x{}) failed {:#010x}", width_,
              height_, static_cast<uint32_t>(result));
    return false;
  }
  D3DLOCKED_RECT locked;
  if (FAILED(staging_->LockRect(&locked, nullptr, D3DLOCK_READONLY))) return false;
  // The rows are valid during this call alone, since the unlock follows. Steps between them have
  // to use the pitch, which can exceed width * 4.
  use({static_cast<const uint8_t*>(locked.pBits), static_cast<size_t>(locked.Pitch)});
  staging_->UnlockRect();
  return true;
}

}  // namespace qx4::d3d9
