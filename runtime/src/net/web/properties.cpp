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
  std::string& stored = metadata[id];
  if (stored == record) return false;
  stored = std::move(record);
  return true;
}

// Empty texts and zeros leave a record as it is.
bool SetTextRecord(UserData& metadata, uint32_t id, std::string_view text) {
  return !text.empty() && SetMetadataRecord(metadata, id, EncodeUnicodeUserData(id, text));
}

bool SetCountRecord(UserData& metadata, uint32_t id, uint32_t count) {
  return count &&
         SetMetadataRecord(metadata, id, EncodeWordUserData(id, UserDataType::kInt32, count));
}

void SetUserData(KernelState* kernel_state, uint32_t id, std::string record,
                 std::string_view label) {
  const Caller caller(kernel_state);
  const ClientLock lock;
  if (!lock) return;
  State().user_data[id] = std::move(record);
  if (!EnsureReadyLocked(caller)) return;
  for (const uint64_t session_id : State().created_sessions) {
    PostSessionPropertiesLocked(caller, session_id, label);
  }
}

// A map's loading screen is a zone of its own.
bool IsMultiplayerMap(std::string_view zone_name) {
  return zone_name.starts_with("mp_qx_") && !zone_name.ends_with("_load");
}

std::string_view ResolveAdvertisedMapLocked(std::string_view map) {
  if (!map.empty() && !map.starts_with("mp_unknown")) return map;
  const std::string& loaded_map = State().loaded_map;
  if (!loaded_map.empty()) {
    ZUB_REQUEST_LOG(INFO, "XLive web replacing advertised map '{}' with active map '{}'",
                    map.empty() ? "<empty>" : map, loaded_map);
  }
  return loaded_map;
}

}  // namespace

bool SetSessionMapPropertyLocked(uint64_t session_id, std::string_view map) {
  return session_id && SetTextRecord(State().session_metadata[session_id], kPropertyMap, map);
}

void PostSessionPropertiesLocked(const Caller& caller, uint64_t session_id,
                                 std::string_view label) {
  XLiveWebClientState& state = State();
  if (!session_id || state.deleted_sessions.contains(session_id)) return;
  Json records = Json::array();
  for (const auto& [id, record] : state.user_data) records.push_back(record);
  for (const auto& [id, record] : state.session_metadata[session_id]) records.push_back(record);
  if (records.empty()) return;

  const HttpResponse response =
      PostJsonLocked(caller.SessionPath(session_id, "/properties"), {{"properties", records}});
  if (!response.succeeded()) {
    WarnRequestFailureLocked(label, response.status);
    return;
  }
  RecordSuccessLocked(response.status);
  ZUB_REQUEST_LOG(INFO, "XLive web posted {} session propert(y/ies) for {:016X}", records.size(),
                  session_id);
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
  if (!property_id || (!value && size)) return;
  const auto type = static_cast<UserDataType>(property_id >> 28);
  SetUserData(kernel_state, property_id, EncodeUserDataRecord(property_id, type, value, size),
              "user property update");
}

void XLiveWebClient::NoteLoadedMap(KernelState* kernel_state, std::string_view zone_name) {
  const std::string_view map = TrimWhitespace(zone_name);
  if (!IsMultiplayerMap(map)) return;
  const Caller caller(kernel_state);
  const ClientLock lock;
  if (!lock) return;

  XLiveWebClientState& state = State();
  if (state.loaded_map != map) ZUB_INFO(Sys, "XLive web noted active QX4 map '{}'", map);
  state.loaded_map = map;
  DiscordPresenceClient::Get().SetActiveMap(map);
  std::vector<uint64_t> changed;
  for (const uint64_t session_id : state.created_sessions) {
    if (SetSessionMapPropertyLocked(session_id, map)) changed.push_back(session_id);
  }
  if (!kernel_state || changed.empty() || !EnsureReadyLocked(caller)) return;
  for (const uint64_t session_id : changed) {
    PostSessionPropertiesLocked(caller, session_id, "loaded map metadata");
  }
}

void XLiveWebClient::NoteMapShutdown(KernelState*) {
  const ClientLock lock;
  if (lock) ClearGameplayPresenceLocked("map shutdown");
}

void XLiveWebClient::UpdateAdvertisedSessionInfo(KernelState* kernel_state,
                                                 const SessionAdvert& advert) {
  const uint64_t id = advert.session_id;
  if (!id) return;
  const Caller caller(kernel_state);
  const ClientLock lock;
  if (!lock) return;

  const std::string_view map = ResolveAdvertisedMapLocked(TrimWhitespace(advert.map));
  const std::string_view host_name = TrimWhitespace(advert.host_name);
  const std::string_view game_type = TrimWhitespace(advert.game_type);
  UserData& metadata = State().session_metadata[id];
  bool changed = SetSessionMapPropertyLocked(id, map);
  changed |= SetTextRecord(metadata, kPropertyHostName, host_name);
  changed |= SetTextRecord(metadata, kPropertyGamerName, host_name);
  changed |= SetTextRecord(metadata, kPropertyGameType, game_type);
  changed |= SetCountRecord(metadata, kPropertyClients, advert.clients);
  changed |= SetCountRecord(metadata, kPropertyMaxClients, advert.max_clients);
  if (id == State().advertised_session_id) {
    DiscordPresenceClient::Get().SetSessionInfo(id, map, game_type, advert.clients,
                                                advert.max_clients);
  }
  if (changed && State().created_sessions.contains(id) && EnsureReadyLocked(caller)) {
    PostSessionPropertiesLocked(caller, id, "System Link advert metadata");
  }
}

}  // namespace zub::system
