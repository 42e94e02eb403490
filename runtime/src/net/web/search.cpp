// Finding sessions and players, and what hosts have left for those who measure them.

#include "client.h"
#include "records.h"
#include "settings.h"

namespace zub::system {

using namespace web;

namespace {

// Keeps who hosts a session that was found: a player who joins it announces the host as well.
void NoteHostOf(const XLiveWebSession& session) {
  constexpr size_t kMostHosts = 1024;
  if (!session.id() || !session.xuid) return;
  TitleNotes& notes = State().notes;
  const std::lock_guard lock(notes.mutex);
  // Starts afresh when full instead of looking for the oldest entry, so the map never exceeds
  // 1024. A forgotten host only means that a later join does not announce that host.
  if (notes.session_hosts.size() == kMostHosts) notes.session_hosts.clear();
  notes.session_hosts[session.id()] = session.xuid;
}

// A session that has no properties is left without. False when the service finds none.
bool FetchSessionProperties(const Line& line, XLiveWebSession& session) {
  // A session without an id cannot be asked about, so it passes without a request.
  if (!session.id()) return true;
  const HttpResponse response =
      line.Ask("session properties get", "GET", line.SessionPath(session.id(), "/properties"));
  const Json answer = ParseJson(response.body);
  const Json& records = JsonField(answer, "properties");
  // Only a 404 gives false. A timeout, a 500 or an answer without an array leaves the session bare
  // but counts as found, so that trouble with the service does not hide sessions.
  if (!response.succeeded() || !records.is_array()) return response.status != kHttpNotFound;
  AddSessionProperties(session, records);
  ZUB_REQUEST_LOG(INFO, "XLive web fetched {} propert(y/ies) and {} context(s) for session {:016X}",
                  session.properties.size(), session.contexts.size(), session.id());
  return true;
}

void LogFoundSession(size_t index, const XLiveWebSession& session) {
  const XnAddr& host = session.session_info.host;
  ZUB_REQUEST_LOG(INFO,
                  "XLive web session[{}] id={:016X} host={}:{} flags={:08X} map='{}' game='{}' "
                  "clients={}/{} open={}/{} filled={}/{}",
                  index, session.id(), FormatIpv4(host.effective_address()), host.port.value(),
                  session.flags, session.map, session.game_type, session.clients,
                  session.max_clients, session.open_public_slots_count,
                  session.open_private_slots_count, session.filled_public_slots_count,
                  session.filled_private_slots_count);
}

// Sends the search and parses the answer. No connection, a failed request and a damaged answer all
// give an empty list, like a search without results; only the log tells them apart.
std::vector<XLiveWebSession> ListSessions(const Line& line, uint32_t search_index,
                                          uint32_t results_count, uint32_t user_count,
                                          bool include_searcher_xuid) {
  if (!line.Connect()) {
    const std::string reason = State().last.Load().error;
    ZUB_REQUEST_LOG(WARN, "XLive web session search skipped: client not ready ({})",
                    reason.empty() ? "unknown" : reason);
    return {};
  }
  Json query = {
      {"numUsers", user_count}, {"resultsCount", results_count}, {"searchIndex", search_index}};
  if (include_searcher_xuid) query["searcher_xuid"] = IdText(line.player().xuid);
  const HttpResponse response =
      line.Post("session search", line.TitlePath("sessions/search"), query);
  if (!response.succeeded()) return {};
  const Json records = ParseJson(response.body);
  if (!records.is_array()) {
    ZUB_REQUEST_LOG(WARN, "XLive web session search returned non-array response ({} bytes)",
                    response.body.size());
    return {};
  }

  std::vector<XLiveWebSession> sessions;
  for (const Json& record : records) {
    std::optional<XLiveWebSession> session = ParseSessionRecord(record);
    // A record that lacks an id or address is passed over and does not use up a place in the
    // results.
    if (!session) continue;
    // Noted for every parsed session, even one that SearchSessions leaves out afterwards.
    NoteHostOf(*session);
    sessions.push_back(std::move(*session));
    // The service may send more than was asked for. With results_count 2 and five records of which
    // the first is unusable, the second and third are returned. The test follows the push, so a
    // count of 0 would never match and set no limit; SearchSessions turns that away beforehand.
    if (sessions.size() == results_count) break;
  }
  return sessions;
}

}  // namespace

// Blocks the calling thread for several requests: the search, then one for the properties of each
// session, and another wherever those give a 404.
std::vector<XLiveWebSession> XLiveWebClient::SearchSessions(uint32_t search_index,
                                                            uint32_t results_count,
                                                            uint32_t user_count,
                                                            bool include_searcher_xuid) {
  if (!results_count) {
    ZUB_REQUEST_LOG(INFO, "XLive web session search skipped: results_count=0");
    return {};
  }
  const Line line;
  std::vector<XLiveWebSession> sessions;
  // The list is a temporary that lives until the loop ends, so its sessions can be moved out.
  for (XLiveWebSession& session :
       ListSessions(line, search_index, results_count, user_count, include_searcher_xuid)) {
    // A service that finds none may have just deleted the session, or may never have got any.
    if (FetchSessionProperties(line, session) ||
        line.Ask("session check", "GET", line.SessionPath(session.id())).status != kHttpNotFound) {
      // A session is dropped only if both its properties and the session itself give a 404. With a
      // 404 for the properties and a 200, or no answer at all, for the session, it is kept.
      sessions.push_back(std::move(session));
    }
  }
  ZUB_REQUEST_LOG(INFO, "XLive web session search index={} requested={} returned={}", search_index,
                  results_count, sessions.size());
  // The macro tests the flag before it evaluates its arguments, so with request logging off no
  // address is formatted.
  for (size_t i = 0; i < sessions.size(); ++i) LogFoundSession(i, sessions[i]);
  return sessions;
}

std::optional<XLiveWebSession> XLiveWebClient::GetSession(uint64_t session_id) {
  const Line line;
  if (!line.Connect()) return std::nullopt;
  const HttpResponse response = line.Ask("session get", "GET", line.SessionPath(session_id));
  if (!response.succeeded()) return std::nullopt;
  std::optional<XLiveWebSession> session = ParseSessionRecord(ParseJson(response.body));
  if (!session) return std::nullopt;
  // The result does not matter here: the service has just returned the session, so missing
  // properties do not mean that it is gone.
  FetchSessionProperties(line, *session);
  // Lets a later JoinSession announce the host along with the player.
  NoteHostOf(*session);
  ZUB_REQUEST_LOG(INFO, "XLive web fetched session {:016X}", session_id);
  return session;
}

std::optional<XLiveWebPlayer> XLiveWebClient::FindPlayerByAddress(uint32_t address) {
  if (!address) return std::nullopt;
  const Line line;
  if (!line.Connect()) return std::nullopt;
  const HttpResponse response =
      line.Post("player find", "players/find", {{"hostAddress", FormatIpv4(address)}});
  if (!response.succeeded()) return std::nullopt;
  std::optional<XLiveWebPlayer> player = ParsePlayerRecord(ParseJson(response.body));
  if (!player) return std::nullopt;
  ZUB_REQUEST_LOG(INFO, "XLive web found player {} ({:016X}) at {} session={:016X}",
                  player->gamertag, player->xuid, FormatIpv4(address), player->session_id);
  return player;
}

// An empty result can mean an id of 0, no connection, a failed request or a host that has left
// nothing; the caller cannot tell which.
std::vector<uint8_t> XLiveWebClient::GetQos(uint64_t session_id) {
  if (!session_id) return {};
  const Line line;
  if (!line.Connect()) return {};
  const HttpResponse response = line.Ask("qos get", "GET", line.QosPath(session_id));
  if (!response.succeeded()) return {};
  ZUB_REQUEST_LOG(INFO, "XLive web fetched {} QoS byte(s) for session {:016X}",
                  response.body.size(), session_id);
  // The body is handed on byte for byte and not parsed. The braces hold two iterators, which
  // selects the range constructor and not a list of two bytes.
  return {response.body.begin(), response.body.end()};
}

}  // namespace zub::system
