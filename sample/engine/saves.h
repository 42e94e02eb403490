// The user's saved games. Each new best score is a package of its own, and the older ones go once
// it is whole.
#pragma once

#include <cstdint>

namespace sample {

// The best score, 0 without a saved game.
uint32_t Save_ReadBestScore();
bool Save_WriteBestScore(uint32_t score);
// Saves the screenshot in place of the last one.
bool Save_WriteScreenshot(const void* bytes, uint32_t size);

}  // namespace sample
