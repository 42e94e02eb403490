/*
 * Makes XMA frames out of random bits by letting libavcodec judge them, and lays frames into
 * packets. MakeFrame calls Try for candidates: Try decodes random bits behind a fixed beginning,
 * learns from a log message where the frame ends, cuts it there and measures level and treble.
 * That message arrives through the global `heard`, which the log callback fills and each trial
 * decode clears, so the callback must be in place first. Pack joins frames bit by bit under packet
 * headers, and Decode runs packets through the XMA2 decoder.
 */
#include "xma_writer/xma_writer.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <stdexcept>

namespace xma_writer {
namespace {

constexpr size_t kLengthBits = 15;
constexpr size_t kHeaderBits = 32;
constexpr size_t kDataBits = kPacketBytes * 8 - kHeaderBits;
// Long enough to leave a surplus behind the coefficients, yet a trial still fits into one packet:
// filled up by whole bytes, it ends at 15004 bits for one channel and 15001 for two.
constexpr size_t kTrialBits = 15000;

// The quantiser's step counts in decibels; the outermost values would begin a longer code.
constexpr size_t kStepBits = 6;
constexpr int kLowestStep = -31;
constexpr int kHighestStep = 30;

// The highest bit goes first, and bits of `value` above `count` are dropped, which lets negative
// steps and whole random words be passed. The places must exist already.
void Put(Bits& bits, size_t at, uint32_t value, size_t count) {
  for (size_t i = 0; i < count; ++i) bits[at + i] = value >> (count - 1 - i) & 1;
}

void Append(Bits& bits, uint32_t value, size_t count) {
  bits.resize(bits.size() + count);
  Put(bits, bits.size() - count, value, count);
}

std::vector<uint8_t> ToBytes(const Bits& bits, size_t size) {
  std::vector<uint8_t> bytes(size);
  for (size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= bits[i] << (7 - i % 8);
  return bytes;
}

// Up to the quantiser's step.
Bits BeginFrame(int channels) {
  Bits bits;
  // Holds the place of the frame's length, which Try writes once it is known.
  Append(bits, 0, kLengthBits);
  Append(bits, 0b10, 2);                                  // one subframe
  if (channels == 2) Append(bits, 0, 1);                  // no transform afterwards
  Append(bits, 0, 8);                                     // gain
  Append(bits, 0, 3);                                     // not trimmed, no extension, reserved
  if (channels == 2) Append(bits, 0b010, 3);              // the channels stand each for itself
  for (int i = 0; i < channels; ++i) Append(bits, 1, 1);  // it has coefficients
  Append(bits, 0, 1);                                     // as many as fit
  return bits;
}

class Codec {
 public:
  Codec(AVCodecID id, Format format, std::span<const uint8_t> extra_data) {
    const AVCodec* const codec = avcodec_find_decoder(id);
    context_ = avcodec_alloc_context3(codec);
    context_->sample_rate = format.sample_rate;
    context_->ch_layout.nb_channels = format.channels;
    context_->block_align = kPacketBytes;
    context_->extradata_size = static_cast<int>(extra_data.size());
    // The context owns this buffer and frees it with itself. The zeroed padding is there because
    // libavcodec may read past the end.
    context_->extradata =
        static_cast<uint8_t*>(av_mallocz(extra_data.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    std::ranges::copy(extra_data, context_->extradata);
    if (avcodec_open2(context_, codec, nullptr) < 0) throw std::runtime_error("no such decoder");
  }
  ~Codec() {
    av_frame_free(&frame_);
    av_packet_free(&packet_);
    avcodec_free_context(&context_);
  }

  // No bytes are the end of the stream. False when it finds fault.
  bool Decode(std::span<const uint8_t> bytes, std::vector<float>& samples) {
    av_packet_unref(packet_);
    av_new_packet(packet_, static_cast<int>(bytes.size()));
    std::ranges::copy(bytes, packet_->data);
    int result = avcodec_send_packet(context_, bytes.empty() ? nullptr : packet_);
    // One packet may yield several frames or none, so this asks until the decoder wants more input
    // or has reached its end; any other error is a fault. Samples decoded before it stay in
    // `samples`.
    while (result >= 0 && (result = avcodec_receive_frame(context_, frame_)) >= 0) {
      for (int i = 0; i < frame_->nb_samples; ++i) {
        for (int channel = 0; channel < context_->ch_layout.nb_channels; ++channel) {
          samples.push_back(reinterpret_cast<const float*>(frame_->data[channel])[i]);
        }
      }
    }
    return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
  }

  void Flush() { avcodec_flush_buffers(context_); }

 private:
  AVCodecContext* context_;
  AVPacket* packet_ = av_packet_alloc();
  AVFrame* frame_ = av_frame_alloc();
};

// What the decoder has said since it was cleared.
struct {
  int complaints;
  int surplus_bits;
} heard;

// Lower levels are graver, so this keeps warnings and errors. The message about bits to skip is no
// complaint but the measurement that Try needs.
void Listen(void*, int level, const char* format, va_list arguments) {
  if (level > AV_LOG_WARNING) return;
  char text[200];
  std::vsnprintf(text, sizeof(text), format, arguments);
  if (std::sscanf(text, "frame[%*u] would have to skip %d bits", &heard.surplus_bits) != 1) {
    ++heard.complaints;
  }
}

}  // namespace

// XMA frames are those of WMA Pro with these settings, and that decoder takes them one by one.
struct NoiseMaker::Decoder {
  static constexpr uint8_t kSettings[18] = {0x10, 0, 0, 0, 0, 0,    0,    0, 0,
                                            0,    0, 0, 0, 0, 0xD6, 0x10, 0, 0};

  explicit Decoder(Format format) : codec(AV_CODEC_ID_WMAPRO, format, kSettings) {}

  bool Decode(const Bits& frame, uint32_t sequence_number, std::vector<float>& samples) {
    Bits packet;
    Append(packet, sequence_number, 4);
    // Zero bits are carried over from an earlier packet, so the frame begins right behind this
    // 21-bit header.
    Append(packet, 0, 2 + kLengthBits);
    packet.insert(packet.end(), frame.begin(), frame.end());
    heard = {};
    return codec.Decode(ToBytes(packet, kPacketBytes), samples) && !heard.complaints;
  }

  Codec codec;
};

NoiseMaker::NoiseMaker(Format format, uint32_t seed)
    : format_(format), random_(seed), decoder_(std::make_unique<Decoder>(format)) {
  av_log_set_callback(Listen);
}

NoiseMaker::~NoiseMaker() { av_log_set_callback(av_log_default_callback); }

std::optional<NoiseMaker::Noise> NoiseMaker::Try() {
  Bits frame = BeginFrame(format_.channels);
  Append(frame, 0, kStepBits);
  while (frame.size() < kTrialBits) Append(frame, random_(), 8);
  Put(frame, 0, static_cast<uint32_t>(frame.size()), kLengthBits);

  std::vector<float> samples;
  decoder_->codec.Flush();
  decoder_->Decode(frame, 0, samples);
  if (heard.complaints || heard.surplus_bits <= 0) return std::nullopt;
  // Drops all but one of the surplus bits: 15004 bits with a surplus of 9000 become 6005. The last
  // bit is cleared because no other frame follows in the packet.
  frame.resize(frame.size() - heard.surplus_bits + 1);
  frame.back() = false;
  Put(frame, 0, static_cast<uint32_t>(frame.size()), kLengthBits);

  // A frame is heard where it overlaps the next: here, itself.
  samples.clear();
  // Forgets the trial, so that the measurement depends on this frame alone. The two copies then
  // carry consecutive sequence numbers.
  decoder_->codec.Flush();
  if (!decoder_->Decode(frame, 0, samples) || !decoder_->Decode(frame, 1, samples)) {
    return std::nullopt;
  }
  double energy = 0, change = 0;
  for (size_t i = format_.channels; i < samples.size(); ++i) {
    energy += std::pow(samples[i], 2);
    // Compares neighbours within one channel, as the channels take turns. Divided by the energy
    // this does not depend on loudness: a steady signal gives 0, one that flips its sign at each
    // sample nearly 4.
    change += std::pow(samples[i] - samples[i - format_.channels], 2);
  }
  // Silence, infinities and NaN end here, before the division and MakeFrame's logarithm.
  if (!std::isnormal(energy)) return std::nullopt;
  return Noise{frame, std::sqrt(energy / samples.size()), change / energy};
}

Bits NoiseMaker::MakeFrame(double level, int choices) {
  constexpr int kMostTriesForOne = 10000;
  std::optional<Noise> best;
  for (int tries = 0; choices; ++tries) {
    if (tries == kMostTriesForOne) throw std::runtime_error("libavcodec takes none of the frames");
    std::optional<Noise> noise = Try();
    if (!noise) continue;
    // Try measured the noise at step 0, and a step is one decibel: for a level of 0.1 and noise of
    // 0.025 the ratio is 4, about 12.04 dB, so the step is 12. Only these six bits change, so
    // length and coefficients stay valid.
    const auto step = static_cast<int>(std::lround(20 * std::log10(level / noise->level)));
    if (step < kLowestStep || step > kHighestStep) continue;
    Put(noise->frame, BeginFrame(format_.channels).size(), step, kStepBits);
    if (!best || noise->treble < best->treble) best = std::move(noise);
    --choices;
    // The limit is on failures in a row, not on the whole search.
    tries = 0;
  }
  return best->frame;
}

Stream Pack(std::span<const Bits> frames, size_t lead) {
  Stream stream;
  Bits data(lead);
  std::vector<std::vector<size_t>> starts_by_packet;
  for (const Bits& frame : frames) {
    const size_t packet = data.size() / kDataBits;
    const size_t start = data.size() % kDataBits;
    starts_by_packet.resize(packet + 1);
    // A frame's last bit says that another begins in its packet.
    if (!starts_by_packet[packet].empty()) data.back() = true;
    starts_by_packet[packet].push_back(start);
    // A frame at data bit 20000 lies in packet 1 at 3648, since a packet holds 16352 bits of data.
    // With the headers its offset is 16384 + 32 + 3648 = 20064.
    stream.frame_offsets.push_back(packet * kPacketBytes * 8 + kHeaderBits + start);
    data.insert(data.end(), frame.begin(), frame.end());
  }
  // The last frame may run on into packets where none begins; they need headers too.
  starts_by_packet.resize((data.size() + kDataBits - 1) / kDataBits);
  data.resize(starts_by_packet.size() * kDataBits, true);

  Bits packets;
  auto next = data.begin();
  for (const std::vector<size_t>& starts : starts_by_packet) {
    Append(packets, starts.size(), 6);
    // No real start can be 0x7FFF, as the highest is 16351.
    Append(packets, starts.empty() ? 0x7FFF : starts.front(), kLengthBits);
    Append(packets, 1, 3);  // the count can be relied on
    Append(packets, 0, 8);  // no other stream's packets follow
    packets.insert(packets.end(), next, next + kDataBits);
    next += kDataBits;
  }
  stream.packets = ToBytes(packets, packets.size() / 8);
  return stream;
}

std::vector<float> Decode(Format format, std::span<const uint8_t> packets) {
  constexpr uint8_t kOneStream[34] = {1};
  Codec codec(AV_CODEC_ID_XMA2, format, kOneStream);
  std::vector<float> samples;
  // The pass at packets.size() hands over no bytes, which drains the decoder. `packets` must
  // therefore be a whole number of packets: 4096 bytes give passes at 0, 2048 and 4096.
  for (size_t at = 0; at <= packets.size(); at += kPacketBytes) {
    if (!codec.Decode(packets.subspan(at, at < packets.size() ? kPacketBytes : 0), samples)) {
      throw std::runtime_error("libavcodec finds fault with the stream");
    }
  }
  return samples;
}

}  // namespace xma_writer
