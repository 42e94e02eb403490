// The same frames from the title's own renderer, by way of its overrides.

#include <gtest/gtest.h>

#include "bare_window.h"
#include "captured_log.h"
#include "d3d9/renderer/renderer.h"
#include "graphics/back_buffer.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "tour_frames.h"
#include "validation.h"
#include "zub/app/runtime.h"
#include "zub/graphics/graphics_system.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

// Turns the back buffer's 32-bit colours into bytes in the order red, green, blue, alpha, by
// shifting 16, 8 and 0 and keeping the low byte. 0x80123456 becomes 12 34 56 FF: the alpha of the
// source is dropped and the picture made opaque, as the comparison with the guest's screenshot
// needs equal bytes.
ui::CapturedImage ImageOf(const test::BackBuffer& picture) {
  ui::CapturedImage image = {picture.width, picture.height, picture.width * 4};
  for (const D3DCOLOR pixel : picture.pixels) {
    for (const int shift : {16, 8, 0}) image.pixels.push_back(pixel >> shift);
    image.pixels.push_back(0xFF);
  }
  return image;
}

struct Path {
  const char* name;
  TourFrame frame;
  bool uses_worker;
  // It has no multisampling, and makes its own mips, whose blocks lose some of their hue. That
  // counts for more in the small cells of a close view.
  int tolerance = 10;
  // The game draws 1280 x 720 in any case.
  bool has_other_sizes = false;
};

// The name is also used as the test's name, so it must be unique and made of letters and digits.
void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

class D3d9Picture : public testing::TestWithParam<Path> {};

TEST_P(D3d9Picture, IsTheReferenceAndWhatTheGuestReadsBack) {
  const Path& path = GetParam();
  const std::pair<const char*, std::string> flags[] = {
      {"cl", path.frame.Commands()}, {"resolution", path.has_other_sizes ? "1080p" : "720p"},
      {"qx4_d3d9", "true"},          {"qx4_d3d9_async", fmt::to_string(path.uses_worker)},
      {"qx4_d3d9_profile", "true"},  {"qx4_d3d9_record", "true"}};
  // All flags are set before the runtime is built, and the log is captured from before that point
  // too, so that complaints during setup count.
  for (const auto& [name, value] : flags) test::SetFlag(name, value);
  test::CapturedLog log;
  test_device::BeginValidation();

  test::BareAppContext context;
  test::BareWindow window(context, 1280, 720);
  if (path.has_other_sizes) window.Resize(2560, 1440);
  Runtime runtime(SAMPLE_GAME, "user", "", "");
  runtime.host() = {&context, &window};
  RuntimeConfig config;
  config.graphics_system = graphics::MakeGraphicsSystem();
  config.post_init_hook = InstallSystemModules;
  config.native_rendering = true;
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  auto thread = runtime.PrepareModuleLaunch();
  thread->Resume();
  // Functions posted for the UI thread have to run here, so the test cannot simply block on the
  // game's thread. It keeps serving them until the game prints its last line, and only then waits
  // for the thread.
  while (!log.Count("sample: finished")) {
    context.RunPendingUIFunctions(false);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ASSERT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  thread.reset();

  auto& renderer = qx4::d3d9::Renderer::Get();
  // The order matters: the picture is copied while the device exists, then the renderer is shut
  // down, and the runtime last.
  const ui::CapturedImage image = ImageOf(test::BackBuffer(*renderer.device()));
  renderer.Shutdown();
  runtime.Shutdown();

  ExpectReference(path.frame.reference, path.frame.ThumbnailOf(image), path.tolerance);
  // What the guest read back must match the back buffer byte for byte, without tolerance. With
  // other sizes the two pictures differ in resolution, so this is left out.
  EXPECT_TRUE(path.has_other_sizes || ReadScreenshot("user").pixels == image.pixels);
  for (const char* complaint : {"dropped", "SKIPPED", "failed"}) {
    EXPECT_EQ(log.Count(complaint), 0u) << complaint;
  }
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

// The variants with a worker use the same references as those without, so moving the work to
// another thread may not change the picture.
INSTANTIATE_TEST_SUITE_P(, D3d9Picture,
                         testing::Values(Path{"Menu", kMenu, false},
                                         Path{"MenuByWorker", kMenu, true},
                                         Path{"MenuOnAnotherDisplay", kMenu, false, 10, true},
                                         Path{"Arena", kArena, false},
                                         Path{"ArenaByWorker", kArena, true},
                                         Path{"Rewritten", kRewritten, false, 20},
                                         Path{"RewrittenByWorker", kRewritten, true, 20}),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace zub
