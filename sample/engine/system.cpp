/*
 * Follows the system's notifications and runs at most one of the game's dialogs at a time, without
 * waiting for either. Both dialogs share one request, and the question kept beside it tells whose
 * answer has arrived; in a frame the notifications come first, as they decide whether that answer
 * may be taken yet. A sign-in loads the name and the best score into the state, from which the
 * getters hand them out. The listener has to exist before the first frame.
 */
#include "engine/system.h"

#include <algorithm>
#include <cstring>

#include "engine/common.h"
#include "engine/network.h"
#include "engine/saves.h"
#include "zub/core/status.h"
#include "zub/guest/guest_records.h"

namespace sample {

// A setting of the user's profile, with bytes as its value.
struct Setting {
  be_u32 source;  // 0 while it has no value
  uint8_t unused_04[12];
  be_u32 id;
  be_u32 unused_14;
  uint8_t type;
  uint8_t unused_19[7];
  be_u32 size;
  Ptr<char> bytes;
};
static_assert(sizeof(Setting) == 40);

namespace {

constexpr uint32_t kSystemArea = 1;
constexpr uint32_t kNewestNotifications = 10;
enum Notification : uint32_t { kSystemInterface = 9, kSignInChanged = 10 };

// The first of the settings that a game has for itself.
constexpr uint32_t kNameSetting = 0x63E83FFF;
constexpr uint8_t kBytesType = 6;

struct SettingResults {
  be_u32 count;
  Ptr<Setting> settings;
};

enum class Question : uint8_t { kNone, kName, kQuit };
enum QuitButton : uint32_t { kLeave, kStay, kQuitButtonCount };

struct State {
  be_u32 listener;
  bool is_signed_in;
  bool is_system_interface_up;
  char name[kNameSize];
  be_u32 best_score;

  Question question;
  // The system writes into these after the asking function has returned, so they stay in the state
  // and not among its locals.
  zub::XOVERLAPPED request;
  be_u16 typed_name[kNameSize];
  be_u32 button;
};
constexpr Global<State, Owner::kSystem> state;

const be_u16* LocalWideText(const char* text) {
  const size_t size = std::strlen(text) + 1;
  be_u16* const wide = LocalArray<be_u16>(size);
  std::copy_n(text, size, wide);
  return wide;
}

// Reads the player's name: the gamertag, until the player has chosen another.
void ReadName() {
  XamUserGetName(kUser, state->name, kNameSize);
  be_u32* const id = Local<be_u32>(kNameSetting);
  be_u32* const size = Local<be_u32>();
  // Without a buffer the call only tells the size that the results need; the second call fills
  // them.
  XamUserReadProfileSettings(0, kUser, 0, nullptr, 1, id, size, nullptr, nullptr);
  auto* const results = reinterpret_cast<SettingResults*>(LocalArray<uint8_t>(*size));
  if (XamUserReadProfileSettings(0, kUser, 0, nullptr, 1, id, size, results, nullptr) != 0) return;
  const Setting& setting = *results->settings;
  // A value of another size is not one that TakeTypedName wrote, and the gamertag stays.
  if (setting.source && setting.size == kNameSize) CopyText(state->name, setting.bytes);
}

// Converts the whole array, zeros too, so the text keeps its end; a letter such as 0xE9 becomes a
// question mark. An empty answer keeps the old name.
void TakeTypedName() {
  if (!state->typed_name[0]) return;
  // The font has no other letters.
  std::ranges::transform(state->typed_name, state->name,
                         [](uint16_t letter) -> char { return letter < 0x7F ? letter : '?'; });
  const Setting* const setting = Local<Setting>(
      {.id = kNameSetting, .type = kBytesType, .size = kNameSize, .bytes = state->name});
  if (XamUserWriteProfileSettings(0, kUser, 1, setting, nullptr) != 0) {
    Com_Printf("the name cannot be saved");
  }
}

void FollowSignIn() {
  const bool was_signed_in = state->is_signed_in;
  state->is_signed_in = XamUserGetSigninState(kUser) != 0;
  // Only the change from signed out to signed in loads anything: a repeated notification does not
  // replace a best score that is newer in memory.
  if (was_signed_in || !state->is_signed_in) return;
  ReadName();
  state->best_score = Save_ReadBestScore();
  Com_Printf("%s is signed in", state->name);
}

void TakeNotifications() {
  be_u32* const id = Local<be_u32>();
  be_u32* const data = Local<be_u32>();
  while (XNotifyGetNext(state->listener, 0, id, data)) {
    if (*id == kSystemInterface) state->is_system_interface_up = *data;
    if (*id == kSignInChanged) FollowSignIn();
  }
}

void TakeAnswer() {
  if (!Live_IsAsking() || state->request.result == X_ERROR_IO_PENDING) return;
  // While the system's own interface is up, it would refuse the next dialog.
  if (state->is_system_interface_up) return;
  const Question question = state->question;
  // Cleared before the answer is looked at, so a cancelled dialog too makes room for the next one.
  state->question = Question::kNone;
  if (state->request.extended_error != 0) return;
  if (question == Question::kName) TakeTypedName();
  if (question == Question::kQuit && state->button == kLeave) Com_Quit_f();
}

}  // namespace

void Live_Init() {
  state->listener = XamNotifyCreateListener(kSystemArea, kNewestNotifications);
  XamShowSigninUI(1, 0);
  TakeNotifications();
}

void Live_Shutdown() { NtClose(state->listener); }

void Live_Frame() {
  TakeNotifications();
  TakeAnswer();
}

const char* Live_PlayerName() { return state->name; }

uint32_t Live_BestScore() { return state->best_score; }

void Live_SaveBestScore(uint32_t score) {
  // Set first, so the score counts for this run even when it cannot be written.
  state->best_score = score;
  if (!Save_WriteBestScore(score)) Com_Printf("the best score cannot be saved");
}

void Live_AskName() {
  if (Live_IsDialogOpen()) return;
  CopyText(state->typed_name, state->name);
  const uint32_t result = XamShowKeyboardUI(kUser, 0, state->typed_name, LocalWideText("Name"),
                                            LocalWideText("What shall the others call you?"),
                                            state->typed_name, kNameSize, &state->request);
  // Only a pending request will bring an answer. After another result no question is noted, and
  // the player can ask again.
  if (result == X_ERROR_IO_PENDING) state->question = Question::kName;
}

void Live_AskQuit(const char* text) {
  if (Live_IsDialogOpen()) return;
  // The places in this array are the numbers that come back in the state's button, which
  // TakeAnswer compares with kLeave.
  auto* const buttons = LocalArray<Ptr<const be_u16>>(kQuitButtonCount);
  buttons[kLeave] = LocalWideText("Leave");
  buttons[kStay] = LocalWideText("Stay");
  const uint32_t result =
      XamShowMessageBoxUI(kUser, LocalWideText("Quit"), LocalWideText(text), kQuitButtonCount,
                          buttons, kLeave, 0, &state->button, &state->request);
  if (result == X_ERROR_IO_PENDING) state->question = Question::kQuit;
}

bool Live_IsAsking() { return state->question != Question::kNone; }
bool Live_IsDialogOpen() { return Live_IsAsking() || state->is_system_interface_up; }

}  // namespace sample
