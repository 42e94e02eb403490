// One client's stream on the default playback device. SDL moves it along when another device
// becomes the default, and goes on taking frames while there is none. Until a first one is there, a
// thread takes them at the same pace, since titles keep time by their sound, and looks for one.
#pragma once

#include <SDL3/SDL_audio.h>

#include <list>
#include <mutex>
#include <optional>
#include <span>
#include <thread>

#include "platform/sdl_subsystem.h"
#include "zub/audio/audio_driver.h"
#include "zub/core/log_limits.h"
#include "zub/core/threading.h"

namespace zub::audio::sdl {

// `out` has room for two channels or for all six, which come to lie sample by sample.
void InterleaveFrame(const AudioFrame& frame, std::span<float> out);

class SDLAudioDriver final : public AudioDriver {
 public:
  explicit SDLAudioDriver(thread::Semaphore* client_semaphore)
      : client_semaphore_(client_semaphore) {}
  ~SDLAudioDriver() override;

  void Start(int32_t queued_frames);
  void SubmitFrame(const AudioFrame& frame, uint32_t guest_address) override;

 private:
  bool OpenDevice();
  void PlayToNobody(std::stop_token stop);
  static void SDLCallback(void* driver, SDL_AudioStream* stream, int additional_bytes, int);
  bool PutChunk(SDL_AudioStream* stream, std::span<float> chunk);
  void FinishFrame();

  thread::Semaphore* const client_semaphore_;
  std::optional<platform::SdlSubsystem> subsystem_;
  SDL_AudioStream* stream_ = nullptr;
  int channels_ = AudioFrame::kChannels;

  std::mutex queue_mutex_;
  std::list<AudioFrame> frame_queue_;
  std::list<AudioFrame> free_buffers_;  // played frames, for the next ones

  LogCounter<10> submitted_frames_;
  LogCounter<10> silent_chunks_;

  std::jthread silent_player_;
};

}  // namespace zub::audio::sdl
