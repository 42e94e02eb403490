/*
 * Walks the packets of a context's two input buffers and copies out one frame per call. The
 * position is a bit offset from the start of the current buffer, with packet headers counted in.
 * Seek has to come before NextFrame, which takes the current buffer as it finds it. NextFrame
 * reads at the offset, joins a frame that runs into the next packet and moves the offset on to the
 * following frame. A buffer with no more frame starts is marked invalid, and reading goes on in
 * the other.
 */
#include "xma/xma_input.h"

#include <algorithm>

#include "xma/bit_cursor.h"
#include "zub/core/log.h"
#include "zub/memory/memory.h"

namespace zub::audio {
namespace {

constexpr uint32_t kLoopForEver = 255;
constexpr uint32_t kDataBits = XmaPacket::kBits - XmaPacket::kHeaderBits;

uint32_t BehindFirstHeader(uint32_t offset) { return std::max(offset, XmaPacket::kHeaderBits); }

// The length of a frame. It may begin in one packet and end in the next.
uint32_t LengthAcross(const XmaPacket& packet, const XmaPacket& next, uint32_t position) {
  // With 5 of the 15 bits left in this packet, `here` has them at the top, and the next packet's
  // first 15 bits are shifted down by 5 to fill in the other 10. If all 15 are here, the shift
  // leaves nothing of the next packet, and a length of zero stays zero.
  const uint32_t bits_here = std::min(XmaPacket::kBits - position, kFrameLengthBits);
  const uint64_t here =
      BitCursor(packet.data, position - XmaPacket::kHeaderBits).Peek(kFrameLengthBits);
  return static_cast<uint32_t>(here | BitCursor(next.data).Peek(kFrameLengthBits) >> bits_here);
}

}  // namespace

uint8_t* PhysicalBytes(memory::Memory& memory, uint32_t address, uint32_t size) {
  uint8_t* const bytes = memory.HostAddressOfPhysical(address);
  // Taken from the host pointer, so the check covers the very bytes that are handed out. The
  // range's end is inclusive, so `size` must not be 0.
  const auto first = static_cast<uint32_t>(bytes - memory.physical_membase());
  return memory.GetPhysicalHeap()->IsRangeCommitted(first, first + size - 1) ? bytes : nullptr;
}

bool XmaInput::Seek() {
  // Switches once at most. If the other buffer is not valid either, the current one stays invalid.
  if (!CurrentBuffer().is_valid) SwitchBuffers();
  // The match is exact: an offset that steps over the loop's end goes on without a jump.
  if (!data_.loop_count || data_.input_buffer_read_offset != BehindFirstHeader(data_.loop_end)) {
    return false;
  }
  data_.input_buffer_read_offset = BehindFirstHeader(data_.loop_start);
  // A count of 2 gives two jumps back, while 255 is never counted down.
  if (data_.loop_count != kLoopForEver) --data_.loop_count;
  return true;
}

std::span<const uint8_t> XmaInput::NextFrame() {
  const uint32_t offset = BehindFirstHeader(data_.input_buffer_read_offset);
  const uint32_t index = offset / XmaPacket::kBits;
  const XmaPacket* const packet = PacketAt(CurrentBuffer(), index);
  if (!packet) {
    ZUB_ERROR(Apu, "XmaContext {}: Invalid packet index. Input read offset: {}", id_, offset);
    // The offset has not moved, so another call would end here again. The flag tells the caller to
    // stop.
    is_stuck_ = true;
    return {};
  }

  const uint32_t skip_count = packet->header.value().packet_skip_count;
  // Packet 4 with a skip count of 2 leads to packet 7.
  const uint32_t next_index = index + 1 + (skip_count == XmaPacket::kSkipAll ? 0 : skip_count);
  const std::optional<uint32_t> first_frame = packet->FirstFrame();
  if (!first_frame || skip_count == XmaPacket::kSkipAll) {
    GoToPacketWithFrame(next_index);
    return {};
  }
  // Bits before the first frame start belong to a frame from an earlier packet, so an offset among
  // them is raised to that start.
  const uint32_t position = std::max(offset % XmaPacket::kBits, *first_frame);
  data_.input_buffer_read_offset = index * XmaPacket::kBits + position;

  auto [length, is_last] = packet->GetPacketFrameInfo(position);
  // A length of zero may mean that the length field itself runs over the packet's end, so the next
  // packet is needed to tell.
  const bool needs_next = !length || position + length > XmaPacket::kBits;
  const XmaPacket* const next = needs_next ? GetNextPacket(next_index) : nullptr;
  if (!length) {
    if (next) length = LengthAcross(*packet, *next, position);
    if (!length) {
      if (next) ZUB_ERROR(Apu, "XmaContext {}: There are no bits to copy!", id_);
      // Without a length there is no way to find the next frame, so the rest of this buffer is
      // given up.
      SwitchBuffers();
      return {};
    }
  }
  // A frame may cross one packet border at most, and none when there is no next packet. The offset
  // stays on the frame's start, so it can be read again once the rest is there.
  if (position + length > XmaPacket::kBits + (next ? kDataBits : 0)) {
    data_.error_status = kXmaFrameIncomplete;
    return {};
  }

  const std::span<const uint8_t> frame = CutFrame(*packet, next, position, length);
  if (is_last || position + length >= XmaPacket::kBits) {
    // When the frame ends in the next packet, that packet's first frame start is where the stream
    // goes on.
    GoToPacketWithFrame(next_index);
  } else {
    data_.input_buffer_read_offset += length;
  }
  return frame;
}

// Whole bytes, and before them one that says which of their bits are not the frame's.
std::span<const uint8_t> XmaInput::CutFrame(const XmaPacket& packet, const XmaPacket* next,
                                            uint32_t position, uint32_t length) {
  const uint32_t padding_start = position % 8;
  // With 3 bits before a frame of 795 bits, this gives 100 bytes and 2 bits behind it, so the
  // first byte is 0x68.
  const uint32_t size = (padding_start + length + 7) / 8;
  const uint32_t padding_end = 8 * size - padding_start - length;
  frame_packet_[0] = static_cast<uint8_t>(padding_start << 5 | padding_end << 2);

  const std::span rest = std::span(packet.data).subspan((position - XmaPacket::kHeaderBits) / 8);
  const size_t size_here = std::min<size_t>(size, rest.size());
  uint8_t* const end = std::copy_n(rest.data(), size_here, &frame_packet_[1]);
  // `next` is not null here: NextFrame has already refused a frame that leaves this packet without
  // one.
  if (size > size_here) std::copy_n(next->data, size - size_here, end);
  return std::span(frame_packet_).first(1 + size);
}

// A copy of the record's fields, so it has to be fetched again after SwitchBuffers.
XmaInput::Buffer XmaInput::BufferAt(uint32_t index) const {
  if (index == 0) {
    return {data_.input_buffer_0_address, data_.input_buffer_0_packet_count,
            data_.input_buffer_0_valid != 0};
  }
  return {data_.input_buffer_1_address, data_.input_buffer_1_packet_count,
          data_.input_buffer_1_valid != 0};
}

const XmaPacket* XmaInput::PacketAt(const Buffer& buffer, uint32_t index) const {
  // The offset comes from the guest, so the index is held against the packet count before an
  // address is made from it.
  if (index >= buffer.packet_count) return nullptr;
  return reinterpret_cast<const XmaPacket*>(PhysicalBytes(
      memory_, buffer.address + index * uint32_t{sizeof(XmaPacket)}, sizeof(XmaPacket)));
}

const XmaPacket* XmaInput::GetNextPacket(uint32_t next_index) const {
  if (next_index < CurrentBuffer().packet_count) return PacketAt(CurrentBuffer(), next_index);
  // An index behind the current buffer's end means the other buffer's first packet, however far
  // behind it lies.
  const Buffer other = BufferAt(!data_.current_input_buffer);
  if (!other.is_valid) return nullptr;
  if (other.address) return PacketAt(other, 0);
  ZUB_ERROR(Apu, "XmaContext {}: Buffer marked valid but has null pointer!", id_);
  return nullptr;
}

std::optional<uint32_t> XmaInput::GetNextPacketReadOffset(uint32_t first_index) const {
  const Buffer buffer = CurrentBuffer();
  // Ends at the buffer's last packet, or at one whose memory the guest does not have.
  for (uint32_t index = first_index; const XmaPacket* packet = PacketAt(buffer, index); ++index) {
    if (const auto position = packet->FirstFrame()) return index * XmaPacket::kBits + *position;
  }
  return std::nullopt;
}

void XmaInput::SwitchBuffers() {
  if (data_.current_input_buffer == 0) {
    data_.input_buffer_0_valid = false;
  } else {
    data_.input_buffer_1_valid = false;
  }
  // Flips even when the other buffer is not valid, so callers check that afterwards.
  data_.current_input_buffer ^= 1;
  data_.input_buffer_read_offset = XmaPacket::kHeaderBits;
}

// Goes on to the next packet in which a frame begins. Buffers without one are used up.
void XmaInput::GoToPacketWithFrame(uint32_t first_index) {
  // Each switch clears a valid flag, so this ends after two at the latest. The index counts for
  // the first buffer only; the other is searched from its start.
  for (; CurrentBuffer().is_valid; first_index = 0) {
    if (const std::optional<uint32_t> offset = GetNextPacketReadOffset(first_index)) {
      data_.input_buffer_read_offset = *offset;
      return;
    }
    SwitchBuffers();
  }
}

}  // namespace zub::audio
