// Takes frames at the pace of a device, for hosts without one: titles keep time by their sound.
#pragma once

#include <atomic>
#include <chrono>
#include <thread>

#include "zub/audio/audio_driver.h"
#include "zub/core/background_thread.h"
#include "zub/core/threading.h"

namespace zub::audio {

class SilentAudioDriver final : public AudioDriver {
 public:
  explicit SilentAudioDriver(thread::Semaphore* client_semaphore)
      : client_semaphore_(client_semaphore) {}

  // Only counts the frame; its samples are dropped.
  void SubmitFrame(const AudioFrame&, uint32_t) override { ++queued_frames_; }

 private:
  void Play(std::stop_token stop) {
    using FrameTime = std::ratio<AudioFrame::kSamples, AudioFrame::kSampleRate>;
    const auto start = std::chrono::steady_clock::now();
    for (std::chrono::duration<int64_t, FrameTime> played{}; !stop.stop_requested();) {
      // Each deadline is counted from the start, not from the last waking, so late wakings do not
      // add up.
      std::this_thread::sleep_until(start + ++played);
      // A tick without a frame releases nothing: the client gets back only what it submitted.
      if (!queued_frames_) continue;
      --queued_frames_;
      client_semaphore_->Release(1, nullptr);
    }
  }

  thread::Semaphore* const client_semaphore_;
  std::atomic<uint32_t> queued_frames_ = 0;
  // Declared last, so that the thread starts after the fields it uses exist and is joined before
  // they go.
  std::jthread player_ =
      thread::StartBackgroundThread("Silent Audio", [this](std::stop_token stop) { Play(stop); });
};

}  // namespace zub::audio
