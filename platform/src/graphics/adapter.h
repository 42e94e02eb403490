// A graphics card, or the software that stands in for one.
#pragma once

#include "com_object.h"
#include "vulkan_device.h"

namespace platform::graphics {

class Adapter final : public ComObject<IDXGIAdapter1, IDXGIAdapter> {
 public:
  Adapter(VkPhysicalDevice device, bool is_software) : device_(device), is_software_(is_software) {}

  HRESULT EnumOutputs(UINT index, IDXGIOutput** output) override;
  HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) override;
  HRESULT GetDesc1(DXGI_ADAPTER_DESC1* desc) override;

  VkPhysicalDevice device() const { return device_; }

 private:
  const VkPhysicalDevice device_;
  const bool is_software_;
};

}  // namespace platform::graphics
