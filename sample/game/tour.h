// A script in the player's place, with a fixed time step: every run shows and plays the same.
#pragma once

namespace sample {

void Tour_Begin();
// Walks in circles whenever there is a match, without an end.
void Tour_BeginStroll();

}  // namespace sample
