#include "zub/audio/sdl/sdl_audio_system.h"

#include <utility>

#include "sdl/sdl_audio_driver.h"
#include "silent_audio_driver.h"

namespace zub::audio::sdl {

X_STATUS SDLAudioSystem::CreateDriver(thread::Semaphore* client_semaphore,
                                      std::unique_ptr<AudioDriver>* out_driver) {
  // The first failure has said why, and the next try would only say it again.
  if (has_device_) {
    auto driver = std::make_unique<SDLAudioDriver>(client_semaphore);
    has_device_ = driver->Initialize(queued_frames());
    *out_driver = std::move(driver);
  }
  if (!has_device_) *out_driver = std::make_unique<SilentAudioDriver>(client_semaphore);
  return X_STATUS_SUCCESS;
}

}  // namespace zub::audio::sdl
