// The client's own thread makes the service know what it should of this player's sessions: at once
// after a change, and otherwise at the pace at which others fetch their lists. For the service may
// have been away or restarted, and the machine may have got another address.

#include <algorithm>

#include "client.h"
#include "records.h"
#include "settings.h"
#include "system_link/settings.h"
#include "zub/net/session.h"
#include "zub/presence/presence_client.h"

namespace zub::system {
namespace web {
namespace {

constexpr auto kRetryWait = std::chrono::seconds(5);
constexpr auto kMissPeriod = std::chrono::minutes(1);
constexpr auto kLongestShutdown = std::chrono::seconds(2);
constexpr int64_t kShutdownRetryMicros = 100'000;

// When the client's own thread looks again whether the service is there and knows what it should.
Clock::time_point NextLook() {
  const Clock::duration pace =
      std::chrono::milliseconds(FLAGS(xlive_web_bridge_broadcast_cache_ms));
  const XLiveWebClientState& state = State();
  return state.looked_at.load() + (state.is_away ? kRetryWait : pace);
}

// The service lists only sessions that use matchmaking, which those of System Link do not.
uint32_t AdvertisedFlags(uint32_t flags) {
  constexpr uint32_t kSystemLinkHost = kSessionHost | kSessionUsesPeerNetwork;
  constexpr uint32_t kExamined = kSystemLinkHost | kSessionUsesPresence | kSessionUsesMatchmaking;
  const bool is_raised =
      (flags & kExamined) == kSystemLinkHost && FLAGS(xlive_web_advertise_systemlink);
  return is_raised ? flags | kSessionUsesMatchmaking : flags;
}

AdvertisedSessions SessionsToAdvertise() {
  XLiveWebClientState& state = State();
  const std::lock_guard lock(state.notes.mutex);
  AdvertisedSessions sessions = state.notes.sessions;
  std::erase_if(sessions, [&](const auto& each) {
    return !each.second.hosting && state.notes.own_sessions.contains(each.first);
  });
  for (auto& [id, session] : sessions) {
    if (session.hosting) {
      session.hosting->address = FormatIpv4(state.known_public_address);
      session.hosting->advertised_flags = AdvertisedFlags(session.hosting->flags);
      session.properties.merge(UserData(state.notes.user_data));
    } else {
      session.properties.clear();
    }
  }
  return sessions;
}

// One session, as the service should know it and as it does.
struct Advert {
  bool Tell(std::string_view label, std::string_view rest, const Json& body) const {
    return Conclude(line.Post(label, line.SessionPath(id, rest), body));
  }

  // Whether the service has taken what it was told. A service that does not find a session of this
  // player may have forgotten the player too.
  bool Conclude(const HttpResponse& response) const {
    if (response.status == kHttpNotFound && wanted.hosting) line.DoubtRegistration();
    return response.succeeded();
  }

  const Line& line;
  const uint64_t id;
  const AdvertisedSession& wanted;
  AdvertisedSession& standing;
};

bool TellHosting(Advert& advert) {
  const Hosting& wanted = *advert.wanted.hosting;
  std::optional<Hosting>& standing = advert.standing.hosting;
  if (standing == wanted) return true;
  Json body = {{"flags", wanted.advertised_flags},
               {"privateSlotsCount", wanted.private_slots},
               {"publicSlotsCount", wanted.public_slots}};
  if (standing && standing->address == wanted.address) {
    if (!advert.Tell("session modify", "/modify", body)) return false;
    ZUB_REQUEST_LOG(INFO,
                    "XLive web modified session {:016X} slots public={} private={} flags={:08X}",
                    advert.id, wanted.public_slots, wanted.private_slots, wanted.advertised_flags);
    standing = wanted;
    return true;
  }

  const Line& line = advert.line;
  if (standing) line.Ask("session delete", "DELETE", line.SessionPath(advert.id));
  // Until the service answers, the session may exist there or not.
  advert.standing = {.hosting = Hosting()};
  body.update({{"hostAddress", wanted.address},
               {"macAddress", FormatMacAddress(DerivedHardwareAddress(line.player().xuid))},
               {"mediaId", fmt::format("{:08X}", wanted.media_id)},
               {"port", wanted.port},
               {"sessionId", IdText(advert.id)},
               {"title", wanted.title},
               {"version", fmt::format("{:08X}", wanted.version)},
               {"xuid", IdText(line.player().xuid)}});
  const HttpResponse response = line.Post("session create", line.TitlePath("sessions"), body);
  if (response.status / 100 == 4) standing.reset();  // refused: there is no session
  if (!response.succeeded()) return false;
  std::string flags = fmt::format("{:08X}", wanted.flags);
  if (wanted.advertised_flags != wanted.flags) {
    flags += fmt::format("->{:08X}", wanted.advertised_flags);
  }
  ZUB_REQUEST_LOG(
      INFO, "XLive web created session {:016X} host={}:{} slots public={} private={} flags={}",
      advert.id, wanted.address, wanted.port, wanted.public_slots, wanted.private_slots, flags);
  standing = wanted;
  return true;
}

void ShowCounts(Advert& advert, std::string_view label) {
  const HttpResponse response =
      advert.line.Ask("session count", "GET", advert.line.SessionPath(advert.id));
  const Json session = ParseJson(response.body);
  if (!response.succeeded() || !session.is_object()) return;
  const auto count = [&](const char* key) { return JsonCountField(session, key); };
  ZUB_INFO(Sys, "XLive web session {:016X} count after {}: filled={}/{} open={}/{}", advert.id,
           label, count("filledPublicSlotsCount"), count("filledPrivateSlotsCount"),
           count("openPublicSlotsCount"), count("openPrivateSlotsCount"));
  if (advert.id != State().advertised_session_id) return;
  DiscordPresenceClient::Get().SetSessionInfo(
      advert.id, "", "",
      AtLeastOnePlayer(count("filledPublicSlotsCount"), count("filledPrivateSlotsCount")),
      AtLeastOnePlayer(count("publicSlotsCount"), count("privateSlotsCount")));
}

Json XuidsOf(const Members& members) {
  Json xuids = Json::array();
  for (const auto& [xuid, membership] : members) xuids.push_back(IdText(xuid));
  return xuids;
}

// Tells the service only of members who have come or gone, so that nobody is announced twice.
bool TellMembers(Advert& advert) {
  const Members& wanted = advert.wanted.members;
  Members& standing = advert.standing.members;
  Members expected, joined, left;
  for (const auto& [xuid, membership] : wanted) {
    const auto known = standing.find(xuid);
    const bool is_known = known != standing.end();
    if (membership == Membership::kExpected) {
      if (!is_known) expected.emplace(xuid, membership);
    } else if (!is_known || known->second == Membership::kExpected) {
      joined.emplace(xuid, membership);
    }
  }
  for (const auto& member : standing) {
    if (!wanted.contains(member.first)) left.insert(member);
  }

  if (!expected.empty()) {
    if (!advert.Tell("session prejoin", "/prejoin", {{"xuids", XuidsOf(expected)}})) return false;
    ZUB_REQUEST_LOG(INFO, "XLive web prejoined {} member(s) to session {:016X}", expected.size(),
                    advert.id);
    standing.merge(expected);
  }
  if (!joined.empty()) {
    Json private_slots = Json::array();
    for (const auto& [xuid, membership] : joined) {
      private_slots.push_back(membership == Membership::kInPrivateSlot);
    }
    if (!advert.Tell("session join", "/join",
                     {{"privateSlots", private_slots}, {"xuids", XuidsOf(joined)}})) {
      return false;
    }
    for (const auto& [xuid, membership] : joined) standing[xuid] = membership;
    ZUB_INFO(Sys, "XLive web joined {} member(s) to session {:016X}", joined.size(), advert.id);
    ShowCounts(advert, "session join");
  }
  if (!left.empty()) {
    if (!advert.Tell("session leave", "/leave", {{"xuids", XuidsOf(left)}})) return false;
    for (const auto& [xuid, membership] : left) standing.erase(xuid);
    ZUB_REQUEST_LOG(INFO, "XLive web removed {} member(s) from session {:016X}", left.size(),
                    advert.id);
    ShowCounts(advert, "session leave");
  }
  return true;
}

bool TellProperties(Advert& advert) {
  const UserData& wanted = advert.wanted.properties;
  if (advert.standing.properties == wanted) return true;
  Json records = Json::array();
  for (const auto& [id, record] : wanted) records.push_back(record);
  if (!advert.Tell("session properties", "/properties", {{"properties", records}})) return false;
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} session propert(y/ies) for {:016X}", records.size(),
                  advert.id);
  advert.standing.properties = wanted;
  return true;
}

bool TellQosData(Advert& advert) {
  const std::vector<uint8_t>& wanted = advert.wanted.qos_data;
  if (advert.standing.qos_data == wanted) return true;
  const std::string_view bytes(reinterpret_cast<const char*>(wanted.data()), wanted.size());
  if (!advert.Conclude(advert.line.Ask("qos post", "POST", advert.line.QosPath(advert.id), bytes,
                                       "application/octet-stream"))) {
    return false;
  }
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} QoS byte(s) for session {:016X}", wanted.size(),
                  advert.id);
  advert.standing.qos_data = wanted;
  return true;
}

// Deletes an own session from the service. In another machine's session, only this player leaves.
bool TakeBack(const Line& line, uint64_t id, const AdvertisedSession& standing) {
  if (!standing.hosting && !standing.members.contains(line.player().xuid)) return true;
  const HttpResponse response = standing.hosting
                                    ? line.Ask("session delete", "DELETE", line.SessionPath(id))
                                    : line.Post("session leave", line.SessionPath(id, "/leave"),
                                                {{"xuids", {IdText(line.player().xuid)}}});
  if (!response.succeeded() && response.status != kHttpNotFound) return false;
  ZUB_REQUEST_LOG(INFO, "XLive web {} session {:016X}", standing.hosting ? "deleted" : "left", id);
  return true;
}

// Takes back the sessions that are not wanted any more. False when the service still has one.
bool TakeBackTheRest(const Line& line, const AdvertisedSessions& wanted) {
  AdvertisedSessions& standing = State().standing;
  const auto is_wanted = [&](const auto& session) { return wanted.contains(session.first); };
  std::erase_if(standing, [&](const auto& session) {
    return !is_wanted(session) && TakeBack(line, session.first, session.second);
  });
  return std::ranges::all_of(standing, is_wanted);
}

// False when the service still has to be told something. A session that it refuses does not hold up
// the others.
bool TellEverything(const Line& line) {
  XLiveWebClientState& state = State();
  const AdvertisedSessions wanted = SessionsToAdvertise();
  TakeBackTheRest(line, wanted);
  const bool is_newly_registered = state.is_newly_registered.exchange(false);
  for (const auto& [id, session] : wanted) {
    if (state.is_away) return false;
    // Who had to register may have been forgotten in another machine's session, too.
    if (is_newly_registered && !session.hosting) {
      for (auto& member : state.standing[id].members) member.second = Membership::kExpected;
    }
    Advert advert{line, id, session, state.standing[id]};
    if (session.hosting && !TellHosting(advert)) continue;
    for (const auto tell : {TellMembers, TellProperties, TellQosData}) tell(advert);
  }
  return state.standing == wanted;
}

// A service that has lost a session has forgotten the player who hosts it, too.
void LookForSessions(const Line& line, const AdvertisedSessions& wanted) {
  for (auto& [id, session] : State().standing) {
    if (!session.hosting || !wanted.contains(id)) continue;
    const HttpResponse response = line.Ask("session check", "GET", line.SessionPath(id));
    if (response.status != kHttpNotFound) continue;
    if (session.hosting != Hosting()) {
      ZUB_INFO(Sys, "XLive web session {:016X} is gone from the service, and is created anew", id);
    }
    session = {};
    line.ForgetRegistration();
  }
}

// Whether the service still knows a player who is in another machine's session: he has no session
// of his own to look for. Of several players behind one public address the service names one, and
// may have forgotten the others.
void LookForPlayer(const Line& line) {
  const Json address = {{"hostAddress", FormatIpv4(State().known_public_address)}};
  const HttpResponse response = line.Post("player find", "players/find", address);
  const std::optional<XLiveWebPlayer> found = ParsePlayerRecord(ParseJson(response.body));
  if (found && found->xuid != line.player().xuid) line.DoubtRegistration();
  // There are services that do not find whom they know.
  Clock::time_point& missed_at = State().missed_at;
  if (response.status != kHttpNotFound || Clock::now() - missed_at < kMissPeriod) return;
  missed_at = Clock::now();
  line.ForgetRegistration();
}

bool CleanUp(const Line& line) {
  const bool prunes = FLAGS(xlive_web_prune_public_ip_on_shutdown);
  if (prunes && !line.Connect()) return false;
  const bool is_done = TakeBackTheRest(line, SessionsToAdvertise());
  return (!prunes || DeleteStaleSessions(line, true, "shutdown public IP prune")) && is_done;
}

}  // namespace

std::optional<Clock::duration> Advertise() {
  XLiveWebClientState& state = State();
  const Line line;
  const AdvertisedSessions wanted = SessionsToAdvertise();
  const auto is_hosted = [](const auto& each) { return each.second.hosting.has_value(); };
  const auto is_joined = [&](const auto& each) {
    return !each.second.hosting && each.second.members.contains(line.player().xuid);
  };
  const bool is_host = std::ranges::any_of(wanted, is_hosted);
  const bool is_guest = std::ranges::any_of(wanted, is_joined);
  const bool is_playing = is_host || is_guest;
  if (!state.is_away && !is_playing && wanted == state.standing) return std::nullopt;

  if (Clock::now() >= NextLook()) {
    if (line.Probe()) {
      LookForSessions(line, wanted);
      if (is_guest) LookForPlayer(line);
    }
    state.looked_at = Clock::now();
  } else if (state.is_away) {
    return NextLook() - Clock::now();
  }
  // Who switches the client off wants nothing listed.
  const bool is_told =
      !state.is_away && (FLAGS(xlive_web_enabled) ? line.Connect() && TellEverything(line)
                                                  : TakeBackTheRest(line, {}));
  const bool is_over = is_told || (wanted.empty() && state.standing.empty());
  if (is_over && !is_playing) return std::nullopt;
  return NextLook() - Clock::now();
}

bool DeleteStaleSessions(const Line& line, bool all_of_public_address, std::string_view label) {
  const std::string path =
      all_of_public_address
          ? "DeleteSessions"
          : fmt::format("DeleteSessions/{}",
                        FormatMacAddress(DerivedHardwareAddress(line.player().xuid)));
  if (!line.Ask(label, "DELETE", path).succeeded()) return false;
  ZUB_REQUEST_LOG(INFO, "XLive web pruned stale session(s) with {}", path);
  return true;
}

}  // namespace web

using namespace web;

bool XLiveWebClient::PruneStaleSessions(bool all_of_public_address) {
  const Line line;
  if (!line.Connect() || !DeleteStaleSessions(line, all_of_public_address, "stale session prune")) {
    return false;
  }
  // The session that is being played may be among the deleted ones: the worker makes it again.
  State().looked_at = Clock::time_point();
  State().worker.Wake();
  return true;
}

bool XLiveWebClient::Shutdown() {
  XLiveWebClientState& state = State();
  StopBackground();
  ClearGameplayPresence("runtime shutdown", state.advertised_session_id.exchange(0) != 0);
  {
    const bool keeps_own = !FLAGS(xlive_web_delete_created_sessions_on_shutdown);
    const std::lock_guard lock(state.notes.mutex);
    std::erase_if(state.notes.sessions,
                  [&](const auto& each) { return !keeps_own || !each.second.hosting; });
  }
  // The whole time is used for trying, even when the service counted as away.
  const Line line;
  const Clock::time_point deadline = Clock::now() + kLongestShutdown;
  state.deadline = deadline;
  bool is_done;
  for (;;) {
    state.is_away = false;
    is_done = CleanUp(line);
    if (!state.is_away || state.standing.empty() || Clock::now() >= deadline) break;
    thread::SleepMicros(kShutdownRetryMicros);
  }
  state.deadline = Clock::time_point::max();
  return is_done;
}

}  // namespace zub::system
