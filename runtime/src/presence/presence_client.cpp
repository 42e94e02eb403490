/*
 * Collects what the game reports and shows it as Rich Presence through the Discord Social SDK. The
 * setters take the state's lock, merge their values into the facts and call PublishLocked, which
 * creates the SDK client when it is first needed, composes the activity and sends it unless the
 * same content went out a short while ago. A background thread runs the SDK's callbacks, where the
 * outcome of an update arrives. Shutdown drops the client but keeps the facts, and a later publish
 * makes a new client.
 */
#include "zub/presence/presence_client.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <thread>

#include "activity.h"
#include "sdk_loader.h"
#include "zub/core/background_thread.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/core/text.h"

ZUB_FLAG_BOOL(discord_presence_enabled, true, "Discord", "Enable Discord Social SDK Rich Presence");
ZUB_FLAG_UINT64(discord_presence_app_id, 0, "Discord", "Discord application ID for Rich Presence");
// No timer stands behind this: a refresh happens when a setter is called after the interval.
// Changed content does not wait for it.
ZUB_FLAG_UINT32(discord_presence_update_interval_ms, 15000, "Discord",
                "Minimum interval for identical Discord Rich Presence refreshes")
    .range(1000, 60000);
ZUB_FLAG_UINT32(discord_presence_default_max_players, 18, "Discord",
                "Fallback Discord Rich Presence lobby capacity before session metadata arrives")
    .range(1, 64);
ZUB_FLAG_STRING(discord_presence_large_image, "", "Discord",
                "Optional Discord Rich Presence large image asset key");
ZUB_FLAG_BOOL(discord_presence_log, false, "Discord",
              "Log Discord Rich Presence status and update callbacks");

namespace zub::system {
namespace {

using Clock = std::chrono::steady_clock;

constexpr auto kPumpInterval = std::chrono::milliseconds(100);
constexpr std::string_view kGameName = "Dravenholt";
constexpr int32_t kTypePlaying = 0;
constexpr int32_t kPlatformDesktop = 1;
// The SDK takes the display type by address, so these two must be objects with storage and not
// mere numbers.
constexpr int32_t kStatusShowsState = 1;
constexpr int32_t kStatusShowsDetails = 2;
constexpr int32_t kPartyIsPublic = 1;

// Points into the text without copying it, so the text must live for as long as the SDK reads the
// result.
Discord_String SdkText(std::string_view text) { return {text.data(), text.size()}; }

// The SDK calls it on the pump's thread.
void OnRichPresenceUpdated(Discord_ClientResult* result, void*) {
  // A result that arrives belongs to this function, which has to reach the drop at its end on each
  // path after this check.
  if (!result) return;
  const DiscordSdk& sdk = *GetDiscordSdk();
  const bool succeeded = sdk.ClientResult_Successful(result);
  if (!succeeded || FLAGS(discord_presence_log)) {
    // Starts out null, so that the checks below hold if the SDK has no text to give. The text is
    // the SDK's memory and goes back through its own Free, after it has been logged.
    Discord_String error{};
    sdk.ClientResult_Error(result, &error);
    ZUB_INFO(Sys, "Discord presence update {}", succeeded ? "succeeded" : "failed");
    if (!succeeded && error.size) {
      ZUB_WARN(Sys, "Discord presence update error: {}", std::string_view(error.ptr, error.size));
    }
    if (error.ptr) sdk.Free(const_cast<char*>(error.ptr));
  }
  sdk.ClientResult_Drop(result);
}

void RunPresenceCallbackPump(std::stop_token stop) {
  // The callbacks run at least once, even if the stop was requested before the thread got here.
  do {
    GetDiscordSdk()->RunCallbacks();
  } while (thread::SleepUnlessStopped(stop, kPumpInterval));
}

// The SDK's client, with the thread that runs its callbacks.
class SdkClient {
 public:
  // The client is used from the callers' threads while the pump runs callbacks on another, so free
  // threading is set before the client exists. The pump starts last, when the client is ready.
  SdkClient(const DiscordSdk& sdk, uint64_t application_id) : sdk_(sdk) {
    sdk_.SetFreeThreaded();
    sdk_.Client_Init(&client_);
    sdk_.Client_SetApplicationId(&client_, application_id);
    pump_ = thread::StartBackgroundThread("Presence", RunPresenceCallbackPump);
  }

  ~SdkClient() {
    // Assigning an empty jthread requests the stop and joins the old thread. After that no
    // callback runs beside this one, and the last RunCallbacks delivers what is still waiting on
    // the current thread, before the client goes.
    pump_ = {};
    sdk_.RunCallbacks();
    sdk_.Client_Drop(&client_);
    sdk_.ResetCallbacks();
  }

  // Builds a fresh activity for each update, so nothing of an earlier one, such as its party,
  // carries over. The two strings are named locals because the setters take their addresses.
  void Update(const PresenceActivity& content) {
    const Discord_String details = SdkText(content.details);
    const Discord_String state = SdkText(content.state);
    Discord_Activity activity;
    sdk_.Activity_Init(&activity);
    sdk_.Activity_SetApplicationId(&activity, &FLAGS(discord_presence_app_id));
    sdk_.Activity_SetName(&activity, SdkText(kGameName));
    sdk_.Activity_SetType(&activity, kTypePlaying);
    sdk_.Activity_SetSupportedPlatforms(&activity, kPlatformDesktop);
    // In the campaign the status reads "Playing Campaign", which is in the details; otherwise it
    // reads the state, which has the game type and player counts when there is a party.
    sdk_.Activity_SetStatusDisplayType(
        &activity, content.is_campaign ? &kStatusShowsDetails : &kStatusShowsState);
    sdk_.Activity_SetDetails(&activity, &details);
    sdk_.Activity_SetState(&activity, &state);
    // Without an image the hover text is left out too, as both belong to the assets.
    if (!content.large_image.empty()) AddAssets(activity, content);
    if (content.party_max) AddParty(activity, content);
    sdk_.Client_UpdateRichPresence(&client_, &activity, OnRichPresenceUpdated, nullptr, nullptr);
    sdk_.Activity_Drop(&activity);
  }

 private:
  void AddAssets(Discord_Activity& activity, const PresenceActivity& content) {
    const Discord_String image = SdkText(content.large_image);
    const Discord_String text = SdkText(kGameName);
    Discord_ActivityAssets assets;
    sdk_.ActivityAssets_Init(&assets);
    sdk_.ActivityAssets_SetLargeImage(&assets, &image);
    sdk_.ActivityAssets_SetLargeText(&assets, &text);
    sdk_.Activity_SetAssets(&activity, &assets);
    sdk_.ActivityAssets_Drop(&assets);
  }

  void AddParty(Discord_Activity& activity, const PresenceActivity& content) {
    // Like the assets, the party is dropped here once the activity has been given it.
    Discord_ActivityParty party;
    sdk_.ActivityParty_Init(&party);
    sdk_.ActivityParty_SetId(&party, SdkText(content.party_id));
    sdk_.ActivityParty_SetCurrentSize(&party, static_cast<int32_t>(content.party_size));
    sdk_.ActivityParty_SetMaxSize(&party, static_cast<int32_t>(content.party_max));
    sdk_.ActivityParty_SetPrivacy(&party, kPartyIsPublic);
    sdk_.Activity_SetParty(&activity, &party);
    sdk_.ActivityParty_Drop(&party);
  }

  const DiscordSdk& sdk_;
  Discord_Client client_;
  std::jthread pump_;
};

// What the game has told. The pump's thread never takes this lock.
struct PresenceState {
  std::mutex mutex;
  PresenceMapNames map_names;
  PresenceFacts facts;
  std::optional<SdkClient> client;
  // What was sent last, and when. Both change together after an update, and PublishLocked compares
  // against them.
  std::string last_content_key;
  Clock::time_point last_publish_time;
};

PresenceState& State() {
  static PresenceState state;
  return state;
}

// Runs before each publish until there is a client, so an application ID that is set later still
// takes effect. The missing ID is warned about once, not at each attempt.
bool EnsureInitializedLocked(PresenceState& state) {
  if (state.client) return true;
  const uint64_t application_id = FLAGS(discord_presence_app_id);
  if (!application_id) {
    static Once once;
    if (once.Take()) ZUB_WARN(Sys, "Discord presence disabled: discord_presence_app_id is 0");
    return false;
  }
  const DiscordSdk* const sdk = GetDiscordSdk();
  if (!sdk) return false;
  state.client.emplace(*sdk, application_id);
  ZUB_INFO(Sys, "Discord presence initialized for app {}", application_id);
  return true;
}

// The caller holds the lock and has already stored its facts, so what is reported while presence
// is disabled shows up in a later publish.
void PublishLocked(PresenceState& state, bool force) {
  if (!FLAGS(discord_presence_enabled) || !EnsureInitializedLocked(state)) return;
  const PresenceActivity activity =
      ComposeActivity(state.facts, state.map_names, FLAGS(discord_presence_default_max_players),
                      cvar::GetFlagString("discord_presence_large_image"));
  const Clock::time_point now = Clock::now();
  const std::chrono::milliseconds interval(FLAGS(discord_presence_update_interval_ms));
  // With an interval of 15,000 ms, the same content 5 seconds after the last update is skipped,
  // while a new player count goes out at once. `force` passes over both tests.
  if (!force && activity.content_key == state.last_content_key &&
      now - state.last_publish_time < interval) {
    return;
  }
  state.client->Update(activity);
  state.last_publish_time = now;
  state.last_content_key = activity.content_key;
  if (FLAGS(discord_presence_log)) {
    ZUB_INFO(Sys, "Discord presence published: details='{}' state='{}'", activity.details,
             activity.state);
  }
}

// Blank text leaves the earlier fact in place, so a session reported without a map keeps the one
// from SetActiveMap.
void TakeText(std::string& fact, std::string_view text) {
  if (const std::string_view trimmed = TrimWhitespace(text); !trimmed.empty()) fact = trimmed;
}

}  // namespace

DiscordPresenceClient& DiscordPresenceClient::Get() {
  State();  // made before the client, so that it outlives it
  static DiscordPresenceClient client;
  return client;
}

void DiscordPresenceClient::SetMapNames(const PresenceMapNames& names) {
  const std::lock_guard lock(State().mutex);
  State().map_names = names;
}

void DiscordPresenceClient::ResetToMenus() {
  const std::lock_guard lock(State().mutex);
  // Forgets the session, map, game type and counts together. The map names are kept outside the
  // facts and survive.
  State().facts = {};
  PublishLocked(State(), true);
}

void DiscordPresenceClient::SetActiveMap(std::string_view map) {
  // A blank name must not switch the presence to gameplay, so this returns before anything is
  // changed.
  if (TrimWhitespace(map).empty()) return;
  const std::lock_guard lock(State().mutex);
  State().facts.in_gameplay = true;
  TakeText(State().facts.active_map, map);
  PublishLocked(State(), false);
}

void DiscordPresenceClient::SetSessionInfo(uint64_t session_id, std::string_view map,
                                           std::string_view game_type, int32_t current_players,
                                           int32_t max_players) {
  const std::lock_guard lock(State().mutex);
  PresenceFacts& facts = State().facts;
  facts.in_gameplay = true;
  // Taken as it is, even 0, unlike the texts and counts below, which keep their earlier value when
  // nothing useful is reported.
  facts.session_id = session_id;
  TakeText(facts.active_map, map);
  TakeText(facts.game_type, game_type);
  if (current_players > 0) facts.current_players = current_players;
  if (max_players > 0) facts.max_players = max_players;
  PublishLocked(State(), false);
}

void DiscordPresenceClient::Shutdown() {
  const std::lock_guard lock(State().mutex);
  if (!State().client) return;
  // This joins the pump's thread while the lock is held. A callback that took the same lock would
  // deadlock here.
  State().client.reset();
  // With the key gone, the first publish after a restart is not mistaken for a repetition within
  // the interval.
  State().last_content_key.clear();
  ZUB_INFO(Sys, "Discord presence shut down");
}

}  // namespace zub::system
