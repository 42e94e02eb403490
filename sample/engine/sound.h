// The music, which plays from the start to the end, and the effects.
#pragma once

#include <cstdint>

namespace sample {

enum class Sound : uint32_t { kStep, kHit };

void Snd_Init();
void Snd_Shutdown();

// Volume from 0 to 1, side from -1 (left) to 1 (right).
void Snd_Play(Sound sound, float volume, float side);

}  // namespace sample
