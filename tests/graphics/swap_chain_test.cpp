// Factories, adapters and swap chains, without a window server.
#include <atomic>
#include <chrono>
#include <mutex>
#include <semaphore>

#include "eventually.h"
#include "graphics_test.h"
#include "platform/modules.h"

namespace {

using namespace test_device;

// Shows frames to windows that are plain objects and checks how swap chains, adapters and outputs
// answer. The address of such an object serves as the HWND: HiddenWindow yields no surface, while
// PaintedWindow hands out a canvas that copies pixels into a list. Tests get a three-buffer chain
// from MakeSwapChain and push solid red frames through PresentFrame, so the red value tells which
// frame arrived. With a PaintedWindow, a picture is taken only after Permit, and CountUntil then
// waits for an awaited picture and empties the list, so each count starts afresh.
class HiddenWindow final : public platform::PresentationSurface {
 public:
  uint64_t CreateVulkanSurface(void*) override { return 0; }
};

// A window that takes pictures from memory, each with a permission.
class PaintedWindow final : public platform::PresentationSurface {
 public:
  using Picture = std::vector<uint32_t>;  // without the unused byte

  uint64_t CreateVulkanSurface(void*) override { return 0; }
  std::unique_ptr<platform::WindowCanvas> OpenCanvas() override {
    return std::make_unique<Canvas>(*this);
  }

  // Permissions add up: those that no picture has used remain for later ones, so a count after a
  // second Permit can only be exact if the frames themselves are limited.
  void Permit(int pictures) { permissions_.release(pictures); }
  // Answers how many there were since the last call, that one among them.
  size_t CountUntil(const Picture& awaited) {
    // The lock is taken anew for each look, so that Put can add pictures between two looks.
    EXPECT_TRUE(zub::test::Eventually([&] {
      const std::lock_guard lock(mutex_);
      return !pictures_.empty() && pictures_.back() == awaited;
    }));
    const std::lock_guard lock(mutex_);
    return std::exchange(pictures_, {}).size();
  }

  // Atomic because the test changes it from its own thread while a canvas may be asked for its
  // size on another.
  std::atomic<SIZE> size = SIZE{2, 1};

 private:
  struct Canvas final : platform::WindowCanvas {
    explicit Canvas(PaintedWindow& window) : window(window) {}
    SIZE Size() override { return window.size; }
    void Put(const uint8_t* pixels, size_t row_size, SIZE size) override {
      // Waits before taking the mutex. The other way round, a picture without permission would
      // keep CountUntil from ever looking at the list.
      window.permissions_.acquire();
      const std::lock_guard lock(window.mutex_);
      Picture& picture = window.pictures_.emplace_back();
      for (LONG y = 0; y < size.cy; ++y) {
        // Rows lie row_size bytes apart, which need not be four times the width.
        const auto* const row = reinterpret_cast<const uint32_t*>(pixels + y * row_size);
        // In this format red is the third byte, so a frame of red 8 is stored as 0x080000 once the
        // top byte is masked off.
        for (LONG x = 0; x < size.cx; ++x) picture.push_back(row[x] & 0xFFFFFF);
      }
    }
    PaintedWindow& window;
  };

  std::counting_semaphore<> permissions_{0};
  std::mutex mutex_;
  std::vector<Picture> pictures_;
};

// Two pixels by one, the same as PaintedWindow's first size, so a picture of a frame has just two
// entries.
constexpr DXGI_SWAP_CHAIN_DESC1 kSwapChain{
    .Width = 2,
    .Height = 1,
    .Format = DXGI_FORMAT_B8G8R8A8_UNORM,
    .SampleDesc = {1, 0},
    .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
    .BufferCount = 3,
    .Scaling = DXGI_SCALING_NONE,
    .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
    .AlphaMode = DXGI_ALPHA_MODE_IGNORE,
};

ComPtr<IDXGISwapChain3> MakeSwapChain(TestDevice& gpu, HWND window) {
  ComPtr<IDXGISwapChain1> first_version;
  EXPECT_EQ(gpu.factory->CreateSwapChainForHwnd(gpu.queue.Get(), window, &kSwapChain, nullptr,
                                                nullptr, first_version.ReleaseAndGetAddressOf()),
            S_OK);
  // The factory call hands out the first interface version; GetCurrentBackBufferIndex needs the
  // third.
  return first_version.As<IDXGISwapChain3>();
}

// Clears whichever buffer is current and presents it. The reference to the buffer ends with the
// function, which matters because ResizeBuffers refuses to work while one is held.
void PresentFrame(TestDevice& gpu, IDXGISwapChain3& swap_chain, uint8_t red, UINT sync_interval) {
  ComPtr<ID3D12Resource> buffer;
  swap_chain.GetBuffer(swap_chain.GetCurrentBackBufferIndex(),
                       IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf()));
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  gpu->CreateRenderTargetView(buffer.Get(), nullptr, views.At(0).cpu);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    // Dividing by 255 makes the 8-bit target store the very number given: 4 / 255 comes back as 4.
    const float color[] = {red / 255.0f, 0, 0, 1};
    list.ClearRenderTargetView(views.At(0).cpu, color, 0, nullptr);
  });
  EXPECT_EQ(swap_chain.Present(sync_interval, 0), S_OK);
}

TEST_F(GraphicsTest, AdaptersAreHardwareFirstAndSoftwareLast) {
  std::vector<DXGI_ADAPTER_DESC1> adapters;
  ComPtr<IDXGIAdapter1> adapter;
  // The list's size is also the next index, since each round adds one description. The loop ends
  // at the first index without an adapter.
  while (device().factory->EnumAdapters1(static_cast<UINT>(adapters.size()),
                                         adapter.ReleaseAndGetAddressOf()) == S_OK) {
    ASSERT_EQ(adapter->GetDesc1(&adapters.emplace_back()), S_OK);
    EXPECT_NE(adapters.back().Description[0], 0);
    // Without a place for the device, the call only tests whether one could be made, and S_FALSE
    // means yes.
    EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_11_0,
                                platform::kInterfaceId<ID3D12Device>, nullptr),
              S_FALSE);
    EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_12_0,
                                platform::kInterfaceId<ID3D12Device>, nullptr),
              DXGI_ERROR_UNSUPPORTED);
  }
  // With a single adapter, front and back would be the same entry and the two flag checks would
  // contradict each other.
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
  const ComPtr<IDXGISwapChain3> swap_chain = MakeSwapChain(gpu, &window);
  ASSERT_TRUE(swap_chain);
  const auto buffer = [&](UINT index) {
    ComPtr<ID3D12Resource> resource;
    EXPECT_EQ(swap_chain->GetBuffer(index, IID_PPV_ARGS(resource.ReleaseAndGetAddressOf())), S_OK);
    return resource;
  };
  for (UINT frame = 0; frame < 4; ++frame) {
    // Four frames over three buffers use 0, 1, 2 and 0 again, so the last one, with red 4,
    // replaces the first in buffer 0.
    EXPECT_EQ(swap_chain->GetCurrentBackBufferIndex(), frame % 3);
    PresentFrame(gpu, *swap_chain, frame + 1, frame % 2);
  }
  const std::vector<uint8_t> texels =
      gpu.ReadTexture(buffer(0).Get(), D3D12_RESOURCE_STATE_PRESENT);
  // Bytes come as blue, green, red, alpha.
  EXPECT_EQ(std::vector<uint8_t>(texels.begin(), texels.begin() + 4),
            (std::vector<uint8_t>{0, 0, 4, 255}));

  {
    // One outstanding reference is enough to make the resize fail; the block ends it before the
    // next attempt.
    const ComPtr<ID3D12Resource> held = buffer(1);
    EXPECT_EQ(swap_chain->ResizeBuffers(0, 8, 8, DXGI_FORMAT_UNKNOWN, 0), DXGI_ERROR_INVALID_CALL);
  }
  // A count of 0 and an unknown format keep what the chain has.
  EXPECT_EQ(swap_chain->ResizeBuffers(0, 8, 6, DXGI_FORMAT_UNKNOWN, 0), S_OK);
  // 20000 is above the 16384 texels that a 2D texture may have on a side. The failed call must
  // leave the buffers 8 wide, as the next line checks.
  EXPECT_EQ(swap_chain->ResizeBuffers(0, 20000, 6, DXGI_FORMAT_UNKNOWN, 0), E_INVALIDARG);
  EXPECT_EQ(buffer(2)->GetDesc().Width, 8u);
  EXPECT_EQ(swap_chain->Present(0, 0), S_OK);
  // Index 3 is one past the last of three buffers.
  EXPECT_EQ(swap_chain->GetBuffer(3, platform::kInterfaceId<ID3D12Resource>, nullptr),
            DXGI_ERROR_INVALID_CALL);
}

// Frames that wait for a slow window give way to newer ones, unless each of them is to be seen.
TEST_F(GraphicsTest, TheQueueGoesOnWhileAWindowIsPainted) {
  constexpr uint32_t kFrames = 8;
  constexpr uint32_t kLast = kFrames << 16;
  Restrict([](platform::graphics::Abilities& abilities) { abilities.draws_on_processor = true; });
  PaintedWindow window;
  const ComPtr<IDXGISwapChain3> swap_chain = MakeSwapChain(device(), &window);
  // No picture is permitted yet, so these presents and the Wait after them return only if painting
  // does not hold up the queue.
  for (uint32_t red = 1; red <= kFrames; ++red) PresentFrame(device(), *swap_chain, red, 0);
  device().Wait();
  window.Permit(2);
  // One older frame may already be waiting in Put when permission comes; after it only the newest
  // is left. Hence one or two pictures, ending with red 8.
  EXPECT_LE(window.CountUntil({kLast, kLast}), 2u);

  window.Permit(kFrames);
  for (uint32_t red = 1; red <= kFrames; ++red) PresentFrame(device(), *swap_chain, red, 1);
  // With a sync interval of 1 no frame may be dropped, so the count is exact.
  EXPECT_EQ(window.CountUntil({kLast, kLast}), kFrames);

  window.size = SIZE{3, 2};
  window.CountResize();
  window.Permit(1);
  window.ShowLastFrameAgain();
  // The old frame of 2 by 1 stays unscaled in the top left corner of the window of 3 by 2: the
  // first row is red, red, black and the second is black.
  EXPECT_EQ(window.CountUntil({kLast, kLast, 0, 0, 0, 0}), 1u);
}

TEST_F(GraphicsTest, OutputsWaitForTheirNextBlank) {
  ComPtr<IDXGIAdapter> adapter;
  ComPtr<IDXGIOutput> output;
  ASSERT_EQ(device().factory->EnumAdapters(0, adapter.ReleaseAndGetAddressOf()), S_OK);
  ASSERT_EQ(adapter->EnumOutputs(0, output.ReleaseAndGetAddressOf()), S_OK);
  DXGI_OUTPUT_DESC desc;
  ASSERT_EQ(output->GetDesc(&desc), S_OK);
  HiddenWindow window;
  // With this flag a window on no monitor gives null, not the nearest one, so the hidden window
  // must count as being on this output.
  EXPECT_EQ(desc.Monitor, MonitorFromWindow(&window, MONITOR_DEFAULTTONULL));

  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 4; ++i) EXPECT_EQ(output->WaitForVBlank(), S_OK);
  // The first blank may come at once, so four waits are sure to span only three whole intervals,
  // about 50 ms at 60 Hz.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(49));
}

}  // namespace
