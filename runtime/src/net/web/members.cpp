// Who is in a session. The client remembers whom it has announced, so that nobody counts twice.

#include <algorithm>

#include "client.h"
#include "json.h"
#include "settings.h"
#include "zub/presence/presence_client.h"

namespace zub::system {
namespace web {
namespace {

// Keeps the order of the list, because a join pairs "privateSlots" with these texts by position.
// It starts from an explicit array, so that an empty list is sent as [] and not as null.
Json IdTexts(const std::vector<uint64_t>& xuids) {
  Json texts = Json::array();
  for (const uint64_t xuid : xuids) texts.push_back(IdText(xuid));
  return texts;
}

// Drops the whole entry once its last member is gone. For an unknown session, operator[] makes an
// empty entry that the last line removes again. A reference to the session's Members is dangling
// after that, so callers must not use one they took from the same map.
void Forget(std::map<uint64_t, Members>& sessions, uint64_t session_id,
            const std::vector<uint64_t>& xuids) {
  Members& members = sessions[session_id];
  for (const uint64_t xuid : xuids) members.erase(xuid);
  if (members.empty()) sessions.erase(session_id);
}

// That a session is gone says nothing against the service.
bool ReportJoinFailureLocked(std::string_view label, uint32_t status) {
  return status == kHttpNotFound ? WarnRequestFailureLocked(label, status)
                                 : MarkUnavailableLocked(label, status);
}

// Asks the service for its own count after a join or leave. Neither caller looks at the outcome,
// so an answer that fails or is no object only skips the log line and the presence update.
void LogSessionCountLocked(const Caller& caller, uint64_t session_id, std::string_view label) {
  const HttpResponse response = PerformHttpRequestLocked("GET", caller.SessionPath(session_id));
  const Json session = ParseJson(response.body);
  if (!response.succeeded() || !session.is_object()) return;
  RecordSuccessLocked(response.status);
  ZUB_INFO(Sys, "XLive web session {:016X} count after {}: filled={}/{} open={}/{}", session_id,
           label, JsonCountField(session, "filledPublicSlotsCount"),
           JsonCountField(session, "filledPrivateSlotsCount"),
           JsonCountField(session, "openPublicSlotsCount"),
           JsonCountField(session, "openPrivateSlotsCount"));
  if (session_id != State().advertised_session_id) return;
  const auto sum = [&](const char* first, const char* second) {
    return AtLeastOnePlayer(JsonCountField(session, first), JsonCountField(session, second));
  };
  // The two empty texts stand where UpdateAdvertisedSessionInfo passes the map and the game type;
  // only the counts are read from this answer.
  DiscordPresenceClient::Get().SetSessionInfo(
      session_id, "", "", sum("filledPublicSlotsCount", "filledPrivateSlotsCount"),
      sum("publicSlotsCount", "privateSlotsCount"));
}

// Announces only those who are neither zero, nor joined, nor announced as expected before. With A
// joined, {0, A, B} sends just B, and a list of which nothing remains succeeds without a request.
bool PostSessionPreJoinLocked(const Caller& caller, uint64_t session_id,
                              std::vector<uint64_t> xuids) {
  const Members& joined = State().session_members[session_id];
  Members& prejoined = State().session_prejoined[session_id];
  std::erase_if(xuids, [&](uint64_t xuid) {
    return !xuid || joined.contains(xuid) || prejoined.contains(xuid);
  });
  if (xuids.empty()) return true;

  const HttpResponse response =
      PostJsonLocked(caller.SessionPath(session_id, "/prejoin"), {{"xuids", IdTexts(xuids)}});
  if (!response.succeeded()) return ReportJoinFailureLocked("session prejoin", response.status);
  // Noted only after the service has accepted them, so that members of a failed request are sent
  // again by the next call.
  prejoined.insert(xuids.begin(), xuids.end());
  ZUB_REQUEST_LOG(INFO, "XLive web prejoined {} member(s) to session {:016X}", xuids.size(),
                  session_id);
  return true;
}

// Unlike a join, a leave is not checked against the local records: every xuid but zero is sent,
// even one that this client never announced.
bool PostSessionLeaveLocked(const Caller& caller, uint64_t session_id,
                            std::vector<uint64_t> xuids) {
  std::erase(xuids, 0);
  if (xuids.empty()) return true;

  const HttpResponse response =
      PostJsonLocked(caller.SessionPath(session_id, "/leave"), {{"xuids", IdTexts(xuids)}});
  if (!response.succeeded()) return WarnRequestFailureLocked("session leave", response.status);
  // Both records go only after a success. From then on a join announces these members again; after
  // a failed leave it still takes them for joined and skips them.
  Forget(State().session_members, session_id, xuids);
  Forget(State().session_prejoined, session_id, xuids);
  ZUB_REQUEST_LOG(INFO, "XLive web removed {} member(s) from session {:016X}", xuids.size(),
                  session_id);
  LogSessionCountLocked(caller, session_id, "session leave");
  return true;
}

}  // namespace

// Sends the members that are not yet in session_members, with two arrays that match by position.
// For xuids {A, 0, A, B} and private_slots {true} it sends [A, B] with [true, false]: zero and the
// second A are dropped, and B lies beyond the end of private_slots. A known host H of another
// machine's session is put in front as [H, A, B] with [false, true, false].
bool PostSessionJoinLocked(const Caller& caller, uint64_t session_id,
                           const std::vector<uint64_t>& xuids,
                           const std::vector<bool>& private_slots, std::string_view label) {
  XLiveWebClientState& state = State();
  Members& joined = state.session_members[session_id];
  std::vector<uint64_t> new_members;
  Json new_private_slots = Json::array();
  // Only for the log: it tells a call whose members were all announced before from one that held
  // nothing but zeros.
  bool any_is_joined = false;
  const auto collect = [&](uint64_t xuid, bool is_private) {
    any_is_joined |= joined.contains(xuid);
    if (!xuid || joined.contains(xuid) || std::ranges::count(new_members, xuid)) return;
    new_members.push_back(xuid);
    new_private_slots.push_back(is_private);
  };
  // Another machine's host may never have announced itself.
  const auto host = state.session_hosts.find(session_id);
  // The host goes first and in a public slot. If the title names the host too, that later entry
  // counts as a duplicate and its private flag has no effect.
  if (host != state.session_hosts.end() && !state.notes.CreatedSessions().contains(session_id)) {
    collect(host->second, false);
  }
  for (size_t i = 0; i < xuids.size(); ++i) {
    collect(xuids[i], i < private_slots.size() && private_slots[i]);
  }
  if (new_members.empty()) {
    if (any_is_joined) {
      ZUB_REQUEST_LOG(INFO,
                      "XLive web skipped session {:016X} join because member(s) are already joined",
                      session_id);
    }
    return true;
  }

  const HttpResponse response =
      PostJsonLocked(caller.SessionPath(session_id, "/join"),
                     {{"privateSlots", new_private_slots}, {"xuids", IdTexts(new_members)}});
  if (!response.succeeded()) return ReportJoinFailureLocked(label, response.status);
  joined.insert(new_members.begin(), new_members.end());
  // Whoever has joined is no longer merely expected. This touches the other map, so the reference
  // `joined` stays valid.
  Forget(state.session_prejoined, session_id, new_members);
  ZUB_INFO(Sys, "XLive web joined {} member(s) to session {:016X}", new_members.size(), session_id);
  LogSessionCountLocked(caller, session_id, label);
  return true;
}

}  // namespace web

using namespace web;

bool XLiveWebClient::JoinSession(KernelState* kernel_state, uint64_t session_id,
                                 const std::vector<uint64_t>& xuids,
                                 const std::vector<bool>& private_slots) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;
  std::atomic<uint64_t>& advertised = State().advertised_session_id;
  // Set before the request, because LogSessionCountLocked updates the presence only for the
  // advertised session. If the join fails, the former id returns, but only while this one is still
  // in place: LeaveSession may have put 0 there during the request, without waiting for a turn,
  // and that 0 must stay.
  const uint64_t before = advertised.exchange(session_id);
  if (PostSessionJoinLocked(caller, session_id, xuids, private_slots, "session join")) return true;
  // Unless the player has left meanwhile.
  advertised.compare_exchange_strong(session_id, before);
  return false;
}

bool XLiveWebClient::PreJoinSession(KernelState* kernel_state, uint64_t session_id,
                                    const std::vector<uint64_t>& xuids) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  return turn && EnsureReadyLocked(caller) && PostSessionPreJoinLocked(caller, session_id, xuids);
}

bool XLiveWebClient::LeaveSession(KernelState* kernel_state, uint64_t session_id,
                                  const std::vector<uint64_t>& xuids) {
  const Caller caller(kernel_state);
  // Done before waiting for the turn, so that the presence changes at once, however long the
  // service takes or if no turn is to be had. It concerns only the local player; others may leave
  // while the player stays.
  if (std::ranges::count(xuids, caller.xuid)) LeaveGameplay(session_id, "session leave");
  const LineTurn turn;
  return turn && EnsureReadyLocked(caller) && PostSessionLeaveLocked(caller, session_id, xuids);
}

}  // namespace zub::system
