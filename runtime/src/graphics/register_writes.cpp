// What happens when a packet writes a register.

#include <algorithm>

#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"

namespace zub::graphics {
namespace {

constexpr uint32_t kScratchRegisterCount = 8;

// The order counts twice: the ports take the components in this order, and kBlue minus a component
// gives its bit in the write mask.
enum GammaComponent : uint32_t { kRed, kGreen, kBlue, kGammaComponentCount };

// The sequential ports take components of 16 bits, of which the ramps keep the upper ten.
constexpr uint32_t kGammaDroppedBits = 6;
constexpr uint16_t kGammaKeptMask = 0xFFC0;

// Nearly all writes go to these: they have names, and no effects.
constexpr bool IsPlainRegister(uint32_t index) {
  return index >= reg::SHADER_CONSTANT_000_X &&
         index < reg::SHADER_CONSTANT_FETCH_00_0 + xenos::kFetchRegisterCount;
}

}  // namespace

GammaRamps GammaRamps::Linear() {
  GammaRamps ramps;
  for (uint32_t i = 0; i < ramps.table.size(); ++i) {
    // Spreads the index over ten bits: 0 gives 0, 128 gives 513 and 255 gives 1023.
    const uint32_t value = i * 1023 / 255;
    ramps.table[i] = {.blue = value, .green = value, .red = value};
  }
  const uint32_t last = ramps.pwl.size() - 1;
  for (uint32_t i = 0; i <= last; ++i) {
    // The mask applies last, after the division. The final piece starts at 0xFFC0, the largest
    // base that the mask lets through, and has a delta of 0 as no piece follows it.
    ramps.pwl[i].fill({.base = static_cast<uint16_t>(i * UINT16_MAX / last & kGammaKeptMask),
                       .delta = static_cast<uint16_t>(i < last ? 0x200 : 0)});
  }
  return ramps;
}

uint32_t CommandProcessor::GetRegisterValue(uint32_t index) const {
  if (index < kGpuRegisterCount) return register_file_[index];
  const auto found = extended_registers_.find(index);
  return found != extended_registers_.end() ? found->second : 0;
}

void CommandProcessor::WriteRegisterBlock(uint32_t first_index, std::span<const be_u32> values) {
  for (const uint32_t value : values) WriteRegister(first_index++, value);
}

void CommandProcessor::WriteRegister(uint32_t index, uint32_t value) {
  if (index >= kGpuRegisterCount) {
    WriteExtendedRegister(index, value);
    return;
  }
  // Stored first, because the effects read the register file, and the one for COHER_STATUS_HOST
  // replaces the value stored here.
  register_file_.Set(index, value);
  if (!IsPlainRegister(index)) OnRegisterWritten(index, value);
}

void CommandProcessor::OnRegisterWritten(uint32_t index, uint32_t value) {
  if (!RegisterFile::GetRegisterInfo(index)) {
    ZUB_DEBUG(Gpu, "GPU: Write to unknown register ({:04X} = {:08X})", index, value);
  }
  // An index below SCRATCH_REG0 wraps round to a huge number, so one comparison checks both ends.
  if (const uint32_t number = index - reg::SCRATCH_REG0; number < kScratchRegisterCount) {
    WriteScratchRegister(number, value);
  }
  switch (index) {
    case reg::COHER_STATUS_HOST: {
      auto status = reg::FromWord<reg::CoherencyStatus>(value);
      status.pending = true;
      // Set directly, as WriteRegister would come back here without end. The bit stays until
      // MakeCoherent clears it.
      register_file_.Set(index, reg::ToWord(status));
      break;
    }
    case reg::DC_LUT_RW_INDEX:
      // A new index starts again at red. AdvanceGammaEntry counts on this as well.
      gamma_component_ = kRed;
      break;
    case reg::DC_LUT_SEQ_COLOR:
      WriteGammaTableComponent(value);
      break;
    case reg::DC_LUT_PWL_DATA:
      WriteGammaPwlComponent(value);
      break;
    case reg::DC_LUT_30_COLOR:
      WriteGammaTableEntry(value);
      break;
  }
}

void CommandProcessor::WriteExtendedRegister(uint32_t index, uint32_t value) {
  // insert_or_assign reports true only for a new key, so the warning comes once per index, while
  // later writes just replace the value.
  if (!extended_registers_.insert_or_assign(index, value).second) return;
  ZUB_WARN(Gpu,
           "CommandProcessor::WriteRegister index out of bounds: {} (stored as extended register)",
           index);
}

// Scratch registers are copied to memory, where the guest reads them, in its interrupt callback for
// one.
void CommandProcessor::WriteScratchRegister(uint32_t number, uint32_t value) {
  // Bit n of the mask lets register n through. Its word goes to SCRATCH_ADDR + 4 * n, so register
  // 3 lands 12 bytes in.
  if (!(register_file_[reg::SCRATCH_UMSK] >> number & 1)) return;
  const uint32_t big_endian = ByteSwap(value);
  WriteMemory(register_file_[reg::SCRATCH_ADDR] + number * sizeof(value), &big_endian,
              sizeof(big_endian));
}

// The guest asks for its writes to be seen, which the write watches have done already. Only the
// answer is left.
void CommandProcessor::MakeCoherent() {
  const auto status = register_file_.Get<reg::CoherencyStatus>();
  if (!status.pending) return;
  static constexpr const char* kActions[2][2] = {{"N/A", "TC"}, {"VC", "VC | TC"}};
  const uint32_t base = register_file_[reg::COHER_BASE_HOST];
  const uint32_t size = register_file_[reg::COHER_SIZE_HOST];
  ZUB_TRACE(Gpu, "Make {:08X} -> {:08X} ({}b) coherent, action = {}", base, base + size, size,
            kActions[status.vertex_cache][status.texture_cache]);
  // Clears the pending bit with the rest. Through WriteRegister, the write would set it again.
  register_file_.Set(reg::COHER_STATUS_HOST, 0);
}

// The gamma ramps are written through ports, which move on by themselves.

void CommandProcessor::WriteGammaTableComponent(uint32_t value) {
  // Kept for the end, when gamma_component_ has moved on already. A masked component stores
  // nothing but still takes its turn, so that those after it stay in step.
  const bool enabled = IsGammaComponentEnabled(gamma_component_);
  if (enabled) {
    GammaTableEntry& entry = gamma_ramps_.table[GammaEntry(gamma_ramps_.table.size())];
    if (gamma_component_ == kRed) entry.red = value >> kGammaDroppedBits;
    if (gamma_component_ == kGreen) entry.green = value >> kGammaDroppedBits;
    if (gamma_component_ == kBlue) entry.blue = value >> kGammaDroppedBits;
  }
  if (++gamma_component_ == kGammaComponentCount) AdvanceGammaEntry(gamma_ramps_.table.size());
  if (enabled) OnGammaTableWritten();
}

void CommandProcessor::WriteGammaPwlComponent(uint32_t value) {
  const bool enabled = IsGammaComponentEnabled(gamma_component_);
  if (enabled) {
    auto piece = reg::FromWord<GammaPwlPiece>(value);
    piece.base &= kGammaKeptMask;
    piece.delta &= kGammaKeptMask;
    gamma_ramps_.pwl[GammaEntry(gamma_ramps_.pwl.size())][gamma_component_] = piece;
  }
  if (++gamma_component_ == kGammaComponentCount) AdvanceGammaEntry(gamma_ramps_.pwl.size());
  if (enabled) OnGammaPwlWritten();
}

void CommandProcessor::WriteGammaTableEntry(uint32_t value) {
  const auto written = reg::FromWord<GammaTableEntry>(value);
  const bool red = IsGammaComponentEnabled(kRed);
  const bool green = IsGammaComponentEnabled(kGreen);
  const bool blue = IsGammaComponentEnabled(kBlue);
  // The whole entry comes in one word, so the index moves on at each write. Masked components keep
  // what they had.
  GammaTableEntry& entry = gamma_ramps_.table[GammaEntry(gamma_ramps_.table.size())];
  if (red) entry.red = written.red;
  if (green) entry.green = written.green;
  if (blue) entry.blue = written.blue;
  AdvanceGammaEntry(gamma_ramps_.table.size());
  if (red || green || blue) OnGammaTableWritten();
}

bool CommandProcessor::IsGammaComponentEnabled(uint32_t component) const {
  // Red is bit 2, green bit 1 and blue bit 0: a mask of 4 lets only red through.
  return register_file_[reg::DC_LUT_WRITE_EN_MASK] >> (kBlue - component) & 1;
}

uint32_t CommandProcessor::GammaEntry(uint32_t entry_count) const {
  // The index may lie beyond the ramp: with 256 entries, 300 means entry 44.
  return register_file_[reg::DC_LUT_RW_INDEX] % entry_count;
}

// Moves on to the ramp's next entry. The bits of the index above the ramp's size stay.
void CommandProcessor::AdvanceGammaEntry(uint32_t entry_count) {
  const uint32_t index = register_file_[reg::DC_LUT_RW_INDEX];
  // With 256 entries, 511 becomes 511 - 255 + 0 = 256. It has to go through WriteRegister, whose
  // effect sets gamma_component_ back to red; otherwise that would stay past blue.
  WriteRegister(reg::DC_LUT_RW_INDEX, index - index % entry_count + (index + 1) % entry_count);
}

void CommandProcessor::RestoreRegisters(uint32_t first_index, std::span<const uint32_t> values,
                                        bool through_write_register) {
  if (first_index + values.size() > kGpuRegisterCount) {
    ZUB_WARN(Gpu,
             "CommandProcessor::RestoreRegisters out of bounds (0x{:X} registers starting with "
             "0x{:X}, while a total of 0x{:X} registers are stored)",
             values.size(), first_index, kGpuRegisterCount);
    values = values.first(kGpuRegisterCount - std::min(first_index, kGpuRegisterCount));
  }
  for (uint32_t index = first_index; const uint32_t value : values) {
    if (through_write_register) {
      WriteRegister(index++, value);
    } else {
      // Stores without effects: no scratch register is copied to memory, and the gamma ports do
      // not move.
      register_file_.Set(index++, value);
    }
  }
}

void CommandProcessor::RestoreGammaRamp(const GammaRamps& ramps, uint32_t next_component) {
  gamma_ramps_ = ramps;
  // The remainder keeps a restored component within the three that a piece has. Registers restored
  // through WriteRegister can change this state, so the ramps belong after them.
  gamma_component_ = next_component % kGammaComponentCount;
  OnGammaTableWritten();
  OnGammaPwlWritten();
}

}  // namespace zub::graphics
