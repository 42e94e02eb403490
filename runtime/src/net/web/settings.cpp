// The web-service client's flags, and the commands among them.

#include "settings.h"

#include "zub/net/web_client.h"

namespace zub::system::web {
namespace {

// Both the number asked for and the upper limit of what is logged, since the search stops
// collecting there.
constexpr uint32_t kListedSessions = 16;

// The commands answer in the log: the window does not wait for the service.
void LogStatus() { XLiveWebClient::Get().LogStatus(true); }

// Searches from index 0 for one player and includes that player's xuid. It logs with ZUB_INFO and
// not with the request macro, so the command answers even while xlive_web_log_requests is off.
void SearchAndLogSessions() {
  const std::vector<XLiveWebSession> sessions =
      XLiveWebClient::Get().SearchSessions(0, kListedSessions, 1, true);
  ZUB_INFO(Sys, "XLive web sessions visible: {}", sessions.size());
  for (const XLiveWebSession& session : sessions) {
    const XnAddr& host = session.session_info.host;
    ZUB_INFO(Sys,
             "XLive web session id={:016X} host={}:{} slots open={}/{} private={}/{} flags={:08X} "
             "map='{}' game='{}' clients={}/{}",
             session.id(), FormatIpv4(host.ip), host.port.value(), session.open_public_slots_count,
             session.public_slots_count, session.open_private_slots_count,
             session.private_slots_count, session.flags, session.map, session.game_type,
             session.clients, session.max_clients);
  }
}

// A search sends one request and then one or two for each session found, so it must not run on the
// thread that issued the command.
void LogSessions() { XLiveWebClient::Get().RunInBackground(SearchAndLogSessions); }

// The argument true goes with the wide choice, everything from this public IP, as the command's
// text says. EndSession passes false to prune for the profile alone.
void PruneSessions() {
  XLiveWebClient::Get().RunInBackground([] { XLiveWebClient::Get().PruneStaleSessions(true); });
}

}  // namespace
}  // namespace zub::system::web

// On by default, yet nothing is reached until xlive_web_api_address is changed: names under
// .invalid are reserved and do not resolve.
ZUB_FLAG_BOOL(xlive_web_enabled, true, "XLive", "Enable the Quorvyn XLive web service client");
// Governs the messages written through ZUB_REQUEST_LOG; plain ZUB_INFO lines such as the noted map
// appear regardless. ClearGameplayPresence reads it too, and then logs even when nothing was being
// played.
ZUB_FLAG_BOOL(xlive_web_log_requests, false, "XLive",
              "Log XLive web service registration and session requests");
ZUB_FLAG_STRING(xlive_web_api_address, zub::system::web::kDefaultApiAddress, "XLive",
                "XLive web service base address")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// The limit is for a single request. A session search sends several in a row, so its waits can add
// up to far more than this.
ZUB_FLAG_UINT32(xlive_web_timeout_ms, 2000, "XLive",
                "XLive web service request timeout in milliseconds")
    .range(100, 10000);
ZUB_FLAG_BOOL(xlive_web_probe_on_startup, true, "XLive",
              "Probe/register with the XLive web service during startup")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(xlive_web_advertise_systemlink, true, "XLive",
              "Advertise System Link host sessions through the XLive web service");
ZUB_FLAG_BOOL(xlive_web_delete_stale_on_startup, false, "XLive",
              "Delete stale sessions for this profile when the web client connects")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(xlive_web_delete_stale_for_public_ip, false, "XLive",
              "When pruning stale sessions on startup, delete all sessions from this public IP")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// When off, EndSession still clears the local player's gameplay state but leaves the session's
// hosting in place.
ZUB_FLAG_BOOL(xlive_web_delete_session_on_end, true, "XLive",
              "Delete advertised web sessions when XSessionEnd is called");
// Has an effect only while xlive_web_delete_session_on_end is on, because EndSession returns
// before it looks at this flag.
ZUB_FLAG_BOOL(xlive_web_prune_profile_on_session_end, false, "XLive",
              "Prune stale web sessions for this profile when a hosted session ends");
ZUB_FLAG_BOOL(xlive_web_delete_created_sessions_on_shutdown, true, "XLive",
              "Delete web sessions created by this process when the runtime shuts down");
ZUB_FLAG_BOOL(xlive_web_prune_public_ip_on_shutdown, false, "XLive",
              "Prune all web sessions from this public IP when the runtime shuts down");

ZUB_FLAG_COMMAND(xlive_web_status, zub::system::web::LogStatus, "XLive",
                 "Probe the XLive web service and log connection status");
ZUB_FLAG_COMMAND(xlive_web_sessions, zub::system::web::LogSessions, "XLive",
                 "Search the XLive web service and log visible sessions");
ZUB_FLAG_COMMAND(xlive_web_prune_sessions, zub::system::web::PruneSessions, "XLive",
                 "Delete stale XLive web sessions created from this public IP");
