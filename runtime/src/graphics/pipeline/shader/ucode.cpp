/*
 * Describes the microcode in tables and unpacks its control flow. ALU opcodes index their tables
 * directly, so the opcode number is the position of the entry, while vertex formats are found by a
 * search that can fail. The vertex format functions derive everything from the component widths in
 * the table: which components exist, where they start and which words a fetch has to read. The
 * translation and the disassembly both build on these answers.
 */
#include "zub/graphics/pipeline/shader/ucode.h"

#include <numeric>

namespace zub::graphics {
namespace {

using enum AluScalarOperands;
using enum VertexNumbers;
using xenos::TextureFormat;

// The position of an entry is its opcode, so the order must not change and the unnamed opcodes 30
// and 31 keep their places. Each operand has a mask of the components it reads, with x in bit 0:
// dp3 reads xyz (0b0111), the last operand of dp2add only x (0b0001), and the setp_..._push group
// x and w (0b1001).
constexpr std::array<AluVectorOpcodeInfo, 32> kVectorOpcodes{{
    {"add", {0b1111, 0b1111}},
    {"mul", {0b1111, 0b1111}},
    {"max", {0b1111, 0b1111}},
    {"min", {0b1111, 0b1111}},
    {"seq", {0b1111, 0b1111}},
    {"sgt", {0b1111, 0b1111}},
    {"sge", {0b1111, 0b1111}},
    {"sne", {0b1111, 0b1111}},
    {"frc", {0b1111}},
    {"trunc", {0b1111}},
    {"floor", {0b1111}},
    {"mad", {0b1111, 0b1111, 0b1111}},
    {"cndeq", {0b1111, 0b1111, 0b1111}},
    {"cndge", {0b1111, 0b1111, 0b1111}},
    {"cndgt", {0b1111, 0b1111, 0b1111}},
    {"dp4", {0b1111, 0b1111}},
    {"dp3", {0b0111, 0b0111}},
    {"dp2add", {0b0011, 0b0011, 0b0001}},
    {"cube", {0b1111, 0b1111}},
    {"max4", {0b1111}},
    {"setp_eq_push", {0b1001, 0b1001}, kAluChangesPredicate},
    {"setp_ne_push", {0b1001, 0b1001}, kAluChangesPredicate},
    {"setp_gt_push", {0b1001, 0b1001}, kAluChangesPredicate},
    {"setp_ge_push", {0b1001, 0b1001}, kAluChangesPredicate},
    {"kill_eq", {0b1111, 0b1111}, kAluKills},
    {"kill_gt", {0b1111, 0b1111}, kAluKills},
    {"kill_ge", {0b1111, 0b1111}, kAluKills},
    {"kill_ne", {0b1111, 0b1111}, kAluKills},
    {"dst", {0b0110, 0b1010}},
    {"maxa", {0b1111, 0b1111}, kAluChangesAddress},
    {"opcode_30", {}},
    {"opcode_31", {}},
}};

// Also indexed by opcode, with placeholders for the numbers that have no name. The count beside
// kSource3 is 2 for adds but 1 for adds_prev, whose other term is the previous scalar result.
// Opcodes 42 and 43 are both mulsc, and addsc and subsc are doubled likewise, so a name does not
// identify an opcode.
constexpr std::array<AluScalarOpcodeInfo, 64> kScalarOpcodes{{
    {"adds", kSource3, 2},
    {"adds_prev", kSource3, 1},
    {"muls", kSource3, 2},
    {"muls_prev", kSource3, 1},
    {"muls_prev2", kSource3, 2},
    {"maxs", kSource3, 2},
    {"mins", kSource3, 2},
    {"seqs", kSource3, 1},
    {"sgts", kSource3, 1},
    {"sges", kSource3, 1},
    {"snes", kSource3, 1},
    {"frcs", kSource3, 1},
    {"truncs", kSource3, 1},
    {"floors", kSource3, 1},
    {"exp", kSource3, 1},
    {"logc", kSource3, 1},
    {"log", kSource3, 1},
    {"rcpc", kSource3, 1},
    {"rcpf", kSource3, 1},
    {"rcp", kSource3, 1},
    {"rsqc", kSource3, 1},
    {"rsqf", kSource3, 1},
    {"rsq", kSource3, 1},
    {"maxas", kSource3, 2, kAluChangesAddress},
    {"maxasf", kSource3, 2, kAluChangesAddress},
    {"subs", kSource3, 2},
    {"subs_prev", kSource3, 1},
    {"setp_eq", kSource3, 1, kAluChangesPredicate},
    {"setp_ne", kSource3, 1, kAluChangesPredicate},
    {"setp_gt", kSource3, 1, kAluChangesPredicate},
    {"setp_ge", kSource3, 1, kAluChangesPredicate},
    {"setp_inv", kSource3, 1, kAluChangesPredicate},
    {"setp_pop", kSource3, 1, kAluChangesPredicate},
    {"setp_clr", kNone, 0, kAluChangesPredicate},
    {"setp_rstr", kSource3, 1, kAluChangesPredicate},
    {"kills_eq", kSource3, 1, kAluKills},
    {"kills_gt", kSource3, 1, kAluKills},
    {"kills_ge", kSource3, 1, kAluKills},
    {"kills_ne", kSource3, 1, kAluKills},
    {"kills_one", kSource3, 1, kAluKills},
    {"sqrt", kSource3, 1},
    {"opcode_41", kNone, 0},
    {"mulsc", kConstantAndRegister, 1},
    {"mulsc", kConstantAndRegister, 1},
    {"addsc", kConstantAndRegister, 1},
    {"addsc", kConstantAndRegister, 1},
    {"subsc", kConstantAndRegister, 1},
    {"subsc", kConstantAndRegister, 1},
    {"sin", kSource3, 1},
    {"cos", kSource3, 1},
    {"retain_prev", kNone, 0},
    {"opcode_51", kNone, 0},
    {"opcode_52", kNone, 0},
    {"opcode_53", kNone, 0},
    {"opcode_54", kNone, 0},
    {"opcode_55", kNone, 0},
    {"opcode_56", kNone, 0},
    {"opcode_57", kNone, 0},
    {"opcode_58", kNone, 0},
    {"opcode_59", kNone, 0},
    {"opcode_60", kNone, 0},
    {"opcode_61", kNone, 0},
    {"opcode_62", kNone, 0},
    {"opcode_63", kNone, 0},
}};

// Widths are in bits and start with x at the lowest bit, while the format names start at the
// highest: k_2_10_10_10 has widths 10, 10, 10, 2, and k_10_11_11 has 11, 11, 10. Widths left out
// are 0, which marks a component the format does not have.
constexpr std::pair<TextureFormat, VertexFormatInfo> kVertexFormats[] = {
    {TextureFormat::k_8_8_8_8, {"FMT_8_8_8_8", kFixedPoint, {8, 8, 8, 8}}},
    {TextureFormat::k_2_10_10_10, {"FMT_2_10_10_10", kFixedPoint, {10, 10, 10, 2}}},
    {TextureFormat::k_10_11_11, {"FMT_10_11_11", kFixedPoint, {11, 11, 10}}},
    {TextureFormat::k_11_11_10, {"FMT_11_11_10", kFixedPoint, {10, 11, 11}}},
    {TextureFormat::k_16_16, {"FMT_16_16", kFixedPoint, {16, 16}}},
    {TextureFormat::k_16_16_16_16, {"FMT_16_16_16_16", kFixedPoint, {16, 16, 16, 16}}},
    {TextureFormat::k_16_16_FLOAT, {"FMT_16_16_FLOAT", kFloat, {16, 16}}},
    {TextureFormat::k_16_16_16_16_FLOAT, {"FMT_16_16_16_16_FLOAT", kFloat, {16, 16, 16, 16}}},
    {TextureFormat::k_32, {"FMT_32", kFixedPoint, {32}}},
    {TextureFormat::k_32_32, {"FMT_32_32", kFixedPoint, {32, 32}}},
    {TextureFormat::k_32_32_32_32, {"FMT_32_32_32_32", kFixedPoint, {32, 32, 32, 32}}},
    {TextureFormat::k_32_FLOAT, {"FMT_32_FLOAT", kFloat, {32}}},
    {TextureFormat::k_32_32_FLOAT, {"FMT_32_32_FLOAT", kFloat, {32, 32}}},
    {TextureFormat::k_32_32_32_32_FLOAT, {"FMT_32_32_32_32_FLOAT", kFloat, {32, 32, 32, 32}}},
    {TextureFormat::k_32_32_32_FLOAT, {"FMT_32_32_32_FLOAT", kFloat, {32, 32, 32}}},
};

}  // namespace

// The range test relies on the enum keeping the exec opcodes from kExec to kCondExecPredEnd
// together. The two PredClean opcodes are tested by themselves.
bool UcodeControlFlowInstruction::is_exec() const {
  using enum ControlFlowOpcode;
  return (opcode() >= kExec && opcode() <= kCondExecPredEnd) || opcode() == kCondExecPredClean ||
         opcode() == kCondExecPredCleanEnd;
}

// Tells whether target() may be compared with the number of control flow instructions, as the
// translator does.
bool UcodeControlFlowInstruction::has_target() const {
  using enum ControlFlowOpcode;
  return opcode() == kLoopStart || opcode() == kLoopEnd || opcode() == kCall || opcode() == kJump;
}

// Two control flow instructions of 48 bits share three words, so index 5 is the second half of
// triple 2. From the words 0x11112222, 0x33334444 and 0x55556666 an even index takes {0x11112222,
// 0x4444} and an odd one {0x66663333, 0x5555}.
UcodeControlFlowInstruction ReadControlFlowInstruction(std::span<const uint32_t> ucode,
                                                       uint32_t index) {
  const auto [first, middle, last] = ReadInstruction(ucode, index / 2).words;
  if (index % 2 == 0) return {first, middle & 0xFFFF};
  return {middle >> 16 | last << 16, last >> 16};
}

// The opcode is used as an index without a check, so it has to be below 32. The reference points
// into a constant table and stays valid.
const AluVectorOpcodeInfo& GetAluOpcodeInfo(AluVectorOpcode opcode) {
  return kVectorOpcodes[static_cast<uint32_t>(opcode)];
}

// As for vector opcodes, but the table has 64 entries.
const AluScalarOpcodeInfo& GetAluOpcodeInfo(AluScalarOpcode opcode) {
  return kScalarOpcodes[static_cast<uint32_t>(opcode)];
}

// Bit 0 stands for x. Widths 32, 32, 32 give 0b0111, and widths 16, 16 give 0b0011.
uint32_t VertexFormatInfo::component_mask() const {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 4; ++i) mask |= (widths[i] != 0) << i;
  return mask;
}

// Adds up the widths of the components before this one. In k_2_10_10_10 component 3 starts at bit
// 30. The count runs on across words, so component 2 of k_16_16_16_16 starts at bit 32. The
// component may be at most 4, which gives the size of the whole element.
uint32_t VertexFormatInfo::FirstBit(uint32_t component) const {
  return std::accumulate(widths.begin(), widths.begin() + component, 0u);
}

// Returns null for a format that is not in the table, which callers have to expect. Otherwise the
// pointer goes into the constant table and needs no release.
const VertexFormatInfo* FindVertexFormat(TextureFormat format) {
  for (const auto& [number, info] : kVertexFormats) {
    if (number == format) return &info;
  }
  return nullptr;
}

uint32_t GetVertexFormatUsedWordMask(TextureFormat format, uint32_t components) {
  const VertexFormatInfo* info = FindVertexFormat(format);
  // An unknown format needs no words as far as this function can tell.
  if (!info) return 0;
  uint32_t words = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    // Components the format lacks are skipped: with k_32_32_32_FLOAT and components 0b1010 only y
    // counts, as w has width 0. Components in the same word set the same bit, so k_8_8_8_8 yields
    // a single bit however many are asked for.
    if (components >> i & 1 && info->widths[i]) words |= 1u << info->word(i);
  }
  return words;
}

}  // namespace zub::graphics
