/*
 * Turns one or two lines of shader text into a single instruction that drives the vector and the
 * scalar unit together. Each line goes through AluAssembler::Add, which looks its name up in the
 * tables, where an entry's place is its opcode, and puts destination and operands into the one
 * instruction that both lines share. Fields that both lines or several operands can claim are put
 * in with Require. What can be judged only when both lines are known, such as defaults and
 * exported constants, waits for Finish, which has to come last.
 */
#include "alu.h"

#include <fmt/format.h>

#include <algorithm>

namespace microcode {
namespace {

struct Unit {
  Field opcode, destination, is_relative, write_mask, saturate;
};
constexpr Unit kVector = {{2, 24, 5}, {0, 0, 6}, {0, 6}, {0, 16, 4}, {0, 24}};
constexpr Unit kScalar = {{0, 26, 6}, {0, 8, 6}, {0, 14}, {0, 20, 4}, {0, 25}};

// The scalar unit has no source of its own: it reads the third one.
struct Source {
  Field index, is_register, negate, swizzle;
};
constexpr Source kSources[] = {{{2, 16, 8}, {2, 31}, {1, 26}, {1, 16, 8}},
                               {{2, 8, 8}, {2, 30}, {1, 25}, {1, 8, 8}},
                               {{2, 0, 8}, {2, 29}, {1, 24}, {1, 0, 8}}};
constexpr uint32_t kScalarSource = 2;

constexpr Field kAbsoluteConstants = {0, 7};
constexpr Field kExportsZeros = {0, 14};
constexpr Field kIsExport = {0, 15};
constexpr Field kCondition = {1, 27};
constexpr Field kIsPredicated = {1, 28};
constexpr Field kRelativeToA0 = {1, 29};
constexpr Field kLaterConstantIsRelative = {1, 30};
constexpr Field kFirstConstantIsRelative = {1, 31};
// Where the operations on a constant and a register keep the register's number.
constexpr Field kPairedRegisterBit0 = {0, 26};
// Bit 0 lies in the lowest bit of the scalar opcode, this one in is_register of the third source,
// and bits 2 to 5 in that source's swizzle, on components y and z, which the scalar unit does not
// select. Register 13 splits into 1, 0 and 3.
constexpr Field kPairedRegisterBit1 = {2, 29};
constexpr Field kPairedRegisterBits2To5 = {1, 2, 4};

struct VectorOperation {
  std::string_view name;
  uint32_t operand_count;
};
constexpr VectorOperation kVectorOperations[32] = {
    {"add", 2},          {"mul", 2},          {"max", 2},          {"min", 2},
    {"seq", 2},          {"sgt", 2},          {"sge", 2},          {"sne", 2},
    {"frc", 1},          {"trunc", 1},        {"floor", 1},        {"mad", 3},
    {"cndeq", 3},        {"cndge", 3},        {"cndgt", 3},        {"dp4", 2},
    {"dp3", 2},          {"dp2add", 3},       {"cube", 2},         {"max4", 1},
    {"setp_eq_push", 2}, {"setp_ne_push", 2}, {"setp_gt_push", 2}, {"setp_ge_push", 2},
    {"kill_eq", 2},      {"kill_gt", 2},      {"kill_ge", 2},      {"kill_ne", 2},
    {"dst", 2},          {"maxa", 2},         {"opcode_30", 0},    {"opcode_31", 0},
};
constexpr uint32_t kMax = 2;

// kTwo takes both values from one operand, by the first two letters of its swizzle, while
// kConstantAndRegister reads two operands. Operations of that last kind stand in the table twice,
// since the lowest opcode bit belongs to the register number. The search finds the first of the
// pair, where that bit is 0.
enum ScalarOperands { kNone, kOne, kTwo, kConstantAndRegister };
struct ScalarOperation {
  std::string_view name;
  ScalarOperands operands;
};
// clang-format off
constexpr ScalarOperation kScalarOperations[64] = {
    {"adds", kTwo},       {"adds_prev", kOne},  {"muls", kTwo},         {"muls_prev", kOne},
    {"muls_prev2", kTwo}, {"maxs", kTwo},       {"mins", kTwo},         {"seqs", kOne},
    {"sgts", kOne},       {"sges", kOne},       {"snes", kOne},         {"frcs", kOne},
    {"truncs", kOne},     {"floors", kOne},     {"exp", kOne},          {"logc", kOne},
    {"log", kOne},        {"rcpc", kOne},       {"rcpf", kOne},         {"rcp", kOne},
    {"rsqc", kOne},       {"rsqf", kOne},       {"rsq", kOne},          {"maxas", kTwo},
    {"maxasf", kTwo},     {"subs", kTwo},       {"subs_prev", kOne},    {"setp_eq", kOne},
    {"setp_ne", kOne},    {"setp_gt", kOne},    {"setp_ge", kOne},      {"setp_inv", kOne},
    {"setp_pop", kOne},   {"setp_clr", kNone},  {"setp_rstr", kOne},    {"kills_eq", kOne},
    {"kills_gt", kOne},   {"kills_ge", kOne},   {"kills_ne", kOne},     {"kills_one", kOne},
    {"sqrt", kOne},       {"opcode_41", kNone},
    {"mulsc", kConstantAndRegister},            {"mulsc", kConstantAndRegister},
    {"addsc", kConstantAndRegister},            {"addsc", kConstantAndRegister},
    {"subsc", kConstantAndRegister},            {"subsc", kConstantAndRegister},
    {"sin", kOne},        {"cos", kOne},        {"retain_prev", kNone}, {"opcode_51", kNone},
    {"opcode_52", kNone}, {"opcode_53", kNone}, {"opcode_54", kNone},   {"opcode_55", kNone},
    {"opcode_56", kNone}, {"opcode_57", kNone}, {"opcode_58", kNone},   {"opcode_59", kNone},
    {"opcode_60", kNone}, {"opcode_61", kNone}, {"opcode_62", kNone},   {"opcode_63", kNone},
};
// clang-format on
constexpr uint32_t kRetainPrevious = 50;

struct Export {
  std::string_view name;
  uint32_t first;
  int32_t count;  // 0: written without a number
};
// The longer names stand before "o", which would otherwise match their first letter. The number
// read is added to `first`: oC2 becomes 2, and eM4 becomes 33 + 4 = 37.
constexpr Export kExports[] = {{"oPos", 62, 0}, {"oPts", 63, 0}, {"oDepth", 61, 0}, {"oC", 0, 4},
                               {"o", 0, 16},    {"eA", 32, 0},   {"eM", 33, 5}};

struct Operand {
  bool is_negated;
  bool is_register;
  bool is_absolute;
  Index index;
  Swizzle swizzle;
};

// Takes the comma in front as well. The parts come in a fixed order, with `_abs` between the
// letter and the index, as in `, -c_abs5.x`.
Operand ReadOperand(Line& line) {
  Operand operand;
  line.Expect(",");
  operand.is_negated = line.Take("-");
  operand.is_register = line.Take("r");
  if (!operand.is_register) line.Expect("c");
  operand.is_absolute = line.Take("_abs");
  operand.index = operand.is_register ? ReadRegisterIndex(line) : ReadIndex(line, 255);
  operand.swizzle = ReadSwizzle(line);
  return operand;
}

class AluAssembler {
 public:
  // `may_be_vector` is false for the line behind the "+", so the name of a vector operation fails
  // there. A scalar operation may stand alone on the first line, and then a second one fails. A
  // `nop` sets nothing but the predicate.
  void Add(Line line, bool may_be_vector) {
    const std::optional<bool> condition = line.Predicate();
    // Both lines share these fields. A line without a predicate asks for false in both.
    instruction_.Require(line, kIsPredicated, condition.has_value());
    instruction_.Require(line, kCondition, condition.value_or(false));

    std::string_view name = line.Word();
    const bool saturates = name.ends_with("_sat");
    if (saturates) name.remove_suffix(4);
    const auto vector = std::ranges::find(kVectorOperations, name, &VectorOperation::name);
    const auto scalar = std::ranges::find(kScalarOperations, name, &ScalarOperation::name);
    if (may_be_vector && vector != std::end(kVectorOperations)) {
      AddOperation(line, kVector, vector - kVectorOperations, saturates);
      AddVectorOperands(line, vector->operand_count);
    } else if (scalar != std::end(kScalarOperations) && !has_scalar_) {
      AddOperation(line, kScalar, scalar - kScalarOperations, saturates);
      AddScalarOperands(line, scalar->operands);
      has_scalar_ = true;
    } else if (name != "nop") {
      line.Fail(fmt::format("'{}' is no operation here", name));
    }
    line.ExpectEnd();
  }

  Instruction Finish(const Line& line) {
    // Only now is it known which unit stayed idle. The is_register bits come last too, because
    // that of the third source may already hold a bit of a paired register's number.
    instruction_.SetUnlessGiven(kVector.opcode, kMax);
    instruction_.SetUnlessGiven(kScalar.opcode, kRetainPrevious);
    for (const Source& source : kSources) instruction_.SetUnlessGiven(source.is_register, true);

    // An export writes 1 where both units write, and can write 0 wherever neither does.
    const uint32_t vector_mask = instruction_.Get(kVector.write_mask);
    const uint32_t scalar_mask = instruction_.Get(kScalar.write_mask);
    if (!instruction_.Get(kIsExport)) {
      if (zeros_ | ones_) line.Fail("only exports write constants");
      return instruction_;
    }
    if ((vector_mask | zeros_ | ones_) & scalar_mask) line.Fail("a component is exported twice");
    // The flag for zeros covers whatever neither mask names, so a component left out with `_`
    // would become 0 unasked.
    if (zeros_ && (vector_mask | scalar_mask | zeros_ | ones_) != 0xF) {
      line.Fail("an export that writes a 0 writes every component");
    }
    // Take `oPos.xy01` on the vector unit alone: its mask is 3, zeros_ is 4 and ones_ is 8. The
    // masks become 3 | 8 = 11 and 0 | 8 = 8, and z, in neither of them, is written as 0.
    instruction_.Set(kVector.write_mask, vector_mask | ones_);
    instruction_.Set(kScalar.write_mask, scalar_mask | ones_);
    instruction_.Set(kExportsZeros, zeros_ != 0);
    return instruction_;
  }

 private:
  void AddOperation(Line& line, const Unit& unit, uint32_t opcode, bool saturates) {
    instruction_.Set(unit.opcode, opcode);
    instruction_.Set(unit.saturate, saturates);
    AddDestination(line, unit);

    uint32_t write_mask = 0;
    const std::string_view letters = ReadWriteMask(line);
    // A letter counts by its name, a constant by its place: `xz` gives mask 5, and `x1` puts the 1
    // in y. Letters must rise: in `zx` the mask is already 4 when x comes, and 4 >> 0 is not 0, so
    // it fails.
    for (size_t i = 0; i < letters.size(); ++i) {
      const size_t channel = std::string_view("xyzw").find(letters[i]);
      if (channel < 4) {
        if (write_mask >> channel) line.Fail("the results of ALU operations are not swizzled");
        write_mask |= 1 << channel;
      }
      if (letters[i] == '0') zeros_ |= 1 << i;
      if (letters[i] == '1') ones_ |= 1 << i;
    }
    instruction_.Set(unit.write_mask, write_mask);
  }

  // An export goes into the vector unit's destination even when the scalar unit writes it, so two
  // exporting lines have to name the same target. For registers each unit has a field of its own,
  // and the two may differ.
  void AddDestination(Line& line, const Unit& unit) {
    for (const Export& target : kExports) {
      if (!line.Take(target.name)) continue;
      const uint32_t number = target.count ? line.Integer(0, target.count - 1) : 0;
      instruction_.Require(line, kIsExport, true);
      instruction_.Require(line, kVector.destination, target.first + number);
      return;
    }
    line.Expect("r");
    const Index index = ReadRegisterIndex(line);
    instruction_.Require(line, kIsExport, false);
    instruction_.Set(unit.destination, index.number);
    instruction_.Set(unit.is_relative, index.addressing == Addressing::kLoopIndex);
  }

  void AddVectorOperands(Line& line, uint32_t count) {
    for (uint32_t source = 0; source < count; ++source) {
      const Operand operand = ReadOperand(line);
      AddSource(line, source, operand);
      for (uint32_t i = 0; i < 4; ++i) Select(line, source, i, operand.swizzle[i]);
    }
  }

  // The scalar unit's first value is component w of its source, the second one x.
  void AddScalarOperands(Line& line, ScalarOperands operands) {
    if (operands == kNone) return;
    const Operand first = ReadOperand(line);
    // `adds r0.x, r1.yz` selects y for component w and z for component x. Components y and z of
    // the source are left alone, so a vector operation with three operands can still choose them.
    Select(line, kScalarSource, 3, first.swizzle[0]);
    if (operands == kTwo) Select(line, kScalarSource, 0, first.swizzle[1]);
    if (operands != kConstantAndRegister) return AddSource(line, kScalarSource, first);

    const Operand second = ReadOperand(line);
    if (first.is_register || !second.is_register ||
        second.index.addressing != Addressing::kAbsolute) {
      line.Fail("the operation takes a constant and a plain register");
    }
    // AddSource would not do here, as it fills is_register, which holds bit 1 of the paired
    // register.
    AddConstant(line, kScalarSource, first);
    Select(line, kScalarSource, 0, second.swizzle[0]);
    // One negate bit serves both operands, and so does one bit for absolute values. Each is
    // therefore asked for with the values of both.
    instruction_.Require(line, kSources[kScalarSource].negate, first.is_negated);
    instruction_.Require(line, kSources[kScalarSource].negate, second.is_negated);
    instruction_.Require(line, kAbsoluteConstants, second.is_absolute);
    instruction_.Set(kPairedRegisterBit0, second.index.number);
    instruction_.Require(line, kPairedRegisterBit1, second.index.number >> 1);
    instruction_.Require(line, kPairedRegisterBits2To5, second.index.number >> 2);
  }

  void AddSource(const Line& line, uint32_t source, const Operand& operand) {
    instruction_.Require(line, kSources[source].negate, operand.is_negated);
    instruction_.Require(line, kSources[source].is_register, operand.is_register);
    if (!operand.is_register) return AddConstant(line, source, operand);
    const bool is_relative = operand.index.addressing == Addressing::kLoopIndex;
    // The number takes the low 6 of 8 bits and leaves one for each flag: r5 gives 5, relative to
    // the loop index 5 + 64 = 69, and absolute 5 + 128 = 133.
    instruction_.Require(line, kSources[source].index,
                         operand.index.number | is_relative << 6 | operand.is_absolute << 7);
  }

  void AddConstant(const Line& line, uint32_t source, const Operand& operand) {
    const Addressing addressing = operand.index.addressing;
    // The first constant has its own bit for a relative index, and the later ones share another.
    // This works only if sources arrive in rising order, so the vector operation has to be added
    // before the scalar one, which uses the last source.
    first_constant_ = std::min(first_constant_, source);
    instruction_.Require(line, kSources[source].index, operand.index.number);
    instruction_.Require(line, kAbsoluteConstants, operand.is_absolute);
    instruction_.Require(
        line, source == first_constant_ ? kFirstConstantIsRelative : kLaterConstantIsRelative,
        addressing != Addressing::kAbsolute);
    // A constant with a plain index leaves the choice of base open, so it can stand beside a
    // relative one of either kind.
    if (addressing == Addressing::kAbsolute) return;
    instruction_.Require(line, kRelativeToA0, addressing == Addressing::kAddressRegister);
  }

  // A selector counts from the position of its own component.
  void Select(const Line& line, uint32_t source, uint32_t component, uint32_t channel) {
    // The difference wraps around, and its low two bits are what counts. Channel y for component w
    // is 1 - 3 = -2, stored as 2, and (3 + 2) % 4 leads back to 1. A plain `xyzw` is 0 throughout.
    instruction_.Require(line, kSources[source].swizzle.Part(component, 2), channel - component);
  }

  Instruction instruction_;
  // Starts past the last source, which means that there was no constant yet.
  uint32_t first_constant_ = std::size(kSources);
  // The components exported as 0, and below those exported as 1, with x in the lowest bit. Both
  // lines add to them.
  uint32_t zeros_ = 0;
  uint32_t ones_ = 0;
  bool has_scalar_ = false;
};

}  // namespace

// Whatever Finish finds wrong is reported for the first line, even if the second one caused it.
Instruction AssembleAlu(Line line, std::optional<Line> scalar_line) {
  AluAssembler assembler;
  assembler.Add(line, true);
  if (scalar_line) assembler.Add(*scalar_line, false);
  return assembler.Finish(line);
}

}  // namespace microcode
