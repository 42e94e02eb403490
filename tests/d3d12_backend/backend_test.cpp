/*
 * Sets up and takes down what the back end tests share. The constructor turns on validation and
 * sets default flags before a scene exists. Start then replaces the scene under the flags of the
 * test, and the test draws and resolves through it. The destructor ends the scene first and judges
 * the validation messages and the log afterwards. PathTest does the start by itself, once for each
 * rendering path.
 */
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
  // The scene goes before the checks, so that complaints about its end are counted too.
  Stop();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
  std::vector<CapturedLogEntry> entries;
  log_.sink->Snapshot(entries);
  for (const CapturedLogEntry& entry : entries) {
    EXPECT_TRUE(expects_errors_ || entry.level < spdlog::level::err) << entry.text;
  }
}

GuestScene& BackendTest::Start(const Flags& flags) {
  // The old scene must be gone before the flags change and before a new one is built. The
  // assignment below would build the new one first.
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
  // Skipping in the set-up also keeps the test's body from running, which would use a scene that
  // was not started.
  if (!GetParam().IsOffered()) GTEST_SKIP() << "The device does not have this path";
  SetFlag("readback_resolve_half_pixel_offset", "true");
  Start(GetParam().ToFlags());
}

class AnyPathTest : public BackendTest, public testing::WithParamInterface<Path> {};

// Not skipped where a path is not offered: each of its parts is asked for alone, and what the
// device lacks must fall back to the plain way.
TEST_P(AnyPathTest, IsTakenAsFarAsTheDeviceOffersIt) {
  const Path& path = GetParam();
  const auto& processor = Start(path.ToFlags()).processor();
  EXPECT_EQ(processor.bindless(), path.bindless && RenderingPath{.bindless = true}.IsOffered());
  EXPECT_EQ(processor.edram_is_rov(), path.ordered && RenderingPath{.ordered = true}.IsOffered());
  EXPECT_EQ(processor.texture_cache().draw_resolution_scale().x,
            RenderingPath{.scale = path.scale}.IsOffered() ? path.scale : 1);
  scene().Fill(0, 0, 1, 1);
  EXPECT_EQ(ResolveAndSketch(2, 1), "R.");
}

constexpr Path kPaths[] = {
    {{}, "Bound"},
    {{.bindless = true}, "Bindless"},
    {{.ordered = true}, "BoundOrdered"},
    {{.bindless = true, .ordered = true, .scale = 2}, "BindlessOrderedScaled"},
    {{.scale = 2}, "BoundScaled"},
};
// The prefix is empty, and the names come from PrintTo, so they must be unique and fit for a test
// name.
INSTANTIATE_TEST_SUITE_P(, PathTest, testing::ValuesIn(kPaths), testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(, AnyPathTest, testing::ValuesIn(kPaths),
                         testing::PrintToStringParamName());

}  // namespace zub::test
