// Cuts the frames of one stream out of a context's two input buffers, which the guest fills in
// turn. It moves the offsets and flags of a working copy of the record, and trusts none of it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "xma/xma_packet.h"
#include "zub/audio/xma_hardware.h"

namespace zub::memory {
class Memory;
}

namespace zub::audio {

// The error status when the rest of a frame is missing.
inline constexpr uint32_t kXmaFrameIncomplete = 4;

// Null unless the guest has all of these physical bytes.
uint8_t* PhysicalBytes(memory::Memory& memory, uint32_t address, uint32_t size);

class XmaInput {
 public:
  XmaInput(memory::Memory& memory, uint32_t context_id, XmaContextData& data)
      : memory_(memory), id_(context_id), data_(data) {}

  bool HasValidBuffer() const { return data_.input_buffer_0_valid || data_.input_buffer_1_valid; }
  // Nothing more can be read until the guest changes the record.
  bool is_stuck() const { return is_stuck_ || data_.error_status == kXmaFrameIncomplete; }

  // Makes a valid buffer the current one, and goes back to the loop's start when it is at its end.
  // True when it did that.
  bool Seek();

  // The next frame as a packet for XmaFrameDecoder, until the next call. Empty when this step only
  // led to another packet or buffer, or when there is no way on: then is_stuck() says so.
  std::span<const uint8_t> NextFrame();

 private:
  struct Buffer {
    uint32_t address;
    uint32_t packet_count;
    bool is_valid;
  };

  Buffer BufferAt(uint32_t index) const;
  Buffer CurrentBuffer() const { return BufferAt(data_.current_input_buffer); }
  const XmaPacket* PacketAt(const Buffer& buffer, uint32_t index) const;
  const XmaPacket* GetNextPacket(uint32_t next_index) const;
  std::optional<uint32_t> GetNextPacketReadOffset(uint32_t first_index) const;
  void SwitchBuffers();
  void GoToPacketWithFrame(uint32_t first_index);
  std::span<const uint8_t> CutFrame(const XmaPacket& packet, const XmaPacket* next,
                                    uint32_t position, uint32_t length);

  memory::Memory& memory_;
  const uint32_t id_;
  XmaContextData& data_;
  bool is_stuck_ = false;
  std::array<uint8_t, 1 + 2 * sizeof(XmaPacket::data)> frame_packet_;
};

}  // namespace zub::audio
