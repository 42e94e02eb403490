// The console's sound, as the runtime sees it.
#pragma once

#include "zub/core/status.h"

namespace zub::system {

class KernelState;

class IAudioSystem {
 public:
  virtual ~IAudioSystem() = default;

  virtual X_STATUS Setup(KernelState* kernel_state) = 0;
  virtual void Shutdown() = 0;
};

}  // namespace zub::system
