// What the Direct3D 12 presenter and immediate drawer put into the swap chain.

#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <thread>

#include "frame_writer.h"
#include "platform/modules.h"
#include "set_flag.h"
#include "window_fixture.h"
#include "zub/ui/immediate_drawer.h"

namespace zub::ui::d3d12 {
namespace {

using testing::ElementsAre;

// As the frames have them.
constexpr uint32_t kRed10 = 0x3FF, kGreen10 = kRed10 << 10, kBlue10 = kRed10 << 20;
// As the swap chain has them, without alpha.
constexpr uint32_t kBlack = 0, kRed = 0xFF0000, kGreen = 0xFF00, kBlue = 0xFF, kWhite = 0xFFFFFF;

// The real factory, through which a test gets at the swap chain.
class WatchedFactory final : public IDXGIFactory2 {
 public:
  // Holds no reference, so it is good only as long as the presenter keeps its swap chain. A newly
  // made one takes its place.
  static inline IDXGISwapChain1* swap_chain;

  // Hands out the same watcher each time, whatever interface is asked for, and puts a new real
  // factory behind it.
  static HRESULT Create(UINT flags, REFIID, void** result) {
    static WatchedFactory factory;
    *result = &factory;
    return CreateDXGIFactory2(flags, IID_PPV_ARGS(factory.real_.ReleaseAndGetAddressOf()));
  }

  // What is queried here comes from the real factory, so a swap chain made through the result
  // would not be noticed.
  HRESULT QueryInterface(REFIID id, void** out) override { return real_->QueryInterface(id, out); }
  // The watcher is a static object, so counting references must never delete it.
  ULONG AddRef() override { return 1; }
  ULONG Release() override { return 1; }
  HRESULT EnumAdapters(UINT i, IDXGIAdapter** out) override { return real_->EnumAdapters(i, out); }
  HRESULT EnumAdapters1(UINT i, IDXGIAdapter1** out) override {
    return real_->EnumAdapters1(i, out);
  }
  BOOL IsCurrent() override { return TRUE; }
  HRESULT MakeWindowAssociation(HWND, UINT) override { return S_OK; }
  HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* desc,
                                 const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                 IDXGISwapChain1** out) override {
    const HRESULT result =
        real_->CreateSwapChainForHwnd(queue, window, desc, nullptr, nullptr, out);
    swap_chain = *out;
    return result;
  }

 private:
  ComPtr<IDXGIFactory2> real_;
};

// A function has to be set before the drawer is attached and painted, since calling an empty
// std::function throws.
class Drawing final : public UIDrawer {
 public:
  void PaintUI(UIDrawContext& context) override { draw(context); }

  std::function<void(UIDrawContext&)> draw;
};

class Painting : public test::WindowFixture {
 protected:
  Painting() {
    // The replacement has to be in place before the provider is initialized, because that is when
    // the factory is made. Being static, it is registered once and stays for all tests.
    static const platform::ModuleFunction functions[] = {
        {"CreateDXGIFactory2", reinterpret_cast<FARPROC>(WatchedFactory::Create)},
        {"DXGIGetDebugInterface1", reinterpret_cast<FARPROC>(DXGIGetDebugInterface1)}};
    static const platform::BuiltInModule in_place_of_the_real("dxgi", functions);
    provider = D3D12Provider::MakeInitialized();
    writer.emplace(*provider);
  }

  // The body runs while the window is open and the presenter attached, after a first paint that
  // had no frame to show. So a swap chain exists by the time a test calls Shown.
  void RunInWindow(SIZE size, const std::function<void()>& body) {
    presenter = provider->BuildPresenter(nullptr);
    drawer = provider->BuildImmediateDrawer();
    drawer->SetPresenter(presenter.get());
    Run([&] {
      window->Open();
      Resize(size);
      window->AttachPresenter(presenter.get());
      DeliverPaint();
      body();
    });
  }

  // A quarter of each colour, from the top left.
  void ShowQuarters(PixelSize size) {
    writer->Refresh(*presenter, size, [&](uint32_t x, uint32_t y) {
      constexpr uint32_t kColors[] = {kRed10, kGreen10, kBlue10, kRed10 | kGreen10 | kBlue10};
      // The right half adds 1 and the lower half adds 2. In a frame of 32 by 16, the pixel at 16,
      // 8 gets index 3, which is white.
      return kColors[(x >= size.width / 2) + 2 * (y >= size.height / 2)];
    });
  }

  static UINT BackBufferIndex() {
    return ComPtr(WatchedFactory::swap_chain).As<IDXGISwapChain3>()->GetCurrentBackBufferIndex();
  }

  // Of the buffer that was presented last.
  std::vector<uint32_t> Shown(const std::vector<POINT>& points) {
    ComPtr<ID3D12Resource> buffer;
    // After a present the index names the next buffer to be drawn, so the one shown is just before
    // it in the ring of three: index 0 gives buffer 2.
    WatchedFactory::swap_chain->GetBuffer((BackBufferIndex() + 2) % 3,
                                          IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf()));
    const D3D12_RESOURCE_DESC desc = buffer->GetDesc();
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
    UINT64 size;
    provider->GetDevice()->GetCopyableFootprints(&desc, 0, 1, 0, &layout, nullptr, nullptr, &size);
    const auto copy = util::CreateReadbackBuffer(*provider, size);
    writer->Run([&](ID3D12GraphicsCommandList& list) {
      const auto destination = util::FootprintLocation(copy.Get(), layout);
      const auto source = util::SubresourceLocation(buffer.Get(), 0);
      // No barrier is needed: a presented buffer is in the common state, from which Direct3D 12
      // turns it into a copy source by itself.
      list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
    });
    uint32_t* pixels;
    copy->Map(0, nullptr, reinterpret_cast<void**>(&pixels));
    std::vector<uint32_t> colors;
    for (const POINT& point : points) {
      // Rows in the copy are padded to multiples of 256 bytes, so the pitch must be used and not
      // the width. At 16 pixels a row takes 64 entries, and the point 3, 2 is entry 131.
      colors.push_back(pixels[point.y * layout.Footprint.RowPitch / 4 + point.x] & 0xFFFFFF);
    }
    return colors;
  }

  // In the colour's order of bytes: 0xAABBGGRR.
  void DrawRectangle(RECT area, uint32_t color, ImmediateDrawerCall call = {}, float repeats = 1) {
    const auto corner = [&](LONG x, LONG y) {
      return ImmediateDrawerVertex{static_cast<float>(x), static_cast<float>(y),
                                   x == area.left ? 0 : repeats, y == area.top ? 0.0f : 1, color};
    };
    const ImmediateDrawerVertex vertices[] = {{},
                                              corner(area.left, area.top),
                                              corner(area.right, area.top),
                                              corner(area.left, area.bottom),
                                              corner(area.right, area.bottom)};
    const uint16_t indices[] = {0, 0, 1, 2, 2, 1, 3};
    call.count = 6;
    // The first vertex and the first index are dummies, so a drawer that ignored either offset
    // would draw something else. From index 1 on come 0, 1, 2 and 2, 1, 3, which with the base of
    // 1 are the vertices 1, 2, 3 and 3, 2, 4.
    call.first_index = call.base_vertex = 1;
    drawer->BeginDrawBatch({vertices, indices});
    drawer->SubmitDraw(call);
    drawer->FinishDrawBatch();
  }

  void PaintOverlay(const std::function<void()>& draw) {
    // The function refers to this call's argument and stays in place afterwards. Before another
    // paint, the drawer has to be detached or given a new function.
    drawing.draw = [&](UIDrawContext& context) {
      // The overlay is laid out on 32 by 32 units whatever the window's size, so in a window of 64
      // by 64 one unit covers two pixels each way.
      drawer->BeginUIDraw(context, 32, 32);
      draw();
      drawer->EndUIDraw();
    };
    presenter->AttachUIDrawerFromUIThread(&drawing, 0);
    presenter->PaintOnUIThread(true);
  }

  // The provider comes first so that it is destroyed last, after everything that was made with it.
  std::unique_ptr<D3D12Provider> provider;
  std::optional<test::FrameWriter> writer;
  std::unique_ptr<Presenter> presenter;
  std::unique_ptr<ImmediateDrawer> drawer;
  Drawing drawing;
};

TEST_F(Painting, FrameIsLetterboxedAtEverySize) {
  RunInWindow({128, 32}, [&] {
    EXPECT_THAT(Shown({{0, 0}, {64, 16}}), ElementsAre(kBlack, kBlack));
    ShowQuarters({32, 16});
    // The frame of 32 by 16 is doubled to 64 by 32, which leaves (128 - 64) / 2 = 32 black columns
    // on each side. So it covers the columns 32 to 95.
    EXPECT_THAT(Shown({{31, 0}, {32, 0}, {95, 0}, {32, 31}, {95, 31}, {96, 31}}),
                ElementsAre(kBlack, kRed, kGreen, kBlue, kWhite, kBlack));

    // The same frame again, though no new one comes.
    Resize({64, 100});
    DeliverPaint();
    // Now the width sets the limit: 64 by 32 again, with (100 - 32) / 2 = 34 black rows above, so
    // the picture covers the rows 34 to 65.
    EXPECT_THAT(Shown({{0, 33}, {0, 34}, {63, 65}, {63, 66}}),
                ElementsAre(kBlack, kRed, kWhite, kBlack));

    // Through all images and views, each time with another size.
    for (uint32_t size = 8; size < 24; size += 2) ShowQuarters({size, size});
    // The last frame is 22 by 22 and grows to 64 by 64. The margin is (100 - 64) / 2 = 18, so the
    // picture ends at row 81.
    EXPECT_THAT(Shown({{0, 17}, {0, 18}, {63, 81}}), ElementsAre(kBlack, kRed, kWhite));

    presenter->RefreshGuestOutput(0, 0, 0, 0, nullptr);
    EXPECT_THAT(Shown({{32, 50}}), ElementsAre(kBlack));
  });
}

TEST_F(Painting, FrameIsShownAgainOnlyToCoverAnOverlay) {
  RunInWindow({64, 64}, [&] {
    ShowQuarters({8, 8});
    const UINT index = BackBufferIndex();
    presenter->PaintOnUIThread(true);
    // Without an overlay a paint has nothing new to show, so it must not present and the index
    // stays.
    EXPECT_EQ(BackBufferIndex(), index);

    PaintOverlay([&] { DrawRectangle({0, 0, 32, 32}, 0xFF00FF00); });
    EXPECT_THAT(Shown({{0, 0}}), ElementsAre(kGreen));
    presenter->DetachUIDrawerFromUIThread(&drawing);
    // With the overlay gone, its pixels are still in the window, so this paint has to present the
    // old frame once more.
    DeliverPaint();
    EXPECT_THAT(Shown({{0, 0}}), ElementsAre(kRed));
  });
}

TEST_F(Painting, DitherKeepsTheLevelsBetweenTwoSteps) {
  test::SetFlag("present_dither", "true");
  RunInWindow({16, 16}, [&] {
    std::vector<POINT> all;
    for (LONG i = 0; i < 256; ++i) all.push_back({i % 16, i / 16});
    const auto count_steps = [&] {
      // 402 / 1023 is 100.205 / 255.
      writer->Refresh(*presenter, {16, 16}, [](uint32_t, uint32_t) { return 402 << 20; });
      std::map<uint32_t, int> counts;
      for (const uint32_t blue : Shown(all)) ++counts[blue];
      return counts;
    };
    // The fast paint rounds the same way for each pixel, even though dithering is switched on.
    EXPECT_EQ(count_steps()[100], 256);
    test::SetFlag("qx4_native_present_fast_paint", "false");
    auto counts = count_steps();
    // Dithering must give the higher step to a fifth of the pixels, about 52 of 256, so that the
    // average stays at 100.205. Frame and window have the same size, so no scaling blurs the
    // count.
    EXPECT_NEAR(counts[101], 0.205 * 256, 2);
    EXPECT_EQ(counts[100] + counts[101], 256);
  });
}

TEST_F(Painting, CaptureGivesTheNewestFrameInBytes) {
  presenter = provider->BuildPresenter(nullptr);
  CapturedImage image;
  EXPECT_FALSE(presenter->CaptureGuestOutput(image));
  ShowQuarters({2, 2});
  writer->Refresh(*presenter, {2, 2}, [](uint32_t x, uint32_t y) {
    // Ten bits become eight by rounding: 2 / 1023 is 0.499 / 255 and gives 0, while 3 / 1023 is
    // 0.748 / 255 and gives 1. Alpha is 255 even where the frame has none.
    return std::array<uint32_t, 4>{0x3FFFFFFF, 0x3FF, 0, 2 << 10 | 3 << 20}[x + 2 * y];
  });
  // A refresh that reports failure must not take the place of the last good frame.
  EXPECT_FALSE(presenter->RefreshGuestOutput(2, 2, 2, 2, [](auto&) { return false; }));
  ASSERT_TRUE(presenter->CaptureGuestOutput(image));
  EXPECT_EQ(image.stride, 8u);
  EXPECT_THAT(image.pixels,
              ElementsAre(255, 255, 255, 255, 255, 0, 0, 255, 0, 0, 0, 255, 0, 0, 1, 255));
}

TEST_F(Painting, OverlaysBlendClipAndSample) {
  RunInWindow({64, 64}, [&] {
    writer->Refresh(*presenter, {8, 8}, [](uint32_t, uint32_t) { return kBlue10; });
    const uint32_t texels[] = {0xFF0000FF, 0xFF00FF00, 0xFFFFFFFF, 0xFF000000};
    const auto* const pixels = reinterpret_cast<const uint8_t*>(texels);
    const auto clamped = drawer->CreateTexture(2, 2, ImmediateDrawerFilter::kPoint, false, pixels);
    const auto failed = drawer->CreateTexture(0, 0, ImmediateDrawerFilter::kPoint, false, pixels);
    PaintOverlay([&] {
      // The alpha 0x33 is a fifth. Red over the blue frame gives 255 * 0.2 = 0x33 of red and
      // leaves 255 * 0.8 = 0xCC of blue.
      DrawRectangle({0, 0, 8, 8}, 0x330000FF);
      DrawRectangle({8, 0, 16, 8}, 0xFF00FF00,
                    {.scissor = true, .scissor_right = 12, .scissor_bottom = 8});
      // The clip rectangle is on but empty, so nothing may be drawn and the blue frame stays.
      DrawRectangle({16, 0, 24, 8}, 0xFF00FF00, {.scissor = true});
      // A texture of 0 by 0 cannot be made. Drawing with it must behave like drawing without a
      // texture, which leaves the red of the vertices.
      DrawRectangle({24, 0, 32, 8}, 0xFF0000FF, {.texture = failed.get()});
      DrawRectangle({0, 8, 16, 16}, 0xFFFFFFFF, {.texture = clamped.get()}, 2);
      // Made and gone again before the GPU has drawn it.
      const auto repeated =
          drawer->CreateTexture(2, 2, ImmediateDrawerFilter::kPoint, true, pixels);
      DrawRectangle({16, 8, 32, 16}, 0xFFFFFFFF, {.texture = repeated.get()}, 2);

      const ImmediateDrawerVertex line[] = {{0, 20.25f, 0, 0, ~0u}, {32, 20.25f, 0, 0, ~0u}};
      drawer->BeginDrawBatch({line});
      drawer->SubmitDraw({.primitive = ImmediateDrawerPrimitive::kLineList, .count = 2});
      drawer->FinishDrawBatch();
    });
    EXPECT_THAT(Shown({{4, 4}, {23, 4}, {24, 4}, {36, 4}, {52, 4}}),
                ElementsAre(0x3300CC, kGreen, kBlue, kBlue, kRed));
    // The texture is laid twice across 16 units. Pixel 20 is at about 1.25, beyond the edge, so
    // clamping repeats the last column, which is green. Pixel 52 is at the same place in the
    // repeating one, wraps to 0.25 and finds red.
    EXPECT_THAT(Shown({{4, 20}, {4, 28}, {20, 20}, {52, 20}, {60, 20}}),
                ElementsAre(kRed, kWhite, kGreen, kRed, kGreen));
    // The line lies at 20.25 units, which is 40.5 pixels and thus the centre of row 40. The rows
    // next to it must stay blue.
    EXPECT_THAT(Shown({{30, 39}, {30, 40}, {30, 41}}), ElementsAre(kBlue, kWhite, kBlue));
  });
}

TEST_F(Painting, TexturesOutlastAHeapOfViewsAndTheirDrawer) {
  RunInWindow({64, 64}, [&] {
    const uint8_t green[] = {0, 255, 0, 255};
    const auto texture = drawer->CreateTexture(1, 1, ImmediateDrawerFilter::kLinear, false, green);
    PaintOverlay([&] {
      for (int i = 0; i < 2050; ++i) {
        // Switching between a texture and none keeps a draw from reusing the binding of the one
        // before it. The last one, 2049, is odd, so green must lie on top of the white.
        DrawRectangle({0, 0, 1, 1}, ~0u, {.texture = i % 2 ? texture.get() : nullptr});
      }
    });
    // The drawer goes first, while the texture still exists. The texture must then be able to end
    // without it.
    drawer.reset();
    EXPECT_THAT(Shown({{0, 0}}), ElementsAre(kGreen));
  });
}

TEST_F(Painting, WindowMayChangeWhileAnotherThreadPresents) {
  RunInWindow({64, 64}, [&] {
    std::atomic<bool> stop = false;
    std::thread refresher([&] {
      for (uint32_t frame = 0; !stop; ++frame) ShowQuarters({8 + frame % 2 * 8, 8});
    });
    drawing.draw = [](UIDrawContext&) {};
    // At least 40 rounds are made, and more until 40 frames have been published, so that both
    // threads have really been at work side by side.
    for (LONG round = 0; round < 40 || presenter->publish_count() < 40; ++round) {
      // The rounds mix cycles of 5, 3 and 7, so sizes, overlays and presenters meet in many
      // combinations. They include a window of width 0, detaching a drawer that is no longer
      // attached, and having no presenter.
      Resize({round % 5 * 16, 64});
      if (round % 3) presenter->DetachUIDrawerFromUIThread(&drawing);
      if (round % 3 == 0) presenter->AttachUIDrawerFromUIThread(&drawing, 0);
      window->AttachPresenter(round % 7 ? presenter.get() : nullptr);
      DeliverPaint();
      host().ShowLastFrameAgain();
    }
    stop = true;
    // The thread uses variables of this body and has to end before they do. From here on a single
    // thread presents, so the last frame is known.
    refresher.join();

    presenter->DetachUIDrawerFromUIThread(&drawing);
    window->AttachPresenter(presenter.get());
    Resize({64, 64});
    ShowQuarters({8, 8});
    EXPECT_THAT(Shown({{0, 0}, {63, 63}}), ElementsAre(kRed, kWhite));
  });
}

}  // namespace
}  // namespace zub::ui::d3d12
