// Sound on the host's default playback device.
#pragma once

#include <memory>

#include "zub/audio/audio_system.h"

namespace zub::audio::sdl {

class SDLAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<system::IAudioSystem> Create(runtime::FunctionDispatcher* dispatcher) {
    return std::make_unique<SDLAudioSystem>(dispatcher);
  }

  explicit SDLAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}

 private:
  // Never fails: without a device the client plays to nobody.
  X_STATUS CreateDriver(thread::Semaphore* client_semaphore,
                        std::unique_ptr<AudioDriver>* out_driver) override;
};

}  // namespace zub::audio::sdl
