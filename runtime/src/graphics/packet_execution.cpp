// From a buffer to its packets, and from a packet to its handler.

#include "packet_reader.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/command_processor.h"

ZUB_FLAG_BOOL(qx4_force_predicated_pm4, false, "GPU",
              "QX4 diagnostic: force predicated PM4 packets to execute");

namespace zub::graphics {
namespace {

using reg::FromWord;

// Only causes a warning. The word is still decoded as a packet.
constexpr uint32_t kUninitializedMemory = 0xCDCDCDCD;

// The hardware has two levels. Whatever goes deeper than this is a buffer that calls itself.
constexpr uint32_t kMaxIndirectDepth = 16;

// False, after a message, when the payload is not all there.
bool HasPayload(const PacketReader& reader, uint32_t type, uint32_t count) {
  // words_left still counts the header, so with 5 words left a payload may have 4. At least one
  // word must be left, or this would wrap around. ExecutePackets sees to that.
  const uint32_t words_left = reader.words_left() - 1;
  if (count <= words_left) return true;
  ZUB_ERROR(Gpu, "ExecutePacketType{} overflow (read count {:08X}, packet count {:08X})", type,
            words_left * 4, count * 4);
  return false;
}

using PredicateCounter = LogCounter<64, 1000>;

// The counter decides which packets are printed, so that a stream full of predicates does not
// flood the log.
void ProbePredicate(const char* verdict, PredicateCounter& counter, const pm4::Type3Header header,
                    uint64_t bin_select, uint64_t bin_mask) {
  if (!counter.Next()) return;
  ZUB_WARN(Gpu,
           "[QX4 predicate-probe] {} predicated packet #{} opcode=0x{:02X} count={} "
           "bin_select=0x{:016X} bin_mask=0x{:016X}",
           verdict, counter.count(), uint32_t{header.opcode}, header.count_minus_1 + 1, bin_select,
           bin_mask);
}

void AnnounceForcedPredicates() {
  // The static makes this once for the process, though it is called for every type 3 packet while
  // the flag is on.
  if (static Once once; once.Take()) {
    ZUB_WARN(Gpu, "[QX4 predicate-probe] qx4_force_predicated_pm4 is enabled");
  }
}

}  // namespace

// A null handler marks an opcode that is not implemented.
struct CommandProcessor::Operation {
  bool (CommandProcessor::*handler)(pm4::Payload) = nullptr;
  // The least number of payload words, without the header. Handlers index their payload unchecked,
  // so this must cover the highest fixed index they read.
  uint32_t needed_words = 0;
};

constinit const std::array<CommandProcessor::Operation, pm4::kOpcodeCount>
    CommandProcessor::kOperations = [] {
      using namespace pm4;
      using Self = CommandProcessor;
      // Opcodes not listed below keep the null handler.
      std::array<Operation, kOpcodeCount> table;
      table[PM4_NOP] = {&Self::ExecutePacketType3_NOP, 1};
      table[PM4_REG_RMW] = {&Self::ExecutePacketType3_REG_RMW, 3};
      table[PM4_DRAW_INDX] = {&Self::ExecutePacketType3_DRAW_INDX, 1};
      table[PM4_VIZ_QUERY] = {&Self::ExecutePacketType3_VIZ_QUERY, 1};
      table[PM4_WAIT_FOR_IDLE] = {&Self::ExecutePacketType3_WAIT_FOR_IDLE, 1};
      table[PM4_IM_LOAD] = {&Self::ExecutePacketType3_IM_LOAD, 2};
      table[PM4_IM_LOAD_IMMEDIATE] = {&Self::ExecutePacketType3_IM_LOAD_IMMEDIATE, 2};
      table[PM4_SET_CONSTANT] = {&Self::ExecutePacketType3_SET_CONSTANT, 1};
      table[PM4_LOAD_ALU_CONSTANT] = {&Self::ExecutePacketType3_LOAD_ALU_CONSTANT, 3};
      table[PM4_DRAW_INDX_2] = {&Self::ExecutePacketType3_DRAW_INDX_2, 1};
      table[PM4_INDIRECT_BUFFER_PFD] = {&Self::ExecutePacketType3_INDIRECT_BUFFER, 2};
      // Accepted and ignored, so that it does not end its buffer as an unknown opcode would.
      table[PM4_INVALIDATE_STATE] = {&Self::ExecutePacketType3_NOP, 1};
      table[PM4_WAIT_REG_MEM] = {&Self::ExecutePacketType3_WAIT_REG_MEM, 5};
      table[PM4_MEM_WRITE] = {&Self::ExecutePacketType3_MEM_WRITE, 1};
      table[PM4_REG_TO_MEM] = {&Self::ExecutePacketType3_REG_TO_MEM, 2};
      table[PM4_INDIRECT_BUFFER] = {&Self::ExecutePacketType3_INDIRECT_BUFFER, 2};
      // The handler reads up to payload[5], hence 6.
      table[PM4_COND_WRITE] = {&Self::ExecutePacketType3_COND_WRITE, 6};
      table[PM4_EVENT_WRITE] = {&Self::ExecutePacketType3_EVENT_WRITE, 1};
      table[PM4_ME_INIT] = {&Self::ExecutePacketType3_ME_INIT, 1};
      table[PM4_SET_BIN_MASK] = {&Self::ExecutePacketType3_SET_BIN_MASK, 2};
      table[PM4_SET_BIN_SELECT] = {&Self::ExecutePacketType3_SET_BIN_SELECT, 2};
      table[PM4_INTERRUPT] = {&Self::ExecutePacketType3_INTERRUPT, 1};
      table[PM4_SET_CONSTANT2] = {&Self::ExecutePacketType3_SET_CONSTANT2, 1};
      table[PM4_SET_SHADER_CONSTANTS] = {&Self::ExecutePacketType3_SET_CONSTANT2, 1};
      table[PM4_EVENT_WRITE_SHD] = {&Self::ExecutePacketType3_EVENT_WRITE_SHD, 3};
      table[PM4_EVENT_WRITE_EXT] = {&Self::ExecutePacketType3_EVENT_WRITE_EXT, 2};
      table[PM4_EVENT_WRITE_ZPD] = {&Self::ExecutePacketType3_EVENT_WRITE_ZPD, 1};
      table[PM4_CONTEXT_UPDATE] = {&Self::ExecutePacketType3_CONTEXT_UPDATE, 1};
      table[PM4_SET_BIN_MASK_LO] = {&Self::ExecutePacketType3_SET_BIN_MASK_LO, 1};
      table[PM4_SET_BIN_MASK_HI] = {&Self::ExecutePacketType3_SET_BIN_MASK_HI, 1};
      table[PM4_SET_BIN_SELECT_LO] = {&Self::ExecutePacketType3_SET_BIN_SELECT_LO, 1};
      table[PM4_SET_BIN_SELECT_HI] = {&Self::ExecutePacketType3_SET_BIN_SELECT_HI, 1};
      table[PM4_SWAP] = {&Self::ExecutePacketType3_SWAP, 4};
      return table;
    }();

// Runs all packets in the given words, not just one. It also returns true when the worker stops
// halfway.
bool CommandProcessor::ExecutePacket(uint32_t guest_address, uint32_t word_count) {
  if (const std::optional<pm4::Payload> words = PhysicalWords(guest_address, word_count)) {
    // The reader gets the physical address, so packet_address_ and the trace hold physical
    // addresses too.
    PacketReader reader(guest_address & xenos::kPhysicalAddressMask, *words);
    const bool executed = ExecutePackets(reader);
    // Done even after a failure, as the packets before the bad one may have left readbacks.
    SettleReadbacks();
    if (executed) return true;
  }
  ZUB_ERROR(Gpu, "**** ExecutePacket: Failed to execute packet.");
  return false;
}

// A packet that fails in the buffer does not fail the packet that has called it.
bool CommandProcessor::ExecuteIndirectBuffer(uint32_t address, uint32_t word_count) {
  if (indirect_depth_ == kMaxIndirectDepth) {
    ZUB_ERROR(Gpu, "GPU: Indirect buffers are nested more than {} deep at 0x{:08X}",
              kMaxIndirectDepth, address);
    // The outer buffers are abandoned as well. Going on in them would come here again, as often as
    // they have calls to the power of the depth.
    abandon_indirect_buffers_ = true;
    // Not a failure: the flag alone ends the loops of the outer buffers, without an error message
    // from each.
    return true;
  }
  const std::optional<pm4::Payload> words = PhysicalWords(address, word_count);
  // Comes before the trace and the depth are touched, so there is nothing to undo.
  if (!words) return false;
  // A draw may have exported them.
  SettleReadbacksIn(address, word_count * sizeof(be_u32));

  trace_writer_.WriteIndirectBufferStart(address);
  PacketReader reader(address, *words);
  // Must be matched by the decrement below, so no return may come between them.
  ++indirect_depth_;
  if (!ExecutePackets(reader)) {
    ZUB_ERROR(Gpu, "**** INDIRECT RINGBUFFER: Failed to execute packet.");
  }
  // The flag is cleared once the outermost indirect buffer has ended, so the primary buffer goes
  // on with its next packet.
  if (--indirect_depth_ == 0) abandon_indirect_buffers_ = false;
  trace_writer_.WriteIndirectBufferEnd();
  return true;
}

bool CommandProcessor::ExecutePackets(PacketReader& reader) {
  // Each packet takes at least its header, so the loop always advances. Stopping early for either
  // flag is not a failure.
  while (reader.words_left() && worker_running_ && !abandon_indirect_buffers_) {
    // The rest of the buffer is dropped, since nothing after a bad packet can be relied on to
    // start at a header.
    if (!ExecutePacket(reader)) return false;
  }
  return true;
}

bool CommandProcessor::ExecutePacket(PacketReader& reader) {
  // Only looks at the header. Each packet function takes it together with its payload.
  const uint32_t header = reader.Peek();
  // Must be set before the dispatch, for the trace and for handlers that need their own address.
  // Packets of an indirect buffer overwrite it.
  packet_address_ = reader.address();
  // A zero word is skipped as filler before its type is looked at.
  if (header == 0) return ExecutePacketType2(reader);
  if (header == kUninitializedMemory) {
    ZUB_WARN(Gpu, "GPU packet is CDCDCDCD - probably read uninitialized memory!");
  }
  switch (pm4::TypeOf(header)) {
    case pm4::PacketType::kRegisterRun:
      return ExecutePacketType0(reader, FromWord<pm4::Type0Header>(header));
    case pm4::PacketType::kRegisterPair:
      return ExecutePacketType1(reader, FromWord<pm4::Type1Header>(header));
    case pm4::PacketType::kOperation:
      return ExecutePacketType3(reader, FromWord<pm4::Type3Header>(header));
    default:
      return ExecutePacketType2(reader);
  }
}

bool CommandProcessor::ExecutePacketType0(PacketReader& reader, pm4::Type0Header header) {
  // The field holds one less than the count, so a payload has at least one word.
  const uint32_t count = header.count_minus_1 + 1;
  if (!HasPayload(reader, 0, count)) return false;
  const pm4::Payload packet = reader.Take(1 + count);
  trace_writer_.WritePacketStart(packet_address_, packet);
  // Either all values go to the same register, one after the other, or they fill a block that
  // starts there. Three values are three writes to one register in the first case.
  if (header.one_register) {
    for (const uint32_t value : packet.subspan(1)) WriteRegister(header.first_register, value);
  } else {
    WriteRegisterBlock(header.first_register, packet.subspan(1));
  }
  trace_writer_.WritePacketEnd();
  return true;
}

bool CommandProcessor::ExecutePacketType1(PacketReader& reader, pm4::Type1Header header) {
  // The payload is two values, one for each register that the header names.
  if (!HasPayload(reader, 1, 2)) return false;
  const pm4::Payload packet = reader.Take(3);
  trace_writer_.WritePacketStart(packet_address_, packet);
  WriteRegister(header.first_register, packet[1]);
  WriteRegister(header.second_register, packet[2]);
  trace_writer_.WritePacketEnd();
  return true;
}

// Takes one word and does nothing, but is still traced. It needs no length check, as the loop has
// made sure of that word.
bool CommandProcessor::ExecutePacketType2(PacketReader& reader) {
  trace_writer_.WritePacketStart(packet_address_, reader.Take(1));
  trace_writer_.WritePacketEnd();
  return true;
}

bool CommandProcessor::ExecutePacketType3(PacketReader& reader, pm4::Type3Header header) {
  const uint32_t count = header.count_minus_1 + 1;
  if (!HasPayload(reader, 3, count)) return false;
  if (FLAGS(qx4_force_predicated_pm4)) AnnounceForcedPredicates();
  // Taken before the predicate is tested, so a skipped packet is stepped over with its payload.
  const pm4::Payload packet = reader.Take(1 + count);
  // In a trace the buffer's own packets follow, so its size is left out.
  trace_writer_.WritePacketStart(
      packet_address_, header.opcode == pm4::PM4_INDIRECT_BUFFER ? packet.first(2) : packet);
  // A skipped packet counts as executed, so the buffer goes on.
  if (header.predicated && !PassesPredicate(header)) {
    trace_writer_.WritePacketEnd();
    return true;
  }

  const uint32_t opcode = header.opcode;
  const Operation& operation = kOperations[opcode];
  bool executed = false;
  // An unknown opcode leaves executed false, which ends the buffer it is in.
  if (!operation.handler) {
    ZUB_INFO(Gpu, "Unimplemented GPU OPCODE: 0x{:02X}\t\tCOUNT: {}\n", opcode, count);
  } else if (count < operation.needed_words) {
    ZUB_ERROR(Gpu, "GPU: Packet 0x{:02X} too small, it has {} of {} words", opcode, count,
              operation.needed_words);
  } else {
    // The handler gets the payload without the header, so payload[0] is the word after it.
    executed = (this->*operation.handler)(packet.subspan(1));
  }
  // Reached on failure too, so that each packet start in the trace has its end.
  trace_writer_.WritePacketEnd();
  // Comes after the packet's end, so the swap is not recorded inside the packet.
  if (executed && opcode == pm4::PM4_SWAP) TraceSwap();
  return executed;
}

// A guest that draws its picture in several bins runs the same buffer for each, and predicates the
// packets on the bins that they touch. A swap must not be repeated so.
bool CommandProcessor::PassesPredicate(pm4::Type3Header header) const {
  // Static, so the counts run on across calls, apart for each verdict.
  static PredicateCounter forced_packets;
  static PredicateCounter skipped_packets;
  // A predicated swap is always skipped, even if its bins match or the flag forces the others.
  if (header.opcode != pm4::PM4_SWAP) {
    // One common bin is enough: select 0x4 passes with mask 0x6 and is skipped with mask 0x3.
    if (bin_select_ & bin_mask_) return true;
    if (FLAGS(qx4_force_predicated_pm4)) {
      ProbePredicate("forced", forced_packets, header, bin_select_, bin_mask_);
      return true;
    }
  }
  ProbePredicate("skipped", skipped_packets, header, bin_select_, bin_mask_);
  return false;
}

}  // namespace zub::graphics
