#include "backend_test.h"

#include "validation.h"
#include "zub/core/flags.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::test {

BackendTest::BackendTest() {
  EXPECT_TRUE(test_device::BeginValidation());
  SetFlags({{"async_shader_compilation", "false"}, {"readback_resolve", "full"}});
}

BackendTest::~BackendTest() {
  Stop();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
  std::vector<CapturedLogEntry> entries;
  log_.sink->Snapshot(entries);
  for (const CapturedLogEntry& entry : entries) {
    EXPECT_TRUE(expects_errors_ || entry.level < spdlog::level::err) << entry.text;
  }
}

GuestScene& BackendTest::Start(const Flags& flags) {
  Stop();
  SetFlags(flags);
  scene_ = std::make_unique<GuestScene>();
  return *scene_;
}

std::string BackendTest::ResolveAndSketch(uint32_t width, uint32_t height) {
  scene_->Resolve();
  return scene_->Sketch(width, height);
}

std::vector<std::string> BackendTest::Logged(std::string_view text) {
  std::vector<CapturedLogEntry> entries;
  log_.sink->Snapshot(entries);
  std::vector<std::string> lines;
  for (const CapturedLogEntry& entry : entries) {
    if (entry.text.find(text) != std::string::npos) lines.push_back(entry.text);
  }
  return lines;
}

void PathTest::SetUp() {
  const Path path = GetParam();
  const auto& processor = Start({{"d3d12_bindless", path.bindless ? "true" : "false"},
                                 {"render_target_path_d3d12", path.ordered ? "rov" : "rtv"},
                                 {"resolution_scale", std::to_string(path.scale)},
                                 {"readback_resolve_half_pixel_offset", "true"}})
                              .processor();
  if (processor.bindless() != path.bindless || processor.edram_is_rov() != path.ordered ||
      processor.texture_cache().draw_resolution_scale().x != path.scale) {
    GTEST_SKIP() << "The device does not have this path";
  }
}

INSTANTIATE_TEST_SUITE_P(, PathTest,
                         testing::Values(Path{"Bound", false, false, 1},
                                         Path{"Bindless", true, false, 1},
                                         Path{"BoundOrdered", false, true, 1},
                                         Path{"BindlessOrderedScaled", true, true, 2},
                                         Path{"BoundScaled", false, false, 2}),
                         [](const auto& info) { return info.param.name; });

}  // namespace zub::test
