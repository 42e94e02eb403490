// What is read from strangers and written for them, as plain values.

#include "web/records.h"

#include "online_console.h"
#include "system_link/info_packets.h"
#include "text_files.h"
#include "web/user_data.h"
#include "zub/system/user_profile.h"

namespace zub::test {
namespace {

using namespace system;
using namespace system::web;
using namespace std::string_literals;
using testing::ElementsAre;

std::optional<XLiveWebSession> SessionWith(const Json& members) {
  Json record = {{"id", "1"}, {"hostAddress", "10.0.0.1"}};
  record.update(members);
  return ParseSessionRecord(record);
}

TEST(SessionRecord, NeedsAnIdAndAnAddress) {
  for (const char* id : {"0x00FF", "ff", "0XFF", "000000000000000000FF"}) {
    EXPECT_EQ(SessionWith({{"id", id}}).value().id(), 0xFFu) << id;
  }
  EXPECT_EQ(SessionWith({{"id", 10}}).value().id(), 0x10u);
  for (const char* id : {"0x", "", "10000000000000000", "12G4", "-1", "0x0x1"}) {
    EXPECT_FALSE(SessionWith({{"id", id}})) << id;
  }
  EXPECT_EQ(SessionWith({{"hostAddress", "010.0.0.1.99"}}).value().session_info.host.online_ip,
            0x0A000001u);
  for (const char* address : {"10.0.0", "10.0.0.256", "10.0..1", " 10.0.0.1", "10.0.0.+1"}) {
    EXPECT_FALSE(SessionWith({{"hostAddress", address}})) << address;
  }
  EXPECT_FALSE(ParseSessionRecord(Json::array({"id"})));
}

TEST(SessionRecord, ReadsCountsOfAnyForm) {
  const std::pair<Json, int> ports[] = {
      {nullptr, 3074},     {0, 1},      {-5, 1},      {70000, 65535}, {"0x50", 80},
      {"12abc", 12},       {4.5, 3074}, {true, 3074}, {"x", 3074},    {0x100000007, 7},
      {"4294967296", 3074}};
  for (const auto& [value, port] : ports) {
    EXPECT_EQ(SessionWith({{"port", value}}).value().session_info.host.port, port) << value;
  }
}

TEST(SessionRecord, AlwaysHasAHardwareAddress) {
  FLAGS(systemlink_port_offset) = 0x0102;
  const std::pair<Json, const char*> cases[] = {{nullptr, "02505A340001"},
                                                {"aa-bb-cc-dd-ee-ff", "AABBCCDDEEFF"},
                                                {"AABB:CCDD:EEFF", "AABBCCDDEEFF"},
                                                {"AABBCCDDEEFG", "025158340001"},
                                                {"AABBCCDDEE", "025158340001"}};
  for (const auto& [text, mac] : cases) {
    EXPECT_EQ(FormatMacAddress(SessionWith({{"macAddress", text}}).value().session_info.host.mac),
              mac);
  }
}

TEST(SessionRecord, CountsTheHostOfAnEmptySession) {
  const auto slots = [](Json members) {
    members["publicSlotsCount"] = 8;
    const XLiveWebSession session = SessionWith(members).value();
    return std::pair<int, int>(session.filled_public_slots_count, session.open_public_slots_count);
  };
  EXPECT_EQ(slots({{"xuid", "1"}, {"openPublicSlotsCount", 5}}), std::pair(1, 4));
  EXPECT_EQ(slots({{"xuid", "1"}}), std::pair(1, 7));
  EXPECT_EQ(slots({{"xuid", "1"}, {"filledPrivateSlotsCount", 1}}), std::pair(0, 0));
  EXPECT_EQ(slots({{"openPublicSlotsCount", 8}}), std::pair(0, 8));
}

TEST(UserData, HasItsFormOnTheWire) {
  EXPECT_EQ(EncodeWordUserData(0x800A, UserDataType::kContext, 0x01020304),
            "CoAAAAAAAAAAAAAAAQIDBAAAAAA=");
  EXPECT_EQ(EncodeUnicodeUserData(kPropertyMap, "mp"), "AZAAQAQAAAAAAAAAAG0AcAAAAAAAbQBwAAA=");

  const std::vector<uint8_t> bytes(1200, 7);
  const auto round_trip = [&](UserDataType type, uint32_t size) {
    return DecodeUserDataRecord(EncodeUserDataRecord(1, type, bytes.data(), size)).value();
  };
  EXPECT_EQ(round_trip(UserDataType::kBinary, 1200).data.size(), 1000u);
  EXPECT_THAT(round_trip(UserDataType::kBinary, 2).data, ElementsAre(7, 7));
  EXPECT_THAT(round_trip(UserDataType::kFloat, 0).value, ElementsAre(7, 7, 7, 7, 0, 0, 0, 0));
  EXPECT_THAT(round_trip(UserDataType::kDouble, 5).value, testing::Each(7));
}

TEST(UserData, FillsASessionWithWhatIsSound) {
  XLiveWebSession session;
  AddSessionProperties(session, {"CoAAAAAAAA AAAAAA\nAQIDBAAAAAA=!",
                                 EncodeUnicodeUserData(kPropertyMap, "caf\xE9\n\x1B["),
                                 EncodeWordUserData(kPropertyClients, UserDataType::kInt32, 3), 5,
                                 "CoAAAAAAAAAAAAAAAQIDBAAAAA==", "CoAAAAAAAAAA*AAAAQIDBAAAAAA="});
  ASSERT_EQ(session.contexts.size(), 1u);
  EXPECT_EQ(session.contexts[0].id, 0x800Au);
  EXPECT_EQ(session.contexts[0].value, 0x01020304u);
  EXPECT_EQ(session.properties.size(), 2u);
  EXPECT_EQ(session.map, "caf???[");
  EXPECT_EQ(session.clients, 3u);
}

std::string AnswerOf(const XLiveWebSession& session) {
  const std::vector<uint8_t> packet =
      BuildInfoResponse(session, {.port = 1011, .address = 0x0A000002});
  return {packet.begin(), packet.end()};
}

TEST(InfoPacket, DescribesASession) {
  const XLiveWebSession session = SessionWith({{"id", "AB1234"},
                                               {"macAddress", "0A0B0C0D0E0F"},
                                               {"publicSlotsCount", 3},
                                               {"openPublicSlotsCount", 6},
                                               {"privateSlotsCount", 2}})
                                      .value();
  EXPECT_EQ(
      AnswerOf(session),
      "\xFF\xFF\xFF\xFFinfoResponse\n"
      R"(\protocol\147\hostname\QX4 Netplay 1234\mapname\mp_unknown\clients\1\sv_maxclients\5)"
      R"(\gametype\war\game\\nettype\1\minping\0\maxping\999)"
      R"(\xnaddr\0a0000020a00000203f30a0b0c0d0e0f0000000000000000000000000000000000000000)"
      R"(\xnkey\000102030405060708090a0b0c0d0e0f\xnkid\0000000000ab1234\pslots\3\pused\0)"
      R"(\prslots\2\prused\2\nonce\5158344e4fe55171\mod\0\hw\1\st\0\kc\0\ff\0)"
      "\n");
}

TEST(InfoPacket, LetsNoHostWriteKeys) {
  XLiveWebSession session = SessionWith({{"id", "7"}}).value();
  session.host_name = "x\\xnkid\\666\n";
  session.map = session.game_type = std::string(70000, 'm');
  const std::string answer = AnswerOf(session);
  EXPECT_LT(answer.size(), 1024u);
  const SessionAdvert advert = ParseInfoResponse(Bytes(answer)).value();
  EXPECT_EQ(advert.session_id, 7u);
  EXPECT_EQ(advert.host_name, "x?xnkid?666?");
}

TEST(InfoPacket, IsReadFromTheTitlesOwnAnswer) {
  const SessionAdvert advert =
      ParseInfoResponse(Bytes(R"(infoResponse\hostname\one\xnkid\0x1A2B\hostname\two\game\)"
                              "\\sv_maxclients\\18abc\\clients\\x\\mapname\\mp_a\0\r\nrest"s))
          .value();
  EXPECT_THAT(advert, testing::FieldsAre(0x1A2Bu, "mp_a", "one", "", 0u, 18u));
  for (const char* text : {R"(infoResponse\xnkid\1A2G)", R"(infoResponse\xnkid\)", R"(\xnkid\1)",
                           R"(infoResponse\\x\xnkid\1)"}) {
    EXPECT_FALSE(ParseInfoResponse(Bytes(text))) << text;
  }
}

TEST(SystemLinkPorts, FollowTheBasePortAndTheOffset) {
  const auto ports = [](uint32_t base) {
    FLAGS(systemlink_base_port) = base;
    std::vector<int> found;
    for (int port = 0; port <= UINT16_MAX; ++port) {
      if (IsSystemLinkPort(port)) found.push_back(port);
    }
    return found;
  };
  EXPECT_THAT(ports(1), ElementsAre(1, 13));
  EXPECT_THAT(ports(65530), ElementsAre(65529, 65530));
  EXPECT_THAT(ports(65536), ElementsAre());
  EXPECT_THAT(ports(1001), ElementsAre(1000, 1001, 1013));

  FLAGS(systemlink_port_offset) = 60000;
  EXPECT_EQ(NativePortForGuestPort(0), 0);
  EXPECT_EQ(NativePortForGuestPort(5535), 65535);
  EXPECT_EQ(NativePortForGuestPort(5536), 5536);
}

TEST(UserProfile, TakesItsNamesFromTheFlags) {
  const uint64_t kept = xam::UserProfile(nullptr, "user").xuid();
  const std::pair<const char*, uint64_t> xuids[] = {{" 0x10 ", 0x10},
                                                    {"10", 10},
                                                    {"1f", 0x1F},
                                                    {"FFFFFFFFFFFFFFFF", 0xFF3FFFFFFFFFFFFF},
                                                    {"0x00C0000000000000", 0xB13EBABEBABEBABE},
                                                    {"", kept},
                                                    {"0", kept},
                                                    {"12z", kept}};
  for (const auto& [text, xuid] : xuids) {
    SetFlag("user_xuid", text);
    EXPECT_EQ(xam::UserProfile(nullptr, "user").xuid(), xuid) << text;
  }
  SetFlag("user_gamertag", "");
  EXPECT_EQ(xam::UserProfile(nullptr, "user").gamertag(), "User");
  SetFlag("user_gamertag", "0123456789ABCDEFG");
  EXPECT_EQ(xam::UserProfile(nullptr, "user").gamertag(), "0123456789ABCDE");
}

TEST(UserProfile, IsAnotherPlayerInEachFolderUnderAnyName) {
  const auto xuid = [](const char* folder) { return xam::UserProfile(nullptr, folder).xuid(); };
  const uint64_t ada = xuid("a"), bob = xuid("b");
  EXPECT_NE(ada, bob);
  EXPECT_EQ(ada >> 54, 0xB100000000000000 >> 54);
  setenv("COMPUTERNAME", "elsewhere", 1);
  SetFlag("user_gamertag", "Ada");
  EXPECT_EQ(xuid("a"), ada);
  WriteText("b/xuid", "damaged");
  EXPECT_NE(xuid("b"), bob);
}

TEST(UserProfile, IsOnePlayerInAllCopiesThatStartAtOnce) {
  const auto start = [] { return xam::UserProfile(nullptr, "user").xuid(); };
  std::future<uint64_t> copies[8];
  for (auto& copy : copies) copy = std::async(std::launch::async, start);
  const uint64_t first = copies[0].get();
  for (auto& copy : std::span(copies).subspan(1)) EXPECT_EQ(copy.get(), first);
  EXPECT_EQ(start(), first);
}

TEST(UserProfile, TakesOverTheSavesOfItsFormerId) {
  namespace fs = std::filesystem;
  constexpr char kFormer[] = "user/B13941E1BA5A3343";  // of User on pc
  const auto xuid = [] { return xam::UserProfile(nullptr, "user").xuid(); };
  fs::create_directories(kFormer);
  WriteText(kFormer + "/save"s, "progress");
  setenv("COMPUTERNAME", "pc", 1);

  fs::create_directory("user/xuid");  // no file can be written there
  EXPECT_NE(xuid(), xuid());
  EXPECT_TRUE(fs::exists(kFormer)) << "the next start would not find them";
  {
    const xam::UserProfile player(nullptr, "user"), other(nullptr, "user");
    EXPECT_FALSE(player.KeepXuid());
    fs::remove("user/xuid");
    EXPECT_TRUE(player.KeepXuid());
    EXPECT_FALSE(other.KeepXuid());
    EXPECT_EQ(xuid(), player.xuid());
  }

  EXPECT_EQ(ReadText(fmt::format("user/{:016X}/save", xuid())), "progress");
  EXPECT_FALSE(fs::exists(kFormer));

  fs::create_directories(kFormer);
  xuid();
  EXPECT_TRUE(fs::exists(kFormer)) << "there are newer saves";
}

}  // namespace
}  // namespace zub::test
