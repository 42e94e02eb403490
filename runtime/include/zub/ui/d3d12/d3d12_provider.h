// The program's one Direct3D 12 device, its one queue, and what the device can do.
//
// Nothing here changes after MakeInitialized, so every thread reads it without a lock.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/d3d12.h"
#include "zub/core/flags.h"
#include "zub/ui/graphics_provider.h"
#include "zub/ui/host_library.h"

ZUB_DECLARE_BOOL(d3d12_debug);

namespace zub::ui::d3d12 {

using platform::ComPtr;

class D3D12Provider final : public GraphicsProvider {
 public:
  using SerializeRootSignatureFunction = decltype(&D3D12SerializeRootSignature);
  using DisassembleFunction = HRESULT (*)(LPCVOID code, SIZE_T size, UINT flags, LPCSTR comments,
                                          ID3DBlob** disassembly);
  using DxcCreateInstanceFunction = HRESULT (*)(const GUID& class_id, REFIID id, void** object);

  // Never null: without a device the user is told what to install, and the process ends.
  static std::unique_ptr<D3D12Provider> MakeInitialized();
  static bool ProbeD3D12Library();

  ~D3D12Provider() override;

  std::unique_ptr<Presenter> BuildPresenter(HostGpuLossCallback on_gpu_loss) override;
  std::unique_ptr<ImmediateDrawer> BuildImmediateDrawer() override;
  bool DrawsOnProcessor() const override { return draws_on_processor_; }

  IDXGIFactory2* GetDxgiFactory() const { return factory_.Get(); }
  ID3D12Device* GetDevice() const { return device_.Get(); }
  ID3D12CommandQueue* GetDirectQueue() const { return direct_queue_.Get(); }
  // Null unless a graphics debugger that captures on request is attached.
  IDXGraphicsAnalysis* GetGraphicsAnalysis() const { return graphics_analysis_.Get(); }

  uint32_t GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE type) const {
    return descriptor_sizes_[type];
  }
  // The handle, CPU or GPU, that lies `index` descriptors behind `start` in a heap of that type.
  template <class Handle>
  Handle OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE type, Handle start, uint32_t index) const {
    return {start.ptr + uint64_t{index} * GetDescriptorSize(type)};
  }
  template <class Handle>
  Handle OffsetViewDescriptor(Handle start, uint32_t index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, start, index);
  }
  template <class Handle>
  Handle OffsetSamplerDescriptor(Handle start, uint32_t index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, start, index);
  }

  uint32_t GetAdapterVendorId() const { return adapter_vendor_id_; }
  // For heaps and committed resources whose first contents nobody reads.
  D3D12_HEAP_FLAGS GetNonZeroedHeapFlag() const { return features_.non_zeroed_heap_flag; }
  uint32_t GetProgrammableSamplePositionsTier() const { return features_.sample_positions_tier; }
  uint32_t GetResourceBindingTier() const { return features_.resource_binding_tier; }
  uint32_t GetTiledResourcesTier() const { return features_.tiled_resources_tier; }
  uint32_t GetMaxGpuVirtualAddressBitsPerResource() const { return features_.address_bits; }
  bool IsPsSpecifiedStencilReferenceSupported() const { return features_.ps_stencil_reference; }
  bool AreRasterizerOrderedViewsSupported() const { return features_.rasterizer_ordered_views; }
  bool AreUnalignedBlockTexturesSupported() const { return features_.unaligned_block_textures; }

  SerializeRootSignatureFunction GetSerializeRootSignatureFunction() const {
    return serialize_root_signature_;
  }
  // These functions make listings of shaders. Each is null when its library is missing.
  DisassembleFunction GetDisassembleFunction() const { return disassemble_; }
  DxcCreateInstanceFunction GetDxilconvCreateInstanceFunction() const { return create_dxilconv_; }
  DxcCreateInstanceFunction GetDxcompilerCreateInstanceFunction() const {
    return create_dxcompiler_;
  }

 private:
  // What the device can do. The initial values hold where it does not answer.
  struct Features {
    D3D12_HEAP_FLAGS non_zeroed_heap_flag = D3D12_HEAP_FLAG_NONE;
    uint32_t sample_positions_tier = 0;
    uint32_t resource_binding_tier = 1;
    uint32_t tiled_resources_tier = 0;
    uint32_t address_bits = 0;
    bool ps_stencil_reference = false;
    bool rasterizer_ordered_views = false;
    bool unaligned_block_textures = false;
  };

  D3D12Provider() = default;

  bool Initialize();
  bool LoadLibraries();
  void LoadShaderTools();
  void BreakOnDxgiMessages();
  bool EnableDebugLayer();
  void EnableDeviceRemovedData();
  ComPtr<IDXGIAdapter1> ChooseAdapter();
  bool IsSoftware(LUID adapter) const;
  bool CreateDevice();
  void ConfigureInfoQueue();
  bool CreateDirectQueue();
  void QueryFeatures();

  HostLibrary dxgi_library_;
  decltype(&CreateDXGIFactory2) create_factory_ = nullptr;
  decltype(&DXGIGetDebugInterface1) get_dxgi_debug_interface_ = nullptr;
  HostLibrary d3d12_library_;
  decltype(&D3D12GetDebugInterface) get_debug_interface_ = nullptr;
  decltype(&D3D12CreateDevice) create_device_ = nullptr;
  SerializeRootSignatureFunction serialize_root_signature_ = nullptr;
  HostLibrary compiler_library_;
  DisassembleFunction disassemble_ = nullptr;
  HostLibrary dxilconv_library_;
  DxcCreateInstanceFunction create_dxilconv_ = nullptr;
  HostLibrary dxcompiler_library_;
  DxcCreateInstanceFunction create_dxcompiler_ = nullptr;

  ComPtr<IDXGIFactory2> factory_;
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> direct_queue_;
  ComPtr<IDXGraphicsAnalysis> graphics_analysis_;
  std::array<uint32_t, D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES> descriptor_sizes_{};
  uint32_t adapter_vendor_id_ = 0;
  bool draws_on_processor_ = false;
  Features features_;
};

}  // namespace zub::ui::d3d12
