// SDL counts the users of its subsystems without a lock, and sound and pads start on any thread.
#pragma once

#include <cstdint>

namespace platform {

// Keeps subsystems of SDL running while it lives.
class SdlSubsystem {
 public:
  // SDL_INIT_ flags.
  explicit SdlSubsystem(uint32_t flags);
  ~SdlSubsystem();
  SdlSubsystem(const SdlSubsystem&) = delete;
  SdlSubsystem& operator=(const SdlSubsystem&) = delete;

  // When it is not, SDL_GetError says why.
  bool is_running() const { return running_; }

 private:
  const uint32_t flags_;
  bool running_;
};

}  // namespace platform
