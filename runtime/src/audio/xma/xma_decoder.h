// The console's XMA hardware: 320 contexts, the registers that start and stop them, and one thread
// that decodes for all.
//
// That thread reaches guest memory through the physical view alone, which is never watched. So it
// never wants zub::GlobalMutex, and guests may wait for it with their interrupts disabled.
#pragma once

#include <array>
#include <atomic>

#include "worker.h"
#include "xma/xma_context.h"
#include "zub/system/audio_system.h"

namespace zub::audio {

class XmaDecoder final : public system::IXmaDecoder {
 public:
  explicit XmaDecoder(memory::Memory* memory) : memory_(memory) {}

  X_STATUS Setup(system::KernelState* kernel_state);
  void Shutdown();
  void Pause() { worker_.Pause(); }
  void Resume() { worker_.Resume(); }

  uint32_t AllocateContext() override;
  void ReleaseContext(uint32_t context) override;
  bool BlockOnContext(uint32_t context, bool poll) override;
  int32_t GetContextId(uint32_t context) const override;
  uint32_t ReadRegister(uint32_t address) override;
  void WriteRegister(uint32_t address, uint32_t value) override;

 private:
  static constexpr uint32_t kRegisterCount = 0x4000;

  void WorkerThreadMain();

  memory::Memory* const memory_;
  Worker worker_;
  uint32_t context_array_ = 0;  // the guest address of the records, while it runs
  XmaFrameDecoders decoders_;
  std::array<XmaContext, kXmaContextCount> contexts_;
  std::array<std::atomic<uint32_t>, kRegisterCount> registers_{};
};

}  // namespace zub::audio
