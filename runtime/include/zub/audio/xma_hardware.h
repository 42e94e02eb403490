// What the guest sees of the XMA decoder: a record for each context, and registers.
#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <bitset>
#include <cstdint>

#include "zub/core/endian.h"

namespace zub::audio {

inline constexpr uint32_t kXmaContextCount = 320;

// The output is a ring of blocks of 16-bit big-endian samples; in stereo, left and right in turn.
inline constexpr uint32_t kXmaBlockBytes = 256;

// A context's record in the host's byte order. Offsets into the input are in bits, those into the
// output in blocks; addresses are physical.
struct XmaContextData {
  uint32_t input_buffer_0_packet_count : 12;
  uint32_t loop_count : 8;  // 255: for ever
  uint32_t input_buffer_0_valid : 1;
  uint32_t input_buffer_1_valid : 1;
  uint32_t output_buffer_block_count : 5;
  uint32_t output_buffer_write_offset : 5;

  uint32_t input_buffer_1_packet_count : 12;
  uint32_t unused_1a : 2;
  uint32_t loop_subframe_end : 3;
  uint32_t loop_subframe_skip : 3;
  uint32_t subframe_decode_count : 4;  // blocks written at a time; 0 counts as 1
  uint32_t frame_padding_blocks : 3;   // room that each frame takes beyond its own
  uint32_t sample_rate : 2;            // 24,000, 32,000, 44,100 or 48,000 Hz
  uint32_t is_stereo : 1;
  uint32_t unused_1b : 1;
  uint32_t output_buffer_valid : 1;  // the ring has room

  uint32_t input_buffer_read_offset : 26;  // of the next frame in the current buffer
  uint32_t error_status : 5;
  uint32_t unused_2 : 1;

  uint32_t loop_start : 26;
  uint32_t unused_3 : 6;

  uint32_t loop_end : 26;
  uint32_t packet_metadata : 5;
  uint32_t current_input_buffer : 1;

  uint32_t input_buffer_0_address;
  uint32_t input_buffer_1_address;
  uint32_t output_buffer_address;
  uint32_t in_use;  // the guest's

  uint32_t output_buffer_read_offset : 5;
  uint32_t unused_9 : 27;

  uint32_t unused[6];
};

// The record as it lies in guest memory, where the guest and the decoder change it at the same
// time.
class XmaContextRecord {
 public:
  XmaContextData Load() const {
    Words words;
    for (size_t i = 0; i < words.size(); ++i) words[i] = ByteSwap(Word(i).load());
    return std::bit_cast<XmaContextData>(words);
  }

  // Stores no word that `change` leaves as it is, and undoes nobody's change to the others: it is
  // called again when it was overtaken, so it only assigns.
  template <class Assignments>
  void Change(Assignments change) {
    // A word is stored once: the guest may answer at once, as by refilling a used buffer.
    for (std::bitset<kWords> stored; !stored.all();) {
      XmaContextData data = Load();
      const auto before = std::bit_cast<Words>(data);
      change(data);
      const auto after = std::bit_cast<Words>(data);
      for (size_t i = 0; i < before.size(); ++i) {
        if (stored[i]) continue;
        uint32_t expected = ByteSwap(before[i]);
        stored[i] =
            after[i] == before[i] || Word(i).compare_exchange_strong(expected, ByteSwap(after[i]));
      }
    }
  }

  void Store(const XmaContextData& whole) {
    Change([&](XmaContextData& data) { data = whole; });
  }

 private:
  static constexpr size_t kWords = 16;
  using Words = std::array<uint32_t, kWords>;

  std::atomic_ref<uint32_t> Word(size_t index) const { return std::atomic_ref(words_[index]); }

  mutable Words words_;
};
static_assert(sizeof(XmaContextRecord) == 64 && sizeof(XmaContextData) == 64);

inline constexpr uint32_t kXmaRegisterBase = 0x7FEA0000;

// Indices of words. From 0x610 on each names ten registers, with a bit for every context.
enum XmaRegister : uint32_t {
  kXmaContextArrayAddress = 0x600,
  kXmaCurrentContextIndex = 0x606,
  kXmaNextContextIndex = 0x607,
  kXmaUnknown610 = 0x610,
  kXmaUnknown620 = 0x620,
  kXmaKick = 0x650,  // decodes, and waits for that
  kXmaUnknown660 = 0x660,
  kXmaLock = 0x690,  // takes a kick back
  kXmaClear = 0x6A0,
};

}  // namespace zub::audio
