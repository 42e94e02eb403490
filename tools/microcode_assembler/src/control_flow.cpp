/*
 * Turns lines of control flow into instructions and describes the steps of an exec in them.
 * ControlFlow::Assemble sets what the line itself says and keeps a label as text, until SetTarget
 * puts in an index. The steps have to be attached before Split cuts a long exec into parts, and
 * SetFirstStep comes after that, because its fields describe a single part.
 */
#include "control_flow.h"

#include <algorithm>

namespace microcode {
namespace {

constexpr Field kOpcode = {1, 12, 4};
constexpr Field kBoolConstant = {1, 2, 8};
constexpr Field kCondition = {1, 10};

constexpr Field kFirstStep = {0, 0, 12};
constexpr Field kStepCount = {0, 12, 3};
constexpr Field kYields = {0, 15};
constexpr Field kSequence = {0, 16, 12};
// This is also the highest bit of kBoolConstant. An exec on a bool therefore cannot use it, and
// tells the same by its opcode, kCleanBoolExec.
constexpr Field kIsPredicateClean = {1, 9};

constexpr Field kTarget = {0, 0, 13};
// The same bit as kIsUnconditional: loops use it one way, calls and jumps the other.
constexpr Field kRepeats = {0, 13};
constexpr Field kLoopConstant = {0, 16, 5};
constexpr Field kBreaksByPredicate = {0, 21};
constexpr Field kIsUnconditional = {0, 13};
constexpr Field kIsPredicated = {0, 14};

constexpr Field kAllocSize = {0, 0, 3};
constexpr Field kAllocKind = {1, 9, 2};

// The opcode behind that of an exec is the same exec, ending the shader.
enum Opcode : uint32_t {
  kExec = 1,
  kBoolExec = 3,
  kPredicateExec = 5,
  kLoopStart = 7,
  kLoopEnd = 8,
  kCall = 9,
  kReturn = 10,
  kJump = 11,
  kAlloc = 12,
  kCleanBoolExec = 13,
  kIgnored = 15,
};

// The sequence describes six steps. A seventh is a plain ALU instruction.
constexpr size_t kStepsInSequence = 6;

void AddBoolConstant(Line& line, Instruction& flow) {
  flow.Set(kCondition, !line.Take("!"));
  line.Expect("b");
  flow.Set(kBoolConstant, line.Integer(0, 255));
}

void AddExec(Line& line, bool is_on_bool, bool is_predicated, bool ends, Instruction& flow) {
  if (is_on_bool) AddBoolConstant(line, flow);
  line.Take(",");
  if (line.Take("Yield=")) flow.Set(kYields, line.Boolean());
  const bool is_clean = !line.Take("// PredicateClean=false");
  if (is_on_bool) {
    flow.Set(kOpcode, (is_clean ? kCleanBoolExec : kBoolExec) + ends);
  } else {
    flow.Set(kOpcode, (is_predicated ? kPredicateExec : kExec) + ends);
    flow.Set(kIsPredicateClean, is_clean);
  }
}

void AddLoopConstant(Line& line, Instruction& flow) {
  line.Expect("i");
  flow.Set(kLoopConstant, line.Integer(0, 31));
  line.Expect(",");
}

void AddAlloc(Line& line, Instruction& flow) {
  flow.Set(kOpcode, kAlloc);
  if (line.Take("position")) {
    flow.Set(kAllocKind, 1);
  } else if (line.Take("interpolators") || line.Take("colors")) {
    flow.Set(kAllocKind, 2);
  } else if (line.Take("export")) {
    line.Expect("=");
    flow.Set(kAllocKind, 3);
    flow.Set(kAllocSize, line.Integer(0, 7));
  }
}

std::string_view ReadLabel(Line& line) {
  const std::string_view label = line.Word();
  if (label.empty()) line.Fail("the label is missing");
  return label;
}

}  // namespace

std::optional<ControlFlow> ControlFlow::Assemble(Line line) {
  ControlFlow result = {line};
  Instruction& flow = result.instruction;
  const std::optional<bool> condition = line.Predicate();
  const std::string_view name = line.Word();
  const bool is_on_bool = name == "cexec" || name == "cexece" || name == "ccall" || name == "cjmp";
  // `true` counts as 1 here and drops the leading c, so `cexec` becomes `exec`.
  const std::string_view stem = name.substr(is_on_bool);
  bool takes_predicate = !is_on_bool;

  if (stem == "exec" || stem == "exece") {
    AddExec(line, is_on_bool, condition.has_value(), stem == "exece", flow);
  } else if (stem == "call" || stem == "jmp") {
    flow.Set(kOpcode, stem == "call" ? kCall : kJump);
    flow.Set(kIsUnconditional, !is_on_bool && !condition);
    flow.Set(kIsPredicated, condition.has_value());
    if (is_on_bool) {
      AddBoolConstant(line, flow);
      line.Expect(",");
    }
    result.label = ReadLabel(line);
  } else if (name == "endloop") {
    flow.Set(kOpcode, kLoopEnd);
    flow.Set(kBreaksByPredicate, condition.has_value());
    AddLoopConstant(line, flow);
    result.label = ReadLabel(line);
  } else {
    takes_predicate = false;
    if (name == "loop") {
      flow.Set(kOpcode, kLoopStart);
      AddLoopConstant(line, flow);
      result.label = ReadLabel(line);
      if (line.Take(",")) {
        line.Expect("Repeat=");
        flow.Set(kRepeats, line.Boolean());
      }
    } else if (name == "alloc") {
      AddAlloc(line, flow);
    } else if (name == "ret") {
      flow.Set(kOpcode, kReturn);
    } else if (name != "cnop") {
      // An unknown name is no error at this point, which leaves the caller free to read the line
      // as something else.
      return std::nullopt;
    }
  }
  if (condition) {
    // A test of a bool constant keeps its wanted value in kCondition too, so the forms with a
    // leading c cannot have a predicate as well.
    if (!takes_predicate) line.Fail("it takes no predicate");
    flow.Set(kCondition, *condition);
  }
  line.ExpectEnd();
  return result;
}

ControlFlow ControlFlow::Ignored(const Line& line) {
  ControlFlow result = {line};
  result.instruction.Set(kOpcode, kIgnored);
  return result;
}

// True for opcodes 1 to 6, 13 and 14, which are the execs with their ending forms.
bool ControlFlow::is_exec() const {
  const uint32_t opcode = instruction.Get(kOpcode);
  return (opcode >= kExec && opcode < kLoopStart) ||
         (opcode >= kCleanBoolExec && opcode < kIgnored);
}

std::vector<ControlFlow> ControlFlow::Split() const {
  std::vector<ControlFlow> parts;
  std::span<const Step> rest = steps;
  // `rest` is captured by reference, so this judges what is left after each cut. 13 plain ALU
  // steps become 6 and 7, but if the last one is a fetch they become 6, 6 and 1.
  const auto fits = [&] {
    return rest.size() <= kStepsInSequence || (rest.size() == kStepsInSequence + 1 &&
                                               !rest.back().is_fetch && !rest.back().is_serialized);
  };
  for (; !fits(); rest = rest.subspan(kStepsInSequence)) {
    ControlFlow part = {line, instruction, {}, {rest.begin(), rest.begin() + kStepsInSequence}};
    const uint32_t opcode = instruction.Get(kOpcode);
    // Only the last part may end the shader. Execs have odd opcodes and their ending forms the
    // even ones behind them, so an `exece`, 2, becomes 1 in the earlier parts.
    part.instruction.Set(kOpcode, opcode % 2 ? opcode : opcode - 1);
    parts.push_back(part);
  }
  parts.push_back({line, instruction, label, {rest.begin(), rest.end()}});
  return parts;
}

void ControlFlow::SetTarget(uint32_t index) { instruction.Set(kTarget, index); }

void ControlFlow::SetFirstStep(uint32_t instruction_number) {
  // The field has 12 bits, so the highest number is 4095.
  if (instruction_number > kFirstStep.mask()) line.Fail("the shader is too long");
  instruction.Set(kFirstStep, instruction_number);
  instruction.Set(kStepCount, steps.size());
  for (size_t i = 0; i < std::min(steps.size(), kStepsInSequence); ++i) {
    // Two bits for each step, the lower for a fetch and the upper for serialized: a serialized
    // fetch gives 3. A seventh step has no bits here and shows only in the count.
    instruction.Set(kSequence.Part(i, 2), steps[i].is_fetch | steps[i].is_serialized << 1);
  }
}

}  // namespace microcode
