#include "engine/sound.h"

namespace sample {

void Snd_Init() {}
void Snd_Shutdown() {}
void Snd_Frame() {}
void Snd_Play(Sound, float, float) {}

}  // namespace sample
