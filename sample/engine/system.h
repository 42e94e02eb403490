// What the console's system library does for the game: the user, the saved game, the dialogs.
#pragma once

#include <cstdint>

namespace sample {

// Signs the user in, and loads what earlier runs have saved.
void Live_Init();
void Live_Shutdown();
// Takes notifications and the answers of dialogs. Never waits.
void Live_Frame();

const char* Live_PlayerName();

uint32_t Live_BestScore();
void Live_SaveBestScore(uint32_t score);

// The dialogs return at once. The first changes the player's name, the second calls Com_Quit_f.
void Live_AskName();
void Live_AskQuit(const char* text);
bool Live_IsAsking();
// While a dialog is open the game takes no input.
bool Live_IsDialogOpen();

}  // namespace sample
