// A match: the player walks and throws balls at targets, a point for each hit.
#pragma once

#include "engine/game.h"
#include "engine/network.h"
#include "engine/renderer.h"

namespace sample {

void Match_Frame(const UserCommand& command);
// Adds targets, balls and the other players to the scene. Outside a match there are only targets.
void Match_Draw();

const PlayerState& Match_Self();
View Match_View();

}  // namespace sample
