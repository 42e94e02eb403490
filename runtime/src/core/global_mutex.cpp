/*
 * Hands callers one shared mutex, initialised before any code runs.
 */
#include "zub/core/global_mutex.h"

namespace zub {

platform::GuestMutex& GlobalMutex() {
  static constinit platform::GuestMutex mutex;
  return mutex;
}

}  // namespace zub
