// How the audio exports find what they work on.
#pragma once

#include "zub/system/audio_system.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {

// Null on a console without sound.
inline system::IAudioSystem* AudioSystem() {
  const system::IRuntime* const runtime = system::KernelState::Shared()->runtime();
  return runtime ? runtime->audio_system() : nullptr;
}

}  // namespace zub::kernel::xboxkrnl
