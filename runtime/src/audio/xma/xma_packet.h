// Compressed sound comes in packets of one size. Frames of any length in bits lie in them one after
// the other, and go on in their stream's next packet where one is full.
#pragma once

#include <cstdint>
#include <optional>

#include "zub/core/endian.h"

namespace zub::audio {

// A frame begins with its own length, and ends with a bit that says whether another begins in the
// same packet.
inline constexpr uint32_t kFrameLengthBits = 15;
inline constexpr uint32_t kNoFrameLength = 0x7FFF;

struct XmaPacket {
  static constexpr uint32_t kBits = 2048 * 8;
  static constexpr uint32_t kHeaderBits = 32;
  static constexpr uint32_t kSkipAll = 255;

  struct Header {
    uint32_t packet_skip_count : 8;  // packets of other streams before this one's next
    uint32_t code : 3;               // 1: the frame count can be relied on
    uint32_t first_frame_offset : 15;
    uint32_t frame_count : 6;  // of those that begin here
  };

  struct FrameInfo {
    uint32_t length;  // 0 when it cannot be told from this packet alone
    bool is_last;
  };

  // Positions are bits from the packet's beginning. None when no frame begins in it.
  std::optional<uint32_t> FirstFrame() const;
  FrameInfo GetPacketFrameInfo(uint32_t position) const;

  endian_store<Header> header;
  uint8_t data[2044];
};
static_assert(sizeof(XmaPacket) * 8 == XmaPacket::kBits);

}  // namespace zub::audio
