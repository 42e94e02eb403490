// The sample's frames, from the guest's packets to the presenter: one picture on every path.
//
// The references are thumbnails of frames that somebody has looked at. When the sample's look is
// changed, look at the new one (--cl="+tour +set com_stopFrame 122"), and run this test's "Menu",
// "Arena" and "Rewritten" with WRITE_REFERENCES set.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstdlib>

#include "captured_log.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "tour_frames.h"
#include "validation.h"
#include "zub/app/runtime.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/graphics_system.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/thread.h"
#include "zub/ui/presenter.h"

namespace zub {
namespace {

struct Path {
  const char* name;
  TourFrame frame = kArena;
  bool reads_back = false;
  bool bindless = false;
  bool ordered = false;
  uint32_t scale = 1;
  bool native_depth = false;
  bool native_colors = false;
};

void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

class SamplePicture : public testing::TestWithParam<Path> {};

TEST_P(SamplePicture, IsTheReference) {
  const Path& path = GetParam();
  const std::pair<const char*, std::string> flags[] = {
      {"cl", path.frame.Commands()},
      {"readback_resolve", path.reads_back ? "full" : "none"},
      {"async_shader_compilation", "false"},
      {"d3d12_bindless", fmt::to_string(path.bindless)},
      {"render_target_path_d3d12", path.ordered ? "rov" : "rtv"},
      {"resolution_scale", fmt::to_string(path.scale)},
      {"qx4_native_shader_cache", fmt::to_string(path.native_depth)},
      {"qx4_native_shader_cache_color", fmt::to_string(path.native_colors)},
      {"qx4_native_shader_cache_log", "true"}};
  for (const auto& [name, value] : flags) test::SetFlag(name, value);
  test::CapturedLog log;
  test_device::BeginValidation();

  Runtime runtime(SAMPLE_GAME, "user", "", "");
  RuntimeConfig config;
  config.graphics_system = graphics::MakeGraphicsSystem();
  config.post_init_hook = InstallSystemModules;
  ASSERT_EQ(config.graphics_system->SetupPresentation(nullptr), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  const auto& graphics = static_cast<graphics::GraphicsSystem&>(*runtime.graphics_system());
  auto& processor =
      static_cast<graphics::d3d12::D3D12CommandProcessor&>(*graphics.command_processor());
  processor.CallOnWorker([] {});
  if (processor.bindless() != path.bindless || processor.edram_is_rov() != path.ordered ||
      processor.texture_cache().draw_resolution_scale().x != path.scale) {
    GTEST_SKIP() << "The device does not have this path";
  }

  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  auto thread = runtime.PrepareModuleLaunch();
  thread->Resume();
  ASSERT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  thread.reset();
  ui::CapturedImage image;
  ASSERT_TRUE(graphics.presenter()->CaptureGuestOutput(image));
  runtime.Shutdown();
  ASSERT_EQ(image.width, 1280 * path.scale);

  const Thumbnail drawn = path.frame.ThumbnailOf(image);
  if (std::getenv("WRITE_REFERENCES")) WriteReference(path.frame.reference, drawn);
  // Drivers filter differently, and a larger picture has its edges elsewhere.
  const int tolerance = path.scale > 1 ? 10 : 5;
  ExpectReference(path.frame.reference, drawn, tolerance);
  if (path.reads_back) {
    const ui::CapturedImage screenshot = ReadScreenshot("user");
    ASSERT_EQ(screenshot.pixels.size(), 1280u * 720 * 4);
    ExpectReference(path.frame.reference, path.frame.ThumbnailOf(screenshot), tolerance);
  } else {
    EXPECT_EQ(log.Count("sample: the GPU gives no screenshot back"), 1u);
  }

  const std::vector<std::string> lines = log.Take();
  using testing::Contains, testing::HasSubstr, testing::Not;
  EXPECT_EQ(testing::Value(lines, Contains(HasSubstr("native VS-only PSO"))), path.native_depth);
  if (path.native_colors) {
    EXPECT_THAT(lines, Not(Contains(HasSubstr("DXIL cache miss"))));
  }
  EXPECT_THAT(lines, Not(Contains(HasSubstr("Failed"))));
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

INSTANTIATE_TEST_SUITE_P(
    , SamplePicture,
    testing::Values(
        Path{"Menu", kMenu}, Path{"Arena"}, Path{"Rewritten", kRewritten},
        Path{.name = "ReadBack", .reads_back = true}, Path{.name = "Bindless", .bindless = true},
        Path{.name = "Ordered", .ordered = true}, Path{.name = "Scaled", .scale = 2},
        Path{.name = "NativeDepth", .bindless = true, .native_depth = true},
        Path{.name = "Native", .bindless = true, .native_depth = true, .native_colors = true}),
    testing::PrintToStringParamName());

}  // namespace
}  // namespace zub
