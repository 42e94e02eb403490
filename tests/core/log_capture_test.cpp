/*
 * Logs through the macros into a capture sink and reads it back with snapshots, past the point
 * where old lines are pushed out.
 */
#include "zub/core/log_capture.h"

#include <gtest/gtest.h>

#include "zub/core/log_config.h"

namespace {

TEST(LogCapture, KeepsTheLatestLines) {
  const auto sink = std::make_shared<zub::LogCaptureSink>();
  sink->set_pattern("%v\r\n\r\n");
  zub::AddLogSink(sink);
  std::vector<zub::CapturedLogEntry> entries(3);
  sink->Snapshot(entries);
  // A snapshot replaces what the vector held: three entries go in and none come out.
  EXPECT_TRUE(entries.empty());

  ZUB_WARN(Gpu, "\n");
  sink->Snapshot(entries);
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].level, spdlog::level::warn);
  EXPECT_EQ(entries[0].logger_name, "gpu");
  EXPECT_EQ(entries[0].text, "");

  for (int i = 1; i <= 2049; ++i) ZUB_INFO(Core, "{}", i);
  sink->Snapshot(entries);
  // With the warning, 2050 lines went in and 2048 stay, so the warning and "1" are gone.
  ASSERT_EQ(entries.size(), 2048u);
  EXPECT_EQ(entries.front().text, "2");
  EXPECT_EQ(entries.back().text, "2049");
  EXPECT_EQ(sink->TotalCaptured(), 2050u);
}

}  // namespace
