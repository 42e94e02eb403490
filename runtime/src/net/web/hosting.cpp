// Advertising a session that this machine hosts, and its data for those who measure it.

#include "client.h"
#include "json.h"
#include "settings.h"
#include "zub/image/executable_format.h"
#include "zub/net/session.h"
#include "zub/presence/presence_client.h"
#include "zub/system/kernel_state.h"

namespace zub::system {

using namespace web;

namespace {

// The defaults are what gets advertised when no module is loaded; media id and version then go out
// as 00000000.
struct TitleDescription {
  std::string name = "QX4";
  uint32_t media_id = 0;
  uint32_t version = 0;
};

// Each part is filled on its own: a title without a name in its XDBF keeps the default name but
// still gets its media id and version, and the reverse.
TitleDescription DescribeTitle(KernelState* kernel_state) {
  namespace executable = runtime::executable;
  TitleDescription title;
  const object_ref<UserModule> module = kernel_state ? kernel_state->ExecutableModule() : nullptr;
  if (!module) return title;
  if (std::string name = kernel_state->OpenTitleXdbf().TitleName(); !name.empty()) {
    title.name = name;
  }
  if (const auto* const information = module->FindHeaderField<executable::ExecutionInformation>(
          executable::kExecutionInformation)) {
    title.media_id = information->media_id;
    title.version = information->version;
  }
  return title;
}

// The service lists only sessions that use matchmaking, which those of System Link do not.
uint32_t AdvertisedFlags(const XSession& session) {
  constexpr uint32_t kSystemLinkHost = kSessionHost | kSessionUsesPeerNetwork;
  constexpr uint32_t kExamined = kSystemLinkHost | kSessionUsesPresence | kSessionUsesMatchmaking;
  // Raised only when both System Link bits are set and neither presence nor matchmaking is. Host
  // and peer network alone pass; with presence added the masked value differs, and the flags stay
  // as they are. Bits outside the mask neither matter nor get lost.
  const bool is_raised =
      (session.flags() & kExamined) == kSystemLinkHost && FLAGS(xlive_web_advertise_systemlink);
  return is_raised ? session.flags() | kSessionUsesMatchmaking : session.flags();
}

// The slots of both kinds are added up and never shown as 0: 0 public and 0 private give 1.
void ShowInPresence(const XSession& session, int32_t players) {
  DiscordPresenceClient::Get().SetSessionInfo(
      session.GetSessionId(), "", "", players,
      AtLeastOnePlayer(session.max_public_slots(), session.max_private_slots()));
}

// These alone have the session's id in lower case.
std::string QosPath(const Caller& caller, uint64_t session_id) {
  // Id 0xAB becomes 00000000000000ab here, while IdText gives 00000000000000AB.
  return caller.TitlePath(fmt::format("sessions/{:016x}/qos", session_id));
}

}  // namespace

// Registers the session with the service first, then resets what is kept about its id, and last
// sends the join and the properties, which need a session that the service already has. When the
// create is refused, none of the records below are touched. True means only that the session was
// created: the results of the last two posts are not looked at.
bool XLiveWebClient::CreateSession(KernelState* kernel_state, const XSession& session) {
  const TitleDescription title = DescribeTitle(kernel_state);
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;

  XLiveWebClientState& state = State();
  const uint64_t id = session.GetSessionId();
  const uint32_t flags = AdvertisedFlags(session);
  const uint16_t own_port = session.session_info().host.port;
  // A session without a port of its own, that is 0, is advertised with the default one.
  const uint16_t port = own_port ? own_port : kOnlinePort;
  const HttpResponse response =
      PostJsonLocked(caller.TitlePath("sessions"),
                     {{"flags", flags},
                      {"hostAddress", state.public_address},
                      {"macAddress", FormatMacAddress(DerivedHardwareAddress(caller.xuid))},
                      {"mediaId", fmt::format("{:08X}", title.media_id)},
                      {"port", port},
                      {"privateSlotsCount", session.max_private_slots()},
                      {"publicSlotsCount", session.max_public_slots()},
                      {"sessionId", IdText(id)},
                      {"title", title.name},
                      {"version", fmt::format("{:08X}", title.version)},
                      {"xuid", IdText(caller.xuid)}});
  if (!response.succeeded()) return MarkUnavailableLocked("session create", response.status);
  // Shows the session's own flags, and after an arrow the advertised ones if AdvertisedFlags has
  // raised them.
  ZUB_REQUEST_LOG(
      INFO,
      "XLive web created session {:016X} host={}:{} slots public={} private={} flags={:08X}{}", id,
      state.public_address, port, session.max_public_slots(), session.max_private_slots(),
      session.flags(), flags == session.flags() ? "" : fmt::format("->{:08X}", flags));

  // ModifySession compares with this id to decide whether presence follows a change, and the
  // shutdown takes it to tell whether a session was still being played.
  state.advertised_session_id = id;
  ShowInPresence(session, 1);
  // The id may have been used before. Members and early joins from that time must not count for
  // the new session.
  state.session_members.erase(id);
  state.session_prejoined.erase(id);
  state.session_hosts[id] = caller.xuid;
  // Without this, DeleteSessionLocked would take an id that was deleted earlier for done, and the
  // new session would stay on the service.
  state.deleted_sessions.erase(id);
  NoteCreatedSession(id);
  PostSessionJoinLocked(caller, id, {caller.xuid}, {false}, "host session join");
  PostSessionPropertiesLocked(caller, id, "host session properties");
  return true;
}

// Sends only the flags and slot counts; the address, port and title stay as CreateSession gave
// them.
bool XLiveWebClient::ModifySession(KernelState* kernel_state, const XSession& session) {
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;

  const uint64_t id = session.GetSessionId();
  // Worked out anew as in CreateSession. The session's own flags would take matchmaking away again
  // from a raised System Link session.
  const uint32_t flags = AdvertisedFlags(session);
  const HttpResponse response = PostJsonLocked(caller.SessionPath(id, "/modify"),
                                               {{"flags", flags},
                                                {"privateSlotsCount", session.max_private_slots()},
                                                {"publicSlotsCount", session.max_public_slots()}});
  if (!response.succeeded()) return WarnRequestFailureLocked("session modify", response.status);
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO,
                  "XLive web modified session {:016X} slots public={} private={} flags={:08X}", id,
                  session.max_public_slots(), session.max_private_slots(), flags);
  // Another session may be changed while this one is advertised; presence keeps showing the
  // advertised one.
  if (id == State().advertised_session_id) ShowInPresence(session, 0);
  return true;
}

// Answers from the notes alone, without a turn or a request, so it need not wait for one that is
// running. False again once the session has been deleted or a prune has succeeded.
bool XLiveWebClient::IsCreatedSession(uint64_t session_id) {
  return State().notes.CreatedSessions().contains(session_id);
}

// The data goes out as raw bytes, not as JSON. An id of 0 is refused before a turn is taken.
bool XLiveWebClient::PostQos(KernelState* kernel_state, uint64_t session_id,
                             std::span<const uint8_t> data) {
  if (!session_id) return false;
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return false;

  const HttpResponse response = PerformHttpRequestLocked(
      "POST", QosPath(caller, session_id),
      {reinterpret_cast<const char*>(data.data()), data.size()}, "application/octet-stream");
  if (!response.succeeded()) return WarnRequestFailureLocked("qos post", response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} QoS byte(s) for session {:016X}", data.size(),
                  session_id);
  return true;
}

// An empty vector means that the service answered but holds no data; nullopt means that there was
// no id, no turn, no connection or no successful answer.
std::optional<std::vector<uint8_t>> XLiveWebClient::GetQos(KernelState* kernel_state,
                                                           uint64_t session_id) {
  if (!session_id) return std::nullopt;
  const Caller caller(kernel_state);
  const LineTurn turn;
  if (!turn || !EnsureReadyLocked(caller)) return std::nullopt;

  const HttpResponse response = PerformHttpRequestLocked("GET", QosPath(caller, session_id));
  // Looked at before the general check, so that an answer without content gives an empty result
  // and no warning.
  if (response.status == kHttpNoContent) return std::vector<uint8_t>();
  if (!response.succeeded()) {
    WarnRequestFailureLocked("qos get", response.status);
    return std::nullopt;
  }
  ZUB_REQUEST_LOG(INFO, "XLive web fetched {} QoS byte(s) for session {:016X}",
                  response.body.size(), session_id);
  return std::vector<uint8_t>(response.body.begin(), response.body.end());
}

}  // namespace zub::system
