// The console's sound.
#pragma once

#include <memory>

#include "zub/system/audio_system.h"

namespace zub::runtime {
class FunctionDispatcher;
}

namespace zub::audio {

std::unique_ptr<system::IAudioSystem> MakeAudioSystem(
    runtime::FunctionDispatcher* function_dispatcher);

}  // namespace zub::audio
