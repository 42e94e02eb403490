/*
 * Encodes noise as XMA packets, hands them to a simulated guest voice and compares the 16-bit
 * samples that come out. Several tests decode the same frames twice, once plainly and once with
 * packets cut, mixed, looped or padded, and expect equal results; one holds the output against
 * libavcodec's own. The rest damage the stream or the context, or drive contexts and registers
 * directly.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <thread>

#include "captured_log.h"
#include "console_with_sound.h"
#include "xma/xma_frame_decoder.h"
#include "xma_writer/xma_writer.h"

namespace zub::audio {
namespace {

using test::XmaVoice;
using testing::Contains;
using testing::HasSubstr;
using xma_writer::Bits;
using xma_writer::kFrameSamples;
using xma_writer::kPacketBytes;
using xma_writer::Pack;
using Samples = std::vector<int16_t>;

// The 16384 bits of a packet less its 32 header bits.
constexpr size_t kDataBits = 16352;
constexpr xma_writer::Format kMono = {48000, 1};

// Some of them are loud enough to saturate.
std::vector<Bits> MakeFrames(xma_writer::Format format, size_t count) {
  xma_writer::NoiseMaker maker(format, format.sample_rate);
  std::vector<Bits> frames;
  while (frames.size() < count) frames.push_back(maker.MakeFrame(frames.size() % 5 ? 0.1 : 0.6));
  return frames;
}

class Xma : public testing::Test, protected test::ConsoleWithSound {
 protected:
  Samples Decode(std::span<const uint8_t> packets, const XmaVoice::Setup& setup = {}) {
    // A fresh voice for each call, so no decoder state or read offset carries over between the
    // results compared.
    XmaVoice voice(*this, setup);
    voice.Give(0, packets);
    return voice.DecodeAll();
  }
};

TEST_F(Xma, StreamsSoundAsLibavcodecDecodesThem) {
  for (const int rate : {24000, 32000, 44100, 48000}) {
    for (const int channels : {1, 2}) {
      SCOPED_TRACE(fmt::format("{} Hz, {} channels", rate, channels));
      const std::vector<Bits> frames = MakeFrames({rate, channels}, 150);
      const std::vector<uint8_t> packets = Pack(frames).packets;
      ASSERT_GE(packets.size(), 4 * kPacketBytes);

      // A packet at a time, in the two buffers in turn, into a ring that no frame divides.
      XmaVoice voice(*this, {rate, channels, 11, static_cast<uint32_t>(channels)});
      Samples samples;
      size_t given = 0;
      do {
        // given % 2 is the buffer whose turn it is. While that one is in use nothing is given,
        // even if the other is free, which keeps the packets in order.
        while (given < packets.size() / kPacketBytes &&
               !voice.Call(fmt::format("XMAIsInputBuffer{}Valid", given % 2))) {
          voice.Give(given % 2, std::span(packets).subspan(given * kPacketBytes, kPacketBytes));
          ++given;
        }
      } while (voice.DecodeSome(samples));
      ASSERT_EQ(samples.size(), frames.size() * kFrameSamples * channels);
      EXPECT_EQ(samples, Decode(packets, {rate, channels, 31, 4}));

      // That decoder leaves the first frame out, and 64 samples in some versions.
      const std::vector<float> expected = xma_writer::Decode({rate, channels}, packets);
      const auto differences = [&](size_t left_out) {
        size_t count = 0;
        for (size_t i = left_out * channels, j = 0; i < samples.size(); ++i, ++j) {
          // Scaled, rounded and clamped to 16 bits: 1.2 becomes 39320 and then 32767.
          count += samples[i] != std::clamp(std::lrint(expected.at(j) * 32767), -32768l, 32767l);
        }
        return count;
      };
      EXPECT_EQ(std::min(differences(kFrameSamples), differences(kFrameSamples + 64)), 0u);
    }
  }
}

TEST_F(Xma, APacketMayEndAnywhereInAFrame) {
  const std::vector<Bits> frames = MakeFrames(kMono, 4);
  const Samples expected = Decode(Pack(frames).packets);
  const size_t first = frames[0].size(), second = frames[1].size();
  // How much of the second frame still fits in the first packet: nothing, part of its 15-bit
  // length, exactly the length, or all but one bit.
  for (const size_t bits_of_second : {size_t{0}, size_t{1}, size_t{14}, size_t{15}, second - 1}) {
    for (const bool count_is_told : {true, false}) {
      std::vector<uint8_t> packets = Pack(frames, kDataBits - first - bits_of_second).packets;
      // Clears the low three bits of the first packet's third byte, without which its frame count
      // is not told.
      if (!count_is_told) packets[2] &= ~7;
      EXPECT_EQ(Decode(packets), expected) << bits_of_second << ' ' << count_is_told;
    }
  }
}

TEST_F(Xma, PacketsOfOtherStreamsAndWithoutFramesArePassed) {
  const std::vector<uint8_t> packets = Pack(MakeFrames(kMono, 60)).packets;
  // A packet without frames comes first. After that each real packet has a 1 in byte 3, the number
  // of packets to skip after it, and a packet of 0x11 bytes follows to be skipped.
  std::vector<uint8_t> mixed(kPacketBytes, 0xFF);
  for (size_t at = 0; at < packets.size(); at += kPacketBytes) {
    mixed.insert(mixed.end(), &packets[at], &packets[at] + kPacketBytes);
    mixed[mixed.size() - kPacketBytes + 3] = 1;
    mixed.resize(mixed.size() + kPacketBytes, 0x11);
  }
  EXPECT_EQ(Decode(mixed), Decode(packets));
}

TEST_F(Xma, LoopsRepeatTheirFrames) {
  const std::vector<Bits> f = MakeFrames(kMono, 5);
  const xma_writer::Stream stream = Pack(f);
  const Samples unrolled =
      Decode(Pack(std::vector{f[0], f[1], f[2], f[1], f[2], f[1], f[2], f[3], f[4]}).packets);
  const auto play = [&](uint32_t last_quarter, uint32_t skipped_quarters) {
    XmaVoice voice(*this, {});
    voice.Give(0, stream.packets);
    // The loop runs from frame 1 up to the start of frame 3. A count of 2 means two jumps back, so
    // frames 1 and 2 are heard three times.
    const auto loop = kernel.New<std::array<be_u32, 3>>();
    *loop = {stream.frame_offsets[1], stream.frame_offsets[3],
             2 << 24 | last_quarter << 16 | skipped_quarters << 8};
    voice.Call("XMASetLoopData", loop);
    return voice.DecodeAll();
  };
  EXPECT_EQ(play(3, 0), unrolled);

  Samples trimmed = unrolled;
  // Blocks 3 and 5 begin after a jump back; each loses its first and last 128 of 512 samples.
  // Cutting from the back keeps the earlier positions from shifting.
  for (const size_t frame : {5, 3}) {
    const auto begin = trimmed.begin() + frame * kFrameSamples;
    trimmed.erase(begin + 384, begin + 512);
    trimmed.erase(begin, begin + 128);
  }
  EXPECT_EQ(play(2, 1), trimmed);
}

TEST_F(Xma, AFullRingWaitsAndAResetForgetsTheStream) {
  const std::vector<uint8_t> packets = Pack(MakeFrames({48000, 2}, 5)).packets;
  XmaVoice voice(*this, {.channels = 2, .blocks_at_a_time = 0});
  voice.Give(0, packets);
  voice.Call("XMASetOutputBufferValid");
  voice.Call("XMAEnableContext");
  // The ring is called valid while nothing has been read from it, so it counts as full: the kick
  // clears the valid bit, writes nothing and leaves the input.
  EXPECT_EQ(voice.Call("XMAIsOutputBufferValid"), 0u);
  EXPECT_EQ(voice.Call("XMAGetOutputBufferWriteOffset"), 0u);
  EXPECT_EQ(voice.Call("XMAIsInputBuffer0Valid"), 1u);

  // Bit 0 resets this voice's context. The read offset then stands just past the 32-bit packet
  // header, and the input has to be marked valid again.
  runtime::MMIOHandler::Instance()->TryStore(kXmaRegisterBase + 4 * kXmaClear, ByteSwap(1u));
  EXPECT_EQ(voice.Call("XMAGetInputBufferReadOffset"), 32u);
  voice.Call("XMASetInputBuffer0Valid");
  EXPECT_EQ(voice.DecodeAll(), Decode(packets, {.channels = 2}));
}

TEST_F(Xma, AKickWithoutInputLeavesAnEmptyRingEmpty) {
  XmaVoice voice(*this, {});
  voice.Give(0, Pack(MakeFrames(kMono, 2)).packets);
  ASSERT_FALSE(voice.DecodeAll().empty());
  // Everything is read once the offsets meet. They are equal in a full ring too, but without input
  // the valid bit has to stay.
  voice.Call("XMASetOutputBufferReadOffset", voice.Call("XMAGetOutputBufferWriteOffset"));
  voice.Call("XMASetOutputBufferValid");
  voice.Call("XMAEnableContext");
  EXPECT_EQ(voice.Call("XMAIsOutputBufferValid"), 1u);
}

TEST_F(Xma, AFrameWithBitsToSpareIsHeardAllTheSame) {
  std::vector<Bits> frames = MakeFrames(kMono, 3);
  const Samples expected = Decode(Pack(frames).packets);
  // The first 15 bits hold the frame's length, highest bit first. They are rewritten to cover the
  // 21 added zeros, or the next frame would be sought 21 bits too early.
  const size_t length = frames[1].size() + 21;
  frames[1].resize(length);
  for (int i = 0; i < 15; ++i) frames[1][i] = length >> (14 - i) & 1;
  EXPECT_EQ(Decode(Pack(frames).packets), expected);
}

TEST_F(Xma, TheGuestsChangesSurviveAChangeThatWasOvertaken) {
  XmaVoice voice(*this, {});
  voice.Call("XMASetInputBuffer0Valid");
  int tries = 0;
  // The function runs again if the record was written meanwhile, so it must bear repeating. The
  // guest's bits have to outlast it, even the one it clears, and its own 7 has to arrive.
  voice.record->Change([&](XmaContextData& data) {
    data.input_buffer_0_valid = false;
    data.input_buffer_1_packet_count = 7;
    if (++tries == 1) voice.Call("XMASetOutputBufferValid");
    if (tries == 2) voice.Call("XMASetInputBuffer0Valid");
    if (tries == 2) voice.record->Change([](XmaContextData& other) { other.is_stereo = true; });
  });
  const XmaContextData data = voice.record->Load();
  EXPECT_EQ(data.input_buffer_1_packet_count, 7u);
  EXPECT_TRUE(data.input_buffer_0_valid && data.output_buffer_valid && data.is_stereo);
}

TEST_F(Xma, DamageEndsTheStep) {
  constexpr size_t kReservedBit = 27;
  std::vector<Bits> frames = MakeFrames(kMono, 3);
  frames[1][kReservedBit] = true;
  const xma_writer::Stream stream = Pack(frames);
  InstallFfmpegLog();
  EXPECT_EQ(Decode(stream.packets).size(), 2 * kFrameSamples);

  // The first case loops over the damaged frame alone, where a count of 255 must not keep the step
  // going. 16384 is the bit just past a 2048-byte packet, and 0x1FFFFFF0 leaves only 16 bytes
  // before 0x20000000.
  const std::function<void(XmaContextData&)> damages[] = {
      [&](auto& data) {
        data.loop_count = 255;
        data.input_buffer_read_offset = data.loop_start = stream.frame_offsets[1];
        data.loop_end = stream.frame_offsets[2];
      },
      [](auto& data) { data.input_buffer_read_offset = 16384; },
      [](auto& data) { data.input_buffer_0_address = 0x1FFFFFF0; },
      [](auto& data) { data.output_buffer_address = 0x1FFFFFF0; },
      [](auto& data) { data.output_buffer_block_count = 0; },
  };
  for (const auto& damage : damages) {
    XmaVoice voice(*this, {});
    voice.Give(0, stream.packets);
    voice.record->Change(damage);
    EXPECT_EQ(voice.DecodeAll().size(), 0u) << &damage - damages;
  }

  XmaVoice cut(*this, {});
  // Only 20 bits of the first frame are in the first packet, its length and 5 more, and the packet
  // with the rest is withheld.
  cut.Give(0, std::span<const uint8_t>(Pack(frames, kDataBits - 20).packets).first(kPacketBytes));
  EXPECT_EQ(cut.DecodeAll().size(), 0u);
  EXPECT_EQ(cut.record->Load().error_status, 4u);
}

TEST_F(Xma, FramesThatAreNotFramedAreRefused) {
  test::CapturedLog log;
  const auto decoder = XmaFrameDecoder::Open(48000, 1);
  EXPECT_LT(decoder->SendPacket(std::vector<uint8_t>(2)), 0);
  EXPECT_THAT(log.Take(), Contains("ffmpeg: XMA Frame is to small, 2 bytes"));
  EXPECT_LT(decoder->SendPacket(std::vector<uint8_t>(3)), 0);
  EXPECT_THAT(log.Take(), Contains(HasSubstr("=> 24 != 8 + (0 + 0 + 0)")));
}

TEST_F(Xma, ContextsAreHandedOutAndWhatIsNoneIsLeftAlone) {
  const auto context = kernel.New<be_u32>();
  std::vector<uint32_t> all;
  while (!kernel.CallHere("XMACreateContext", context)) all.push_back(*context);
  EXPECT_EQ(*context, 0u);
  ASSERT_EQ(all.size(), kXmaContextCount);
  // The bit set here must be gone when context 33 is handed out again, and the kick after its
  // release must do nothing.
  kernel.CallHere("XMASetInputBuffer1Valid", all[33]);
  kernel.CallHere("XMAReleaseContext", all[33]);
  kernel.CallHere("XMAEnableContext", all[33]);
  kernel.CallHere("XMACreateContext", context);
  EXPECT_EQ(*context, all[0] + 33 * 64);
  EXPECT_EQ(kernel.CallHere("XMAIsInputBuffer1Valid", *context), 0u);
  EXPECT_EQ(kernel.CallHere("XMASetInputBuffer0", all[0], context, 1), 0x80000000);
  EXPECT_EQ(kernel.CallHere("XMAInitializeContext", all[0], kernel.New<char>(56)), 0x80000000);

  for (const char* name : {"XMAReleaseContext", "XMASetOutputBufferValid", "XMAEnableContext",
                           "XMADisableContext", "XMABlockWhileInUse", "XMAGetPacketMetadata"}) {
    // Null, one 64-byte record before the first, inside the first, and one past the last.
    for (const uint32_t wrong : {0u, all[0] - 64, all[0] + 1, all.back() + 64}) {
      EXPECT_EQ(kernel.CallHere(name, wrong), 0u) << name;
    }
  }

  const auto read = [](uint32_t index) {
    uint32_t value = 0;
    runtime::MMIOHandler::Instance()->TryLoad(kXmaRegisterBase + 4 * index, &value);
    return ByteSwap(value);
  };
  EXPECT_EQ(read(kXmaContextArrayAddress), kernel.memory.PhysicalAddressOf(all[0]));
  // Every read moves the index on by one: 1 to 319, then 0.
  for (uint32_t i = 1; i <= 320; ++i) ASSERT_EQ(read(kXmaCurrentContextIndex), i % 320);
}

TEST_F(Xma, KicksReturnWhateverElseHappensToTheContext) {
  XmaVoice voice(*this, {});
  std::vector<std::jthread> guests;
  for (const char* name : {"XMAEnableContext", "XMAEnableContext", "XMADisableContext"}) {
    guests.emplace_back([&, name] {
      for (int i = 0; i < 2000; ++i) voice.Call(name, 1);
    });
  }
  // Held until the test ends: clear joins the three threads, so a call that waited for this lock
  // would hang there.
  const GlobalLock interrupts_disabled = AcquireGlobalMutex();
  voice.Call("XMAEnableContext");
  guests.clear();
  EXPECT_TRUE(audio.xma_decoder()->BlockOnContext(voice.record.guest_address(), false));
}

}  // namespace
}  // namespace zub::audio
