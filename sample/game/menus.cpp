/*
 * Builds the three menus once, then keeps them in step with the network and the match. Buttons
 * call the UI functions below, while the lists pull their rows through the feeder functions by
 * number. GameMenus_Init has to run first, because the rest writes through the item pointers that
 * it stores. Joining takes several frames: a search or a selection only asks the network, and
 * FollowNetwork begins the match once the state is kJoined.
 */
#include "game/menus.h"

#include "engine/client.h"
#include "engine/common.h"
#include "engine/menus.h"
#include "engine/system.h"
#include "game/match.h"

namespace sample {
namespace {

constexpr float kGamesFeeder = 1;
constexpr float kPlayersFeeder = 2;
constexpr uint32_t kVisibleGames = 5;

enum OnlineError : uint32_t { kRefused = 1, kHostGone = 2 };

struct State {
  Menu main;
  Menu join;
  Menu pause;
  Ptr<Item> player_note;
  Ptr<Item> error_note;
  Ptr<Item> games;
  Ptr<Item> players;
  bool joins_any;
  // Tells a joined match from a hosted or lone one, since only a joined match ends when the
  // network leaves kJoined.
  bool has_joined;
};
constexpr Global<State, Owner::kGameMenus> state;

void AddHints(Menu* menu, float row) {
  Menu_AddButton(menu, row, "Walk: W A S D, left stick");
  Menu_AddButton(menu, row + 0.8f, "Look: mouse, right stick");
  Menu_AddButton(menu, row + 1.6f, "Throw: click, right trigger");
  Menu_AddButton(menu, row + 2.4f, "Menu: Escape, Start");
}

// The text stays in the main menu's note until the next match begins.
void Fail(OnlineError error, const char* text) {
  Live_ThrowError(error, text);
  CopyText(state->error_note->text_buffer, text);
}

void BeginMatch() {
  state->has_joined = Net_State() == NetState::kJoined;
  CopyText(state->error_note->text_buffer, "");
  CL_BeginMatch();
}

void FollowNetwork() {
  const NetState network = Net_State();
  if (network == NetState::kSearching && state->joins_any && !Net_FoundGames().empty()) {
    // Clearing the wish before the call keeps the next frame from joining again while the search
    // state lasts.
    state->joins_any = false;
    Net_Join(0);
  } else if (network == NetState::kJoined && !CL_IsInMatch()) {
    BeginMatch();
  } else if (network != NetState::kJoined && CL_IsInMatch() && state->has_joined) {
    UI_Leave();
    Fail(kHostGone, "The host has left.");
  }
}

}  // namespace

void GameMenus_Init() {
  Menu* menu = &state->main;
  Menu_Init(menu, "Courtyard", 0, {});
  Menu_AddButton(menu, 0, "Play", UI_Play);
  Menu_AddButton(menu, 1, "Host", UI_Host);
  Menu_AddButton(menu, 2, "Join", UI_OpenJoin);
  Menu_AddButton(menu, 3, "Name", UI_AskName);
  Menu_AddButton(menu, 4, "Quit", UI_AskQuit);
  state->player_note = Menu_AddButton(menu, 5.5f, "");
  state->error_note = Menu_AddButton(menu, 6.3f, "");
  AddHints(menu, 13);

  menu = &state->join;
  Menu_Init(menu, "Join", 0, UI_Back);
  state->games = Menu_AddList(menu, 0, Item::kListBox, kGamesFeeder, kVisibleGames,
                              "Looking for games...", UI_JoinSelected);
  Menu_AddButton(menu, kVisibleGames + 0.5f, "Back", UI_Back);

  menu = &state->pause;
  Menu_Init(menu, "Match", Menu::kOverMatch, UI_Back);
  Menu_AddButton(menu, 0, "Resume", UI_Back);
  Menu_AddButton(menu, 1, "Leave", UI_Leave);
  // The title also tries the pointer at one and a half times its height, and lists come first: any
  // nearer to the buttons, this one would take the pointer from them.
  state->players = Menu_AddList(menu, 5.8f, Item::kOwnerDraw, kPlayersFeeder, 1, "");
  AddHints(menu, 13.8f);

  UI_Open(&state->main);
}

void GameMenus_Frame() {
  FollowNetwork();
  // A reference to the array keeps its type, so sizeof gives the buffer's length and not a
  // pointer's. A name too long is cut, and as _snprintf then writes no end, the untouched last
  // byte has to be zero.
  char(&note)[sizeof(Item::text_buffer)] = state->player_note->text_buffer;
  _snprintf(note, sizeof(note) - 1, "%s, best score %u", Live_PlayerName(), Live_BestScore());
  const bool is_open = Menu_GetFocused(UI_Context());
  Dvar_SetBoolByName("r_dof_enable", is_open && !CL_IsInMatch());
  Dvar_SetFloatByName("r_blur", is_open && CL_IsInMatch());
}

void GameMenus_JoinAny() {
  UI_OpenJoin();
  // Has to follow the call, which clears the wish.
  state->joins_any = true;
}

void Game_Pause() { UI_Open(&state->pause); }

void UI_Play_body() { BeginMatch(); }
void UI_AskName_body() { Live_AskName(); }
void UI_AskQuit_body() { Live_AskQuit("Leave the courtyard?"); }

void UI_Host_body() {
  if (!Net_Host(CL_MapName())) return Fail(kRefused, "The network refuses to host.");
  BeginMatch();
}

void UI_OpenJoin_body() {
  state->joins_any = false;
  if (!Net_Search()) return Fail(kRefused, "The network refuses to search.");
  UI_Open(&state->join);
}

void UI_JoinSelected_body() {
  const uint32_t row = state->games->selected_rows[kLocalClient];
  // The selection may point past the list, which can be empty or have shrunk: with no games, row 0
  // fails the test and nothing is joined.
  if (row < Net_FoundGames().size()) Net_Join(row);
}

void UI_Back_body() {
  // Within a match this only closes the menu, so the connection has to stay; outside one it gives
  // up the search.
  if (!CL_IsInMatch()) Net_Leave();
  UI_CloseTop();
}

void UI_Leave_body() {
  CL_DisconnectLocalClient(kLocalClient);
  UI_Open(&state->main);
}

int32_t UI_FeederCount_body(uint32_t, float feeder) {
  if (feeder == kGamesFeeder) return Net_FoundGames().size();
  // The own player fills row 0, so two others make 3 rows, and row 2 shows the second of them, at
  // index 1.
  if (feeder == kPlayersFeeder) return 1 + Net_OtherPlayers().size();
  return 0;
}

void UI_FeederRow_body(float feeder, int32_t row, FeederRow* text) {
  *text = {};
  if (feeder == kGamesFeeder) {
    const FoundGame& game = Net_FoundGames()[row];
    CopyText(text->name, game.host);
    _snprintf(text->value, sizeof(text->value) - 1, "%u/%u", game.player_count, kMaxPlayers);
  } else {
    const PlayerState& player = row == 0 ? Match_Self() : Net_OtherPlayers()[row - 1];
    CopyText(text->name, player.name);
    _snprintf(text->value, sizeof(text->value) - 1, "%u", player.score);
  }
}

void UI_FeederSelection_body(uint32_t client, float feeder, int32_t row) {
  (feeder == kGamesFeeder ? state->games : state->players)->selected_rows[client] = row;
}

}  // namespace sample
