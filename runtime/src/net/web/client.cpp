/*
 * Keeps this player registered with the web service and carries the requests to it. A caller makes
 * a Line for the current player, calls Connect, and then sends with Ask or Post. Requests go out
 * under a Turn, which also guards most of the shared state. When the service gives no usable
 * answer, the client counts as away: Connect and Ask then fail without a request, until a Probe by
 * the worker has registered the player again. A mere refusal leaves the connection as it is and is
 * only noted.
 */
#include "client.h"

#include <algorithm>

#include "platform/guest_code.h"
#include "settings.h"
#include "user_data.h"
#include "zub/core/text.h"
#include "zub/system/kernel_state.h"
#include "zub/system/user_profile.h"

namespace zub::system {
namespace web {
namespace {

constexpr uint32_t kShortestTimeoutMillis = 100;
// DoubtRegistration drops the registration at most once in this time.
constexpr auto kDoubtPeriod = std::chrono::minutes(1);
constexpr uint64_t kMachineIdBase = 0xFA00000000000000;

std::string NormalizeApiAddress(std::string_view text) {
  std::string address(TrimWhitespace(text));
  if (address.empty()) address = kDefaultApiAddress;
  if (address.find("://") == address.npos) address.insert(0, "http://");
  if (!address.ends_with('/')) address += '/';
  return address;
}

std::string ApiAddress() {
  return NormalizeApiAddress(cvar::GetFlagString("xlive_web_api_address"));
}

std::string BuildServiceUrl(std::string_view path) {
  return ApiAddress().append(TrimLeft(path, "/"));
}

// Status 0 means that no HTTP answer came, so there is none to show.
std::string WithStatus(std::string_view text, uint32_t status) {
  return status ? fmt::format("{} (HTTP {})", text, status) : std::string(text);
}

// Whether the request failed because its own thread has to end. That says nothing about the
// service, which must not count as away: the program's end still needs it.
bool WasGivenUp(uint32_t status) { return status == 0 && platform::IsEnding(); }

// Returns false in every case, so that a caller can fail with `return MarkUnavailable(...)`.
bool MarkUnavailable(std::string_view label, uint32_t status) {
  if (WasGivenUp(status)) return false;
  XLiveWebClientState& state = State();
  state.last.Store(status, WithStatus(fmt::format("{} failed", label), status));
  // Without this, Probe would find the player registered after the outage and skip Register, which
  // is where `is_away` is cleared.
  state.registered.reset();
  state.looked_at = Clock::now();
  state.is_away = true;
  // One warning for each outage: the mark stays until Register succeeds or a forced GetStatus
  // clears it.
  if (!std::exchange(state.is_outage_logged, true)) {
    ZUB_WARN(Sys, "XLive web client unavailable during {}", WithStatus(label, status));
  }
  return false;
}

// For a request that a working service refuses. It may be tried again and again, so the log has it
// once, until the answer changes.
void WarnRequestFailure(std::string_view label, std::string request, uint32_t status) {
  constexpr size_t kMostRefusals = 256;
  XLiveWebClientState& state = State();
  const std::string error = WithStatus(fmt::format("{} failed", label), status);
  state.last.Store(status, error);
  // Requests contain session ids, so without a limit the map would grow as long as the program
  // runs. After clearing, a refusal that is already in the log may appear there once more.
  if (state.refusals.size() == kMostRefusals) state.refusals.clear();
  // A new entry starts at 0, which differs from any refusal's status, so the first one is logged.
  // The answers 400, 400, 409 to one request give two warnings.
  if (std::exchange(state.refusals[std::move(request)], status) != status) {
    ZUB_WARN(Sys, "XLive web {}", error);
  }
}

// How a proxy says that the service behind it is away.
bool IsFromGateway(uint32_t status) { return status >= 502 && status <= 504; }

HttpResponse PerformHttpRequest(const char* method, std::string_view path, std::string_view body,
                                std::string_view content_type) {
  using std::chrono::milliseconds;
  // The setting's time counts once for the connection, and once for the answer.
  const milliseconds timeout =
      2 * milliseconds(std::max(FLAGS(xlive_web_timeout_ms), kShortestTimeoutMillis));
  // The deadline is the farthest time point except during Shutdown, which sets a near one. With a
  // setting of 3000 a request normally gets 6000 ms, but only 1500 when that much is left.
  // Rounding down keeps it from outlasting the deadline.
  const auto left = std::chrono::floor<milliseconds>(State().deadline.load() - Clock::now());
  platform::HttpRequest request{.method = method,
                                .url = BuildServiceUrl(path),
                                .body = body,
                                .timeout = std::min(timeout, left)};
  if (!body.empty()) request.headers.push_back(fmt::format("Content-Type: {}", content_type));
  request.headers.push_back("Accept: application/json");
  return State().http.Send(request);
}

// A gamertag that was cut to its length need not be UTF-8.
std::string TextOf(const Json& body) {
  // By default `dump` throws on text that is not UTF-8. Here the bad bytes are replaced and the
  // request still goes out.
  return body.dump(-1, ' ', false, Json::error_handler_t::replace);
}

// Nobody waits for a service that is away: the caller fails at once, and the client's own thread
// looks whether the service is back.
bool LeaveToWorker() {
  XLiveWebClientState& state = State();
  // Keeps the HTTP status of the last real answer and changes only the text that GetStatus gives
  // as the reason.
  state.last.Store(state.last.Load().http_status, "waiting before retry");
  state.worker.Wake();
  return false;
}

}  // namespace

XLiveWebClientState::XLiveWebClientState() : worker("System Link Bridge", Advertise) {}

XLiveWebClientState& State() {
  static XLiveWebClientState state;
  return state;
}

// A copy of who is playing now. Connect and Probe compare it with the registered player, so
// another profile or title leads to a new registration.
Player::Player() {
  KernelState* const kernel_state = KernelState::Shared();
  const xam::UserProfile* const profile = kernel_state ? kernel_state->user_profile() : nullptr;
  title_id = kernel_state ? kernel_state->GetTitleId() : 0;
  xuid = profile ? profile->xuid() : xam::UserProfile::kDefaultXuid;
  gamertag = profile ? profile->gamertag() : xam::UserProfile::kDefaultGamertag;
}

// Turns nest: GetStatus holds one while Connect, Probe and Ask take their own. The same thread
// must therefore be able to take it again, and each Turn that got it releases it once.
Turn::Turn() : is_given_(thread::Wait(State().turn.get(), false) != thread::WaitOutcome::kFailed) {}

Turn::~Turn() {
  if (is_given_) State().turn->Release();
}

bool Line::Connect() const {
  XLiveWebClientState& state = State();
  // Looked at before the turn is taken, so that nobody queues behind a slow request only to fail.
  if (state.is_away) return LeaveToWorker();
  const Turn turn;
  if (!turn) return false;
  if (state.is_away) return LeaveToWorker();  // it failed while this thread waited for its turn
  // A machine that has moved to another network has another public address too, and registers
  // again.
  const uint32_t address = LocalIPv4Address();
  if (std::exchange(state.local_address, address) != address) state.registered.reset();
  // A registered player costs no request here. When the client is switched off, Probe is called
  // all the same, because it clears the registration and notes the reason.
  return (state.registered == player_ && FLAGS(xlive_web_enabled)) || Probe();
}

// Sends even while the service counts as away, which is how its return is noticed. For that reason
// the requests below go straight to PerformHttpRequest: Ask would send nothing.
bool Line::Probe() const {
  XLiveWebClientState& state = State();
  const Turn turn;
  if (!turn) return false;
  if (!FLAGS(xlive_web_enabled)) {
    state.registered.reset();
    state.last.Store(0, "disabled");
    state.is_away = false;  // or nothing that stands there would be taken back
    return false;
  }
  // The address comes first, since Register sends it and a changed one drops the old registration.
  return AskPublicAddress() && (state.registered == player_ || Register());
}

// The next Connect or Probe registers anew.
void Line::ForgetRegistration() const {
  const Turn turn;
  if (turn) State().registered.reset();
}

// Unlike ForgetRegistration, this is limited, because a service that keeps answering "not found"
// would otherwise cause a registration each time. After a reset at 0 s, a doubt at 20 s does
// nothing, and one at 70 s resets again.
void Line::DoubtRegistration() const {
  XLiveWebClientState& state = State();
  const Turn turn;
  const Clock::time_point now = Clock::now();
  if (!turn || now - state.doubted_at < kDoubtPeriod) return;
  state.doubted_at = now;
  state.registered.reset();
}

bool Line::AskPublicAddress() const {
  const HttpResponse response = PerformHttpRequest("GET", "whoami", "", "");
  if (!response.succeeded()) return MarkUnavailable("whoami", response.status);
  const Json answer = ParseJson(response.body);
  // Something that answers without JSON is not the service, whatever its status.
  if (answer.is_discarded()) return MarkUnavailable("whoami parse", response.status);

  XLiveWebClientState& state = State();
  const std::string before = std::exchange(state.public_address, JsonTextField(answer, "address"));
  const std::optional<uint32_t> address = ParseDottedIpv4(state.public_address);
  // 0 stands for an unknown address. It is set before the check, so that a useless answer does not
  // leave the former address in use.
  state.known_public_address = address.value_or(0);
  if (!address) return MarkUnavailable("whoami address", response.status);
  if (state.public_address != before) state.registered.reset();
  ZUB_REQUEST_LOG(INFO, "XLive web /whoami -> {}", state.public_address);
  return true;
}

// Needs the `public_address` that AskPublicAddress has just stored.
bool Line::Register() const {
  XLiveWebClientState& state = State();
  const MacAddress mac = DerivedHardwareAddress(player_.xuid);
  const Json body = {{"gamertag", player_.gamertag},
                     {"hostAddress", state.public_address},
                     {"macAddress", FormatMacAddress(mac)},
                     {"machineId", IdText(kMachineIdBase + MacAddressValue(mac))},
                     {"settings", Json::object()},
                     {"xuid", IdText(player_.xuid)}};
  const HttpResponse response =
      PerformHttpRequest("POST", "players", TextOf(body), "application/json");
  if (!response.succeeded()) return MarkUnavailable("player registration", response.status);

  state.last.Store(response.status, "");
  state.registered = player_;
  // TellEverything takes this mark and announces the members of other machines' sessions again.
  state.is_newly_registered = true;
  state.looked_at = Clock::now();
  // Must come before the pruning below, which goes through Ask and would send nothing while this
  // is set.
  state.is_away = false;
  state.is_outage_logged = false;
  ZUB_REQUEST_LOG(INFO, "XLive web /players registered {} ({:016X})", player_.gamertag,
                  player_.xuid);
  {
    // SessionsToAdvertise reads these records under the same mutex and adds them to each session
    // that is hosted here.
    const std::lock_guard lock(state.notes.mutex);
    state.notes.user_data[kPropertyGamerName] =
        EncodeUnicodeUserData(kPropertyGamerName, player_.gamertag);
  }
  // Once for each title and player in a run. A later registration may happen in the middle of a
  // match, and pruning then would delete the session being played.
  if (FLAGS(xlive_web_delete_stale_on_startup) &&
      state.pruned_profiles.emplace(player_.title_id, player_.xuid).second) {
    DeleteStaleSessions(*this, FLAGS(xlive_web_delete_stale_for_public_ip), "stale session prune");
  }
  return true;
}

// Sorts the answers: success clears an earlier refusal, so that a new one is logged again. No
// answer, or one from a gateway, makes the service count as away. The response is returned in each
// case, since callers judge it differently: to TakeBack, "not found" means done.
HttpResponse Line::Ask(std::string_view label, const char* method, std::string_view path,
                       std::string_view body, std::string_view content_type) const {
  XLiveWebClientState& state = State();
  const Turn turn;
  if (!turn || state.is_away) return {};
  HttpResponse response = PerformHttpRequest(method, path, body, content_type);
  const std::string request = fmt::format("{} {}", method, path);
  if (response.succeeded()) {
    state.last.Store(response.status, "");
    state.refusals.erase(request);
  } else if (response.status == 0 || IsFromGateway(response.status)) {
    MarkUnavailable(label, response.status);
  } else if (response.status != kHttpNotFound || FLAGS(xlive_web_log_requests)) {
    // "Not found" is an answer and no refusal.
    WarnRequestFailure(label, request, response.status);
  }
  return response;
}

HttpResponse Line::Post(std::string_view label, std::string_view path, const Json& body) const {
  return Ask(label, "POST", path, TextOf(body));
}

std::string Line::TitlePath(std::string_view rest) const {
  return fmt::format("title/{:08X}/{}", player_.title_id, rest);
}

// `rest` brings its own slash. Title 0x1A, id 0xAB and "/join" give
// "title/0000001A/sessions/00000000000000AB/join".
std::string Line::SessionPath(uint64_t session_id, std::string_view rest) const {
  return TitlePath(fmt::format("sessions/{:016X}{}", session_id, rest));
}

// Here the id is in lower-case hex, unlike in SessionPath.
std::string Line::QosPath(uint64_t session_id) const {
  return TitlePath(fmt::format("sessions/{:016x}/qos", session_id));
}

// Register, TellHosting and DeleteStaleSessions must all get the same address for a player: the
// last deletes by it what the others have announced under it.
MacAddress DerivedHardwareAddress(uint64_t xuid) {
  return WithPortOffset(xuid ? EnetAddressOf(xuid) : kAnonymousHardwareAddress);
}

}  // namespace web

using namespace web;

XLiveWebClient& XLiveWebClient::Get() {
  static XLiveWebClient client;
  return client;
}

// May wait for the network, so LogStatus runs it on the worker.
XLiveWebStatus XLiveWebClient::GetStatus(bool force) {
  XLiveWebClientState& state = State();
  const Line line;
  XLiveWebStatus status{.enabled = FLAGS(xlive_web_enabled),
                        .title_id = line.player().title_id,
                        .xuid = line.player().xuid,
                        .gamertag = line.player().gamertag,
                        .api_address = ApiAddress(),
                        .reason = "not connected"};
  // Held to the end, because `public_address` is a plain string that other threads change during
  // their turns.
  const Turn turn;
  if (!turn) return status;
  // Without this, Connect would fail at once while the service counts as away. Now it has to ask.
  if (force) {
    state.registered.reset();
    state.is_away = false;
    state.is_outage_logged = false;
  }
  status.connected = line.Connect();
  status.registered = status.connected;
  const auto [http_status, error] = state.last.Load();
  status.http_status = http_status;
  status.public_address = state.public_address;
  if (status.connected) {
    status.reason = "registered";
  } else if (!error.empty()) {
    status.reason = error;
  }
  return status;
}

void XLiveWebClient::LogStatus(bool force) {
  RunInBackground([this, force] {
    const XLiveWebStatus status = GetStatus(force);
    if (status.connected) {
      ZUB_INFO(
          Sys,
          "XLive web status: connected api={} public={} gamertag='{}' xuid={:016X} title={:08X}",
          status.api_address, status.public_address, status.gamertag, status.xuid, status.title_id);
    } else {
      ZUB_WARN(
          Sys,
          "XLive web status: disconnected api={} reason='{}' http={} gamertag='{}' xuid={:016X} "
          "title={:08X}",
          status.api_address, status.reason, status.http_status, status.gamertag, status.xuid,
          status.title_id);
    }
  });
}

bool XLiveWebClient::RunInBackground(std::function<void()> job) {
  return State().worker.Post(std::move(job));
}

// Shutdown calls this before it cleans up, since Advertise on the worker changes the same
// `standing` sessions.
void XLiveWebClient::StopBackground() { State().worker.Stop(0); }

// 0 until the service has named a valid IPv4 address.
uint32_t XLiveWebClient::KnownPublicAddress() const { return State().known_public_address; }
bool XLiveWebClient::IsInSession() const { return State().advertised_session_id != 0; }
std::chrono::steady_clock::time_point XLiveWebClient::LeftSessionAt() const {
  return State().left_session_at;
}

}  // namespace zub::system
