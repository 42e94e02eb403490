// The client's own thread makes the service know what it should of this player's sessions: at once
// after a change, and otherwise at the pace at which others fetch their lists. For the service may
// have been away or restarted, and the machine may have got another address.

#include <algorithm>

#include "client.h"
#include "settings.h"
#include "system_link/settings.h"
#include "zub/presence/presence_client.h"

namespace zub::system {
namespace web {
namespace {

constexpr auto kLongestShutdown = std::chrono::seconds(2);

AdvertisedSessions SessionsToAdvertise() {
  XLiveWebClientState& state = State();
  const std::lock_guard lock(state.notes.mutex);
  AdvertisedSessions sessions = state.notes.sessions;
  std::erase_if(sessions, [&](const auto& each) {
    return !each.second.hosting && state.notes.own_sessions.contains(each.first);
  });
  for (auto& [id, session] : sessions) {
    if (session.hosting) {
      session.hosting->address = state.public_address;
      session.properties.merge(UserData(state.notes.user_data));
    } else {
      session.properties.clear();
    }
  }
  return sessions;
}

// One session, as the service should know it and as it does.
struct Advert {
  bool Tell(std::string_view label, std::string_view rest, const Json& body) {
    return IsTold(line.Post(label, line.SessionPath(id, rest), body));
  }

  // Another machine's session is over when it isn't found. For an own one, it may be the player
  // that the service has forgotten: whether it has the session is looked at anyway.
  bool IsTold(const HttpResponse& response) {
    const bool is_unknown = response.status == kHttpNotFound;
    if (is_unknown && wanted.hosting) State().registered.reset();
    if (is_unknown && !wanted.hosting) standing = wanted;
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
  Json body = {{"flags", wanted.flags},
               {"privateSlotsCount", wanted.private_slots},
               {"publicSlotsCount", wanted.public_slots}};
  if (standing && standing->address == wanted.address) {
    if (!advert.Tell("session modify", "/modify", body)) return false;
    ZUB_REQUEST_LOG(INFO,
                    "XLive web modified session {:016X} slots public={} private={} flags={:08X}",
                    advert.id, wanted.public_slots, wanted.private_slots, wanted.flags);
    standing = wanted;
    return true;
  }

  const Line& line = advert.line;
  if (standing) line.Ask("session delete", "DELETE", line.SessionPath(advert.id));
  // Until the service confirms it, something may stand there.
  advert.standing = {.hosting = Hosting()};
  body.update({{"hostAddress", wanted.address},
               {"macAddress", FormatMacAddress(DerivedHardwareAddress(line.player().xuid))},
               {"mediaId", fmt::format("{:08X}", wanted.media_id)},
               {"port", wanted.port},
               {"sessionId", IdText(advert.id)},
               {"title", wanted.title},
               {"version", fmt::format("{:08X}", wanted.version)},
               {"xuid", IdText(line.player().xuid)}});
  if (!line.Post("session create", line.TitlePath("sessions"), body).succeeded()) return false;
  ZUB_REQUEST_LOG(
      INFO, "XLive web created session {:016X} host={}:{} slots public={} private={} flags={:08X}",
      advert.id, wanted.address, wanted.port, wanted.public_slots, wanted.private_slots,
      wanted.flags);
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

// Nobody is announced twice.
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
  if (!advert.IsTold(advert.line.Ask("qos post", "POST", advert.line.QosPath(advert.id), bytes,
                                     "application/octet-stream"))) {
    return false;
  }
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} QoS byte(s) for session {:016X}", wanted.size(),
                  advert.id);
  advert.standing.qos_data = wanted;
  return true;
}

// Of another machine's session only this player takes leave.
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

// False when something is left to do. What is refused stops nothing else.
bool TellEverything(const Line& line) {
  XLiveWebClientState& state = State();
  const AdvertisedSessions wanted = SessionsToAdvertise();
  std::erase_if(state.standing, [&](const auto& session) {
    const auto& [id, standing] = session;
    return !wanted.contains(id) && !state.is_away && TakeBack(line, id, standing);
  });
  for (const auto& [id, session] : wanted) {
    Advert advert{line, id, session, state.standing[id]};
    if (session.hosting && !TellHosting(advert)) continue;
    for (const auto tell : {TellMembers, TellProperties, TellQosData}) {
      if (state.is_away) return false;
      tell(advert);
    }
  }
  return state.standing == wanted;
}

// A service that has lost a session has lost its player too.
bool LookAgain(const Line& line) {
  if (!line.Probe()) return false;
  XLiveWebClientState& state = State();
  for (auto& [id, session] : state.standing) {
    if (!session.hosting) continue;
    const HttpResponse response = line.Ask("session check", "GET", line.SessionPath(id));
    if (response.status != kHttpNotFound) continue;
    ZUB_INFO(Sys, "XLive web session {:016X} is gone from the service, and is created anew", id);
    session = {};
    state.registered.reset();
  }
  return line.IsReady();
}

bool CleanUp(const Line& line) {
  const bool prunes = FLAGS(xlive_web_prune_public_ip_on_shutdown);
  // Nobody registers only to leave.
  const bool is_needed = State().registered || !State().standing.empty();
  if (prunes ? !line.IsReady() : !is_needed) return false;
  const bool is_told = TellEverything(line);
  return (!prunes || DeleteStaleSessions(line, true, "shutdown public IP prune")) && is_told;
}

}  // namespace

std::optional<Clock::duration> Advertise() {
  const Line line(Line::Purpose::kProbe);
  if (!line) return std::nullopt;
  XLiveWebClientState& state = State();
  const Clock::time_point now = Clock::now();
  if (state.is_away && now < state.retry_after) return state.retry_after - now;

  const AdvertisedSessions wanted = SessionsToAdvertise();
  const bool is_hosting =
      std::ranges::any_of(wanted, [](const auto& each) { return each.second.hosting.has_value(); });
  if (!state.is_away && !is_hosting && wanted == state.standing) return std::nullopt;

  const std::chrono::milliseconds pace(FLAGS(xlive_web_bridge_broadcast_cache_ms));
  const bool is_due = state.is_away || (is_hosting && now >= state.next_look);
  if (is_due) state.next_look = now + pace;
  const bool is_told = (is_due ? LookAgain(line) : line.IsReady()) && TellEverything(line);
  const bool is_over = is_told || (wanted.empty() && state.standing.empty());
  if (is_over && !is_hosting) return std::nullopt;
  return state.is_away ? state.retry_after - Clock::now() : pace;
}

bool DeleteStaleSessions(const Line& line, bool all_of_public_address, std::string_view label) {
  const std::string path =
      all_of_public_address
          ? "DeleteSessions"
          : fmt::format("DeleteSessions/{}",
                        FormatMacAddress(DerivedHardwareAddress(line.player().xuid)));
  if (!line.Ask(label, "DELETE", path).succeeded()) return false;
  State().standing.clear();
  ZUB_REQUEST_LOG(INFO, "XLive web pruned stale session(s) with {}", path);
  return true;
}

}  // namespace web

using namespace web;

bool XLiveWebClient::PruneStaleSessions(bool all_of_public_address) {
  const Line line;
  if (!line || !DeleteStaleSessions(line, all_of_public_address, "stale session prune")) {
    return false;
  }
  State().worker.Wake();  // a match that goes on is not stale
  return true;
}

bool XLiveWebClient::Shutdown() {
  XLiveWebClientState& state = State();
  ClearGameplayPresence("runtime shutdown", state.advertised_session_id.exchange(0) != 0);
  if (FLAGS(xlive_web_delete_created_sessions_on_shutdown)) {
    const std::lock_guard lock(state.notes.mutex);
    std::erase_if(state.notes.sessions,
                  [](const auto& each) { return each.second.hosting.has_value(); });
  }
  const Line line(Line::Purpose::kProbe);
  if (!line) return false;
  state.deadline = Clock::now() + kLongestShutdown;
  const bool succeeded = CleanUp(line);
  state.deadline = Clock::time_point::max();
  return succeeded;
}

}  // namespace zub::system
