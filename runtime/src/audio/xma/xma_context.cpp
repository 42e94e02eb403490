/*
 * Decodes one context's XMA frames into big-endian 16-bit samples in the guest's output ring. Work
 * copies the guest's record, lets Step change the copy and merges the result back through
 * StoreContext. Step alternates between Decode, which fills raw_output_ with a frame, and Consume,
 * which moves blocks of it to the ring. What lies between next_block_ and end_block_ is still to
 * be delivered and may wait for a later kick. Steps and changes of state exclude each other
 * through mutex_.
 */
#include "xma/xma_context.h"

extern "C" {
#include <libavutil/error.h>
}
#include <emmintrin.h>

#include <algorithm>
#include <string>
#include <utility>

#include "xma/xma_input.h"
#include "zub/core/log.h"

namespace zub::audio {
namespace {

constexpr int kSampleRates[] = {24000, 32000, 44100, 48000};
// A stereo frame has twice as many, hence the shifts by is_stereo below.
constexpr uint32_t kMonoFrameBlocks = XmaFrameDecoder::kSamples * sizeof(be_s16) / kXmaBlockBytes;

// A loop of damaged frames would keep the step, and the guest that waits for it, for ever.
constexpr int kMostPassesWithoutOutput = 64;

// A count of zero is taken as one, else no pass would deliver anything.
uint32_t BlocksPerPass(const XmaContextData& data) {
  return std::max<uint32_t>(data.subframe_decode_count, 1);
}

std::string ErrorText(int code) {
  char text[AV_ERROR_MAX_STRING_SIZE];
  return av_make_error_string(text, sizeof(text), code);
}

// Converts eight samples. What is too loud saturates.
__m128i ToPcm(const float* samples) {
  const auto four = [](const float* values) {
    const __m128 scaled = _mm_mul_ps(_mm_loadu_ps(values), _mm_set1_ps(INT16_MAX));
    // Without the minimum, a sample far above the range would convert to the lowest integer and
    // come out as -32768. Far below the range that same result is right, so no maximum is needed.
    return _mm_cvtps_epi32(_mm_min_ps(scaled, _mm_set1_ps(INT16_MAX)));
  };
  return _mm_packs_epi32(four(samples), four(samples + 4));
}

// Swaps the bytes of each sample: 0x1234 becomes 0x3400 | 0x0012 = 0x3412, which lies in memory as
// 12 34.
void StoreBigPcm(be_s16* out, __m128i pcm) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(out),
                   _mm_or_si128(_mm_slli_epi16(pcm, 8), _mm_srli_epi16(pcm, 8)));
}

}  // namespace

void XmaContext::Setup(uint32_t id, memory::Memory* memory, XmaFrameDecoders* decoders,
                       XmaContextRecord* record) {
  id_ = id;
  memory_ = memory;
  decoders_ = decoders;
  record_ = record;
  if (!XmaFrameDecoder::IsAvailable()) ZUB_ERROR(Apu, "XmaContext {}: Codec not found", id);
}

// True for just one of several callers: the exchange decides. The plain read before it spares the
// write when the context is taken.
bool XmaContext::Allocate() { return !is_allocated_ && !is_allocated_.exchange(true); }

void XmaContext::Release() {
  const std::lock_guard lock(mutex_);
  EndKick();
  decoders_->GiveBack(std::move(decoder_));
  ForgetStream();
  record_->Store({});
  // Comes last, so that the next owner finds the record and the stream already cleared.
  is_allocated_ = false;
}

void XmaContext::Clear() {
  const std::lock_guard lock(mutex_);
  if (FLAGS(log_noisy)) ZUB_DEBUG(Apu, "XmaContext: reset context {}", id_);
  ForgetStream();
  record_->Change([](XmaContextData& data) {
    data.input_buffer_0_valid = false;
    data.input_buffer_1_valid = false;
    // The first bit behind the packet's header.
    data.input_buffer_read_offset = XmaPacket::kHeaderBits;
    data.output_buffer_valid = false;
    data.output_buffer_read_offset = 0;
    data.output_buffer_write_offset = 0;
  });
}

void XmaContext::ForgetStream() {
  // Equal bounds mean that no decoded block is waiting, so the next step decodes afresh.
  next_block_ = end_block_ = 0;
  loop_start_pending_ = false;
  if (decoder_) decoder_->Flush();
}

void XmaContext::Enable() {
  const std::lock_guard lock(mutex_);
  if (!is_allocated_) return;
  work_done_event_->Reset();
  is_enabled_ = true;
}

void XmaContext::Disable() {
  // Waits for a step that is under way, so none is running when this returns.
  const std::lock_guard lock(mutex_);
  EndKick();
}

void XmaContext::EndKick() {
  // The exchange sets the event only if a kick was open.
  if (is_enabled_.exchange(false)) work_done_event_->Set();
}

// Tells whether no step is under way; without `poll` it waits for that. The lock is released again
// on return, so it does not keep later steps from starting.
bool XmaContext::Block(bool poll) {
  if (poll) return std::unique_lock(mutex_, std::try_to_lock).owns_lock();
  const std::lock_guard lock(mutex_);
  return true;
}

void XmaContext::Work() {
  if (!is_enabled_) return;
  const std::lock_guard lock(mutex_);
  // Asked again, since Disable or Release may have ended the kick while this waited for the lock.
  if (!is_enabled_) return;
  const XmaContextData before = record_->Load();
  XmaContextData now = before;
  if (now.output_buffer_valid) {
    Step(now);
    StoreContext(now, before);
  }
  // Reached without a valid output buffer, too, so that nobody waits on for a kick that had
  // nothing to do.
  EndKick();
}

void XmaContext::Step(XmaContextData& data) {
  const int32_t blocks = data.output_buffer_block_count;
  if (!blocks) {
    ZUB_ERROR(Apu, "XmaContext {}: Error - Received 0 for output_buffer_block_count!", id_);
    return;
  }
  const uint32_t capacity = blocks * kXmaBlockBytes;
  RingBuffer ring(PhysicalBytes(*memory_, data.output_buffer_address, capacity), capacity);
  if (!ring.buffer()) {
    ZUB_ERROR(Apu, "XmaContext {}: The output buffer at {:08X} cannot be written", id_,
              data.output_buffer_address);
    return;
  }
  // Equal offsets mean an empty ring here, since it is valid.
  const int32_t read_block = data.output_buffer_read_offset % blocks;
  const int32_t write_block = data.output_buffer_write_offset % blocks;
  // With 8 blocks, read block 6 and write block 2, (2 - 6 + 8) % 8 = 4 are in use and 4 are free.
  // Equal blocks leave all 8 free.
  int32_t free_blocks = blocks - (write_block - read_block + blocks) % blocks;
  const int32_t needed = BlocksPerPass(data) + data.frame_padding_blocks;
  // A pass is not split: with 4 blocks a pass and 1 of padding, nothing happens until 5 are free.
  if (free_blocks < needed) return;
  ring.set_write_offset(write_block * kXmaBlockBytes);

  const int32_t room = free_blocks;
  // Without input, blocks left from an earlier frame can still be delivered.
  if (!data.input_buffer_0_packet_count && !data.input_buffer_1_packet_count) {
    free_blocks -= Consume(ring, data);
  } else {
    XmaInput input(*memory_, id_, data);
    int idle_passes = 0;
    do {
      // A new frame overwrites raw_output_, so the last one must have been delivered in full.
      if (next_block_ == end_block_ && input.HasValidBuffer()) Decode(input, data);
      const uint32_t used = Consume(ring, data);
      free_blocks -= used;
      idle_passes = used ? 0 : idle_passes + 1;
    } while (input.HasValidBuffer() && !input.is_stuck() && free_blocks >= needed &&
             idle_passes < kMostPassesWithoutOutput);
  }
  if (free_blocks == room) return;
  data.output_buffer_write_offset = ring.write_offset() / kXmaBlockBytes;
  // The ring is full. Left valid, its equal offsets would read as an empty ring next time.
  if (data.output_buffer_write_offset == read_block) data.output_buffer_valid = false;
}

// At most one frame. One that is damaged is left out.
void XmaContext::Decode(XmaInput& input, const XmaContextData& data) {
  const bool looped = input.Seek();
  // Stays set over frames that fail to decode, until one succeeds.
  loop_start_pending_ |= looped;
  const std::span<const uint8_t> packet = input.NextFrame();
  // On failure the bounds stay equal, so the next pass tries another frame.
  if (packet.empty() || !PrepareDecoder(data) || !DecodePacket(packet)) return;
  ConvertFrame();

  // A loop need not begin and end with a frame: it counts in quarters of one.
  const uint32_t frame_blocks = kMonoFrameBlocks << data.is_stereo;
  const uint32_t skipped = data.loop_subframe_skip << data.is_stereo;
  const uint32_t limit = (data.loop_subframe_end + 1) << data.is_stereo;
  // In stereo a quarter is two blocks. For a looped frame with a skip of 1 and an end of 2, the
  // bounds become 2 and (2 + 1) * 2 = 6, so blocks 2 to 5 are delivered.
  end_block_ = looped ? std::min(limit, frame_blocks) : frame_blocks;
  const bool skips = std::exchange(loop_start_pending_, false) && skipped < frame_blocks;
  // The start must not pass the end, else the difference in Consume would wrap to a huge count.
  next_block_ = skips ? std::min(skipped, end_block_) : 0;
}

bool XmaContext::PrepareDecoder(const XmaContextData& data) {
  const int rate = kSampleRates[data.sample_rate];
  const int channels = 1 + data.is_stereo;
  const int old_rate = decoder_ ? decoder_->sample_rate() : 0;
  const int old_channels = decoder_ ? decoder_->channels() : 0;
  // A missing decoder counts as rate 0 and so never matches.
  if (rate == old_rate && channels == old_channels) return true;
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Apu, "XmaContext {}: Codec reinit: rate {} -> {}, channels {} -> {}", id_, old_rate,
              rate, old_channels, channels);
  }
  decoders_->GiveBack(std::move(decoder_));
  decoder_ = decoders_->Take(rate, channels);
  if (!decoder_) ZUB_ERROR(Apu, "XmaContext: Failed to reopen FFmpeg context");
  return decoder_ != nullptr;
}

bool XmaContext::DecodePacket(std::span<const uint8_t> packet) {
  if (const int result = decoder_->SendPacket(packet); result < 0) {
    ZUB_ERROR(Apu, "XmaContext {}: Error sending packet for decoding: {} ({})", id_,
              ErrorText(result), result);
    return false;
  }
  const int result = decoder_->ReceiveFrame();
  // EAGAIN only means that FFmpeg wants more input before it gives a frame. It is not logged, but
  // there is nothing to convert either.
  if (result < 0 && result != AVERROR(EAGAIN)) {
    ZUB_ERROR(Apu, "XmaContext {}: Error during decoding: {} ({})", id_, ErrorText(result), result);
  }
  return result >= 0;
}

void XmaContext::ConvertFrame() {
  const bool is_stereo = decoder_->channels() == 2;
  for (size_t i = 0; i < XmaFrameDecoder::kSamples; i += 8) {
    const __m128i left = ToPcm(&decoder_->samples(0)[i]);
    if (!is_stereo) {
      StoreBigPcm(&raw_output_[i], left);
      continue;
    }
    const __m128i right = ToPcm(&decoder_->samples(1)[i]);
    // Eight samples a channel make sixteen interleaved values: the first four pairs go here, the
    // other four 8 places on.
    StoreBigPcm(&raw_output_[2 * i], _mm_unpacklo_epi16(left, right));
    StoreBigPcm(&raw_output_[2 * i + 8], _mm_unpackhi_epi16(left, right));
  }
}

// Answers how many blocks of the ring's room that has taken.
uint32_t XmaContext::Consume(RingBuffer& ring, const XmaContextData& data) {
  const uint32_t count = std::min(end_block_ - next_block_, BlocksPerPass(data));
  if (!count) return 0;
  ring.WriteFrom(reinterpret_cast<const uint8_t*>(raw_output_) + next_block_ * kXmaBlockBytes,
                 count * kXmaBlockBytes);
  next_block_ += count;
  // Padding is charged with the frame's last block. It takes up counted room, but nothing is
  // written for it.
  return count + (next_block_ == end_block_ ? data.frame_padding_blocks : 0);
}

// The guest may have changed the record during the step: refilled a buffer, read on.
void XmaContext::StoreContext(const XmaContextData& now, const XmaContextData& before) {
  record_->Change([&](XmaContextData& data) {
    // True only if the step itself used the buffer up. Otherwise the flag keeps the guest's
    // present value, and the output read offset is not stored at all.
    if (before.input_buffer_0_valid > now.input_buffer_0_valid) data.input_buffer_0_valid = false;
    if (before.input_buffer_1_valid > now.input_buffer_1_valid) data.input_buffer_1_valid = false;
    if (before.output_buffer_valid > now.output_buffer_valid) data.output_buffer_valid = false;
    data.loop_count = now.loop_count;
    data.output_buffer_write_offset = now.output_buffer_write_offset;
    data.input_buffer_read_offset = now.input_buffer_read_offset;
    data.error_status = now.error_status;
    data.current_input_buffer = now.current_input_buffer;
  });
}

}  // namespace zub::audio
