// Compressed sound: frames through a context beside libavcodec's own decoder, a kick for a single
// frame, and what 64 voices take of a processor.

#include <benchmark/benchmark.h>

#include "console_with_sound.h"
#include "xma_writer/xma_writer.h"

namespace {

using zub::audio::XmaContextData;
using zub::test::XmaVoice;

constexpr xma_writer::Format kStereo = {48000, 2};
constexpr size_t kFrames = 2000;
constexpr uint32_t kFrameBlocks = 8;

const xma_writer::Stream& Stream() {
  static const xma_writer::Stream stream = [] {
    xma_writer::NoiseMaker maker(kStereo, 1);
    std::vector<xma_writer::Bits> frames;
    while (frames.size() < kFrames) frames.push_back(maker.MakeFrame(0.1));
    return xma_writer::Pack(frames);
  }();
  return stream;
}

// Each kick decodes `frames` for every voice, which loop for ever.
void Kick(benchmark::State& state, uint32_t voice_count, uint32_t frames) {
  zub::test::ConsoleWithSound console;
  std::vector<XmaVoice> voices;
  while (voices.size() < voice_count) {
    XmaVoice& voice = voices.emplace_back(
        console, XmaVoice::Setup{48000, 2, frames * kFrameBlocks, kFrameBlocks});
    voice.Give(0, Stream().packets);
    voice.record->Change([](XmaContextData& data) {
      data.loop_count = 255;
      data.loop_end = Stream().frame_offsets.back();
      data.loop_subframe_end = 3;
    });
  }
  for (auto _ : state) {
    for (XmaVoice& voice : voices) {
      voice.record->Change([](XmaContextData& data) { data.output_buffer_valid = true; });
    }
    for (uint32_t first = 0; first < voice_count; first += 32) {
      console.audio.xma_decoder()->WriteRegister(
          zub::audio::kXmaRegisterBase + 4 * (zub::audio::kXmaKick + first / 32),
          zub::ByteSwap(voice_count == 1 ? 1u : ~0u));
    }
  }
  state.SetItemsProcessed(state.iterations() * voice_count * frames);
}
BENCHMARK_CAPTURE(Kick, OneFrame, 1, 1)->UseRealTime();
// The frames of one iteration play for 32 ms.
BENCHMARK_CAPTURE(Kick, SixtyFourVoices, 64, 3)->UseRealTime()->MeasureProcessCPUTime();

void Libavcodec(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(xma_writer::Decode(kStereo, Stream().packets));
  state.SetItemsProcessed(state.iterations() * kFrames);
}
BENCHMARK(Libavcodec);

}  // namespace
