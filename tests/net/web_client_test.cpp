/*
 * Puts the web client through registration, searching, hosting, joining and shutdown, and compares
 * the requests that reach a test service, the log lines and the client's own answers with what is
 * expected. The tests share the client, service, guest and log that the fixture takes from
 * OnlineConsole. Much of the client's work goes on behind the call, so a test usually makes its
 * calls, lets AwaitBackground pass and then looks at TakeRequests, which hands over the recorded
 * lines and empties the record. A script replaces the service's answer to the requests its regular
 * expression matches, until ClearScripts or a later script for the same pattern.
 */
#include <regex>

#include "online_console.h"

namespace zub::test {
namespace {

using namespace system;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// Must stay the path of the session that AddOtherSession adds, whose id is 0xAB written with 16
// digits.
constexpr char kOther[] = "title/00000000/sessions/00000000000000AB";

class WebClientTest : public testing::Test, public OnlineConsole {
 protected:
  // The argument true makes the client ask the service anew even when it is registered, so a probe
  // costs requests; false does not force that.
  std::string Probe() { return client.GetStatus(true).reason; }
  bool IsConnected() { return client.GetStatus(false).connected; }

  // Answers its id.
  uint64_t Host() {
    // Waits until the session has been announced and then drops those requests, so that a caller's
    // counts start from zero.
    const auto session = NewSession();
    client.CreateSession(*session);
    AwaitBackground();
    service.TakeRequests();
    return session->GetSessionId();
  }
  static std::string PathOf(uint64_t id) {
    // Sixteen upper-case digits with leading zeros, as the client writes them: 0xAB gives
    // title/00000000/sessions/00000000000000AB.
    return fmt::format("title/00000000/sessions/{:016X}", id);
  }

  void AddOtherSession() {
    // The ids and the xuid are hexadecimal text: this host turns up in later requests as
    // 0000000000000077, not as decimal 77.
    service.AddSession({{"id", "00000000000000AB"},
                        {"hostAddress", "10.1.2.3"},
                        {"xuid", "77"},
                        {"publicSlotsCount", 8}});
  }
};

TEST_F(WebClientTest, RegistersEachPlayerOnceOverOneConnection) {
  // Adds the DELETE for this machine's hardware address, which has to come after the registration
  // and just once.
  SetFlag("xlive_web_delete_stale_on_startup", "true");
  client.LogStatus(false);
  AwaitBackground();
  EXPECT_TRUE(IsConnected());
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre("GET whoami",
                          R"(POST players {"gamertag":"Ada","hostAddress":"127.0.0.1",)"
                          R"("macAddress":"021122334455","machineId":"FA00021122334455",)"
                          R"("settings":{},"xuid":"B100001122334455"})",
                          "DELETE DeleteSessions/021122334455"));
  // Three requests over one connection: the client keeps it open instead of connecting for each
  // request.
  EXPECT_EQ(service.connection_count(), 1u);
  EXPECT_EQ(log.Count("XLive web status: connected api=" + service.url() +
                      " public=127.0.0.1 gamertag='Ada' xuid=B100001122334455 title=00000000"),
            1u);

  EXPECT_EQ(Probe(), "registered");
  // A forced probe repeats whoami and the registration but not the deletion of stale sessions,
  // hence two requests and not three.
  EXPECT_EQ(service.TakeRequests().size(), 2u);
}

TEST_F(WebClientTest, FindsTheServiceByAnyFormOfItsAddress) {
  const std::string bare = service.url().substr(7, service.url().size() - 8);
  // In order: blanks are trimmed and scheme and slash supplied; a blank flag falls back to the
  // built-in address, whose .invalid domain is reserved and cannot resolve; a scheme other than
  // HTTP is kept as it is but fails; an address with a path gets its slash and follows redirects.
  const struct {
    std::string flag, address, reason;
  } cases[] = {{" " + bare + "\t", service.url(), "registered"},
               {" ", "https://netplay.invalid/", "whoami failed"},
               {"file:///etc", "file:///etc/", "whoami failed"},
               {service.url() + "moved", service.url() + "moved/", "registered"}};
  service.Script("GET moved/whoami", 302, "/whoami");
  // HTTP libraries commonly turn a POST into a GET after a 301. The registration has to arrive as
  // a POST all the same, or the last case would not end as registered.
  service.Script("POST moved/players", 301, "/players");
  for (const auto& [flag, address, reason] : cases) {
    SetFlag("xlive_web_api_address", flag);
    const XLiveWebStatus status = client.GetStatus(true);
    EXPECT_EQ(status.api_address, address);
    EXPECT_EQ(status.reason, reason) << flag;
  }
  service.TakeRequests();
  SetFlag("xlive_web_enabled", "false");
  EXPECT_EQ(Probe(), "disabled");
  EXPECT_THAT(service.TakeRequests(), IsEmpty());
}

TEST_F(WebClientTest, TellsWhatIsWrongWithTheService) {
  // The reason names the step that failed, and the HTTP status if one came. An answer of 200 can
  // still fail: without an address, with an IPv6 one, with a body that is no JSON, or with a body
  // that does not end. The 302 leads back to the same path, so the redirects go round in a circle
  // and no status is reported.
  const struct {
    const char* request;
    int status;
    std::string body, reason;
  } cases[] = {{"GET whoami", 503, "", "whoami failed (HTTP 503)"},
               {"GET whoami", 200, "", "whoami address failed (HTTP 200)"},
               {"GET whoami", 200, R"({"address":"::1"})", "whoami address failed (HTTP 200)"},
               {"GET whoami", 200, "<html>\xFF", "whoami parse failed (HTTP 200)"},
               {"GET whoami", 302, "/whoami", "whoami failed"},
               {"GET whoami", NetplayService::kFlood, "", "whoami failed (HTTP 200)"},
               {"POST players", 403, "", "player registration failed (HTTP 403)"}};
  for (const auto& [request, status, body, reason] : cases) {
    // Without this the whoami scripts of the earlier cases would stay in force, and the last case
    // would fail before it got to POST players.
    service.ClearScripts();
    service.Script(request, status, body);
    EXPECT_EQ(Probe(), reason) << status;
  }
  EXPECT_EQ(log.Count("XLive web client unavailable during whoami (HTTP 503)"), 1u);

  NetplayService impostor("127.0.0.1", NetplayService::Transport::kFalseCertificate);
  SetFlag("xlive_web_api_address", impostor.url());
  EXPECT_EQ(Probe(), "whoami failed");
  // The refused certificate ends the connection before a request is sent, so nothing about the
  // player reaches the other side.
  EXPECT_THAT(impostor.TakeRequests(), IsEmpty());
}

TEST_F(WebClientTest, GivesUpASilentServiceAndAnEndlessOne) {
  SetFlag("xlive_web_timeout_ms", "200");
  // The trickling service sends its status before the time is up, so the reason has HTTP 200; the
  // hanging one sends nothing, so there is no status to name. Spelling out the pair in the first
  // element fixes the list's type and lets the second be plain braces.
  for (const auto& [manner, reason] :
       {std::pair(NetplayService::kTrickle, "whoami failed (HTTP 200)"),
        {NetplayService::kHang, "whoami failed"}}) {
    service.Script("GET whoami", manner);
    EXPECT_EQ(Probe(), reason);
    // A request that ran out of time is not repeated within the same probe.
    EXPECT_EQ(service.TakeRequests().size(), 1u);
  }
}

TEST_F(WebClientTest, AsksAServiceOfBothAddressFamiliesOverIPv4) {
  const NetplayService both("::");
  SetFlag("xlive_web_api_address", both.url());
  EXPECT_EQ(Probe(), "registered");
  // 0x7F000001 is 127.0.0.1. Titles handle 32-bit addresses, so a connection over IPv6 would leave
  // the client without a public address it could use.
  EXPECT_EQ(client.KnownPublicAddress(), 0x7F000001u);
}

// While a search hangs at any of its requests, the title loads a map and hears from a stranger.
TEST_F(WebClientTest, NeverHoldsAFrameUp) {
  // One frame at 60 per second, about 16.7 ms. All the calls in note together have to fit into it.
  constexpr double kFrame = 1 / 60.0;
  const uint64_t id = Host();
  AddOtherSession();
  // Touches the hosted session, a foreign one and a new one, so that each kind of change is queued
  // while the search holds the connection. None of these calls may wait for their request to be
  // sent.
  const auto note = [&] {
    const auto session = NewSession();
    client.CreateSession(*session);
    client.ModifySession(*session);
    client.EndSession(session->GetSessionId());
    client.JoinSession(0xAB, {kXuid, 1}, {});
    client.LeaveSession(0xAB, {kXuid});
    client.JoinSession(id, {2}, {});
    client.PostQos(id, Bytes("data"));
    client.NoteLoadedMap("mp_qx_alpha");
    client.NoteMapShutdown();
    client.SetUserContext(0x800A, 1);
    client.SetUserProperty(0x10000001, nullptr, 0);
    client.UpdateAdvertisedSessionInfo({.session_id = id, .map = "mp_qx_beta"});
    EXPECT_TRUE(client.IsCreatedSession(id) && client.IsInSession());
    guest.Call("NetDll_XNetInAddrToXnAddr", 1, 0x01020304, guest.New<XnAddr>(), kNull);
  };
  double longest = 0;
  // The requests a search goes through, in their order; each round hangs the search at the next
  // one. They are regular expressions, for the script as well as for is_asked.
  const std::string requests[] = {"GET whoami", "POST players", "POST .*/search",
                                  "GET .*/00000000000000AB/properties",
                                  "GET " + PathOf(id) + "/properties"};
  for (const std::string& request : requests) {
    AwaitBackground();
    service.TakeRequests();
    service.Script(request, NetplayService::kHang);
    const auto search = guest.Start([&] {
      // The client is registered already, so without a forced probe the search would send neither
      // whoami nor the registration, and the first two rounds would wait in vain.
      client.GetStatus(true);
      client.SearchSessions(0, 8, 1, false);
    });
    // regex_match compares the whole line, and the line of a POST goes on with its body after the
    // path.
    const std::regex is_asked(request + ".*");
    ASSERT_TRUE(Eventually([&] {
      // TakeRequests empties the record, so each attempt sees just the lines that came since the
      // last one. Measuring makes sense only once the search really hangs, hence the ASSERT.
      return std::ranges::any_of(service.TakeRequests(), [&](const std::string& line) {
        return std::regex_match(line, is_asked);
      });
    })) << request;
    guest.Run([&] {
      // The machine may be busy with something else.
      EXPECT_TRUE(Eventually([&] {
        // One pass within a frame is enough. A client that waits for the hanging request is slow
        // in each attempt, while a busy machine is slow in some. Passes that took too long are
        // left out of the recorded maximum.
        const double seconds = SecondsOf(note);
        if (seconds < kFrame) longest = std::max(longest, seconds);
        return seconds < kFrame;
      })) << request;
    });
    service.ClearScripts();
    // The search has to be gone before the next round, or its remaining requests would mix with
    // those of the next search.
    search->ForceTerminate(0);
    guest.Join(search);
  }
  // Seconds times 1e6 gives microseconds: 0.002 s is recorded as 2000.
  RecordProperty("longest_wait_microseconds", std::to_string(1e6 * longest));
}

TEST_F(WebClientTest, EndsASearchThatTheServiceDoesNotLiveToAnswer) {
  AddOtherSession();
  Host();
  SetFlag("xlive_web_timeout_ms", "500");
  service.Script("GET .*/properties", NetplayService::kHang);
  // Both sessions are returned although no properties arrived: what the search itself answered is
  // enough for an entry.
  EXPECT_EQ(client.SearchSessions(0, 8, 1, false).size(), 2u);
  // The search and one request for properties. After the first timeout the second session is not
  // asked about, so the whole search costs one timeout and not one for each session.
  EXPECT_EQ(service.TakeRequests().size(), 2u);
  EXPECT_EQ(log.Count("unavailable during session properties get"), 1u);
}

TEST_F(WebClientTest, WaitsAfterAFailureAndWarnsOnceForEachOutage) {
  service.Script(".*", 503);
  EXPECT_THAT(client.SearchSessions(0, 1, 1, false), IsEmpty());
  service.TakeRequests();
  EXPECT_EQ(client.GetStatus(false).reason, "waiting before retry");
  const auto session = NewSession();
  client.CreateSession(*session);
  AwaitBackground();
  // While the client waits before its retry, a new session is kept back and not sent to a service
  // that has just failed.
  EXPECT_THAT(service.TakeRequests(), IsEmpty());
  // The retry comes from the client itself, with no further call from the title. It fails too, but
  // belongs to the same outage and so adds no second warning.
  EXPECT_TRUE(Eventually([&] { return service.request_count(); }));
  EXPECT_EQ(log.Count("XLive web client unavailable"), 1u);

  service.ClearScripts();
  // The session created during the outage is announced once the service answers again.
  EXPECT_TRUE(Eventually([&] { return !service.SessionIds().empty(); }));
  EXPECT_TRUE(IsConnected());
  service.Script("POST .*/search", 503);
  client.SearchSessions(0, 1, 1, false);
  // The successful contact in between ended the first outage, so this failure counts as a new one
  // and is logged again.
  EXPECT_EQ(log.Count("XLive web client unavailable"), 2u);
}

TEST_F(WebClientTest, KnowsARefusalFromAnAbsence) {
  // A 404 means no matches and is not logged. A 500 is a refusal: logged once, but the service
  // counts as present and each search is sent. A 502 means that the service is away: the first
  // search finds that out and the other two send nothing.
  const struct {
    int status;
    bool is_away;
    const char* message;
  } cases[] = {{404, false, "nothing"},
               {500, false, "XLive web session search failed (HTTP 500)"},
               {502, true, "XLive web client unavailable during session search (HTTP 502)"}};
  for (const auto& [status, is_away, message] : cases) {
    GoOnline();
    service.Script("POST .*/search", status);
    for (int i = 0; i < 3; ++i) client.SearchSessions(0, 1, 1, false);
    EXPECT_EQ(service.TakeRequests().size(), is_away ? 1u : 3u) << status;
    EXPECT_EQ(log.Count(message), status == 404 ? 0u : 1u);
  }
}

TEST_F(WebClientTest, AdvertisesAHostedSession) {
  GoOnline();
  SetFlag("xlive_web_log_requests", "true");
  client.SetUserContext(0x800A, 1);
  // A second value for the same context replaces the first, so the service ends up with 2 alone.
  // Both are set before there is a session and are carried over when it is created.
  client.SetUserContext(0x800A, 2);
  client.NoteLoadedMap(" mp_qx_alpha ");
  const auto session = NewSession();
  const uint64_t id = session->GetSessionId();
  client.CreateSession(*session);
  AwaitBackground();
  // The order matters: a join, a count or properties need the session to exist at the service.
  // Flags 41 is 0x29, the session's own 0x21 with bit 0x08 added.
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
  // Filled and open slots, public before private. The host takes one of 4 public slots and none of
  // the 2 private ones, which leaves 3/2.
  EXPECT_EQ(log.Count("count after session join: filled=1/0 open=3/2"), 1u);
  EXPECT_TRUE(client.IsCreatedSession(id) && client.IsInSession());

  const uint8_t blob[] = {1, 2, 3};
  // Takes bit 0x08 away again, but the service learns of it with the next change that is
  // announced, here the property set below.
  SetFlag("xlive_web_advertise_systemlink", "false");
  client.SetUserProperty(0x60000001, blob, sizeof(blob));
  AwaitBackground();
  EXPECT_EQ(client.GetSession(id).value().flags, 0x21u);
  // New flags and slots must not wipe out what was advertised earlier: map, context and property
  // are checked after the change.
  session->Modify(0x23, 6, 0);
  client.ModifySession(*session);
  AwaitBackground();
  const XLiveWebSession found = client.GetSession(id).value();
  EXPECT_EQ(found.flags, 0x23u);
  EXPECT_EQ(found.public_slots_count, 6u);
  EXPECT_EQ(found.map, "mp_qx_alpha");
  EXPECT_THAT(found.contexts, ElementsAre(testing::FieldsAre(0x800Au, 2u)));
  EXPECT_THAT(found.properties,
              Contains(testing::Field(&XLiveWebSessionProperty::data, ElementsAre(1, 2, 3))));
}

TEST_F(WebClientTest, PostsOnlyWhatHasChanged) {
  const uint64_t id = Host();
  // None of these counts as a map of the game: one has the _load suffix, one lacks the qx part and
  // one is blank. They must not cause a request.
  for (const char* zone : {"mp_qx_alpha_load", "mp_alpha", ""}) {
    client.NoteLoadedMap(zone);
  }
  // Neither update has anything to post: the first names a map that is not recognised and brings
  // nothing else, the second is for a session this client did not create.
  client.UpdateAdvertisedSessionInfo({.session_id = id, .map = "mp_unknownmap"});
  client.UpdateAdvertisedSessionInfo({.session_id = 5, .map = "mp_other"});
  AwaitBackground();
  EXPECT_EQ(service.request_count(), 0u);
  client.NoteLoadedMap("mp_qx_alpha");
  client.NoteLoadedMap("mp_qx_alpha");
  AwaitBackground();
  EXPECT_EQ(service.TakeRequests().size(), 1u);
  EXPECT_EQ(log.Count("XLive web noted active QX4 map 'mp_qx_alpha'"), 1u);

  // Client count and the number of posts it causes. The repeated 2 changes nothing, and 0 is taken
  // as no information, so the count stays at 3, as the check after the loop shows.
  for (const auto& [clients, posts] : {std::pair(2u, 1u), {2, 0}, {3, 1}, {0, 0}}) {
    // The unknown map leaves mp_qx_alpha in place, and the blanks around the host name are trimmed
    // before it is compared and sent.
    client.UpdateAdvertisedSessionInfo({id, "mp_unknown", " Den ", "dm", clients, 8});
    AwaitBackground();
    EXPECT_EQ(service.TakeRequests().size(), posts) << clients;
  }
  const XLiveWebSession found = client.GetSession(id).value();
  EXPECT_THAT(
      std::tie(found.map, found.host_name, found.game_type, found.clients, found.max_clients),
      testing::FieldsAre("mp_qx_alpha", "Den", "dm", 3u, 8u));

  client.NoteMapShutdown();
  EXPECT_TRUE(client.IsInSession()) << "another map may follow";
  EXPECT_EQ(log.Count("XLive web cleared QX4 Rich Presence gameplay state (map shutdown)"), 1u);
}

// At the pace at which others fetch their lists.
TEST_F(WebClientTest, KeepsItsSessionAdvertised) {
  // Sets the pace at which the client looks after its sessions, so that several rounds pass within
  // one wait of Eventually.
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  GoOnline();
  client.NoteLoadedMap("mp_qx_alpha");
  service.Script("POST .*/properties", 500);
  const uint64_t id = Host();
  // Polls until the advertisement is complete, with map, filled slot and host address. The test
  // itself repeats nothing, so whatever was lost has to be restored by the client's own rounds.
  const auto is_found_at = [&](const char* address) {
    return Eventually([&] {
      const auto found = client.GetSession(id);
      return found && found->map == "mp_qx_alpha" && found->filled_public_slots_count == 1 &&
             FormatIpv4(found->session_info.host.ip) == address;
    });
  };
  service.ClearScripts();
  EXPECT_TRUE(is_found_at("127.0.0.1")) << "whose properties were refused";
  // The service now knows neither player nor session, so the client has to register again before
  // it can create the session and join it.
  service.ForgetEverything();
  EXPECT_TRUE(is_found_at("127.0.0.1")) << "after the service has restarted";
  service.Script("GET whoami", 200, R"({"address":"203.0.113.8"})");
  EXPECT_TRUE(is_found_at("203.0.113.8")) << "after the machine has moved";
  // Switching off withdraws the session from the service, but the client keeps it in mind and can
  // advertise it again below.
  SetFlag("xlive_web_enabled", "false");
  EXPECT_TRUE(Eventually([&] { return service.SessionIds().empty(); })) << "while it is off";
  SetFlag("xlive_web_enabled", "true");
  EXPECT_TRUE(is_found_at("203.0.113.8")) << "after it was switched on again";
}

TEST_F(WebClientTest, RegistersAgainWhereThePlayerIsUnknown) {
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  GoOnline();
  // A join answered with 404 makes the client suspect that the player is unknown. The script
  // lasts, so the answer stays the same after a new registration, and the client must not register
  // again and again.
  service.Script("POST .*/join", 404);
  const auto session = NewSession();
  client.CreateSession(*session);
  const uint64_t id = session->GetSessionId();
  std::vector<std::string> requests;
  EXPECT_TRUE(Eventually([&] {
    // Each call empties the record, so the lines are gathered here across the attempts.
    std::ranges::copy(service.TakeRequests(), std::back_inserter(requests));
    // Three reads of the session show that several rounds have gone by, which gives a needless
    // second registration or creation the time to appear.
    return std::ranges::count(requests, "GET " + PathOf(id)) >= 3;
  }));
  EXPECT_THAT(requests, Contains(StartsWith("POST players")).Times(1));
  EXPECT_THAT(requests, Contains(HasSubstr("/sessions {")).Times(1)) << "it is still there";
}

TEST_F(WebClientTest, IsRegisteredAgainWhileItPlaysAtAnotherMachines) {
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  const auto is_known = [&] {
    return Eventually([&] {
      const auto found = client.GetSession(0xAB);
      return found && found->filled_public_slots_count == 2 &&
             client.FindPlayerByAddress(0x7F000001);
    });
  };
  AddOtherSession();
  client.JoinSession(0xAB, {1, kXuid}, {});
  EXPECT_TRUE(is_known());
  service.ForgetEverything();
  AwaitBackground();
  // The other machine's host puts its session back. This client can't create it, but has to
  // register and join it anew.
  AddOtherSession();
  EXPECT_TRUE(is_known()) << "after the service has restarted";

  service.Script(".*", 503);
  // The client must have noticed the outage before the service forgets, or this would be the same
  // case as the restart above.
  EXPECT_TRUE(log.Await("XLive web client unavailable"));
  service.ForgetEverything();
  service.ClearScripts();
  AddOtherSession();
  EXPECT_TRUE(is_known()) << "after the service was away";

  // Either another player is found at this address, as when two share one, or nobody is. In
  // neither case may the client register in each round: at most one registration in four rounds.
  for (const auto& [status, body] :
       {std::pair(200, R"({"xuid":"77","hostAddress":"127.0.0.1"})"), {404, ""}}) {
    service.Script("POST players/find", status, body);
    service.TakeRequests();
    std::vector<std::string> requests;
    EXPECT_TRUE(Eventually([&] {
      std::ranges::copy(service.TakeRequests(), std::back_inserter(requests));
      return std::ranges::count(requests, "GET whoami") >= 4;
    }));
    EXPECT_THAT(requests, Contains(StartsWith("POST players {")).Times(testing::Le(1))) << status;
  }
}

TEST_F(WebClientTest, SaysOnceWhatIsRefused) {
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  GoOnline();
  service.Script("POST .*/sessions", 403);
  Host();
  size_t attempts = 0;
  EXPECT_TRUE(Eventually([&] {
    // Counts lines that end in a JSON body, such as the refused creation; a GET ends in its path
    // and is left out.
    for (const std::string& request : service.TakeRequests()) attempts += request.ends_with("}");
    return attempts >= 3;
  }));
  EXPECT_EQ(log.Count("XLive web session create failed (HTTP 403)"), 1u);
  // A session that was refused from the start has not been lost, so its absence must not be
  // reported as a loss.
  EXPECT_EQ(log.Count("is gone from the service"), 0u);
}

TEST_F(WebClientTest, FindsMatchesBesideOneWithEndlessProperties) {
  AddOtherSession();
  service.AddSession({{"id", "00000000000000AC"}, {"hostAddress", "10.1.2.4"}});
  service.Script("GET .*AB/properties", NetplayService::kFlood);
  // Endless properties are cut off and cost the session its details, not its place in the list.
  // The second search meets the same failure and does not log it again.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(client.SearchSessions(0, 8, 1, false).size(), 2u);
  EXPECT_EQ(log.Count("XLive web session properties get failed (HTTP 200)"), 1u);
  service.Script("GET .*AB/properties", 404);
  EXPECT_EQ(client.SearchSessions(0, 8, 1, false).size(), 2u) << "beside one without properties";
  // The session itself is now missing too. That tells a session being deleted, which is dropped,
  // from one that merely has no properties, which is kept.
  service.Script("GET .*AB", 404);
  EXPECT_EQ(client.SearchSessions(0, 8, 1, false).size(), 1u) << "beside one that is being deleted";
}

TEST_F(WebClientTest, AnswersBetweenTwoRequestsOfAnAnnouncement) {
  constexpr size_t kSessions = 100;
  GoOnline();
  SetFlag("xlive_web_enabled", "false");
  // These 99 sessions stay unannounced while the client is off. With the one created after
  // switching on, 100 are to be announced in a row.
  for (size_t i = 1; i < kSessions; ++i) client.CreateSession(*NewSession());
  AwaitBackground();
  SetFlag("xlive_web_enabled", "true");
  client.CreateSession(*NewSession());
  ASSERT_TRUE(Eventually([&] { return service.request_count() != 0; }));
  // Must get its turn between two requests. If it had to wait for the whole announcement, the
  // service would hold all 100 sessions by the time it returned.
  client.FindPlayerByAddress(1);
  EXPECT_LT(service.SessionIds().size(), kSessions);
}

// The service is away, and then it is switched off.
TEST_F(WebClientTest, RestsWhileItWaits) {
  constexpr double kMostSeconds = 0.3;  // of a processor's
  // At this pace 24 rounds would fit into the 6 seconds, so a client that does not rest shows up
  // in the measurement.
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  service.Script(".*", 503);
  Host();
  SetFlag("xlive_web_enabled", "false");
  // std::clock counts processor time and not the time of day, so the sleep below costs nothing and
  // a thread that spins does.
  const std::clock_t start = std::clock();
  std::this_thread::sleep_for(std::chrono::seconds(6));
  EXPECT_LT(std::clock() - start, kMostSeconds * CLOCKS_PER_SEC);
}

TEST_F(WebClientTest, SearchesAsFarAsAsked) {
  GoOnline();
  // A number, an id that is not hexadecimal and an entry without a host address: all three are
  // passed over without a log line, and the good entries after them still count.
  Json answer = {7, {{"id", "x"}}, {{"id", "1"}}};
  for (const char* id : {"A", "B", "C"}) answer.push_back({{"id", id}, {"hostAddress", "1.2.3.4"}});
  service.Script("POST .*/search", 200, answer.dump());
  service.Script("GET .*/properties", 200, "{}");
  // Asking for no results sends no request, as the list of requests below shows.
  EXPECT_THAT(client.SearchSessions(0, 0, 1, false), IsEmpty());
  // The service answers with three good sessions though two were asked for. The client stops at
  // two and doesn't fetch the properties of the third.
  const std::vector<XLiveWebSession> found = client.SearchSessions(5, 2, 3, true);
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[1].id(), 0xBu);
  EXPECT_THAT(
      service.TakeRequests(),
      ElementsAre(R"(POST title/00000000/sessions/search {"numUsers":3,"resultsCount":2,)"
                  R"("searchIndex":5,"searcher_xuid":"B100001122334455"})",
                  "GET " + PathOf(0xA) + "/properties", "GET " + PathOf(0xB) + "/properties"));
  EXPECT_EQ(log.Count("failed"), 0u);

  cvar::FindFlag("xlive_web_sessions")->execute();
  AwaitBackground();
  EXPECT_EQ(log.Count("XLive web sessions visible: 3"), 1u);
  // The scripted entry names no port, so the default 3074 is shown, and absent slot counts are
  // shown as 0.
  EXPECT_EQ(log.Count("XLive web session id=000000000000000C host=1.2.3.4:3074 slots open=0/0"),
            1u);
  // An object where a list belongs yields no sessions, but it is an answer, so the client stays
  // connected.
  service.Script("POST .*/search", 200, "{}");
  EXPECT_THAT(client.SearchSessions(0, 2, 1, false), IsEmpty());
  EXPECT_TRUE(IsConnected());
}

TEST_F(WebClientTest, AnnouncesNobodyTwice) {
  AddOtherSession();
  client.GetSession(0xAB);
  // An empty search must not make the client forget the session it has just fetched: the join
  // below still names its host, 77.
  service.Script("POST .*/search", 200, "[]");
  client.SearchSessions(0, 1, 1, false);
  service.TakeRequests();
  const auto posted = [](const char* rest) { return fmt::format("POST {}/{}", kOther, rest); };
  const std::string counted = fmt::format("GET {}", kOther);

  // The xuid 0 stands for no player and is left out. The prejoin of 1 alone that follows is a
  // repeat and sends nothing.
  client.PreJoinSession(0xAB, {1, 0});
  AwaitBackground();
  client.PreJoinSession(0xAB, {1});
  // Flags belong to players by position, and missing ones mean a public slot: 1 gets true, 2 gets
  // false. The 0 and the second 1 drop out, and the host 77 is added to the first join.
  client.JoinSession(0xAB, {1, 0, 1, 2}, {true});
  AwaitBackground();
  // Player 2 has joined already, so neither another join nor a late prejoin is sent.
  client.JoinSession(0xAB, {2}, {});
  client.PreJoinSession(0xAB, {2});
  AwaitBackground();
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre(posted(R"(prejoin {"xuids":["0000000000000001"]})"),
                          posted(R"(join {"privateSlots":[true,false,false],"xuids":)"
                                 R"(["0000000000000001","0000000000000002","0000000000000077"]})"),
                          counted));

  service.Script("POST .*/leave", 500);
  client.LeaveSession(0xAB, {1});
  AwaitBackground();
  service.ClearScripts();
  // The refused leave of 1 was kept and goes out together with that of 2.
  client.LeaveSession(0xAB, {2});
  AwaitBackground();
  // Having left, player 1 is new again and is announced once more; the host is not repeated.
  client.JoinSession(0xAB, {1}, {});
  AwaitBackground();
  EXPECT_THAT(
      service.TakeRequests(),
      ElementsAre(posted(R"(leave {"xuids":["0000000000000001"]})"),
                  posted(R"(leave {"xuids":["0000000000000001","0000000000000002"]})"), counted,
                  posted(R"(join {"privateSlots":[false],"xuids":["0000000000000001"]})"),
                  counted));
}

TEST_F(WebClientTest, IsInASessionUntilTheLocalPlayerLeaves) {
  const uint64_t hosted = Host();
  // Neither another player's departure nor the end of a map ends the session for the local player,
  // who hosts it.
  client.JoinSession(hosted, {1, 2}, {});
  client.LeaveSession(hosted, {1});
  client.NoteMapShutdown();
  EXPECT_TRUE(client.IsInSession());
  client.EndSession(hosted);
  EXPECT_FALSE(client.IsInSession());

  AddOtherSession();
  client.JoinSession(0xAB, {kXuid, 1}, {});
  AwaitBackground();
  EXPECT_TRUE(client.IsInSession());
  service.TakeRequests();
  client.LeaveSession(0xAB, {kXuid});
  // Holds at once, before the background has sent the leave.
  EXPECT_FALSE(client.IsInSession());
  AwaitBackground();
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre(fmt::format(R"(POST {}/leave {{"xuids":["{:016X}"]}})", kOther, kXuid)));
}

TEST_F(WebClientTest, DeletesASessionOnce) {
  const uint64_t id = Host();
  SetFlag("xlive_web_delete_session_on_end", "false");
  // With the flag off, ending a session sends nothing, but the session is still remembered, so
  // that ending it again below can delete it.
  client.EndSession(id);
  AwaitBackground();
  EXPECT_THAT(service.TakeRequests(), IsEmpty());
  SetFlag("xlive_web_delete_session_on_end", "true");
  client.EndSession(id);
  // The session is already on its way out, so this and the two updates below must add neither a
  // second DELETE nor properties.
  client.DeleteCreatedSession(id);
  client.SetUserContext(1, 1);
  client.UpdateAdvertisedSessionInfo({.session_id = id, .clients = 1});
  AwaitBackground();
  EXPECT_THAT(service.TakeRequests(), ElementsAre("DELETE " + PathOf(id)));

  cvar::FindFlag("xlive_web_prune_sessions")->execute();
  // Works without a session to end: the id is long gone, and the deletion by hardware address is
  // still sent.
  SetFlag("xlive_web_prune_profile_on_session_end", "true");
  client.EndSession(id);
  AwaitBackground();
  EXPECT_THAT(service.TakeRequests(),
              ElementsAre("DELETE DeleteSessions", "DELETE DeleteSessions/021122334455"));
}

TEST_F(WebClientTest, TakesItsSessionsBackAtTheEnd) {
  const uint64_t stubborn = Host();
  Host();
  service.Script("DELETE " + PathOf(stubborn), 500);
  // False tells that a session was left behind. The refusal of one must not keep the other from
  // being deleted.
  EXPECT_FALSE(client.Shutdown());
  EXPECT_THAT(service.SessionIds(), ElementsAre(fmt::format("{:016X}", stubborn)));

  // Now the deletion gets no answer at all, and a shutdown still has to end within a bounded time.
  service.Script(".*", NetplayService::kHang);
  EXPECT_LT(SecondsOf([&] { client.Shutdown(); }), 8);
}

TEST_F(WebClientTest, TakesItsSessionsBackAlsoFromAServiceThatWasAway) {
  Host();
  service.Script(".*", 503);
  // Makes the client notice the outage, so that Shutdown begins while it is waiting before a
  // retry.
  client.SearchSessions(0, 1, 1, false);
  // The service recovers 300 ms into the shutdown, which therefore has to try again instead of
  // giving up at once. The jthread joins at the end of the test body, while the fixture's service
  // still exists.
  std::jthread repair([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    service.ClearScripts();
  });
  EXPECT_TRUE(client.Shutdown());
  EXPECT_THAT(service.SessionIds(), IsEmpty());
  EXPECT_EQ(log.Count("XLive web client unavailable"), 1u);
}

TEST_F(WebClientTest, LetsWaitingThreadsEndWithoutBlamingTheService) {
  Host();
  service.Script("POST .*/search", NetplayService::kHang);
  const auto search = [&] { client.SearchSessions(0, 1, 1, false); };
  const auto asking = guest.Start(search);
  ASSERT_TRUE(Eventually([&] { return service.request_count(); }));
  std::atomic<bool> has_begun = false;
  // This second search finds the connection taken by the first and has to wait. The flag shows
  // that its thread is running before the test ends it.
  const auto waiting = guest.Start([&] {
    has_begun = true;
    search();
  });
  ASSERT_TRUE(Eventually([&] { return has_begun.load(); }));
  // The waiting thread goes first, while the other still hangs in its request: it must be able to
  // end without getting its turn.
  for (const auto& thread : {waiting, asking}) {
    thread->ForceTerminate(0);
    EXPECT_LT(SecondsOf([&] { guest.Join(thread); }), 5);
  }
  // Ending the threads broke off a request, but that is no outage: the deletion is sent and
  // answered. Just the search is scripted to hang.
  EXPECT_TRUE(client.Shutdown());
  EXPECT_THAT(service.SessionIds(), IsEmpty());
}

}  // namespace
}  // namespace zub::test
