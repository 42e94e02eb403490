// The library's functions. An activity and its parts are the JSON that the chat client takes.

#include <cstdlib>
#include <cstring>
#include <list>
#include <mutex>

#include "client.h"
#include "platform/discord_sdk.h"

// Applied to each function that DISCORD_SDK_FUNCTIONS lists. The definitions below take C linkage
// and visibility from these declarations, so one that isn't in the list would not be exported
// under its C name.
#define DECLARE(result, name, parameters) \
  extern "C" [[gnu::visibility("default")]] result Discord_##name parameters;
DISCORD_SDK_FUNCTIONS(DECLARE)

using platform::presence::Client;
using platform::presence::Json;

namespace {

using Error = std::optional<std::string>;

struct Clients {
  std::mutex mutex;
  // A list, because each Discord_Client keeps a pointer to its element, which must stay valid
  // while others are added and removed.
  std::list<Client> all;
};

// Never destroyed: its user may still end his client while the process ends.
Clients& clients = *new Clients;

Client& ClientOf(Discord_Client* client) { return *static_cast<Client*>(client->opaque); }
Error& ErrorOf(const Discord_ClientResult* result) { return *static_cast<Error*>(result->opaque); }
// The record may be const, but the JSON behind its pointer can still be changed. It must have been
// through its Init function and not yet through Drop.
Json& JsonOf(const auto* record) { return *static_cast<Json*>(record->opaque); }

Json ValueOf(int32_t number) { return number; }
// Ids travel as text, since many JSON readers keep numbers as doubles, which are exact only up to
// 2 to the power of 53.
Json ValueOf(uint64_t id) { return std::to_string(id); }
// Takes the length from size, so the text needs no final zero.
Json ValueOf(Discord_String text) { return std::string(text.ptr, text.size); }
// A copy: changing the assets or the party later has no effect on an activity that already took
// them.
Json ValueOf(const Discord_ActivityAssets& assets) { return JsonOf(&assets); }
Json ValueOf(const Discord_ActivityParty& party) { return JsonOf(&party); }

// A null value removes the field, so that optional parts can be unset again. Setters that take
// their value directly pass its address and thus never remove anything.
void Set(auto* record, const char* name, const auto* value) {
  if (value) {
    JsonOf(record)[name] = ValueOf(*value);
  } else {
    JsonOf(record).erase(name);
  }
}

}  // namespace

// This library is always free-threaded.
void Discord_SetFreeThreaded() {}

void Discord_RunCallbacks() {
  std::vector<std::function<void()>> calls;
  {
    const std::lock_guard lock(clients.mutex);
    // The lock covers only the gathering. The calls are made after it is released, because a
    // callback may use this library again, and locking the mutex twice on one thread would hang.
    for (Client& client : clients.all) std::ranges::move(client.Work(), std::back_inserter(calls));
  }
  for (const auto& call : calls) call();
}

// A client's callbacks go with it, and there are no others.
void Discord_ResetCallbacks() {}

void Discord_Free(void* memory) { std::free(memory); }

void Discord_Client_Init(Discord_Client* client) {
  const std::lock_guard lock(clients.mutex);
  client->opaque = &clients.all.emplace_back();
}

// The chat client takes the activity down when the connection ends.
void Discord_Client_Drop(Discord_Client* client) {
  const std::lock_guard lock(clients.mutex);
  // Compares addresses, as opaque is the element's own. Callbacks still waiting in the client are
  // destroyed without being called.
  clients.all.remove_if([&](const Client& each) { return &each == client->opaque; });
}

void Discord_Client_SetApplicationId(Discord_Client* client, uint64_t id) {
  const std::lock_guard lock(clients.mutex);
  ClientOf(client).SetApplicationId(id);
}

void Discord_Client_UpdateRichPresence(Discord_Client* client, const Discord_Activity* activity,
                                       Discord_UpdateCallback callback, Discord_FreeFn release,
                                       void* user_data) {
  // Shared, because std::function must be copyable: release runs once, when the last copy of the
  // callback is gone, whether or not it was ever called.
  const std::shared_ptr<void> kept(
      user_data, release ? release : [](void*) {});
  const std::lock_guard lock(clients.mutex);
  // The activity is copied here, so the caller may change or drop its own right afterwards.
  ClientOf(client).Update(JsonOf(activity), [callback, kept](const Error& error) {
    // Given away to the callback: nothing here deletes the error afterwards, only
    // Discord_ClientResult_Drop does.
    Discord_ClientResult result = {new Error(error)};
    callback(&result, kept.get());
  });
}

bool Discord_ClientResult_Successful(const Discord_ClientResult* result) {
  // No error means success; an error with empty text is still a failure.
  return !ErrorOf(result);
}

void Discord_ClientResult_Error(const Discord_ClientResult* result, Discord_String* text) {
  const Error& error = ErrorOf(result);
  // The text is a copy from malloc that outlives the result, and goes back through Discord_Free.
  // After a success the pointer is null and the size 0.
  const char* const copy = error ? strdup(error->c_str()) : nullptr;
  *text = {copy, copy ? std::strlen(copy) : 0};
}

void Discord_ClientResult_Drop(Discord_ClientResult* result) { delete &ErrorOf(result); }

void Discord_Activity_Init(Discord_Activity* activity) {
  // Explicitly an object, so that an activity without any field is sent as {} and not as null.
  activity->opaque = new Json(Json::object());
}
void Discord_Activity_Drop(Discord_Activity* activity) { delete &JsonOf(activity); }
void Discord_Activity_SetApplicationId(Discord_Activity* activity, const uint64_t* id) {
  Set(activity, "application_id", id);
}
void Discord_Activity_SetName(Discord_Activity* activity, Discord_String name) {
  Set(activity, "name", &name);
}
void Discord_Activity_SetType(Discord_Activity* activity, int32_t type) {
  Set(activity, "type", &type);
}
// The local socket's messages have no field for platforms.
void Discord_Activity_SetSupportedPlatforms(Discord_Activity*, int32_t) {}
void Discord_Activity_SetStatusDisplayType(Discord_Activity* activity, const int32_t* type) {
  Set(activity, "status_display_type", type);
}
void Discord_Activity_SetDetails(Discord_Activity* activity, const Discord_String* details) {
  Set(activity, "details", details);
}
void Discord_Activity_SetState(Discord_Activity* activity, const Discord_String* state) {
  Set(activity, "state", state);
}
void Discord_Activity_SetAssets(Discord_Activity* activity, const Discord_ActivityAssets* assets) {
  Set(activity, "assets", assets);
}
void Discord_Activity_SetParty(Discord_Activity* activity, const Discord_ActivityParty* party) {
  Set(activity, "party", party);
}

void Discord_ActivityAssets_Init(Discord_ActivityAssets* assets) {
  assets->opaque = new Json(Json::object());
}
void Discord_ActivityAssets_Drop(Discord_ActivityAssets* assets) { delete &JsonOf(assets); }
void Discord_ActivityAssets_SetLargeImage(Discord_ActivityAssets* assets,
                                          const Discord_String* key) {
  Set(assets, "large_image", key);
}
void Discord_ActivityAssets_SetLargeText(Discord_ActivityAssets* assets,
                                         const Discord_String* text) {
  Set(assets, "large_text", text);
}

void Discord_ActivityParty_Init(Discord_ActivityParty* party) {
  // Both sizes exist from the start, as the setters below write to fixed places: the current size
  // first, the largest second. Setting 2 and then 4 gives [2, 4], and the order of the calls
  // doesn't matter.
  party->opaque = new Json{{"size", {0, 0}}};
}
void Discord_ActivityParty_Drop(Discord_ActivityParty* party) { delete &JsonOf(party); }
void Discord_ActivityParty_SetId(Discord_ActivityParty* party, Discord_String id) {
  Set(party, "id", &id);
}
void Discord_ActivityParty_SetCurrentSize(Discord_ActivityParty* party, int32_t size) {
  JsonOf(party)["size"][0] = size;
}
void Discord_ActivityParty_SetMaxSize(Discord_ActivityParty* party, int32_t size) {
  JsonOf(party)["size"][1] = size;
}
void Discord_ActivityParty_SetPrivacy(Discord_ActivityParty* party, int32_t privacy) {
  Set(party, "privacy", &privacy);
}
