// The player's side of the engine: whether a match is on, and who gets the keys.
#pragma once

#include "engine/game.h"

namespace sample {

// While any catcher is set, the game gets no input.
enum KeyCatcher : uint32_t { kConsoleCatcher = 0x01, kDialogCatcher = 0x08, kMenuCatcher = 0x10 };

void CL_Init();
// Reads the controls, and hands keys to the menus.
UserCommand CL_ReadCommand();
// Begins a match on the map that the variable "mapname" names.
void CL_BeginMatch();
bool CL_IsInMatch();
const char* CL_MapName();
uint32_t CL_KeyCatchers();

}  // namespace sample
