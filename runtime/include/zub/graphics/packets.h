// PM4, the GPU's command language: big-endian words, each packet a header and its payload.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "zub/core/endian.h"
#include "zub/graphics/registers.h"

namespace zub::graphics::pm4 {

using Payload = std::span<const be_u32>;

enum class PacketType : uint32_t { kRegisterRun, kRegisterPair, kFiller, kOperation };

constexpr PacketType TypeOf(uint32_t header) { return static_cast<PacketType>(header >> 30); }

enum Opcode : uint32_t {
  PM4_NOP = 0x10,
  PM4_REG_RMW = 0x21,
  PM4_DRAW_INDX = 0x22,
  PM4_VIZ_QUERY = 0x23,
  PM4_WAIT_FOR_IDLE = 0x26,
  PM4_IM_LOAD = 0x27,
  PM4_IM_LOAD_IMMEDIATE = 0x2B,
  PM4_SET_CONSTANT = 0x2D,
  PM4_LOAD_ALU_CONSTANT = 0x2F,
  PM4_DRAW_INDX_2 = 0x36,
  PM4_INDIRECT_BUFFER_PFD = 0x37,
  PM4_INVALIDATE_STATE = 0x3B,
  PM4_WAIT_REG_MEM = 0x3C,
  PM4_MEM_WRITE = 0x3D,
  PM4_REG_TO_MEM = 0x3E,
  PM4_INDIRECT_BUFFER = 0x3F,
  PM4_COND_WRITE = 0x45,
  PM4_EVENT_WRITE = 0x46,
  PM4_ME_INIT = 0x48,
  PM4_SET_BIN_MASK = 0x50,
  PM4_SET_BIN_SELECT = 0x51,
  PM4_INTERRUPT = 0x54,
  PM4_SET_CONSTANT2 = 0x55,
  PM4_SET_SHADER_CONSTANTS = 0x56,
  PM4_EVENT_WRITE_SHD = 0x58,
  PM4_EVENT_WRITE_EXT = 0x5A,
  PM4_EVENT_WRITE_ZPD = 0x5B,
  PM4_CONTEXT_UPDATE = 0x5E,
  PM4_SET_BIN_MASK_LO = 0x60,
  PM4_SET_BIN_MASK_HI = 0x61,
  PM4_SET_BIN_SELECT_LO = 0x62,
  PM4_SET_BIN_SELECT_HI = 0x63,
  PM4_SWAP = 0x64,  // not the hardware's: the kernel's swap export writes it
};
inline constexpr uint32_t kOpcodeCount = 0x80;

struct Type0Header {
  uint32_t first_register : 15;
  uint32_t one_register : 1;  // all values go to the first
  uint32_t count_minus_1 : 14;
  PacketType type : 2;
};

struct Type1Header {
  uint32_t first_register : 11;
  uint32_t second_register : 11;
  uint32_t unused_22 : 8;
  PacketType type : 2;
};

struct Type3Header {
  uint32_t predicated : 1;
  uint32_t unused_1 : 7;
  Opcode opcode : 7;
  uint32_t unused_15 : 1;
  uint32_t count_minus_1 : 14;
  PacketType type : 2;
};

// A word of physical memory, and the order of its bytes.
struct MemoryAddress {
  xenos::Endian endian : 2;
  uint32_t word : 27;
  uint32_t unused_29 : 3;

  constexpr uint32_t physical() const { return uint32_t{word} * 4; }
};

// The first word of PM4_REG_RMW.
struct ModifyInfo {
  uint32_t target_register : 13;
  uint32_t unused_13 : 17;
  uint32_t or_mask_is_register : 1;
  uint32_t and_mask_is_register : 1;
};

enum class PollFunction : uint32_t {
  kNever,
  kLess,
  kLessEqual,
  kEqual,
  kNotEqual,
  kGreaterEqual,
  kGreater,
  kAlways,
};

// The first word of PM4_WAIT_REG_MEM and PM4_COND_WRITE.
struct PollInfo {
  PollFunction function : 3;
  uint32_t unused_3 : 1;
  uint32_t polls_memory : 1;  // clear: a register
  uint32_t unused_5 : 3;
  uint32_t writes_memory : 1;  // clear: a register
  uint32_t unused_9 : 23;
};

enum class ConstantType : uint32_t { kFloat, kFetch, kBool, kLoop, kContextRegister };

// Where PM4_SET_CONSTANT and PM4_LOAD_ALU_CONSTANT write.
struct ConstantTarget {
  uint32_t index : 11;  // in registers
  uint32_t unused_11 : 5;
  ConstantType type : 8;
  uint32_t unused_24 : 8;

  constexpr std::optional<uint32_t> FirstRegister() const {
    constexpr uint32_t kBlocks[] = {reg::SHADER_CONSTANT_000_X, reg::SHADER_CONSTANT_FETCH_00_0,
                                    reg::SHADER_CONSTANT_BOOL_000_031, reg::SHADER_CONSTANT_LOOP_00,
                                    reg::RB_SURFACE_INFO};
    if (type > ConstantType::kContextRegister) return std::nullopt;
    return kBlocks[static_cast<uint32_t>(type)] + index;
  }
};

enum EventType : uint32_t { kVizQueryBegin = 7, kVizQueryEnd = 8 };

// The first word of the PM4_EVENT_WRITE packets.
struct EventInfo {
  uint32_t event_type : 6;
  uint32_t unused_6 : 25;
  uint32_t writes_counter : 1;  // the count of blanks and swaps, in place of the packet's value
};

struct VizQueryInfo {
  uint32_t id : 6;
  uint32_t unused_6 : 2;
  uint32_t ends : 1;
  uint32_t unused_9 : 23;
};

// What PM4_EVENT_WRITE_ZPD leaves at RB_SAMPLE_COUNT_ADDR: little-endian, each count in two parts
// that the guest adds.
struct SampleCounts {
  using Parts = std::array<uint32_t, 2>;

  Parts total;
  Parts depth_failed;
  Parts passed;
  Parts stencil_failed;

  // The guest marks the record of a query's end, and waits for the mark to go.
  constexpr bool IsQueryEnd() const {
    constexpr Parts kMark = {ByteSwap(0xFFFFFEEDu), ByteSwap(0xFFFFFEEDu)};
    return passed == kMark || depth_failed == kMark;
  }
};
static_assert(sizeof(SampleCounts) == 32);

}  // namespace zub::graphics::pm4
