#include "zub/ui/d3d12/d3d12_provider.h"

#include <cstdio>
#include <iterator>
#include <optional>
#include <utility>

#include "d3d12_immediate_drawer.h"
#include "platform/error.h"
#include "platform/handle.h"
#include "platform/privileges.h"
#include "platform/threads.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/core/text.h"
#include "zub/ui/d3d12/d3d12_presenter.h"
#include "zub/ui/message_box.h"

using zub::cvar::Lifecycle;

ZUB_FLAG_BOOL(d3d12_debug, false, "UI/D3D12", "Enable Direct3D 12 and DXGI debug layer")
    .lifecycle(Lifecycle::kInitOnly);
ZUB_FLAG_BOOL(d3d12_break_on_error, false, "UI/D3D12", "Break on Direct3D 12 validation errors")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(d3d12_break_on_warning, false, "UI/D3D12", "Break on Direct3D 12 validation warnings")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(d3d12_adapter, -1, "UI/D3D12",
               "Index of the DXGI adapter to use (-1 for any physical, -2 for WARP)")
    .lifecycle(Lifecycle::kInitOnly);
ZUB_FLAG_INT32(d3d12_queue_priority, 1, "UI/D3D12",
               "Graphics command queue priority (0=normal, 1=high, 2=realtime)")
    .range(0, 2)
    .lifecycle(Lifecycle::kRequiresRestart);

namespace zub::ui::d3d12 {
namespace {

constexpr char kNoDeviceMessage[] =
    "Unable to initialize Direct3D 12 graphics subsystem.\n\n"
    "Ensure that you have the latest drivers for your GPU and it supports Vulkan 1.3, on which "
    "Direct3D 12 runs here.\n\n"
    "Install your graphics card's Vulkan driver: the package mesa-vulkan-drivers, or the one from "
    "the card's maker.";

constexpr D3D_FEATURE_LEVEL kFeatureLevel = D3D_FEATURE_LEVEL_11_0;
constexpr int32_t kSoftwareAdapter = -2;

bool IsWantedAdapter(uint32_t index, const DXGI_ADAPTER_DESC1& desc) {
  const int32_t wanted = FLAGS(d3d12_adapter);
  if (wanted >= 0) return index == static_cast<uint32_t>(wanted);
  const bool is_software = desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE;
  return is_software == (wanted == kSoftwareAdapter);
}

void LogAdapter(const DXGI_ADAPTER_DESC& desc) {
  try {
    ZUB_INFO(Gpu, "DXGI adapter: {} (vendor 0x{:04X}, device 0x{:04X})",
             Utf16ToUtf8(desc.Description), desc.VendorId, desc.DeviceId);
  } catch (const ::utf8::exception&) {
    // An adapter works without a readable name, too.
  }
}

bool EnableBasePriorityPrivilege() {
  TOKEN_PRIVILEGES privileges{.PrivilegeCount = 1,
                              .Privileges = {{.Attributes = SE_PRIVILEGE_ENABLED}}};
  HANDLE token;
  if (!LookupPrivilegeValueA(nullptr, "SeIncreaseBasePriorityPrivilege",
                             &privileges.Privileges[0].Luid) ||
      !OpenProcessToken(GetCurrentProcess(), TOKEN_ADJUST_PRIVILEGES, &token)) {
    return false;
  }
  const bool enabled = AdjustTokenPrivileges(token, FALSE, &privileges, 0, nullptr, nullptr) &&
                       GetLastError() != ERROR_NOT_ALL_ASSIGNED;
  CloseHandle(token);
  return enabled;
}

INT ChooseQueuePriority() {
  const int32_t wanted = FLAGS(d3d12_queue_priority);
  if (wanted < 1) return D3D12_COMMAND_QUEUE_PRIORITY_NORMAL;
  if (wanted == 1) return D3D12_COMMAND_QUEUE_PRIORITY_HIGH;
  if (EnableBasePriorityPrivilege()) return D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME;
  ZUB_WARN(Core,
           "Failed to enable SeIncreaseBasePriorityPrivilege for global realtime Direct3D 12 "
           "command queue priority, falling back to high priority, try launching Yarvik as "
           "administrator");
  return D3D12_COMMAND_QUEUE_PRIORITY_HIGH;
}

template <class Data>
std::optional<Data> QueryFeature(ID3D12Device& device, D3D12_FEATURE feature) {
  Data data{};
  if (FAILED(device.CheckFeatureSupport(feature, &data, sizeof(data)))) return std::nullopt;
  return data;
}

const char* YesOrNo(bool value) { return value ? "yes" : "no"; }

}  // namespace

std::unique_ptr<D3D12Provider> D3D12Provider::MakeInitialized() {
  std::unique_ptr<D3D12Provider> provider(new D3D12Provider);
  if (provider->Initialize()) return provider;
  std::fprintf(stderr, "FATAL ERROR: %s\n", kNoDeviceMessage);
  ShowSimpleMessageBox(MessageBoxKind::kError, kNoDeviceMessage);
  LeaveProcess(1);
}

bool D3D12Provider::ProbeD3D12Library() { return HostLibrary().Load(u"D3D12.dll"); }

D3D12Provider::~D3D12Provider() {
  graphics_analysis_.Reset();
  direct_queue_.Reset();
  device_.Reset();
  factory_.Reset();
  ComPtr<IDXGIDebug> debug;
  if (FLAGS(d3d12_debug) && get_dxgi_debug_interface_ &&
      SUCCEEDED(get_dxgi_debug_interface_(0, IID_PPV_ARGS(debug.ReleaseAndGetAddressOf())))) {
    debug->ReportLiveObjects(DXGI_DEBUG_ALL, DXGI_DEBUG_RLO_ALL);
  }
}

std::unique_ptr<Presenter> D3D12Provider::BuildPresenter(HostGpuLossCallback on_gpu_loss) {
  auto presenter = std::make_unique<D3D12Presenter>(std::move(on_gpu_loss), *this);
  if (!presenter->InitializeSurfaceIndependent()) return nullptr;
  return presenter;
}

std::unique_ptr<ImmediateDrawer> D3D12Provider::BuildImmediateDrawer() {
  auto drawer = std::make_unique<D3D12ImmediateDrawer>(*this);
  if (!drawer->Initialize()) return nullptr;
  return drawer;
}

bool D3D12Provider::Initialize() {
  if (!LoadLibraries()) return false;
  LoadShaderTools();
  BreakOnDxgiMessages();
  const bool debug_layer = FLAGS(d3d12_debug) && EnableDebugLayer();
  if (FLAGS(d3d12_debug)) EnableDeviceRemovedData();

  if (FAILED(create_factory_(debug_layer ? DXGI_CREATE_FACTORY_DEBUG : 0,
                             IID_PPV_ARGS(factory_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core, "Failed to create a DXGI factory");
    return false;
  }
  if (!CreateDevice()) return false;
  ConfigureInfoQueue();
  if (!CreateDirectQueue()) return false;

  for (uint32_t type = 0; type < descriptor_sizes_.size(); ++type) {
    descriptor_sizes_[type] =
        device_->GetDescriptorHandleIncrementSize(static_cast<D3D12_DESCRIPTOR_HEAP_TYPE>(type));
  }
  QueryFeatures();
  get_dxgi_debug_interface_(0, IID_PPV_ARGS(graphics_analysis_.ReleaseAndGetAddressOf()));
  return true;
}

bool D3D12Provider::LoadLibraries() {
  if (!dxgi_library_.Load(u"dxgi.dll") || !d3d12_library_.Load(u"D3D12.dll")) {
    ZUB_ERROR(Core, "Failed to load dxgi.dll or D3D12.dll");
    return false;
  }
  if (!dxgi_library_.GetProc("CreateDXGIFactory2", create_factory_) ||
      !dxgi_library_.GetProc("DXGIGetDebugInterface1", get_dxgi_debug_interface_) ||
      !d3d12_library_.GetProc("D3D12GetDebugInterface", get_debug_interface_) ||
      !d3d12_library_.GetProc("D3D12CreateDevice", create_device_) ||
      !d3d12_library_.GetProc("D3D12SerializeRootSignature", serialize_root_signature_)) {
    ZUB_ERROR(Core, "Failed to get DXGI or Direct3D 12 functions");
    return false;
  }
  return true;
}

void D3D12Provider::LoadShaderTools() {
  if (!compiler_library_.Load(u"D3DCompiler_47.dll")) {
    ZUB_DEBUG(Core,
              "Failed to load D3DCompiler_47.dll, DXBC disassembly for debugging will be "
              "unavailable");
  } else if (!compiler_library_.GetProc("D3DDisassemble", disassemble_)) {
    ZUB_DEBUG(Core,
              "Failed to get D3DDisassemble from D3DCompiler_47.dll, DXBC disassembly for "
              "debugging will be unavailable");
  }

  if (!dxilconv_library_.Load(u"dxilconv.dll")) {
    ZUB_DEBUG(Core,
              "Failed to load dxilconv.dll, converted DXIL disassembly for debugging will be "
              "unavailable - DXIL may be unsupported by your OS version");
  } else if (!dxilconv_library_.GetProc("DxcCreateInstance", create_dxilconv_)) {
    ZUB_DEBUG(Core,
              "Failed to get DxcCreateInstance from dxilconv.dll, converted DXIL disassembly for "
              "debugging will be unavailable");
  }

  if (!dxcompiler_library_.Load(u"dxcompiler.dll")) {
    ZUB_DEBUG(Core,
              "Failed to load dxcompiler.dll, converted DXIL disassembly for debugging will be "
              "unavailable - if needed, download the DirectX Shader Compiler from its project's "
              "releases page and place the DLL in the Yarvik directory");
  } else if (!dxcompiler_library_.GetProc("DxcCreateInstance", create_dxcompiler_)) {
    ZUB_DEBUG(Core,
              "Failed to get DxcCreateInstance from dxcompiler.dll, converted DXIL disassembly for "
              "debugging will be unavailable");
  }
}

void D3D12Provider::BreakOnDxgiMessages() {
  if (!FLAGS(d3d12_break_on_error) && !FLAGS(d3d12_break_on_warning)) return;
  ComPtr<IDXGIInfoQueue> queue;
  if (FAILED(get_dxgi_debug_interface_(0, IID_PPV_ARGS(queue.ReleaseAndGetAddressOf())))) return;
  if (FLAGS(d3d12_break_on_error)) {
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION, TRUE);
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR, TRUE);
  }
  if (FLAGS(d3d12_break_on_warning)) {
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING, TRUE);
  }
}

bool D3D12Provider::EnableDebugLayer() {
  ComPtr<ID3D12Debug> debug;
  if (FAILED(get_debug_interface_(IID_PPV_ARGS(debug.ReleaseAndGetAddressOf())))) {
    ZUB_WARN(Core, "Failed to enable the Direct3D 12 debug layer");
    return false;
  }
  debug->EnableDebugLayer();
  return true;
}

void D3D12Provider::EnableDeviceRemovedData() {
  ComPtr<ID3D12DeviceRemovedExtendedDataSettings> settings;
  if (FAILED(get_debug_interface_(IID_PPV_ARGS(settings.ReleaseAndGetAddressOf())))) {
    ZUB_WARN(Core, "Failed to enable DRED - device removal diagnostics will be limited");
    return;
  }
  settings->SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
  settings->SetPageFaultEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
  ZUB_INFO(Core, "DRED (Device Removed Extended Data) enabled");
}

ComPtr<IDXGIAdapter1> D3D12Provider::ChooseAdapter() {
  ComPtr<IDXGIAdapter1> adapter;
  for (UINT i = 0; factory_->EnumAdapters1(i, adapter.ReleaseAndGetAddressOf()) == S_OK; ++i) {
    DXGI_ADAPTER_DESC1 desc;
    if (SUCCEEDED(adapter->GetDesc1(&desc)) && IsWantedAdapter(i, desc) &&
        SUCCEEDED(create_device_(adapter.Get(), kFeatureLevel, platform::kInterfaceId<ID3D12Device>,
                                 nullptr))) {
      return adapter;
    }
  }
  return nullptr;
}

// A software adapter that stands in for a missing card has two entries in the list of adapters: the
// one in the card's place is not marked as software, the other is.
bool D3D12Provider::IsSoftware(LUID adapter) const {
  ComPtr<IDXGIAdapter1> other;
  for (UINT i = 0; factory_->EnumAdapters1(i, other.ReleaseAndGetAddressOf()) == S_OK; ++i) {
    DXGI_ADAPTER_DESC1 desc;
    if (SUCCEEDED(other->GetDesc1(&desc)) && desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE &&
        desc.AdapterLuid.LowPart == adapter.LowPart &&
        desc.AdapterLuid.HighPart == adapter.HighPart) {
      return true;
    }
  }
  return false;
}

bool D3D12Provider::CreateDevice() {
  const ComPtr<IDXGIAdapter1> adapter = ChooseAdapter();
  if (!adapter) {
    ZUB_ERROR(Core,
              "Failed to get an adapter supporting Direct3D 12 with the feature level of at least "
              "11_0");
    return false;
  }
  DXGI_ADAPTER_DESC desc;
  if (FAILED(adapter->GetDesc(&desc))) {
    ZUB_ERROR(Core, "Failed to get the DXGI adapter description");
    return false;
  }
  adapter_vendor_id_ = desc.VendorId;
  draws_on_processor_ = IsSoftware(desc.AdapterLuid);
  LogAdapter(desc);
  if (FAILED(create_device_(adapter.Get(), kFeatureLevel,
                            IID_PPV_ARGS(device_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core, "Failed to create a Direct3D 12 feature level 11_0 device");
    return false;
  }
  return true;
}

void D3D12Provider::ConfigureInfoQueue() {
  const ComPtr<ID3D12InfoQueue> queue = device_.As<ID3D12InfoQueue>();
  if (!queue) return;
  // These messages warn of things that are valid and done on purpose.
  D3D12_MESSAGE_SEVERITY severities[] = {D3D12_MESSAGE_SEVERITY_INFO};
  D3D12_MESSAGE_ID ids[] = {253, 613, 679, 695, 820, 821};
  D3D12_INFO_QUEUE_FILTER filter{.DenyList = {.NumSeverities = std::size(severities),
                                              .pSeverityList = severities,
                                              .NumIDs = std::size(ids),
                                              .pIDList = ids}};
  queue->PushStorageFilter(&filter);
  if (FLAGS(d3d12_break_on_error)) {
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_CORRUPTION, TRUE);
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_ERROR, TRUE);
  }
  if (FLAGS(d3d12_break_on_warning)) {
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_WARNING, TRUE);
  }
}

bool D3D12Provider::CreateDirectQueue() {
  const auto create = [this](INT priority) {
    const D3D12_COMMAND_QUEUE_DESC desc{D3D12_COMMAND_LIST_TYPE_DIRECT, priority};
    return SUCCEEDED(
        device_->CreateCommandQueue(&desc, IID_PPV_ARGS(direct_queue_.ReleaseAndGetAddressOf())));
  };
  const INT priority = ChooseQueuePriority();
  if (create(priority)) return true;
  if (priority == D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME) {
    ZUB_WARN(Core,
             "Failed to create a Direct3D 12 direct command queue with global realtime priority, "
             "falling back to high priority, try launching Yarvik as administrator");
    if (create(D3D12_COMMAND_QUEUE_PRIORITY_HIGH)) return true;
  }
  ZUB_ERROR(Core, "Failed to create a Direct3D 12 direct command queue");
  return false;
}

void D3D12Provider::QueryFeatures() {
  ID3D12Device& device = *device_;
  // No option tells whether the device knows CREATE_NOT_ZEROED. It came with the same release as
  // OPTIONS7.
  if (QueryFeature<D3D12_FEATURE_DATA_D3D12_OPTIONS7>(device, D3D12_FEATURE_D3D12_OPTIONS7)) {
    features_.non_zeroed_heap_flag = D3D12_HEAP_FLAG_CREATE_NOT_ZEROED;
  }
  if (const auto options =
          QueryFeature<D3D12_FEATURE_DATA_D3D12_OPTIONS>(device, D3D12_FEATURE_D3D12_OPTIONS)) {
    features_.ps_stencil_reference = options->PSSpecifiedStencilRefSupported;
    features_.rasterizer_ordered_views = options->ROVsSupported;
    features_.resource_binding_tier = options->ResourceBindingTier;
    features_.tiled_resources_tier = options->TiledResourcesTier;
  }
  if (const auto options =
          QueryFeature<D3D12_FEATURE_DATA_D3D12_OPTIONS2>(device, D3D12_FEATURE_D3D12_OPTIONS2)) {
    features_.sample_positions_tier = options->ProgrammableSamplePositionsTier;
  }
  if (const auto options =
          QueryFeature<D3D12_FEATURE_DATA_D3D12_OPTIONS8>(device, D3D12_FEATURE_D3D12_OPTIONS8)) {
    features_.unaligned_block_textures = options->UnalignedBlockTexturesSupported;
  }
  if (const auto addresses = QueryFeature<D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT>(
          device, D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT)) {
    features_.address_bits = addresses->MaxGPUVirtualAddressBitsPerResource;
  }
  ZUB_INFO(Gpu,
           "Direct3D 12 device and OS features:\n"
           "* Max GPU virtual address bits per resource: {}\n"
           "* Non-zeroed heap creation: {}\n"
           "* Pixel-shader-specified stencil reference: {}\n"
           "* Programmable sample positions: tier {}\n"
           "* Rasterizer-ordered views: {}\n"
           "* Resource binding: tier {}\n"
           "* Tiled resources: tier {}\n"
           "* Unaligned block-compressed textures: {}",
           features_.address_bits, YesOrNo(features_.non_zeroed_heap_flag),
           YesOrNo(features_.ps_stencil_reference), features_.sample_positions_tier,
           YesOrNo(features_.rasterizer_ordered_views), features_.resource_binding_tier,
           features_.tiled_resources_tier, YesOrNo(features_.unaligned_block_textures));
}

}  // namespace zub::ui::d3d12
