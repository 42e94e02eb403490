// Factories, adapters and outputs.
//
// The driver's devices come first, as hardware. A machine that has only a software driver shows it
// twice: once as hardware, since callers want none else, and last as what it is.

#include <algorithm>
#include <string_view>

#include "adapter.h"
#include "command_queue.h"
#include "device.h"
#include "platform/dxgi.h"
#include "platform/modules.h"
#include "swap_chain.h"
#include "vertical_blank.h"

namespace platform::graphics {
namespace {

// All windows are on one display, as far as anybody here needs to know.
const auto kMonitor = reinterpret_cast<HMONITOR>(uintptr_t{1});

class Output final : public ComObject<IDXGIOutput> {
 public:
  HRESULT GetDesc(DXGI_OUTPUT_DESC* desc) override {
    if (!desc) return E_INVALIDARG;
    constexpr std::u16string_view kName = u"Display";
    *desc = {.AttachedToDesktop = TRUE, .Monitor = kMonitor};
    // The assignment above cleared the rest of DeviceName, so the seven characters copied here end
    // in a null.
    std::copy(kName.begin(), kName.end(), desc->DeviceName);
    return S_OK;
  }
  HRESULT WaitForVBlank() override {
    // Asks for the number after the latest blank's, so that a blank which has already passed does
    // not end the wait: after 41 it waits for 42.
    WaitForBlank(LastBlank() + 1);
    return S_OK;
  }
};

class Factory final : public ComObject<IDXGIFactory5, IDXGIFactory2, IDXGIFactory1> {
 public:
  HRESULT EnumAdapters(UINT index, IDXGIAdapter** adapter) override {
    IDXGIAdapter1* found = nullptr;
    const HRESULT status = EnumAdapters1(index, &found);
    if (adapter) *adapter = found;
    return status;
  }

  HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) override {
    if (!adapter) return DXGI_ERROR_INVALID_CALL;
    *adapter = nullptr;
    const std::vector<VkPhysicalDevice>& devices = VulkanInstance::Get().devices();
    const auto software = std::find_if(devices.begin(), devices.end(), [](VkPhysicalDevice each) {
      return TypeOf(each) == VK_PHYSICAL_DEVICE_TYPE_CPU;
    });
    // Relies on software devices coming after the others in the list. With two cards and a
    // software driver the count is 2: indices 0 and 1 are hardware, 2 is software and 3 is not
    // found. With a software driver alone the distance is 0 and the count is raised to 1, so index
    // 0 shows it as hardware and index 1 as software. Without devices the count stays 0 and index
    // 0 already ends the enumeration.
    const size_t hardware_count =
        std::max<size_t>(software - devices.begin(), devices.empty() ? 0 : 1);
    if (index < hardware_count) {
      *adapter = Make<Adapter>(devices[index], false).Detach();
    } else if (index == hardware_count && software != devices.end()) {
      *adapter = Make<Adapter>(*software, true).Detach();
    } else {
      return DXGI_ERROR_NOT_FOUND;
    }
    return S_OK;
  }

  BOOL IsCurrent() override { return TRUE; }
  HRESULT MakeWindowAssociation(HWND, UINT) override { return S_OK; }

  HRESULT CreateSwapChainForHwnd(IUnknown* device, HWND window, const DXGI_SWAP_CHAIN_DESC1* desc,
                                 const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                 IDXGISwapChain1** swap_chain) override {
    if (!swap_chain) return DXGI_ERROR_INVALID_CALL;
    *swap_chain = nullptr;
    // In Direct3D 12 the argument called device is the command queue that will present, so an
    // object without that interface is refused.
    ComPtr<ID3D12CommandQueue> queue;
    if (!device || !window || !desc ||
        FAILED(device->QueryInterface(IID_PPV_ARGS(queue.ReleaseAndGetAddressOf())))) {
      return DXGI_ERROR_INVALID_CALL;
    }
    ComPtr<SwapChain> created;
    // The cast relies on the queue being a CommandQueue; another implementation of the interface
    // would break it.
    const HRESULT status =
        SwapChain::Create(static_cast<CommandQueue&>(*queue), window, *desc, &created);
    *swap_chain = created.Detach();
    return status;
  }

  HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, UINT size) override {
    // Tearing is the one feature answered here, and the caller's buffer must have exactly the size
    // of a BOOL. Other questions fail and leave data as it was.
    if (feature != DXGI_FEATURE_PRESENT_ALLOW_TEARING || !data || size != sizeof(BOOL)) {
      return DXGI_ERROR_INVALID_CALL;
    }
    *static_cast<BOOL*>(data) = TRUE;
    return S_OK;
  }
};

}  // namespace

HRESULT Adapter::EnumOutputs(UINT index, IDXGIOutput** output) {
  if (!output) return E_INVALIDARG;
  *output = index == 0 ? Make<Output>().Detach() : nullptr;
  return *output ? S_OK : DXGI_ERROR_NOT_FOUND;
}

HRESULT Adapter::GetDesc(DXGI_ADAPTER_DESC* desc) {
  DXGI_ADAPTER_DESC1 whole;
  if (!desc || FAILED(GetDesc1(&whole))) return E_INVALIDARG;
  *desc = whole;
  return S_OK;
}

HRESULT Adapter::GetDesc1(DXGI_ADAPTER_DESC1* desc) {
  if (!desc) return E_INVALIDARG;
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device_, &properties);
  VkPhysicalDeviceMemoryProperties memory;
  vkGetPhysicalDeviceMemoryProperties(device_, &memory);
  *desc = {};
  const std::string_view name = properties.deviceName;  // plain ASCII
  // Copies at most 127 of the 128 characters, since the last must stay the null that clearing desc
  // put there. Each char is widened by itself, which is right for ASCII but not for longer
  // encodings.
  std::copy_n(name.begin(), std::min(name.size(), std::size(desc->Description) - 1),
              desc->Description);
  desc->VendorId = properties.vendorID;
  desc->DeviceId = properties.deviceID;
  // Adds up the heaps by kind: device-local heaps of 8 GiB and 256 MiB beside a host heap of 16
  // GiB give 8.25 GiB dedicated and 16 GiB shared.
  for (uint32_t i = 0; i < memory.memoryHeapCount; ++i) {
    const VkMemoryHeap& heap = memory.memoryHeaps[i];
    (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT ? desc->DedicatedVideoMemory
                                                  : desc->SharedSystemMemory) += heap.size;
  }
  desc->AdapterLuid.LowPart = properties.deviceID;
  desc->Flags = is_software_ ? DXGI_ADAPTER_FLAG_SOFTWARE : DXGI_ADAPTER_FLAG_NONE;
  return S_OK;
}

}  // namespace platform::graphics

using namespace platform::graphics;

HMONITOR MonitorFromWindow(HWND, DWORD) { return kMonitor; }

HRESULT CreateDXGIFactory2(UINT, REFIID id, void** factory) {
  return Return(platform::graphics::Make<Factory>(), id, factory);
}

HRESULT CreateDXGIFactory1(REFIID id, void** factory) { return CreateDXGIFactory2(0, id, factory); }

HRESULT DXGIGetDebugInterface1(UINT, REFIID, void** debug) {
  if (debug) *debug = nullptr;
  return E_NOINTERFACE;
}

HRESULT D3D12GetDebugInterface(REFIID, void** debug) {
  if (debug) *debug = nullptr;
  return E_NOINTERFACE;
}

HRESULT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL minimum_feature_level, REFIID id,
                          void** device) {
  if (device) *device = nullptr;
  const std::vector<VkPhysicalDevice>& devices = VulkanInstance::Get().devices();
  // Feature levels compare as numbers, so 11_0 and lower ones pass, while 11_1 and 12_0 are
  // refused.
  if (devices.empty() || minimum_feature_level > D3D_FEATURE_LEVEL_11_0) {
    return DXGI_ERROR_UNSUPPORTED;
  }
  // Without an adapter the first device is taken, the same one that EnumAdapters1 gives for index
  // 0.
  VkPhysicalDevice physical = devices[0];
  if (adapter) {
    platform::ComPtr<IDXGIAdapter1> known;
    if (FAILED(adapter->QueryInterface(IID_PPV_ARGS(known.ReleaseAndGetAddressOf())))) {
      return E_INVALIDARG;
    }
    physical = static_cast<Adapter&>(*known).device();
  }
  // A null device only asks whether creation would work, and S_FALSE is Direct3D's yes. The
  // question comes after the checks above, so a wrong adapter or level still fails, and no device
  // is made for it.
  if (!device) return id == platform::kInterfaceId<ID3D12Device> ? S_FALSE : E_NOINTERFACE;
  platform::ComPtr<Device> created;
  const HRESULT status = Device::Create(physical, &created);
  return FAILED(status) ? status : Return(created, id, device);
}

namespace {

// The cast to FARPROC drops the signature, so whoever looks a function up by name must cast it
// back to its exact type before the call.
const platform::ModuleFunction kDxgiFunctions[] = {
    {"CreateDXGIFactory1", reinterpret_cast<FARPROC>(CreateDXGIFactory1)},
    {"CreateDXGIFactory2", reinterpret_cast<FARPROC>(CreateDXGIFactory2)},
    {"DXGIGetDebugInterface1", reinterpret_cast<FARPROC>(DXGIGetDebugInterface1)},
};
const platform::BuiltInModule dxgi("dxgi", kDxgiFunctions);

const platform::ModuleFunction kDeviceFunctions[] = {
    {"D3D12CreateDevice", reinterpret_cast<FARPROC>(D3D12CreateDevice)},
    {"D3D12GetDebugInterface", reinterpret_cast<FARPROC>(D3D12GetDebugInterface)},
    {"D3D12SerializeRootSignature", reinterpret_cast<FARPROC>(D3D12SerializeRootSignature)},
};
const platform::BuiltInModule d3d12("D3D12", kDeviceFunctions);

}  // namespace
