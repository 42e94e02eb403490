// The same frames from the title's own renderer, by way of its overrides.

#include <gtest/gtest.h>

#include "bare_window.h"
#include "captured_log.h"
#include "d3d9/renderer/renderer.h"
#include "graphics/back_buffer.h"
#include "qx4_mp_init.h"
#include "thumbnail.h"
#include "validation.h"
#include "zub/app/runtime.h"
#include "zub/core/flags.h"
#include "zub/graphics/graphics_system.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

ui::CapturedImage ImageOf(const test::BackBuffer& picture) {
  ui::CapturedImage image = {picture.width, picture.height, picture.width * 4};
  for (const D3DCOLOR pixel : picture.pixels) {
    for (const int shift : {16, 8, 0, 24}) image.pixels.push_back(pixel >> shift);
  }
  return image;
}

struct Frame {
  const char* name;
  const char* reference;
  int number;
  bool uses_worker;
};

void PrintTo(const Frame& frame, std::ostream* out) { *out << frame.name; }

class D3d9Picture : public testing::TestWithParam<Frame> {};

TEST_P(D3d9Picture, IsTheReference) {
  const Frame& frame = GetParam();
  const std::pair<const char*, std::string> flags[] = {
      {"cl", fmt::format("+tour +set com_stopFrame {}", frame.number)},
      {"qx4_d3d9", "true"},
      {"qx4_d3d9_async", fmt::to_string(frame.uses_worker)},
      {"qx4_d3d9_profile", "true"},
      {"qx4_d3d9_record", "true"}};
  for (const auto& [name, value] : flags) ASSERT_TRUE(cvar::SetFlagByName(name, value)) << name;
  test::CapturedLog log;
  test_device::BeginValidation();

  test::BareAppContext context;
  test::BareWindow window(context, 1280, 720);
  Runtime runtime(SAMPLE_GAME, "user", "", "");
  runtime.host() = {&context, &window};
  RuntimeConfig config;
  config.graphics_system = graphics::MakeGraphicsSystem();
  config.post_init_hook = InstallSystemModules;
  config.native_rendering = true;
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  runtime.PrepareModuleLaunch()->Resume();
  // The line comes with every frame.
  while (log.Count("PROF/record") < 3) {
    context.RunPendingUIFunctions(false);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }

  // Ended in the middle of a frame, it still has the one before for the display.
  runtime.kernel_state()->TerminateTitle();
  auto& renderer = qx4::d3d9::Renderer::Get();
  renderer.Present();
  const test::BackBuffer picture(*renderer.device());
  renderer.Shutdown();
  runtime.Shutdown();

  // It has no multisampling, and makes its own mips, whose blocks lose some of their hue.
  ExpectReference(frame.reference, Shrink(ImageOf(picture)), 10);
  for (const char* complaint : {"dropped", "SKIPPED", "failed"}) {
    EXPECT_EQ(log.Count(complaint), 0u) << complaint;
  }
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

INSTANTIATE_TEST_SUITE_P(, D3d9Picture,
                         testing::Values(Frame{"Menu", "menu", 22, false},
                                         Frame{"Arena", "arena", 122, false},
                                         Frame{"ArenaByWorker", "arena", 122, true}),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace zub
