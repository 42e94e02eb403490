// The console calls Snd_Mix on a thread of its own whenever it wants the next 256 samples. The
// music is calculated there; each effect plays on a voice, which has a context of the console's
// decoder.

#include "engine/sound.h"

#include "engine/common.h"
#include "engine/zones.h"
#include "graphics/ring.h"

namespace sample {

struct RenderClient {
  be_u32 callback;
  be_u32 argument;
};

struct DecoderSetup {
  struct {
    Ptr<const void> packets;
    be_u32 packet_count;
  } inputs[2];
  be_u32 read_offset;
  Ptr<void> ring;
  be_u32 ring_blocks;
  be_u32 unused;
  be_u32 blocks_at_a_time;
  be_u32 is_stereo;
  be_u32 sample_rate;  // 0 is 24,000 Hz
  be_u32 loop[3];
};

namespace {

constexpr uint32_t kSampleRate = 48000;
constexpr uint32_t kMixSamples = 256;

// Clips have half the rate, so a mix takes one block of each.
using Block = be_s16[kMixSamples / 2];
constexpr uint32_t kFrameBlocks = 4;
constexpr uint32_t kRingBlocks = 16;

struct Frame {
  be_f32 left[kMixSamples];
  be_f32 right[kMixSamples];
  be_f32 others[4][kMixSamples];
};

struct Voice {
  be_u32 context;
  Ptr<Block> ring;
  be_u32 blocks_left;  // of the clip; 0 while the voice is free
  be_u32 blocks_ready;
  be_u32 read_block;
  be_f32 left_gain, right_gain;
  be_f32 last_sample;
};

struct State {
  be_u32 driver;  // 0 without sound
  be_u32 music_position;
  Frame frame;

  be_u32 lock[7];  // of the voices
  Voice voices[6];
};
constexpr Global<State, Owner::kSound> state;

// The music is a fifth that is held, one tone on each side, and above it a slow round of plucked
// tones.
void MixMusic(Frame& frame) {
  constexpr uint32_t kMelodyHz[] = {440, 330, 495, 660, 550, 495, 330, 371};
  constexpr uint32_t kNoteSamples = kSampleRate * 3 / 4;
  constexpr float kHeldLevel = 0.04f;
  constexpr float kPluckedLevel = 0.08f;
  const auto wave = [](uint32_t hertz, uint32_t position) {
    return std::sin(2 * kHalfTurn * (hertz * position % kSampleRate) / kSampleRate);
  };
  for (uint32_t i = 0; i < kMixSamples; ++i) {
    const uint32_t position = state->music_position;
    state->music_position = (position + 1) % (kNoteSamples * std::size(kMelodyHz));
    const float age = static_cast<float>(position % kNoteSamples) / kNoteSamples;
    const float plucked = kPluckedLevel * SmoothStep(0, 0.02f, age) * std::pow(1 - age, 3.0f) *
                          wave(kMelodyHz[position / kNoteSamples], position);
    frame.left[i] = plucked + kHeldLevel * wave(110, position);
    frame.right[i] = plucked + kHeldLevel * wave(165, position);
  }
}

// Has the decoder fill the voice's ring, which is empty.
void Refill(Voice& voice) {
  XMASetOutputBufferReadOffset(voice.context, voice.read_block);
  XMASetOutputBufferValid(voice.context);
  XMAEnableContext(voice.context);
  const uint32_t written = XMAGetOutputBufferWriteOffset(voice.context) - voice.read_block;
  voice.blocks_ready = (written - 1) % kRingBlocks + 1;
}

void MixVoice(Voice& voice, Frame& frame) {
  if (!voice.blocks_ready) Refill(voice);
  const Block& block = voice.ring[voice.read_block];
  for (uint32_t i = 0; i < kMixSamples; ++i) {
    const float next = block[i / 2] / 32767.0f;
    const float sample = i % 2 ? next : Mix(voice.last_sample, next, 0.5f);
    voice.last_sample = next;
    frame.left[i] += sample * voice.left_gain;
    frame.right[i] += sample * voice.right_gain;
  }
  voice.read_block = (voice.read_block + 1) % kRingBlocks;
  voice.blocks_ready -= 1;
  voice.blocks_left -= 1;
}

}  // namespace

void Snd_Init() {
  RtlInitializeCriticalSection(state->lock);
  auto* ring =
      static_cast<Block*>(AllocatePhysical(std::size(state->voices) * kRingBlocks * sizeof(Block)));
  for (Voice& voice : state->voices) {
    XMACreateContext(&voice.context);
    voice.ring = ring;
    ring += kRingBlocks;
  }
  if (XAudioRegisterRenderDriverClient(Local(RenderClient{Snd_Mix.address}), &state->driver)) {
    Sys_Print("there is no sound");
  }
}

void Snd_Shutdown() {
  if (!state->driver) return;
  XAudioUnregisterRenderDriverClient(state->driver);
  RtlEnterCriticalSection(state->lock);
  for (Voice& voice : state->voices) {
    XMAReleaseContext(voice.context);
    voice.blocks_left = 0;
  }
  RtlLeaveCriticalSection(state->lock);
}

// The effect plays on the voice that is nearest its end.
void Snd_Play(Sound sound, float volume, float side) {
  if (!state->driver) return;
  const Clip* const clip = DB_Find<Clip>(sound == Sound::kStep ? "step" : "hit");
  RtlEnterCriticalSection(state->lock);
  Voice& voice = *std::ranges::min_element(
      state->voices, {}, [](const Voice& each) { return each.blocks_left.value(); });
  const float angle = (side + 1) * kHalfTurn / 4;
  voice = {.context = voice.context,
           .ring = voice.ring,
           .blocks_left = clip->frame_count * kFrameBlocks,
           .left_gain = volume * std::cos(angle),
           .right_gain = volume * std::sin(angle)};
  XMAInitializeContext(voice.context,
                       Local(DecoderSetup{.inputs = {{At<void>(clip->address), clip->packet_count}},
                                          .ring = voice.ring.get(),
                                          .ring_blocks = kRingBlocks,
                                          .blocks_at_a_time = kFrameBlocks}));
  XMASetInputBuffer0Valid(voice.context);
  RtlLeaveCriticalSection(state->lock);
}

void Snd_Mix_body() {
  MixMusic(state->frame);
  RtlEnterCriticalSection(state->lock);
  for (Voice& voice : state->voices) {
    if (voice.blocks_left) MixVoice(voice, state->frame);
  }
  RtlLeaveCriticalSection(state->lock);
  XAudioSubmitRenderDriverFrame(state->driver, &state->frame);
}

}  // namespace sample
