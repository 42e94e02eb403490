/*
 * Checks one instruction at a time that control flow is well formed, keeping the open structures
 * on a stack. Follow has to see every instruction in stream order, because a label is judged by
 * the instruction before it. Faults go to the token stream, whose NextInstruction then ends the
 * reading. A structure still open at the end is no fault here, so the caller has to ask is_closed.
 */
#include "shader/reader/nesting.h"

#include <algorithm>

namespace platform::shader {

void Nesting::Follow(const Instruction& instruction) {
  CheckLabels(instruction);
  Nest(instruction.opcode);
  awaits_label_ = instruction.opcode == Opcode::kSwitch;
}

// A switch begins with a label, and labels are different numbers.
void Nesting::CheckLabels(const Instruction& instruction) {
  const bool is_case = instruction.opcode == Opcode::kCase;
  const bool is_label = IsLabel(instruction.opcode);
  if ((awaits_label_ && !is_label && instruction.opcode != Opcode::kEndSwitch) ||
      (is_case && instruction.operands[0].type != OperandType::kImmediate)) {
    return tokens_.Fail("a switch without labels");
  }
  // A label outside any structure passes here, and Nest refuses it.
  if (open_.empty() || !is_label) return;
  // The default is kept as an empty optional, so a second default collides just as a second `case
  // 3` does.
  const auto label = is_case ? std::optional(instruction.operands[0].immediate[0]) : std::nullopt;
  if (!open_.back().labels.insert(label).second) tokens_.Fail("a switch has a label twice");
}

// Structures have to be closed in the order in which they were opened.
void Nesting::Nest(Opcode opcode) {
  // kRet stands for an empty stack, since it is never pushed.
  const Opcode inner = open_.empty() ? Opcode::kRet : open_.back().opcode;
  const auto holds = [&](Opcode structure) {
    return std::any_of(open_.begin(), open_.end(),
                       [&](const Structure& each) { return each.opcode == structure; });
  };
  bool fits = true;
  switch (opcode) {
    case Opcode::kIf:
    case Opcode::kLoop:
    case Opcode::kSwitch:
      open_.push_back({opcode, {}});
      break;
    case Opcode::kElse:
      fits = inner == Opcode::kIf;
      // The entry changes in place, so a second else no longer finds an if.
      if (fits) open_.back().opcode = Opcode::kElse;
      break;
    case Opcode::kEndIf:
      fits = Close(inner == Opcode::kIf || inner == Opcode::kElse);
      break;
    case Opcode::kEndLoop:
      fits = Close(inner == Opcode::kLoop);
      break;
    case Opcode::kEndSwitch:
      fits = Close(inner == Opcode::kSwitch);
      break;
    case Opcode::kCase:
    case Opcode::kDefault:
      fits = inner == Opcode::kSwitch;
      break;
    case Opcode::kBreak:
      // A break may stand inside an if within the loop, so the whole stack is searched.
      fits = holds(Opcode::kLoop) || holds(Opcode::kSwitch);
      break;
    case Opcode::kContinue:
      fits = holds(Opcode::kLoop);
      break;
    default:
      break;
  }
  if (!fits) tokens_.Fail("the structures are not balanced");
  if (open_.size() > kDeepestNesting) tokens_.Fail("the structures are nested too deeply");
}

bool Nesting::Close(bool matches) {
  // A match implies an open structure, so the stack is not empty here.
  if (matches) open_.pop_back();
  return matches;
}

}  // namespace platform::shader
