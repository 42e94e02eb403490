// Finding sessions and players.

#include "client.h"
#include "json.h"
#include "records.h"
#include "settings.h"

namespace zub::system {

using namespace web;

namespace {

void FetchSessionPropertiesLocked(const Caller& caller, XLiveWebSession& session) {
  if (!session.id()) return;
  const HttpResponse response =
      PerformHttpRequestLocked("GET", caller.SessionPath(session.id(), "/properties"));
  if (response.status == 0) {
    MarkUnavailableLocked("session properties get", 0);
    return;
  }
  if (!response.succeeded()) {
    // A session need not have any.
    if (response.status != kHttpNotFound || FLAGS(xlive_web_log_requests)) {
      WarnRequestFailureLocked("session properties get", response.status);
    }
    return;
  }
  const Json answer = ParseJson(response.body);
  const Json& records = JsonField(answer, "properties");
  if (!records.is_array()) return;
  AddSessionProperties(session, records);
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web fetched {} propert(y/ies) and {} context(s) for session {:016X}",
                  session.properties.size(), session.contexts.size(), session.id());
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

std::vector<XLiveWebSession> ListSessions(const Caller& caller, uint32_t search_index,
                                          uint32_t results_count, uint32_t user_count,
                                          bool include_searcher_xuid) {
  const LineTurn turn;
  if (!turn) return {};
  XLiveWebClientState& state = State();
  if (!EnsureReadyLocked(caller)) {
    ZUB_REQUEST_LOG(WARN, "XLive web session search skipped: client not ready ({})",
                    state.last_error.empty() ? "unknown" : state.last_error);
    return {};
  }

  Json query = {
      {"numUsers", user_count}, {"resultsCount", results_count}, {"searchIndex", search_index}};
  if (include_searcher_xuid) query["searcher_xuid"] = IdText(caller.xuid);
  const HttpResponse response = PostJsonLocked(caller.TitlePath("sessions/search"), query);
  if (!response.succeeded()) {
    MarkUnavailableLocked("session search", response.status);
    ZUB_REQUEST_LOG(WARN, "XLive web session search failed (HTTP {})", response.status);
    return {};
  }
  const Json records = ParseJson(response.body);
  if (!records.is_array()) {
    ZUB_REQUEST_LOG(WARN, "XLive web session search returned non-array response ({} bytes)",
                    response.body.size());
    return {};
  }

  std::vector<XLiveWebSession> sessions;
  for (const Json& record : records) {
    std::optional<XLiveWebSession> session = ParseSessionRecord(record);
    if (!session) continue;
    if (session->id() && session->xuid) state.session_hosts[session->id()] = session->xuid;
    sessions.push_back(std::move(*session));
    if (sessions.size() == results_count) break;
  }
  return sessions;
}

}  // namespace

std::vector<XLiveWebSession> XLiveWebClient::SearchSessions(KernelState* kernel_state,
                                                            uint32_t search_index,
                                                            uint32_t results_count,
                                                            uint32_t user_count,
                                                            bool include_searcher_xuid) {
  if (!results_count) {
    ZUB_REQUEST_LOG(INFO, "XLive web session search skipped: results_count=0");
    return {};
  }
  const Caller caller(kernel_state);
  std::vector<XLiveWebSession> sessions =
      ListSessions(caller, search_index, results_count, user_count, include_searcher_xuid);
  for (XLiveWebSession& session : sessions) {
    // A turn for each, so that nobody waits for all of them.
    const LineTurn turn;
    if (!turn || !State().ready) break;
    FetchSessionPropertiesLocked(caller, session);
  }
  ZUB_REQUEST_LOG(INFO, "XLive web session search index={} requested={} returned={}", search_index,
                  results_count, sessions.size());
  for (size_t i = 0; i < sessions.size(); ++i) LogFoundSession(i, sessions[i]);
  return sessions;
}

std::optional<XLiveWebSession> XLiveWebClient::GetSession(KernelState* kernel_state,
                                                          uint64_t session_id) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return std::nullopt;

  const HttpResponse response = PerformHttpRequestLocked("GET", caller.SessionPath(session_id));
  if (!response.succeeded()) {
    // A title asks for several sessions in a row, and one of them may have ended.
    if (response.status != kHttpNotFound) MarkUnavailableLocked("session get", response.status);
    return std::nullopt;
  }
  std::optional<XLiveWebSession> session = ParseSessionRecord(ParseJson(response.body));
  if (!session) return std::nullopt;
  FetchSessionPropertiesLocked(caller, *session);
  if (session->xuid) State().session_hosts[session_id] = session->xuid;
  ZUB_REQUEST_LOG(INFO, "XLive web fetched session {:016X}", session_id);
  return session;
}

std::optional<XLiveWebPlayer> XLiveWebClient::FindPlayerByAddress(KernelState* kernel_state,
                                                                  uint32_t address) {
  if (!address) return std::nullopt;
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return std::nullopt;

  const HttpResponse response =
      PostJsonLocked("players/find", {{"hostAddress", FormatIpv4(address)}});
  if (!response.succeeded()) {
    if (response.status != kHttpNotFound) MarkUnavailableLocked("player find", response.status);
    return std::nullopt;
  }
  std::optional<XLiveWebPlayer> player = ParsePlayerRecord(ParseJson(response.body));
  if (!player) return std::nullopt;
  ZUB_REQUEST_LOG(INFO, "XLive web found player {} ({:016X}) at {} session={:016X}",
                  player->gamertag, player->xuid, FormatIpv4(address), player->session_id);
  return player;
}

}  // namespace zub::system
