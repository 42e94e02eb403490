// Painting one of the guest's frames, beside a plain copy of it over the whole screen. The window
// has no display, so what a window server adds is in neither.
#include <benchmark/benchmark.h>

#include "frame_writer.h"
#include "shaders/copy_ps.h"
#include "shaders/full_screen_vs.h"
#include "test_device.h"
#include "zub/ui/window.h"

namespace {

using namespace test_device;
using namespace zub::ui;
using namespace zub::ui::d3d12;

// Times a presenter painting guest frames to a window surface, against one full-screen draw that
// copies a texture. PaintFrame fills the presenter's mailbox beforehand, then asks for a refresh
// in each iteration and waits for the device. CopyFrame builds its own device, textures and
// pipeline and runs the same recorded draw again and again. Both use kScreen as the size of the
// screen and Noise for the pixels.
constexpr PixelSize kScreen{1920, 1080};

// The products wrap modulo 2^32, which is defined for unsigned numbers, so a pixel has the same
// value in every run. Noise(1, 1) is 0x9E3779B1 ^ 0x9E37 = 0x9E37E786.
uint32_t Noise(uint32_t x, uint32_t y) { return (x * 2654435761u) ^ (y * 40503u); }

class WindowWithoutDisplay final : public Window,
                                   public WindowHandleSurface,
                                   private platform::PresentationSurface {
 public:
  WindowWithoutDisplay() : Window(nullptr, "", 0, 0) {}

 private:
  bool OpenImpl() override { return false; }
  void ApplyCloseRequest() override {}
  void ApplyPaintRequest() override {}
  std::unique_ptr<Surface> MakeSurface(uint32_t) override { return nullptr; }
  uint64_t CreateVulkanSurface(void*) override { return 0; }
  // The handle is this object itself. The method is const, while HWND takes a pointer to a mutable
  // object, hence the cast.
  HWND window_handle() const override { return const_cast<WindowWithoutDisplay*>(this); }
  // The size is fixed, so a frame of 1280 x 720 has to be enlarged by 1.5 in both directions, and
  // one of 1920 x 1080 by nothing.
  bool GetSize(uint32_t* width, uint32_t* height) override {
    *width = kScreen.width;
    *height = kScreen.height;
    return true;
  }
};

void PaintFrame(benchmark::State& state, PixelSize frame, bool dither) {
  // Flags are found by name and outlive the benchmark, so both are set in each run, before the
  // presenter exists. They are opposites: dithering goes with the fast paint turned off.
  zub::cvar::SetFlagByName("present_dither", dither ? "true" : "false");
  zub::cvar::SetFlagByName("qx4_native_present_fast_paint", dither ? "false" : "true");
  const auto provider = D3D12Provider::MakeInitialized();
  // Declared before the presenter and thus destroyed after it, so the presenter is never attached
  // to a window that is gone.
  WindowWithoutDisplay window;
  const auto presenter = provider->BuildPresenter(nullptr);
  presenter->AttachWindowSurfaceFromUIThread(&window, &window);
  zub::test::FrameWriter writer(*provider);
  // One refresh for each slot of the mailbox, so that the timed refreshes, which write no pixels,
  // have noise to show.
  for (uint32_t i = 0; i < GuestOutputMailbox::kSlotCount; ++i) {
    writer.Refresh(*presenter, frame, Noise);
  }
  D3D12SubmissionTracker tracker;
  tracker.Initialize(provider->GetDevice(), provider->GetDirectQueue());

  for (auto _ : state) {
    presenter->RefreshGuestOutput(frame.width, frame.height, frame.width, frame.height,
                                  [](auto&) { return true; });
    // The submission has to be ended first, since the wait covers ended ones. Without the wait an
    // iteration would time the queueing of the work and not the work.
    tracker.AdvanceSubmission();
    tracker.WaitForEndedSubmissions();
  }
}
// Waiting for the device takes hardly any processor time, so the clock on the wall is what counts.
BENCHMARK_CAPTURE(PaintFrame, 1080p, kScreen, false)->UseRealTime();
BENCHMARK_CAPTURE(PaintFrame, 720p_scaled, PixelSize{1280, 720}, false)->UseRealTime();
BENCHMARK_CAPTURE(PaintFrame, 1080p_dithered, kScreen, true)->UseRealTime();

// The yardstick copies the frame by a draw, since frame and screen have different formats.
void CopyFrame(benchmark::State& state) {
  constexpr DXGI_FORMAT kScreenFormat = DXGI_FORMAT_B8G8R8A8_UNORM;
  TestDevice device;
  std::vector<uint32_t> pixels(kScreen.width * kScreen.height);
  for (uint32_t i = 0; i < pixels.size(); ++i) {
    // The remainder is the column and the quotient the row: pixel 1921 is at (1, 1).
    pixels[i] = Noise(i % kScreen.width, i / kScreen.width);
  }
  const auto frame = device.CreateTexture(
      TextureDesc(D3D12Presenter::kGuestOutputFormat, kScreen.width, kScreen.height),
      Bytes(pixels));
  const auto screen = device.CreateTexture(TextureDesc(kScreenFormat, kScreen.width, kScreen.height,
                                                       D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  Descriptors views = device.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  Descriptors targets = device.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  const Descriptors::Place source = views.Next(), target = targets.Next();
  device->CreateShaderResourceView(frame.Get(), nullptr, source.cpu);
  device->CreateRenderTargetView(screen.Get(), nullptr, target.cpu);

  const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {util::TableParameter(&range)};
  const auto root_signature = device.CreateRootSignature(parameters);
  const auto pipeline = device.CreatePipeline(
      PlainPipeline(root_signature.Get(), Code(full_screen_vs), Code(copy_ps), kScreenFormat));
  // Sets the whole state in each run, because a D3D12 command list inherits none from the list
  // before.
  const auto copy = [&](ID3D12GraphicsCommandList& list) {
    const D3D12_VIEWPORT viewport{0, 0, kScreen.width, kScreen.height, 0, 1};
    const D3D12_RECT scissor{0, 0, kScreen.width, kScreen.height};
    ID3D12DescriptorHeap* const heap = views.heap.Get();
    list.SetDescriptorHeaps(1, &heap);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.SetGraphicsRootDescriptorTable(0, source.gpu);
    list.SetPipelineState(pipeline.Get());
    list.OMSetRenderTargets(1, &target.cpu, FALSE, nullptr);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    // No vertex buffer is bound: the vertex shader has to make the one triangle from the vertex
    // index.
    list.DrawInstanced(3, 1, 0, 0);
  };
  // A first run outside the loop keeps the costs of first use out of the time.
  device.Run(copy);
  for (auto _ : state) device.Run(copy);
}
BENCHMARK(CopyFrame)->UseRealTime();

}  // namespace
