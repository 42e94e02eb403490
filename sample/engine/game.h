// What the engine asks of the game, besides its rows in guest/functions.inc.
#pragma once

#include <optional>

#include "engine/input.h"

namespace sample {

// What the player does in one frame.
struct UserCommand {
  float forward;  // -1 to 1
  float right;
  float turn;  // in radians
  float tilt;
  bool throws;
};

void Game_Init();
// A word of the command line, without its "+". False if the game has no such command.
bool Game_Command(const char* name);
// The controls of the script that plays in the player's place, if one does.
std::optional<Controls> Game_ScriptedControls();
void Game_Frame(const UserCommand& command);
void Game_BeginMatch();
void Game_EndMatch();
void Game_Pause();

}  // namespace sample
