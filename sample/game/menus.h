// The game's three menus, and the ways into and out of a match that they offer.
#pragma once

namespace sample {

void GameMenus_Init();
void GameMenus_Frame();
// Looks for games, and joins the first one that it finds.
void GameMenus_JoinAny();

}  // namespace sample
