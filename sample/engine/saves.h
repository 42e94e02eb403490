// The best score, as a saved game of the user's. Each new one is a package of its own, and the
// older ones go once it is whole.
#pragma once

#include <cstdint>

namespace sample {

// 0 without a saved game.
uint32_t Save_ReadBestScore();
bool Save_WriteBestScore(uint32_t score);

}  // namespace sample
