// The sample under the title's overrides, without a window.

#include <gmock/gmock.h>

#include "captured_log.h"
#include "chat_client.h"
#include "instrumentation/instrumentation.h"
#include "qx4_map_names.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "zub/app/runtime.h"
#include "zub/kernel/system_modules.h"
#include "zub/memory/memory.h"
#include "zub/presence/presence_client.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

// Load must come before Play, which launches the image that Load has put into the runtime. Steps
// then reads what the title has logged.
class TitleSample : public testing::Test {
 protected:
  void Load(const char* command_line) {
    // Set before Setup and the image load, so that the command line is in place before the title's
    // code runs.
    test::SetFlag("cl", command_line);
    RuntimeConfig config;
    config.post_init_hook = InstallSystemModules;
    ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
    ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  }

  void Play() {
    const auto thread = runtime.PrepareModuleLaunch();
    thread->Resume();
    // The log is read after this wait has succeeded, so that Steps sees the run up to its end.
    EXPECT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  }

  // The title's lines, but for those of prints and zones.
  std::vector<std::string> Steps() {
    // A line such as "[QX4/MP demo] main entered" comes out as "main entered"; lines without the
    // prefix are skipped.
    constexpr std::string_view kPrefix = "[QX4/MP demo] ";
    std::vector<std::string> steps;
    for (const std::string& line : log.Take()) {
      if (!line.starts_with(kPrefix)) continue;
      const std::string step = line.substr(kPrefix.size());
      if (!step.starts_with("Sys_Print") && !step.starts_with("DB_")) steps.push_back(step);
    }
    return steps;
  }

  // Declared before the runtime, so it is built first and destroyed last and is there for the
  // runtime's whole life.
  test::CapturedLog log;
  Runtime runtime{SAMPLE_GAME, "user", "", ""};
};

TEST_F(TitleSample, ItsStartAndItsEndAreLogged) {
  Load("+quit");
  Play();
  EXPECT_THAT(Steps(), ElementsAre("main entered", StartsWith("command line value=0 "),
                                   StartsWith("calling Com_Init value=0 "), EndsWith("+quit"),
                                   "Com_Init try block returned", "Com_Init returning",
                                   "Com_Init returned; entering frame loop", "Com_Quit_f called",
                                   "Sys_Quit called"));
  // Steps drops the DB_ and Sys_Print lines, so these two are counted in the log itself.
  EXPECT_EQ(log.Count("DB_LoadXZone zone value=0 common_mp"), 1u);
  EXPECT_EQ(log.Count("Sys_Print value=0 finished"), 1u);
}

TEST_F(TitleSample, ItsErrorsAreLogged) {
  Load("+set mapname nowhere +play");
  Play();
  const std::vector<std::string> steps = Steps();
  // The first four steps are those of any start, as in the test above. The check also keeps
  // begin() + 4 from running past the end.
  ASSERT_GT(steps.size(), 4u);
  // The format comes first with its %s unfilled; the text with "nowhere" put in follows once the
  // error reaches Sys_VerboseError.
  EXPECT_THAT(std::vector(steps.begin() + 4, steps.end()),
              ElementsAre(StartsWith("Com_ErrorVerbose file value="),
                          EndsWith(" the zone %s is missing"), "Com_Init caught setjmp result -1",
                          EndsWith(" common.cpp"), EndsWith(" the start failed: %s"),
                          "Sys_VerboseError extra value=0 the zone nowhere is missing",
                          "main leaving via setjmp result -1"));
}

TEST_F(TitleSample, ANumberInAnErrorIsNotTakenForAText) {
  // Nothing is played here. The runtime is set up only because LogSysError needs the base of its
  // memory.
  Load("");
  PPCContext ctx{};
  // A plain number in the register where a text's address may stand; it must be logged as <null>
  // rather than be followed into memory.
  ctx.r7.u64 = 0x12345678;
  qx4::LogSysError(ctx, runtime.memory()->virtual_membase());
  EXPECT_EQ(Steps().back(), "Sys_VerboseError extra value=0 <null>");
}

TEST_F(TitleSample, MenusAndTheMatchShowAsActivities) {
  // The client's folder, the app id and the map names are all settled before Load, and Accept
  // follows it.
  test::ChatClient::ExpectInCurrentFolder();
  test::SetFlag("discord_presence_app_id", "123");
  system::DiscordPresenceClient::Get().SetMapNames(kMapNames);
  test::ChatClient chat;
  Load("+tour");
  chat.Accept();
  EXPECT_EQ(chat.ReceiveLines(), "In Menus / Browsing menus");
  Play();
  // Play returns after the title's thread has ended, so both activities are read afterwards, in
  // the order they were shown: first the match, then the menus again.
  EXPECT_EQ(chat.ReceiveLines(), "Map: The Courtyard / Playing - 1/18 players");
  EXPECT_EQ(chat.ReceiveLines(), "In Menus / Browsing menus");
}

}  // namespace
}  // namespace zub
