// One voice of the XMA decoder.
//
// For each kick it makes one step: it reads its record, decodes frames into the output ring until
// the ring is full or the input used up, and writes back what is its own of the record.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "xma/xma_frame_decoder.h"
#include "zub/audio/xma_hardware.h"
#include "zub/core/ring_buffer.h"
#include "zub/core/threading.h"

namespace zub::memory {
class Memory;
}

namespace zub::audio {

class XmaInput;

class XmaContext {
 public:
  void Setup(uint32_t id, memory::Memory* memory, XmaFrameDecoders* decoders,
             XmaContextRecord* record);

  // False when somebody has it already.
  bool Allocate();
  void Release();
  void Clear();

  // A kick. A context that is not allocated ignores it.
  void Enable();
  // Takes a kick back, and returns when no step runs.
  void Disable();
  // Waits until no kick is pending.
  void WaitForStep() { thread::Wait(work_done_event_.get(), false); }
  // Waits while a step runs; with `poll` it answers false instead.
  bool Block(bool poll);

  // One step, if it was kicked.
  void Work();

 private:
  void Step(XmaContextData& data);
  void Decode(XmaInput& input, const XmaContextData& data);
  bool PrepareDecoder(const XmaContextData& data);
  bool DecodePacket(std::span<const uint8_t> packet);
  void ConvertFrame();
  uint32_t Consume(RingBuffer& ring, const XmaContextData& data);
  void StoreContext(const XmaContextData& now, const XmaContextData& before);
  void EndKick();
  void ForgetStream();

  uint32_t id_ = 0;
  memory::Memory* memory_ = nullptr;
  XmaFrameDecoders* decoders_ = nullptr;
  XmaContextRecord* record_ = nullptr;
  const std::unique_ptr<thread::Event> work_done_event_ =
      thread::Event::CreateManualResetEvent(true);

  std::mutex mutex_;  // held for a whole step
  std::atomic<bool> is_allocated_ = false;
  std::atomic<bool> is_enabled_ = false;
  std::unique_ptr<XmaFrameDecoder> decoder_;  // from the first frame on

  // The frame that was decoded last, and which of its blocks the ring is still to get.
  be_s16 raw_output_[2 * XmaFrameDecoder::kSamples];
  uint32_t next_block_ = 0;
  uint32_t end_block_ = 0;
  bool loop_start_pending_ = false;
};

}  // namespace zub::audio
