/*
 * Wraps single XMA frames in WMA Pro packets, has libavcodec decode them and keeps the samples.
 * SendPacket checks a frame's size, lets Repack move its bits behind a new packet header and marks
 * the first sample; ReceiveFrame then drains what libavcodec hands out. GetBuffer directs the
 * decoder's output into samples_, so the result is read there, and a vanished mark is what counts
 * as success. SendPacket has to come before ReceiveFrame for each frame. XmaFrameDecoders keeps
 * idle decoders and finds them again by sample rate and channel count.
 */
#include "xma/xma_frame_decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <bit>
#include <cstring>

#include "xma/bit_cursor.h"
#include "xma/xma_packet.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/text_buffer.h"

ZUB_FLAG_BOOL(ffmpeg_verbose, false, "Audio", "Verbose FFmpeg output (debug and above)");

namespace zub::audio {
namespace {

// The largest size at which a frame's length has 15 bits: the longest frame fits one packet.
constexpr int kPacketBytes = 4095;
// A sequence number of 4 bits, 2 unused ones, and that no frame goes on from the packet before.
constexpr size_t kPacketHeaderBits = 4 + 2 + kFrameLengthBits;

// 16 bits for each sample, no channel mask, the decode flags 0x10D6.
constexpr uint8_t kExtraData[18] = {0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xD6, 0x10, 0, 0};

// Marks a sample that the decoder has not written: a NaN that no calculation gives.
constexpr uint32_t kNotWritten = 0x7FC0DEAD;

void av_log_callback(void*, int level, const char* format, va_list arguments) {
  // libavcodec's levels grow as messages get less important, so this drops info and debug output
  // unless the flag is set.
  if (level > AV_LOG_WARNING && !FLAGS(ffmpeg_verbose)) return;
  TextBuffer buffer;
  buffer.AppendFormatV(format, arguments);
  std::string_view text = buffer.to_string_view();
  if (text.ends_with('\n')) text.remove_suffix(1);
  const auto log_level = level == AV_LOG_ERROR     ? spdlog::level::err
                         : level == AV_LOG_WARNING ? spdlog::level::warn
                         : level == AV_LOG_INFO    ? spdlog::level::info
                                                   : spdlog::level::debug;
  ZUB_LOG(ApuLogCategory(), log_level, "ffmpeg: {}", text);
}

}  // namespace

// The callback is global to libavutil, so one call serves all decoders.
void InstallFfmpegLog() { av_log_set_callback(av_log_callback); }

bool XmaFrameDecoder::IsAvailable() { return avcodec_find_decoder(AV_CODEC_ID_WMAPRO); }

std::unique_ptr<XmaFrameDecoder> XmaFrameDecoder::Open(int sample_rate, int channels) {
  const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_WMAPRO);
  // The constructor is private, so std::make_unique cannot be used. From here on each early return
  // frees what was made so far through the destructor.
  std::unique_ptr<XmaFrameDecoder> decoder(new XmaFrameDecoder);
  AVCodecContext* const context = decoder->context_ = avcodec_alloc_context3(codec);
  decoder->packet_ = av_packet_alloc();
  decoder->frame_ = av_frame_alloc();
  if (!codec || !context || !decoder->packet_ || !decoder->frame_ ||
      av_new_packet(decoder->packet_, kPacketBytes) < 0) {
    return nullptr;
  }
  // Repack clears only what the frame before it used, so the whole packet has to start as zeros.
  std::memset(decoder->packet_->data, 0, kPacketBytes);

  // avcodec_free_context frees this too, so it has to come from libavutil's allocator. libavcodec
  // wants zeroed padding behind it.
  context->extradata =
      static_cast<uint8_t*>(av_mallocz(sizeof(kExtraData) + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!context->extradata) return nullptr;
  std::ranges::copy(kExtraData, context->extradata);
  context->extradata_size = sizeof(kExtraData);
  context->sample_rate = sample_rate;
  context->ch_layout.order = AV_CHANNEL_ORDER_UNSPEC;
  context->ch_layout.nb_channels = channels;
  // The size of packet_, which is sent whole however short the frame in it is.
  context->block_align = kPacketBytes;
  context->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
  // Without threads the decoding happens inside the calls, so samples_ is filled when they return.
  context->thread_type = 0;
  // GetBuffer is static and finds its object through this. The pointer stays good when the
  // unique_ptr is moved, as the object itself does not move.
  context->opaque = decoder.get();
  context->get_buffer2 = GetBuffer;
  return avcodec_open2(context, codec, nullptr) < 0 ? nullptr : std::move(decoder);
}

XmaFrameDecoder::~XmaFrameDecoder() {
  // These functions accept null, so a decoder that was only half opened can be destroyed as well.
  // samples_ is still there while libavcodec lets go of its frames.
  av_frame_free(&frame_);
  av_packet_free(&packet_);
  avcodec_free_context(&context_);
}

int XmaFrameDecoder::sample_rate() const { return context_->sample_rate; }
int XmaFrameDecoder::channels() const { return context_->ch_layout.nb_channels; }

// Hands out the same memory for each frame, so a frame overwrites the one before. samples_ has two
// rows, so there must be no more than two channels.
int XmaFrameDecoder::GetBuffer(AVCodecContext* context, AVFrame* frame, int) {
  auto& samples = static_cast<XmaFrameDecoder*>(context->opaque)->samples_;
  // libavcodec wants a counted buffer, but the memory belongs to the decoder object, so letting go
  // of it frees nothing.
  const auto keep = [](void*, uint8_t*) {};
  frame->buf[0] =
      av_buffer_create(reinterpret_cast<uint8_t*>(samples), sizeof(samples), keep, nullptr, 0);
  for (int channel = 0; channel < context->ch_layout.nb_channels; ++channel) {
    frame->data[channel] = reinterpret_cast<uint8_t*>(samples[channel]);
  }
  frame->extended_data = frame->data;
  frame->linesize[0] = sizeof(samples[0]);
  return frame->buf[0] ? 0 : AVERROR(ENOMEM);
}

int XmaFrameDecoder::SendPacket(std::span<const uint8_t> packet) {
  const auto size = static_cast<int>(packet.size());
  if (size <= 2) {
    av_log(context_, AV_LOG_ERROR, "XMA Frame is to small, %d bytes\n", size);
    return AVERROR_INVALIDDATA;
  }
  // For example, 0x68 means 3 bits before the frame and 2 behind it. With 101 bytes in all, the
  // length has to be 808 - 8 - 3 - 2 = 795.
  const int padding_start = packet[0] >> 5;
  const int padding_end = packet[0] >> 2 & 7;
  const auto length = static_cast<int>(BitCursor(packet, 8 + padding_start).Peek(kFrameLengthBits));
  if (size * 8 != 8 + padding_start + length + padding_end) {
    av_log(context_, AV_LOG_ERROR,
           "XMA Frame sizing incorrent: \n"
           "   s->buf_bit_size != (8 + padding_start + xma_frame_len + padding_end)\n"
           "=> %d != 8 + (%d + %d + %d)\n",
           size * 8, padding_start, length, padding_end);
    return AVERROR_INVALIDDATA;
  }
  // The length counts its own 15 bits, so a frame no longer than that is empty. The upper bound
  // keeps Repack inside the packet: 32760 bits less 21 for the header leave 32739.
  if (length <= static_cast<int>(kFrameLengthBits) ||
      kPacketHeaderBits + length > kPacketBytes * 8) {
    return AVERROR_INVALIDDATA;
  }
  // The frame's last bit is left out: it says that another one follows, and here none does.
  Repack(packet, 8 + padding_start, length - 1);
  // Set before the call, because libavcodec may decode within it already.
  samples_[0][0] = std::bit_cast<float>(kNotWritten);
  const int result = avcodec_send_packet(context_, packet_);
  // A frame with bits to spare is reported as damaged after all of it was decoded.
  return HasSamples() ? 0 : result;
}

bool XmaFrameDecoder::HasSamples() const {
  // The bits are compared, because as a float a NaN is not even equal to itself.
  return std::bit_cast<uint32_t>(samples_[0][0]) != kNotWritten;
}

void XmaFrameDecoder::Repack(std::span<const uint8_t> bytes, size_t first_bit, size_t length) {
  // 56 bits and a shift of up to 7 still fit one 64-bit word.
  constexpr size_t kStep = 56;
  uint8_t* const out = packet_->data;
  std::memset(out, 0, used_packet_bytes_);
  // The cast keeps the low 4 bits of the number, so 0 follows 15. The header's other bits stay
  // zero.
  out[0] = static_cast<uint8_t>(sequence_number_++ << 4);
  BitCursor in(bytes, first_bit);
  // The packet has padding behind it for the last word.
  for (size_t at = kPacketHeaderBits; length;) {
    const size_t count = std::min(length, kStep);
    // Moves the bits to the top of the word, then down to where they start in their byte. The
    // first go has `at` = 21: byte 2, shifted by 5. The next has 77: byte 9, again by 5.
    const uint64_t bits = in.Read(count) << (64 - count) >> at % 8;
    // The store overwrites 8 bytes, so the bits already in the first of them are put back in.
    StoreBig<uint64_t>(out + at / 8, uint64_t{out[at / 8]} << 56 | bits);
    at += count;
    length -= count;
    used_packet_bytes_ = at / 8 + 1;
  }
}

int XmaFrameDecoder::ReceiveFrame() {
  // Frames are taken until the decoder has let go of the packet.
  int result;
  while ((result = avcodec_receive_frame(context_, frame_)) >= 0) av_frame_unref(frame_);
  // The loop ends only on a negative code, even when all went well, so the mark in the first
  // sample decides.
  return HasSamples() ? 0 : result;
}

void XmaFrameDecoder::Flush() { avcodec_flush_buffers(context_); }

std::unique_ptr<XmaFrameDecoder> XmaFrameDecoders::Take(int sample_rate, int channels) {
  {
    // Held for the search only: opening a decoder is slow and must not keep others from the idle
    // ones.
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(idle_, [&](const auto& decoder) {
      return decoder->sample_rate() == sample_rate && decoder->channels() == channels;
    });
    if (found != idle_.end()) {
      // Their order does not matter, so the last one fills the gap and nothing has to be shifted.
      std::swap(*found, idle_.back());
      std::unique_ptr<XmaFrameDecoder> decoder = std::move(idle_.back());
      idle_.pop_back();
      return decoder;
    }
  }
  return XmaFrameDecoder::Open(sample_rate, channels);
}

void XmaFrameDecoders::GiveBack(std::unique_ptr<XmaFrameDecoder> decoder) {
  if (!decoder) return;
  // Without this the next voice's first frame would overlap with the last one of this stream. It
  // needs no lock, as the decoder is not in the list yet.
  decoder->Flush();
  const std::lock_guard lock(mutex_);
  idle_.push_back(std::move(decoder));
}

}  // namespace zub::audio
