// A Direct3D 9 device before a real window, and the ways in which frames get there.

#include <gtest/gtest.h>

#include <cstdlib>

#include "abilities.h"
#include "eventually.h"
#include "platform/d3d9.h"
#include "platform/window.h"
#include "validation.h"
#include "x_server.h"

namespace zub::test {
namespace {

using platform::ComPtr;

// The defaults stand for a display on this machine and no graphics card, so a row names only what
// differs from that.
struct Way {
  const char* name;
  XServer::Place display = XServer::Place::kMachine;
  bool has_card = false;
};

// The suite takes its test names from what is printed here, so each name has to be unique and made
// of letters, digits and underscores.
void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }

class Direct3D9Window : public testing::TestWithParam<Way>, protected platform::WindowEventHandler {
 protected:
  static constexpr D3DCOLOR kRed = 0xFFFF0000;
  static constexpr D3DCOLOR kBlue = 0xFF0000FF;

  void SetUp() override {
    ASSERT_TRUE(test_device::BeginValidation());
    platform::graphics::RestrictAbilities([](platform::graphics::Abilities& abilities) {
      abilities.draws_on_processor = !GetParam().has_card;
    });
    // Both variables have to be set before the desktop is opened, since that is when they are
    // read. As a member, display_ is ready before SetUp begins, so its name is known.
    setenv("DISPLAY", display_.name().c_str(), 1);
    setenv("SDL_VIDEO_DRIVER", "x11", 1);
    std::string error;
    desktop_ = platform::Desktop::Open(&error);
    ASSERT_TRUE(desktop_) << error;
    window_ = desktop_->MakeWindow("test", {320, 240}, this);
    window_->Show();

    ComPtr<IDirect3D9Ex> direct3d;
    ASSERT_EQ(Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf()), D3D_OK);
    D3DPRESENT_PARAMETERS parameters{
        .BackBufferWidth = 320,
        .BackBufferHeight = 240,
        .BackBufferFormat = D3DFMT_A8R8G8B8,
        .SwapEffect = D3DSWAPEFFECT_DISCARD,
        .Windowed = TRUE,
        .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE,
    };
    ASSERT_EQ(direct3d->CreateDeviceEx(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, window_.get(), 0,
                                       &parameters, nullptr, device_.ReleaseAndGetAddressOf()),
              D3D_OK);
  }
  void TearDown() override {
    // The device goes before the complaints are read, so that those about its release are counted
    // as well.
    device_.Reset();
    EXPECT_EQ(test_device::ValidationComplaints(), "");
  }
  void HandleWindowEvent(const platform::WindowEvent&) override {}

  void DrawHalves(D3DCOLOR left, D3DCOLOR right) {
    constexpr D3DRECT kLeftHalf{0, 0, 160, 240};
    device_->Clear(0, nullptr, D3DCLEAR_TARGET, right, 0, 0);
    device_->Clear(1, &kLeftHalf, D3DCLEAR_TARGET, left, 0, 0);
  }

  bool ComesToShow(D3DCOLOR left, D3DCOLOR right) {
    Thumbnail expected;
    for (uint32_t cell = 0; cell < kColumns * kRows; ++cell) {
      // Cells run row by row. A colour is 0xAARRGGBB, so the shifts by 16, 8 and 0 give red, green
      // and blue: kRed becomes 255, 0, 0.
      const D3DCOLOR color = cell % kColumns < kColumns / 2 ? left : right;
      for (const int shift : {16, 8, 0}) expected.push_back(color >> shift & 0xFF);
    }
    return Eventually([&] {
      // The window's events are handled on this thread, so a resize takes effect only here. The
      // wake-up is posted first to give the loop an end, and the look comes after the events.
      desktop_->Wake();
      while (desktop_->WaitEvent() != platform::Desktop::Outcome::kWoken) continue;
      const std::optional<Thumbnail> view = display_.LookAtWindow();
      return view && IsNear(*view, expected, 16);
    });
  }

  // Destruction runs from the bottom up: the device goes before its window, the window before its
  // desktop, and the display last.
  XServer display_{"display.log", GetParam().display};
  std::unique_ptr<platform::Desktop> desktop_;
  std::unique_ptr<platform::Window> window_;
  ComPtr<IDirect3DDevice9Ex> device_;
};

// The back buffer stays at 320 by 240 while the window changes, so the picture must be stretched
// for the halves to fill each size.
TEST_P(Direct3D9Window, IsFilledByTheLastFrameInEverySize) {
  DrawHalves(kRed, kBlue);
  EXPECT_EQ(device_->PresentEx(nullptr, nullptr, nullptr, nullptr, 0), D3D_OK);
  EXPECT_TRUE(ComesToShow(kRed, kBlue));

  // This frame is drawn but not presented. After the resize the window must still show the red and
  // blue one, and the new one only after the next PresentEx.
  DrawHalves(kBlue, kRed);
  window_->SetClientSize({800, 360});
  EXPECT_TRUE(ComesToShow(kRed, kBlue));

  window_->SetClientSize({160, 120});
  EXPECT_EQ(device_->PresentEx(nullptr, nullptr, nullptr, nullptr, 0), D3D_OK);
  EXPECT_TRUE(ComesToShow(kBlue, kRed));
}

INSTANTIATE_TEST_SUITE_P(, Direct3D9Window,
                         testing::Values(Way{"SharedMemory"},
                                         Way{"Socket", XServer::Place::kAnotherMachine},
                                         Way{.name = "Driver", .has_card = true}),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace zub::test
