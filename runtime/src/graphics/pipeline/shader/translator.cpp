/*
 * Walks the microcode of an analyzed shader in program order and hands each parsed instruction to
 * an On... method, which produces the host code. TranslateAnalyzedShader frames the walk: it
 * resets the state, begins, goes through the control flow, and then stores the binary, the errors
 * and the verdict in the translation. Exec instructions open an inner loop over their ALU and
 * fetch instructions. The current translation, the control flow index, the errors and the last
 * full vertex fetch are members shared by these steps, so one object handles one translation at a
 * time.
 */
#include "zub/graphics/pipeline/shader/translator.h"

#include <algorithm>

#include "zub/core/log.h"

namespace zub::graphics {
namespace {

// Gives one bit per eM register: a result written to eM2 yields 0b100. A result with an empty
// write mask writes nothing and yields 0.
uint8_t GetWrittenMemExports(const UcodeResult& result) {
  const bool is_data = result.storage_target == InstructionStorageTarget::kExportData;
  return is_data && result.encoded_write_mask ? 1u << result.storage_index : 0;
}

}  // namespace

uint64_t ShaderTranslator::GetDefaultVertexShaderModification(uint32_t,
                                                              HostVertexShaderKind) const {
  return 0;
}

uint64_t ShaderTranslator::GetDefaultPixelShaderModification(uint32_t) const { return 0; }

// Returns whether the translation is valid, which nonfatal errors do not prevent. A shader that
// was not analyzed is refused before the translation is touched, so it is not marked as
// translated. The release store at the end publishes the binary, the errors and the verdict to a
// thread that reads the flag with acquire order.
bool ShaderTranslator::TranslateAnalyzedShader(Shader::Translation& translation) {
  const Shader& shader = translation.shader();
  if (!shader.is_ucode_analyzed()) {
    ZUB_ERROR(Gpu, "AnalyzeUcode must be done on the shader before translation");
    return false;
  }

  current_translation_ = &translation;
  ResetState();
  register_count_ = shader.register_static_address_bound();
  // With dynamic addressing the static bound cannot tell which registers are reached, so the count
  // of the modification applies if larger, and at least one register is kept. A bound of 5 and a
  // modification count of 32 give 32; 0 and 0 give 1.
  if (shader.uses_register_dynamic_addressing()) {
    register_count_ = std::max({register_count_, GetModificationRegisterCount(), 1u});
  }

  BeginTranslation();
  TranslateControlFlow();
  translation.translated_binary_ = FinishTranslation();
  // Moved only after FinishTranslation, so that errors it emits still count towards the verdict.
  // An error emitted in AfterTranslation would come too late for that.
  translation.errors_ = std::move(errors_);
  translation.is_valid_ = std::ranges::none_of(translation.errors_, &TranslationError::is_fatal);
  AfterTranslation();
  // Last, for the threads that wait for it.
  translation.is_translated_.store(true, std::memory_order_release);
  return translation.is_valid_;
}

// Clears what an earlier shader left behind. Without this a mini fetch could be parsed against a
// full fetch of another shader.
void ShaderTranslator::ResetState() {
  errors_.clear();
  previous_full_vertex_fetch_ = {};
}

// Records and logs the error but stops nothing: the caller decides whether to go on. A fatal error
// makes the whole translation invalid at the end.
void ShaderTranslator::EmitTranslationError(std::string_view message, bool is_fatal) {
  errors_.push_back({is_fatal, std::string(message)});
  ZUB_ERROR(Gpu, "Shader translation {}error: {}", is_fatal ? "fatal " : "", message);
}

void ShaderTranslator::TranslateControlFlow() {
  const Shader& shader = current_shader();
  // All instructions are decoded before the first is translated, because PreprocessControlFlow
  // gets the whole program.
  std::vector<UcodeControlFlowInstruction> instructions(shader.cf_instruction_count());
  for (uint32_t i = 0; i < instructions.size(); ++i) {
    instructions[i] = ReadControlFlowInstruction(shader.ucode_data(), i);
  }
  PreprocessControlFlow(instructions);

  // The loop counter is a member because the dispatch and GetPendingMemExports read it. A label is
  // announced before the instruction it stands on begins.
  for (cf_index_ = 0; cf_index_ < instructions.size(); ++cf_index_) {
    if (shader.label_addresses().contains(cf_index_)) OnLabel(cf_index_);
    OnControlFlowInstructionBegin(cf_index_);
    DispatchControlFlowInstruction(instructions[cf_index_]);
    OnControlFlowInstructionEnd(cf_index_);
  }
}

void ShaderTranslator::DispatchControlFlowInstruction(UcodeControlFlowInstruction instruction) {
  // With 6 control flow instructions the valid targets are 0 to 5. A target beyond them is
  // reported as nonfatal and the instruction is still dispatched, so the On... methods can receive
  // it.
  if (instruction.has_target() && instruction.target() >= current_shader().cf_instruction_count()) {
    EmitTranslationError("Control flow target outside the program", false);
  }
  switch (instruction.opcode()) {
    case ControlFlowOpcode::kNop:
      return OnControlFlowNop(cf_index_);
    case ControlFlowOpcode::kLoopStart:
      return OnLoopStart(ParseControlFlowLoopStart(instruction, cf_index_));
    case ControlFlowOpcode::kLoopEnd:
      return OnLoopEnd(ParseControlFlowLoopEnd(instruction, cf_index_));
    case ControlFlowOpcode::kCall:
      return OnCall(ParseControlFlowCall(instruction, cf_index_));
    case ControlFlowOpcode::kReturn:
      return OnReturn(ParseControlFlowReturn(instruction, cf_index_));
    case ControlFlowOpcode::kJump:
      return OnJump(ParseControlFlowJump(instruction, cf_index_));
    case ControlFlowOpcode::kAlloc:
      return OnAlloc(ParseControlFlowAlloc(instruction, cf_index_, is_vertex_shader()),
                     GetPendingMemExports());
    case ControlFlowOpcode::kIgnored:
      return;
    // Every opcode without a case of its own is parsed as an exec.
    default:
      return TranslateExecInstructions(ParseControlFlowAnyExec(instruction, cf_index_));
  }
}

void ShaderTranslator::TranslateExecInstructions(const UcodeExecInfo& exec) {
  const Shader& shader = current_shader();
  // Only the instructions that lie within the microcode are translated; the missing rest costs a
  // nonfatal error.
  const uint32_t count = shader.CountPresentInstructions(exec);
  if (count < exec.instruction_count) {
    EmitTranslationError("Exec instructions outside the microcode", false);
  }

  OnExecBegin(exec);
  // Starts from what earlier control flow left pending and grows with each ALU instruction.
  uint8_t pending_eM = GetPendingMemExports();
  for (uint32_t i = 0; i < count; ++i) {
    const UcodeInstruction instruction =
        ReadInstruction(shader.ucode_data(), exec.instruction_address + i);
    if (exec.is_fetch(i)) {
      TranslateFetchInstruction(instruction);
      continue;
    }
    const UcodeAluInfo alu = ParseAluInstruction(instruction, shader.type());
    // Passed before this instruction's own writes are added. If 0b001 is pending and the
    // instruction writes eM2, it sees 0b001 and the next ALU instruction sees 0b101.
    OnAluInstruction(alu, pending_eM);
    pending_eM |= GetWrittenMemExports(alu.vector_and_constant_result) |
                  GetWrittenMemExports(alu.scalar_result);
  }
  OnExecEnd(exec);
}

void ShaderTranslator::TranslateFetchInstruction(const UcodeInstruction& instruction) {
  if (!instruction.is_vertex_fetch()) {
    const UcodeTextureFetchInfo fetch = ParseTextureFetchInstruction(instruction);
    if (!fetch.is_known()) EmitTranslationError("Unknown fetch operation", false);
    return OnTextureFetch(fetch);
  }

  const UcodeVertexFetchInfo fetch =
      ParseVertexFetchInstruction(instruction, previous_full_vertex_fetch_);
  if (fetch.fetch_constant() >= xenos::kVertexFetchConstantCount) {
    // Returns before the fetch is remembered or handed on, so later mini fetches do not build on
    // it.
    return EmitTranslationError("Unknown vertex fetch constant", true);
  }
  // Mini fetches are not remembered, so several in a row all refer back to the same full fetch.
  if (!fetch.is_mini_fetch) previous_full_vertex_fetch_ = instruction;
  OnVertexFetch(fetch);
}

// Indexed by cf_index_, so it is meaningful only inside the loop of TranslateControlFlow. An empty
// list means no pending exports.
uint8_t ShaderTranslator::GetPendingMemExports() const {
  const auto& exports = current_shader().memexport_eM_per_cf();
  return exports.empty() ? 0 : exports[cf_index_].pending_before;
}

}  // namespace zub::graphics
