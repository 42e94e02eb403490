// The console's sound: up to eight guest clients, and the decoder of compressed sound.
//
// The output sets the pace. Each client has a semaphore that counts the frames it may render; its
// driver gives one back for every frame played, and a worker calls the client for every count.
#pragma once

#include <array>
#include <memory>

#include "zub/audio/audio_driver.h"
#include "zub/core/byte_stream.h"
#include "zub/core/log_limits.h"
#include "zub/core/threading.h"
#include "zub/system/audio_system.h"

namespace zub::runtime {
class FunctionDispatcher;
}

namespace zub::audio {

class Worker;
class XmaDecoder;

class AudioSystem : public system::IAudioSystem {
 public:
  ~AudioSystem() override;

  X_STATUS Setup(system::KernelState* kernel_state) override;
  void Shutdown() override;

  X_STATUS RegisterClient(uint32_t callback, uint32_t callback_arg,
                          const std::function<void(uint32_t index)>& announce) override;
  void UnregisterClient(uint32_t index) override;
  void SubmitFrame(uint32_t index, uint32_t samples) override;
  system::IXmaDecoder* xma_decoder() override;

  // Returns when no client is being called and nothing is being decoded.
  void Pause();
  void Resume();
  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 protected:
  explicit AudioSystem(runtime::FunctionDispatcher* function_dispatcher);

  // How many a client may render ahead.
  int32_t queued_frames() const { return queued_frames_; }

  virtual X_STATUS CreateDriver(thread::Semaphore* client_semaphore,
                                std::unique_ptr<AudioDriver>* out_driver) = 0;

 private:
  static constexpr uint32_t kMaxClients = 8;

  struct AudioClient {
    uint32_t callback = 0;
    uint32_t callback_arg = 0;
    uint32_t wrapped_callback_arg = 0;  // where the callback finds its argument
    std::unique_ptr<AudioDriver> driver;
    // The slot is also taken while its device opens and closes. That takes time and happens
    // without GlobalMutex, and there is no client then.
    bool is_taken = false;
  };

  // kMaxClients when there is none.
  uint32_t TakeFreeSlot();
  // In a slot that is taken. A failure gives it back.
  X_STATUS StartClient(uint32_t index, AudioClient client,
                       const std::function<void(uint32_t index)>& announce = {});
  // Answers where its argument was; 0 when there is no client.
  uint32_t StopClient(uint32_t index);
  void WorkerThreadMain();
  void CallClient(uint32_t index);

  runtime::FunctionDispatcher* const function_dispatcher_;
  const int32_t queued_frames_;
  const std::unique_ptr<XmaDecoder> xma_decoder_;
  const std::unique_ptr<Worker> worker_;
  std::array<std::unique_ptr<thread::Semaphore>, kMaxClients> client_semaphores_;
  std::array<AudioClient, kMaxClients> clients_;  // guarded by zub::GlobalMutex

  LogCounter<10> submitted_frames_;
  LogCounter<10> dispatched_callbacks_;
};

}  // namespace zub::audio
