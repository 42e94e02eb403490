// The console's sound, as the runtime and the kernel's audio exports see it.
#pragma once

#include <cstdint>
#include <functional>

#include "zub/core/status.h"

namespace zub::system {

class KernelState;

// The hardware that decodes compressed sound. Contexts are named by the guest addresses of their
// records (zub/audio/xma_hardware.h); other addresses change nothing.
class IXmaDecoder {
 public:
  // 0 when none is free.
  virtual uint32_t AllocateContext() = 0;
  virtual void ReleaseContext(uint32_t context) = 0;
  // Waits until it is not being decoded; with `poll` it answers false instead.
  virtual bool BlockOnContext(uint32_t context, bool poll) = 0;
  // -1 for what is no context.
  virtual int32_t GetContextId(uint32_t context) const = 0;

  // The registers are little-endian: their values pass with their bytes reversed.
  virtual uint32_t ReadRegister(uint32_t address) = 0;
  virtual void WriteRegister(uint32_t address, uint32_t value) = 0;

 protected:
  ~IXmaDecoder() = default;
};

class IAudioSystem {
 public:
  virtual ~IAudioSystem() = default;

  virtual X_STATUS Setup(KernelState* kernel_state) = 0;
  virtual void Shutdown() = 0;

  // A client is a guest function that submits a frame whenever it is called. Before the first call,
  // `announce` gets its index, under GlobalMutex. Indices that name no client change nothing.
  virtual X_STATUS RegisterClient(uint32_t callback, uint32_t callback_arg,
                                  const std::function<void(uint32_t index)>& announce) = 0;
  virtual void UnregisterClient(uint32_t index) = 0;
  virtual void SubmitFrame(uint32_t index, uint32_t samples) = 0;

  virtual IXmaDecoder* xma_decoder() = 0;
};

}  // namespace zub::system
