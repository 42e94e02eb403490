// Direct3D 9's first object. Its one adapter is the graphics device that Direct3D 12 has too.

#include "d3d9/device.h"
#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

// It holds the graphics device for as long as it lives, and builds every Direct3D 9 device on that
// one.
class Direct3D final : public graphics::ComObject<IDirect3D9Ex, IDirect3D9> {
 public:
  explicit Direct3D(ComPtr<graphics::Device> shared) : shared_(std::move(shared)) {}

  HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) override {
    // Apart from the format, the fields of the mode become 0.
    if (adapter != D3DADAPTER_DEFAULT) return RefuseAdapter();
    *mode = {.Format = D3DFMT_X8R8G8B8};
    return D3D_OK;
  }

  HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE device_type, D3DFORMAT, DWORD usage,
                            D3DRESOURCETYPE type, D3DFORMAT format) override {
    // The adapter's own format has no name in the list of parameters and plays no part in the
    // answer.
    if (adapter != D3DADAPTER_DEFAULT || device_type != D3DDEVTYPE_HAL) return RefuseAdapter();
    return CheckFormat(shared_->vulkan(), format, type, usage);
  }

  HRESULT CreateDeviceEx(UINT adapter, D3DDEVTYPE device_type, HWND focus_window,
                         DWORD behavior_flags, D3DPRESENT_PARAMETERS* parameters, D3DDISPLAYMODEEX*,
                         IDirect3DDevice9Ex** result) override {
    *result = nullptr;
    if (adapter != D3DADAPTER_DEFAULT || device_type != D3DDEVTYPE_HAL) return RefuseAdapter();
    const D3DDEVICE_CREATION_PARAMETERS creation{adapter, device_type, focus_window,
                                                 behavior_flags};
    const ComPtr<Device> device = graphics::Make<Device>(*this, *shared_, creation);
    // If this fails, the local pointer lets go of the device on return, and the caller is left
    // with the null written at the start.
    const HRESULT status = device->CreateFrame(*parameters);
    return FAILED(status) ? status : HandOut(device, result);
  }

 private:
  static HRESULT RefuseAdapter() { return Refuse("there is no such adapter or type of device"); }

  const ComPtr<graphics::Device> shared_;
};

}  // namespace
}  // namespace platform::d3d9

HRESULT Direct3DCreate9Ex(UINT sdk_version, IDirect3D9Ex** direct3d) {
  using namespace platform;
  *direct3d = nullptr;
  ComPtr<graphics::Device> shared;
  // The version is tested first, so a wrong one never asks for the shared device. Both failures
  // give the same code.
  if (sdk_version != D3D_SDK_VERSION || FAILED(graphics::Device::Share(&shared))) {
    return D3DERR_NOTAVAILABLE;
  }
  return d3d9::HandOut(graphics::Make<d3d9::Direct3D>(std::move(shared)), direct3d);
}
