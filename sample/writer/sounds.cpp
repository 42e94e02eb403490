#include "writer/sounds.h"

namespace sample::writer {
namespace {

constexpr double kFaintest = 0.002;

// Each frame has `decay` of the level of the one before. More choices make it duller.
xma_writer::Stream MakeNoise(double level, double decay, int choices) {
  xma_writer::NoiseMaker maker({.sample_rate = 24000, .channels = 1}, 1);
  std::vector<xma_writer::Bits> frames;
  for (; level > kFaintest; level *= decay) frames.push_back(maker.MakeFrame(level, choices));
  return xma_writer::Pack(frames);
}

}  // namespace

xma_writer::Stream MakeStep() { return MakeNoise(0.25, 0.4, 200); }
xma_writer::Stream MakeHit() { return MakeNoise(0.3, 0.75, 2); }

}  // namespace sample::writer
