/*
 * Turns controls into either menu keys or a command for the match, and starts and ends matches.
 * Each read finds the new presses by comparing with the buttons held at the last read; a set of
 * catcher bits then decides whether the menus or the game get them. The same state records whether
 * a match is on, which decides if a disconnect has to shut one down. CL_Init must run first,
 * because the sensitivity and the map name are read through pointers that it sets.
 */
#include "engine/client.h"

#include "engine/common.h"
#include "engine/dvars.h"
#include "engine/menus.h"
#include "engine/network.h"
#include "engine/system.h"
#include "engine/zones.h"

namespace sample {
namespace {

constexpr float kStickRadiansPerSecond = 2.6f;
constexpr float kMouseRadiansPerCount = 0.0005f;
constexpr float kFirstRepeatSeconds = 0.4f;
constexpr float kRepeatSeconds = 0.1f;

// Any button of a row gives its key, and two of them pressed together give it once.
constexpr struct {
  uint32_t buttons;
  Key key;
} kMenuKeys[] = {{kButtonUp, Key::kUp},
                 {kButtonDown, Key::kDown},
                 {kButtonA | kButtonEnter, Key::kEnter},
                 {kButtonB | kButtonStart, Key::kEscape}};

struct State {
  bool is_in_match;
  be_u32 catchers;
  be_u32 held_buttons;
  be_u32 match_buttons;  // that went down in the match, and are still held
  be_f32 repeat_time;
  Ptr<Dvar> map_name;
  Ptr<Dvar> sensitivity;
};
constexpr Global<State, Owner::kClient> state;

// The buttons that are newly pressed. The stick counts as up and down, which repeat while they are
// held.
uint32_t TakePressedButtons(const Controls& controls) {
  // Meant for one call per read: it overwrites the held buttons, so a second call would find no
  // new presses. With up held from time 10.0, it reports up at once, again at 10.4, and then about
  // every 0.1 seconds. Any other new press starts the longer delay again.
  uint32_t held = controls.buttons;
  if (controls.forward > 0.5f) held |= kButtonUp;
  if (controls.forward < -0.5f) held |= kButtonDown;
  uint32_t pressed = held & ~state->held_buttons;
  state->held_buttons = held;
  if (pressed) {
    state->repeat_time = Com_Time() + kFirstRepeatSeconds;
  } else if (Com_Time() >= state->repeat_time) {
    state->repeat_time = Com_Time() + kRepeatSeconds;
    pressed = held & (kButtonUp | kButtonDown);
  }
  return pressed;
}

void FollowDialogs() {
  const bool is_caught = state->catchers & kDialogCatcher;
  if (Live_IsDialogOpen() == is_caught) return;
  if (is_caught) {
    // The second argument is the mask of bits to keep, hence the complement.
    Key_RemoveCatcher(kLocalClient, ~kDialogCatcher);
  } else {
    Key_AddCatcher(kLocalClient, kDialogCatcher);
  }
}

}  // namespace

void CL_Init() {
  state->map_name = Dvar_RegisterString("mapname", "mp_qx_courtyard");
  state->sensitivity = Dvar_RegisterFloat("sensitivity", 4, 0.1f, 30);
}

UserCommand CL_ReadCommand() {
  // While a script plays, the pad is not even polled: a mouse that lies over a menu would choose in
  // it.
  const std::optional<Controls> scripted = Game_ScriptedControls();
  const Controls controls = scripted ? *scripted : IN_Read();
  const uint32_t pressed = TakePressedButtons(controls);
  // Taken before FollowDialogs changes the bits, so a press that arrives as a dialog closes still
  // counts as caught and does not reach the menu beneath.
  const uint32_t catchers = state->catchers;
  FollowDialogs();
  if (catchers) {
    state->match_buttons = 0;
    for (const auto& [buttons, key] : kMenuKeys) {
      // Looked up again for each key, since the key before may have changed the focus.
      Menu* const menu = Menu_GetFocused(UI_Context());
      // Menus get keys only if theirs is the sole catcher; with a console or dialog bit set, the
      // press is dropped.
      if (pressed & buttons && menu && catchers == kMenuCatcher) {
        Menu_HandleKey(UI_Context(), menu, key, true);
      }
    }
    return {};
  }
  if (pressed & kButtonStart) Game_Pause();
  // Adds new presses and drops released buttons. An A that was pressed in a menu and is still held
  // is not new here, so it throws nothing until it is pressed again.
  state->match_buttons = (state->match_buttons | pressed) & controls.buttons;

  be_f32* const mouse = LocalArray<be_f32>(2);
  CL_GetMouseMovement(kLocalClient, &mouse[0], &mouse[1]);
  // Mouse counts are a distance and need no time step, while the stick gives a speed. At
  // sensitivity 4, 100 counts turn by 0.2 radians.
  const float per_count = kMouseRadiansPerCount * state->sensitivity->number;
  const float per_stick = kStickRadiansPerSecond * Com_TimeStep();
  return {.forward = controls.forward,
          .right = controls.right,
          .turn = controls.turn * per_stick - mouse[0] * per_count,
          .tilt = controls.tilt * per_stick - mouse[1] * per_count,
          .throws = (state->match_buttons & (kButtonTrigger | kButtonA)) != 0};
}

// The console has no mouse.
void CL_GetMouseMovement_body(uint32_t, be_f32* x, be_f32* y) {
  if (x) *x = 0;
  if (y) *y = 0;
}

void Key_AddCatcher_body(uint32_t client, uint32_t catchers) {
  if (client == kLocalClient) state->catchers |= catchers;
}

void Key_RemoveCatcher_body(uint32_t client, uint32_t kept) {
  if (client == kLocalClient) state->catchers &= kept;
}

void Key_SetCatcher_body(uint32_t client, uint32_t catchers) {
  // Replaces every bit but the console's: 0x09 set to 0x10 becomes 0x11. If a dialog is still
  // open, FollowDialogs adds its bit again at the next read.
  if (client == kLocalClient) state->catchers = (state->catchers & kConsoleCatcher) | catchers;
}

void CL_BeginMatch() {
  DB_LoadZone(CL_MapName(), kMapZone);
  BB_Reconnect();
  state->is_in_match = true;
  UI_CloseAll();
  Game_BeginMatch();
}

void CL_ShutdownCGame_body(uint32_t) {
  Game_EndMatch();
  IN_Rumble(0);
  state->is_in_match = false;
  R_UnloadWorld();
}

void CL_Disconnect_body(uint32_t client) {
  // Without a match there is nothing to shut down, but the network is left either way.
  if (state->is_in_match) CL_ShutdownCGame(client);
  Net_Leave();
}

void CL_DisconnectLocalClient_body(uint32_t client) {
  CL_Disconnect(client);
  UI_CloseAll();
}

bool CL_IsInMatch() { return state->is_in_match; }
const char* CL_MapName() { return state->map_name->string; }
uint32_t CL_KeyCatchers() { return state->catchers; }

}  // namespace sample
