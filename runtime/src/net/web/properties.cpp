// What is posted with a session: the local player's user data, and the session's own records of
// its map, its name and its players.

#include "client.h"
#include "json.h"
#include "settings.h"
#include "user_data.h"
#include "zub/core/text.h"
#include "zub/presence/presence_client.h"

namespace zub::system {
namespace web {
namespace {

// True when that changes it.
bool SetMetadataRecord(UserData& metadata, uint32_t id, std::string record) {
  // An id that is missing gets an empty record here, so its first real record counts as a change.
  std::string& stored = metadata[id];
  if (stored == record) return false;
  stored = std::move(record);
  return true;
}

// Empty texts and zeros leave a record as it is.
bool SetTextRecord(UserData& metadata, uint32_t id, std::string_view text) {
  return !text.empty() && SetMetadataRecord(metadata, id, EncodeUnicodeUserData(id, text));
}

// A zero is taken for "not told": a count that was 5 stays 5 when the next advert says 0.
bool SetCountRecord(UserData& metadata, uint32_t id, uint32_t count) {
  return count &&
         SetMetadataRecord(metadata, id, EncodeWordUserData(id, UserDataType::kInt32, count));
}

// What a guest thread has noted is posted by the worker: no frame waits for the service.
void PostChanges(KernelState* kernel_state) {
  // Queues at most one job for all changes noted so far. The mutex is held until are_waiting has
  // its value; otherwise a quick job could clear the flag before this thread sets it, and no
  // further job would ever be queued. If RunInBackground answers false, the changes stay and the
  // next note tries again.
  TitleNotes& notes = State().notes;
  const std::lock_guard lock(notes.mutex);
  if (notes.changed_sessions.empty() || notes.are_waiting) return;
  notes.are_waiting = XLiveWebClient::Get().RunInBackground([kernel_state, &notes] {
    std::unique_lock lock(notes.mutex);
    // Cleared before the requests begin, so that a note arriving meanwhile queues a job of its
    // own.
    notes.are_waiting = false;
    // Takes the whole batch and then lets go of the mutex, which PostSessionPropertiesLocked locks
    // itself. The order is turn first, mutex second: nobody may wait for a turn while holding the
    // mutex.
    auto changed = std::exchange(notes.changed_sessions, {});
    lock.unlock();
    const Caller caller(kernel_state);
    for (const auto& [session_id, label] : changed) {
      const LineTurn turn;
      if (turn && EnsureReadyLocked(caller) &&
          PostSessionPropertiesLocked(caller, session_id, label)) {
        continue;
      }
      // The whole batch goes back, including sessions already posted in this round. An entry that
      // a newer note has made for the same session keeps its newer label.
      lock.lock();
      notes.changed_sessions.merge(changed);  // the next note brings them along
      return;
    }
  });
}

// User data belongs to the player and not to a session, so every created session is marked.
// Without one the record is only stored, and goes out with the first post for a session created
// later. An unchanged value is marked as well.
void SetUserData(KernelState* kernel_state, uint32_t id, std::string record, const char* label) {
  TitleNotes& notes = State().notes;
  std::unique_lock lock(notes.mutex);
  notes.user_data[id] = std::move(record);
  for (const uint64_t session_id : notes.created_sessions) {
    notes.changed_sessions[session_id] = label;
  }
  // PostChanges locks the same mutex, so it has to be free by then.
  lock.unlock();
  PostChanges(kernel_state);
}

// A map's loading screen is a zone of its own.
bool IsMultiplayerMap(std::string_view zone_name) {
  return zone_name.starts_with("mp_qx_") && !zone_name.ends_with("_load");
}

// Titles advertise a placeholder while they load.
std::string ResolveAdvertisedMap(std::string_view map, const std::string& loaded_map) {
  // With "mp_qx_a" loaded, an advert of "mp_unknown" or of nothing yields "mp_qx_a", while any
  // other name is kept. If no map is loaded either, the result is empty, and SetTextRecord then
  // leaves the stored map alone.
  if (!map.empty() && !map.starts_with("mp_unknown")) return std::string(map);
  if (!loaded_map.empty()) {
    ZUB_REQUEST_LOG(INFO, "XLive web replacing advertised map '{}' with active map '{}'",
                    map.empty() ? "<empty>" : map, loaded_map);
  }
  return loaded_map;
}

}  // namespace

void ClearGameplayPresence(std::string_view reason, bool was_in_session) {
  TitleNotes& notes = State().notes;
  std::unique_lock lock(notes.mutex);
  // The exchange has to stand on the left: with was_in_session first, the || would skip it and the
  // old map would stay noted.
  const bool was_playing = !std::exchange(notes.loaded_map, "").empty() || was_in_session;
  lock.unlock();
  if (was_playing || FLAGS(xlive_web_log_requests)) {
    ZUB_INFO(Sys, "XLive web cleared QX4 Rich Presence gameplay state ({})", reason);
  }
  // Runs even if nothing was being played; only the log line depends on that.
  DiscordPresenceClient::Get().ResetToMenus();
}

void NoteCreatedSession(uint64_t session_id) {
  TitleNotes& notes = State().notes;
  const std::lock_guard lock(notes.mutex);
  notes.created_sessions.insert(session_id);
  // Brings in a map that was loaded before the session existed, since NoteLoadedMap reaches only
  // the sessions created by then. Nothing is marked as changed here.
  SetTextRecord(notes.session_metadata[session_id], kPropertyMap, notes.loaded_map);
}

void LeaveGameplay(uint64_t session_id, std::string_view reason) {
  // Only the call that still finds its own id puts the 0 there, so a leave followed by a delete
  // clears the presence once. An id of 0 is refused, as it would match the state without a
  // session.
  if (!session_id || !State().advertised_session_id.compare_exchange_strong(session_id, 0)) return;
  ClearGameplayPresence(reason, true);
}

// Sends the full set each time, user data and the session's own records, not just what changed.
// The records are copied under the mutex and posted without it, so title threads can go on noting
// during the request.
bool PostSessionPropertiesLocked(const Caller& caller, uint64_t session_id,
                                 std::string_view label) {
  Json records = Json::array();
  {
    TitleNotes& notes = State().notes;
    const std::lock_guard lock(notes.mutex);
    // True means that nothing is left to do, so PostChanges moves on to the next session.
    if (!notes.created_sessions.contains(session_id)) return true;
    for (const auto& [id, record] : notes.user_data) records.push_back(record);
    for (const auto& [id, record] : notes.session_metadata[session_id]) records.push_back(record);
  }
  if (records.empty()) return true;

  const HttpResponse response =
      PostJsonLocked(caller.SessionPath(session_id, "/properties"), {{"properties", records}});
  if (!response.succeeded()) {
    WarnRequestFailureLocked(label, response.status);
    // An answer such as 500 is warned about and counts as done, so one refused session does not
    // hold up the others. Status 0, which no HTTP answer carries, gives false, and PostChanges
    // keeps the batch for later.
    return response.status != 0;
  }
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} session propert(y/ies) for {:016X}", records.size(),
                  session_id);
  return true;
}

}  // namespace web

using namespace web;

void XLiveWebClient::SetUserContext(KernelState* kernel_state, uint32_t context_id,
                                    uint32_t value) {
  if (!context_id) return;
  SetUserData(kernel_state, context_id,
              EncodeWordUserData(context_id, UserDataType::kContext, value), "user context update");
}

void XLiveWebClient::SetUserProperty(KernelState* kernel_state, uint32_t property_id,
                                     const uint8_t* value, uint32_t size) {
  // A null value is accepted only together with a size of 0.
  if (!property_id || (!value && size)) return;
  // The type sits in the top four bits of the id: 0x20000001 >> 28 gives 2.
  const auto type = static_cast<UserDataType>(property_id >> 28);
  SetUserData(kernel_state, property_id, EncodeUserDataRecord(property_id, type, value, size),
              "user property update");
}

void XLiveWebClient::NoteLoadedMap(KernelState* kernel_state, std::string_view zone_name) {
  const std::string_view map = TrimWhitespace(zone_name);
  // Menus and loading screens end here, so the map noted before them stays.
  if (!IsMultiplayerMap(map)) return;

  TitleNotes& notes = State().notes;
  std::unique_lock lock(notes.mutex);
  if (notes.loaded_map != map) ZUB_INFO(Sys, "XLive web noted active QX4 map '{}'", map);
  notes.loaded_map = map;
  for (const uint64_t session_id : notes.created_sessions) {
    // A session is queued only if its record differs, so loading the same map again posts nothing.
    if (SetTextRecord(notes.session_metadata[session_id], kPropertyMap, map)) {
      notes.changed_sessions[session_id] = "loaded map metadata";
    }
  }
  lock.unlock();
  DiscordPresenceClient::Get().SetActiveMap(map);
  PostChanges(kernel_state);
}

// The match may go on with another map: the player stays in the session.
void XLiveWebClient::NoteMapShutdown(KernelState*) { ClearGameplayPresence("map shutdown", false); }

void XLiveWebClient::UpdateAdvertisedSessionInfo(KernelState* kernel_state,
                                                 const SessionAdvert& advert) {
  const uint64_t id = advert.session_id;
  if (!id) return;
  const std::string_view host_name = TrimWhitespace(advert.host_name);
  const std::string_view game_type = TrimWhitespace(advert.game_type);

  TitleNotes& notes = State().notes;
  std::unique_lock lock(notes.mutex);
  const std::string map = ResolveAdvertisedMap(TrimWhitespace(advert.map), notes.loaded_map);
  UserData& metadata = notes.session_metadata[id];
  // The |= makes every setter run. Chained with ||, the first change would keep the later records
  // from being stored.
  bool changed = SetTextRecord(metadata, kPropertyMap, map);
  changed |= SetTextRecord(metadata, kPropertyHostName, host_name);
  changed |= SetTextRecord(metadata, kPropertyGamerName, host_name);
  changed |= SetTextRecord(metadata, kPropertyGameType, game_type);
  changed |= SetCountRecord(metadata, kPropertyClients, advert.clients);
  changed |= SetCountRecord(metadata, kPropertyMaxClients, advert.max_clients);
  // Records of a session that was not created here are kept but not queued; they are there if
  // NoteCreatedSession names it later.
  if (changed && notes.created_sessions.contains(id)) {
    notes.changed_sessions[id] = "System Link advert metadata";
  }
  lock.unlock();
  if (id == State().advertised_session_id) {
    DiscordPresenceClient::Get().SetSessionInfo(id, map, game_type, advert.clients,
                                                advert.max_clients);
  }
  PostChanges(kernel_state);
}

}  // namespace zub::system
