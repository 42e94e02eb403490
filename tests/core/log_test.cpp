/*
 * Drives logging from its configuration to the text that arrives on the error stream, in files and
 * in attached sinks. Most tests build a configuration or a TextSink, start logging with it, write
 * through the macros and compare the output. Logging is state of the whole process, and so are the
 * flags and environment variables set here. The first test therefore counts on logging that has
 * not been set up yet.
 */
#include "zub/core/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <spdlog/sinks/ostream_sink.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <thread>

#include "text_files.h"
#include "zub/core/log_config.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;
using zub::test::ReadText;
using zub::test::WriteText;

// Collects "level category message" lines.
struct TextSink {
  // Declared before the sink, which keeps a reference to this stream and is built from it.
  std::ostringstream text;
  zub::LogSink sink = std::make_shared<spdlog::sinks::ostream_sink_mt>(text);

  TextSink() { sink->set_pattern("%l %n %v"); }
  // Empties the stream as well, so the next call returns just what was written in between.
  std::string Take() {
    std::string taken = text.str();
    text.str("");
    return taken;
  }
};

TEST(Log, WarningsBeforeTheSetUpReachTheErrorStream) {
  testing::internal::CaptureStderr();
  ZUB_INFO(Core, "quiet");
  ZUB_WARN(Core, "watch out {}", 7);
  // The info line is held back here but not lost: it turns up in the file below.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[warning] [core] watch out 7\n");

  // With a log file, only errors do.
  zub::InitLogging({.app_name = "app"});
  testing::internal::CaptureStderr();
  ZUB_WARN(Core, "in the file");
  ZUB_ERROR(Core, "in both");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[error] [core] in both\n");
  EXPECT_THAT(ReadText("logs/app_001.log"),
              testing::ContainsRegex("\\[info\\] \\[core\\] \\[t[0-9]+\\] quiet\n"
                                     ".*watch out 7\n.*\\[warning\\] .* in the file"));
}

TEST(Log, TheConsoleAndThePatternsCanBeChangedLater) {
  zub::InitLogging("game.log", spdlog::level::debug);
  TextSink replaced, console;
  zub::SetConsoleSink(replaced.sink);
  ZUB_DEBUG(Core, "first");
  zub::SetConsoleSink(console.sink);
  zub::SetConsolePattern("<%v>");
  zub::SetFilePattern("(%v)");
  // The file pattern changes between the two messages, so "first" still ends a line in the old
  // form and "second" stands in brackets.
  ZUB_DEBUG(Core, "second");
  zub::ShutdownLogging();
  EXPECT_THAT(replaced.text.str(), testing::Not(testing::HasSubstr("second")));
  EXPECT_EQ(console.text.str(), "<second>\n");
  EXPECT_THAT(ReadText("game.log"), testing::EndsWith("first\n(second)\n"));
}

TEST(Log, CategoriesAreKnownByName) {
  EXPECT_EQ(zub::RegisterLogCategory("core"), zub::CoreLogCategory());
  // Names are compared with their case, so "Core" becomes a category of its own.
  EXPECT_NE(zub::RegisterLogCategory("Core"), zub::CoreLogCategory());
  const zub::LogCategoryId child = zub::RegisterLogSubcategory(zub::GpuLogCategory(), "shader");
  EXPECT_EQ(zub::FindLogCategory("gpu.shader"), child);
  EXPECT_EQ(zub::FindLogCategory("gpu.none"), std::nullopt);
  // No category has the id 999. The parent's name is then empty, and the dot is all that is left
  // of it.
  const zub::LogCategoryId orphan = zub::RegisterLogSubcategory(999, "orphan");
  EXPECT_EQ(zub::FindLogCategory(".orphan"), orphan);
  EXPECT_EQ(zub::GetCategoryLogger(999), nullptr);
}

TEST(Log, LevelsFollowTheFlagExceptWhereACategoryHasItsOwn) {
  TextSink sink;
  // "loud" is no level, so cpu gets no level of its own and follows the general "warn", while gpu
  // keeps "debug".
  zub::LogConfig config = zub::MakeLogConfig({}, "warn", {{"gpu", "debug"}, {"cpu", "loud"}});
  config.sinks = {sink.sink};
  zub::RegisterLogSubcategory(zub::CpuLogCategory(), "jit");
  zub::InitLogging(config);
  // Needed for the change of the flag below to reach loggers that already exist.
  zub::RegisterLogLevelCallback();

  ZUB_DEBUG(Gpu, "own level");
  ZUB_INFO(Cpu, "hidden");
  ZUB_WARN(Cpu, "shown");
  EXPECT_EQ(sink.Take(), "debug gpu own level\nwarning cpu shown\n");

  ASSERT_TRUE(zub::cvar::SetFlagByName("log_level", "trace"));
  // Gpu stays at its own debug level although the flag now says trace.
  ZUB_TRACE(Gpu, "hidden");
  ZUB_TRACE(Cpu, "shown");
  ZUB_LOG(*zub::FindLogCategory("cpu.jit"), spdlog::level::trace, "shown too");
  // Stays silent even where the category lets trace through.
  ZUB_NOISY(Cpu, "hidden");
  EXPECT_EQ(sink.Take(), "trace cpu shown\ntrace cpu.jit shown too\n");
}

TEST(Log, TheLevelWordBeatsTheEnvironment) {
  setenv("ZUB_LOG_LEVEL", "trace", 1);
  setenv("SPDLOG_LEVEL", "off", 1);
  EXPECT_EQ(zub::MakeLogConfig({}, "DEBUG", {}).level, spdlog::level::debug);
  // With no level word the program's own variable is asked first, before SPDLOG_LEVEL.
  EXPECT_EQ(zub::MakeLogConfig({}, "", {}).level, spdlog::level::trace);
  EXPECT_EQ(zub::ParseLogLevel("no text \xFF"), std::nullopt);
  setenv("ZUB_LOG_LEVEL", "nonsense", 1);
  // A value that cannot be read gives info. It does not hand over to SPDLOG_LEVEL, which would
  // have given off.
  EXPECT_EQ(zub::MakeLogConfig({}, "", {}).level, spdlog::level::info);
  unsetenv("ZUB_LOG_LEVEL");
  EXPECT_EQ(zub::MakeLogConfig({}, "", {}).level, spdlog::level::off);
}

TEST(Log, FilesAreNumberedAboveTheHighestOfThisApplication) {
  // The next number is one above the highest, so the gap from 3 to 6 is not filled. Files of
  // another application do not count, nor does a number too long to be read. Three digits are a
  // minimum: 999 is followed by 1000.
  const struct {
    std::vector<const char*> present;
    const char* created;
  } cases[] = {
      {{}, "app_001.log"},
      {{"app_001.log", "app_002.log", "app_007.log", "app_007.1.log", "other_050.log"},
       "app_008.log"},
      {{"app_999.log", "app_x.log", "app_99999999999.log"}, "app_1000.log"},
  };
  for (const auto& c : cases) {
    // Ends the logging of the round before, whose file lies in the folder that is about to be
    // removed.
    zub::ShutdownLogging();
    fs::remove_all("here");
    fs::create_directories("here");
    for (const char* name : c.present) WriteText(fs::path("here") / name, "old");
    zub::InitLogging({.app_name = "app", .log_dir = "here"});
    ZUB_INFO(Core, "hello");
    EXPECT_THAT(ReadText(fs::path("here") / c.created), HasSubstr("hello"));
  }
}

TEST(Log, WithoutAFolderTheStartGoesOnAndSaysWhy) {
  // A plain file has the folder's name, so the folder cannot be created.
  WriteText("blocked", "a file where the folder should be");
  testing::internal::CaptureStderr();
  zub::InitLogging({.app_name = "app", .log_dir = "blocked"});
  ZUB_ERROR(Core, "still heard");
  const std::string output = testing::internal::GetCapturedStderr();
  EXPECT_THAT(output, HasSubstr("There is no log file in this run: "));
  EXPECT_THAT(output, HasSubstr("[error] [core] still heard\n"));
}

TEST(Log, AFullDiskIsReportedOnceAndHarmsNoOtherSink) {
  TextSink sink;
  testing::internal::CaptureStderr();
  ZUB_INFO(Core, "early");
  // Linux fails each write to this device as if the disk were full. The sink beside it must still
  // get all lines, the early one included.
  zub::InitLogging({.file_path = "/dev/full", .sinks = {sink.sink}});
  for (int i = 0; i < 3; ++i) ZUB_INFO(Core, "{}", i);
  EXPECT_EQ(sink.Take(), "info core early\ninfo core 0\ninfo core 1\ninfo core 2\n");
  const std::string output = testing::internal::GetCapturedStderr();
  EXPECT_THAT(output, HasSubstr("Messages are missing from the log: "));
  // One line break means one report, although several writes failed.
  EXPECT_EQ(std::count(output.begin(), output.end(), '\n'), 1);
}

TEST(Log, SinksComeAndGoWhileOthersLog) {
  std::atomic<bool> stop = false;
  std::thread logging([&] {
    while (!stop) {
      ZUB_INFO(Sys, "message");
      // The name is known already, so this looks it up while the main thread adds new ones.
      zub::RegisterLogCategory("sys");
    }
  });
  for (int i = 0; i < 200; ++i) {
    TextSink sink;
    zub::AddLogSink(sink.sink);
    ZUB_INFO(Core, "here");
    // The sink's stream dies at the end of this round, so the other thread must be done with it
    // once this returns.
    zub::RemoveLogSink(sink.sink);
    // Lines of the other thread may stand around this one, so the whole text cannot be compared.
    EXPECT_THAT(sink.Take(), HasSubstr("info core here\n"));
    zub::RegisterLogCategory(fmt::format("category{}", i).c_str());
  }
  stop = true;
  logging.join();
}

}  // namespace
