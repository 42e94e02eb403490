// Taking sessions off the service: one, those that an earlier run has left, or all at the end.

#include "client.h"
#include "settings.h"

namespace zub::system {
namespace web {
namespace {

// Shutdown turns this into one point in time for all its requests together, so ten deletes share
// the two seconds.
constexpr auto kLongestShutdown = std::chrono::seconds(2);

// An id of 0, or one already noted as deleted, counts as success without a request, so repeating a
// delete is harmless. The records here change only after the service has agreed: after a refusal
// the id stays among the created sessions, and CleanUpLocked can try it again.
bool DeleteSessionLocked(const Caller& caller, uint64_t session_id, std::string_view label) {
  XLiveWebClientState& state = State();
  if (!session_id || state.deleted_sessions.contains(session_id)) return true;
  const HttpResponse response = PerformHttpRequestLocked("DELETE", caller.SessionPath(session_id));
  if (!response.succeeded()) return WarnRequestFailureLocked(label, response.status);

  state.session_members.erase(session_id);
  state.session_prejoined.erase(session_id);
  state.session_hosts.erase(session_id);
  {
    const std::lock_guard lock(state.notes.mutex);
    state.notes.session_metadata.erase(session_id);
    state.notes.created_sessions.erase(session_id);
  }
  // Later deletes of this id end at the top, until CreateSession takes it out again or a prune
  // empties the set.
  state.deleted_sessions.insert(session_id);
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web deleted session {:016X}", session_id);
  return true;
}

bool CleanUpLocked(const Caller& caller) {
  // A copy, because DeleteSessionLocked erases from the created sessions while the loop below
  // runs.
  const std::set<uint64_t> sessions = FLAGS(xlive_web_delete_created_sessions_on_shutdown)
                                          ? State().notes.CreatedSessions()
                                          : std::set<uint64_t>();
  const bool prunes = FLAGS(xlive_web_prune_public_ip_on_shutdown);
  // Nobody registers only to leave.
  if (!State().ready && sessions.empty() && !prunes) return false;
  if (!EnsureReadyLocked(caller)) return false;

  // The exchange reads and clears the id in one step, so the session counts as left only once.
  ClearGameplayPresence("runtime shutdown", State().advertised_session_id.exchange(0) != 0);
  bool succeeded = true;
  for (const uint64_t session_id : sessions) {
    // Unlike &&, this calls the right side even after a failure, so one refused session does not
    // keep the others from being deleted.
    succeeded &= DeleteSessionLocked(caller, session_id, "shutdown created session delete");
  }
  if (prunes) succeeded &= DeleteStaleSessionsLocked(caller, true, "shutdown public IP prune");
  return succeeded;
}

}  // namespace

// Asks for all sessions of the public address, or only for those under the hardware address
// derived from the caller's xuid. On success the local records are emptied in both cases, the
// deleted ids too, so a later delete by id sends a request again.
bool DeleteStaleSessionsLocked(const Caller& caller, bool all_of_public_address,
                               std::string_view label) {
  const std::string path =
      all_of_public_address
          ? "DeleteSessions"
          : fmt::format("DeleteSessions/{}", FormatMacAddress(DerivedHardwareAddress(caller.xuid)));
  const HttpResponse response = PerformHttpRequestLocked("DELETE", path);
  if (!response.succeeded()) return WarnRequestFailureLocked(label, response.status);

  XLiveWebClientState& state = State();
  state.session_members.clear();
  state.session_prejoined.clear();
  state.session_hosts.clear();
  {
    const std::lock_guard lock(state.notes.mutex);
    state.notes.session_metadata.clear();
    state.notes.created_sessions.clear();
  }
  state.deleted_sessions.clear();
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web pruned stale session(s) with {}", path);
  return true;
}

}  // namespace web

using namespace web;

// Gameplay is left only once the service has deleted the session; EndSession leaves it first,
// whatever becomes of its requests.
bool XLiveWebClient::DeleteCreatedSession(KernelState* kernel_state, uint64_t session_id) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;
  if (!DeleteSessionLocked(caller, session_id, "session delete")) return false;
  LeaveGameplay(session_id, "session delete");
  return true;
}

bool XLiveWebClient::EndSession(KernelState* kernel_state, uint64_t session_id) {
  LeaveGameplay(session_id, "session end");
  if (!FLAGS(xlive_web_delete_session_on_end)) return true;
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;
  bool is_deleted = DeleteSessionLocked(caller, session_id, "session end delete");
  if (FLAGS(xlive_web_prune_profile_on_session_end)) {
    // Either deletion is enough for success, and the prune runs even when the first one has
    // failed.
    is_deleted |= DeleteStaleSessionsLocked(caller, false, "session end profile prune");
  }
  return is_deleted;
}

bool XLiveWebClient::PruneStaleSessions(KernelState* kernel_state, bool all_of_public_address) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  return turn && EnsureReadyLocked(caller) &&
         DeleteStaleSessionsLocked(caller, all_of_public_address, "manual stale session prune");
}

bool XLiveWebClient::Shutdown(KernelState* kernel_state) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn) return false;
  // Set once the turn is given, so the wait for it does not use up the time. It is lifted again
  // below, since it holds for every request.
  State().deadline = Clock::now() + kLongestShutdown;
  const bool succeeded = CleanUpLocked(caller);
  State().deadline = Clock::time_point::max();
  return succeeded;
}

}  // namespace zub::system
