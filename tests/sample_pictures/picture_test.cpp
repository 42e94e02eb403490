// The sample's frames, from the guest's packets to the presenter: one picture on every path.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstdlib>

#include "captured_log.h"
#include "graphics/rendering_path.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "tour_frames.h"
#include "validation.h"
#include "zub/app/runtime.h"
#include "zub/graphics/graphics_system.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/thread.h"
#include "zub/ui/presenter.h"

namespace zub {
namespace {

// One way to bring a frame to the screen. The defaults give the arena on the plain path without
// reading back, so an entry in the list names only what it changes. The test turns the fields into
// flags before it builds the runtime, and later uses them to choose what the log and the
// screenshot must show.
struct Path {
  const char* name;
  TourFrame frame = kArena;
  bool reads_back = false;
  test::RenderingPath way = {};
  bool native_depth = false;
  bool native_colors = false;
};

void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

class SamplePicture : public testing::TestWithParam<Path> {};

TEST_P(SamplePicture, IsTheReference) {
  const Path& path = GetParam();
  test_device::BeginValidation();
  // Skips before any runtime exists, since the device may lack the path.
  if (!path.way.IsOffered()) GTEST_SKIP() << "The device does not have this path";
  test::SetFlags(path.way.ToFlags());
  // Shaders are compiled synchronously, so that the frame does not depend on how fast they get
  // ready.
  test::SetFlags({{"cl", path.frame.Commands()},
                  {"readback_resolve", path.reads_back ? "full" : "none"},
                  {"async_shader_compilation", "false"},
                  {"qx4_native_shader_cache", fmt::to_string(path.native_depth)},
                  {"qx4_native_shader_cache_color", fmt::to_string(path.native_colors)},
                  {"qx4_native_shader_cache_log", "true"}});
  test::CapturedLog log;

  Runtime runtime(SAMPLE_GAME, "user", "", "");
  RuntimeConfig config;
  config.graphics_system = graphics::MakeGraphicsSystem();
  config.post_init_hook = InstallSystemModules;
  // Called while the configuration still owns the graphics system, as Setup takes it away. The
  // null argument stands for no window; the presenter is needed all the same, for the capture
  // below.
  ASSERT_EQ(config.graphics_system->SetupPresentation(nullptr), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  auto thread = runtime.PrepareModuleLaunch();
  thread->Resume();
  ASSERT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  thread.reset();
  ui::CapturedImage image;
  // Captured after the game has ended but before the shutdown, because the presenter belongs to
  // the runtime's graphics system.
  ASSERT_TRUE(runtime.graphics_system()->presenter()->CaptureGuestOutput(image));
  runtime.Shutdown();
  // At scale 2 the output is 2560 pixels wide. The thumbnail brings it back to the size of the
  // reference.
  ASSERT_EQ(image.width, 1280 * path.way.scale);

  const Thumbnail drawn = path.frame.ThumbnailOf(image);
  // Written before the comparison, so a run that renews the references compares the picture with
  // itself.
  if (std::getenv("WRITE_REFERENCES")) WriteReference(path.frame.reference, drawn);
  // Drivers filter differently, and a larger picture has its edges elsewhere.
  const int tolerance = path.way.scale > 1 ? 10 : 5;
  ExpectReference(path.frame.reference, drawn, tolerance);
  if (path.reads_back) {
    const ui::CapturedImage screenshot = ReadScreenshot("user");
    // The screenshot has the guest's size at any scale: 1280 * 720 pixels of 4 bytes are
    // 3,686,400.
    ASSERT_EQ(screenshot.pixels.size(), 1280u * 720 * 4);
    ExpectReference(path.frame.reference, path.frame.ThumbnailOf(screenshot), tolerance);
  } else {
    // Without reading back, the game has to notice and say so exactly once.
    EXPECT_EQ(log.Count("sample: the GPU gives no screenshot back"), 1u);
  }

  const std::vector<std::string> lines = log.Take();
  using testing::Contains, testing::HasSubstr, testing::Not;
  // Value turns the matcher into a bool, so this checks both directions: the message must appear
  // with native depth and must be absent without it.
  EXPECT_EQ(testing::Value(lines, Contains(HasSubstr("native VS-only PSO"))), path.native_depth);
  if (path.native_colors) {
    // With native colours, a miss would mean that a shader was not found among the prepared ones.
    EXPECT_THAT(lines, Not(Contains(HasSubstr("DXIL cache miss"))));
  }
  EXPECT_THAT(lines, Not(Contains(HasSubstr("Failed"))));
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

// Every path of a frame is held against the same reference, so the paths are compared with each
// other too.
INSTANTIATE_TEST_SUITE_P(
    , SamplePicture,
    testing::Values(Path{"Menu", kMenu}, Path{"Arena"}, Path{"Rewritten", kRewritten},
                    Path{.name = "ReadBack", .reads_back = true},
                    Path{.name = "Bindless", .way = {.bindless = true}},
                    Path{.name = "Ordered", .way = {.ordered = true}},
                    Path{.name = "Scaled", .way = {.scale = 2}},
                    Path{.name = "NativeDepth", .way = {.bindless = true}, .native_depth = true},
                    Path{.name = "Native",
                         .way = {.bindless = true},
                         .native_depth = true,
                         .native_colors = true}),
    testing::PrintToStringParamName());

}  // namespace
}  // namespace zub
