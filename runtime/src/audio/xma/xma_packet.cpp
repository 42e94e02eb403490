#include "xma/xma_packet.h"

#include "xma/bit_cursor.h"

namespace zub::audio {

std::optional<uint32_t> XmaPacket::FirstFrame() const {
  const uint32_t position = kHeaderBits + header.value().first_frame_offset;
  return position < kBits ? std::optional(position) : std::nullopt;
}

XmaPacket::FrameInfo XmaPacket::GetPacketFrameInfo(uint32_t position) const {
  const Header fields = header;
  BitCursor cursor(data, fields.first_frame_offset);
  uint32_t count = 0, index = 0, length = 0;
  for (bool more = true; more && cursor.BitsRemaining();) {
    // The length of the last frame may itself go on in the next packet.
    const bool is_cut = cursor.BitsRemaining() < kFrameLengthBits;
    const auto next = is_cut ? 0 : static_cast<uint32_t>(cursor.Peek(kFrameLengthBits));
    if (!is_cut && (next == 0 || next == kNoFrameLength)) break;
    if (kHeaderBits + cursor.offset() == position) {
      index = count;
      length = next;
    }
    ++count;
    if (is_cut || next > cursor.BitsRemaining()) break;
    cursor.Advance(next - 1);
    more = cursor.Read(1);
  }
  if (fields.code == 1 && fields.frame_count > count) {
    if (!length) index = count;
    count = fields.frame_count;
  }
  return {length, index + 1 >= count};
}

}  // namespace zub::audio
