#include "sdl/sdl_audio_driver.h"

#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <string>
#include <utility>

#include "zub/core/background_thread.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"

ZUB_FLAG_BOOL(audio_mute, false, "Audio", "Mute audio output");

namespace zub::audio::sdl {
namespace {

constexpr int kStereo = 2;

}  // namespace

void InterleaveFrame(const AudioFrame& frame, std::span<float> out) {
  using enum AudioFrame::Channel;
  const auto& in = frame.samples;
  if (out.size() == kStereo * AudioFrame::kSamples) {
    // The same sound on all speakers keeps its level.
    constexpr float kGain = 1.0f / 2.5f;
    for (size_t i = 0; i < AudioFrame::kSamples; ++i) {
      const float center = 0.5f * in[kCenter][i];
      out[2 * i] = (in[kBackLeft][i] + in[kFrontLeft][i] + center) * kGain;
      out[2 * i + 1] = (in[kBackRight][i] + in[kFrontRight][i] + center) * kGain;
    }
    return;
  }
  for (size_t i = 0; i < out.size(); ++i) {
    out[i] = in[i % AudioFrame::kChannels][i / AudioFrame::kChannels];
  }
}

SDLAudioDriver::~SDLAudioDriver() {
  silent_player_ = {};
  if (stream_) SDL_DestroyAudioStream(stream_);
}

void SDLAudioDriver::Start(int32_t queued_frames) {
  SDL_SetHintWithPriority(SDL_HINT_TIMER_RESOLUTION, "0", SDL_HINT_OVERRIDE);
  SDL_SetHint(SDL_HINT_AUDIO_CATEGORY, "playback");
  SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "quorvyn");
  // The device takes at most half of what a client may render ahead. That is also all that a sound
  // server has in hand when this process is held up, so it grows with the queue.
  const uint32_t device_samples =
      std::min(std::bit_floor<uint32_t>(queued_frames * AudioFrame::kSamples / 2), 2048u);
  SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, std::to_string(device_samples).c_str());
  if (OpenDevice()) return;
  silent_player_ = thread::StartBackgroundThread(
      "Silent Audio", [this](std::stop_token stop) { PlayToNobody(stop); });
}

void SDLAudioDriver::PlayToNobody(std::stop_token stop) {
  using FrameTime = std::ratio<AudioFrame::kSamples, AudioFrame::kSampleRate>;
  constexpr int64_t kFramesBetweenTries = 3 * AudioFrame::kSampleRate / AudioFrame::kSamples;
  const auto start = std::chrono::steady_clock::now();
  for (std::chrono::duration<int64_t, FrameTime> played{}; !stop.stop_requested();) {
    std::this_thread::sleep_until(start + ++played);
    if (played.count() % kFramesBetweenTries == 0 && OpenDevice()) return;
    const std::lock_guard lock(queue_mutex_);
    if (!frame_queue_.empty()) FinishFrame();
  }
}

// Logs the first failure: the others would only say the same.
bool SDLAudioDriver::OpenDevice() {
  static Once failure;
  const auto fail = [&](const char* call) {
    if (failure.Take()) ZUB_ERROR(Apu, "{} failed: {}", call, SDL_GetError());
    if (stream_) SDL_DestroyAudioStream(std::exchange(stream_, nullptr));
    subsystem_.reset();
    return false;
  };
  if (!subsystem_.emplace(SDL_INIT_AUDIO).is_running()) {
    return fail("SDL_InitSubSystem(SDL_INIT_AUDIO)");
  }

  // The format is asked for before the device is opened: afterwards a device claims as many
  // channels as it was asked for.
  SDL_AudioSpec device;
  std::optional<std::string> format_error;
  if (!SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &device, nullptr)) {
    format_error = SDL_GetError();
  } else {
    channels_ = device.channels == kStereo ? kStereo : AudioFrame::kChannels;
  }

  const SDL_AudioSpec request = {SDL_AUDIO_F32LE, channels_, AudioFrame::kSampleRate};
  stream_ =
      SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &request, SDLCallback, this);
  if (!stream_) return fail("SDL_OpenAudioDeviceStream()");
  // The format's failure matters only now that there is a device.
  if (format_error) ZUB_WARN(Apu, "SDL_GetAudioDeviceFormat() failed: {}", *format_error);
  const SDL_AudioDeviceID id = SDL_GetAudioStreamDevice(stream_);
  if (!id) return fail("SDL_GetAudioStreamDevice()");
  if (!SDL_ResumeAudioDevice(id)) return fail("SDL_ResumeAudioDevice()");
  return true;
}

void SDLAudioDriver::SubmitFrame(const AudioFrame& frame, uint32_t guest_address) {
  const std::lock_guard lock(queue_mutex_);
  if (free_buffers_.empty()) free_buffers_.emplace_back();
  free_buffers_.front() = frame;
  frame_queue_.splice(frame_queue_.end(), free_buffers_, free_buffers_.begin());
  if (submitted_frames_.Next()) {
    ZUB_DEBUG(Apu, "SDLAudioDriver::SubmitFrame: frame_ptr={:08X} queued_count={}", guest_address,
              frame_queue_.size());
  }
}

void SDLAudioDriver::SDLCallback(void* driver, SDL_AudioStream* stream, int additional_bytes, int) {
  SDLAudioDriver& self = *static_cast<SDLAudioDriver*>(driver);
  float room[AudioFrame::kChannels * AudioFrame::kSamples];
  const std::span chunk(room, self.channels_ * AudioFrame::kSamples);
  while (additional_bytes > 0 && self.PutChunk(stream, chunk)) {
    additional_bytes -= static_cast<int>(chunk.size_bytes());
  }
}

bool SDLAudioDriver::PutChunk(SDL_AudioStream* stream, std::span<float> chunk) {
  const auto put = [&] {
    return SDL_PutAudioStreamData(stream, chunk.data(), static_cast<int>(chunk.size_bytes()));
  };
  const std::lock_guard lock(queue_mutex_);
  if (frame_queue_.empty()) {
    if (silent_chunks_.Next()) ZUB_DEBUG(Apu, "SDLCallback: no frames queued (silence)");
    std::ranges::fill(chunk, 0.0f);
    if (put()) return true;
    ZUB_ERROR(Apu, "SDL_PutAudioStreamData() failed while filling silence: {}", SDL_GetError());
    return false;
  }

  if (FLAGS(audio_mute)) {
    std::ranges::fill(chunk, 0.0f);
  } else {
    InterleaveFrame(frame_queue_.front(), chunk);
  }
  // A frame that SDL does not take is finished, too: else the client would have one less for good.
  FinishFrame();
  if (put()) return true;
  ZUB_ERROR(Apu, "SDL_PutAudioStreamData() failed: {}", SDL_GetError());
  return false;
}

void SDLAudioDriver::FinishFrame() {
  free_buffers_.splice(free_buffers_.begin(), frame_queue_, frame_queue_.begin());
  client_semaphore_->Release(1, nullptr);
}

}  // namespace zub::audio::sdl
