/*
 * Starts the game's own parts, runs its commands by name and drives each frame. In a match the
 * player moves first, then the network gets that player's state, and the menus come last; outside
 * a match the network and the menus still run.
 */
#include "engine/game.h"

#include <string_view>

#include "engine/client.h"
#include "engine/system.h"
#include "game/arena.h"
#include "game/debug_hud.h"
#include "game/match.h"
#include "game/menus.h"
#include "game/tour.h"

namespace sample {
namespace {

void AskAtLength() {
  Live_AskQuit(
      "Leave the courtyard? Whoever is still here will have to play on without you, your balls "
      "go on rolling, and only the best score that you have ever had is kept with the profile.");
}

}  // namespace

void Game_Init() {
  Arena_Init();
  DebugHud_Init();
  GameMenus_Init();
}

bool Game_Command(const char* name) {
  constexpr struct {
    std::string_view name;
    void (*run)();
  } kCommands[] = {
      {"play", [] { UI_Play(); }},     {"host", [] { UI_Host(); }},
      {"join", GameMenus_JoinAny},     {"name", [] { UI_AskName(); }},
      {"leave", [] { UI_AskQuit(); }}, {"explain", AskAtLength},
      {"stroll", Tour_BeginStroll},    {"tour", Tour_Begin},
  };
  // The whole name has to match; false tells the caller that the command is not one of these.
  for (const auto& command : kCommands) {
    if (command.name != name) continue;
    command.run();
    return true;
  }
  return false;
}

void Game_Frame(const UserCommand& command) {
  if (CL_IsInMatch()) Match_Frame(command);
  Net_Frame(Match_Self());
  GameMenus_Frame();
}

}  // namespace sample
