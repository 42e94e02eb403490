#include <regex>

#include "online_console.h"

namespace zub::test {
namespace {

using namespace system;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

constexpr char kOther[] = "title/00000000/sessions/00000000000000AB";

class WebClientTest : public testing::Test, public OnlineConsole {
 protected:
  std::string Probe() { return client.GetStatus(kernel_state, true).reason; }
  bool IsConnected() { return client.GetStatus(kernel_state, false).connected; }

  // Answers its id.
  uint64_t Host() {
    const auto session = NewSession();
    EXPECT_TRUE(client.CreateSession(kernel_state, *session));
    service.TakeRequests();
    return session->GetSessionId();
  }
  static std::string PathOf(uint64_t id) {
    return fmt::format("title/00000000/sessions/{:016X}", id);
  }

  void AddOtherSession() {
    service.AddSession({{"id", "00000000000000AB"},
                        {"hostAddress", "10.1.2.3"},
                        {"xuid", "77"},
                        {"publicSlotsCount", 8}});
  }
};

TEST_F(WebClientTest, RegistersEachPlayerOnceOverOneConnection) {
  SetFlag("xlive_web_delete_stale_on_startup", "true");
  client.LogStatus(kernel_state, false);
  EXPECT_TRUE(IsConnected());
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre("GET whoami",
                          R"(POST players {"gamertag":"Ada","hostAddress":"127.0.0.1",)"
                          R"("macAddress":"021122334455","machineId":"FA00021122334455",)"
                          R"("settings":{},"xuid":"B100001122334455"})",
                          "DELETE DeleteSessions/021122334455"));
  EXPECT_EQ(service.connection_count(), 1u);
  EXPECT_EQ(log.Count("XLive web status: connected api=" + service.url() +
                      " public=127.0.0.1 gamertag='Ada' xuid=B100001122334455 title=00000000"),
            1u);

  EXPECT_EQ(Probe(), "registered");
  EXPECT_EQ(service.TakeRequests().size(), 2u);
  EXPECT_TRUE(client.GetStatus(nullptr, false).registered);
  EXPECT_THAT(service.TakeRequests(),
              Contains(testing::AllOf(HasSubstr("\"User\""), HasSubstr("B13EBABEBABEBABE"))));
}

TEST_F(WebClientTest, FindsTheServiceByAnyFormOfItsAddress) {
  const std::string bare = service.url().substr(7, service.url().size() - 8);
  const struct {
    std::string flag, address, reason;
  } cases[] = {{" " + bare + "\t", service.url(), "registered"},
               {" ", "https://netplay.invalid/", "whoami failed"},
               {"file:///etc", "file:///etc/", "whoami failed"},
               {service.url() + "moved", service.url() + "moved/", "registered"}};
  service.Script("GET moved/whoami", 302, "/whoami");
  service.Script("POST moved/players", 307, "/players");
  for (const auto& [flag, address, reason] : cases) {
    SetFlag("xlive_web_api_address", flag);
    const XLiveWebStatus status = client.GetStatus(kernel_state, true);
    EXPECT_EQ(status.api_address, address);
    EXPECT_EQ(status.reason, reason) << flag;
  }
  service.TakeRequests();
  SetFlag("xlive_web_enabled", "false");
  EXPECT_EQ(Probe(), "disabled");
  EXPECT_THAT(service.TakeRequests(), IsEmpty());
}

TEST_F(WebClientTest, TellsWhatIsWrongWithTheService) {
  const struct {
    const char* request;
    int status;
    std::string body, reason;
  } cases[] = {{"GET whoami", 503, "", "whoami failed (HTTP 503)"},
               {"GET whoami", 200, "", "whoami address failed (HTTP 200)"},
               {"GET whoami", 200, R"({"address":"::1"})", "whoami address failed (HTTP 200)"},
               {"GET whoami", 200, "<html>\xFF", "whoami parse failed (HTTP 200)"},
               {"GET whoami", 200, std::string(2 << 20, '['), "whoami parse failed (HTTP 200)"},
               {"GET whoami", 302, "/whoami", "whoami failed"},
               {"GET whoami", NetplayService::kFlood, "", "whoami failed"},
               {"POST players", 403, "", "player registration failed (HTTP 403)"}};
  for (const auto& [request, status, body, reason] : cases) {
    service.ClearScripts();
    service.Script(request, status, body);
    EXPECT_EQ(Probe(), reason) << status;
  }
  EXPECT_EQ(log.Count("XLive web client unavailable during whoami (HTTP 503)"), 1u);

  NetplayService impostor("127.0.0.1", NetplayService::Transport::kFalseCertificate);
  SetFlag("xlive_web_api_address", impostor.url());
  EXPECT_EQ(Probe(), "whoami failed");
  EXPECT_THAT(impostor.TakeRequests(), IsEmpty());
}

TEST_F(WebClientTest, GivesUpASilentServiceAndAnEndlessOne) {
  SetFlag("xlive_web_timeout_ms", "200");
  for (const int manner : {NetplayService::kTrickle, NetplayService::kHang}) {
    service.Script("GET whoami", manner);
    EXPECT_EQ(Probe(), "whoami failed");
    EXPECT_EQ(service.TakeRequests().size(), 1u);
  }
}

TEST_F(WebClientTest, AsksAServiceOfBothAddressFamiliesOverIPv4) {
  const NetplayService both("::");
  SetFlag("xlive_web_api_address", both.url());
  EXPECT_EQ(Probe(), "registered");
  EXPECT_EQ(client.KnownPublicAddress(), 0x7F000001u);
}

// While a search hangs at any of its requests, the title loads a map and hears from a stranger.
TEST_F(WebClientTest, NeverHoldsAFrameUp) {
  constexpr double kFrame = 1 / 60.0;
  const uint64_t id = Host();
  AddOtherSession();
  const auto note = [&] {
    client.NoteLoadedMap(kernel_state, "mp_qx_alpha");
    client.NoteMapShutdown(kernel_state);
    client.SetUserContext(kernel_state, 0x800A, 1);
    client.SetUserProperty(kernel_state, 0x10000001, nullptr, 0);
    client.UpdateAdvertisedSessionInfo(kernel_state, {.session_id = id, .map = "mp_qx_beta"});
    EXPECT_TRUE(client.IsCreatedSession(id) && client.IsInSession());
    guest.Call("NetDll_XNetInAddrToXnAddr", 1, 0x01020304, guest.New<XnAddr>(), kNull);
  };
  double longest = 0;
  const std::string requests[] = {"GET whoami", "POST players", "POST .*/search",
                                  "GET .*/00000000000000AB/properties",
                                  "GET " + PathOf(id) + "/properties"};
  for (const std::string& request : requests) {
    AwaitBackground();
    service.TakeRequests();
    service.Script(request, NetplayService::kHang);
    const auto search = guest.Start([&] {
      client.GetStatus(kernel_state, true);
      client.SearchSessions(kernel_state, 0, 8, 1, false);
    });
    const std::regex is_asked(request + ".*");
    ASSERT_TRUE(Eventually([&] {
      return std::ranges::any_of(service.TakeRequests(), [&](const std::string& line) {
        return std::regex_match(line, is_asked);
      });
    })) << request;
    guest.Run([&] {
      // The machine may be busy with something else.
      EXPECT_TRUE(Eventually([&] {
        const double seconds = SecondsOf(note);
        if (seconds < kFrame) longest = std::max(longest, seconds);
        return seconds < kFrame;
      })) << request;
    });
    service.ClearScripts();
    search->ForceTerminate(0);
    guest.Join(search);
  }
  RecordProperty("longest_wait_microseconds", std::to_string(1e6 * longest));
}

TEST_F(WebClientTest, EndsASearchThatTheServiceDoesNotLiveToAnswer) {
  AddOtherSession();
  Host();
  SetFlag("xlive_web_timeout_ms", "500");
  service.Script("GET .*/properties", NetplayService::kHang);
  EXPECT_EQ(client.SearchSessions(kernel_state, 0, 8, 1, false).size(), 2u);
  EXPECT_EQ(service.TakeRequests().size(), 2u);
  EXPECT_EQ(log.Count("unavailable during session properties get"), 1u);
}

TEST_F(WebClientTest, WaitsAfterAFailureAndWarnsOnceForEachOutage) {
  service.Script("POST .*/search", 500);
  EXPECT_THAT(client.SearchSessions(kernel_state, 0, 1, 1, false), IsEmpty());
  service.Script("GET whoami", 500);
  service.TakeRequests();
  EXPECT_EQ(client.GetStatus(kernel_state, false).reason, "waiting before retry");
  EXPECT_THAT(service.TakeRequests(), IsEmpty());
  EXPECT_TRUE(Eventually([&] { return !IsConnected() && service.request_count(); }));
  EXPECT_EQ(log.Count("XLive web client unavailable"), 1u);

  GoOnline();
  client.SearchSessions(kernel_state, 0, 1, 1, false);
  EXPECT_EQ(log.Count("XLive web client unavailable during session search (HTTP 500)"), 2u);
}

TEST_F(WebClientTest, AdvertisesAHostedSession) {
  GoOnline();
  SetFlag("xlive_web_log_requests", "true");
  client.SetUserContext(kernel_state, 0x800A, 1);
  client.SetUserContext(kernel_state, 0x800A, 2);
  client.NoteLoadedMap(kernel_state, " mp_qx_alpha ");
  const auto session = NewSession();
  const uint64_t id = session->GetSessionId();
  ASSERT_TRUE(client.CreateSession(kernel_state, *session));
  EXPECT_THAT(
      service.TakeRequests(),
      ElementsAre(
          fmt::format(R"(POST title/00000000/sessions {{"flags":41,"hostAddress":"203.0.113.7",)"
                      R"("macAddress":"021122334455","mediaId":"00000000","port":1001,)"
                      R"("privateSlotsCount":2,"publicSlotsCount":4,"sessionId":"{:016X}",)"
                      R"("title":"QX4","version":"00000000","xuid":"B100001122334455"}})",
                      id),
          "POST " + PathOf(id) + R"(/join {"privateSlots":[false],"xuids":["B100001122334455"]})",
          "GET " + PathOf(id), StartsWith("POST " + PathOf(id) + "/properties")));
  EXPECT_EQ(log.Count("host=203.0.113.7:1001 slots public=4 private=2 flags=00000021->00000029"),
            1u);
  EXPECT_EQ(log.Count("count after host session join: filled=1/0 open=3/2"), 1u);
  EXPECT_TRUE(client.IsCreatedSession(id) && client.IsInSession());

  const uint8_t blob[] = {1, 2, 3};
  client.SetUserProperty(kernel_state, 0x60000001, blob, sizeof(blob));
  AwaitBackground();
  session->Modify(0x23, 6, 0);
  EXPECT_TRUE(client.ModifySession(kernel_state, *session));
  const XLiveWebSession found = client.GetSession(kernel_state, id).value();
  EXPECT_EQ(found.flags, 0x23u);
  EXPECT_EQ(found.public_slots_count, 6u);
  EXPECT_EQ(found.map, "mp_qx_alpha");
  EXPECT_THAT(found.contexts, ElementsAre(testing::FieldsAre(0x800Au, 2u)));
  EXPECT_THAT(found.properties,
              Contains(testing::Field(&XLiveWebSessionProperty::data, ElementsAre(1, 2, 3))));
}

TEST_F(WebClientTest, PostsOnlyWhatHasChanged) {
  const uint64_t id = Host();
  for (const char* zone : {"mp_qx_alpha_load", "mp_alpha", ""}) {
    client.NoteLoadedMap(kernel_state, zone);
  }
  client.UpdateAdvertisedSessionInfo(kernel_state, {.session_id = id, .map = "mp_unknownmap"});
  client.UpdateAdvertisedSessionInfo(kernel_state, {.session_id = 5, .map = "mp_other"});
  AwaitBackground();
  EXPECT_EQ(service.request_count(), 0u);
  client.NoteLoadedMap(kernel_state, "mp_qx_alpha");
  client.NoteLoadedMap(kernel_state, "mp_qx_alpha");
  AwaitBackground();
  EXPECT_EQ(service.TakeRequests().size(), 1u);
  EXPECT_EQ(log.Count("XLive web noted active QX4 map 'mp_qx_alpha'"), 1u);

  for (const auto& [clients, posts] : {std::pair(2u, 1u), {2, 0}, {3, 1}, {0, 0}}) {
    client.UpdateAdvertisedSessionInfo(kernel_state, {id, "mp_unknown", " Den ", "dm", clients, 8});
    AwaitBackground();
    EXPECT_EQ(service.TakeRequests().size(), posts) << clients;
  }
  const XLiveWebSession found = client.GetSession(kernel_state, id).value();
  EXPECT_THAT(
      std::tie(found.map, found.host_name, found.game_type, found.clients, found.max_clients),
      testing::FieldsAre("mp_qx_alpha", "Den", "dm", 3u, 8u));

  client.NoteMapShutdown(kernel_state);
  EXPECT_TRUE(client.IsInSession()) << "another map may follow";
  EXPECT_EQ(log.Count("XLive web cleared QX4 Rich Presence gameplay state (map shutdown)"), 1u);
}

TEST_F(WebClientTest, PostsLaterWhatTheServiceWasAwayFor) {
  const uint64_t id = Host();
  service.Script("POST .*/search", 500);
  EXPECT_THAT(client.SearchSessions(kernel_state, 0, 1, 1, false), IsEmpty());
  client.NoteLoadedMap(kernel_state, "mp_qx_alpha");
  AwaitBackground();
  GoOnline();
  client.UpdateAdvertisedSessionInfo(kernel_state, {.session_id = id});
  AwaitBackground();
  EXPECT_EQ(client.GetSession(kernel_state, id).value().map, "mp_qx_alpha");
}

TEST_F(WebClientTest, SearchesAsFarAsAsked) {
  GoOnline();
  Json answer = {7, {{"id", "x"}}, {{"id", "1"}}};
  for (const char* id : {"A", "B", "C"}) answer.push_back({{"id", id}, {"hostAddress", "1.2.3.4"}});
  service.Script("POST .*/search", 200, answer.dump());
  EXPECT_THAT(client.SearchSessions(kernel_state, 0, 0, 1, false), IsEmpty());
  const std::vector<XLiveWebSession> found = client.SearchSessions(kernel_state, 5, 2, 3, true);
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[1].id(), 0xBu);
  EXPECT_THAT(
      service.TakeRequests(),
      ElementsAre(R"(POST title/00000000/sessions/search {"numUsers":3,"resultsCount":2,)"
                  R"("searchIndex":5,"searcher_xuid":"B100001122334455"})",
                  "GET " + PathOf(0xA) + "/properties", "GET " + PathOf(0xB) + "/properties"));
  EXPECT_EQ(log.Count("failed"), 0u);

  cvar::FindFlag("xlive_web_sessions")->execute();
  EXPECT_EQ(log.Count("XLive web sessions visible: 3"), 1u);
  EXPECT_EQ(log.Count("XLive web session id=000000000000000C host=1.2.3.4:3074 slots open=0/0"),
            1u);
  service.Script("POST .*/search", 200, "{}");
  EXPECT_THAT(client.SearchSessions(kernel_state, 0, 2, 1, false), IsEmpty());
  EXPECT_TRUE(IsConnected());
}

TEST_F(WebClientTest, AnnouncesNobodyTwice) {
  AddOtherSession();
  client.SearchSessions(kernel_state, 0, 1, 1, false);
  service.TakeRequests();
  const auto posted = [](const char* rest) { return fmt::format("POST {}/{}", kOther, rest); };
  const std::string counted = fmt::format("GET {}", kOther);

  EXPECT_TRUE(client.PreJoinSession(kernel_state, 0xAB, {1, 0}));
  EXPECT_TRUE(client.PreJoinSession(kernel_state, 0xAB, {1}));
  EXPECT_TRUE(client.JoinSession(kernel_state, 0xAB, {1, 0, 1, 2}, {true}));
  EXPECT_TRUE(client.JoinSession(kernel_state, 0xAB, {2}, {}));
  EXPECT_TRUE(client.PreJoinSession(kernel_state, 0xAB, {2}));
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre(posted(R"(prejoin {"xuids":["0000000000000001"]})"),
                          posted(R"(join {"privateSlots":[false,true,false],"xuids":)"
                                 R"(["0000000000000077","0000000000000001","0000000000000002"]})"),
                          counted));

  service.Script("POST .*/leave", 500);
  EXPECT_FALSE(client.LeaveSession(kernel_state, 0xAB, {1}));
  service.ClearScripts();
  EXPECT_TRUE(client.LeaveSession(kernel_state, 0xAB, {1}));
  service.TakeRequests();
  EXPECT_TRUE(client.PreJoinSession(kernel_state, 0xAB, {1}));
  EXPECT_TRUE(client.JoinSession(kernel_state, 0xAB, {1, 2}, {}));
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre(HasSubstr("prejoin"),
                          posted(R"(join {"privateSlots":[false],"xuids":["0000000000000001"]})"),
                          counted));
}

TEST_F(WebClientTest, IsInASessionUntilTheLocalPlayerLeaves) {
  const uint64_t hosted = Host();
  client.JoinSession(kernel_state, hosted, {1, 2}, {});
  client.LeaveSession(kernel_state, hosted, {1});
  client.NoteMapShutdown(kernel_state);
  EXPECT_TRUE(client.IsInSession());
  client.EndSession(kernel_state, hosted);
  EXPECT_FALSE(client.IsInSession());

  AddOtherSession();
  client.JoinSession(kernel_state, 0xAB, {kXuid}, {});
  EXPECT_TRUE(client.IsInSession());
  service.Script("POST .*/leave", 500);
  EXPECT_FALSE(client.LeaveSession(kernel_state, 0xAB, {kXuid}));
  EXPECT_FALSE(client.IsInSession()) << "whatever the service says";
}

TEST_F(WebClientTest, KnowsWhichFailuresMeanThatTheServiceIsAway) {
  const auto session = NewSession();
  const auto join = [&] { return client.JoinSession(kernel_state, 1, {1}, {}); };
  const auto prejoin = [&] { return client.PreJoinSession(kernel_state, 1, {1}); };
  const auto find = [&] { return client.FindPlayerByAddress(kernel_state, 1).has_value(); };
  const struct {
    std::function<bool()> operation;
    int status;
    const char* message;
  } cases[] = {{join, 404, "XLive web session join failed (HTTP 404)"},
               {join, 500, "unavailable during session join (HTTP 500)"},
               {prejoin, 404, "XLive web session prejoin failed (HTTP 404)"},
               {prejoin, 500, "unavailable during session prejoin (HTTP 500)"},
               {find, 500, "unavailable during player find (HTTP 500)"},
               {[&] { return client.CreateSession(kernel_state, *session); }, 409,
                "unavailable during session create (HTTP 409)"},
               {[&] { return client.ModifySession(kernel_state, *session); }, 500,
                "XLive web session modify failed (HTTP 500)"},
               {[&] { return client.GetSession(kernel_state, 1).has_value(); }, 500,
                "unavailable during session get (HTTP 500)"},
               {[&] { return client.PostQos(kernel_state, 1, {}); }, 500,
                "XLive web qos post failed (HTTP 500)"},
               {[&] { return client.GetQos(kernel_state, 1).has_value(); }, 500,
                "XLive web qos get failed (HTTP 500)"},
               {[&] { return client.EndSession(kernel_state, 1); }, 500,
                "XLive web session end delete failed (HTTP 500)"},
               {[&] { return client.PruneStaleSessions(kernel_state, true); }, 500,
                "XLive web manual stale session prune failed (HTTP 500)"}};
  for (const auto& [operation, status, message] : cases) {
    service.ClearScripts();
    GoOnline();
    service.Script(".*", status);
    EXPECT_FALSE(operation()) << message;
    EXPECT_EQ(log.Count(message), 1u) << message;
    EXPECT_EQ(IsConnected(), std::string_view(message).starts_with("XLive")) << message;
    EXPECT_FALSE(client.IsInSession());
  }
}

TEST_F(WebClientTest, DeletesASessionOnce) {
  const uint64_t id = Host();
  SetFlag("xlive_web_delete_session_on_end", "false");
  EXPECT_TRUE(client.EndSession(kernel_state, id));
  EXPECT_TRUE(client.IsCreatedSession(id));
  SetFlag("xlive_web_delete_session_on_end", "true");
  EXPECT_TRUE(client.EndSession(kernel_state, id));
  EXPECT_TRUE(client.DeleteCreatedSession(kernel_state, id));
  client.SetUserContext(kernel_state, 1, 1);
  EXPECT_THAT(service.TakeRequests(), ElementsAre("DELETE " + PathOf(id)));
  EXPECT_FALSE(client.IsCreatedSession(id) || client.IsInSession());

  cvar::FindFlag("xlive_web_prune_sessions")->execute();
  SetFlag("xlive_web_prune_profile_on_session_end", "true");
  EXPECT_TRUE(client.EndSession(kernel_state, id));
  EXPECT_THAT(service.TakeRequests(), ElementsAre("DELETE DeleteSessions", "DELETE " + PathOf(id),
                                                  "DELETE DeleteSessions/021122334455"));
}

TEST_F(WebClientTest, TakesItsSessionsBackAtTheEnd) {
  EXPECT_FALSE(client.Shutdown(kernel_state));
  EXPECT_EQ(service.request_count(), 0u);

  const uint64_t stubborn = Host();
  Host();
  service.Script("DELETE " + PathOf(stubborn), 500);
  EXPECT_FALSE(client.Shutdown(kernel_state));
  EXPECT_THAT(service.SessionIds(), ElementsAre(fmt::format("{:016X}", stubborn)));

  service.Script(".*", NetplayService::kHang);
  EXPECT_LT(SecondsOf([&] { client.Shutdown(kernel_state); }), 8);
}

TEST_F(WebClientTest, LetsWaitingThreadsEndWithoutBlamingTheService) {
  Host();
  service.Script("POST .*/search", NetplayService::kHang);
  const auto search = [&] { client.SearchSessions(kernel_state, 0, 1, 1, false); };
  const auto asking = guest.Start(search);
  ASSERT_TRUE(Eventually([&] { return service.request_count(); }));
  std::atomic<bool> has_begun = false;
  const auto waiting = guest.Start([&] {
    has_begun = true;
    search();
  });
  ASSERT_TRUE(Eventually([&] { return has_begun.load(); }));
  for (const auto& thread : {waiting, asking}) {
    thread->ForceTerminate(0);
    EXPECT_LT(SecondsOf([&] { guest.Join(thread); }), 5);
  }
  EXPECT_TRUE(client.Shutdown(kernel_state));
  EXPECT_THAT(service.SessionIds(), IsEmpty());
}

}  // namespace
}  // namespace zub::test
