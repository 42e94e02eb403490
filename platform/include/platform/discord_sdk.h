// The library "discord_partner_sdk.dll": it shows an activity in the chat client on this machine.
//
// No call blocks, and any thread may make them. Records are made by their Init and given back by
// their Drop; what is handed to a setter is copied.
#pragma once

#include <cstddef>
#include <cstdint>

// The length travels with the pointer, so the text need not end in a zero, and a reader must stop
// after `size` bytes. Setters copy it, so a string that lives only for the call is enough. The one
// that ClientResult_Error fills is different: as its parameter says, the caller gives that back,
// through Discord_Free.
struct Discord_String {
  const char* ptr;
  size_t size;
};

// A handle of one pointer, which Client_Init writes; that is why even the Init functions take an
// address. Copying the struct copies the pointer and not the record, so only one of the copies may
// be dropped.
struct Discord_Client {
  void* opaque;
};
// It has no Init in the table below: results come from the library, by way of
// Discord_UpdateCallback. The callee reads Successful and, if need be, Error before it calls Drop,
// as the handle is of no use afterwards.
struct Discord_ClientResult {
  void* opaque;
};
// The outermost record, which Client_UpdateRichPresence takes. Since setters copy, assets and
// party have to be complete before Activity_SetAssets and Activity_SetParty: a later change to
// either record does not reach the activity. Both can be dropped right after they are set.
struct Discord_Activity {
  void* opaque;
};
// Image and text pass by pointer and so are optional, each apart from the other.
struct Discord_ActivityAssets {
  void* opaque;
};
// The id, both sizes and the privacy pass by value, so unlike the texts of the assets none of them
// can be passed as absent.
struct Discord_ActivityParty {
  void* opaque;
};

// Called inside Discord_RunCallbacks. The result is the callee's to drop.
using Discord_UpdateCallback = void (*)(Discord_ClientResult* result, void* user_data);
using Discord_FreeFn = void (*)(void* user_data);

// X(result, name without "Discord_", parameters). Optional values pass by pointer.
#define DISCORD_SDK_FUNCTIONS(X)                                                               \
  X(void, SetFreeThreaded, ())                                                                 \
  X(void, RunCallbacks, ())                                                                    \
  X(void, ResetCallbacks, ())                                                                  \
  X(void, Free, (void*))                                                                       \
  X(void, Client_Init, (Discord_Client*))                                                      \
  X(void, Client_Drop, (Discord_Client*))                                                      \
  X(void, Client_SetApplicationId, (Discord_Client*, uint64_t))                                \
  X(void, Client_UpdateRichPresence,                                                           \
    (Discord_Client*, const Discord_Activity*, Discord_UpdateCallback, Discord_FreeFn, void*)) \
  X(bool, ClientResult_Successful, (const Discord_ClientResult*))                              \
  X(void, ClientResult_Error, (const Discord_ClientResult*, Discord_String* to_free))          \
  X(void, ClientResult_Drop, (Discord_ClientResult*))                                          \
  X(void, Activity_Init, (Discord_Activity*))                                                  \
  X(void, Activity_Drop, (Discord_Activity*))                                                  \
  X(void, Activity_SetApplicationId, (Discord_Activity*, const uint64_t*))                     \
  X(void, Activity_SetName, (Discord_Activity*, Discord_String))                               \
  X(void, Activity_SetType, (Discord_Activity*, int32_t))                                      \
  X(void, Activity_SetSupportedPlatforms, (Discord_Activity*, int32_t))                        \
  X(void, Activity_SetStatusDisplayType, (Discord_Activity*, const int32_t*))                  \
  X(void, Activity_SetDetails, (Discord_Activity*, const Discord_String*))                     \
  X(void, Activity_SetState, (Discord_Activity*, const Discord_String*))                       \
  X(void, Activity_SetAssets, (Discord_Activity*, const Discord_ActivityAssets*))              \
  X(void, Activity_SetParty, (Discord_Activity*, const Discord_ActivityParty*))                \
  X(void, ActivityAssets_Init, (Discord_ActivityAssets*))                                      \
  X(void, ActivityAssets_Drop, (Discord_ActivityAssets*))                                      \
  X(void, ActivityAssets_SetLargeImage, (Discord_ActivityAssets*, const Discord_String*))      \
  X(void, ActivityAssets_SetLargeText, (Discord_ActivityAssets*, const Discord_String*))       \
  X(void, ActivityParty_Init, (Discord_ActivityParty*))                                        \
  X(void, ActivityParty_Drop, (Discord_ActivityParty*))                                        \
  X(void, ActivityParty_SetId, (Discord_ActivityParty*, Discord_String))                       \
  X(void, ActivityParty_SetCurrentSize, (Discord_ActivityParty*, int32_t))                     \
  X(void, ActivityParty_SetMaxSize, (Discord_ActivityParty*, int32_t))                         \
  X(void, ActivityParty_SetPrivacy, (Discord_ActivityParty*, int32_t))
