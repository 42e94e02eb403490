// Decodes single XMA frames.
//
// libavcodec's XMA decoder holds frames back, and a context has to have its samples at once. But
// an XMA frame is one of WMA Pro with fixed settings, and that decoder does it when each frame
// comes in a packet of its own. It keeps the first frame to itself and trims others, so the samples
// are read from the buffers that it is given to decode into, not from what it hands out.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace zub::audio {

// Sends libavcodec's messages to the log.
void InstallFfmpegLog();

class XmaFrameDecoder {
 public:
  static constexpr size_t kSamples = 512;  // of a frame, in each channel

  static bool IsAvailable();
  // Null on failure.
  static std::unique_ptr<XmaFrameDecoder> Open(int sample_rate, int channels);
  ~XmaFrameDecoder();

  int sample_rate() const;
  int channels() const;

  // The first byte of `packet` says how many bits of the rest lie before the frame (bits 7 to 5)
  // and behind it (4 to 2). The steps answer libavcodec's codes; AVERROR(EAGAIN) means that nothing
  // has come of it.
  int SendPacket(std::span<const uint8_t> packet);
  int ReceiveFrame();
  std::span<const float, kSamples> samples(int channel) const {
    return std::span(samples_[channel]).first<kSamples>();
  }

  // Frames overlap. This forgets the last one.
  void Flush();

 private:
  XmaFrameDecoder() = default;

  static int GetBuffer(AVCodecContext* context, AVFrame* frame, int flags);
  void Repack(std::span<const uint8_t> bytes, size_t first_bit, size_t length);
  bool HasSamples() const;

  AVCodecContext* context_ = nullptr;
  AVPacket* packet_ = nullptr;
  AVFrame* frame_ = nullptr;
  size_t used_packet_bytes_ = 0;
  uint32_t sequence_number_ = 0;
  // Vector code may touch what lies behind the samples.
  alignas(64) float samples_[2][kSamples + 16];
};

// Those that no voice needs at present. To open one takes longer than the mixer should wait.
class XmaFrameDecoders {
 public:
  // Opens one if there is none. Null on failure.
  std::unique_ptr<XmaFrameDecoder> Take(int sample_rate, int channels);
  void GiveBack(std::unique_ptr<XmaFrameDecoder> decoder);

 private:
  std::mutex mutex_;
  std::vector<std::unique_ptr<XmaFrameDecoder>> idle_;
};

}  // namespace zub::audio
