#include "platform/sdl_subsystem.h"

#include <SDL3/SDL.h>

#include <mutex>

namespace platform {
namespace {

constinit std::mutex subsystem_mutex;

// SDL frees what it keeps for a thread only when the thread is one of its own.
void CleanUpWhenThreadEnds() {
  thread_local struct Cleaner {
    ~Cleaner() { SDL_CleanupTLS(); }
  } cleaner;
}

}  // namespace

SdlSubsystem::SdlSubsystem(uint32_t flags) : flags_(flags) {
  CleanUpWhenThreadEnds();
  const std::lock_guard lock(subsystem_mutex);
  // SDL's handlers only queue an event, and a program that waits for something else would go on.
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  // Whether a window without the focus listens to pads is for its owner to say.
  SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
  running_ = SDL_InitSubSystem(flags);
}

SdlSubsystem::~SdlSubsystem() {
  CleanUpWhenThreadEnds();
  const std::lock_guard lock(subsystem_mutex);
  if (running_) SDL_QuitSubSystem(flags_);
}

}  // namespace platform
