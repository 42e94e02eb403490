// The guest's control flow, which has jumps, in the host's, which has none.
//
// The whole program stands in one loop that dispatches on a program counter, and a jump sets the
// counter and continues the loop. The dispatch has two forms:
//
//   loop                          loop
//     switch pc                     if_z pc
//       case 0                        ...
//         ...                       endif
//         mov pc, 5; continue       uge t, 5, pc
//       case 5                      if_nz t
//         ...                         ...
//     endswitch                     endif
//     break                         break
//   endloop                       endloop
//
// Conditions become ifs, which stay open for as long as what follows has the same condition.

#include "zub/core/flags.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

ZUB_DECLARE_BOOL(dxbc_switch);

namespace zub::graphics {
namespace {

// The vendor whose drivers do not cope with a program in a switch.
constexpr uint32_t kVendorWithoutSwitch = 0x8086;

constexpr uint32_t kNoLabel = UINT32_MAX;

// Microcode that never ends must not hang the host's GPU. This is enough for the longest loop
// inside the longest loop.
constexpr uint32_t kMostBackwardJumps = 1u << 16;

// The fields of xenos::LoopConstant, which have a byte each.
constexpr uint32_t kLoopCountMask = 0xFF;
constexpr uint32_t kLoopStartShift = 8;
constexpr uint32_t kLoopStepShift = 16;

}  // namespace

bool DxbcShaderTranslator::UsesSwitchControlFlow() const {
  return FLAGS(dxbc_switch) && configuration_.gpu_vendor_id != kVendorWithoutSwitch;
}

bool DxbcShaderTranslator::HasBackwardJumps() const {
  for (uint32_t i = 0; i < current_shader().cf_instruction_count(); ++i) {
    const auto instruction = ReadControlFlowInstruction(current_shader().ucode_data(), i);
    if (instruction.has_target() && instruction.target() <= i) return true;
  }
  return false;
}

void DxbcShaderTranslator::EmitProgramStart() {
  if (HasBackwardJumps()) {
    system_.backward_jumps_left = AllocateSystemTemp().x();
    a_.EmitMov(system_.backward_jumps_left, kMostBackwardJumps);
  }
  a_.EmitLoop();
  if (uses_switch_) {
    a_.EmitSwitch(system_.program_counter);
    a_.EmitCase(0);
  } else {
    a_.EmitIfZ(system_.program_counter);
  }
}

// Ends the program. In the form with a switch, a break would only leave that.
void DxbcShaderTranslator::EmitProgramExit() {
  uses_switch_ ? EmitDispatch(kNoLabel) : a_.EmitBreak();
}

void DxbcShaderTranslator::EmitProgramEnd() {
  CloseExecConditions();
  if (uses_switch_) {
    a_.EmitBreak();
    a_.EmitEndSwitch();
  } else {
    a_.EmitEndIf();
  }
  a_.EmitBreak();
  a_.EmitEndLoop();
}

// A label that the program does not have ends it.
void DxbcShaderTranslator::EmitDispatch(uint32_t label) {
  a_.EmitMov(system_.program_counter, label);
  a_.EmitContinue();
}

void DxbcShaderTranslator::EmitJumpToLabel(uint32_t label) {
  if (label <= cf_index_) {
    a_.EmitIAdd(system_.backward_jumps_left, system_.backward_jumps_left, -1);
    a_.EmitIfZ(system_.backward_jumps_left);
    EmitProgramExit();
    a_.EmitEndIf();
  }
  EmitDispatch(label);
}

void DxbcShaderTranslator::OpenExecCondition(const UcodeCondition& condition) {
  const bool is_stale = condition.type == UcodeConditionType::kPredicate && open_.predicate_written;
  if (condition == open_.exec && !is_stale) return EmitSourceMapComment();

  CloseExecConditions();
  EmitSourceMapComment();
  open_.exec = condition;
  if (condition.type == UcodeConditionType::kBoolConstant) {
    const uint32_t constant = condition.bool_constant_index;
    const DxbcScratch bit(temps_);
    a_.EmitAnd(bit.x(), bindings_.BoolConstantWord(constant), 1u << constant % 32);
    a_.EmitIf(condition.condition, bit.x());
  } else if (condition.type == UcodeConditionType::kPredicate) {
    a_.EmitIf(condition.condition, system_.predicate);
  }
}

void DxbcShaderTranslator::CloseExecConditions() {
  CloseInstructionPredicate();
  if (open_.exec.type != UcodeConditionType::kUnconditional) a_.EmitEndIf();
  open_ = {};
}

void DxbcShaderTranslator::UpdateInstructionPredicate(bool is_predicated, bool condition) {
  if (is_predicated && open_.instruction_predicate == condition) return EmitSourceMapComment();

  CloseInstructionPredicate();
  EmitSourceMapComment();
  const bool exec_has_tested = open_.exec.type == UcodeConditionType::kPredicate &&
                               open_.exec.condition == condition && !open_.predicate_written;
  if (!is_predicated || exec_has_tested) return;
  a_.EmitIf(condition, system_.predicate);
  open_.instruction_predicate = condition;
}

void DxbcShaderTranslator::CloseInstructionPredicate() {
  if (open_.instruction_predicate) a_.EmitEndIf();
  open_.instruction_predicate.reset();
}

void DxbcShaderTranslator::OnLabel(uint32_t cf_index) {
  if (cf_index == 0) return;
  CloseExecConditions();
  if (uses_switch_) {
    // One case cannot run into the next, so the code before it jumps there.
    EmitDispatch(cf_index);
    a_.EmitBreak();
    a_.EmitCase(cf_index);
  } else {
    const DxbcScratch is_reached(temps_);
    a_.EmitEndIf();
    a_.EmitUGe(is_reached.x(), cf_index, system_.program_counter);
    a_.EmitIfNz(is_reached.x());
  }
}

void DxbcShaderTranslator::OnExecBegin(const UcodeExecInfo& exec) {
  SetSourceMapText(exec);
  OpenExecCondition(exec);
}

void DxbcShaderTranslator::OnExecEnd(const UcodeExecInfo& exec) {
  if (!exec.is_end) return;
  CloseInstructionPredicate();
  EmitProgramExit();
}

// Loops nest four deep, so a register each is stack enough for their counts and their indices.
void DxbcShaderTranslator::OnLoopStart(const UcodeLoopStartInfo& loop) {
  CloseExecConditions();
  SetSourceMapText(loop);
  EmitSourceMapComment();
  const Reg constant = bindings_.LoopConstant(loop.loop_constant_index);
  const Reg& counts = system_.loop_count_stack;
  const Reg& indices = system_.loop_index_stack;

  const DxbcScratch count(temps_);
  a_.EmitAnd(count.x(), constant, kLoopCountMask);
  a_.EmitIfZ(count.x());
  EmitJumpToLabel(loop.loop_body_address);
  a_.EmitEndIf();

  a_.EmitMov(counts["yzw"], counts["xxyz"]);
  a_.EmitMov(counts.x(), count.x());
  if (loop.is_repeat) {
    a_.EmitMov(indices, indices["xxyz"]);
  } else {
    a_.EmitMov(indices["yzw"], indices["xxyz"]);
    a_.EmitUBfe(indices.x(), 8, kLoopStartShift, constant);
  }
}

void DxbcShaderTranslator::OnLoopEnd(const UcodeLoopEndInfo& loop) {
  CloseExecConditions();
  SetSourceMapText(loop);
  EmitSourceMapComment();
  const Reg& counts = system_.loop_count_stack;
  const Reg& indices = system_.loop_index_stack;
  const DxbcScratch t(temps_);

  a_.EmitIAdd(counts.x(), counts.x(), -1);
  if (loop.is_predicated_break) {
    const Src rounds = counts.x();
    a_.EmitMovc(t.x(), system_.predicate, loop.condition ? 0 : rounds, loop.condition ? rounds : 0);
  }
  a_.EmitIfZ(loop.is_predicated_break ? t.x() : counts.x());
  for (const Reg& stack : {counts, indices}) {
    a_.EmitMov(stack["xyz"], stack["yzw"]);
    a_.EmitMov(stack.w(), 0);
  }
  a_.EmitElse();
  a_.EmitIBfe(t.x(), 8, kLoopStepShift, bindings_.LoopConstant(loop.loop_constant_index));
  a_.EmitIAdd(indices.x(), indices.x(), t.x());
  EmitJumpToLabel(loop.loop_body_address);
  a_.EmitEndIf();
}

void DxbcShaderTranslator::OnJump(const UcodeJumpInfo& jump) {
  SetSourceMapText(jump);
  OpenExecCondition(jump);
  CloseInstructionPredicate();
  EmitJumpToLabel(jump.target_address);
}

// Any alloc instruction ends the memory export that is under way.
void DxbcShaderTranslator::OnAlloc(const UcodeAllocInfo& alloc, uint8_t pending_eM) {
  const bool begins_export =
      alloc.alloc_type == AllocType::kMemory && current_shader().memexport_eM_written();
  if (pending_eM || begins_export) CloseExecConditions();
  SetSourceMapText(alloc);
  EmitSourceMapComment();

  if (pending_eM) {
    EmitMemoryExport(pending_eM);
    a_.EmitMov(system_.export_state.y(), 0);
    for (uint32_t i = 0; i < kUcodeMemExportDataCount; ++i) {
      if (pending_eM >> i & 1) a_.EmitMov(system_.export_data[i], 0.0f);
    }
  }
  if (begins_export) a_.EmitMov(system_.export_address, 0);
}

}  // namespace zub::graphics
