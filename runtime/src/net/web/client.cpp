#include "client.h"

#include <algorithm>

#include "json.h"
#include "platform/guest_code.h"
#include "settings.h"
#include "user_data.h"
#include "zub/core/text.h"
#include "zub/system/kernel_state.h"
#include "zub/system/user_profile.h"

namespace zub::system {
namespace web {
namespace {

constexpr auto kRetryWait = std::chrono::seconds(5);
constexpr uint32_t kShortestTimeoutMillis = 100;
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

std::string WithStatus(std::string_view text, uint32_t status) {
  return status ? fmt::format("{} (HTTP {})", text, status) : std::string(text);
}

void RecordFailureLocked(std::string_view label, uint32_t status) {
  State().last_http_status = status;
  State().last_error = WithStatus(fmt::format("{} failed", label), status);
}

// A request that its own thread gave up says nothing about the service, which the end of the
// program is still going to need.
bool WasGivenUp(uint32_t status) { return status == 0 && platform::IsEnding(); }

bool AskPublicAddressLocked() {
  const HttpResponse response = PerformHttpRequestLocked("GET", "whoami");
  if (!response.succeeded()) return MarkUnavailableLocked("whoami", response.status);
  const Json answer = ParseJson(response.body);
  if (answer.is_discarded()) return MarkUnavailableLocked("whoami parse", response.status);

  XLiveWebClientState& state = State();
  state.public_address = JsonTextField(answer, "address");
  const std::optional<uint32_t> address = ParseDottedIpv4(state.public_address);
  state.known_public_address = address.value_or(0);
  if (!address) return MarkUnavailableLocked("whoami address", response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web /whoami -> {}", state.public_address);
  return true;
}

bool RegisterPlayerLocked(const Caller& caller) {
  XLiveWebClientState& state = State();
  const MacAddress mac = DerivedHardwareAddress(caller.xuid);
  const HttpResponse response =
      PostJsonLocked("players", {{"gamertag", caller.gamertag},
                                 {"hostAddress", state.public_address},
                                 {"macAddress", FormatMacAddress(mac)},
                                 {"machineId", IdText(kMachineIdBase + MacAddressValue(mac))},
                                 {"settings", Json::object()},
                                 {"xuid", IdText(caller.xuid)}});
  if (!response.succeeded()) return MarkUnavailableLocked("player registration", response.status);

  state.ready = true;
  state.ready_title_id = caller.title_id;
  state.ready_xuid = caller.xuid;
  {
    const std::lock_guard lock(state.notes.mutex);
    state.notes.user_data[kPropertyGamerName] =
        EncodeUnicodeUserData(kPropertyGamerName, caller.gamertag);
  }
  RecordSuccessLocked(response.status);
  state.unavailable_logged = false;
  state.retry_after = Clock::time_point::min();
  ZUB_REQUEST_LOG(INFO, "XLive web /players registered {} ({:016X})", caller.gamertag, caller.xuid);
  return true;
}

}  // namespace

XLiveWebClientState& State() {
  static XLiveWebClientState state;
  return state;
}

Caller::Caller(KernelState* kernel_state) {
  const xam::UserProfile* const profile = kernel_state ? kernel_state->user_profile() : nullptr;
  title_id = kernel_state ? kernel_state->GetTitleId() : 0;
  xuid = profile ? profile->xuid() : xam::UserProfile::kDefaultXuid;
  gamertag = profile ? profile->gamertag() : xam::UserProfile::kDefaultGamertag;
}

std::string Caller::TitlePath(std::string_view rest) const {
  return fmt::format("title/{:08X}/{}", title_id, rest);
}

std::string Caller::SessionPath(uint64_t session_id, std::string_view rest) const {
  return TitlePath(fmt::format("sessions/{:016X}{}", session_id, rest));
}

LineTurn::LineTurn()
    : is_held_(thread::Wait(State().line.get(), false) != thread::WaitOutcome::kFailed) {}

LineTurn::~LineTurn() {
  if (is_held_) State().line->Release();
}

bool EnsureReadyLocked(const Caller& caller, bool force) {
  XLiveWebClientState& state = State();
  if (!FLAGS(xlive_web_enabled)) {
    state.ready = false;
    state.last_http_status = 0;
    state.last_error = "disabled";
    return false;
  }
  if (force) {
    state.ready = false;
    state.unavailable_logged = false;
    state.retry_after = Clock::time_point::min();
  }
  if (!state.ready && Clock::now() < state.retry_after) {
    state.last_error = "waiting before retry";
    return false;
  }
  if (state.ready && state.ready_title_id == caller.title_id && state.ready_xuid == caller.xuid) {
    return true;
  }

  if (!AskPublicAddressLocked() || !RegisterPlayerLocked(caller)) return false;
  if (FLAGS(xlive_web_delete_stale_on_startup) &&
      state.pruned_profiles.emplace(caller.title_id, caller.xuid).second) {
    DeleteStaleSessionsLocked(caller, FLAGS(xlive_web_delete_stale_for_public_ip),
                              "stale session prune");
  }
  return true;
}

HttpResponse PerformHttpRequestLocked(const char* method, std::string_view path,
                                      std::string_view body, std::string_view content_type) {
  using std::chrono::milliseconds;
  // Once for the connection, and once for the answer.
  const milliseconds timeout =
      2 * milliseconds(std::max(FLAGS(xlive_web_timeout_ms), kShortestTimeoutMillis));
  const auto left = std::chrono::floor<milliseconds>(State().deadline - Clock::now());
  platform::HttpRequest request{.method = method,
                                .url = BuildServiceUrl(path),
                                .body = body,
                                .timeout = std::min(timeout, left)};
  if (!body.empty()) request.headers.push_back(fmt::format("Content-Type: {}", content_type));
  request.headers.push_back("Accept: application/json");
  return State().http.Send(request);
}

void RecordSuccessLocked(uint32_t status) {
  State().last_http_status = status;
  State().last_error.clear();
}

bool MarkUnavailableLocked(std::string_view label, uint32_t status) {
  if (WasGivenUp(status)) return false;
  RecordFailureLocked(label, status);
  XLiveWebClientState& state = State();
  state.ready = false;
  state.retry_after = Clock::now() + kRetryWait;
  if (!std::exchange(state.unavailable_logged, true)) {
    ZUB_WARN(Sys, "XLive web client unavailable during {}", WithStatus(label, status));
  }
  return false;
}

bool WarnRequestFailureLocked(std::string_view label, uint32_t status) {
  if (WasGivenUp(status)) return false;
  RecordFailureLocked(label, status);
  ZUB_WARN(Sys, "XLive web {}", State().last_error);
  return false;
}

MacAddress DerivedHardwareAddress(uint64_t xuid) {
  return WithPortOffset(xuid ? EnetAddressOf(xuid) : kAnonymousHardwareAddress);
}

}  // namespace web

using namespace web;

XLiveWebClient& XLiveWebClient::Get() {
  static XLiveWebClient client;
  return client;
}

XLiveWebStatus XLiveWebClient::GetStatus(KernelState* kernel_state, bool force) {
  const Caller caller(kernel_state);
  XLiveWebStatus status{.enabled = FLAGS(xlive_web_enabled),
                        .title_id = caller.title_id,
                        .xuid = caller.xuid,
                        .gamertag = caller.gamertag,
                        .api_address = ApiAddress(),
                        .reason = "not connected"};
  const LineTurn turn;
  if (!turn) return status;
  const XLiveWebClientState& state = State();
  status.connected = EnsureReadyLocked(caller, force);
  status.registered = status.connected && state.ready;
  status.http_status = state.last_http_status;
  status.public_address = state.public_address;
  if (status.connected) {
    status.reason = "registered";
  } else if (!state.last_error.empty()) {
    status.reason = state.last_error;
  }
  return status;
}

void XLiveWebClient::LogStatus(KernelState* kernel_state, bool force) {
  const XLiveWebStatus status = GetStatus(kernel_state, force);
  if (status.connected) {
    ZUB_INFO(
        Sys, "XLive web status: connected api={} public={} gamertag='{}' xuid={:016X} title={:08X}",
        status.api_address, status.public_address, status.gamertag, status.xuid, status.title_id);
  } else {
    ZUB_WARN(Sys,
             "XLive web status: disconnected api={} reason='{}' http={} gamertag='{}' xuid={:016X} "
             "title={:08X}",
             status.api_address, status.reason, status.http_status, status.gamertag, status.xuid,
             status.title_id);
  }
}

bool XLiveWebClient::RunInBackground(std::function<void()> job) {
  return State().worker.Post(std::move(job));
}

void XLiveWebClient::StopBackground() { State().worker.Stop(0); }

uint32_t XLiveWebClient::KnownPublicAddress() const { return State().known_public_address; }
bool XLiveWebClient::IsInSession() const { return State().advertised_session_id != 0; }

}  // namespace zub::system
