// The packets that load constants and shaders, wait, and write registers and memory.

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/display_settings.h"
#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/graphics/graphics_system.h"
#include "zub/graphics/pipeline/shader/shader.h"
#include "zub/memory/memory.h"
#include "zub/title/renderer.h"

namespace zub::graphics {
namespace {

using reg::FromWord;

// Interrupt bits from 6 up are ignored.
constexpr uint32_t kGuestProcessorCount = 6;

// Masks of those parts of a packet's words that count.
constexpr uint32_t kModifyRegisterMask = 0x1FFF;
constexpr uint32_t kConstantRegisterMask = 0xFFFF;
constexpr uint32_t kConstantCountMask = 0xFFF;
constexpr uint32_t kMicrocodeSizeMask = 0xFFFF;
constexpr uint32_t kIndirectSizeMask = 0xFFFFF;
constexpr uint32_t kShaderTypeMask = 3;

// A wait names the time between its polls. A longer one than this would only delay the end.
constexpr uint32_t kWaitUnitsPerMillisecond = 0x100;
constexpr uint32_t kLongestSleepMillis = 100;

// Compares as unsigned. The caller has already masked the value.
bool Holds(pm4::PollFunction function, uint32_t value, uint32_t reference) {
  using enum pm4::PollFunction;
  switch (function) {
    case kLess:
      return value < reference;
    case kLessEqual:
      return value <= reference;
    case kEqual:
      return value == reference;
    case kNotEqual:
      return value != reference;
    case kGreaterEqual:
      return value >= reference;
    case kGreater:
      return value > reference;
    default:
      // Of the functions that compare nothing, only kAlways holds.
      return function == kAlways;
  }
}

// Must be checked before LoadShader, which takes anything but kVertex for a pixel shader.
bool IsShaderType(xenos::ShaderType type) { return type <= xenos::ShaderType::kPixel; }

// Widens before the shift, since shifting a 32-bit value by 32 is undefined.
uint64_t Join(uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; }

}  // namespace

// A list above a handler is what its packet's payload holds.

bool CommandProcessor::ExecutePacketType3_NOP(pm4::Payload) { return true; }

bool CommandProcessor::ExecutePacketType3_ME_INIT(pm4::Payload payload) {
  // Replaces what an earlier packet has left, whatever its length.
  micro_engine_setup_.assign(payload.begin(), payload.end());
  return true;
}

bool CommandProcessor::ExecutePacketType3_WAIT_FOR_IDLE(pm4::Payload payload) {
  // Only logged: nothing is waited for here.
  ZUB_INFO(Gpu, "GPU wait for idle = {:08X}", payload[0].value());
  return true;
}

bool CommandProcessor::ExecutePacketType3_CONTEXT_UPDATE(pm4::Payload payload) {
  ZUB_INFO(Gpu, "GPU context update = {:08X}", payload[0].value());
  return true;
}

// Address, size.
bool CommandProcessor::ExecutePacketType3_INDIRECT_BUFFER(pm4::Payload payload) {
  // Fails only if the buffer's memory cannot be resolved. A bad packet inside it does not come
  // back as a failure.
  return ExecuteIndirectBuffer(payload[0] & xenos::kPhysicalAddressMask,
                               payload[1] & kIndirectSizeMask);
}

// A bit for each processor to interrupt.
bool CommandProcessor::ExecutePacketType3_INTERRUPT(pm4::Payload payload) {
  const uint32_t processors = payload[0];
  // Readbacks and native draws are finished before the interrupt, because the guest's handler may
  // look at their results as soon as it runs.
  SettleReadbacks();
  title::await_native_draws();
  for (uint32_t cpu = 0; cpu < kGuestProcessorCount; ++cpu) {
    // Bit n stands for processor n, so 0x5 interrupts 0 and 2.
    if (processors >> cpu & 1) graphics_system_.RaiseGuestInterrupt(InterruptSource::kCommand, cpu);
  }
  return true;
}

// Constants and shaders.

// Target, values.
bool CommandProcessor::ExecutePacketType3_SET_CONSTANT(pm4::Payload payload) {
  // A target that maps to no register is ignored, and the packet still counts as executed.
  if (const auto first = FromWord<pm4::ConstantTarget>(payload[0]).FirstRegister()) {
    WriteRegisterBlock(*first, payload.subspan(1));
  }
  return true;
}

// First register, values.
bool CommandProcessor::ExecutePacketType3_SET_CONSTANT2(pm4::Payload payload) {
  WriteRegisterBlock(payload[0] & kConstantRegisterMask, payload.subspan(1));
  return true;
}

// Address, target, size.
bool CommandProcessor::ExecutePacketType3_LOAD_ALU_CONSTANT(pm4::Payload payload) {
  const uint32_t address = payload[0] & xenos::kPhysicalAddressMask;
  const std::optional<uint32_t> first = FromWord<pm4::ConstantTarget>(payload[1]).FirstRegister();
  // Leaves before the read, so a target without registers succeeds even if its address is bad.
  if (!first) return true;
  const std::optional<pm4::Payload> values = ReadMemory(address, payload[2] & kConstantCountMask);
  if (!values) return false;
  WriteRegisterBlock(*first, *values);
  return true;
}

// Address and type, size.
bool CommandProcessor::ExecutePacketType3_IM_LOAD(pm4::Payload payload) {
  // The two low bits hold the type and the rest is the address: 0x1001 is type 1 at 0x1000.
  const uint32_t address_and_type = payload[0];
  const auto type = static_cast<xenos::ShaderType>(address_and_type & kShaderTypeMask);
  const uint32_t address = address_and_type & ~kShaderTypeMask;
  if (!IsShaderType(type)) return false;
  const auto microcode = ReadMemory(address, payload[1] & kMicrocodeSizeMask);
  if (!microcode) return false;
  Shader* const shader = LoadShader(type, address, *microcode);
  const std::string& dump_folder =
      shader_dump_folder_.Get([] { return cvar::GetFlagString("dump_shaders"); });
  // The shader may be null. The packet counts as executed even then.
  if (shader && !dump_folder.empty()) shader->DumpUcode(dump_folder);
  return true;
}

// Type, size, microcode.
bool CommandProcessor::ExecutePacketType3_IM_LOAD_IMMEDIATE(pm4::Payload payload) {
  // Header, type and size come first, so the microcode of a packet at 0x1000 is at 0x100C.
  constexpr uint32_t kMicrocodeOffset = 3 * sizeof(be_u32);  // from the header
  const auto type = static_cast<xenos::ShaderType>(payload[0].value());
  const uint32_t size = payload[1] & kMicrocodeSizeMask;
  const pm4::Payload rest = payload.subspan(2);
  if (!IsShaderType(type)) return false;
  // Must come before first(size), which is undefined past the end of the span. Words left over
  // after the microcode are ignored.
  if (size > rest.size()) {
    ZUB_ERROR(Gpu, "PM4_IM_LOAD_IMMEDIATE: Packet too small for {} words of microcode", size);
    return false;
  }
  // packet_address_ was set by ExecutePacket when it reached this packet.
  LoadShader(type, packet_address_ + kMicrocodeOffset, rest.first(size));
  return true;
}

Shader* CommandProcessor::LoadShader(xenos::ShaderType type, uint32_t guest_address,
                                     pm4::Payload microcode) {
  // A reference to the slot itself, so the assignment below changes the active shader. A null
  // result replaces the previous shader as well.
  Shader*& active =
      type == xenos::ShaderType::kVertex ? active_vertex_shader_ : active_pixel_shader_;
  return active = RegisterGuestShader(type, guest_address, microcode);
}

// Waits and writes.

// Info, address or register, reference, mask.
bool CommandProcessor::Poll(pm4::Payload payload) {
  // Reads four payload words. The operation table makes sure that both packets that begin with a
  // poll have them.
  const auto info = FromWord<pm4::PollInfo>(payload[0]);
  const uint32_t value = info.polls_memory ? ReadWord(FromWord<pm4::MemoryAddress>(payload[1]))
                                           : GetRegisterValue(payload[1]);
  // Only the value is masked, not the reference. With value 0x1234, mask 0xFF and reference 0x34,
  // kEqual holds, but a reference of 0x1234 would never match.
  return Holds(info.function, value & payload[3], payload[2]);
}

// A poll, the time between two.
bool CommandProcessor::ExecutePacketType3_WAIT_REG_MEM(pm4::Payload payload) {
  // A wait for the coherency status does the coherency work itself, ahead of each poll, so that
  // the poll sees the outcome.
  const bool polls_coherency =
      !FromWord<pm4::PollInfo>(payload[0]).polls_memory && payload[1] == reg::COHER_STATUS_HOST;
  // 0x1000 gives 16 ms. Anything below 0x100 gives 0, which makes the loop yield instead of
  // sleeping.
  const uint32_t sleep_millis =
      std::min(payload[4] / kWaitUnitsPerMillisecond, kLongestSleepMillis);
  // Polls at least once, so a condition that already holds succeeds even while the worker is
  // stopping.
  do {
    if (polls_coherency) MakeCoherent();
    if (Poll(payload)) return true;
    // The awaited value may be among the pending readbacks.
    SettleReadbacks();
    if (sleep_millis == 0) {
      thread::YieldThread();
      // In a do loop this goes to the condition, so a stopping worker ends a yielding wait too.
      continue;
    }
    // Pairs with OnAfterWait, so nothing between the two may leave the loop.
    OnBeforeWait();
    thread::SleepMicros(FLAGS(vsync) ? sleep_millis * 1000 : 0);
    thread::MemoryFence();
    OnAfterWait();
  } while (worker_running_);
  // Reached only when the worker stops before the condition holds.
  return false;
}

// A poll, address or register, value.
bool CommandProcessor::ExecutePacketType3_COND_WRITE(pm4::Payload payload) {
  // A condition that does not hold skips the write, but the packet has still been executed.
  if (!Poll(payload)) return true;
  // Where to write is chosen apart from where to poll: a packet may poll a register and write
  // memory.
  if (FromWord<pm4::PollInfo>(payload[0]).writes_memory) {
    WriteWord(FromWord<pm4::MemoryAddress>(payload[4]), payload[5]);
  } else {
    WriteRegister(payload[4], payload[5]);
  }
  return true;
}

// Info, what to and, what to or.
bool CommandProcessor::ExecutePacketType3_REG_RMW(pm4::Payload payload) {
  const auto info = FromWord<pm4::ModifyInfo>(payload[0]);
  // Each operand is either the word itself or the register it names. With 0xF0 in the target,
  // and-ing 0x3C and or-ing 0x01 leaves 0x31.
  const auto operand = [this](uint32_t word, bool is_register) {
    return is_register ? register_file_[word & kModifyRegisterMask] : word;
  };
  WriteRegister(info.target_register, (register_file_[info.target_register] &
                                       operand(payload[1], info.and_mask_is_register)) |
                                          operand(payload[2], info.or_mask_is_register));
  return true;
}

// Register, address.
bool CommandProcessor::ExecutePacketType3_REG_TO_MEM(pm4::Payload payload) {
  WriteWord(FromWord<pm4::MemoryAddress>(payload[1]), GetRegisterValue(payload[0]));
  return true;
}

// Address, values.
bool CommandProcessor::ExecutePacketType3_MEM_WRITE(pm4::Payload payload) {
  auto address = FromWord<pm4::MemoryAddress>(payload[0]);
  const pm4::Payload values = payload.subspan(1);
  // The whole range is checked before the first write, so a packet that runs out of memory's
  // bounds writes nothing.
  if (!PhysicalRange(address.physical(), values.size_bytes())) return false;
  for (const uint32_t value : values) {
    WriteWord(address, value);
    // Only the word field advances, so whatever else the packed address carries applies to each
    // value.
    ++address.word;
  }
  return true;
}

// Events. The work before them counts as done at once.

void CommandProcessor::WriteEventInitiator(pm4::EventInfo event) {
  WriteRegister(reg::VGT_EVENT_INITIATOR, event.event_type);
}

bool CommandProcessor::ExecutePacketType3_EVENT_WRITE(pm4::Payload payload) {
  WriteEventInitiator(FromWord<pm4::EventInfo>(payload[0]));
  return true;
}

// Event, address, value: the guest's fences.
bool CommandProcessor::ExecutePacketType3_EVENT_WRITE_SHD(pm4::Payload payload) {
  const auto event = FromWord<pm4::EventInfo>(payload[0]);
  // The event goes first, so the guest cannot see the fence before the event is in its register.
  WriteEventInitiator(event);
  WriteWord(FromWord<pm4::MemoryAddress>(payload[1]),
            event.writes_counter ? progress_counter_.load() : payload[2].value());
  return true;
}

// Event, address: asks what the draws have covered. Everything, as far as we know.
bool CommandProcessor::ExecutePacketType3_EVENT_WRITE_EXT(pm4::Payload payload) {
  // Extents are in units of 8 and are swapped here, because WriteMemory gets them as raw bytes for
  // a big-endian guest.
  constexpr uint16_t kFar = ByteSwap<uint16_t>(xenos::kMaxCoordinate / 8);
  constexpr uint16_t kExtents[] = {0, kFar, 0, kFar, 0, ByteSwap<uint16_t>(1)};  // X, Y and Z
  WriteEventInitiator(FromWord<pm4::EventInfo>(payload[0]));
  const uint32_t address = FromWord<pm4::MemoryAddress>(payload[1]).physical();
  // Unlike the other events, this one fails if its memory cannot be written.
  return WriteMemory(address, kExtents, sizeof(kExtents));
}

// Bins.

bool CommandProcessor::ExecutePacketType3_SET_BIN_MASK(pm4::Payload payload) {
  // The high word comes first: 1 and 2 give 0x0000000100000002. PassesPredicate tests this mask
  // against bin_select_.
  bin_mask_ = Join(payload[0], payload[1]);
  return true;
}

bool CommandProcessor::ExecutePacketType3_SET_BIN_MASK_LO(pm4::Payload payload) {
  // Keeps the other half, so the two halves may come in either order. Between them the mask is a
  // mix of old and new.
  bin_mask_ = Join(HighHalf(bin_mask_), payload[0]);
  return true;
}

bool CommandProcessor::ExecutePacketType3_SET_BIN_MASK_HI(pm4::Payload payload) {
  bin_mask_ = Join(payload[0], LowHalf(bin_mask_));
  return true;
}

bool CommandProcessor::ExecutePacketType3_SET_BIN_SELECT(pm4::Payload payload) {
  // Takes effect with the next predicated packet, as nothing derived from it is stored.
  bin_select_ = Join(payload[0], payload[1]);
  return true;
}

bool CommandProcessor::ExecutePacketType3_SET_BIN_SELECT_LO(pm4::Payload payload) {
  bin_select_ = Join(HighHalf(bin_select_), payload[0]);
  return true;
}

bool CommandProcessor::ExecutePacketType3_SET_BIN_SELECT_HI(pm4::Payload payload) {
  bin_select_ = Join(payload[0], LowHalf(bin_select_));
  return true;
}

}  // namespace zub::graphics
