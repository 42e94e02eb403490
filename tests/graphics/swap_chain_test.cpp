// Factories, adapters and swap chains, with a window that has no display.
#include <chrono>

#include "graphics_test.h"
#include "platform/modules.h"

namespace {

using namespace test_device;

class HiddenWindow final : public platform::PresentationSurface {
 public:
  uint64_t CreateVulkanSurface(void*) override { return 0; }
};

TEST_F(GraphicsTest, AdaptersAreHardwareFirstAndSoftwareLast) {
  std::vector<DXGI_ADAPTER_DESC1> adapters;
  ComPtr<IDXGIAdapter1> adapter;
  while (device().factory->EnumAdapters1(static_cast<UINT>(adapters.size()),
                                         adapter.ReleaseAndGetAddressOf()) == S_OK) {
    ASSERT_EQ(adapter->GetDesc1(&adapters.emplace_back()), S_OK);
    EXPECT_NE(adapters.back().Description[0], 0);
    EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_11_0,
                                platform::kInterfaceId<ID3D12Device>, nullptr),
              S_FALSE);
    EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_12_0,
                                platform::kInterfaceId<ID3D12Device>, nullptr),
              DXGI_ERROR_UNSUPPORTED);
  }
  ASSERT_GE(adapters.size(), 2u);
  EXPECT_EQ(adapters.front().Flags, DXGI_ADAPTER_FLAG_NONE);
  EXPECT_EQ(adapters.back().Flags, DXGI_ADAPTER_FLAG_SOFTWARE);

  // Callers find the calls by name, too.
  const HMODULE library = LoadLibraryW(u"D3D12.dll");
  ASSERT_TRUE(library);
  EXPECT_EQ(reinterpret_cast<void*>(GetProcAddress(library, "D3D12CreateDevice")),
            reinterpret_cast<void*>(D3D12CreateDevice));
  ComPtr<ID3D12Debug> debug;
  EXPECT_EQ(D3D12GetDebugInterface(IID_PPV_ARGS(debug.ReleaseAndGetAddressOf())), E_NOINTERFACE);
}

TEST_F(GraphicsTest, FramesStayReadableWithoutADisplay) {
  TestDevice& gpu = device();
  HiddenWindow window;
  const DXGI_SWAP_CHAIN_DESC1 desc{
      .Width = 4,
      .Height = 2,
      .Format = DXGI_FORMAT_B8G8R8A8_UNORM,
      .SampleDesc = {1, 0},
      .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
      .BufferCount = 3,
      .Scaling = DXGI_SCALING_NONE,
      .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
      .AlphaMode = DXGI_ALPHA_MODE_IGNORE,
  };
  ComPtr<IDXGISwapChain1> first_version;
  ASSERT_EQ(gpu.factory->CreateSwapChainForHwnd(gpu.queue.Get(), &window, &desc, nullptr, nullptr,
                                                first_version.ReleaseAndGetAddressOf()),
            S_OK);
  const ComPtr<IDXGISwapChain3> swap_chain = first_version.As<IDXGISwapChain3>();
  ASSERT_TRUE(swap_chain);
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  const auto buffer = [&](UINT index) {
    ComPtr<ID3D12Resource> resource;
    EXPECT_EQ(swap_chain->GetBuffer(index, IID_PPV_ARGS(resource.ReleaseAndGetAddressOf())), S_OK);
    return resource;
  };
  for (UINT frame = 0; frame < 4; ++frame) {
    const UINT index = swap_chain->GetCurrentBackBufferIndex();
    EXPECT_EQ(index, frame % 3);
    gpu->CreateRenderTargetView(buffer(index).Get(), nullptr, views.At(0).cpu);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      const float color[] = {1, frame / 5.0f, 0, 1};
      list.ClearRenderTargetView(views.At(0).cpu, color, 0, nullptr);
    });
    EXPECT_EQ(swap_chain->Present(frame % 2, 0), S_OK);
  }
  const std::vector<uint8_t> texels =
      gpu.ReadTexture(buffer(0).Get(), D3D12_RESOURCE_STATE_PRESENT);
  EXPECT_EQ(std::vector<uint8_t>(texels.begin(), texels.begin() + 4),
            (std::vector<uint8_t>{0, 153, 255, 255}));

  {
    const ComPtr<ID3D12Resource> held = buffer(1);
    EXPECT_EQ(swap_chain->ResizeBuffers(0, 8, 8, DXGI_FORMAT_UNKNOWN, 0), DXGI_ERROR_INVALID_CALL);
  }
  EXPECT_EQ(swap_chain->ResizeBuffers(0, 8, 6, DXGI_FORMAT_UNKNOWN, 0), S_OK);
  EXPECT_EQ(swap_chain->ResizeBuffers(0, 20000, 6, DXGI_FORMAT_UNKNOWN, 0), E_INVALIDARG);
  EXPECT_EQ(buffer(2)->GetDesc().Width, 8u);
  EXPECT_EQ(swap_chain->Present(0, 0), S_OK);
  EXPECT_EQ(swap_chain->GetBuffer(3, platform::kInterfaceId<ID3D12Resource>, nullptr),
            DXGI_ERROR_INVALID_CALL);
}

TEST_F(GraphicsTest, OutputsWaitForTheirNextBlank) {
  ComPtr<IDXGIAdapter> adapter;
  ComPtr<IDXGIOutput> output;
  ASSERT_EQ(device().factory->EnumAdapters(0, adapter.ReleaseAndGetAddressOf()), S_OK);
  ASSERT_EQ(adapter->EnumOutputs(0, output.ReleaseAndGetAddressOf()), S_OK);
  DXGI_OUTPUT_DESC desc;
  ASSERT_EQ(output->GetDesc(&desc), S_OK);
  HiddenWindow window;
  EXPECT_EQ(desc.Monitor, MonitorFromWindow(&window, MONITOR_DEFAULTTONULL));

  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 4; ++i) EXPECT_EQ(output->WaitForVBlank(), S_OK);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(49));
}

}  // namespace
