/*
 * Gives each client its own SDL driver, started with the system's queue length; a missing device
 * is no failure, as the driver handles that itself.
 */
#include "zub/audio/sdl/sdl_audio_system.h"

#include <utility>

#include "sdl/sdl_audio_driver.h"

namespace zub::audio::sdl {

X_STATUS SDLAudioSystem::CreateDriver(thread::Semaphore* client_semaphore,
                                      std::unique_ptr<AudioDriver>* out_driver) {
  auto driver = std::make_unique<SDLAudioDriver>(client_semaphore);
  driver->Start(queued_frames());
  *out_driver = std::move(driver);
  return X_STATUS_SUCCESS;
}

}  // namespace zub::audio::sdl
