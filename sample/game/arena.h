// The courtyard as it is seen, in a match and behind the menu.
#pragma once

#include <cstdint>

namespace sample {

void Arena_Init();
// Adds what moves in it to the scene: the banner, and the board with this score.
void Arena_Draw(uint32_t score);

}  // namespace sample
