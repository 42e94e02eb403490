/*
 * Checks how facts about the game become lines of text, and then how the presence client brings
 * them to a chat client that the tests play themselves. The tests change the facts through the one
 * DiscordPresenceClient, and compare what the ChatClient receives or what has been logged. That
 * client is shared by the whole program, so the fixture shuts it down after each test to let the
 * next one start it again. The last two tests deal with the library that is unpacked into a
 * private temporary folder before use.
 */
#include <gmock/gmock.h>

#include <thread>

#include "activity.h"
#include "captured_log.h"
#include "chat_client.h"
#include "platform/private_folder.h"
#include "set_flag.h"
#include "text_files.h"
#include "zub/presence/presence_client.h"

// A const at this level is private to its source file unless it is declared extern. It stands
// outside the namespaces because its definition does.
extern const std::string_view DISCORD_PARTNER_SDK_DLL;

namespace zub::system {
namespace {

using nlohmann::json;
using test::ChatClient;
using testing::Contains;

// Spaces, folder, extension and capitals go, and then one known prefix: "localized_patch_x" keeps
// its "patch_". The ending "_load" counts only with its underscore, so "_load" becomes empty while
// "load" stays.
TEST(PresenceText, NamesAreTidiedUp) {
  for (const auto& [name, normal] : {std::pair{" maps/MP_Foo_Bar.ff ", "mp_foo_bar"},
                                     {"a\\localized_patch_x", "patch_x"},
                                     {"patch_ab_load", "ab"},
                                     {"_load", ""},
                                     {"load", "load"}}) {
    EXPECT_EQ(NormalizePresenceMapName(name), normal);
  }
  // A run of separators becomes one space and starts a new word, and the other letters become
  // small. Separators at the front vanish, but one at the end leaves its space.
  EXPECT_EQ(FormatPresenceName("__a--bC"), "A Bc");
  EXPECT_EQ(FormatPresenceName("abc_"), "Abc ");
}

// Without a size of its own a party gets the 18 passed below, and 20 players in a party of 12 are
// cut to 12. Names from the tables win over names made from the map, as "Old Mill" is. The
// campaign case shows no party although it has numbers, and a blank image name ends up empty.
TEST(PresenceText, LinesFollowTheFacts) {
  constexpr PresenceName kLevels[] = {{"harbour", "At the Harbour"}};
  constexpr PresenceName kMaps[] = {{"mp_yard", "The Yard"}};
  const struct {
    PresenceFacts facts;
    const char* lines;
    uint32_t party_max;
  } cases[] = {
      {{}, "In Menus / Browsing menus", 0},
      {{true}, "In Menus / Playing - 1/18 players", 18},
      {{true, 0, "MP_Yard", "sd", 20, 12},
       "Map: The Yard / Search and Destroy - 12/12 players",
       12},
      {{true, 0, "mp_qx_old_mill", "WAR", 3}, "Map: Old Mill / War - 3/18 players", 18},
      {{false, 0, "harbour_load", "", 2, 4}, "Playing Campaign / At the Harbour", 0},
  };
  for (const auto& [facts, lines, party_max] : cases) {
    const PresenceActivity activity = ComposeActivity(facts, {kLevels, kMaps}, 18, " ");
    EXPECT_EQ(activity.details + " / " + activity.state, lines);
    EXPECT_EQ(activity.party_max, party_max) << lines;
    EXPECT_EQ(activity.large_image, "");
  }
}

class Presence : public testing::Test {
 protected:
  Presence() {
    ChatClient::ExpectInCurrentFolder();
    test::SetFlag("discord_presence_app_id", "123");
  }
  // The client outlives the test, so it has to be stopped here. The captured log is still there,
  // since members go after this body.
  ~Presence() override { presence.Shutdown(); }

  test::CapturedLog log;
  DiscordPresenceClient& presence = DiscordPresenceClient::Get();
};

TEST_F(Presence, ActivitiesArriveAndTheSameIsNotRepeatedSoon) {
  test::SetFlag("discord_presence_large_image", " logo ");
  ChatClient chat;
  presence.SetSessionInfo(0xAB, "mp_yard", " dm ", 2, 8);
  EXPECT_EQ(chat.Accept(), (json{{"v", 1}, {"client_id", "123"}}));
  // The values arrive tidied: " logo " and " dm " lose their spaces, the mode gets its full name,
  // and 0xAB is padded to sixteen digits for the party.
  EXPECT_EQ(chat.Receive()["args"]["activity"], json::parse(R"({
      "application_id": "123", "name": "Dravenholt", "type": 0, "status_display_type": 1,
      "details": "Map: Yard", "state": "Free-for-All - 2/8 players",
      "assets": {"large_image": "logo", "large_text": "Dravenholt"},
      "party": {"id": "qx4-00000000000000AB", "size": [2, 8], "privacy": 1}})"));

  // Empty strings leave the map as it was, and naming the active map again brings no new lines, so
  // the next lines to arrive are those of the menus.
  presence.SetSessionInfo(0xAB, "", "", -1, 0);
  presence.SetActiveMap("mp_yard");
  presence.ResetToMenus();
  presence.SetActiveMap(" ");
  presence.ResetToMenus();
  EXPECT_EQ(chat.ReceiveLines(), "In Menus / Browsing menus");
  EXPECT_EQ(chat.ReceiveLines(), "In Menus / Browsing menus");

  test::SetFlag("discord_presence_update_interval_ms", "1000");
  presence.SetActiveMap("mp_mill");
  // After a second the interval of 1000 ms is over, so the same activity may be sent again and two
  // updates with equal lines are expected.
  std::this_thread::sleep_for(std::chrono::seconds(1));
  presence.SetActiveMap("mp_mill");
  EXPECT_EQ(chat.ReceiveLines(), chat.ReceiveLines());
  presence.Shutdown();
  EXPECT_EQ(chat.ReceiveLines(), "");
}

TEST_F(Presence, AChatClientThatComesLaterOrAgainGetsTheLatest) {
  test::SetFlag("discord_presence_log", "true");
  presence.ResetToMenus();
  presence.SetActiveMap("mp_mill");
  // This waits until the update is through before there is any chat client. Each client that
  // connects afterwards must get the map, which was set last, and not the menus.
  ASSERT_TRUE(log.Await("Discord presence update succeeded"));
  // The chat client takes its leave once with something that is not an object and once with a
  // code. After either, the next round must find the presence client ready to connect again.
  for (const json& last_word : {json("no object"), json{{"code", 1000}}}) {
    ChatClient chat;
    chat.Accept();
    EXPECT_EQ(chat.ReceiveLines(), "Map: Mill / Playing - 1/18 players");
    chat.Send(3, {{"ping", 7}});
    EXPECT_EQ(chat.Receive(), (json{{"ping", 7}}));
    chat.Send(2, last_word);
    EXPECT_EQ(chat.ReceiveLines(), "");
  }
}

TEST_F(Presence, ItStartsOnceItIsOnAndHasAnIdAndAgainAfterItsEnd) {
  test::SetFlag("discord_presence_enabled", "false");
  presence.ResetToMenus();
  test::SetFlag("discord_presence_enabled", "true");
  test::SetFlag("discord_presence_app_id", "0");
  presence.SetActiveMap("mp_mill");
  presence.Shutdown();
  // Being switched off leaves no line, and the id 0 leaves exactly one.
  EXPECT_THAT(log.Take(),
              testing::ElementsAre("Discord presence disabled: discord_presence_app_id is 0"));

  for (const char* id : {"7", "8"}) {
    ChatClient chat;
    test::SetFlag("discord_presence_app_id", id);
    // The call brings no facts of its own, yet it starts the client. The map was set while no
    // client was running and must have been kept, also through each Shutdown.
    presence.SetSessionInfo(0, "", "", 0, 0);
    EXPECT_EQ(chat.Accept()["client_id"], id);
    EXPECT_EQ(chat.ReceiveLines(), "Map: Mill / Playing - 1/18 players");
    presence.Shutdown();
  }
}

TEST_F(Presence, RefusalsAreLogged) {
  ChatClient chat;
  presence.ResetToMenus();
  chat.Accept();
  // The refusal carries the nonce of the update that it answers, so that update has to be received
  // first.
  chat.Send(1,
            {{"evt", "ERROR"}, {"nonce", chat.Receive()["nonce"]}, {"data", {{"message", "no"}}}});
  ASSERT_TRUE(log.Await("Discord presence update error: no"));
}

TEST_F(Presence, APlantedFileIsNeverLoaded) {
  const std::filesystem::path file =
      platform::PrivateTemporaryFolder("QX4DiscordSdk").value() /
      fmt::format("discord_partner_sdk_{}.dll", DISCORD_PARTNER_SDK_DLL.size());
  // The planted file has the right name and the right size, so only a look at its contents can
  // tell it from the real library.
  test::WriteText(file, std::string(DISCORD_PARTNER_SDK_DLL.size(), 'x'));
  presence.ResetToMenus();
  EXPECT_THAT(log.Take(), Contains("Discord presence initialized for app 123"));
  // Comparing inside EXPECT_TRUE keeps a failure from printing the whole library.
  EXPECT_TRUE(test::ReadText(file) == DISCORD_PARTNER_SDK_DLL);
}

TEST_F(Presence, AFolderThatOthersMayWriteIsNotUsed) {
  std::filesystem::permissions(platform::PrivateTemporaryFolder("QX4DiscordSdk").value(),
                               std::filesystem::perms::all);
  presence.ResetToMenus();
  presence.ResetToMenus();
  // Two calls and a single line: the failure is not reported again by the second call.
  EXPECT_THAT(log.Take(),
              testing::ElementsAre("Discord presence could not extract embedded Social SDK DLL"));
}

}  // namespace
}  // namespace zub::system
