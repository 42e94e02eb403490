// What the title says of its sessions and its player. None of it waits: the title's threads leave
// notes, and the client's own thread tells the service.

#include <algorithm>

#include "client.h"
#include "settings.h"
#include "user_data.h"
#include "zub/core/text.h"
#include "zub/image/executable_format.h"
#include "zub/net/session.h"
#include "zub/presence/presence_client.h"
#include "zub/system/kernel_state.h"
#include "zub/title/names.h"

namespace zub::system {

using namespace web;

namespace {

// Starts with the built-in short name and improves on it step by step. Without a running
// executable only that name is set, and the media id and version keep their initial values.
void DescribeTitle(Hosting& hosting) {
  namespace executable = runtime::executable;
  hosting.title = title::kShortName;
  KernelState* const kernel_state = KernelState::Shared();
  const object_ref<UserModule> module = kernel_state ? kernel_state->ExecutableModule() : nullptr;
  if (!module) return;
  // An empty name in the title's own data leaves the short name in place.
  if (std::string name = kernel_state->OpenTitleXdbf().TitleName(); !name.empty()) {
    hosting.title = name;
  }
  if (const auto* const information = module->FindHeaderField<executable::ExecutionInformation>(
          executable::kExecutionInformation)) {
    hosting.media_id = information->media_id;
    hosting.version = information->version;
  }
}

// Shared by CreateSession and ModifySession, so that both describe a session by the same fields.
void DescribeSlots(const XSession& session, Hosting& hosting) {
  hosting.flags = session.flags();
  hosting.public_slots = session.max_public_slots();
  hosting.private_slots = session.max_private_slots();
}

void ShowInPresence(const XSession& session, int32_t players) {
  DiscordPresenceClient::Get().SetSessionInfo(
      session.GetSessionId(), "", "", players,
      AtLeastOnePlayer(session.max_public_slots(), session.max_private_slots()));
}

// `change` answers whether there is news for the service.
template <class Change>
void Note(Change change) {
  // Every change to the notes from a title thread goes through here or takes this mutex itself.
  // `change` runs at once on the calling thread and under the lock, so it may capture by
  // reference, but it must not call anything that locks the notes again, such as IsAdvertised or
  // ClearGameplayPresence.
  TitleNotes& notes = State().notes;
  {
    const std::lock_guard lock(notes.mutex);
    // Leaves the whole function, so the worker sleeps on when there is no news.
    if (!change(notes)) return;
  }
  // Woken after the lock is released, so that the worker does not run straight into a held mutex.
  State().worker.Wake();
}

// Empty texts and zeros leave a record as it is.
void SetTextRecord(UserData& records, uint32_t id, std::string_view text) {
  // Does not report whether the record changed; a caller that needs to know compares the records
  // before and after.
  if (!text.empty()) records[id] = EncodeUnicodeUserData(id, text);
}

void SetCountRecord(UserData& records, uint32_t id, uint32_t count) {
  if (count) records[id] = EncodeWordUserData(id, UserDataType::kInt32, count);
}

bool IsMultiplayerMap(std::string_view zone_name) {
  return zone_name.starts_with(title::kMultiplayerMapPrefix) &&
         !zone_name.ends_with(title::kLoadingSuffix);
}

std::string ResolveAdvertisedMap(std::string_view map, const std::string& loaded_map) {
  // The title's own name wins unless it is empty or the placeholder. If no map is loaded either,
  // the result is empty, and SetTextRecord keeps the stored map.
  if (!map.empty() && !map.starts_with(title::kUnknownMap)) return std::string(map);
  if (!loaded_map.empty()) {
    ZUB_REQUEST_LOG(INFO, "XLive web replacing advertised map '{}' with active map '{}'",
                    map.empty() ? "<empty>" : map, loaded_map);
  }
  return loaded_map;
}

// An entry alone is not enough: JoinSession, PreJoinSession and PostQos make entries too, but only
// CreateSession sets hosting.
bool IsAdvertised(uint64_t session_id) {
  TitleNotes& notes = State().notes;
  const std::lock_guard lock(notes.mutex);
  const auto session = notes.sessions.find(session_id);
  return session != notes.sessions.end() && session->second.hosting;
}

// The local player leaves a session. If it was the advertised one, that ends the gameplay.
void LeaveGameplay(uint64_t session_id, std::string_view reason) {
  // The exchange succeeds for just one caller, so a leave followed by an end clears the presence
  // and sets the time once. An id of 0 would match the state without a session and is refused.
  if (!session_id || !State().advertised_session_id.compare_exchange_strong(session_id, 0)) return;
  State().left_session_at = Clock::now();
  ClearGameplayPresence(reason, true);
}

}  // namespace

// Takes the notes' mutex, so it must be called outside of Note; LeaveGameplay therefore runs ahead
// of the changes that go with it.
void web::ClearGameplayPresence(std::string_view reason, bool was_in_session) {
  TitleNotes& notes = State().notes;
  std::unique_lock lock(notes.mutex);
  // The exchange stands first so that it always runs: the map is forgotten even if was_in_session
  // already settles the answer.
  const bool was_playing = !std::exchange(notes.loaded_map, "").empty() || was_in_session;
  lock.unlock();
  if (was_playing || FLAGS(xlive_web_log_requests)) {
    ZUB_INFO(Sys, "XLive web cleared QX4 Rich Presence gameplay state ({})", reason);
  }
  DiscordPresenceClient::Get().ResetToMenus();
}

void XLiveWebClient::CreateSession(const XSession& session) {
  const uint64_t id = session.GetSessionId();
  // Comes before the check below, so creating a session again makes it the player's current one,
  // while its description and members stay as they are.
  State().advertised_session_id = id;
  if (IsAdvertised(id)) return;
  const uint16_t port = session.session_info().host.port;
  // A session that names no port gets kOnlinePort.
  Hosting hosting{.port = port ? port : kOnlinePort};
  DescribeTitle(hosting);
  DescribeSlots(session, hosting);
  ShowInPresence(session, 1);
  // The player's xuid is fetched while the lambda is built, which is before Note takes the lock.
  Note([&, host = Player().xuid](TitleNotes& notes) {
    // May find an entry that PostQos or PreJoinSession made earlier; its QoS data, properties and
    // members are kept.
    AdvertisedSession& advertised = notes.sessions[id];
    advertised.hosting = hosting;
    advertised.members.emplace(host, Membership::kInPublicSlot);
    // Loading may have finished before the session was created, and NoteLoadedMap reaches only
    // sessions that exist by then.
    SetTextRecord(advertised.properties, kPropertyMap, notes.loaded_map);
    notes.own_sessions.insert(id);
    return true;
  });
}

void XLiveWebClient::ModifySession(const XSession& session) {
  const uint64_t id = session.GetSessionId();
  if (id == State().advertised_session_id) ShowInPresence(session, 0);
  Note([&](TitleNotes& notes) {
    // Looked up with find, so that a change to an unknown session does not create an entry for it.
    const auto advertised = notes.sessions.find(id);
    if (advertised == notes.sessions.end() || !advertised->second.hosting) return false;
    DescribeSlots(session, *advertised->second.hosting);
    return true;
  });
}

bool XLiveWebClient::IsCreatedSession(uint64_t session_id) {
  TitleNotes& notes = State().notes;
  const std::lock_guard lock(notes.mutex);
  // DeleteCreatedSession and EndSession leave own_sessions alone, so the answer is still true
  // after either of them.
  return notes.own_sessions.contains(session_id);
}

void XLiveWebClient::JoinSession(uint64_t session_id, const std::vector<uint64_t>& xuids,
                                 const std::vector<bool>& private_slots) {
  State().advertised_session_id = session_id;
  Note([&](TitleNotes& notes) {
    AdvertisedSession& session = notes.sessions[session_id];
    // A copy to compare with at the end; only a real difference wakes the worker.
    const Members before = session.members;
    const auto join = [&](uint64_t xuid, bool is_private) {
      if (!xuid) return;
      // A xuid that is new gets the zero value of Membership. That value has to be kExpected, or
      // the next line would turn new members away. Both new and expected members thus receive a
      // slot, and whoever already has one keeps it.
      Membership& membership = session.members[xuid];
      if (membership != Membership::kExpected) return;
      membership = is_private ? Membership::kInPrivateSlot : Membership::kInPublicSlot;
    };
    // Another machine's host may never have announced itself.
    const auto host = notes.session_hosts.find(session_id);
    // The host comes first and takes a public slot, which stands even if the title then names the
    // host as private. For a session hosted here this is skipped, since CreateSession has already
    // entered the local player.
    if (!session.hosting && host != notes.session_hosts.end()) join(host->second, false);
    for (size_t i = 0; i < xuids.size(); ++i) {
      // private_slots may be shorter than xuids: with {A, B} and {true}, A gets a private slot and
      // B a public one.
      join(xuids[i], i < private_slots.size() && private_slots[i]);
    }
    if (session.members != before) return true;
    ZUB_REQUEST_LOG(INFO,
                    "XLive web skipped session {:016X} join because member(s) are already joined",
                    session_id);
    return false;
  });
}

void XLiveWebClient::PreJoinSession(uint64_t session_id, const std::vector<uint64_t>& xuids) {
  Note([&](TitleNotes& notes) {
    for (const uint64_t xuid : xuids) {
      // emplace does not touch an existing member, so a late announcement never turns a joined
      // player back into an expected one. The session's entry is made only for a xuid other than
      // zero.
      if (xuid) notes.sessions[session_id].members.emplace(xuid, Membership::kExpected);
    }
    return true;
  });
}

void XLiveWebClient::LeaveSession(uint64_t session_id, const std::vector<uint64_t>& xuids) {
  const bool is_own_player = std::ranges::count(xuids, Player().xuid) != 0;
  // Must stay outside of Note, because clearing the presence locks the same mutex.
  if (is_own_player) LeaveGameplay(session_id, "session leave");
  Note([&](TitleNotes& notes) {
    const auto session = notes.sessions.find(session_id);
    if (session == notes.sessions.end()) return false;
    for (const uint64_t xuid : xuids) session->second.members.erase(xuid);
    // What becomes of another machine's session is not this player's business any more.
    if (is_own_player && !session->second.hosting) notes.sessions.erase(session);
    return true;
  });
}

void XLiveWebClient::DeleteCreatedSession(uint64_t session_id) {
  LeaveGameplay(session_id, "session delete");
  // Removes the entry with its members, properties and QoS data. An unknown id erases nothing and
  // wakes nobody.
  Note([&](TitleNotes& notes) { return notes.sessions.erase(session_id) != 0; });
}

void XLiveWebClient::EndSession(uint64_t session_id) {
  LeaveGameplay(session_id, "session end");
  if (!FLAGS(xlive_web_delete_session_on_end)) return;
  Note([&](TitleNotes& notes) {
    const auto session = notes.sessions.find(session_id);
    // Takes away only the hosting and keeps the entry with its members and properties. The
    // exchange returns what was there before, so a second end for the same session finds nothing
    // and is no news.
    return session != notes.sessions.end() && std::exchange(session->second.hosting, std::nullopt);
  });
  if (FLAGS(xlive_web_prune_profile_on_session_end)) {
    // Handed to the background because it talks to the service, while this runs on a title thread.
    RunInBackground([this] { PruneStaleSessions(false); });
  }
}

void XLiveWebClient::PostQos(uint64_t session_id, std::span<const uint8_t> data) {
  Note([&](TitleNotes& notes) {
    // The bytes are copied, as the span refers to the caller's memory. Data may arrive before the
    // session is created: the new entry has no hosting, so CreateSession still does its full work
    // afterwards.
    notes.sessions[session_id].qos_data.assign(data.begin(), data.end());
    return true;
  });
}

void XLiveWebClient::SetUserContext(uint32_t context_id, uint32_t value) {
  if (!context_id) return;
  Note([&](TitleNotes& notes) {
    // Stored under its id, so a new value replaces the old one. It counts as news even if it is
    // the same.
    notes.user_data[context_id] = EncodeWordUserData(context_id, UserDataType::kContext, value);
    return true;
  });
}

void XLiveWebClient::SetUserProperty(uint32_t property_id, const uint8_t* value, uint32_t size) {
  // A null value is accepted only with a size of 0. The type is taken from the top four bits of
  // the id.
  if (!property_id || (!value && size)) return;
  Note([&](TitleNotes& notes) {
    notes.user_data[property_id] = EncodeUserDataRecord(
        property_id, static_cast<UserDataType>(property_id >> 28), value, size);
    return true;
  });
}

void XLiveWebClient::NoteLoadedMap(std::string_view zone_name) {
  const std::string_view map = TrimWhitespace(zone_name);
  if (!IsMultiplayerMap(map)) return;
  Note([&](TitleNotes& notes) {
    if (notes.loaded_map != map) ZUB_INFO(Sys, "XLive web noted active QX4 map '{}'", map);
    notes.loaded_map = map;
    // Goes to every session in the notes, joined ones included, and not just to those hosted here.
    for (auto& [id, session] : notes.sessions) SetTextRecord(session.properties, kPropertyMap, map);
    return true;
  });
  DiscordPresenceClient::Get().SetActiveMap(map);
}

// The match may go on with another map: the player stays in the session.
void XLiveWebClient::NoteMapShutdown() { ClearGameplayPresence("map shutdown", false); }

void XLiveWebClient::UpdateAdvertisedSessionInfo(const SessionAdvert& advert) {
  const uint64_t id = advert.session_id;
  if (!id) return;
  const std::string_view host_name = TrimWhitespace(advert.host_name);
  const std::string_view game_type = TrimWhitespace(advert.game_type);
  // Declared outside, because the change fills it under the lock and the presence needs it
  // afterwards.
  std::string map;
  Note([&](TitleNotes& notes) {
    map = ResolveAdvertisedMap(TrimWhitespace(advert.map), notes.loaded_map);
    UserData& properties = notes.sessions[id].properties;
    // The setters do not report changes, so a copy is compared at the end. An advert that repeats
    // itself then leaves the worker asleep.
    const UserData before = properties;
    SetTextRecord(properties, kPropertyMap, map);
    SetTextRecord(properties, kPropertyHostName, host_name);
    // The host's name is stored under two ids, and both have to change together.
    SetTextRecord(properties, kPropertyGamerName, host_name);
    SetTextRecord(properties, kPropertyGameType, game_type);
    SetCountRecord(properties, kPropertyClients, advert.clients);
    SetCountRecord(properties, kPropertyMaxClients, advert.max_clients);
    return properties != before;
  });
  // Only the session the player is in may set the presence; adverts of others just update their
  // records.
  if (id == State().advertised_session_id) {
    DiscordPresenceClient::Get().SetSessionInfo(id, map, game_type, advert.clients,
                                                advert.max_clients);
  }
}

}  // namespace zub::system
