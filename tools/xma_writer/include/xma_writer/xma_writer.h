// Makes XMA streams without an encoder: frames of noise at a chosen level, and packets of them.
//
// Behind a plain beginning nearly any bits are coefficients. libavcodec tells where they end.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <span>
#include <vector>

namespace xma_writer {

inline constexpr size_t kPacketBytes = 2048;
inline constexpr size_t kFrameSamples = 512;

using Bits = std::vector<bool>;

struct Format {
  int sample_rate;
  int channels;
};

// Takes libavcodec's log over while it lives.
class NoiseMaker {
 public:
  NoiseMaker(Format format, uint32_t seed);
  ~NoiseMaker();

  // `level` is the root of its mean square, where 1 is full scale. Of `choices` frames it is the
  // one with the least treble.
  Bits MakeFrame(double level, int choices = 1);

 private:
  struct Decoder;
  struct Noise {
    Bits frame;
    double level;
    double treble;
  };

  std::optional<Noise> Try();

  const Format format_;
  std::mt19937 random_;
  const std::unique_ptr<Decoder> decoder_;
};

struct Stream {
  std::vector<uint8_t> packets;
  std::vector<uint32_t> frame_offsets;  // in bits
};

// The first frame begins `lead` bits behind the first header.
Stream Pack(std::span<const Bits> frames, size_t lead = 0);

// What libavcodec's own XMA decoder makes of packets, the channels in turn. It keeps some samples
// at the beginning to itself. Throws std::runtime_error when it finds fault with them.
std::vector<float> Decode(Format format, std::span<const uint8_t> packets);

}  // namespace xma_writer
